/*
 * Runs a piece of work and turns whatever it throws into a log line and false, so that no
 * exception gets past it.
 */
#include "core/background.h"

#include <exception>

#include "core/base/text.h"
#include "core/log.h"

bool survives(std::string_view name, const std::function<void()>& work) {
  try {
    work();
    return true;
  } catch (const std::exception& error) {
    log_line(fill("the {} failed: {}", {name, error.what()}));
  } catch (...) {
    log_line(fill("the {} failed", {name}));
  }
  return false;
}
