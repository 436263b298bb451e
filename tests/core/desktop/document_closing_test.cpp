#include "core/desktop/document_closing.h"

#include <gtest/gtest.h>

#include "core/desktop/own_documents.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(close_documents_when_idle, LosesNeitherUploadsNorTheUsersWork) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  for (const char* name : {"preamp", "scratch"}) {
    const std::filesystem::path path = fusion.home() / (std::string(name) + ".lbr");
    ASSERT_EQ(write_file(path, R"(<eagle version="9.6.2"><drawing><library/></drawing></eagle>)"), "");
    fusion.control("open_document", Json::object({{"path", path_text(path)}, {"modified", true}}));
  }
  bridge_docs_add(program.settings_dir(), "scratch");
  const auto close = [&](const char* name) {
    return close_documents_when_idle(context, name, 100, context.addin_call());
  };
  EXPECT_EQ(close(" *")["why"], Json("no name"));

  fusion.control("upload", Json::object({{"seconds", 150}}));
  EXPECT_TRUE(close("scratch*")["deferred"].is_true());
  EXPECT_TRUE(fusion.asked("addin", "close_document").empty());
  EXPECT_TRUE(close("scratch*")["closed"].is_true()) << "the upload ends in the meantime";
  EXPECT_EQ(fusion.dialog_answers(), "");

  EXPECT_EQ(close("preamp")["why"], Json("document still open after 100s"));
}
