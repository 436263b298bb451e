// The client of `kelo`, the desktop agent: windows, clicks, screenshots,
// notifications, processes.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "core/base/json.h"

struct CallerContext;

struct KeloClient {
  std::string address;
  std::optional<std::string> token;
};

/// Where the agent is: ZURN_DIRECT_API_URL, else the port that it noted in
/// ~/.zurn/direct-api-port. Nothing when neither tells.
std::optional<KeloClient> kelo_client_from_env();

struct KeloError {
  enum class Kind { unreachable, refused, failed };
  Kind kind = Kind::unreachable;
  std::string verb;
  std::string code;  // only when refused
  std::string message;
  bool timed_out = false;
};

std::string kelo_error_text(const KeloError& error);

/// The agent's answer or why there is none.
class KeloAnswer {
 public:
  KeloAnswer(Json value) : result_(std::move(value)) {}
  KeloAnswer(KeloError error) : result_(std::move(error)) {}

  explicit operator bool() const { return std::holds_alternative<Json>(result_); }
  const Json& value() const { return std::get<Json>(result_); }
  const KeloError& error() const { return std::get<KeloError>(result_); }
  /// The answer, or null after an error.
  Json value_or_null() const { return *this ? value() : Json(); }

 private:
  std::variant<Json, KeloError> result_;
};

/// Posts {command, args} with the caller's headers. When `output` holds a JSON
/// object, that is the answer, with the reply's other members copied over it.
/// `success` false is a refusal, also in `output` or `data`.
KeloAnswer kelo_post(const KeloClient& client, std::string_view verb, const Json& args, const CallerContext& caller,
                     double timeout_seconds);
/// The same with the client from the environment; unreachable when there is none.
KeloAnswer kelo_post(std::string_view verb, const Json& args, const CallerContext& caller, double timeout_seconds);
/// For a verb that does something, such as a click: `ok` false is a refusal, too.
KeloAnswer kelo_do(std::string_view verb, const Json& args, const CallerContext& caller, double timeout_seconds);
