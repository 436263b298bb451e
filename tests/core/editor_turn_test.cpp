/*
 * Checks that turns for changing a design can share it, while one that waits to keep it goes
 * before later changes.
 */
#include "core/editor_turn.h"

#include <gtest/gtest.h>

#include <future>
#include <optional>

#include "tests/support/eventually.h"

TEST(DesignTurn, LaterChangesDoNotGoBeforeWhoWantsToKeepADesign) {
  std::optional<DesignTurn> change(std::in_place, "autoroute", DesignUse::changes, 1);
  ASSERT_TRUE(change->is_taken());
  EXPECT_EQ(editor_holder()->verb, "autoroute") << "whoever gives up waiting is told of it";
  std::future<bool> keeper =
      std::async(std::launch::async, [] { return DesignTurn("bodies", DesignUse::keeps, 600).is_taken(); });
  // Changes share the design, so this short try is refused only once the keeper is waiting in
  // line.
  EXPECT_TRUE(eventually([] { return !DesignTurn("move_parts", DesignUse::changes, 0.01).is_taken(); }));
  change.reset();
  EXPECT_TRUE(keeper.get());
  EXPECT_TRUE(DesignTurn("move_parts", DesignUse::changes, 1).is_taken());
}
