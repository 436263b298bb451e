/*
 * Picks the documents that a tour may close, on two grounds: they count as opened here, or they
 * bear the name of a tour design and weren't in the list taken before the first beat. So
 * note_before and note_opened have to run before close.
 */
#include "bridge/tour/tour_documents.h"

#include <algorithm>

#include "bridge/common/document_names.h"
#include "bridge/packages3d/scratch_documents.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/opened_documents.h"
#include "core/desktop/own_documents.h"
#include "os-win/os_host.h"

std::size_t close_stale_tour_documents(HandlerContext& context) {
  return close_leftovers(context,
                         [](const Json& document) {
                           // A matching name isn't enough: the document must also be made by the
                           // bridge or marked asOpened, so other work under such a name stays.
                           const std::string& name = document["name"].as_text();
                           return (is_named_like_a_sample(name) || glob_match(name, "ads8588sipm_3d")) &&
                                  (is_bridge_made(document) || document["asOpened"].is_true());
                         })
      .size();
}

std::size_t TourDocuments::note_before(HandlerContext& context) {
  before_ = list_open_documents(context.addin_call());
  return before_ ? before_->size() : 0;
}

void TourDocuments::note_opened(const std::string& name) { opened_.push_back(document_name_key(name)); }

std::vector<std::string> TourDocuments::close(HandlerContext& context) const {
  // Asking a Fusion that the user has quit meanwhile would start it again.
  if (context.host().fusion_pids().empty()) return {};
  return close_leftovers(context, [&](const Json& document) {
    const auto bears = [&](const std::string& name) { return glob_match(document["name"].as_text(), name); };
    // Fusion makes the views of the tour's designs when they are shown.
    const bool is_of_design = before_ && !is_among(*before_, document) && std::ranges::any_of(opened_, bears);
    // Without the earlier list a name proves nothing, so only documents opened here are closed
    // then.
    return is_opened_here(document) || is_of_design;
  });
}
