// A person and an agent share one Fusion. Whatever the person does, and whatever verb comes, they find their things
// as they left them, or the answer says what has changed.
//
// A new scene, verb or thing is a row; every one meets all others.

#include <gtest/gtest.h>

#include <functional>

#include "core/base/text.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/addin_gates.h"
#include "core/lifecycle/janitor.h"
#include "tests/bridge/open_design.h"

namespace {

class SharedDesk;

struct Scene {
  const char* name;
  void (SharedDesk::*begin)() const;
};

class SharedDesk : public OpenDesign, public testing::WithParamInterface<Scene> {
 public:
  SharedDesk() {
    program.program()->gates = addin_gates();
    // Saved, so that a restart loses nothing.
    EXPECT_TRUE(program.run("save_to_cloud", *parse_json(R"({"documentName": "amp"})"))["success"].is_true());
    main_ = fusion_windows(context_).main.value();
    // A small one grows once, while nobody works in it.
    fusion.control("change_window", Json::object({{"hwnd", main_}, {"rect", Json::array({60, 20, 1700, 950})}}));
    fusion.control("open_document", Json::object({{"path", library("his")}}));
  }

  // The person

  void works_in(std::int64_t window) const {
    fusion.control("user", Json::object({{"focus", window}, {"works_on", true}}));
  }
  void works_in_fusion() const { works_in(main_); }
  void works_elsewhere() const {
    works_in(fusion.control("open_window", Json::object({{"title", "Data sheet"}}))["hwnd"].as_int());
  }
  /// The name of a new drawing, after Ctrl+S.
  void types_in_a_dialog() const {
    const std::int64_t dialog = fusion.shows_dialog("file_dialog", Json::object({{"title", "Save"}}));
    works_in(dialog);
    fusion.control("user", Json::object({{"hwnd", dialog}, {"type", "mixer"}, {"works_on", true}}));
  }
  void minimises_fusion() const {
    works_elsewhere();
    fusion.control("change_window", Json::object({{"hwnd", main_}, {"minimized", true}}));
  }

  // The agent

  std::string library(const std::string& name) const {
    const std::filesystem::path path = fusion.home() / (name + ".lbr");
    EXPECT_EQ(write_file(path, R"(<eagle version="9.6.2"><drawing><library/></drawing></eagle>)"), "");
    return path_text(path);
  }
  Json post(std::string_view verb, const Json& args = Json::object()) { return program.run(verb, args); }
  Json tidy_up() {
    for (int sweep = 0; sweep < 3; ++sweep) janitor_sweep(context_, janitor_);
    return post("dismiss_blocking_dialogs");
  }

  // What the person finds

  Json dialogs() const {
    Json open = Json::array();
    for (const Json& window : fusion.control("state")["windows"].items())
      if (!window["category"].as_text().empty())
        open.push_back(Json::array({window["title"], window["controls"][0]["value"]}));
    return open;
  }
  Json window() const {
    for (const Json& window : fusion.control("state")["windows"].items())
      if (window["hwnd"] == Json(main_)) return Json::array({window["rect"], window["minimized"], window["maximized"]});
    return {};
  }
  /// The document that Fusion's title names.
  Json tab() const {
    for (const Json& window : fusion.control("state")["windows"].items())
      if (window["hwnd"] == Json(main_)) return replace_all(window["title"].as_text(), "*", "");
    return {};
  }
  Json focus() const { return fusion.control("state")["foreground"]; }

 private:
  mutable HandlerContext context_ = program.context();
  JanitorState janitor_;
  std::int64_t main_ = 0;
};

struct Agent {
  const char* name;
  std::function<Json(SharedDesk&)> acts;
  const char* tells = "";  // the member of its answer that names what it has changed
  bool shows = false;      // another document, since that is what it was asked for
};

struct Thing {
  const char* name;
  Json (SharedDesk::*look)() const;
};

const Scene kScenes[] = {
    {"types_in_a_dialog", &SharedDesk::types_in_a_dialog},
    {"works_in_the_schematic", &SharedDesk::works_in_fusion},
    {"works_in_another_program", &SharedDesk::works_elsewhere},
    {"has_minimised_Fusion", &SharedDesk::minimises_fusion},
};

const Json kAmp = Json::object({{"expectDocument", "amp"}});
const Agent kAgents[] = {
    {"opens",
     [](SharedDesk& desk) {
       return desk.post("open_lbr", Json::object({{"filePath", desk.library("parts")}}));
     },
     "", true},
    {"shows", [](SharedDesk& desk) { return desk.post("show_2d_board", kAmp); }, "", true},
    {"exports", [](SharedDesk& desk) { return desk.post("export_bom", kAmp); }},
    {"takes several steps", [](SharedDesk& desk) { return desk.post("project_info", kAmp); }},
    {"tidies up", [](SharedDesk& desk) { return desk.tidy_up(); }},
    {"restarts",
     [](SharedDesk& desk) {
       return desk.post("restart_for_addin", Json::object({{"wait", true}}));
     },
     "documentsWereOpen"},
};

const Thing kThings[] = {
    {"dialogs", &SharedDesk::dialogs},
    {"window", &SharedDesk::window},
    {"focus", &SharedDesk::focus},
    {"tab", &SharedDesk::tab},
};

TEST_P(SharedDesk, IsAsThePersonLeftIt) {
  (this->*GetParam().begin)();
  for (const Agent& agent : kAgents) {
    SCOPED_TRACE(std::string("an agent ") + agent.name);
    std::vector<Json> before;
    for (const Thing& thing : kThings) before.push_back((this->*thing.look)());
    const Json reply = agent.acts(*this);
    if (!reply[agent.tells].empty()) continue;
    for (std::size_t i = 0; i < std::size(kThings) - (agent.shows ? 1 : 0); ++i)  // the tab stands last
      EXPECT_EQ((this->*kThings[i].look)(), before[i]) << kThings[i].name << "\n" << reply;
  }
}

INSTANTIATE_TEST_SUITE_P(APerson, SharedDesk, testing::ValuesIn(kScenes),
                         [](const auto& scene) { return scene.param.name; });

}  // namespace
