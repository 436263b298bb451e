/*
 * Serves a single HTTP request on each connection, with one limit on the bytes of its head and
 * another on those of its body, and then closes the socket. The request is read through a
 * MeteredStream, whose allowance is renewed when the head has been read. After an answer, what the
 * caller still sends is read and thrown away before the close.
 */
#include "bridge/one_request_server.h"

#include <algorithm>

namespace {

constexpr std::size_t kMostHeadBytes = std::size_t{64} << 10;
constexpr std::size_t kMostDiscardedBytes = std::size_t{256} << 20;
constexpr time_t kLingerMicroseconds = 100'000;

/// A connection from which only so many bytes can be read.
class MeteredStream : public httplib::Stream {
 public:
  MeteredStream(httplib::Stream& stream, std::size_t bytes) : stream_(stream), left_(bytes) {}

  // Replaces what is left and doesn't add to it, so the body gets its full allowance however long
  // the head was.
  void allow(std::size_t bytes) { left_ = bytes; }

  ssize_t read(char* data, std::size_t size) override {
    // A spent allowance looks like a failed read, which ends the reading of the request.
    if (left_ == 0) return -1;
    const ssize_t count = stream_.read(data, std::min(size, left_));
    if (count > 0) left_ -= static_cast<std::size_t>(count);
    return count;
  }
  ssize_t write(const char* data, std::size_t size) override { return stream_.write(data, size); }
  bool is_readable() const override { return stream_.is_readable(); }
  bool is_writable() const override { return stream_.is_writable(); }
  void get_remote_ip_and_port(std::string& ip, int& port) const override { stream_.get_remote_ip_and_port(ip, port); }
  void get_local_ip_and_port(std::string& ip, int& port) const override { stream_.get_local_ip_and_port(ip, port); }
  socket_t socket() const override { return stream_.socket(); }

 private:
  httplib::Stream& stream_;
  std::size_t left_;
};

/// Closing over unread bytes resets the connection, and the caller would never see why it was refused.
void discard_what_still_comes(socket_t socket) {
  // The read timeout is 0 seconds and 100000 microseconds, so the loop ends once the caller is
  // silent for a tenth of a second, or after 268435456 bytes.
  httplib::detail::process_client_socket(socket, 0, kLingerMicroseconds, 0, 0, [](httplib::Stream& stream) {
    MeteredStream rest(stream, kMostDiscardedBytes);
    char buffer[16384];
    while (rest.read(buffer, sizeof buffer) > 0) {
    }
    return true;
  });
}

}  // namespace

bool OneRequestServer::process_and_close_socket(socket_t socket) {
  const auto serve = [this](httplib::Stream& stream) {
    MeteredStream request(stream, kMostHeadBytes);
    bool caller_closes = false;
    // The callback runs when the headers are parsed and before the body is read, which is the
    // moment to change the limit.
    return process_request(request, true, caller_closes, [&](httplib::Request&) { request.allow(most_body_bytes_); });
  };
  const bool answered = httplib::detail::process_client_socket(socket, read_timeout_sec_, read_timeout_usec_,
                                                               write_timeout_sec_, write_timeout_usec_, serve);
  if (answered) discard_what_still_comes(socket);
  httplib::detail::close_socket(socket);
  return answered;
}
