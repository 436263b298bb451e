/*
 * Polls demo_progress for tours from three places: the program's current tour, the registry of
 * step-list tours, and snapshots on disk. The fixture writes the captured images as real files,
 * because their size decides whether an answer offers them. Each test puts a record in place first
 * and then looks at what a poll makes of it.
 */
#include <gtest/gtest.h>

#include "bridge/demo/demo_registry.h"
#include "bridge/show/tour_snapshots.h"
#include "bridge/tour/tour.h"
#include "core/base/hashes.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace {

class Progress : public testing::Test {
 protected:
  Json shot(const std::string& label, const std::string& bytes) const {
    return Json::object({{"label", label}, {"path", path_text(folder.write(label + ".png", bytes))}});
  }
  Json poll(std::initializer_list<Json::Member> args) const { return program.run("demo_progress", Json::object(args)); }

  const TemporaryFolder folder;
  const TemporaryProgram program;
};

TEST_F(Progress, SendsOnlyTheShotsThatTheCallerLacks) {
  Tour& tour = *tour_begin(program.context(), false).tour;
  for (const char* label : {"a", "b"})
    tour_record_push(tour, "shots", Json::object({{"label", label}, {"image", "x"}}));
  // sinceShot is the number of shots the caller has. Null and -1 count as none, the text "1" as 1,
  // and a number above the count gives an empty list.
  const std::pair<Json, std::size_t> cases[] = {{nullptr, 2}, {1, 1}, {3, 0}, {"1", 1}, {-1, 2}};
  for (const auto& [since, count] : cases) {
    const Json answer = poll({{"sinceShot", since}});
    EXPECT_EQ(answer["shots"].size(), count) << since;
    EXPECT_EQ(answer["shotCount"], Json(2));
  }
  // With paths asked for, the image data is left out; this shot has no path, so its label is what
  // remains.
  EXPECT_EQ(poll({{"demoId", tour_record_get(tour, "demoId")}, {"sinceShot", 1}, {"imagesAs", "paths"}})["shots"],
            Json::array({Json::object({{"label", "b"}})}));
}

TEST_F(Progress, OffersEachShotOfAStepListTourOnce) {
  // The middle shot is too large to be offered. It is passed over with a null on the second poll
  // and doesn't hold up the third shot.
  const Json shots = Json::array({shot("a", "A"), shot("big", std::string(1'500'001, 'B')), shot("c", "C")});
  demo_registry_insert("tour-0000b001", Json::object({{"done", false}, {"stepLabel", "Symbol"}, {"shots", shots}}));
  // A poll with sinceShot gets no stepShot and doesn't use one up: "a" is still offered in the
  // loop below.
  EXPECT_FALSE(poll({{"demoId", "tour-0000b001"}, {"sinceShot", 0}}).contains("stepShot"));
  for (const Json& step : {Json("a"), Json(), Json("c"), Json()}) {
    const Json answer = poll({{"demoId", "tour-0000b001"}});
    EXPECT_EQ(answer["stepShot"]["title"], step);
    EXPECT_EQ(answer["shots"], shots);  // as paths while it runs
    EXPECT_TRUE(answer["_hint"].as_text().starts_with("Tour running (Symbol)."));
  }
}

TEST_F(Progress, AnswersFromDiskAfterARestart) {
  // One byte over 4 MB brings a note in place of the image, and a shot without a path passes
  // through unchanged.
  const Json shots = Json::array({shot("a", "A"), shot("huge", std::string((4 << 20) + 1, 'B')), Json::object()});
  tour_snapshot_write(program.settings_dir(),
                      Json::object({{"demoId", "show-0000a001"}, {"done", true}, {"shots", shots}, {"started", 1.5}}));
  const Json answer = poll({{"demoId", "show-0000a001"}});
  EXPECT_TRUE(answer["fromSnapshot"].is_true());
  EXPECT_FALSE(answer.contains("started") || answer.contains("_hint"));
  // A finished tour's image comes within the answer, unlike the paths of a running one.
  EXPECT_EQ(answer["shots"][0]["image"], Json(base64_encode("A")));
  EXPECT_EQ(answer["shots"][1]["imageNote"], Json("capture is 4MB; pull_file the path for full size"));
  EXPECT_EQ(answer["shots"][2], Json::object());
}

TEST_F(Progress, AnIdLeadsToNoOtherFile) {
  // The file has to exist, or the ids below would be unknown even if they were followed as paths.
  ASSERT_EQ(write_file(program.settings_dir() / "secret.json", R"({"token": "x"})"), "");
  for (const std::string& id : {std::string("../secret"), path_text(program.settings_dir() / "secret")})
    EXPECT_EQ(poll({{"demoId", id}})["error"], Json("unknown demoId " + id));
}

TEST_F(Progress, OnlyOldStepListToursAreForgotten) {
  tour_snapshot_write(program.settings_dir(), Json::object({{"demoId", "show-0"}}));
  // The ninth step-list tour pushes out the first, so eight stay. The show-0 snapshot is older
  // than all of them and isn't counted.
  for (int n = 1; n <= 9; ++n)
    tour_snapshot_write(program.settings_dir(), Json::object({{"demoId", "tour-" + std::to_string(n)}}));
  EXPECT_FALSE(tour_snapshot_read(program.settings_dir(), "tour-1"));
  EXPECT_TRUE(tour_snapshot_read(program.settings_dir(), "tour-2"));
  EXPECT_TRUE(tour_snapshot_read(program.settings_dir(), "show-0"));
}

}  // namespace
