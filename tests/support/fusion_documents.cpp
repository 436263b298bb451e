#include "tests/support/fusion_documents.h"

#include <gtest/gtest.h>

#include "core/system/files.h"

void open_changed_document(const Simulator& fusion, const std::string& name) {
  const std::filesystem::path path = fusion.home() / (name + ".lbr");
  ASSERT_EQ(write_file(path, R"(<eagle version="9.6.2"><drawing><library/></drawing></eagle>)"), "");
  fusion.control("open_document", Json::object({{"path", path_text(path)}, {"modified", true}}));
}

std::vector<std::string> open_documents(const Simulator& fusion) {
  std::vector<std::string> names;
  for (const Json& document : fusion.control("documents")["documents"].items())
    names.push_back(document["name"].as_text());
  return names;
}
