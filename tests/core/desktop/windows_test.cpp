/*
 * Checks how the agent's window records are read and sorted. Rectangles come in several forms and
 * are brought into one; windows are then tested for belonging to Fusion. From those that do, the
 * main window, a popup over it and the sign-in are picked out, and a separate filter finds Qt
 * dialogs. These tests work on literal records, while the last one uses the simulator to see how a
 * silent agent is handled.
 */
#include "core/desktop/windows.h"

#include <gtest/gtest.h>

#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Expects a JSON array. Text that does not parse makes value() throw, which fails the test.
std::vector<Json> windows(const char* records) { return parse_json(records).value().items(); }

/// Fusion's main window, 1000 x 1000, and one more.
FusionWindows with_main_and(const std::string& other) {
  // The text is pasted into the array as it stands, so it may hold several records with commas
  // between them.
  return fusion_windows_in(windows(
      (R"([{"hwnd":1,"title":"x - Autodesk Fusion","image":"Fusion360.exe","rect":{"width":1000,"height":1000}},)" +
       other + "]")
          .c_str()));
}

}  // namespace

TEST(rect_normalize, ReadsEveryFormOfTheAgent) {
  struct Case {
    const char* given;
    const char* rect;
  };
  // An array means left, top, right, bottom, so 10 to 110 gives a width of 100. x and y can stand
  // for left and top. The fractional height 1.5 counts as 0, which puts the bottom at 6, level
  // with the top. Any other shape gives an empty rectangle.
  const Case cases[] = {
      {"[10,20,110,70]", R"({"left":10,"top":20,"right":110,"bottom":70,"width":100,"height":50})"},
      {R"({"x":5,"y":6,"right":25,"bottom":16})",
       R"({"left":5,"top":6,"right":25,"bottom":16,"width":20,"height":10})"},
      {R"({"left":5,"top":6,"width":2,"height":1.5})",
       R"({"left":5,"top":6,"right":7,"bottom":6,"width":2,"height":0})"},
      {"[1,2,3,4,5]", R"({"left":0,"top":0,"right":0,"bottom":0,"width":0,"height":0})"},
      {"null", R"({"left":0,"top":0,"right":0,"bottom":0,"width":0,"height":0})"},
  };
  for (const Case& c : cases) EXPECT_EQ(json_text(rect_normalize(*parse_json(c.given)).to_json()), c.rect) << c.given;
}

TEST(window_belongs_to_fusion, NeedsProof) {
  struct Case {
    const char* name;
    const char* window;
    bool listed_by_pids, fusions;
  };
  // A known process or program name proves that a window is Fusion's, and the program's case does
  // not matter. A foreign name or process refutes it, even in a list asked for by process. Where a
  // record has neither, the way it was listed decides, and the title never does.
  const Case cases[] = {
      {"one of its processes", R"({"pid":77,"title":"Save"})", false, true},
      {"its program", R"({"image":"fusion360.EXE"})", false, true},
      {"its crash reporter", R"({"pid":9,"image":"senddmp.exe"})", false, true},
      {"a browser tab about it", R"({"pid":9,"image":"chrome.exe","title":"Autodesk Fusion"})", true, false},
      {"a process that has ended", R"({"pid":9})", true, false},
      {"neither named, asked for by process", R"({"title":"Save"})", true, true},
      {"neither named, out of all windows", R"({"title":"Autodesk Fusion"})", false, false},
  };
  for (const Case& c : cases)
    EXPECT_EQ(window_belongs_to_fusion(*parse_json(c.window), {77}, c.listed_by_pids), c.fusions) << c.name;
}

TEST(fusion_windows, ChoosesTheMainWindow) {
  struct Case {
    const char* name;
    const char* desktop;
    std::int64_t main;
  };
  // Windows 1 and 2 are equal in size, and the later one wins. Window 3 is larger, but its title
  // differs in case. With no titled window, another one of Fusion's will do, though not the panel.
  // Minimised windows come without a rectangle here and must still be found.
  const Case cases[] = {
      {"the largest that is titled so",
       R"([{"hwnd":1,"image":"Fusion360.exe","title":"a - Autodesk Fusion","rect":{"width":9,"height":9}},
           {"hwnd":2,"image":"Fusion360.exe","title":"b - Autodesk Fusion","rect":{"width":9,"height":9}},
           {"hwnd":3,"image":"Fusion360.exe","title":"autodesk fusion","rect":{"width":90,"height":90}},
           {"hwnd":4,"image":"chrome.exe","title":"Autodesk Fusion","rect":{"width":90,"height":90}}])",
       2},
      {"never the program's own panel",
       R"([{"hwnd":1,"image":"Fusion360.exe","title":" zurn ","rect":{"width":90,"height":90}},
           {"hwnd":2,"image":"Fusion360.exe","title":"Untitled","rect":{"width":9,"height":9}}])",
       2},
      {"minimised, but no tool window",
       R"([{"hwnd":1,"image":"Fusion360.exe","title":"Autodesk Fusion","minimized":true,"kind":"normal"},
           {"hwnd":2,"image":"Fusion360.exe","title":"Autodesk Fusion","minimized":true,"kind":"toolwindow"}])",
       1},
      {"none of Fusion's", R"([{"hwnd":4,"image":"Fusion360.exe.exe","title":"Autodesk Fusion"}])", 0},
  };
  // 0 stands for no main window, so no case may use it as a real number.
  for (const Case& c : cases) EXPECT_EQ(fusion_windows_in(windows(c.desktop)).main.value_or(0), c.main) << c.name;
}

TEST(fusion_windows, SeesAPopupOverTheMainWindow) {
  struct Case {
    const char* name;
    const char* window;
    bool popup;
  };
  // The main window is 1000 x 1000. A popup has to be at least 480 wide, and at 780 x 600 it still
  // passes, while 601 is too high. Where no window reports an owner, the size alone is enough.
  const Case cases[] = {
      {"dialog-sized", R"({"owner":1,"rect":{"width":480,"height":180}})", true},
      {"too narrow", R"({"owner":1,"rect":{"width":479,"height":180}})", false},
      {"each limit itself passes", R"({"owner":1,"rect":{"width":780,"height":600}})", true},
      {"too high", R"({"owner":1,"rect":{"width":790,"height":601}})", false},
      {"no owners reported", R"({"rect":{"width":480,"height":180}})", true},
      {"a tool window", R"({"owner":1,"kind":"toolwindow","rect":{"width":480,"height":180}})", false},
      {"a hidden bar", R"({"owner":1,"className":"Qt683ToolSaveBits","rect":{"width":480,"height":180}})", false},
  };
  for (const Case& c : cases) {
    // The case's fields are laid over a second window of Fusion's; owner 1 is the main window from
    // the helper.
    Json other = Json::object({{"hwnd", 2}, {"image", "Fusion360.exe"}});
    other.merge(*parse_json(c.window));
    EXPECT_EQ(with_main_and(json_text(other)).popup.has_value(), c.popup) << c.name;
  }
  // Owners are reported, so a window without one is no popup.
  EXPECT_FALSE(with_main_and(R"({"hwnd":2,"image":"Fusion360.exe","rect":{"width":480,"height":180}},
                                {"hwnd":3,"image":"Fusion360.exe","owner":1,"rect":{"width":9,"height":9}})")
                   .popup);
}

TEST(fusion_windows, SeesTheSignIn) {
  struct Case {
    const char* title;
    bool signing_in;
  };
  // Part of the title is not enough: "Sign In - Autodesk" is no sign-in, and neither is an
  // ordinary document title.
  const Case cases[] = {
      {"Welcome to Fusion", true},   {"Signing in...", true},          {"Sign in - Autodesk Fusion", true},
      {"Sign In - Autodesk", false}, {"amp - Autodesk Fusion", false},
  };
  for (const Case& c : cases) {
    const Json window = Json::object({{"hwnd", 1}, {"image", "Fusion360.exe"}, {"title", c.title}});
    EXPECT_EQ(fusion_windows_in({window}).signing_in, c.signing_in) << c.title;
  }
}

TEST(fusion_qt_windows, LeavesOutWhatIsNoDialog) {
  struct Case {
    const char* name;
    const char* window;
    bool kept;
  };
  // A record without a visible field counts as visible, and the class is read from either key. A
  // tool window passes at 400 x 300 and fails at one less in height, which keeps toolbars out.
  const Case cases[] = {
      {"a dialog", R"({"className":"Qt683QWindowIcon","title":"Grid"})", true},
      {"the class under its other key", R"({"class":"Qt683QWindowIcon","title":"Grid"})", true},
      {"hidden", R"({"className":"Qt683QWindowIcon","visible":false})", false},
      {"not drawn with Qt", R"({"className":"#32770"})", false},
      {"the main window", R"({"className":"Qt683QWindowIcon","title":"x - Autodesk Fusion"})", false},
      {"a view", R"({"className":"Qt683QWindowIcon","title":"QTView 3"})", false},
      {"a large tool window", R"({"className":"Qt683QWindowToolSaveBits","rect":[0,0,400,300]})", true},
      {"a toolbar", R"({"className":"Qt683QWindowToolSaveBits","rect":[0,0,400,299]})", false},
  };
  // Every list holds one window, so its size after the filter is 1 or 0 and can be compared with
  // the flag.
  for (const Case& c : cases) EXPECT_EQ(fusion_qt_windows({*parse_json(c.window)}).size(), c.kept) << c.name;
}

TEST(list_desktop_windows, DoesNotWaitAgainAndAgainForAHangingAgent) {
  const Simulator desktop(Simulator::Fusion::closed, 4);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  // From here on the agent takes the request but gives no answer.
  desktop.is_silent_on("desktop_list_windows", "agent");
  for (int look = 0; look < 5; ++look) EXPECT_TRUE(list_desktop_windows(context).error);
  // All five looks fail, yet just two reach the agent. The others fail without asking, so a
  // hanging agent does not cost a full wait every time.
  EXPECT_EQ(desktop.asked("agent", "desktop_list_windows").size(), 2u);

  desktop.control("clear_faults");
  // The pause in asking has to run out first; after 10 seconds the agent is asked again and
  // answers.
  sleep_secs(10);
  EXPECT_FALSE(list_desktop_windows(context).error);
}
