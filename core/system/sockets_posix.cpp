/*
 * Sets up sockets and probes ports of the loopback address with plain POSIX calls. The probes use
 * short-lived sockets of their own: one is bound to let the kernel pick a port, another connects
 * without blocking and waits with poll. The setters work on a socket that the caller owns, and
 * don't report whether the system took the setting.
 */
#include <arpa/inet.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "core/system/clock.h"
#include "core/system/sockets.h"

namespace {

sockaddr_in loopback(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

}  // namespace

void start_sockets() { ::signal(SIGPIPE, SIG_IGN); }

void claim_port_alone(SocketHandle socket) {
  const int yes = 1;
  ::setsockopt(static_cast<int>(socket), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
}

void set_backlog(SocketHandle socket, int connections) { ::listen(static_cast<int>(socket), connections); }

void accept_refusal_at_once(SocketHandle) {}

std::string machine_name() {
  // Zeroed, and one byte larger than what the call is told, so that a name cut short still ends in
  // a zero.
  char name[256] = "";
  ::gethostname(name, sizeof name - 1);
  return name;
}

bool is_ip_address(const std::string& host) {
  // Large enough for either version, as inet_pton writes 4 or 16 bytes; just its verdict is used.
  in6_addr address;
  return ::inet_pton(AF_INET, host.c_str(), &address) == 1 || ::inet_pton(AF_INET6, host.c_str(), &address) == 1;
}

int free_port() {
  const int fd = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // Port 0 lets the kernel choose, and getsockname then reads back what it chose.
  sockaddr_in address = loopback(0);
  socklen_t size = sizeof address;
  const bool bound = ::bind(fd, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
                     ::getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size) == 0;
  ::close(fd);
  return bound ? ntohs(address.sin_port) : 0;
}

bool port_answers(int port, double timeout_seconds) {
  const int fd = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (fd < 0) return false;
  const sockaddr_in address = loopback(port);
  bool open = ::connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  if (!open && errno == EINPROGRESS) {
    // A refused connection wakes poll as well, so SO_ERROR has to tell whether this one was made.
    pollfd waiting{fd, POLLOUT, 0};
    int error = 0;
    socklen_t size = sizeof error;
    open = ::poll(&waiting, 1, static_cast<int>(real_seconds(timeout_seconds) * 1000)) == 1 &&
           ::getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
  }
  ::close(fd);
  return open;
}
