#include "eda-checks/engine.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(engine_run, AnswersUnknownNamesWithAllItKnows) {
  for (const char* name : {"fusion_board_report", "Board_Report", ""}) {
    const Json answer = run(name, json("{}"));
    EXPECT_TRUE(answer["success"].is_false());
    EXPECT_EQ(answer["errorCode"].as_text(), "not_supported");
    const std::string& error = answer["error"].as_text();
    EXPECT_TRUE(error.starts_with(std::string(name) +
                                  " is not a verb this engine answers (checks: assembly_check, auto_classes, "));
    EXPECT_TRUE(
        error.ends_with("via_fence; writers: export_dxf, export_gencad, export_ipc2581, generate_body, import_svg)"));
    EXPECT_EQ(answer.members().back().first, "engine");
    EXPECT_EQ(answer["engine"].as_text(), "zurn-eda-checks 0.24.0");
  }
}

TEST(report_utc_date, PadsEveryField) {
  EXPECT_EQ(report_utc_date(kTestTime), "2026-11-02T09:05:03Z");
  EXPECT_EQ(report_utc_date(std::chrono::sys_seconds(std::chrono::seconds(-5))), "1970-01-01T00:00:00Z");
}

}  // namespace eda
