// Where the browser comes back to when the user has approved the sign-in: a page on
// a loopback port, which gets the tokens. It goes ten minutes after the consent was last opened.
#pragma once

#include <memory>
#include <string>

#include "core/context.h"

/// How long the page waits after the latest look at the consent.
inline constexpr double kSigninPatience = 600;

class SigninCallback {
 public:
  /// Listens on the first free one of the ports that the application is registered with.
  explicit SigninCallback(const HandlerContext& context);
  ~SigninCallback();

  int port() const { return port_; }  // 0 when none was free
  std::string redirect_uri() const;
  /// Serves until the sign-in is done, given up or replaced by one that is done.
  void run();

 private:
  struct Page;

  HandlerContext context_;
  std::unique_ptr<Page> page_;
  int port_ = 0;
};
