#include "designs/sheet_document.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/base/zip.h"
#include "lbr/error.h"

using namespace lbr;

namespace designs {

namespace {

/// Some forty times the largest that was seen; a small archive can unpack to any size.
constexpr std::size_t kLargestSchematic = 50'000'000;

/// With or without the library's address.
std::string library_key(std::string_view library, std::string_view name) { return fill("{}\n{}", {library, name}); }
std::string library_key(std::string_view library, std::string_view urn, std::string_view name) {
  return fill("{}\n{}\n{}", {library, urn, name});
}

std::string only_schematic(const std::string& path, const ZipArchive& archive) {
  std::vector<std::string> names = archive.names();
  std::erase_if(names, [](const std::string& name) { return !name.ends_with(".sch"); });
  if (names.size() != 1)
    throw LbrError::refused(fill("{} holds {} schematic files, expected one", {path, std::to_string(names.size())}));
  return names.front();
}

ZipArchive open_archive(const std::string& path, std::string_view bytes) {
  try {
    return ZipArchive(bytes);
  } catch (const ZipError& error) {
    throw LbrError::refused(fill("{} is a zip but not a readable Fusion container: {}", {path, error.what()}));
  }
}

}  // namespace

std::string sheet_document_text(const std::string& path, std::string bytes) {
  if (!ZipArchive::looks_like_one(bytes)) {
    if (!is_utf8(bytes)) throw LbrError::refused(path + " is not an EAGLE XML schematic");
    return bytes;
  }
  const ZipArchive archive = open_archive(path, bytes);
  const std::string name = only_schematic(path, archive);
  try {
    std::string text = archive.read(name, kLargestSchematic);
    if (is_utf8(text)) return text;
  } catch (const ZipError& error) {
    throw LbrError::refused(error.what());
  }
  throw LbrError::refused("stream did not contain valid UTF-8");
}

std::string pin_key(std::string_view gate, std::string_view pin) { return fill("{}\n{}", {gate, pin}); }

PinPadMap sheet_device_connects(const LbrElement* device) {
  PinPadMap pads;
  if (!device) return pads;
  for (const LbrElement* connect : lbr_find_all_deep(*device, "connect")) {
    const auto text = [&](std::string_view key) { return lbr_attr_text(connect->attributes, key); };
    std::vector<std::string>& list = pads[pin_key(text("gate"), text("pin"))];
    std::ranges::move(split_words(text("pad")), std::back_inserter(list));
  }
  return pads;
}

const LbrElement* sheet_find_device(const LbrElement& deviceset, std::string_view name) {
  for (const LbrElement* device : lbr_find_all_deep(deviceset, "device"))
    if (lbr_name(*device) == name) return device;
  return nullptr;
}

SheetLibraryIndex::SheetLibraryIndex(const LbrElement& schematic) {
  for (const LbrElement* library : lbr_find_all_deep(schematic, "library")) {
    add(symbols_, *library, "symbol");
    add(devicesets_, *library, "deviceset");
  }
}

void SheetLibraryIndex::add(Table& table, const LbrElement& library, std::string_view tag) {
  const std::string& urn = lbr_attr_text(library.attributes, "urn");
  for (const LbrElement* element : lbr_find_all_deep(library, tag)) {
    table[library_key(lbr_name(library), lbr_name(*element))] = element;
    table[library_key(lbr_name(library), urn, lbr_name(*element))] = element;
  }
}

const LbrElement* SheetLibraryIndex::find(const Table& table, const LbrElement& part, std::string_view name) {
  const std::string& library = lbr_attr_text(part.attributes, "library");
  const std::string& urn = lbr_attr_text(part.attributes, "library_urn");
  for (const std::string& key : {library_key(library, urn, name), library_key(library, name)})
    if (const auto found = table.find(key); found != table.end()) return found->second;
  return nullptr;
}

const LbrElement* SheetLibraryIndex::deviceset(const LbrElement& part) const {
  return find(devicesets_, part, lbr_attr_text(part.attributes, "deviceset"));
}

const LbrElement* SheetLibraryIndex::symbol(const LbrElement& part, std::string_view name) const {
  return find(symbols_, part, name);
}

}  // namespace designs
