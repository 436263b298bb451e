#include "core/channels/own_verbs.h"

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "core/background.h"
#include "core/base/members.h"
#include "core/caller_headers.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/system/http.h"

namespace {

constexpr double kLongestRun = 900, kNoteSeconds = 5;

using TakeAnswer = std::function<void(const std::optional<Json>&)>;

struct Opening {
  std::string run_id, caller;
  bool is_noted = false;  // the add-in has heard of it
};

std::mutex openings_mutex;
std::vector<Opening> openings;

void begin_opening(HandlerContext& context, const std::string& run_id) {
  {
    const std::lock_guard lock(openings_mutex);
    openings.push_back({run_id, context.caller().thread});
  }
  note_callers_openings(context);
}

void end_opening(const std::string& run_id) {
  const std::lock_guard lock(openings_mutex);
  std::erase_if(openings, [&](const Opening& opening) { return opening.run_id == run_id; });
}

void post_and_wait(HandlerContext& context, const std::string& request, const std::string& run_id,
                   const TakeAnswer& when_done) {
  std::optional<Json> answer;
  if (const std::string& address = context.addresses().own_command; !address.empty())
    answer = parse_json(http_post_json(address, request, kLongestRun, caller_headers(context.caller())).body);
  end_opening(run_id);
  when_done(answer);
}

}  // namespace

void note_callers_openings(HandlerContext& context) {
  const std::lock_guard lock(openings_mutex);
  for (Opening& opening : openings)
    if (!opening.is_noted && opening.caller == context.caller().thread)
      opening.is_noted = addin_probe(context, "note_opening", Json::object(), kNoteSeconds)["success"].is_true();
}

void post_to_self(HandlerContext& context, std::string_view verb, const Json& args, TakeAnswer when_done) {
  const std::string run_id = text_member(args, "_runId");
  begin_opening(context, run_id);
  in_background("posting to itself",
                [own = context, run_id, when_done = std::move(when_done),
                 request = json_text(Json::object({{"command", verb}, {"args", args}}))]() mutable {
                  post_and_wait(own, request, run_id, when_done);
                });
}
