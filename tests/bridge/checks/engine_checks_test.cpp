// The check engine's checks on a board that is open in a simulated Fusion: what each is
// given, and what becomes of its plans.

#include "bridge/checks/engine_checks.h"

#include <vector>

#include "core/base/text.h"
#include "tests/bridge/open_design.h"

namespace {

struct CheckCase {
  std::string_view name, args;
};

// Used by both tables and by the test that draws the pair, so a changed pin or width shows up in
// all three. Pins are written as part and number: J2.1 is pin 1 of J2.
constexpr std::string_view kPair = R"({"pos": "D_P", "neg": "D_N", "from": {"pos": "J2.1", "neg": "J2.2"},
                                       "to": {"pos": "J3.1", "neg": "J3.2"}, "width": 0.2, "gap": 0.2})";

// Only checks that leave the board as it is can stand here, because the test compares one revision
// across the whole table. auto_classes qualifies since it merely proposes unless apply is given;
// teardrops or via_fence would draw.
const CheckCase kChecks[] = {
    {"assembly_check", "{}"},
    {"auto_classes", "{}"},
    {"check_clearance", "{}"},
    {"check_orientation", "{}"},
    {"copper_balance", "{}"},
    {"current_capacity", R"({"nets": {"OUT": 1}})"},
    {"estimate_cost", "{}"},
    {"fab_check", R"({"vendor": "JLC PCB"})"},
    {"find_space", R"({"part": "C1", "near": "U1"})"},
    {"height_check", R"({"maxTopMm": 3})"},
    {"impedance", "{}"},
    {"length_tune", R"({"net": "OUT", "targetMm": 17})"},
    {"net_lengths", "{}"},
    {"pin_pad_check", "{}"},
    {"place_decoupling", R"({"ic": "U1"})"},
    {"placement_check", "{}"},
    {"plan_fanout", R"({"ref": "U1"})"},
    {"plan_route", R"({"net": "SIG", "from": "R1.2", "to": "J1.1"})"},
    {"return_path", "{}"},
    {"review_board", "{}"},
    {"route_pair", kPair},
    {"schematic_review", "{}"},
};

// One plan: the check that makes it, the verb that carries it out, and the keys that lead from the
// answer to the arguments for that verb.
struct PlanCase {
  std::string_view check, args, verb;
  std::vector<std::string_view> calls;  // the way to them in the answer
};

// silk_designators, via_fence and thermal_vias carry out their plans themselves unless dryRun is
// set, and would then leave nothing to post. A check with plans for two verbs has a row for each:
// route_pair gives tracks and a width rule. The rows run in this order on one board, so each finds
// what the earlier ones have changed.
const PlanCase kPlans[] = {
    {"return_path", "{}", "apply_pours", {"fix", "args"}},
    {"silk_designators", R"({"dryRun": true})", "apply_silkscreen", {"applyArgs"}},
    {"route_pair", kPair, "route_net", {"routeNet"}},
    {"route_pair", kPair, "add_rule", {"widthRule"}},
    {"auto_classes", R"({"powerWidthMm": 0.4})", "net_classes", {"applyArgs", "net_classes"}},
    {"auto_classes", "{}", "diff_pairs", {"applyArgs", "diff_pairs"}},
    {"impedance",
     R"x({"diff": 90, "apply": {"name": "USB", "scope": "InNet('D_P') Or InNet('D_N')"}})x",
     "add_rule",
     {"apply", "rules"}},
    {"via_fence", R"({"viaNet": "GND", "edge": true, "pitchMm": 10, "dryRun": true})", "place_vias", {"apply", "args"}},
    {"thermal_vias", R"({"ref": "U1", "size": 0.6, "drill": 0.3, "dryRun": true})", "place_vias", {"apply", "args"}},
};

class EngineChecks : public OpenDesign {};

}  // namespace

TEST_F(EngineChecks, RunOnTheOpenBoardAndLeaveItAlone) {
  // Taken before the first check. Each answer has to bear this same revision, so the check that
  // changes the board is named by the trace and not just noticed at the end.
  const Json revision = run("routing_state")["revision"];
  for (const CheckCase& check : kChecks) {
    SCOPED_TRACE(check.name);
    const Json answer = run(check.name, check.args);
    EXPECT_TRUE(answer["success"].is_true()) << answer;
    EXPECT_EQ(answer["documentName"], Json("amp"));
    EXPECT_EQ(answer["revision"], revision);
  }
  EXPECT_EQ(run("routing_state")["revision"], revision);
  // Goes past run() and names no document. The check then refuses instead of working on whatever
  // board is in front.
  EXPECT_EQ(program.run("placement_check")["errorCode"], Json("wrong_document"));
}

TEST_F(EngineChecks, AReviewTellsPlacesOfTheSheetAsFusionShowsThem) {
  const std::string loose =
      R"(<net name="X"><segment><wire x1="10.16" y1="5.08" x2="12.7" y2="5.08" width="0.1" layer="91"/></segment></net>)";
  // Puts a net with a single wire before the closing tag. Neither of its ends meets a pin or
  // another wire, and the message has to give the place with the numbers that the file has, 10.16
  // and 5.08.
  open("amp.sch", replace_all(design_schematic(), "</nets>", loose + "</nets>"));
  const Json review = run("schematic_review");
  EXPECT_TRUE(contains(json_text(review), "Wire end at (10.16, 5.08) connects to nothing"));
  // The review's schematicRevision is posted as the revision that the edit expects, so it has to
  // be one that sch_edit accepts while the sheet is unchanged.
  const Json mended = run_with(Json::object({{"expectedRevision", review["schematicRevision"]},
                                             {"edits", parse_json(R"([{"designator": "R1", "action": "comment",
                                                                       "text": "22k"}])")
                                                           .value()}}),
                               "sch_edit");
  EXPECT_TRUE(mended["success"].is_true()) << review << mended;
}

// Works through one board from top to bottom: a single route, a pair, a capacitor and a longer
// track. Each step plans on what the step before has drawn, so the order is part of the test.
TEST_F(EngineChecks, PlansAreCarriedOutByTheVerbsThatTheyName) {
  const Json route = run("plan_route", R"({"net": "SIG", "from": "R1.2", "to": "J1.1"})");
  EXPECT_EQ(route["routeNet"]["expectedRevision"], route["revision"]) << route;
  const Json routed = run_with(route["routeNet"], "route_net");
  EXPECT_TRUE(routed["success"].is_true()) << routed;
  // A key that is not there reads as null. A plan that fails therefore says nothing about mutated,
  // not even false.
  EXPECT_EQ(run("plan_route", R"({"net": "NONE", "from": "R1.2", "to": "J1.1"})")["mutated"], Json());

  Json revision = routed["revision"];
  // Taken by value, because the track is changed before it is posted.
  for (Json track : run("route_pair", kPair)["routeNet"].items()) {
    // Each drawn track gives the board a new revision. Handing on the one from the last answer
    // ties every track to the board that the track before it left behind.
    track.set("expectedRevision", revision);
    const Json drawn = run_with(track, "route_net");
    EXPECT_TRUE(drawn["success"].is_true()) << drawn;
    revision = drawn["revision"];
  }

  const Json capacitors = run("place_decoupling", R"({"ic": "U1"})");
  const Json moved = run_with(capacitors["moveArgs"], "move_parts");
  EXPECT_EQ(moved["moved"], Json(1)) << capacitors << moved;
  EXPECT_TRUE(run("placement_check")["ok"].is_true());

  // The plan has two halves, and the order counts: first the old track goes, then the longer one
  // is drawn. The second half is posted without a new revision although the removal has changed
  // the board.
  const Json longer = run("length_tune", R"({"net": "OUT", "targetMm": 17})");
  const Json removed = run_with(longer["remove"], "remove_items");
  EXPECT_TRUE(removed["success"].is_true()) << longer << removed;
  EXPECT_TRUE(run_with(longer["routeNet"], "route_net")["success"].is_true()) << "as it comes, after the removal";
  // Measured anew on the board instead of taken from the plan; anything from 16.9 to 17.1 mm will
  // do.
  EXPECT_NEAR(run("net_lengths", R"({"nets": ["OUT"]})")["nets"][0]["lengthMm"].as_double(), 17, 0.1);
}

TEST_F(EngineChecks, PlansCanBePostedAsTheyComeWhateverIsInFront) {
  ASSERT_TRUE(run("apply_pours", R"({"pours": [{"net": "GND", "layer": "B.Cu", "points": [[1, 1], [25, 1], [25, 29],
                                     [1, 29]]}]})")["success"]
                  .is_true());
  // Opened last, so that amp is no longer in front. The plans below go out through program.run
  // with nothing added, and only what they carry themselves can lead them to amp.
  open("other.brd", design_board());
  const auto other = [&] { return program.run("routing_state", Json::object({{"expectDocument", "other"}})); };
  const Json before = other();
  for (const PlanCase& plan : kPlans) {
    SCOPED_TRACE(std::string(plan.check) + " " + std::string(plan.verb));
    const Json answer = run(plan.check, plan.args);
    Json calls = answer;
    // The copy is made first, since the step may lie inside the very value that is being
    // overwritten.
    for (const std::string_view step : plan.calls) calls = Json(calls[step]);
    // Some plans are one call and some a list of calls; a single one is wrapped so that the loop
    // below fits both.
    if (calls.is_object()) calls = Json::array({calls});
    // Without this, a wrong path or an empty plan would pass unnoticed, as the loop would have
    // nothing to post.
    EXPECT_FALSE(calls.items().empty()) << answer;
    for (const Json& call : calls.items()) {
      const Json carried_out = program.run(plan.verb, call);
      EXPECT_TRUE(carried_out["success"].is_true()) << call << carried_out;
      EXPECT_EQ(carried_out["documentName"], Json("amp"));
    }
  }
  // The board in front has kept its revision, so no plan went to it by mistake.
  EXPECT_EQ(other()["revision"], before["revision"]);
}

TEST_F(EngineChecks, LandTheirPlansUnlessOnlyThePlanIsWanted) {
  const Json plan = run("teardrops", R"({"targets": ["smd"], "dryRun": true})");
  EXPECT_TRUE(plan["mutated"].is_false()) << plan;
  EXPECT_FALSE(plan["teardrops"].empty());
  const Json stale = run("teardrops", R"({"targets": ["smd"], "expectedRevision": "of another day"})");
  EXPECT_EQ(stale["errorCode"], Json("stale_board"));
  // Even the refusal tells how many were planned, the same number as in the dry run, though
  // nothing was drawn.
  EXPECT_EQ(stale["planned"], Json(plan["teardrops"].size()));
  const Json drawn = run("teardrops", R"({"targets": ["smd"]})");
  EXPECT_TRUE(drawn["mutated"].is_true()) << drawn;
  EXPECT_EQ(drawn["applied"], Json(plan["teardrops"].size()));
  EXPECT_TRUE(run("teardrops", R"({"targets": ["smd"]})")["mutated"].is_false()) << "they are drawn once";
  EXPECT_EQ(drawn["revision"], run("routing_state")["revision"]);

  // A single designator may come as plain text, as here, or in a list, as in the last call. Just
  // one label is moved; if refs were overlooked, more parts could be touched.
  const Json labels = run("silk_designators", R"({"refs": "C1"})");
  EXPECT_EQ(labels["applied"], Json(1)) << "not all parts: " << labels;
  EXPECT_FALSE(labels["_hint"].as_text().starts_with("A plan")) << labels["_hint"];
  EXPECT_EQ(labels["onPadsBefore"].size(), 1u);
  // C1's label was on a pad before and is clear of it now, so the new plan finds none.
  EXPECT_TRUE(run("silk_designators", R"({"refs": ["C1"], "dryRun": true})")["onPadsBefore"].empty());
}

TEST_F(EngineChecks, PlaceVias) {
  const Json plan = run("thermal_vias", R"({"ref": "U1", "size": 0.6, "drill": 0.3, "dryRun": true})");
  // The plan names the verb with the prefix fusion_, which program.run is not given.
  EXPECT_EQ(plan["apply"]["verb"], Json("fusion_place_vias")) << plan;
  EXPECT_TRUE(plan["mutated"].is_false());
  const Json placed = run("thermal_vias", R"({"ref": "U1", "size": 0.6, "drill": 0.3})");
  EXPECT_EQ(placed["applied"], plan["planned"]["vias"]) << placed;
  // Once the vias are placed there is no call left to post, so the answer must not offer one.
  EXPECT_FALSE(placed.contains("apply"));
  EXPECT_TRUE(placed["_hint"].as_text().starts_with("Open vias in a pad")) << placed;
  const Json again = run("thermal_vias", R"({"ref": "U1", "size": 0.6, "drill": 0.3})");
  // Asking twice counts as a success that has an error code: the vias are there, and no second set
  // goes on top of them.
  EXPECT_TRUE(again["success"].is_true()) << again;
  EXPECT_EQ(again["errorCode"], Json("already_has_vias"));

  const Json fence = run("via_fence", R"({"viaNet": "GND", "edge": true, "pitchMm": 10})");
  EXPECT_TRUE(fence["mutated"].is_true()) << fence;
  EXPECT_TRUE(fence["_hint"].as_text().starts_with("Then fusion_repour")) << fence;
  // Thermal vias and fence vias together make up all vias of the board, so neither run replaced or
  // doubled those of the other.
  EXPECT_EQ(run("routing_state")["vias"].size(),
            static_cast<std::size_t>(placed["applied"].as_int() + fence["applied"].as_int()));
}

TEST_F(EngineChecks, WriteTheNetClassesThatHoldARule) {
  EXPECT_FALSE(run("auto_classes").contains("mutated"));
  const Json written = run("auto_classes", R"({"apply": true, "powerWidthMm": 0.4})");
  EXPECT_TRUE(written["applied"].is_true()) << written;
  EXPECT_EQ(written["written"][0]["class"], Json("Power"));
  EXPECT_EQ(written["skipped"][0]["name"], Json("GND"));
  EXPECT_EQ(written["revision"], run("routing_state")["revision"]);
  std::string classes;
  // Strings name, width and nets together, so that one search proves that they belong to the same
  // class: "Power", 0.4 and ["VCC"] give Power0.4["VCC"].
  for (const Json& one : run("net_classes")["classes"].items())
    classes += one["name"].as_text() + json_text(one["widthMm"]) + json_text(one["nets"]) + " ";
  EXPECT_NE(classes.find(R"(Power0.4["VCC"])"), std::string::npos) << classes;
}

TEST_F(EngineChecks, NeverLowerTheDesignersClasses) {
  // Gives VCC a class by hand, applies auto_classes on top and tells which class holds VCC alone.
  // If none does, the whole list comes back, so that the failed comparison shows it.
  const auto class_of_vcc_after = [&](const char* own_class) {
    EXPECT_TRUE(run("net_classes", own_class)["success"].is_true());
    EXPECT_TRUE(run("auto_classes", R"({"apply": true})")["success"].is_true());
    const Json classes = run("net_classes")["classes"];
    for (const Json& one : classes.items())
      if (one["nets"] == Json::array({"VCC"})) return one["name"].as_text() + " " + json_text(one["widthMm"]);
    return json_text(classes);
  };
  EXPECT_EQ(class_of_vcc_after(R"({"name": "mains", "width": 3, "nets": ["VCC"]})"), "mains 3.0");
  // Runs on the board that the first case left, so VCC has to move from mains to power. The name
  // differs from the check's own "Power" only in case, and the 2 mm must stay.
  EXPECT_EQ(class_of_vcc_after(R"({"name": "power", "width": 2, "nets": ["VCC"]})"), "power 2.0");
}

TEST_F(EngineChecks, KeepTheBoardsClearancesAndTheCallersRecords) {
  // Adds the same route to each set of arguments and returns the settings that the planner really
  // used.
  const auto planner = [&](std::string_view args) {
    Json request = *parse_json(args);
    request.merge(*parse_json(R"({"net": "SIG", "from": "R1.2", "to": "J1.1"})"));
    return run_with(request, "plan_route")["planner"];
  };
  const Json planned =
      run("plan_route", R"({"net": "SIG", "from": "R1.2", "to": "J1.1", "layers": ["F.Cu", "In7.Cu"]})");
  EXPECT_TRUE(planned["success"].is_true()) << planned;
  // Counted from zero, so this is In7.Cu. It is reported and dropped, and the route is planned on
  // the layer that is left.
  EXPECT_EQ(planned["ignoredArguments"], Json::array({"layers[1]"}));
  // The larger clearance counts: 0.1 is raised to the board's 0.5, while 0.9 is kept.
  EXPECT_EQ(planner(R"({"edgeClearanceMm": 0.1})")["edgeClearanceMm"], Json(0.5));
  EXPECT_EQ(planner(R"({"edgeClearanceMm": 0.9})")["edgeClearanceMm"], Json(0.9));

  // A record sent along is used even though nobody knows the vendor. Its 0.5 mm for tracks is more
  // than the board's 0.25, which is therefore reported.
  const Json own = run("fab_check", R"({"vendor": "nobody", "fab": {"vendor": "Ours", "minTraceWidth": {"mm": 0.5}}})");
  EXPECT_EQ(own["fab"]["name"], Json("Ours")) << own;
  EXPECT_EQ(own["outsideLimits"][0]["boardMm"], Json(0.25));
  EXPECT_EQ(run("fab_check", R"({"vendor": "nobody"})")["errorCode"], Json("no_fab_record"));
  EXPECT_EQ(run("fab_check", R"({"vendor": "jlcpcb", "process": "gold"})")["error"],
            Json("jlcpcb has no record for a 2-layer board (gold)"));
  // An empty list from the caller is an answer and not a gap: no line lacks a number. Left out,
  // all five lines are listed.
  EXPECT_EQ(run("assembly_check", R"({"lcscMissing": []})")["linesWithoutLcsc"], Json::array());
  EXPECT_EQ(run("assembly_check")["linesWithoutLcsc"].size(), 5u);
  run("sheet_params", R"({"designators": "R1, J2", "params": {"EXCLUDE_FROM_POS": "yes"}})");
  const Json lines = run("assembly_check")["linesWithoutLcsc"];
  // Two parts are excluded but only one line goes: J2's line stays, with J3 in it.
  EXPECT_EQ(lines.size(), 4u) << "R1 is soldered by hand";
  EXPECT_TRUE(contains(json_text(lines), R"(["J3"])")) << lines;
}
