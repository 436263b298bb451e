// The wiki's page on design rules: one rules file for each fabricator, process and number of
// copper layers (a pack), an index of them all, and the fabricators' records.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// Where a file of that page is, such as "/rules/index.json".
std::string design_rules_address(const HandlerContext& context, std::string_view path);
/// Where people read the page.
std::string design_rules_page(const HandlerContext& context);

/// The index, or why there is none.
struct RulePackIndex {
  Json index;
  std::string problem;
};

/// At most one hour old.
RulePackIndex design_rules_index_fetch(const HandlerContext& context);

/// A downloaded pack where Fusion can open it, and those of its rules that ordinary tracks break.
struct RulePackFile {
  std::string path;
  Json warnings;
};

/// The pack that a row of the index tells of. Throws Refusal.
RulePackFile rule_pack_fetch(const HandlerContext& context, const Json& row);

/// Rules for which Fusion's check reports every joint of a track: a distance within one signal, between tracks.
Json scan_rule_warnings(std::string_view rules);
