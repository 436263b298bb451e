// The loopback HTTP server: /command, /status, /health, and /demo/event for the presses in the tour's panel.
#pragma once

#include <memory>
#include <string>

class Router;
struct Program;

class Server {
 public:
  Server(std::shared_ptr<Program> program, std::shared_ptr<const Router> router);
  ~Server();

  /// Binds the address and, when it leaves 127.0.0.1 out, that as well: the
  /// program posts to itself there. Port 0 picks a free one. Throws when the
  /// address can't be bound; the port on success.
  int bind(const std::string& named, int port);
  /// Serves until `stop`; every request has a thread of its own.
  void run();
  void stop();

 private:
  struct Listeners;
  std::unique_ptr<Listeners> listeners_;
};
