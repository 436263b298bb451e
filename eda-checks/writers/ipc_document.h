// What the pieces of one IPC-2581 document share while it is written.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "eda-checks/base/check_input.h"
#include "eda-checks/writers/ipc_text.h"

namespace eda {

struct IpcCounts {
  std::int64_t layers = 0, packages = 0, components = 0, nets = 0, pads = 0, traces = 0, arcs = 0, vias = 0,
               pour_islands = 0, holes = 0;
};

/// A part that the document lists: one with a designator and at least one pad.
struct IpcPart {
  const Component* component;
  std::vector<const Pad*> pads;  // in board order
  std::string package;
  bool through = false;  // it has pins that go through the board
};

/// A hole's first and last copper layer. In order, the span through the whole board comes first.
struct IpcSpan {
  std::size_t first, last;

  bool operator==(const IpcSpan&) const = default;
  bool operator<(const IpcSpan& other) const { return first != other.first ? first < other.first : last > other.last; }
};

struct IpcDocument {
  const BoardModel& board;
  std::vector<std::string> layers;  // the board's copper layers, top first
  std::set<IpcSpan> spans;          // of the holes: each is drilled by itself
  std::vector<IpcPart> parts;       // in board order
  IpcNames refs, packages, part_names, nets, padstacks;
  IpcShapes shapes;
  IpcCounts counts;

  explicit IpcDocument(const CheckInput& input);

  std::string layer_name(std::size_t layer) const { return ipc_layer_name(layers.size(), layer); }
  std::string drill_name(IpcSpan span) const { return "DRILL_" + layer_name(span.first) + "_" + layer_name(span.last); }
  IpcSpan whole_board() const { return {0, layers.size() - 1}; }
  IpcSpan span(const Via& via) const;
  const std::string& part_name(const Component& component);
  const std::string& padstack(const Via& via);
  const std::string& shape(const Pad& pad) {
    if (pad.octagonal && !pad.round) return shapes.octagon(pad_corners(pad));
    return shapes.ref(pad.round, pad.size_x, pad.size_y, corner_radius(pad));
  }
  const std::string& shape(const Via& via) { return shapes.ref(true, via.size, via.size); }
};

/// What the `Step` holds before its layers: padstacks, the board's edge, packages, parts and nets.
XmlLines ipc_step_contents(IpcDocument& document);
/// The copper on each layer and the drills.
XmlLines ipc_layer_features(IpcDocument& document, const Json::Array& pours);

}  // namespace eda
