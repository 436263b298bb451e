/*
 * Sends requests to the cloud and reads its paged lists. `aps_request` gets a token, checks the
 * path against the free services and calls `send`, which counts the request before it goes out; an
 * answer of 401 leads to one more try with another token. The functions for getting, posting and
 * listing all end in `aps_request`, so its checks hold for them too. What goes wrong before or on
 * the way comes back as status 0 with an error, while HTTP answers keep their own status.
 */
#include "core/cloud/client.h"

#include <algorithm>
#include <cctype>
#include <iterator>

#include "core/answer_due.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/cloud/tokens.h"
#include "core/cloud/usage.h"
#include "core/context.h"
#include "core/system/http.h"

namespace {

constexpr double kRequestSeconds = 120;
constexpr double kAnswerSeconds = 1;  // for the verb, after its last request
constexpr std::size_t kMaxAnswer = std::size_t{10} << 20;
constexpr int kMostPages = 25;
constexpr int kUnauthorized = 401;

ApsResponse failed(ApsError::Kind kind, std::string detail = {}) {
  ApsError error{kind, std::move(detail)};
  Json body = Json::object({{"error", error.text()}});
  return {0, std::move(body), std::move(error)};
}

/// "/data/v1/../../other/v2" would be asked as "/other/v2".
bool climbs(std::string_view path) {
  // Decoded first, so that "%2e%2e" and "%5C" are seen as the ".." and the backslash they stand
  // for. Whole steps are compared: "/data/v1/a..b" passes, "/data/v1/%2e%2e/x" doesn't.
  const std::vector<std::string> steps = split(replace_all(url_decode(path), "\\", "/"), "/");
  return std::ranges::any_of(steps, [](const std::string& step) { return step == "." || step == ".."; });
}

bool is_free(std::string_view path) {
  // The slash that ends each entry is part of the test, so "/data/v10/x" doesn't pass as
  // "/data/v1/". An empty path matches no entry and is refused.
  return !climbs(path) && std::ranges::any_of(kFreeEndpoints, [&](auto start) { return path.starts_with(start); });
}

std::string address_of(const HandlerContext& context, const ApsRequest& request) {
  // A whole address is used as it stands, so it must have passed `aps_path_of` and `is_free`
  // before.
  std::string address = request.target.starts_with('/') ? context.addresses().cloud.services : std::string();
  address += request.target;
  // A target may carry a query of its own; further pairs are then joined to it with "&".
  if (!request.query.empty()) address += (contains(address, "?") ? "&" : "?") + query_string(request.query);
  return address;
}

ApsResponse send(const HandlerContext& context, const ApsRequest& request, const std::string& token) {
  // With 31 seconds left the request may take 30; with 200 left, the limit of 120 applies.
  const double left = seconds_left(context) - kAnswerSeconds;
  if (left <= 0) return failed(ApsError::Kind::http, "the verb's time is up");
  // Counted after the look at the time, so a request given up for lack of time uses up nothing.
  // One that fails on the way has been counted.
  if (!aps_count_call(aps_dir(context))) return failed(ApsError::Kind::usage_cap_reached);
  HttpRequest http;
  http.url = address_of(context, request);
  http.method = request.method;
  http.headers = {{"Authorization", "Bearer " + token}};
  if (request.body) {
    http.headers.emplace_back("Content-Type", request.content_type);
    http.body = json_text(*request.body);
  }
  http.timeout_seconds = std::min(kRequestSeconds, left);
  http.max_bytes = kMaxAnswer;
  const HttpAnswer answer = http_request(http);
  if (answer.status == 0) return failed(ApsError::Kind::http, answer.problem);
  const std::string text = to_utf8(answer.body);
  const std::optional<Json> body = parse_json(text);
  // A body that is no JSON is wrapped as {"text": ...}. Only `is_json` then keeps `ok()` from
  // taking a status 200 with that object for a real answer.
  return {answer.status, body.value_or(Json::object({{"text", text}})), {}, body.has_value()};
}

std::string next_page(const Json& body) {
  // The link may be an object with "href" or a plain text. Without one the result is "", which
  // ends the reading of pages.
  const Json& next = body["links"]["next"];
  return next["href"].is_text() ? next["href"].as_text() : next.as_text();
}

}  // namespace

std::string ApsError::text() const {
  switch (kind) {
    case Kind::not_signed_in: return "not_signed_in";
    case Kind::blocked_non_free_endpoint: return "blocked_non_free_endpoint: " + detail;
    case Kind::usage_cap_reached: return "usage_cap_reached";
    case Kind::http: break;
  }
  return "http: " + detail;
}

std::string aps_path_of(const HandlerContext& context, std::string_view target) {
  const std::string& services = context.addresses().cloud.services;
  if (target.starts_with("http")) {
    // The slash belongs to the comparison: without it, a host whose name merely begins like that
    // of the services would pass and be sent the token.
    if (!target.starts_with(services + "/")) return {};
    target.remove_prefix(services.size());
  }
  // "/data/v1/x?y=1" gives "/data/v1/x". A target that starts with neither "http" nor "/" comes
  // back unchanged and then matches no free service.
  return std::string(target.substr(0, target.find_first_of("?#")));
}

ApsResponse aps_request(const HandlerContext& context, const ApsRequest& request) {
  const std::optional<std::string> token = aps_access_token(context);
  if (!token) return failed(ApsError::Kind::not_signed_in);
  const std::string path = aps_path_of(context, request.target);
  // Must come before `send`, which adds the token to whatever address it is given. An empty path
  // means a foreign address, and the error then names the whole target.
  if (!is_free(path)) return failed(ApsError::Kind::blocked_non_free_endpoint, path.empty() ? request.target : path);

  ApsResponse response = send(context, request, *token);
  if (response.status != kUnauthorized) return response;
  // The cloud may end a token before its time, as after a change of password. Where it refuses a new one as well, that
  // is about what was asked for.
  const std::optional<std::string> renewed = aps_token_in_place_of(context, *token);
  // The second try is counted against the cap as well, and its answer is returned whatever it is.
  return renewed ? send(context, request, *renewed) : failed(ApsError::Kind::not_signed_in);
}

ApsResponse aps_get(const HandlerContext& context, const std::string& target,
                    std::vector<std::pair<std::string, std::string>> query) {
  ApsRequest request;
  request.target = target;
  request.query = std::move(query);
  return aps_request(context, request);
}

ApsResponse aps_post(const HandlerContext& context, const std::string& target, Json body) {
  ApsRequest request;
  request.method = "POST";
  request.target = target;
  request.body = std::move(body);
  return aps_request(context, request);
}

ApsPages aps_each_page(const HandlerContext& context, const std::string& target,
                       const std::vector<std::pair<std::string, std::string>>& query,
                       const std::function<bool(const Json& body)>& take) {
  ApsPages pages;
  std::string next = target;
  while (!next.empty() && pages.count < kMostPages) {
    pages.last = pages.count == 0 ? aps_get(context, next, query) : aps_get(context, next);  // links bring their query
    if (!pages.last.ok()) break;
    ++pages.count;
    // Read before `take` gets the page, so that `more` is right also when `take` ends the reading
    // here.
    next = next_page(pages.last.body);
    if (!take(pages.last.body)) break;
  }
  // A list of exactly 25 pages ends without a link and is whole; one of 26 is cut and has `more`
  // set. At 200 elements a page, that is 5000 elements at most.
  pages.more = pages.last.ok() && !next.empty();
  return pages;
}

ApsList aps_list(const HandlerContext& context, const std::string& target,
                 const std::vector<std::pair<std::string, std::string>>& query) {
  ApsList list;
  list.pages = aps_each_page(context, target, query, [&](const Json& body) {
    std::ranges::move(aps_data_list(body), std::back_inserter(list.elements));
    return true;
  });
  return list;
}

std::string aps_id(std::string_view id) {
  // What a path may hold besides letters and digits. "%" stays as well: some callers
  // pass ids that are quoted already.
  constexpr std::string_view kKept = "-._~!$&'()*+,;=:@%";
  std::string quoted;
  // Goes byte by byte: "a/b?c" becomes "a%2Fb%3Fc", so an id can't add a step or a query to the
  // path. The cast is needed because `isalnum` is undefined for negative values, which the bytes
  // of non-ASCII letters may have.
  for (const char c : id)
    quoted += std::isalnum(static_cast<unsigned char>(c)) || contains(kKept, {&c, 1}) ? std::string(1, c)
                                                                                      : url_component({&c, 1});
  return quoted;
}

std::string query_string(const std::vector<std::pair<std::string, std::string>>& pairs) {
  std::string text;
  for (const auto& [key, value] : pairs)
    text += (text.empty() ? "" : "&") + url_component(key) + "=" + url_component(value);
  return text;
}

std::vector<Json> aps_data_list(const Json& body) { return body["data"].items(); }

// "x:os.object:b1/dir/part" gives bucket "b1" and object "dir/part": the first slash behind the
// mark divides them, later ones belong to the object. Without a slash all of it is the bucket, and
// the object is empty.
StorageId aps_split_storage_id(std::string_view storage_id) {
  constexpr std::string_view kMark = "os.object:";
  if (const std::size_t mark = storage_id.rfind(kMark); mark != std::string_view::npos)
    storage_id.remove_prefix(mark + kMark.size());
  const std::size_t slash = storage_id.find('/');
  if (slash == std::string_view::npos) return {std::string(storage_id), {}};
  return {std::string(storage_id.substr(0, slash)), std::string(storage_id.substr(slash + 1))};
}
