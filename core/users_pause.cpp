/*
 * Asks the host every half second whether the user still works, and adds up the sleeps rather than
 * measuring time. A `longest` of 0 returns without asking.
 */
#include "core/users_pause.h"

#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kAtDesk = 60;
constexpr double kPause = 2;
constexpr double kBetweenLooks = 0.5;

}  // namespace

bool user_is_at_desk(OsHost& host) { return host.user_works_in_fusion(kAtDesk); }

double wait_for_users_pause(OsHost& host, double longest) {
  double waited = 0;
  while (waited < longest && host.user_works_in_fusion(kPause)) {
    sleep_secs(kBetweenLooks);
    waited += kBetweenLooks;
  }
  return waited;
}
