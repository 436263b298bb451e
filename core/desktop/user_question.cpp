#include "core/desktop/user_question.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "core/background.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/owner_notification.h"
#include "core/records/process_marks.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

constexpr double kQuietSeconds = 900;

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

/// The button that was pressed on the notice with that id, null when it was only closed; nothing when the agent can't
/// tell of it any more. It may stand overnight.
std::optional<Json> wait_for_choice(HandlerContext& context, const std::string& notice) {
  const Json question = Json::object({{"id", notice}, {"target", "all"}});
  for (double heard_at = awake_secs(); awake_secs() - heard_at < kQuietSeconds; sleep_secs(5)) {
    const KeloAnswer answer = kelo_post("notify_response", question, context.caller(), 30);
    if (!answer) continue;
    heard_at = awake_secs();
    const Json& told = answer.value()["data"].is_object() ? answer.value()["data"] : answer.value();
    const Json choice = pressed_button(told);
    if (choice.is_text() || told["pending"].is_false() || told["dismissed"].is_true()) return choice;
  }
  return std::nullopt;
}

// A question's record, which the next program reads too: {"at", "id"} of the last notice, those that stand as
// {"standing": {id: {"at", "about", "fusion"}}}, and the last {"answer": {"at", "choice"}}.

Json read_record(const HandlerContext& context, const std::string& record) {
  return read_json_file(context.settings_dir() / record).value_or(Json());
}

void note_question(HandlerContext& context, const std::filesystem::path& record, const Json& id, const Json& about) {
  Json::Array fusion;
  for (const std::uint32_t pid : context.host().fusion_pids()) fusion.push_back(process_mark(context.host(), pid));
  (void)update_json_file(record, [&](Json& noted) {
    noted.set("at", now_secs());
    noted.set("id", id);
    if (id.is_text())
      noted.member("standing")
          .set(id.as_text(), Json::object({{"at", now_secs()}, {"about", about}, {"fusion", fusion}}));
  });
}

void note_answer(const std::filesystem::path& record, const Json& choice) {
  if (!choice.is_text()) return;
  (void)update_json_file(record, [&](Json& noted) {
    noted.set("at", now_secs());
    noted.set("answer", Json::object({{"at", now_secs()}, {"choice", choice}}));
  });
}

void forget_notice(const std::filesystem::path& record, const std::string& notice) {
  (void)update_json_file(record, [&](Json& noted) { noted.member("standing").erase(notice); });
}

/// Whether a notice stands that asks about the Fusion which now runs, since that time.
bool stands(HandlerContext& context, const Json& noted, double since) {
  const auto still_there = [&](const Json& mark) { return still_runs(context.host(), mark); };
  return std::ranges::any_of(noted["standing"].members(), [&](const auto& notice) {
    return notice.second["at"].as_double() >= since &&
           std::ranges::any_of(notice.second["fusion"].items(), still_there);
  });
}

/// Nobody waits for the thread: it ends when the notice is gone.
void await_answer(const HandlerContext& context, const std::filesystem::path& record, UserAnswer answer,
                  UserAnswered answered) {
  in_background("wait for the user's answer", [own = HandlerContext(context.program_pointer(), context.caller()),
                                               record, answer = std::move(answer), answered]() mutable {
    if (std::optional<Json> choice = wait_for_choice(own, answer.notice)) {
      answer.choice = *std::move(choice);
      note_answer(record, answer.choice);
      answered(own, answer);
    }
    forget_notice(record, answer.notice);  // only now: what he has chosen is done, even if the program ends meanwhile
  });
}

}  // namespace

Json ask_user(HandlerContext& context, const UserQuestion& question, UserAnswered answered) {
  static std::mutex asking;  // several agents may meet the same Fusion at once
  const std::lock_guard turn(asking);
  const auto record = context.settings_dir() / question.record;
  const Json noted = read_record(context, question.record);
  const double last = noted["at"].as_double();
  const bool was_just_asked = last >= question.since && now_secs() - last <= kQuietSeconds;
  if (was_just_asked || stands(context, noted, question.since))
    return Json::object({{"delivered", false}, {"suppressed", "already toasted recently"}});
  const Json answer = send_notice(context, question);
  const Json id = notification_id(answer);
  // One that didn't reach him is no reason to keep quiet.
  if (notice_was_delivered(answer)) note_question(context, record, id, question.about);
  if (id.is_text())
    await_answer(context, record, {.notice = id.as_text(), .about = question.about, .asked_at = now_secs()}, answered);
  Json::Array choices;
  for (const UserQuestion::Button& button : question.buttons) choices.push_back(button.label);
  return Json::object(
      {{"delivered", notice_was_delivered(answer)}, {"id", id}, {"error", answer["error"]}, {"choices", choices}});
}

void await_standing_questions(HandlerContext& context, const std::string& record, UserAnswered answered) {
  const Json noted = read_record(context, record);
  for (const auto& [notice, asked] : noted["standing"].members())
    await_answer(context, context.settings_dir() / record,
                 {.notice = notice, .about = asked["about"], .asked_at = asked["at"].as_double()}, answered);
}

bool question_stands(HandlerContext& context, const std::string& record) {
  return stands(context, read_record(context, record), 0);
}

Json last_answer(HandlerContext& context, const std::string& record) { return read_record(context, record)["answer"]; }
