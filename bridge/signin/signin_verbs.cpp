// The verbs that sign Fusion in.

#include "bridge/signin/signin.h"
#include "bridge/verbs.h"

VerbTable signin_verbs() {
  return {
      {.name = "signin", .handler = handle_signin},
      {.name = "signin_2fa", .handler = handle_signin_2fa},
  };
}
