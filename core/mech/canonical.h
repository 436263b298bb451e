// The one byte form in which the journal of mechanical operations compares, stores and measures JSON values.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <utility>

#include "core/base/json.h"

/// Thrown by the journal and its store; admission and the verbs turn it into an answer.
struct JournalError {
  std::string code;
  std::string message;
  /// When an operation id comes back with other arguments: the digest of the first ones.
  std::optional<std::string> existing_request_digest = {};
};

/// Session id and operation id.
using OperationKey = std::pair<std::string, std::string>;

inline constexpr std::size_t kRequestByteLimit = 1 << 20;

/// What Python's json.dumps gives with sorted keys, no blanks and nothing but ASCII.
std::string canonical_json(const Json& value);
/// The canonical text; throws `JournalError` when it is longer than `limit`.
std::string mech_record_size_check(const Json& value, std::size_t limit);
/// The identity of a request's arguments; throws `JournalError` for a request beyond its limit.
std::string request_digest(const Json& request);
/// The request as its canonical text reads back; throws as `request_digest` does.
Json canonical_request(const Json& request);

/// A text of 1 to 128 characters. Not one with invalid UTF-8: in the canonical text all such bytes look alike.
bool bounded_string(const Json& value);
/// Nothing unless `sessionId` and `operationId` are both texts.
std::optional<OperationKey> operation_key(const Json& value);
/// Looser than `==`: 1, 1.0 and true are equal.
bool json_equal(const Json& a, const Json& b);
