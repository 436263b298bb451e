#include "bridge/chains/bundle_pairing.h"

#include <gtest/gtest.h>

#include "core/base/text.h"

namespace {

/// "LM358 D:SO8 N:DIL8" is a component with two devices and their footprints.
lbr::LbrPartsDeviceset component(const std::string& text) {
  const std::vector<std::string> words = split_words(text);
  lbr::LbrPartsDeviceset deviceset{words[0], "", {}};
  for (std::size_t i = 1; i < words.size(); ++i) {
    lbr::LbrVariant& variant = deviceset.variants.emplace_back();
    variant.device = split(words[i], ":")[0];
    variant.package = split(words[i], ":")[1];
  }
  return deviceset;
}

std::string outcome(const ModelPairing& pairing) {
  std::vector<std::string> words;
  for (const PartPairing& part : pairing.paired)
    words.push_back((part.is_own ? part.deviceset + "@" : "") + part.package + "=" + part.model_path);
  for (const SharedPackage& part : pairing.shared) words.push_back(part.deviceset + ">" + part.via);
  for (const UnboundPart& part : pairing.unbound) words.push_back(part.deviceset + "?" + part.package);
  for (const std::string& model : pairing.models_left) words.push_back("left:" + model);
  return join(words, " ");
}

struct PairingCase {
  const char* name;
  std::vector<std::string> components, models;
  const char* outcome;
};

const PairingCase kCases[] = {
    {"each footprint", {"LM358 D:SO8 N:DIL8 DR:SO8"}, {"DIL8.step", "SO8.step"}, "SO8=SO8.step DIL8=DIL8.step"},
    {"the same letters", {"TPS :SOT-23-6"}, {"sot23_6.stp", "x.step"}, "SOT-23-6=sot23_6.stp left:x.step"},
    {"the same beginning", {"TPS5632 :SOT"}, {"TPS5632DDCR.step", "x.step"}, "SOT=TPS5632DDCR.step left:x.step"},
    {"exact before close", {"LM358 D:SO8"}, {"LM358D.step", "so-8.step"}, "SO8=LM358D.step left:so-8.step"},
    {"too short a beginning", {"R_1 :P"}, {"R10.step", "x.step"}, "R_1?P left:R10.step left:x.step"},
    {"a name without letters", {"LM358 :SOIC"}, {"模型.step", "x.step"}, "LM358?SOIC left:模型.step left:x.step"},
    {"a shared footprint", {"A :SOT-23", "B :SOT-23"}, {"SOT-23.step"}, "SOT-23=SOT-23.step B>A"},
    {"a model of one of two on a footprint", {"A :SOT", "B :SOT"}, {"B.step"}, "SOT=B.step A?SOT"},
    {"each its own on one footprint", {"A :SOT", "B :SOT"}, {"B.step", "A.step"}, "SOT=A.step B@SOT=B.step"},
    {"its own, and the footprint's for others",
     {"A :SOT", "B :SOT", "C :SOT"},
     {"SOT.step", "B.step"},
     "SOT=SOT.step B@SOT=B.step C>A"},
    {"its own by the component's name, whose variant has another",
     {"A D:SOT", "B D:SOT"},
     {"SOT.step", "B.step"},
     "SOT=SOT.step B@SOT=B.step"},
    {"a model is used once", {"AAAA1 :P", "AAAA2 :Q"}, {"AAAA.step"}, "P=AAAA.step AAAA2?Q"},
    {"a later part's own", {"A :SOT-23", "B :SOT-23-5"}, {"sot23_5.step"}, "SOT-23-5=sot23_5.step A?SOT-23"},
    {"a later part's exact name", {"A :P1.0", "B :P10"}, {"P10.step"}, "P10=P10.step A?P1.0"},
    {"a later part on the same footprint", {"AAAA :P", "AAAA1 :P"}, {"AAAA1.step"}, "P=AAAA1.step AAAA?P"},
    {"the only one", {"A :P"}, {"whatever.step"}, "P=whatever.step"},
    {"not the only one", {"A 1:P 2:Q"}, {"whatever.step"}, "A?P A?Q left:whatever.step"},
    {"the footprint's before its own", {"A :SOT"}, {"A.step", "SOT.step"}, "SOT=SOT.step left:A.step"},
    {"two of one name", {"A :X", "B :X"}, {"a/X.step", "b/X.step"}, "X=b/X.step B>A left:a/X.step"},
    {"two of one beginning", {"TPS5632 :Q"}, {"TPS5632A.step", "TPS5632B.step"}, "Q=TPS5632A.step left:TPS5632B.step"},
    {"one of them taken",
     {"TPS5632B :P", "TPS5632 :Q"},
     {"TPS5632A.step", "TPS5632B.step"},
     "P=TPS5632B.step Q=TPS5632A.step"},
    {"no footprint", {"GND"}, {}, "GND?GND"},
};

TEST(pair_devicesets_with_steps, FindsEachPartsModelByItsName) {
  for (const PairingCase& c : kCases) {
    SCOPED_TRACE(c.name);
    std::vector<lbr::LbrPartsDeviceset> devicesets;
    for (const std::string& text : c.components) devicesets.push_back(component(text));
    EXPECT_EQ(outcome(pair_devicesets_with_steps(devicesets, c.models)), c.outcome);
  }
  const ModelPairing several =
      pair_devicesets_with_steps({component("A :X")}, {"/tmp/zip/a/X.step", "/tmp/zip/b/X.stp"});
  EXPECT_EQ(several.paired[0].doubt,
            "its model is b/X.stp, and the bundle has others that are named like it: a/X.step");
  const ModelPairing short_name = pair_devicesets_with_steps({component("A :RES0603")}, {"/tmp/zip/R.step", "x.step"});
  EXPECT_EQ(short_name.paired[0].doubt, "its model is R.step, a name with which many others begin");
}

}  // namespace
