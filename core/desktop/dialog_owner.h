// Whose a dialog of Fusion's is. A person may sit at the same desk: what they have opened, or are working in, is
// theirs. Whatever answers, closes or counts dialogs asks here first.
#pragma once

#include <cstdint>
#include <string_view>

class HandlerContext;
struct WindowList;

enum class DialogOwner {
  program,  // this program raised it
  user,     // the user opened it, or is at it
  nobody,   // a leftover, which nobody has touched for long
};

DialogOwner dialog_owner(HandlerContext& context, std::int64_t hwnd);
/// "program", "user" or "nobody", as answers name them.
std::string_view owner_name(DialogOwner owner);
bool is_users_dialog(HandlerContext& context, std::int64_t hwnd);
/// Whether he is in this very window, which may be another program's: Fusion's error report, in which he writes what he
/// did when it crashed.
bool user_is_at(HandlerContext& context, std::int64_t hwnd);
/// Whether he has opened it himself: the program goes on with its own, whoever has lent a hand there.
bool is_users_own_dialog(HandlerContext& context, std::int64_t hwnd);
/// Whether this program raised it at that time or later, whoever is at it by now.
bool raised_by_program_since(HandlerContext& context, std::int64_t hwnd, double since);

/// Notes which of Fusion's windows are open. Only when a dialog came up tells who raised it, so this is called before
/// and after the program's commands, and by the janitor.
void note_dialogs(HandlerContext& context, const WindowList& fusion_windows);

/// For a question that nobody may answer in his place, whoever has caused it: it is his, as if he were at it now.
void leave_to_user(HandlerContext& context, std::int64_t hwnd);

/// When somebody last pressed a key or moved the mouse, in whatever program; this moment when the system doesn't tell.
double last_input_at(HandlerContext& context);

/// For so long, dialogs may come up that the program has caused; they count as its own unless the user is in Fusion.
void expect_dialogs(HandlerContext& context, double seconds);

/// For whoever asks Fusion for a dialog: the next one that comes up within that time is the program's, also while the
/// user works in Fusion.
void announce_dialog(HandlerContext& context, double seconds);

/// While it lives, this thread works in Fusion: dialogs that come up then are the program's own.
class WorkInFusion {
 public:
  explicit WorkInFusion(HandlerContext& context);
  ~WorkInFusion();
  WorkInFusion(const WorkInFusion&) = delete;
  WorkInFusion& operator=(const WorkInFusion&) = delete;

 private:
  HandlerContext& context_;
};
/// Whether another thread does, whose dialogs are its own to answer.
bool others_work_in_fusion(HandlerContext& context);
