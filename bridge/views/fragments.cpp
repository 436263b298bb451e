/*
 * Opens a library for the editor, either an existing one or one generated around bare XML.
 * open_library_or_fragment is the way in: it refuses a path given together with a fragment, has a
 * fragment wrapped into a file, opens the resulting path, and remembers it only once that has
 * succeeded. The wrapping parses the fragments, fits their names together and turns the tree into
 * text. A fragment that can't be used throws LbrError on the way, which wrap_lbr_fragment turns
 * into the `problem` of its result.
 */
#include "bridge/views/fragments.h"

#include <cctype>

#include "bridge/opening/open_library.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/files.h"
#include "lbr/element.h"
#include "lbr/error.h"
#include "lbr/new_library.h"
#include "lbr/xml.h"
#include "os-win/os_host.h"

namespace {

constexpr std::size_t kLongestFileName = 60;
constexpr const char* kNoFragment =
    "{}Xml must be a bare <{} ...>...</{}> XML fragment (got something else). To open a whole library, pass "
    "libraryPath instead.";

/// The one element that the text consists of. Throws LbrError when it is anything else.
lbr::LbrElement read_fragment(const std::string& text, std::string_view tag) {
  // Made up front because a wrong beginning, a parse error and a wrong root all end in this one
  // message.
  const lbr::LbrError refusal = lbr::LbrError::refused(fill(kNoFragment, {tag, tag, tag}));
  // A quick test that refuses plain text, or XML that opens with a declaration, without parsing
  // it. "<symbols>" passes it when "symbol" is wanted, and is caught by comparing the parsed tag.
  if (!trim_start(text).starts_with("<" + std::string(tag))) throw refusal;
  try {
    lbr::LbrElement element = lbr::lbr_parse(text);
    if (element.tag == tag) return element;
  } catch (const lbr::LbrError&) {
  }
  throw refusal;
}

/// A component with one gate, so that Fusion's Library Manager lists the symbol.
lbr::LbrElement component(const std::string& name, const lbr::LbrElement* package) {
  using lbr::lbr_element_with_attrs;
  lbr::LbrElement description = lbr::lbr_element_new("description"), gates = lbr::lbr_element_new("gates"),
                  devices = lbr::lbr_element_new("devices");
  description.text = "Zurn wrapper";
  gates.children = {lbr_element_with_attrs("gate", {{"name", "G$1"}, {"symbol", name}, {"x", "0"}, {"y", "0"}})};
  lbr::LbrElement device = lbr_element_with_attrs("device", {{"name", ""}});
  // With a footprint the unnamed device refers to it by name and gets one unnamed technology.
  // Without one the device stays bare, and the component shows its symbol only.
  if (package) {
    lbr::lbr_element_set(device, "package", lbr::lbr_name(*package));
    lbr::LbrElement technologies = lbr::lbr_element_new("technologies");
    technologies.children = {lbr_element_with_attrs("technology", {{"name", ""}})};
    device.children = {technologies};
  }
  devices.children = {device};
  lbr::LbrElement made = lbr_element_with_attrs("deviceset", {{"name", name}, {"prefix", "U"}});
  made.children = {description, gates, devices};
  return made;
}

/// The symbol gets the name, a footprint only when it is alone or has none of its own.
std::string library_around(const std::string& name, const LibraryFragment& fragment) {
  lbr::LbrElement root = lbr::lbr_parse(lbr::lbr_new_library_xml("Zurn wrapper library: " + name));
  lbr::LbrElement& library = lbr::lbr_library_elem(root);
  const auto add = [&](std::string_view container, const lbr::LbrElement& element) {
    lbr::lbr_container_elem(library, container).children.push_back(element);
  };
  std::optional<lbr::LbrElement> symbol, package;
  if (fragment.symbol) symbol = read_fragment(*fragment.symbol, "symbol");
  if (fragment.package) package = read_fragment(*fragment.package, "package");
  // Has to be settled before component() copies the footprint's name into the device, or the two
  // would differ. With the name "U1", a symbol and a footprint "QFN56", symbol and deviceset
  // become U1 while the footprint and the device's reference stay QFN56.
  if (package && (!symbol || lbr::lbr_name(*package).empty())) lbr::lbr_element_set(*package, "name", name);
  if (symbol) {
    lbr::lbr_element_set(*symbol, "name", name);
    add("symbols", *symbol);
    add("devicesets", component(name, package ? &*package : nullptr));
  }
  if (package) add("packages", *package);
  std::string text = lbr::lbr_to_xml(root);
  // The document type goes after the first line of the XML. If there were no line break, npos + 1
  // would wrap to 0 and the text would go to the very start.
  const std::size_t second_line = text.find('\n') + 1;
  return text.insert(second_line, "<!DOCTYPE eagle SYSTEM \"eagle.dtd\">\n");
}

std::string file_name(const std::string& name) {
  std::string safe;
  for (const char32_t letter : code_points(name)) {
    // The range is tested first because isalnum is undefined for values beyond a byte. "R 10kΩ"
    // becomes "R_10k_", one underscore for each code point. The result is pure ASCII, so cutting
    // it at 60 can't split a letter.
    const bool is_plain = letter < 128 && (std::isalnum(static_cast<int>(letter)) || letter == '_' || letter == '-');
    safe += is_plain ? static_cast<char>(letter) : '_';
  }
  return safe.empty() ? "wrapped" : safe.substr(0, kLongestFileName);
}

}  // namespace

WrappedFragment wrap_lbr_fragment(HandlerContext& context, const std::string& name, const LibraryFragment& fragment) {
  const std::filesystem::path path = context.host().temp_dir() / "zurn-fusion-wrap" / (file_name(name) + ".lbr");
  try {
    // library_around runs before write_file is entered, so a bad fragment leaves an earlier file
    // of that name as it was.
    const std::string problem = write_file(path, library_around(name, fragment));
    if (!problem.empty()) return {.problem = "could not write wrapper library: " + problem};
  } catch (const lbr::LbrError& error) {
    return {.problem = error.what()};
  }
  return {.path = path_text(path)};
}

OpenedLibrary open_library_or_fragment(HandlerContext& context, const Json& args, const LibraryFragment& fragment,
                                       const std::string& name) {
  std::string path = replace_all(text_arg(args, "libraryPath"), "\\", "/");
  // Presence counts, not content: a fragment given as empty text is still a fragment, and is
  // refused when it is parsed.
  const bool is_wrapped = fragment.symbol || fragment.package;
  if (is_wrapped) {
    if (!path.empty())
      return {.refusal = plain_failure(
                  "Pass EITHER libraryPath OR a bare XML fragment, not both.",
                  {{"_hint", "libraryPath opens an existing library; a fragment gets wrapped in a generated one."}})};
    const WrappedFragment wrapped = wrap_lbr_fragment(context, name, fragment);
    if (!wrapped) return {.refusal = plain_failure(wrapped.problem)};
    path = wrapped.path;
  }
  // Neither a path nor a fragment is no error: the caller gets a result without a refusal and goes
  // on with whatever is open.
  if (path.empty()) return {};
  const Json opened = handle_open_lbr(Json::object({{"filePath", path}}), context);
  // When the command didn't run, the opener's own reply goes out unchanged. Other failures get a
  // new one that names the path and says whether it was generated.
  if (opened["commandRan"].is_false()) return {.refusal = opened};
  if (!opened["success"].is_true())
    return {.refusal = plain_failure("open_lbr failed: " + text_member(opened, "error", "None"),
                                     {{"data", Json::object({{"libraryPath", path}, {"wrapped", is_wrapped}})}})};
  remember_library(context, path);
  return {.wrapped = is_wrapped ? path : ""};
}
