/*
 * Works out which pairs of device and rating a request means, puts the component on a footprint
 * and writes the request's parameters. lbr_create_component joins the footprint first, so that the
 * new device is among the candidates; then products_meant picks the pairs and refuses an order
 * number that several could take, and give_params writes. lbr_set_footprint_params goes the same
 * way without the join. The work is done in place on the library's tree. Product points into that
 * tree, so a device must not be erased while products of it are in use.
 */
#include "lbr/component_builder.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>

#include "core/base/choice.h"
#include "core/base/ignored_arguments.h"
#include "core/base/order_rules.h"
#include "core/base/text.h"
#include "core/base/value_words.h"
#include "lbr/connects_builder.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"
#include "lbr/pin_pads.h"
#include "lbr/product.h"

namespace lbr {

namespace {

// Both forms end as a list of name and value. Names are put in upper case, since the code below
// compares them with "VALUE" and "COMMENT"; values keep their case. "mpn = LM358DR; foo" gives MPN
// with LM358DR, and foo is reported as ignored.
LbrParameters read_params(const LbrComponentRequest& request) {
  LbrParameters read;
  if (!request.params.is_null() && !request.params.is_text() && !request.params.is_object())
    ignore_argument("params", request.params);
  for (const std::string& piece : split(request.params.as_text(), ";")) {
    // Cut at the first equals sign, so a value may hold more of them: "NOTE=a=b" gives NOTE the
    // value "a=b".
    const std::size_t equals = piece.find('=');
    if (equals == std::string::npos) {
      // A blank piece, such as the one after a closing semicolon, is passed over without a report.
      if (!trim(piece).empty()) ignore_argument("params", piece);
      continue;
    }
    const std::string_view text = piece;
    read.emplace_back(upper(trim(text.substr(0, equals))), trim(text.substr(equals + 1)));
  }
  for (const auto& [key, value] : request.params.members())
    read.emplace_back(upper(key), value.is_text() ? value.as_text() : json_text(value));
  if (request.comment) read.emplace_back("COMMENT", *request.comment);
  return read;
}

/// The first child with that tag, appended when it is missing.
LbrElement& child_elem(LbrElement& parent, std::string_view tag) {
  // The children are a list, so appending one leaves references to its siblings valid. Callers
  // hold several at once.
  LbrElement* child = lbr_find_child(parent.children, tag);
  return child ? *child : parent.children.emplace_back(lbr_element_new(tag));
}

LbrElement& first_component(LbrElement& library) {
  if (LbrElement* first = lbr_find_child(lbr_container_elem(library, "devicesets").children, "deviceset"))
    return *first;
  throw LbrError::refused("the library has no symbols");
}

/// A device in one of its ratings.
struct Product {
  // Stays valid when the device is moved within its list, as lbr_device_for_package does, but not
  // when it is erased.
  LbrElement* device;
  // The name of one of the device's technologies, which may be empty.
  std::string rating;

  const std::string& footprint() const { return lbr_attr_text(device->attributes, "package"); }
  std::string name(const LbrElement& component) const {
    return lbr_product_name(lbr_name(component), lbr_name(*device), rating);
  }
  /// All that people call it, in one text.
  std::string names(const LbrElement& component) const {
    // give_params hands this text to lbr_numbers_lost, together with what the product has and what
    // it is given.
    const std::string& whole = lbr_name(component);
    return join({whole, name(component), lbr_product_name(whole, "", rating), lbr_name(*device), footprint()}, " ");
  }
};

// A device with two ratings gives two products with the same pointer, one right after the other;
// lbr_device_on relies on that. The component can't be const, since a missing "devices" element is
// added here.
std::vector<Product> products_of(LbrElement& component) {
  std::vector<Product> products;
  for (LbrElement& device : lbr_children(child_elem(component, "devices"), "device"))
    for (const std::string& rating : lbr_ratings(component, device)) products.push_back({&device, rating});
  return products;
}

// The rating must be one that lbr_ratings gives for this device, because the technology found by
// it is used without a check. The parameters are collected into a value, so later changes to the
// tree don't show in it.
Json params_of(const LbrElement& component, const Product& product) {
  Json params = Json::array();
  const LbrElement technologies = lbr_technologies(component, *product.device);
  lbr_collect_params(*lbr_find_named(technologies.children, "technology", product.rating), params);
  return params;
}

/// Those on the footprint, all without one, and of these those that `device` fits best.
std::vector<Product> named_products(LbrElement& component, std::string_view footprint,
                                    const std::optional<std::string>& device) {
  std::vector<Product> found = products_of(component);
  if (!footprint.empty())
    std::erase_if(found, [&](const Product& each) { return !ascii_iequals(each.footprint(), footprint); });
  // With nothing on the footprint the answer is empty, even if a device was named. This lets
  // lbr_device_on answer null for a component that isn't there yet, where the search below would
  // refuse the name.
  if (!device || found.empty()) return found;
  const auto naming = [&](const Product& each) { return lbr_naming(*device, component, *each.device, each.rating); };
  // LbrNaming is ordered from worst to best fit. The best one found sets the bar, and what ties
  // with it stays, so several products may be left for check_single to refuse.
  const LbrNaming best = naming(*std::ranges::max_element(found, {}, naming));
  if (best == LbrNaming::none) {
    // Lists the products that passed the footprint filter, so that the caller sees names that
    // would work there.
    std::vector<std::string> known;
    for (const Product& each : found) known.push_back(each.name(component));
    throw LbrError::refused(
        fill("{} has no device '{}'{}{} ({})",
             {lbr_name(component), *device, footprint.empty() ? "" : " on ", footprint, join(known, ", ")}));
  }
  std::erase_if(found, [&](const Product& each) { return naming(each) != best; });
  return found;
}

/// Refuses several products where the caller means one: Ambiguous lists them.
void check_single(const LbrElement& component, std::string_view asked, const std::vector<Product>& products) {
  // Called for its exception; the product that it picks isn't used.
  the_one(
      "device", asked, products,
      [&](const Product& each) {
        return Json::object({{"device", each.name(component)},
                             {"footprint", each.footprint()},
                             {"params", params_of(component, each)}});
      },
      "Each is a product of its own. fusion_set_params {symbolName, footprint, device} changes the one that device "
      "names.");
}

// A missing parameter and an empty one both give "", so lacked_by may fill either. The first entry
// of that name counts.
std::string value_of(const Json& params, std::string_view name) {
  for (const Json& each : params.items())
    if (each["name"] == Json(name)) return each["value"].as_text();
  return {};
}

// A number that give_params has emptied no longer counts, so such a product can take a VALUE or a
// maker again.
bool is_ordered(const Json& params) {
  return std::ranges::any_of(params.items(), [](const Json& each) {
    return lbr_is_order_number(each["name"].as_text()) && !trim(each["value"].as_text()).empty();
  });
}

/// What a number is ordered with: nobody sells LM358P as MCP6002, nor as one of Microchip's. Some libraries have the
/// value as COMMENT.
bool goes_with_number(const std::string& name, const std::string& text) {
  // A COMMENT that is mere text may go to products with an order number; one that is a quantity is
  // treated as a VALUE.
  return name == "VALUE" || names_manufacturer(name) || (name == "COMMENT" && lbr_is_quantity(text));
}

/// Whether the devices' names tell the value's volts, watts and so on apart: 3.3V is for one of XC6206-1.8V and
/// XC6206-3.3V.
bool names_differ_in(std::string_view value, const std::vector<Product>& products) {
  // What stays of a device's limits is what contradicts the value. For 3.3V, a device limited to
  // 1.8V keeps {1.8V} and one limited to 3.3V keeps nothing: two different sets, so the names tell
  // them apart. If both were limited to 1.8V, there would be one set and the answer would be
  // false.
  const std::vector<ValueWord> given = value_words(value);
  std::set<std::set<ValueWord>> others;
  for (const Product& product : products) {
    std::set<ValueWord> limits = lbr_limits(*product.device);
    std::erase_if(limits, [&](const ValueWord& limit) {
      // Drops a limit of a kind that the value doesn't mention, and one that the value meets.
      return std::ranges::count(given, limit.rating, &ValueWord::rating) == 0 || std::ranges::count(given, limit) > 0;
    });
    others.insert(std::move(limits));
  }
  return others.size() > 1;
}

/// Those that are for one product alone: order numbers, and VALUE where it or a rating tells the products apart, as
/// 3.3V and 5V do. What all have already is for all.
LbrParameters of_one_product(LbrElement& component, const LbrParameters& params) {
  // Works on the products as they are now, so it has to run before parameters are written:
  // afterwards all_have could find the new values in place and leave them out.
  const std::vector<Product> products = products_of(component);
  std::string value;
  bool differ = false;
  for (const Product& product : products) {
    differ |= product.rating != products.front().rating;
    const std::string own = value_of(params_of(component, product), "VALUE");
    // A product without a VALUE says nothing about whether the others differ, so it is skipped and
    // the last one seen is kept for comparison.
    if (trim(own).empty()) continue;
    differ |= !value.empty() && says_new(own, value);
    // The next product is compared with this one, not with the first.
    value = own;
  }
  // The value must match exactly. Without this test, repeating a number that all products share
  // would be refused as ambiguous. It is true as well when there are no products, and nothing is
  // for one then.
  const auto all_have = [&](const auto& each) {
    return std::ranges::all_of(products, [&](const Product& product) {
      return value_of(params_of(component, product), each.first) == each.second;
    });
  };
  LbrParameters found;
  std::ranges::copy_if(params, std::back_inserter(found), [&](const auto& each) {
    // A shared VALUE is for one product as soon as ratings or present values differ, or when the
    // devices' names disagree about the new one.
    const bool tells_apart = each.first == "VALUE" && (differ || names_differ_in(each.second, products));
    return (lbr_is_order_number(each.first) || tells_apart) && !all_have(each);
  });
  return found;
}

/// The products that get the parameters: those that the caller names. Refused where several would get what is for one.
std::vector<Product> products_meant(LbrElement& component, const LbrParameters& params, const std::string& footprint,
                                    const std::optional<std::string>& device = {}) {
  LbrElements& devices = child_elem(component, "devices").children;
  // Without a device there would be no product to hold the parameters, so an unnamed one without a
  // footprint is added. This changes the tree even if the request is refused below.
  if (devices.empty()) devices.push_back(lbr_element_with_attrs("device", {{"name", ""}}));
  const std::vector<Product> meant = named_products(component, footprint, device);
  const LbrParameters for_one = of_one_product(component, params);
  // Nothing here is tied to one product, so several may be meant without being ambiguous.
  if (for_one.empty()) return meant;
  // Devices without a footprint don't make a number ambiguous, but they stay in `meant`. With one
  // bare device and one on SOIC-8, an MPN passes the check and both get it.
  std::vector<Product> to_buy = meant;
  std::erase_if(to_buy, [](const Product& each) { return each.footprint().empty(); });
  const std::string asked = footprint.empty() ? fill("{} of {}", {for_one.front().first, lbr_name(component)})
                                              : fill("{} on {}", {lbr_name(component), footprint});
  check_single(component, asked, to_buy);
  return meant;
}

// Compares name and value together: VALUE 10k isn't held by a list with VALUE 22k.
bool holds(const LbrParameters& params, const LbrParameters::value_type& one) {
  return std::ranges::find(params, one) != params.end();
}

/// Those of the parameters that a product takes although another one is meant: only what it lacks, since it may have a
/// maker and a value of its own, and neither where it is ordered by a number, which may be another's.
LbrParameters lacked_by(const Json& has, LbrParameters params) {
  // Say a product has MPN LM358DR and no VALUE. Of VALUE 10k and TOLERANCE 1% it takes the
  // tolerance, but not the value, since it is ordered by a number. With the MPN empty it would
  // take both.
  std::erase_if(params, [&](const auto& each) {
    return !value_of(has, each.first).empty() || (goes_with_number(each.first, each.second) && is_ordered(has));
  });
  return params;
}

/// Gives the parameters to the products `meant`, and to the others what isn't for one product only. Answers the order
/// numbers that were emptied, since they would still buy another product.
Json give_params(LbrElement& library, LbrElement& component, const LbrParameters& params,
                 const std::vector<Product>& meant) {
  const LbrParameters for_one = of_one_product(component, params);
  LbrParameters for_all = params;
  std::erase_if(for_all, [&](const auto& each) { return holds(for_one, each); });
  // Everything is worked out here before the first write. Devices and the component hold inherited
  // values, so writing for one product could change what params_of reads for the next.
  std::vector<std::pair<Product, LbrParameters>> due;
  Json dropped = Json::object({});
  for (const Product& product : products_of(component)) {
    // `meant` comes from an earlier call of products_of, so products are matched by device and
    // rating.
    const bool is_meant = std::ranges::any_of(
        meant, [&](const Product& each) { return each.device == product.device && each.rating == product.rating; });
    const Json has = params_of(component, product);
    // A product that is meant has its values replaced; another one has gaps filled at most.
    LbrParameters given = is_meant ? params : lacked_by(has, for_all);
    for (const auto& [name, number] : lbr_numbers_lost(has, given, product.names(component)).members()) {
      // The number is reported and also added with an empty value, so the writes below blank it in
      // this product. It then takes part in all_take like any other parameter.
      lbr_tell_dropped(dropped, name, number);
      given.emplace_back(name, "");
    }
    due.emplace_back(product, std::move(given));
  }
  // True if the whole list of products is due to get this name with this same value.
  const auto all_take = [&](const auto& parameter) {
    return std::ranges::all_of(due, [&](const auto& each) { return holds(each.second, parameter); });
  };
  // Where products will differ in a parameter, one inherited value can't serve them. Its
  // inheritance has to end before the loop below sets them one by one.
  for (const auto& [product, given] : due)
    for (const auto& parameter : given)
      if (!all_take(parameter)) lbr_end_inheritance(library, component, parameter.first);
  for (const auto& [product, given] : due) {
    lbr_set_parameters_of(library, *product.device, product.rating, given);
    // What the products agree on may also replace the value that the device or the component
    // passes down, so that the inherited one doesn't go on saying something else.
    LbrParameters taken_by_all = given;
    std::erase_if(taken_by_all, [&](const auto& parameter) { return !all_take(parameter); });
    lbr_replace_inherited(*product.device, taken_by_all);
    lbr_replace_inherited(component, taken_by_all);
  }
  return dropped;
}

/// A component may well have variants that are meant to have no footprint.
bool waits_for_footprint(const LbrElement& device) {
  // lbr_add_first_device leaves this attribute on a device whose pads are still to come, which
  // sets it apart from a bare variant. The search goes deep because attributes may lie below the
  // device's technologies.
  return std::ranges::any_of(lbr_find_all_deep(device, "attribute"),
                             [](const LbrElement* attribute) { return lbr_name(*attribute) == kPinmapAttribute; });
}

/// The VALUE of the component's products with that rating, as the one has it that says least; "" where they differ.
std::string common_value(LbrElement& component, const std::string& rating) {
  std::vector<std::string> values;
  for (const Product& product : products_of(component)) {
    const std::string value = value_of(params_of(component, product), "VALUE");
    if (product.rating == rating && !trim(value).empty()) values.push_back(value);
  }
  // A value qualifies if it says nothing new compared with any of the others. Where two contradict
  // each other, as 3.3V and 5V do, neither qualifies, and the answer is empty, as it is when no
  // product has a VALUE.
  const auto is_common = [&](const std::string& value) {
    return std::ranges::all_of(values, [&](const std::string& each) { return !says_new(value, each); });
  };
  const auto found = std::ranges::find_if(values, is_common);
  return found == values.end() ? "" : *found;
}

/// Gives the component a device on the footprint, with the ratings of its first one and their VALUE, or joins the one
/// that it has there anew. Answers `joined`.
Json put_on_footprint(LbrElement& library, LbrElement& component, const LbrElement& package,
                      const LbrComponentRequest& request, bool is_attached) {
  // Null means that a device is still to be made or taken over. If several devices are on the
  // footprint, request.device has to settle which, or lbr_device_on throws.
  LbrElement* device = is_attached ? lbr_device_on(component, lbr_name(package), request.device) : nullptr;
  if (lbr_pad_names(package).empty())
    throw LbrError::refused(
        fill("footprint {} has no pads to join {}'s pins to", {lbr_name(package), lbr_name(component)}));
  // Comes before a device is added, so a refused join doesn't leave one behind without
  // connections.
  LbrJoining joining = lbr_join_footprint(library, component, package, request.pinmap, device);
  if (!device) {
    LbrElement& devices = child_elem(component, "devices");
    const LbrElement* first = lbr_find_child(devices.children, "device");
    // Read before lbr_device_for_package, which may append to the list or move this very device to
    // its end.
    const std::vector<std::string> ratings = first ? lbr_ratings(component, *first) : std::vector<std::string>();
    device = &lbr_device_for_package(devices, lbr_name(package));
    // A device that was waiting with technologies of its own keeps them, and a lone unnamed rating
    // needs none added.
    if (device->children.empty() && ratings != std::vector<std::string>{""})
      lbr_add_technologies(library, *device, ratings);
    // Goes through the device's ratings, so the technologies must be there by now.
    lbr_take_common_value(library, component, *device);
  }
  return lbr_put_on_footprint(*device, package, std::move(joining));
}

}  // namespace

LbrElement& lbr_device_for_package(LbrElement& devices, const std::string& package) {
  LbrElements& all = devices.children;
  // A device without a footprint is free if it is the sole child, or if it holds a pinmap that
  // waits for one. Any other bare device is left alone and a new one is made.
  const auto free = std::ranges::find_if(all, [&](const LbrElement& device) {
    return device.tag == "device" && lbr_attr_text(device.attributes, "package").empty() &&
           (all.size() == 1 || waits_for_footprint(device));
  });
  if (free != all.end()) {
    // Moves the node itself, so pointers to the device stay good.
    all.splice(all.end(), all, free);
    return all.back();
  }
  // Two devices of one name would spoil the library.
  const std::string name = all.empty() ? "" : lbr_free_name(all, "device", "-" + package);
  // The first device gets an empty name. A later one on SOIC-8 is called "-SOIC-8" if that is
  // free; inherit_attributes in lbr/component_footprints.cpp knows added devices by this form.
  return all.emplace_back(lbr_element_with_attrs("device", {{"name", name}}));
}

LbrElement& lbr_add_first_device(LbrElement& library, LbrElement& component,
                                 const std::vector<LbrPinmapEntry>& pinmap) {
  LbrElement& device =
      child_elem(component, "devices").children.emplace_back(lbr_element_with_attrs("device", {{"name", ""}}));
  LbrParameters parameters;
  // waits_for_footprint looks for this attribute, so lbr_device_for_package can find the device
  // again among others.
  if (!pinmap.empty()) parameters.emplace_back(kPinmapAttribute, lbr_pinmap_text(pinmap));
  lbr_set_parameters(library, device, parameters);
  return device;
}

void lbr_take_common_value(LbrElement& library, LbrElement& component, LbrElement& device) {
  for (const std::string& rating : lbr_ratings(component, device)) {
    const std::string value = common_value(component, rating);
    // Empty if the product has a VALUE already or is ordered by a number, so neither case is
    // overwritten.
    const LbrParameters lacked = lacked_by(params_of(component, {&device, rating}), {{"VALUE", value}});
    if (!value.empty() && !lacked.empty()) lbr_set_parameters_of(library, device, rating, lacked);
  }
}

LbrElement* lbr_device_on(LbrElement& component, std::string_view footprint, const std::optional<std::string>& name) {
  // Unique compares neighbours alone, which is enough because products_of lists a device's ratings
  // together. A device with ratings A and B is thus one candidate, not two.
  std::vector<Product> found = named_products(component, footprint, name);
  // The ratings of a device share its pads.
  const auto others = std::ranges::unique(found, {}, &Product::device);
  found.erase(others.begin(), others.end());
  check_single(component, fill("{} on {}", {lbr_name(component), footprint}), found);
  return found.empty() ? nullptr : found.front().device;
}

Json lbr_set_footprint_params(LbrElement& library, LbrElement& component, const LbrComponentRequest& request,
                              const std::vector<std::string>& footprints) {
  const LbrParameters params = read_params(request);
  Json set = Json::object({{"params", params.size()}});
  // Leaves before products_meant, which could add a device for nothing.
  if (params.empty()) return set;
  std::vector<Product> meant;
  if (footprints.empty()) meant = products_meant(component, params, "");
  // The check for a single product is made per footprint, so one number may go to a product on
  // each of two footprints.
  for (const std::string& footprint : footprints)
    std::ranges::copy(products_meant(component, params, footprint), std::back_inserter(meant));
  // One call for all footprints: in a call of its own, each footprint would treat the products of
  // the others as not meant. A product that is listed twice does no harm, since give_params just
  // asks whether it is there.
  const Json dropped = give_params(library, component, params, meant);
  if (!dropped.empty()) set.set("numbersDropped", dropped);
  return set;
}

Json lbr_create_component(LbrElement& root, const LbrComponentRequest& request) {
  LbrElement& library = lbr_library_elem(root);
  const LbrElements& packages = lbr_container_elem(library, "packages").children;
  // Found in any letter case; from here on the name as stored is used, which the exact comparison
  // with the known footprints needs.
  const LbrElement* package = request.footprint ? lbr_find_named_ci(packages, "package", *request.footprint) : nullptr;
  if (request.footprint && !package)
    throw LbrError::refused(fill("no footprint {} in this library", {*request.footprint}));
  if (!package && request.pinmap) throw LbrError::refused("pinmap needs the footprint that it is for");

  LbrElement& component = request.symbol ? lbr_find_component(root, *request.symbol) : first_component(library);
  const LbrParameters params = read_params(request);
  Json made = Json::object({{"component", lbr_name(component)}, {"paramsSet", params.size()}, {"footprint", nullptr}});
  if (package) {
    made.set("footprint", lbr_name(*package));
    const std::vector<std::string> known = lbr_footprints_of(component);
    const bool is_attached = std::ranges::find(known, lbr_name(*package)) != known.end();
    // A footprint that is attached already keeps its connections unless a pinmap asks for new
    // ones.
    if (!is_attached || request.pinmap)
      made.set("joined", put_on_footprint(library, component, *package, request, is_attached));
  } else if (!lbr_find_child(component.children, "devices")) {
    // With neither a footprint nor a "devices" element nothing is written, and the count in the
    // answer is set back to 0.
    made.set("paramsSet", 0);
    return made;
  }
  const std::vector<Product> meant =
      products_meant(component, params, package ? lbr_name(*package) : "", request.device);
  const Json dropped = give_params(library, component, params, meant);
  if (!dropped.empty()) made.set("numbersDropped", dropped);
  return made;
}

}  // namespace lbr
