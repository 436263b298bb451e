#include "core/channels/own_verbs.h"

#include <string>
#include <utility>

#include "core/background.h"
#include "core/caller_headers.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/system/http.h"

namespace {

constexpr double kLongestRun = 900, kNoteSeconds = 5;

}  // namespace

void post_to_self(HandlerContext& context, std::string_view verb, const Json& args,
                  std::function<void(const std::optional<Json>&)> when_done) {
  const Json request = Json::object({{"command", verb}, {"args", args}});
  Json run = Json::object({{"runId", args["_runId"]}});
  addin_post(context, "note_opening", run, kNoteSeconds);
  run.set("hasEnded", true);
  in_background("posting to itself",
                [own = context, body = json_text(request), run, when_done = std::move(when_done)]() mutable {
                  std::optional<Json> answer;
                  if (const std::string& address = own.addresses().own_command; !address.empty())
                    answer = parse_json(http_post_json(address, body, kLongestRun, caller_headers(own.caller())).body);
                  addin_post(own, "note_opening", run, kNoteSeconds);
                  when_done(answer);
                });
}
