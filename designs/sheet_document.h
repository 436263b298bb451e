// A schematic as it was saved, read without Fusion.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "lbr/element.h"

namespace designs {

/// The EAGLE XML in a schematic's file: an EAGLE schematic, or Fusion's own package around
/// one. The content decides, not the path, which only the errors name. Throws LbrError.
std::string sheet_document_text(const std::string& path, std::string bytes);

/// What a symbol's pin is wired to, for one device: "gate\npin" to the pads.
using PinPadMap = std::unordered_map<std::string, std::vector<std::string>>;
std::string pin_key(std::string_view gate, std::string_view pin);
/// Null has no pins.
PinPadMap sheet_device_connects(const lbr::LbrElement* device);
/// Null when the component has no device of exactly that name.
const lbr::LbrElement* sheet_find_device(const lbr::LbrElement& deviceset, std::string_view name);

/// The libraries that a schematic embeds, by name. Two may bear one name and differ in
/// their address in the cloud, which parts then tell too.
class SheetLibraryIndex {
 public:
  explicit SheetLibraryIndex(const lbr::LbrElement& schematic);

  /// Of a `<part>`. Null when its library lacks it.
  const lbr::LbrElement* deviceset(const lbr::LbrElement& part) const;
  const lbr::LbrElement* symbol(const lbr::LbrElement& part, std::string_view name) const;

 private:
  using Table = std::unordered_map<std::string, const lbr::LbrElement*>;
  static void add(Table& table, const lbr::LbrElement& library, std::string_view tag);
  static const lbr::LbrElement* find(const Table& table, const lbr::LbrElement& part, std::string_view name);

  Table symbols_;
  Table devicesets_;
};

}  // namespace designs
