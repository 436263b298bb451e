// A program that is ended during a tour leaves the tour's remote on the screen, and its documents open. The next one
// takes them away.
#pragma once

#include <memory>

class HandlerContext;
struct Program;

/// Keeps on disk that a tour runs, and what tours have opened so far.
void note_running_tour(const HandlerContext& context);
void forget_running_tour(const HandlerContext& context);

/// At the program's start; no tour can begin meanwhile. Documents in which somebody has worked since stay open.
void end_interrupted_tour(const std::shared_ptr<Program>& program);
