#pragma once

#include "core/embedded_file.h"

/// Scripts for the sign-in page, and the texts of the answers.
std::span<const EmbeddedFile> embedded_signin_files();
