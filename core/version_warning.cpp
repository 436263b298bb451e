#include "core/version_warning.h"

namespace {

thread_local std::string heard;  // not in the header: MinGW's linker would find its initialisation in every file

}  // namespace

VersionWarning::VersionWarning() : outer_(take()) {}

VersionWarning::~VersionWarning() { heard = outer_; }

void VersionWarning::hear(const std::string& text) { heard += (heard.empty() ? "" : " ") + text; }

std::string VersionWarning::take() {
  const std::string text = heard;
  heard.clear();
  return text;
}
