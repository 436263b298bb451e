// The sign-in of Fusion itself, through the browser profile that holds the user's
// Autodesk session. Passwords are never typed, and codes are never kept.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Answers fusion_signin: starts Fusion when it is closed, presses its Sign In, and
/// brings the page that it opens into the right browser profile.
Json handle_signin(const Json& args, HandlerContext& context);
/// Answers fusion_web_signin: signs in a web site of Autodesk's, which Fusion's sign-in doesn't reach.
Json handle_web_signin(const Json& args, HandlerContext& context);
/// Answers fusion_signin_2fa: types an e-mailed code into the page that waits for it.
Json handle_signin_2fa(const Json& args, HandlerContext& context);

/// Opens the consent page in a browser and answers at once; fusion_aps_status tells when the user has approved.
Json handle_aps_signin(const Json& args, HandlerContext& context);
