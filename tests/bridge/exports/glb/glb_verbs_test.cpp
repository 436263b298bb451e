// The open design as an optimised GLB, through a simulated conversion service.

#include "bridge/exports/glb/export_record.h"
#include "core/base/hashes.h"
#include "core/base/text.h"
#include "core/base/zip.h"
#include "core/system/clock.h"
#include "tests/bridge/open_design.h"
#include "tests/support/zips.h"

namespace {

// Runs the export and fetch verbs against a simulated Fusion and conversion service. Tests steer
// both through fusion.control, which sets how long a conversion takes and which request fails, and
// fusion.asked tells what was sent.
class GlbVerbs : public OpenDesign {
 protected:
  // The members of `more` win over the two defaults, so a test that passes {"wait": 0} gets its
  // reply at once, while the others have up to 600 for the conversion to end.
  Json export_glb(std::string_view more = "{}", const std::string& name = "Amp") const {
    return program.run("export_optimized_glb",
                       Json::object({{"outputPath", folder + name}, {"wait", 600}}).merge(*parse_json(more)));
  }
  // Adds no default of its own, so a test that leaves out the wait or the output path sees what
  // the verb does without it.
  Json fetch(std::initializer_list<Json::Member> args) const {
    return program.run("fetch_optimized_glb", Json::object(args));
  }
  // A null keeps conversions unfinished until a later call gives a number; with 0 they are
  // finished when next asked about.
  void conversions_take(const Json& seconds) const {
    fusion.control("settings", Json::object({{"conversion_seconds", seconds}}));
  }
  // The fault is used up by one request. The next of that kind is answered normally, so a test
  // sets it again for every failure it needs.
  void service_fails_on(std::string_view request) const {
    fusion.control("fault",
                   Json::object({{"kind", "status_500"}, {"where", "conversion"}, {"command", request}, {"times", 1}}));
  }
  /// The status of an export in the background once it has reached that phase, or has ended.
  Json wait_for(const Json& started, std::string_view phase = "") const {
    // Polls once a second. A reply without `done`, such as an error, ends the loop too, because
    // only an explicit false means that the export still runs. A phase that begins and ends
    // between two polls isn't seen, and the loop then runs on to the end.
    for (;; sleep_secs(1)) {
      const Json status = fetch({{"exportId", started["exportId"]}});
      if (!status["done"].is_false() || status["phase"].as_text() == phase) return status;
    }
  }

  // Ends with a slash, so tests append bare file names to it.
  const std::string folder = path_text(fusion.home() / "out") + "/";
};

// Joins one key's texts in list order, so a single comparison checks the content, the count and
// the order.
std::string values(const Json& list, std::string_view key) {
  std::vector<std::string> texts;
  for (const Json& item : list.items()) texts.push_back(item[key].as_text());
  return join(texts, " ");
}

}  // namespace

TEST_F(GlbVerbs, WriteTheModelWithItsSourcesAndTheirRecord) {
  // The extension is kept as the caller wrote it, while the footprint's name is made from the
  // stem: Amp.GLB gives Amp_footprint.json. The ampersand in the pin has to come back unchanged in
  // the gates.
  const Json reply = export_glb(R"({"pin": "a&b", "compress": "none"})", "Amp.GLB");
  ASSERT_EQ(reply["status"], Json("complete")) << reply;
  EXPECT_EQ(reply["glbPath"], Json(folder + "Amp.GLB"));
  // Binary glTF files begin with these four characters.
  EXPECT_TRUE(read_file(folder + "Amp.GLB").text.starts_with("glTF"));
  EXPECT_EQ(reply["footprintPath"], Json(folder + "Amp_footprint.json"));
  EXPECT_TRUE(reply["silkscreenApplied"].is_true());
  EXPECT_EQ(reply["gates"]["pinSize"], Json("a&b"));
  // An export can be complete and still miss a gate; the hint tells of that without turning the
  // status into a failure.
  EXPECT_TRUE(reply["_hint"].as_text().starts_with("Publish gates NOT met: molecule_anchored")) << reply["_hint"];
  // Four uploads, although the record checked below names five files.
  EXPECT_EQ(fusion.asked("conversion", "convert").at(0)["uploads"].size(), 4U);
  // Asked after the export: the board has to be in front then, and the reply has to name that same
  // document.
  const Json front = program.run("get_app_state")["data"];
  EXPECT_EQ(front["productType"], Json("BoardProductType"));
  EXPECT_EQ(reply["documentId"], front["documentId"]) << "whose board it is";

  // The roles come in a fixed order, and the index 4 used below for the fab zip relies on it.
  const Json record = read_json_file(folder + "export.json").value();
  EXPECT_EQ(values(record["files"], "role"), "step board_eagle_brd silk_png_top silk_png_bottom fab_zip");
  // Hashes are taken anew from the files on disk, so a file rewritten after its hash was recorded
  // would fail here. The recorded paths are relative to the folder.
  for (const Json& file : record["files"].items())
    EXPECT_EQ(file["sha256"], Json(sha256_hex(read_file(folder + file["path"].as_text()).text)));
  const std::string roles = values(record["files"][4]["entries"], "role");
  EXPECT_TRUE(contains(roles, "copper_top") && contains(roles, "drill_mixed")) << roles;
}

TEST_F(GlbVerbs, KeepTheUsersFilesOfThoseNames) {
  // A trial write finds out whether the file system takes a quote in a name; write_file returns an
  // empty text when it succeeds. Where it does, the quote also tests how the path is passed on to
  // Fusion.
  const bool names_take_quotes = write_file(fusion.home() / "\"", "").empty();  // not on Windows
  const std::string name = names_take_quotes ? "Amp \"2\"" : "Amp '2'";
  const std::string stem = folder + name;
  const std::vector<std::string> changed = {stem + ".step", stem + "-fab.zip", folder + "export.json", stem + ".glb",
                                            stem + "_footprint.json"};
  for (const std::string& path : changed) ASSERT_EQ(write_file(path, "the user's"), "");
  // The board stays out of `changed` because its copy is reported differently: keptCopies counts
  // the other five, and boardNote names the .brd.bak.
  ASSERT_EQ(write_file(stem + ".brd", "the user's board"), "");
  const Json reply = export_glb("{}", name);
  ASSERT_EQ(reply["status"], Json("complete")) << reply;
  EXPECT_EQ(reply["keptCopies"].size(), changed.size()) << reply["keptCopies"];
  for (const std::string& path : changed) EXPECT_EQ(read_file(path + ".bak").text, "the user's") << path;
  EXPECT_EQ(read_file(stem + ".brd.bak").text, "the user's board");
  EXPECT_TRUE(contains(reply["boardNote"].as_text(), stem + ".brd.bak")) << reply["boardNote"];
}

TEST_F(GlbVerbs, LeaveALongConversionToBeFetched) {
  // The conversion must not end by itself, or the checks of a pending job would depend on timing.
  conversions_take(nullptr);
  const Json pending = export_glb(R"({"wait": 0, "silkscreen": false, "board": false, "gerbers": false})");
  ASSERT_TRUE(pending["pending"].is_true()) << pending;
  // With a wait of 0 the reply comes back without one status request, and without a silkscreen to
  // capture the 2D board isn't brought to the front.
  EXPECT_TRUE(fusion.asked("conversion", "status").empty() && fusion.asked("addin", "show_2d_board").empty());
  EXPECT_EQ(json_text(read_json_file(folder + "export.json").value()["gerbers"]),
            R"({"included":false,"reason":"gerbers:false was passed"})");
  const Json& id = pending["jobId"];
  // A fetch with a wait of 0 asks the service just once, which the count on the next line proves.
  EXPECT_EQ(fetch({{"jobId", id}, {"wait", 0}})["status"], Json("processing"));
  EXPECT_EQ(fusion.asked("conversion", "status").size(), 1U);

  conversions_take(0);
  // The conversion is finished by now, but without an output path the job is left as pending and
  // can still be fetched later.
  EXPECT_TRUE(fetch({{"jobId", id}})["pending"].is_true()) << "there is no place to write to";
  // The job's id has to reach the service as one piece. If "x/../" were resolved as part of a
  // path, the request would arrive at the real job instead of ending in a 404.
  EXPECT_TRUE(contains(fetch({{"jobId", "x/../" + id.as_text()}, {"wait", 0}})["_hint"].as_text(), "HTTP 404"));
  // The argument is also understood as output_path, and .glb is added to a name without it.
  const Json fetched = fetch({{"jobId", id}, {"output_path", folder + "Amp"}});
  EXPECT_EQ(fetched["sizeBytes"], Json(read_file(folder + "Amp.glb").text.size())) << fetched;
  EXPECT_TRUE(fetched["footprintPath"].is_null() && contains(fetched["_hint"].as_text(), "no board file was sent"));

  // Amp.step is a file that the export above wrote, so no folder of that name can be made for the
  // GLB.
  const Json blocked = fetch({{"jobId", id}, {"outputPath", folder + "Amp.step/Amp.glb"}});
  EXPECT_TRUE(blocked["error"].as_text().starts_with("could not write GLB")) << blocked;
  service_fails_on("result");
  EXPECT_EQ(fetch({{"jobId", id}, {"outputPath", folder + "Amp"}})["error"], Json("download failed: HTTP 500"));

  // A proxy or a sign-in page may answer in the service's place.
  const std::string before = read_file(folder + "Amp.glb").text;
  fusion.control("fault", *parse_json(R"({"kind": "garbage", "where": "conversion", "command": "result"})"));
  EXPECT_EQ(fetch({{"jobId", id}, {"outputPath", folder + "Amp"}})["error"],
            Json("download failed: what came is no GLB file"));
  EXPECT_EQ(read_file(folder + "Amp.glb").text, before);
}

TEST_F(GlbVerbs, GoOnWithoutWhatTheModelDoesNotNeed) {
  for (const char* command : {"take_silkscreen_screenshot", "export_eagle_source", "export_gerbers"})
    fusion.control("fault", Json::object({{"kind", "error"}, {"where", "addin"}, {"command", command}, {"times", 2}}));
  const Json reply = export_glb();
  ASSERT_EQ(reply["status"], Json("complete")) << reply;
  // Each of the three failures shows in a reply that is still complete: two as notes, the third as
  // a missing zip path.
  EXPECT_TRUE(reply["note"].is_text() && reply["boardNote"].is_text() && reply["fabZipPath"].is_null()) << reply;
  EXPECT_TRUE(reply["_hint"].as_text().starts_with("No fab zip (Gerber export failed: ")) << reply;

  // The STEP is written before the service is asked, so the refusal still returns its path.
  service_fails_on("convert");
  const Json refused = export_glb();
  EXPECT_EQ(refused["error"], Json("service POST failed: HTTP 500"));
  EXPECT_EQ(refused["stepPath"], Json(folder + "Amp.step"));
  // When the service explains its error in `detail`, that text follows the status in the message.
  fusion.control("fault", *parse_json(R"({"kind": "status_500", "where": "conversion", "command": "convert",
                                          "answer": {"detail": "the STEP has no solid"}})"));
  EXPECT_EQ(export_glb()["error"], Json("service POST failed: HTTP 500: the STEP has no solid"));
}

TEST_F(GlbVerbs, RunInTheBackground) {
  // An endless conversion holds the export in its optimizing phase, so the poll is sure to see it.
  conversions_take(nullptr);
  // The wait of 0 doesn't cut the background export short; it still gets as far as "complete"
  // below.
  const Json started = export_glb(R"({"async": true, "wait": 0})");
  EXPECT_EQ(wait_for(started, "optimizing")["phase"], Json("optimizing"));
  conversions_take(0);
  const Json done = wait_for(started);
  EXPECT_EQ(done["phase"], Json("complete")) << done;
  EXPECT_EQ(done["glbPath"], Json(folder + "Amp.glb"));
  EXPECT_EQ(done["documentName"], Json("amp"));
  EXPECT_EQ(done["fabZipPath"], Json(folder + "Amp-fab.zip"));

  // The failure belongs to the export and not to the call that started it, so it is read from the
  // status by exportId.
  fusion.drops_the_connection_on("export_step");
  const Json failed = wait_for(export_glb(R"({"async": true})"));
  EXPECT_TRUE(failed["success"].is_false() && failed["error"].as_text().starts_with("STEP export failed: ")) << failed;
}

TEST(glb_verbs, RefuseBeforeAnybodyIsAsked) {
  // No Fusion and no service are simulated here, so these errors have to come from the check of
  // the arguments.
  const TemporaryProgram program;
  // The first entry is spelled out as a tuple because the braced ones after it take their type
  // from it.
  for (const auto& [verb, args, error] :
       {std::tuple("export_optimized_glb", R"({"outputPath": ""})", "No outputPath specified."),
        {"export_optimized_glb", R"({"outputPath": "a", "compress": "zip"})",
         "compress is draco, quantize or none, not zip"},
        {"fetch_optimized_glb", "{}", "No jobId."},
        {"fetch_optimized_glb", R"({"exportId": "glbx-0"})", "unknown exportId glbx-0"}})
    EXPECT_EQ(program.run(verb, *parse_json(args))["error"], Json(error));
}

TEST(read_fab_zip, TellsWhatEachFileIsFor) {
  // The role follows from the file's extension, here in capitals as well as in small letters; an
  // unknown one becomes "other" and isn't dropped.
  const FabZip zip = read_fab_zip("", zip_of({{"amp.GTL", "copper"}, {"amp.xln", "holes"}, {"readme.txt", "text"}}));
  EXPECT_EQ(values(zip.entries, "role"), "copper_top drill_mixed other");
  // The entry claims 99 bytes but holds the 6 of "copper", and the reader has to refuse it.
  constexpr std::uint32_t kWrongSize = 99;
  EXPECT_THROW(read_fab_zip("", zip_of({{"amp.GTL", "copper", kWrongSize}})), ZipError);
}

TEST(export_record, TakesTheStackupFromTheGerberJob) {
  // Only the Gerber job is filled in, so the record must do without any exported file.
  GlbSources sources;
  sources.fab_zip = FabZip{"", {}, *parse_json(R"({"Header": {"GenerationSoftware": {"Application": "Fusion"}},
                                                   "Overall": {"BoardThickness": 1.57, "LayerNumber": 4}})")};
  // A relative path is completed with this program's own folder before anything is handed to
  // Fusion.
  const std::string relative = GlbPath::from(Json::object({{"outputPath", "out/a"}}))->text();
  EXPECT_EQ(relative, path_text(std::filesystem::current_path()) + "/out/a.glb");  // Fusion works in another folder
  // Backslashes separate folders on every platform, and ".b" is no GLB extension, so it stays in
  // the design's name.
  const Json record = export_record(*GlbPath::from(Json::object({{"outputPath", "C:\\out\\a.b"}})), sources);
  EXPECT_EQ(record["design"], Json("a.b"));
  EXPECT_EQ(record["toolVersion"], Json("Fusion"));
  // The job gives a thickness and a layer count but no size, which is recorded as null and not
  // left out.
  EXPECT_TRUE(json_text(record["stackup"]).starts_with(R"({"thicknessMm":1.57,"copperLayers":4,"sizeMm":null,)"));
  EXPECT_TRUE(record["files"].empty());
}
