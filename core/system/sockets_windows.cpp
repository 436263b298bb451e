/*
 * Sets up sockets and probes ports of the loopback address through Winsock, which has to be
 * started before any other call. The helpers that make a socket or ask for the machine's name
 * start it themselves, while the setters take a socket that exists already. A probe opens a socket
 * of its own, uses it and closes it before it answers.
 */
#include <ws2tcpip.h>
// Needs the types of the one above.
#include <mstcpip.h>

#include "core/system/clock.h"
#include "core/system/sockets.h"
#include "core/system/win32.h"

namespace {

sockaddr_in loopback(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

// Not inherited by child processes: a copy in one of them would keep the port in use after
// closesocket here.
SOCKET new_socket() {
  start_sockets();
  return WSASocketW(AF_INET, SOCK_STREAM, 0, nullptr, 0, WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT);
}

}  // namespace

void start_sockets() {
  // The static initialiser runs WSAStartup once, even when several threads arrive together; later
  // calls cost next to nothing.
  static WSADATA data;
  [[maybe_unused]] static const int once = WSAStartup(MAKEWORD(2, 2), &data);
}

void claim_port_alone(SocketHandle socket) {
  // SO_REUSEADDR, which does this elsewhere, here lets a second program listen on the same port.
  const BOOL yes = TRUE;
  setsockopt(socket, SOL_SOCKET, SO_EXCLUSIVEADDRUSE, reinterpret_cast<const char*>(&yes), sizeof yes);
}

void set_backlog(SocketHandle socket, int connections) { listen(socket, connections); }

void accept_refusal_at_once(SocketHandle socket) {
  // Leaves the round trip time to the system and turns off repeated SYNs, so that the first
  // refusal ends the attempt. It has to be set before connect.
  TCP_INITIAL_RTO_PARAMETERS parameters{TCP_INITIAL_RTO_UNSPECIFIED_RTT, TCP_INITIAL_RTO_NO_SYN_RETRANSMISSIONS};
  DWORD answered = 0;
  WSAIoctl(socket, SIO_TCP_INITIAL_RTO, &parameters, sizeof parameters, nullptr, 0, &answered, nullptr, nullptr);
}

std::string machine_name() {
  start_sockets();
  char name[256] = "";
  gethostname(name, sizeof name - 1);
  return name;
}

bool is_ip_address(const std::string& host) {
  in6_addr address;
  return inet_pton(AF_INET, host.c_str(), &address) == 1 || inet_pton(AF_INET6, host.c_str(), &address) == 1;
}

int free_port() {
  const SOCKET socket = new_socket();
  sockaddr_in address = loopback(0);
  int size = sizeof address;
  const bool bound = bind(socket, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
                     getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0;
  closesocket(socket);
  return bound ? ntohs(address.sin_port) : 0;
}

bool port_answers(int port, double timeout_seconds) {
  const SOCKET socket = new_socket();
  if (socket == INVALID_SOCKET) return false;
  u_long yes = 1;
  // Without this, connect would block and the timeout below would have no effect.
  ioctlsocket(socket, FIONBIO, &yes);
  accept_refusal_at_once(socket);
  const sockaddr_in address = loopback(port);
  bool open = connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  if (!open && WSAGetLastError() == WSAEWOULDBLOCK) {
    // select reports a connection that was made in the write set and one that failed in the except
    // set. It removes the sockets to which nothing happened, so an empty `refused` means success.
    fd_set connected{1, {socket}}, refused = connected;
    const auto ms = static_cast<long>(real_seconds(timeout_seconds) * 1000);
    // The second field is in microseconds: 1500 ms become 1 s and 500000 µs.
    timeval patience{ms / 1000, ms % 1000 * 1000};
    open = select(0, nullptr, &connected, &refused, &patience) > 0 && refused.fd_count == 0;
  }
  closesocket(socket);
  return open;
}
