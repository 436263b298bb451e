/*
 * Checks how screenshots are taken and how image files are found in a reply. screenshot_list
 * searches a reply for image paths and adds them to it as a list. The other tests run against the
 * simulator: one captures the window that the arguments mean, the other captures the main window
 * along with an open dialog and warns that it is blocking Fusion.
 */
#include "core/desktop/screenshots.h"

#include <gtest/gtest.h>

#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(screenshot_list, FindsImagesAnywhereInAnAnswer) {
  struct Case {
    const char* name;
    const char* reply;
    const char* added;  // what screenshots holds afterwards
  };
  // Paths are compared with forward slashes, and the first place found gives the label. Whatever
  // sits under output or a key that starts with an underscore is skipped. c:.png has a drive but
  // no root, so it is not absolute.
  const Case cases[] = {
      {"its place is the label", R"({"result":{"files":["x","y","c:/x/a.PNG"]}})",
       R"([{"fullPath":"c:/x/a.PNG","safePath":"c:/x/a.PNG","label":"result.files[2]"}])"},
      {"the same file once", R"({"a":"c:\\x\\a.png","b":"c:/x/a.png"})",
       R"([{"fullPath":"c:/x/a.png","safePath":"c:/x/a.png","label":"a"}])"},
      {"not in output and notes", R"({"output":"c:/x/a.png","_hint":"c:/x/a.png","_x":{"y":"c:/x/a.png"}})", "null"},
      {"neither relative paths nor other files", R"(["shots/a.png","c:/x/a.gif","c:.png"])", "null"},
      {"a list that is there stays", R"({"a":"c:/x/a.png","screenshots":[{"fullPath":"b"}]})", R"([{"fullPath":"b"}])"},
      {"eight levels deep", R"({"a":[[[[[["c:/x/a.png"]]]]]]})",
       R"([{"fullPath":"c:/x/a.png","safePath":"c:/x/a.png","label":"a[0][0][0][0][0][0]"}])"},
      {"too deep", R"({"a":[[[[[[["c:/x/a.png"]]]]]]]})", "null"},
  };
  // The list is added to the reply in place; "null" means that nothing was added.
  for (const Case& c : cases) {
    Json reply = *parse_json(c.reply);
    screenshot_list(reply);
    EXPECT_EQ(json_text(reply["screenshots"]), c.added) << c.name;
  }
}

TEST(screenshot_fusion, CapturesTheWindowThatIsMeant) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::int64_t main = program.run("window_info")["hwnd"].as_int();
  const std::int64_t dialog = fusion.shows_dialog("unknown");
  const std::string number = std::to_string(dialog);
  struct Case {
    std::string args;
    std::int64_t hwnd;
  };
  // A window number may be text with blanks around it. Zero, hexadecimal text and a fraction do
  // not count as numbers: the first two fall back to the main window, and 2.5 gives way to
  // dialogHwnd.
  const Case cases[] = {
      {"{}", main},
      {R"({"hwnd":"0"})", main},
      {R"({"hwnd":"0x1A"})", main},
      {R"({"hwnd":" )" + number + R"( "})", dialog},
      {R"({"hwnd":2.5,"dialogHwnd":)" + number + "}", dialog},
  };
  for (const Case& c : cases) {
    const Json shot = program.run("screenshot_fusion", *parse_json(c.args));
    EXPECT_EQ(shot["hwnd"], Json(c.hwnd)) << c.args;
    EXPECT_TRUE(std::filesystem::exists(shot["savedTo"].as_text())) << json_text(shot);
    EXPECT_GT(shot["sizeKB"].as_double(), 0);
  }
  // Once Fusion is gone there is no window to fall back to, so the reply is an error.
  fusion.control("kill_fusion");
  EXPECT_EQ(program.run("screenshot_fusion")["error"],
            Json("Fusion 360 window not found (no window with 'Autodesk Fusion' in title)."));
}

TEST(screenshot_with_dialogs, WarnsWhenTheAddinCarriesOutNothing) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  Json report = screenshot_with_dialogs(context, 1);
  // Without a dialog there is one picture, of the main window, and the dialogBlocking key is
  // absent rather than false.
  EXPECT_EQ(report["screenshots"].size(), 1u);
  EXPECT_FALSE(report.contains("dialogBlocking"));

  fusion.shows_dialog("unknown");
  report = screenshot_with_dialogs(context, 1);
  // The main window comes first and the dialog second, which makes the 2 windows in the message.
  EXPECT_EQ(report["screenshots"][1]["type"], Json("dialog"));
  EXPECT_EQ(report["dialogBlocking"], Json(true));
  EXPECT_TRUE(report["message"].as_text().starts_with(
      "WARNING: A modal dialog is blocking Fusion. Auto-captured 2 Fusion window(s) after open."));
}
