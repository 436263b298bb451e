// Which of Fusion's documents a step-list tour brought there. It runs for minutes in the
// background, so what the user opens meanwhile is new as well, and stays theirs.
#pragma once

#include <string>
#include <vector>

struct DemoRun;

/// Notes what is open in Fusion, the first time that its add-in tells.
void demo_note_documents_before(DemoRun& run);

/// Closes the tour's documents and answers their names. Closes nothing when it isn't
/// known what was there before.
std::vector<std::string> demo_close_documents(DemoRun& run);
