// What the verbs share that work in Fusion's 3D package environment. It opens on the first
// footprint of the library in front, and on no other.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

class HandlerContext;

/// The answer of a verb whose stage failed: "open_lbr failed: " and that stage's error, with its code if it has one.
Json stage_failure(std::string_view stage, const Json& answer, std::string_view hint = {});

/// "R_4k7" of "C:/parts/R_4k7.step"; empty for a file without an extension.
std::string name_before_extension(std::string_view path);

/// The refusal of a library in which nothing could be bound: bodies take minutes, and stay in the user's hub.
std::optional<Json> write_protected(const std::string& library);

/// Null when the library has none.
const lbr::LbrElement* first_footprint(const lbr::LbrElement& root);
/// The one of exactly that name; null when the library hasn't got it.
const lbr::LbrElement* find_footprint(const lbr::LbrElement& root, std::string_view name);

/// The footprints that a caller's name stands for: the one of that name, or all that the component of that name has.
/// Empty for a name that the library doesn't know, which is only a label.
std::vector<std::string> footprints_meant(const std::string& library, const std::string& name);

/// A library on which the environment opens with that footprint: the given one, unless the footprint stands further
/// down in it; then a temporary copy that begins with it. Throws Refusal when that can't be written.
std::string library_beginning_with(HandlerContext& context, const std::string& path, const std::string& footprint);

/// What to tell of a model's `standing`, of the answer of package_environment.py: that it was left as it was drawn
/// because its pins didn't tell how it stands, or that this was guessed. Empty otherwise.
std::string standing_warning(const Json& standing);
/// Throws Refusal for a model that can't belong on the footprint.
void refuse_misfit(const Json& standing);

/// The names in args.layersOff, sorted and each once.
Json layers_off(const Json& args);

/// The generator's design as a value that `in_package_environment` takes: the one that the environment was entered
/// with. Null when it can't be told from others, and then no model may land anywhere.
inline const Json& generator_of(const Json& entered) { return entered["data"]["openedId"]; }
inline constexpr const char* kNoGenerator =
    "Create3DPackage failed: no new 3D package came up, or another design at the same time";

/// The add-in's answer to an action of fusion/packages3d/package_environment.py in that generator. The program's
/// `own_step` leaves scratch what it was.
Json in_package_environment(HandlerContext& context, const Json& generator, std::string_view action,
                            const Json& args = Json::object(), bool own_step = false);
