// The verbs that sign the user in at Autodesk.

#include "bridge/signin/signin.h"
#include "bridge/verbs.h"

VerbTable signin_verbs() {
  return {
      {.name = "signin", .handler = handle_signin},
      {.name = "signin_2fa", .handler = handle_signin_2fa},
      {.name = "web_signin", .handler = handle_web_signin},
  };
}
