/*
 * Builds the two kinds of answer, success and failure, and adds the closing members once it is
 * known which verb ran. The caller's members are set after the fixed ones, in the order given.
 */
#include "bridge/reply.h"

namespace {

constexpr const char* kContribute =
    "If this is a bridge defect or a gap, the source is open: zurn-wiki repo clone zurn/velquin (the "
    "wiki page is the repo; a GitHub mirror is linked from the page). File it with this reply JSON "
    "(zurn-wiki issue create zurn/velquin) or fix it and send a PR (zurn-wiki pr create). The "
    "fusion-contributing skill has the steps, including trying your build on your own box behind a dev "
    "pin.";

}  // namespace

Json success(std::initializer_list<Json::Member> members) {
  Json reply = Json::object({{"success", true}});
  for (const auto& [key, value] : members) reply.set(key, value);
  return reply;
}

Json failure(std::string_view code, std::string_view error, std::string_view hint,
             std::initializer_list<Json::Member> more) {
  Json reply = Json::object({{"success", false}, {"errorCode", code}, {"error", error}});
  if (!hint.empty()) reply.set("_hint", hint);
  for (const auto& [key, value] : more) reply.set(key, value);
  return reply;
}

// An answer that is no object stays as it is. The note on contributing needs a `success` that is
// really false, not merely absent, and doesn't replace one that the handler set.
void finish_reply(Json& reply, std::string_view posted_name, std::string_view effective_verb) {
  if (!reply.is_object()) return;
  if (effective_verb != posted_name) reply.set("aliasOf", effective_verb);
  if (reply["success"].is_false() && reply["_contribute"].is_null()) reply.set("_contribute", kContribute);
}
