/*
 * Checks which of several search hits is taken as the board for a name, from hits that hit()
 * builds as the search would return them.
 */
#include "bridge/tour/hub_search.h"

#include <gtest/gtest.h>

namespace {

Json hit(const char* id, const char* name, const char* project, const char* modified) {
  return Json::object({{"id", id}, {"name", name}, {"projectName", project}, {"lastModified", modified}});
}

TEST(choose_hub_board, TakesTheDesignOfThatNameFromMainOrElseTheNewest) {
  struct Case {
    const char* name;
    Json::Array hits;
    const char* urn;
  };
  // The project name main wins in any case of letters, even over a newer date. Names are compared
  // without outer blanks or case, but as a whole.
  const Case cases[] = {
      {"Main before newer",
       {hit("fs.file:1", "Amp", "main", "2020"), hit("fs.file:2", "Amp", "X", "2026")},
       "fs.file:1"},
      {"the newest", {hit("fs.file:1", "Amp", "X", "2026"), hit("fs.file:2", "Amp", "Y", "2020")}, "fs.file:1"},
      {"the later of equals", {hit("fs.file:1", "Amp", "X", ""), hit("fs.file:2", " AMP ", "Y", "")}, "fs.file:2"},
      {"no folder", {hit("fs.folder:1", "Amp", "Main", "2026")}, ""},
      {"no longer name", {hit("fs.file:1", "Amp 2", "Main", "2026")}, ""},
  };
  // The value_or lets a search without a choice be compared like the others.
  for (const Case& c : cases) EXPECT_EQ(choose_hub_board(c.hits, "Amp").value_or(HubBoard()).urn, c.urn) << c.name;
}

}  // namespace
