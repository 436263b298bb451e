/*
 * Matches rows of the add-in's document list with files, by name or by path. Names give
 * candidates, because different files can share one. The path in `openedFrom` settles more, and
 * document_of_library relies on it alone, together with whether the document is saved or older
 * than the file.
 */
#include "bridge/common/documents_of_files.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <iterator>

#include "core/base/names.h"
#include "core/base/text.h"
#include "core/desktop/open_documents.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

/// Windows' short form of the name: "mylibr~1" for "my library".
bool is_short_form(std::string_view shown, std::string_view library) {
  // Expects both names in lower case. "ab-c" gives "abc~", so "abc~1 v2" matches and "abc~x"
  // doesn't.
  std::string start;
  for (const char c : library)
    if (start.size() < 6 && std::isalnum(static_cast<unsigned char>(c))) start += c;
  start += '~';
  return shown.starts_with(start) && shown.size() > start.size() &&
         std::isdigit(static_cast<unsigned char>(shown[start.size()]));
}

}  // namespace

std::string library_document_name(std::string_view path) {
  const std::string forward = replace_all(path, "\\", "/");
  const std::string file = forward.substr(forward.rfind('/') + 1);
  // Only the last extension goes: "C:\Lib\My.Parts.lbr" becomes "my.parts".
  const std::size_t dot = file.rfind('.');
  return lower(dot == std::string::npos ? path : std::string_view(file).substr(0, dot));
}

bool is_named_after(const Json& document, std::string_view file_name) {
  return is_called(document, file_name) || is_short_form(lower(document["name"].as_text()), lower(file_name));
}

bool is_of_another_file(const Json& document, const std::string& path) {
  const auto key = [](const std::string& file) {
    // Paths are compared as text, so the files needn't exist; "lib/../a.lbr" and "a.lbr" are the
    // same.
    return folded_name(path_text(absolute_path(file).lexically_normal()));
  };
  const Json& file = document["openedFrom"];
  // A document without a known origin answers false: that it is of another file can't be told.
  return file.is_text() && key(file.as_text()) != key(path);
}

bool may_be_library(std::string_view product_type) { return product_type.empty() || contains(product_type, "Library"); }

bool is_copy_of(const Json& document, const std::string& library_path) {
  // Takes the error, so that a file that is gone means "no" instead of an exception.
  std::error_code missing;
  return document["openedFrom"].is_text() && !document["isSaved"].is_true() &&
         std::filesystem::equivalent(document["openedFrom"].as_text(), library_path, missing);
}

Json document_of_library(const Json::Array& documents, const std::string& library_path) {
  Json latest;
  for (const Json& document : documents)
    if (is_copy_of(document, library_path) && !document["fileIsNewer"].is_true()) latest = document;
  return latest;
}

std::vector<Json> documents_named_after(const Json::Array& documents, std::string_view file_name) {
  std::vector<Json> named;
  std::ranges::copy_if(documents, std::back_inserter(named),
                       [&](const Json& document) { return is_named_after(document, file_name); });
  return named;
}
