// Sockets, as far as the HTTP libraries leave them to us.
#pragma once

#include <cstdint>
#include <string>

/// Holds a socket of either platform.
using SocketHandle = std::uintptr_t;

/// Before the first socket: Windows wants to be told, and elsewhere a peer that has gone would end the program.
void start_sockets();

/// Before binding: nobody shares the port, and it is free again as soon as its listener has ended.
void claim_port_alone(SocketHandle socket);
/// How many connections may wait to be accepted by a socket that listens. Windows keeps the first number that it
/// was told, so the HTTP library is built with a large one there.
void set_backlog(SocketHandle socket, int connections);
/// Before connecting to this machine: where nobody listens, Windows would try again for two seconds.
void accept_refusal_at_once(SocketHandle socket);

std::string machine_name();
/// In numbers, of version 4 or 6.
bool is_ip_address(const std::string& host);
/// A port of 127.0.0.1 that nobody listens on right now.
int free_port();
/// Whether something accepts connections on this port of 127.0.0.1.
bool port_answers(int port, double timeout_seconds);
