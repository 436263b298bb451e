/*
 * Checks which drawings of a board each copy in a panel keeps once cuts run along the box around
 * the board. Wires, circles and texts get names, and the names that remain tell what was kept.
 */
#include "designs/panel_outline.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace designs;
using namespace lbr;

namespace {

// Draws on layer 20, the one whose wires can form the outline. A curve other than 0 makes an arc
// of so many degrees, and its sign gives the direction.
std::string line(const char* name, double x1, double y1, double x2, double y2, int curve = 0) {
  return "<wire name='" + std::string(name) + "' layer='20' x1='" + std::to_string(x1) + "' y1='" + std::to_string(y1) +
         "' x2='" + std::to_string(x2) + "' y2='" + std::to_string(y2) + "' curve='" + std::to_string(curve) + "'/>";
}

/// The names of what the copies keep.
std::string kept(const std::string& plain, bool are_cut = true) {
  const CopiedDrawing drawing = drawing_for_copies(lbr_parse("<plain>" + plain + "</plain>").children, are_cut);
  // The prefix shows that part of the outline itself was left out although the cuts don't follow
  // it.
  std::string names = drawing.outline_left_out ? "left out:" : "";
  for (const LbrElement& item : drawing.plain) names += lbr_name(item) + " ";
  return names;
}

}  // namespace

TEST(drawing_for_copies, KeepsWhatTheCutsAroundTheBoxDoNotReplace) {
  // The box is 20 x 10. Its bottom and left sides have strings of their own, because other cases
  // reuse them with a different right and top.
  const std::string bottom = line("bottom", 0, 0, 20, 0), left = line("left", 0, 10, 0, 0);
  const std::string box = bottom + line("right", 20, 0, 20, 10) + line("top", 20, 10, 0, 10) + left;
  struct Case {
    const char* what;
    std::string plain;
    const char* kept;
  };
  // Lines on the box go, since the cuts replace them; an arc or notch inside it stays. The arc
  // "again" runs back along "corner" with -90, so it's the same curve and goes, but two arcs of
  // 180 are the halves of a slot. A line from a corner into the board stays, one that leads
  // outwards goes. Texts go from layer 20 only. The two arcs of the round board don't lie on the
  // box and are left out, which the prefix reports.
  const Case cases[] = {
      {"a rectangle", box, ""},
      {"a round corner",
       bottom + line("right", 20, 0, 20, 9) + line("corner", 20, 9, 19, 10, 90) + line("top", 19, 10, 0, 10) + left,
       "corner "},
      {"a corner that was drawn twice",
       bottom + line("right", 20, 0, 20, 9) + line("corner", 20, 9, 19, 10, 90) + line("again", 19, 10, 20, 9, -90) +
           line("top", 19, 10, 0, 10) + left,
       "corner "},
      {"a notch",
       bottom + line("right", 20, 0, 20, 10) + line("a", 20, 10, 12, 10) + line("b", 12, 10, 12, 8) +
           line("c", 12, 8, 8, 8) + line("d", 8, 8, 8, 10) + line("e", 8, 10, 0, 10) + left,
       "b c d "},
      {"a slot of two arcs", box + line("s1", 5, 5, 7, 5, 180) + line("s2", 7, 5, 5, 5, 180), "s1 s2 "},
      {"slots of one line, one of them from a corner", box + line("s1", 5, 5, 7, 5) + line("s2", 0, 10, 4, 6),
       "s1 s2 "},
      {"a dimension beside the board", box + line("arrow", 0, -3, 20, -3) + line("end", 0, 0, 0, -4), ""},
      {"a window, a note and the silkscreen",
       box + "<circle name='window' layer='20' x='5' y='5' radius='2'/><text name='note' layer='20'/><text name='silk' "
             "layer='21'/>",
       "window silk "},
      {"filled windows",
       box + "<rectangle name='square' layer='20' x1='2' y1='2' x2='4' y2='4'/><polygon name='area' layer='20'>"
             "<vertex x='6' y='2'/><vertex x='9' y='2'/><vertex x='9' y='5'/></polygon>",
       "square area "},
      {"a round board with a slot",
       line("o1", 0, 5, 10, 5, 180) + line("o2", 10, 5, 0, 5, 180) +
           "<circle name='slot' layer='20' x='5' y='5' radius='1'/>",
       "left out:slot "},
      {"no outline", "<hole name='hole'/>", "hole "},
  };
  for (const Case& c : cases) EXPECT_EQ(kept(c.plain), c.kept) << c.what;
  // Without cuts the rounded corner goes as well, along with the straight sides, while the window
  // still belongs to each copy.
  const std::string corner =
      line("right", 20, 0, 20, 9) + line("corner", 20, 9, 19, 10, 90) + line("top", 19, 10, 0, 10);
  EXPECT_EQ(kept(bottom + corner + left + "<circle name='window' layer='20' x='5' y='5' radius='2'/>", false),
            "window ")
      << "copies that nothing cuts apart";
}
