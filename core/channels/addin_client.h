// The client of the add-in inside Fusion.
//
// These are the bare requests. Verbs use `context.addin(...)`, which adds the
// command's own time-out and the gates (core/lifecycle/addin_call.h).
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// POSTs {command, args}. The add-in's answer, or `success` false with an
/// `error` beginning "Add-in request failed". No gates, no time-out table.
Json addin_post(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds);
/// The same for probes that tell whether Fusion answers: they never count as a request in flight.
Json addin_probe(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds);
/// GETs the add-in's /status; nothing unless it answers a JSON object.
std::optional<Json> addin_status_get(HandlerContext& context, double timeout_seconds);
/// GETs the add-in's /health: "status", "main_thread" ("free", "busy", "blocked"), "pending_commands".
std::optional<Json> addin_health_get(HandlerContext& context, double timeout_seconds);
/// Whether the add-in's /health answers.
bool addin_health(HandlerContext& context, double timeout_seconds);

/// Whether an answer is the client's report that it got none from the add-in, or none that can be read.
bool addin_request_failed(const Json& answer);
/// Whether it is the report that none came at all.
bool addin_gave_no_answer(const Json& answer);
/// Whether an answer tells that time ran out: the client's report, or the add-in's that Fusion takes up no work.
bool addin_timed_out(const Json& answer);

enum class Fate { not_run, running, ended, unknown };
/// What has become of a command for whose answer nobody waits any more. One that hadn't begun by then never will.
Fate fate_of_command(HandlerContext& context, const Json& answer);

/// Notes that the add-in answered in the Fusion now running ("addin-answered.json"). Of two, only the add-in's
/// status tells which one it is.
void addin_answered_in_this_fusion(HandlerContext& context, const Json& status = {});
/// Why the add-in counts as loaded in these Fusion processes although it is silent:
/// its last answer, its open port, requests in flight. Nothing when there is no evidence, or when nobody has listened
/// on its port for a while: that stays open however busy Fusion is.
std::optional<Json> addin_alive_evidence(HandlerContext& context, const std::vector<std::uint32_t>& fusion_pids);

struct ListedDocuments {
  Json::Array rows;
  double at = 0;                           // when it was asked for them
  std::vector<std::uint32_t> fusion_pids;  // then
};

/// The open documents as the add-in told them last in the Fusion that now runs, if only to the program before this one.
std::optional<ListedDocuments> documents_listed_last(HandlerContext& context);

/// When the add-in answered last, also to the program that ran before this one (to the minute); 0 if never.
double addin_answered_at(HandlerContext& context);
/// Whether it has answered at that time or later.
bool addin_has_answered_since(HandlerContext& context, double at);

struct AddinRequest {
  std::uint64_t id;
  std::string command;
  double started_at;
};

/// What the client remembers between requests.
struct AddinState {
  std::mutex mutex;
  std::vector<AddinRequest> in_flight;
  std::uint64_t next_id = 1;
  double answered_at = 0;                  // the last answer of any kind
  std::optional<double> silent_since;      // when the first question was asked that has stayed open since then
  std::optional<double> closed_since;      // when its port was first found closed, and not open since then
  std::vector<std::uint32_t> answered_in;  // Fusion's processes at the last answer that was noted
  double noted_at = 0;
  ListedDocuments documents;
};
