// The legs of the demo for a first-time user, and the answer that they share.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// What one call has done so far.
struct DemoCall {
  std::vector<std::string> steps;
  Json::Array screenshots;
  Json::Array cloud_sample;  // {"name", "project"} of the sample search's hits
};

/// The answer of a call that stops at `stage`, with the members of `extra` at its end.
Json demo_stage_reply(const DemoCall& call, std::string_view stage, std::string_view narrate, std::string_view hint,
                      const Json& extra = {});

/// Opens Autodesk's sign-in page in the background, in the profile of the user's browser
/// that is most likely theirs at Autodesk. The answer of the stage "signin".
Json demo_browser_signin(const HandlerContext& context, DemoCall& call);

/// Shows and captures the views of the electronics design in front: the stage "done".
/// Without one it tells which to open ("open_design") or asks for one ("need_design").
Json demo_design_walk(HandlerContext& context, DemoCall& call, const std::string& query);
