/*
 * Turns what is known of a caller into pairs of header name and value, leaving out empty ones, so
 * a caller without any details gives an empty list.
 */
#include "core/caller_headers.h"

#include "core/context.h"

std::vector<std::pair<std::string, std::string>> caller_headers(const CallerContext& caller) {
  std::vector<std::pair<std::string, std::string>> headers = {{"X-Zurn-Caller-Thread", caller.thread},
                                                              {"X-Zurn-Caller-Container", caller.container},
                                                              {"X-Zurn-Caller-Reason", caller.reason}};
  std::erase_if(headers, [](const auto& header) { return header.second.empty(); });
  return headers;
}
