/*
 * Builds JSON replies from a few fixed members, to which the caller's own are added one by one.
 */
#include "core/base/reply.h"

Json success(std::initializer_list<Json::Member> members) {
  Json reply = Json::object({{"success", true}});
  for (const auto& [key, value] : members) reply.set(key, value);
  return reply;
}

Json failure(std::string_view code, std::string_view error, std::string_view hint,
             std::initializer_list<Json::Member> more) {
  Json reply = Json::object({{"success", false}, {"errorCode", code}, {"error", error}});
  // Without a hint the member is absent, not an empty text.
  if (!hint.empty()) reply.set("_hint", hint);
  for (const auto& [key, value] : more) reply.set(key, value);
  return reply;
}

// `error` may be any JSON value here; a code appears only if `more` brings it.
Json plain_failure(const Json& error, std::initializer_list<Json::Member> more) {
  Json reply = Json::object({{"success", false}, {"error", error}});
  for (const auto& [key, value] : more) reply.set(key, value);
  return reply;
}
