/*
 * Opens libraries in the simulated Fusion and lists what is open there. A changed document is
 * opened through the simulator's control alone, behind the program's back; a scratch document goes
 * through the program's own add-in call, so that the program notes it as one it opened. Either way
 * a minimal library is first written into the simulator's home.
 */
#include "tests/support/fusion_documents.h"

#include <gtest/gtest.h>

#include "core/channels/addin_client.h"
#include "core/desktop/document_closing.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace {

std::string write_library(const Simulator& fusion, const std::string& name) {
  const std::filesystem::path path = fusion.home() / (name + ".lbr");
  EXPECT_EQ(write_file(path, R"(<eagle version="9.6.2"><drawing><library/></drawing></eagle>)"), "");
  return path_text(path);
}

}  // namespace

void open_changed_document(const Simulator& fusion, const std::string& name) {
  const std::string path = write_library(fusion, name);
  fusion.control("open_document", Json::object({{"path", path}, {"modified", true}}));
}

Json open_scratch_document(const Simulator& fusion, const TemporaryProgram& program, const std::string& name) {
  HandlerContext context = program.context();
  const Json open = Json::object({{"command", "Document.newDesignFromLocal " + write_library(fusion, name)},
                                  {"opens", opens("ElectronLibraryProductType", Whose::scratch)}});
  // The add-in's answer goes on to document_opened_by, which picks out the new document's row;
  // null means that none was found.
  const Json noted = document_opened_by(context, addin_post(context, "execute_text_command", open, 600));
  EXPECT_FALSE(noted.is_null()) << name;
  return noted;
}

Json scratch_row(const std::string& name, const char* changes) {
  Json row = *parse_json(R"({"isSaved": false, "isModified": true, "bridgeMade": true, "asOpened": true})");
  row.set("name", name);
  // The changes come last, so they can replace the name too. They must be valid JSON, as the
  // parsed result is used unchecked.
  return row.merge(*parse_json(changes));
}

std::vector<std::string> open_documents(const Simulator& fusion) {
  std::vector<std::string> names;
  for (const Json& document : fusion.control("documents")["documents"].items())
    names.push_back(document["name"].as_text());
  return names;
}
