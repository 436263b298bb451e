// The HTTP library's server, made safe for a port that every web page can post to.
#pragma once

#include <httplib.h>

#include <cstddef>

/// Serves one request on a connection, and closes it. The library would go on with whatever a refused or
/// unreadable request left unread, so that its body could pass for a request of its own, without the
/// headers that gave the first one away. It would also keep lines of any length in memory.
class OneRequestServer : public httplib::Server {
 public:
  /// Reading fails behind `most_body_bytes`, counted as they are sent.
  explicit OneRequestServer(std::size_t most_body_bytes) : most_body_bytes_(most_body_bytes) {}

 private:
  bool process_and_close_socket(socket_t socket) override;

  std::size_t most_body_bytes_;
};
