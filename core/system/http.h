// The HTTP client. Time-outs are for the whole request and follow the program's clock.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct HttpRequest {
  std::string url;
  std::string method = "GET";
  std::vector<std::pair<std::string, std::string>> headers;
  std::string body;
  double timeout_seconds = 30;
  /// Off for requests that carry a token: it must not follow to another host.
  bool follow_redirects = false;
  /// Answers longer than this fail.
  std::size_t max_bytes = std::size_t{1} << 30;
};

struct HttpAnswer {
  int status = 0;  // 0 when no answer came
  std::vector<std::pair<std::string, std::string>> headers;
  std::string body;
  /// Why there is no answer; contains "timed out" exactly when time ran out.
  std::string problem;
  bool timed_out = false;
  bool unreachable = false;  // nobody took the connection, so nothing was sent

  bool ok() const { return status >= 200 && status < 300; }
  std::string header(std::string_view name) const;
};

/// Never throws. Loopback addresses never go through a proxy.
HttpAnswer http_request(const HttpRequest& request);
HttpAnswer http_get(const std::string& url, double timeout_seconds);
HttpAnswer http_post_json(const std::string& url, const std::string& json, double timeout_seconds,
                          std::vector<std::pair<std::string, std::string>> headers = {});
