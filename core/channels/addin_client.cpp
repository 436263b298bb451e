/*
 * Sends commands and questions to the add-in over HTTP and turns each outcome, failure included,
 * into a value the caller can examine. Commands go through `post`, plain questions through `ask`
 * and `get`; both note a silence when no HTTP status came back, and a usable answer ends in
 * `addin_answered_in_this_fusion`. What is learnt lives in the shared AddinState, whose mutex is
 * held for short stretches and not during a request. A part of it is also written to a record
 * file, from which a program that starts later can tell when the add-in answered and which
 * documents it listed.
 */
#include "core/channels/addin_client.h"

#include <algorithm>
#include <atomic>

#include "core/base/hashes.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/records/process_marks.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "core/system/sockets.h"
#include "os-win/os_host.h"

namespace {

/// Keeps a request on the list for as long as it is on its way.
class InFlight {
 public:
  // The id, taken under the lock, is what the destructor searches for. The command's name wouldn't
  // do, as two requests with the same command may be under way together.
  InFlight(AddinState& state, std::string_view command) : state_(state) {
    const std::lock_guard lock(state_.mutex);
    id_ = state_.next_id++;
    state_.in_flight.push_back({id_, std::string(command), now_secs()});
  }
  // Runs however the request ends, by exception too, so no entry outlives its call.
  ~InFlight() {
    const std::lock_guard lock(state_.mutex);
    std::erase_if(state_.in_flight, [&](const AddinRequest& request) { return request.id == id_; });
  }
  InFlight(const InFlight&) = delete;
  InFlight& operator=(const InFlight&) = delete;

 private:
  AddinState& state_;
  std::uint64_t id_;
};

/// What a program that starts later wants to know of the last answer.
std::filesystem::path answer_record(const HandlerContext& context) {
  return context.settings_dir() / "addin-answered.json";
}

/// Whether the add-in's last answer came from that process.
bool has_answered_in(HandlerContext& context, std::uint32_t pid, const Json& record) {
  // A mark has to carry the pid and also pass `still_runs`. In a record without a `processes`
  // array the bare id decides.
  const Json& marks = record["processes"];
  const auto is_it = [&](const Json& mark) { return mark["pid"] == Json(pid) && still_runs(context.host(), mark); };
  // An older version of the program noted the ids alone.
  return marks.is_array() ? std::ranges::any_of(marks.items(), is_it)
                          : std::ranges::count(record["pids"].items(), Json(pid)) > 0;
}

/// For a question that nobody has answered; the answer to a later one shows that Fusion hears again.
void note_silence(HandlerContext& context, double asked_at) {
  AddinState& state = *context.program().addin;
  const std::lock_guard lock(state.mutex);
  // Questions may overlap. If one asked at 100 fails at 110, but another was answered at 106, then
  // 106 is not before 100 and no silence is noted. A silence already noted keeps its earlier time.
  if (!state.silent_since && state.answered_at < asked_at) state.silent_since = asked_at;
}

/// Somebody may stop the add-in and run it again.
constexpr double kClosedForGood = 60;

// `addin_request_failed` and `addin_gave_no_answer` recognise a failure by this beginning and by
// the ending below, so whatever builds such an error has to leave both ends of the text as they
// are.
constexpr std::string_view kRequestFailed = "Add-in request failed: ";
constexpr std::string_view kNotJson = "non-JSON answer";

Json request_failed(std::string_view why) { return plain_failure(std::string(kRequestFailed).append(why)); }

std::string new_request_id() {
  // Drawn once per run, so that ids from two runs are unlikely to meet although the counter starts
  // again at 1.
  static const std::string program = hex_text(random_bytes(4));
  static std::atomic<std::uint64_t> last = 0;
  return program + "-" + std::to_string(++last);
}

// The two commands that list documents keep them under different keys. The list is dated by when
// it was asked for, not by when it came, since a later change may be absent from it.
void remember_documents(HandlerContext& context, std::string_view command, double asked_at, const Json& answer) {
  const bool lists_them = command == "document_info" || command == "get_app_state";
  if (!lists_them || !answer["success"].is_true()) return;
  const Json& rows = answer["data"][command == "document_info" ? "openDocuments" : "documents"];
  ListedDocuments documents{rows.items(), asked_at, context.fusion_pids()};
  AddinState& state = *context.program().addin;
  const std::lock_guard lock(state.mutex);
  // Lifts the once-a-minute limit, so that `addin_answered_in_this_fusion`, which `post` calls
  // next, writes a changed list without waiting.
  if (!(Json(documents.rows) == Json(state.documents.rows))) state.noted_at = 0;
  state.documents = std::move(documents);
}

Json post(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds) {
  const std::string id = new_request_id();
  const Json request = Json::object({{"command", command},
                                     {"args", args.is_null() ? Json::object() : args},
                                     {"id", id},
                                     {"caller", context.caller().thread}});
  const double asked_at = now_secs();
  const HttpAnswer answer = http_post_json(context.addresses().addin + "/command", json_text(request), timeout_seconds);
  // Comes before the returns below, so that an unreachable add-in and one that ran out of time are
  // both noted as silent.
  if (answer.status == 0) note_silence(context, asked_at);
  if (answer.unreachable) return request_failed(answer.problem);
  // Failures after this point carry the id, by which `fate_of_command` can look the command up in
  // the add-in's `/requests`.
  const Json sent = Json::object({{"requestId", id}});
  if (answer.status == 0) return request_failed(answer.problem).merge(sent);
  std::optional<Json> parsed = parse_json(answer.body);
  if (!parsed || !parsed->is_object()) return request_failed(kNotJson).merge(sent);
  // Has to come before the next call, which copies the remembered documents into the record file.
  remember_documents(context, command, asked_at, *parsed);
  addin_answered_in_this_fusion(context);
  return *std::move(parsed);
}

HttpAnswer ask(HandlerContext& context, const char* path, double timeout_seconds) {
  const double asked_at = now_secs();
  HttpAnswer answer = http_get(context.addresses().addin + path, timeout_seconds);
  if (answer.status == 0) note_silence(context, asked_at);
  return answer;
}

std::optional<Json> get(HandlerContext& context, const char* path, double timeout_seconds) {
  const HttpAnswer answer = ask(context, path, timeout_seconds);
  if (!answer.ok()) return std::nullopt;
  std::optional<Json> parsed = parse_json(answer.body);
  // Hands over the parsed body because its `pid`, if it has one, tells which of several Fusion
  // processes answered.
  if (parsed) addin_answered_in_this_fusion(context, *parsed);
  return parsed;
}

}  // namespace

bool addin_request_failed(const Json& answer) {
  return !answer["success"].is_true() && answer["error"].as_text().starts_with(kRequestFailed);
}

bool addin_gave_no_answer(const Json& answer) {
  // An unreadable answer is still an answer: somebody was listening. Hence the failure that ends
  // in `kNotJson` is excluded here.
  return addin_request_failed(answer) && !answer["error"].as_text().ends_with(kNotJson);
}

bool addin_timed_out(const Json& answer) {
  if (answer["errorCode"] == Json("main_thread_blocked")) return true;  // the add-in has waited for us
  return addin_request_failed(answer) && contains(answer["error"].as_text(), "timed out");
}

Fate fate_of_command(HandlerContext& context, const Json& answer) {
  if (!addin_request_failed(answer)) return Fate::not_run;  // the add-in itself has refused it
  // Converts real time into the program's own seconds: with `real_seconds(1)` at 0.1 this gives 5,
  // at 1 it gives 0.5.
  const double half_a_real_second = 0.5 / real_seconds(1);  // after which the add-in sees that its caller has gone
  // Looks up to four times, because a state other than the ones tested below may still change
  // while the add-in isn't busy. If `/requests` itself fails, the state is null and the first look
  // ends with `unknown`.
  for (int look = 0; look < 4; ++look) {
    const Json requests = get(context, "/requests", 3).value_or(Json());
    const Json& state = requests[answer["requestId"].as_text()];
    if (state == Json("not_run")) return Fate::not_run;
    if (state == Json("ended")) return Fate::ended;
    if (state.is_null()) return Fate::unknown;  // Fusion was restarted, or its add-in is an older one
    // A command that the main thread never took up doesn't make it busy.
    if (addin_status_get(context, 3).value_or(Json())["busy"].is_true()) return Fate::running;
    sleep_secs(half_a_real_second);
  }
  return Fate::unknown;
}

Json addin_post(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds) {
  // Needs its name: an unnamed object would be destroyed at the end of this statement, before the
  // request is sent.
  const InFlight in_flight(*context.program().addin, command);
  return post(context, command, args, timeout_seconds);
}

Json addin_probe(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds) {
  return post(context, command, args, timeout_seconds);
}

std::optional<Json> addin_status_get(HandlerContext& context, double timeout_seconds) {
  return get(context, "/status", timeout_seconds);
}

std::optional<Json> addin_health_get(HandlerContext& context, double timeout_seconds) {
  return get(context, "/health", timeout_seconds);
}

bool addin_health(HandlerContext& context, double timeout_seconds) {
  // The status code alone decides and the body isn't parsed. With several Fusion processes the
  // answer therefore updates the times but is credited to none of them.
  const bool healthy = ask(context, "/health", timeout_seconds).ok();
  if (healthy) addin_answered_in_this_fusion(context);
  return healthy;
}

std::optional<ListedDocuments> documents_listed_last(HandlerContext& context) {
  const std::vector<std::uint32_t> pids = context.host().fusion_pids();
  AddinState& state = *context.program().addin;
  {
    const std::lock_guard lock(state.mutex);
    // Once this run has a list, the file is no longer consulted. If Fusion's processes have
    // changed since, the result is nothing rather than an older list.
    if (state.documents.at > 0)
      return state.documents.fusion_pids == pids ? std::optional(state.documents) : std::nullopt;
  }
  const Json record = read_json_file(answer_record(context)).value_or(Json());
  const Json& listed = record["documents"];
  // A list from the file counts only if Fusion runs and every one of its processes is among those
  // that answered. With processes 10 and 20 running and only 10 recorded, it is rejected.
  const bool is_known =
      !pids.empty() && listed["at"].as_double() > 0 &&
      std::ranges::all_of(pids, [&](std::uint32_t pid) { return has_answered_in(context, pid, record); });
  return is_known ? std::optional(ListedDocuments{listed["rows"].items(), listed["at"].as_double(), pids})
                  : std::nullopt;
}

void addin_answered_in_this_fusion(HandlerContext& context, const Json& status) {
  AddinState& state = *context.program().addin;
  std::vector<std::uint32_t> pids = context.fusion_pids();
  // A single process needs no proof. Of several, only the one that the status names remains;
  // without a `pid` in the status none does, and the function returns below once the times are
  // set.
  if (pids.size() > 1) std::erase_if(pids, [&](std::uint32_t pid) { return status["pid"] != Json(pid); });
  const double now = now_secs();
  Json documents;
  {
    // The file only matters to a program that starts later, so once a minute is enough.
    const std::lock_guard lock(state.mutex);
    // These three are set for every answer, even one that can't be credited to a process, because
    // they only say that the add-in is heard again.
    state.answered_at = now;
    state.silent_since.reset();
    state.closed_since.reset();
    if (pids.empty()) return;
    // With `noted_at` at 1000, an answer from the same processes at 1030 stops here, and one at
    // 1060 goes on to write the file.
    if (state.answered_in == pids && now - state.noted_at < 60) return;
    // Set before the lock is released, so that another thread's answer in the meantime finds the
    // record already noted and doesn't write it too.
    state.answered_in = pids;
    state.noted_at = now;
    // Documents listed under other processes are left out; the record then holds null, which
    // `documents_listed_last` takes for no list.
    if (state.documents.fusion_pids == pids)
      documents = Json::object({{"at", state.documents.at}, {"rows", state.documents.rows}});
  }
  // From here on the lock is free, so asking the host and writing the file hold up no other
  // request.
  Json::Array marks;
  for (const std::uint32_t pid : pids) marks.push_back(process_mark(context.host(), pid));
  const Json record = Json::object({{"pids", Json(pids)}, {"processes", marks}, {"at", now}, {"documents", documents}});
  (void)write_file(answer_record(context), json_text(record));
}

double addin_answered_at(HandlerContext& context) {
  AddinState& state = *context.program().addin;
  {
    const std::lock_guard lock(state.mutex);
    // Zero means no answer yet in this run; only then does the time in the file count.
    if (state.answered_at > 0) return state.answered_at;
  }
  return read_json_file(answer_record(context)).value_or(Json())["at"].as_double();
}

bool addin_has_answered_since(HandlerContext& context, double at) { return addin_answered_at(context) >= at; }

std::optional<Json> addin_alive_evidence(HandlerContext& context, const std::vector<std::uint32_t>& fusion_pids) {
  if (fusion_pids.empty()) return std::nullopt;
  Json evidence = Json::object();
  if (const auto answered = read_json_file(answer_record(context))) {
    if (std::ranges::any_of(fusion_pids, [&](std::uint32_t pid) { return has_answered_in(context, pid, *answered); }))
      evidence.set("addinLastAnsweredAt", (*answered)["at"]);
  }
  const std::string& address = context.addresses().addin;
  // The port is what follows the last colon: an address ending in ":5000" gives 5000.
  const bool is_open = port_answers(std::atoi(address.substr(address.rfind(':') + 1).c_str()), 0.5);
  if (is_open) evidence.set("addinPortOpen", true);
  AddinState& state = *context.program().addin;
  {
    const std::lock_guard lock(state.mutex);
    // Keeps the time of the first closed finding and forgets it once the port is open. Found
    // closed at 100 and again at 160, it has been closed for 60 seconds, and the next line then
    // returns nothing, even if an earlier answer is on record.
    state.closed_since = is_open ? std::nullopt : std::optional(state.closed_since.value_or(now_secs()));
    if (state.closed_since && now_secs() - *state.closed_since >= kClosedForGood) return std::nullopt;
    if (!state.in_flight.empty()) evidence.set("addinRequestsInFlight", state.in_flight.size());
  }
  // Requests alone prove nothing: they may be waiting for an add-in that never loaded.
  if (!evidence.contains("addinLastAnsweredAt") && !evidence.contains("addinPortOpen")) return std::nullopt;
  return evidence;
}
