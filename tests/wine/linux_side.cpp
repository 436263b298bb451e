/*
 * Carries one request over a loopback connection: the constructor sends it as a line of JSON,
 * read_until() takes the answer piece by piece, and the destructor hangs up.
 */
#include "tests/wine/linux_side.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "core/system/environment.h"
#include "core/system/win32.h"

LinuxSide::LinuxSide(const Json& request) {
  start_sockets();
  // Child processes don't inherit the socket, or they could hold the connection open after this
  // side has closed it.
  socket_ = WSASocketW(AF_INET, SOCK_STREAM, 0, nullptr, 0, WSA_FLAG_NO_HANDLE_INHERIT);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(static_cast<u_short>(std::atoi(environment("ZURN_LINUX_SIDE").c_str())));
  const std::string line = json_text(request) + "\n";
  if (connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      send(socket_, line.data(), static_cast<int>(line.size()), 0) < 0) {
    // The destructor doesn't run when the constructor throws, so the socket is closed here.
    closesocket(socket_);
    throw std::runtime_error("no Linux side: start this program with tests/wine/run.py");
  }
}

LinuxSide::~LinuxSide() {
  shutdown(socket_, SD_SEND);
  read_until('\0');
  closesocket(socket_);
}

// The end byte is taken but not returned: of "ab\ncd" a call for '\n' returns "ab" and leaves
// "cd". A closed or failed connection ends the text as well, and looks the same to the caller.
std::string LinuxSide::read_until(char end) const {
  std::string text;
  char piece[4096];
  // Looks first and then takes no more than is wanted: the rest is for the next call.
  for (int waiting = 0; (waiting = recv(socket_, piece, sizeof piece, MSG_PEEK)) > 0;) {
    const int wanted = static_cast<int>(std::find(piece, piece + waiting, end) - piece);
    recv(socket_, piece, std::min(wanted + 1, waiting), 0);
    text.append(piece, wanted);
    if (wanted < waiting) break;
  }
  return text;
}

Json request_to_run(const std::vector<std::string>& command) {
  Json variables = Json::object();
  for (const char* name : {"LOCALAPPDATA", "ZURN_CLOCK_SPEED", "ZURN_CLOCK_START"})
    if (const auto value = find_environment(name)) variables.set(name, *value);
  return Json::object({{"do", "run"}, {"command", command}, {"environment", variables}});
}
