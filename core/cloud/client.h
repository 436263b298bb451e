// Requests to Autodesk's cloud with the user's token.
//
// All but the question who is signed in (bridge/cloud/status.cpp) go through
// `aps_request`, which keeps two promises: the user is never charged (free services
// only, counted against a monthly cap), and the token goes to Autodesk only, whatever
// address a caller or an answer gives. The bytes of files go to a storage service
// without it (bridge/cloud/upload.cpp and download.cpp).
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Services that cost nothing, by the beginning of their path.
inline constexpr std::string_view kFreeEndpoints[] = {"/project/v1/", "/data/v1/", "/oss/v2/", "/123D-Circuits/"};

/// Why a request was not sent, or not answered.
struct ApsError {
  enum class Kind { not_signed_in, blocked_non_free_endpoint, usage_cap_reached, http };
  Kind kind = Kind::http;
  std::string detail;  // the refused path, or what went wrong on the way

  std::string text() const;
};

/// An HTTP answer of any status; after an error status 0 and the body {"error": its text}.
struct ApsResponse {
  int status = 0;
  Json body;
  std::optional<ApsError> error;
  bool is_json = true;  // a proxy on the way may answer with a page of its own

  /// Status 200 with a JSON object.
  bool ok() const { return status == 200 && is_json && body.is_object(); }
  /// Status 200 or 201 with a JSON object.
  bool created() const { return ok() || (status == 201 && is_json && body.is_object()); }
};

struct ApsRequest {
  std::string method = "GET";
  /// A path, or a whole address as the links in answers give it.
  std::string target;
  std::vector<std::pair<std::string, std::string>> query;
  std::optional<Json> body;
  std::string content_type = "application/vnd.api+json";
};

ApsResponse aps_request(const HandlerContext& context, const ApsRequest& request);
ApsResponse aps_get(const HandlerContext& context, const std::string& target,
                    std::vector<std::pair<std::string, std::string>> query = {});
ApsResponse aps_post(const HandlerContext& context, const std::string& target, Json body);

/// How the reading of a list went, which the cloud gives out page by page.
struct ApsPages {
  ApsResponse last;   // an error, or an answer that isn't ok(), ended the reading
  int count = 0;      // of the pages that were read
  bool more = false;  // the list goes on behind them

  bool whole() const { return last.ok() && !more; }
};
/// Hands the body of each page to `take`, until that answers false. Very long lists are cut off.
ApsPages aps_each_page(const HandlerContext& context, const std::string& target,
                       const std::vector<std::pair<std::string, std::string>>& query,
                       const std::function<bool(const Json& body)>& take);
/// All elements of a list; those of the pages that were read, when it is not whole.
struct ApsList {
  std::vector<Json> elements;
  ApsPages pages;
};
ApsList aps_list(const HandlerContext& context, const std::string& target,
                 const std::vector<std::pair<std::string, std::string>>& query = {});
/// The most elements that the cloud puts on a page.
inline const std::vector<std::pair<std::string, std::string>> kLongPages = {{"page[limit]", "200"}};

/// The path whose service a target asks, without its query; "" when it isn't one of Autodesk's.
std::string aps_path_of(const HandlerContext& context, std::string_view target);

/// An id as a part of a path. Its ":" and "=" stay; what would lead elsewhere is quoted.
std::string aps_id(std::string_view id);
/// key=value&key=value, quoted.
std::string query_string(const std::vector<std::pair<std::string, std::string>>& pairs);
/// The elements of the answer's "data"; empty when it is no list.
std::vector<Json> aps_data_list(const Json& body);

/// Where a version's bytes are stored.
struct StorageId {
  std::string bucket, object;
};
StorageId aps_split_storage_id(std::string_view storage_id);
