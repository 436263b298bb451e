#include "core/desktop/user_question.h"

#include <optional>

#include "core/background.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/owner_notification.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr double kQuietSeconds = 900;
/// The notice stands there when the user comes back from lunch, or from a meeting.
constexpr double kPatienceSeconds = 4 * 3600;

Json send_notice(HandlerContext& context, const UserQuestion& question) {
  Json::Array buttons;
  for (const UserQuestion::Button& button : question.buttons)
    buttons.push_back(Json::object({{"label", button.label}, {"id", button.id}}));
  const Json notice = Json::object(
      {{"title", question.title}, {"body", question.text}, {"level", "info"}, {"target", "all"}, {"buttons", buttons}});
  if (!kelo_client_from_env()) return Json::object({{"error", "kelo loopback unavailable"}});
  const KeloAnswer answer = kelo_post("notify_user", notice, context.caller(), 20);
  return answer ? answer.value() : Json::object({{"error", kelo_error_text(answer.error())}});
}

/// Null when the agent gave none.
Json notification_id(const Json& answer) {
  for (const Json* id : {&answer["id"], &answer["data"]["id"], &answer["notificationId"]})
    if (id->is_text()) return *id;
  return {};
}

Json pressed_button(const Json& answer) {
  const Json& response = answer["response"];
  for (const Json* button :
       {&answer["buttonId"], &answer["button"], &response["action"], &response["button"], &response["id"], &response})
    if (button->is_text()) return *button;
  return {};
}

/// The answer to the notice with that id, as `UserAnswered` gets it; nothing when it stays open for hours.
std::optional<Json> wait_for_answer(HandlerContext& context, const std::string& notice) {
  if (!kelo_client_from_env()) return std::nullopt;
  const Json question = Json::object({{"id", notice}, {"target", "all"}});
  for (const double deadline = now_secs() + kPatienceSeconds; now_secs() < deadline; sleep_secs(5)) {
    const Json answer = kelo_post("notify_response", question, context.caller(), 30).value_or_null();
    const Json& told = answer["data"].is_object() ? answer["data"] : answer;
    const Json choice = pressed_button(told);
    if (choice.is_text() || told["pending"].is_false() || told["dismissed"].is_true()) return choice;
  }
  return std::nullopt;
}

}  // namespace

Json ask_user(HandlerContext& context, const UserQuestion& question, const UserAnswered& answered) {
  const auto record = context.settings_dir() / question.record;
  const double last = read_json_file(record).value_or(Json())["at"].as_double();
  if (last >= question.since && now_secs() - last <= kQuietSeconds)
    return Json::object({{"delivered", false}, {"suppressed", "already toasted recently"}});
  const Json answer = send_notice(context, question);
  const Json id = notification_id(answer);
  const auto note = [record, id] {
    (void)write_file(record, json_text(Json::object({{"at", now_secs()}, {"id", id}})));
  };
  // Without the record the user is asked again sooner, as he must be when this one didn't reach him.
  if (notice_was_delivered(answer)) note();
  if (id.is_text()) {
    // Nobody waits for the thread: it ends when the user has answered or the notice is too old.
    in_background("wait for the user's answer", [own = HandlerContext(context.program_pointer(), context.caller()),
                                                 notice = id.as_text(), answered, note]() mutable {
      const std::optional<Json> choice = wait_for_answer(own, notice);
      if (choice && choice->is_text()) note();
      if (choice) answered(own, notice, *choice);
    });
  }
  Json::Array choices;
  for (const UserQuestion::Button& button : question.buttons) choices.push_back(button.label);
  return Json::object(
      {{"delivered", notice_was_delivered(answer)}, {"id", id}, {"error", answer["error"]}, {"choices", choices}});
}
