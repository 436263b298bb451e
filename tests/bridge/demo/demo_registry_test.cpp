/*
 * Checks the records through which a running tour and its controls talk to each other, and how
 * presses on the panel become flags in them. A press sets a flag such as skipNext, and taking that
 * flag removes it, so one press acts once.
 */
#include "bridge/demo/demo_registry.h"

#include <gtest/gtest.h>

#include "bridge/demo/demo_panel.h"

TEST(demo_registry, KeepsARecordForEachTour) {
  // Updating an unknown tour must not call the function, nor create a record.
  demo_registry_update("tour-a", [](DemoRecord&) { ADD_FAILURE() << "there is none yet"; });
  demo_registry_insert("tour-a", Json::object({{"percent", 1}}));
  // Replaces the record instead of merging into it: "percent" is gone from the record compared at
  // the end.
  demo_registry_insert("tour-a", Json::object({{"skipNext", true}, {"abort", false}}));
  EXPECT_FALSE(demo_registry_get("tour-b"));

  EXPECT_TRUE(demo_registry_take_flag("tour-a", "skipNext"));
  EXPECT_FALSE(demo_registry_take_flag("tour-a", "skipNext"));
  // A flag that is false isn't taken and stays in the record.
  EXPECT_FALSE(demo_registry_take_flag("tour-a", "abort"));
  EXPECT_EQ(demo_registry_get("tour-a"), Json::object({{"abort", false}}));
}

TEST(demo_record_presses, TurnsButtonsIntoFlags) {
  // The last case has nine presses. The log keeps 1 to 8 and drops "stop", yet "abort" is set, so
  // flags must come from all presses and not from the log.
  const struct {
    const char* name;
    std::vector<std::string> buttons;
    const char* record;
  } cases[] = {
      {"nothing pressed", {}, "{}"},
      {"in capitals", {"PAUSE"}, R"({"paused": true, "remotePresses": ["pause"]})"},
      {"play", {"pause", "play"}, R"({"paused": false, "remotePresses": ["pause", "play"]})"},
      {"next ends a pause",
       {"pause", "next"},
       R"({"paused": false, "skipNext": true, "remotePresses": ["pause", "next"]})"},
      {"back", {"back"}, R"({"paused": false, "replayPrev": true, "remotePresses": ["back"]})"},
      {"all count, the last eight are logged",
       {"stop", "1", "2", "3", "4", "5", "6", "7", "8"},
       R"({"paused": false, "abort": true, "remotePresses": ["1", "2", "3", "4", "5", "6", "7", "8"]})"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Json::Array events;
    for (const std::string& button : c.buttons) events.push_back(Json::object({{"button", button}}));
    DemoRecord record = Json::object();
    demo_record_presses(record, events);
    EXPECT_EQ(record, parse_json(c.record));
  }
}
