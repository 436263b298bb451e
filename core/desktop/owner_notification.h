// Calls the person at the machine when a step needs hands, eyes or a password.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Whether the agent's answer to "notify_user" says that a desktop shows the notice.
bool notice_was_delivered(const Json& answer);

/// Shows args {title, body or message, level} on every desktop that is connected
/// to the agent; without the agent, by its command-line tool. The answer of
/// fusion_notify_owner.
Json handle_notify_owner(const Json& args, HandlerContext& context);
/// The same for the program itself, which can do nothing about one that doesn't arrive.
void tell_user(HandlerContext& context, const std::string& title, const std::string& text);
