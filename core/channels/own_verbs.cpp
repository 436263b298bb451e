#include "core/channels/own_verbs.h"

#include <string>
#include <utility>

#include "core/background.h"
#include "core/base/members.h"
#include "core/caller_headers.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "os-win/os_host.h"

namespace {

constexpr double kLongestRun = 900, kNoteSeconds = 5, kNextTry = 2;

using TakeAnswer = std::function<void(const std::optional<Json>&)>;

/// Whether the add-in has heard of it.
bool note_opening(HandlerContext& context, const std::string& run_id, bool has_ended) {
  const Json run = Json::object({{"runId", run_id}, {"hasEnded", has_ended}});
  return addin_probe(context, "note_opening", run, kNoteSeconds)["success"].is_true();
}

void post_and_wait(HandlerContext& context, const std::string& request, const std::string& run_id,
                   const TakeAnswer& when_done) {
  std::optional<Json> answer;
  if (const std::string& address = context.addresses().own_command; !address.empty())
    answer = parse_json(http_post_json(address, request, kLongestRun, caller_headers(context.caller())).body);
  bool is_noted = note_opening(context, run_id, true);
  when_done(answer);
  // A dialog may hold Fusion up. Until the add-in has heard of the end, it refuses the caller's changes without a name.
  while (!is_noted && !context.host().fusion_pids().empty()) {
    sleep_secs(kNextTry);
    is_noted = note_opening(context, run_id, true);
  }
}

}  // namespace

void post_to_self(HandlerContext& context, std::string_view verb, const Json& args, TakeAnswer when_done) {
  const std::string run_id = text_member(args, "_runId");
  note_opening(context, run_id, false);
  in_background("posting to itself",
                [own = context, run_id, when_done = std::move(when_done),
                 request = json_text(Json::object({{"command", verb}, {"args", args}}))]() mutable {
                  post_and_wait(own, request, run_id, when_done);
                });
}
