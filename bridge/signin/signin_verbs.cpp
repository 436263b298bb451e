// The verbs that sign the user in at Autodesk: in Fusion, on the web, and to the cloud.

#include "bridge/signin/signin.h"
#include "bridge/signin/signin_browser.h"
#include "bridge/verbs.h"

VerbTable signin_verbs() {
  return {
      {.name = "aps_forget_browser", .handler = handle_aps_forget_browser, .timed = false},
      {.name = "aps_get_browser", .handler = handle_aps_get_browser, .timed = false, .only_reads = true},
      {.name = "aps_set_browser", .handler = handle_aps_set_browser, .timed = false},
      {.name = "aps_signin", .handler = handle_aps_signin},
      {.name = "signin", .handler = handle_signin},
      {.name = "signin_2fa", .handler = handle_signin_2fa},
      {.name = "web_signin", .handler = handle_web_signin},
  };
}
