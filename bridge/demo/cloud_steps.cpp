// The tour's steps that ask Autodesk's services. One that doesn't answer costs a warning.

#include <algorithm>

#include "bridge/cloud/cloud.h"
#include "bridge/demo/steps.h"
#include "bridge/demo/texts.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/channels/mcp_client.h"
#include "core/system/clock.h"

namespace {

// Bounds the search text that `demo_search_cloud` takes from the deviceset's name.
constexpr std::size_t kQueryChars = 20;

/// The names of the first `count` entries, cut to `chars`; an entry without a name stands for itself.
Json first_names(const Json::Array& entries, std::size_t count, std::size_t chars) {
  // The smaller of the two counts ends the loop, so a short or empty list is fine.
  Json names = Json::array();
  for (std::size_t i = 0; i < std::min(entries.size(), count); ++i)
    names.push_back(first_chars(json_name(entries[i]).value_or(json_text(entries[i])), chars));
  return names;
}

/// Add-ins of different ages list them in different places.
Json::Array projects_in(const Json& data) {
  // `projects` is preferred if it is an array, even an empty one; `dataProjects` is read only when
  // it isn't.
  Json::Array projects = data[data["projects"].is_array() ? "projects" : "dataProjects"].items();
  if (!projects.empty()) return projects;
  // The hubs are read only if the flat list gave nothing, so a project listed in both places isn't
  // counted twice.
  for (const Json& hub : data["hubs"].items())
    for (const Json& project : hub["projects"].items()) projects.push_back(project);
  return projects;
}

}  // namespace

DemoStepEnd demo_list_projects(DemoRun& run, const DemoStep&) {
  // Must come before the call below, which needs the add-in to be there.
  demo_wait_addin(run.context);
  const Json answer = run.context.addin("list_cloud_projects");
  if (!answer["success"].is_true()) {
    // The step ends the same way as after success, so the tour goes on; without the highlight, the
    // closing caption leaves the service out.
    run.warn(fill("datahub: {}", {demo_error_excerpt(answer, 100)}));
    return {};
  }
  const Json::Array projects = projects_in(answer["data"]);
  // `projects` counts them all, while `names` holds at most six, each cut to 40 characters.
  demo_highlight(run, "datahub",
                 Json::object({{"projects", projects.size()}, {"names", first_names(projects, 6, 40)}}));
  return {};
}

DemoStepEnd demo_search_cloud(DemoRun& run, const DemoStep&) {
  // Only what follows the last "/" is searched for: "Amplifiers/LM358" gives "LM358".
  const std::string query = first_chars(split(run.state.deviceset, "/").back(), kQueryChars);
  // Taken before the search, so that `seconds` covers the whole call.
  const double started = now_secs();
  const Json answer = handle_aps_search(Json::object({{"query", query}, {"limit", 5}}), run.context);
  if (!answer["success"].is_true()) {
    run.warn(fill("aps: {} (sign in once with fusion_aps_signin and this step lights up)",
                  {demo_error_excerpt(answer, 80)}));
    return {};
  }
  // `hits` counts the results that came back, and five were asked for, so it isn't the total in
  // the cloud.
  demo_highlight(run, "aps",
                 Json::object({{"query", query},
                               {"hits", answer["data"]["results"].size()},
                               {"seconds", round_to(now_secs() - started, 1)}}));
  return {};
}

DemoStepEnd demo_list_mcp_tools(DemoRun& run, const DemoStep&) {
  // The status is asked first because `handle_mcp_tools` takes both flags; a flag that is missing
  // counts as false.
  const Json cloud = handle_aps_status(Json::object(), run.context)["data"];
  const Json answer = handle_mcp_tools(run.context, cloud["configured"].is_true(), cloud["signedIn"].is_true());
  if (!answer["success"].is_true()) {
    run.warn(fill("mcp: {} (fusion_mcp_enable turns it on in ~10s)", {demo_error_excerpt(answer, 80)}));
    return {};
  }
  const Json::Array& tools = answer["tools"].items();
  // `toolCount` is the full number even when `tools` is cut: with 30 tools it says 30 and names
  // the first 20.
  demo_highlight(run, "mcp",
                 Json::object({{"toolCount", tools.size()},
                               {"tools", first_names(tools, 20, 32)},
                               {"beyond", demo_text("tour", "beyond_mcp")}}));
  return {};
}
