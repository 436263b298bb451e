// The program with its HTTP server.
#pragma once

#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "bridge/router.h"
#include "bridge/server.h"
#include "core/system/http.h"
#include "tests/support/temporary_program.h"

/// A server on a free port for the length of a test.
class RunningServer {
 public:
  // The order of the members matters: the port is bound before the address is put together, and
  // the thread starts last, when all that it uses exists. Since bind comes before the constructor
  // returns, a test can use the port at once.
  explicit RunningServer(const TemporaryProgram& program)
      : server_(program.program(), std::make_shared<const Router>(program.program())),
        port_(server_.bind("127.0.0.1", 0)),
        url_("http://127.0.0.1:" + std::to_string(port_)),
        thread_([this] { server_.run(); }) {}
  ~RunningServer() {
    // Stopping makes run() return, so that join can finish. A thread that is destroyed unjoined
    // would end the whole test process.
    server_.stop();
    thread_.join();
  }

  int port() const { return port_; }
  const std::string& url() const { return url_; }
  HttpAnswer ask(const std::string& path, const std::vector<std::pair<std::string, std::string>>& headers) const {
    HttpRequest request;
    request.url = url_ + path;
    request.headers = headers;
    return http_request(request);
  }
  HttpAnswer post(const std::string& body, double timeout = 10000) const {
    return http_post_json(url_ + "/command", body, timeout);
  }

 private:
  Server server_;
  int port_;
  std::string url_;
  std::thread thread_;
};
