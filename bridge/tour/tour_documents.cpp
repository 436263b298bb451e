#include "bridge/tour/tour_documents.h"

#include <algorithm>
#include <functional>

#include "bridge/common/document_names.h"
#include "bridge/packages3d/scratch_documents.h"
#include "bridge/views/library_in_front.h"
#include "core/context.h"
#include "core/desktop/own_documents.h"
#include "os-win/os_host.h"

namespace {

using Names = std::vector<std::string>;

bool is_of_a_sample(const std::string& name) {
  return is_named_like_a_sample(name) || glob_match(name, "ads8588sipm_3d");
}

/// Of the open documents only those that `may_go` are offered for closing, which spares changes of the user's too.
Names close_those(HandlerContext& context, const Names& open, const Names& before,
                  const std::function<bool(const std::string&)>& may_go) {
  Names keep = open;
  if (std::erase_if(keep, may_go) == 0) return {};
  return mint_close_scratch_docs(context, before, keep);
}

}  // namespace

std::size_t close_stale_tour_documents(HandlerContext& context) {
  const Names open = open_documents(context);
  return close_those(context, open, open, is_of_a_sample).size();
}

std::size_t TourDocuments::note_before(HandlerContext& context) {
  before_ = open_documents(context);
  return before_.size();
}

void TourDocuments::note_opened(const std::string& name) { opened_.push_back(document_name_key(name)); }

void TourDocuments::note_mint(const std::string& package) {
  note_opened(package);
  note_opened(package + "_3d");
}

Names TourDocuments::close(HandlerContext& context) const {
  // Asking a Fusion that the user has quit meanwhile would start it again.
  if (context.host().fusion_pids().empty()) return {};
  return close_those(context, open_documents(context), before_, [&](const std::string& name) {
    return is_of_a_sample(name) ||
           std::ranges::any_of(opened_, [&](const std::string& opened) { return glob_match(name, opened); });
  });
}
