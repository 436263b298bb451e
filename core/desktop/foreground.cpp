#include "core/desktop/foreground.h"

#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr std::size_t kReasonLength = 200;
constexpr double kFrontSeconds = 15;
constexpr int kCaptionMilliseconds = 3000;

}  // namespace

KeloAnswer bring_to_front(HandlerContext& context, std::int64_t hwnd, std::string_view reason) {
  const Json caption = Json::object(
      {{"text", "Zurn: " + std::string(reason)}, {"id", "velquin-foreground"}, {"expiresInMs", kCaptionMilliseconds}});
  (void)kelo_post("desktop_caption", caption, context.caller(), kFrontSeconds);
  const Json front = Json::object({{"hwnd", hwnd}, {"reason", reason}});
  return kelo_do("desktop_bring_to_front", front, context.caller(), kFrontSeconds);
}

Json foreground_reason_required(std::string_view hint) {
  return failure("foreground_reason_required",
                 "Bringing Fusion to the front takes the user's focus and needs a reason.", {}, {{"_hint", hint}});
}

void focus_log_append(const std::filesystem::path& settings_dir, std::string_view verb, std::string_view outcome,
                      std::string_view reason) {
  const Json event = Json::object({{"at", local_time_text(now_secs(), "%Y-%m-%dT%H:%M:%S")},
                                   {"verb", (verb.starts_with("fusion_") ? "" : "fusion_") + std::string(verb)},
                                   {"outcome", outcome},
                                   {"reason", first_chars(reason, kReasonLength)}});
  // A log that can't be written is no reason to stop.
  (void)append_line(settings_dir / "focus-events.jsonl", json_text(event));
}
