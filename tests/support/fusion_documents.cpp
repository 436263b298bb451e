#include "tests/support/fusion_documents.h"

#include <gtest/gtest.h>

#include "core/desktop/document_closing.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

void open_changed_document(const Simulator& fusion, const std::string& name) {
  const std::filesystem::path path = fusion.home() / (name + ".lbr");
  ASSERT_EQ(write_file(path, R"(<eagle version="9.6.2"><drawing><library/></drawing></eagle>)"), "");
  fusion.control("open_document", Json::object({{"path", path_text(path)}, {"modified", true}}));
}

Json open_scratch_document(const Simulator& fusion, const TemporaryProgram& program, const std::string& name) {
  HandlerContext context = program.context();
  const Json::Array before = list_open_documents(ungated_addin(context, 600)).value();
  open_changed_document(fusion, name);
  const Json noted = note_as_opened(context, before, "ElectronLibraryProductType", Whose::scratch);
  EXPECT_FALSE(noted.is_null()) << name;
  return noted;
}

std::vector<std::string> open_documents(const Simulator& fusion) {
  std::vector<std::string> names;
  for (const Json& document : fusion.control("documents")["documents"].items())
    names.push_back(document["name"].as_text());
  return names;
}
