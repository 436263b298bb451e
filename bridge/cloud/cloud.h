// The verbs on the user's files in Autodesk's cloud, without Fusion. Each answers
// `aps_not_signed_in` when nobody is signed in to the cloud.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "bridge/verb_table.h"
#include "core/base/json.h"

// The state of the account
Json handle_aps_status(const Json& args, HandlerContext& context);

// Finding files
Json handle_aps_browse(const Json& args, HandlerContext& context);
Json handle_aps_search(const Json& args, HandlerContext& context);
Json handle_aps_recent(const Json& args, HandlerContext& context);
Json handle_aps_versions(const Json& args, HandlerContext& context);
Json handle_aps_file_info(const Json& args, HandlerContext& context);

/// The id of the folder that holds a hit of a search; nothing when the cloud doesn't tell.
std::optional<std::string> folder_of_hit(const HandlerContext& context, const Json& hit);

// Files to and from the cloud
Json handle_aps_create_folder(const Json& args, HandlerContext& context);
Json handle_aps_download(const Json& args, HandlerContext& context);
Json handle_aps_upload(const Json& args, HandlerContext& context);

/// The answer of a cloud verb while nobody is signed in.
Json reply_aps_not_signed_in(const HandlerContext& context);
/// Ends the verb with that answer unless a token is there (see bridge/common/refusal.h).
void require_cloud_sign_in(const HandlerContext& context);

/// Runs a verb that needs the sign-in. When the cloud ends that on the way, the answer says so, whatever the verb made
/// of it.
Json run_signed_in(VerbHandler verb, const Json& args, HandlerContext& context);

/// A text of hints.json, or one of its lists.
Json cloud_hint(std::string_view key);
std::string cloud_hint_text(std::string_view key);
