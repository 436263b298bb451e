#include "bridge/catalog.h"

#include <algorithm>
#include <stdexcept>

#include "bridge/standard_verbs.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "embedded/catalog.h"

Catalog::Catalog() {
  for (const EmbeddedFile& file : embedded_catalog()) {
    std::string problem;
    const std::optional<Json> parsed = parse_json(file.text, &problem);
    if (!parsed) throw std::runtime_error("frozen verb catalog: " + std::string(file.name) + ": " + problem);
    if (file.name == "catalog.json") {
      contract = text_member(*parsed, "contract");
      frozen = text_member(*parsed, "frozen");
    }
    for (const Json& verb : (*parsed)["verbs"].items()) verbs.push_back(verb);
  }
  add_standard_names();
  std::sort(verbs.begin(), verbs.end(),
            [](const Json& a, const Json& b) { return a["name"].as_text() < b["name"].as_text(); });
}

const VerbSpec* Catalog::find(std::string_view name) const {
  const auto found = std::lower_bound(verbs.begin(), verbs.end(), name, [](const Json& verb, std::string_view wanted) {
    return verb["name"].as_text() < wanted;
  });
  return found != verbs.end() && (*found)["name"].as_text() == name ? &*found : nullptr;
}

void Catalog::add_standard_names() {
  for (std::size_t i = 0, count = verbs.size(); i < count; ++i) {
    const std::string target = verbs[i]["name"].as_text();
    for (const std::string& standard_name : verb_aliases_of(target)) {
      VerbSpec verb = verbs[i];
      verb.set("name", "fusion_" + standard_name);
      verb.set("summary", fill("The standard's name for {}; the answer is marked aliasOf", {target}));
      verb.member("example").set("command", "fusion_" + standard_name);
      verbs.push_back(std::move(verb));
    }
  }
}
