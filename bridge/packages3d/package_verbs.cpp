// Verbs that make 3D packages, bind them into libraries and show them.

#include "bridge/packages3d/attach_package.h"
#include "bridge/packages3d/bind_library.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/packages3d/make_package.h"
#include "bridge/packages3d/show_package.h"
#include "bridge/verbs.h"
#include "core/lifecycle/etiquette.h"

namespace {

/// With the picture and the place in front that a caller may ask of every view.
Json show_3d_package(HandlerContext& context, const Json& args) {
  const auto show = [&] { return handle_show_3d_package(context, args); };
  const bool asks_for_more = args["capture"].is_true() || args.contains("foreground");
  return asks_for_more ? addin_call_etiquette(context, "show_3d_package", args, show) : show();
}

template <Json (*handle)(HandlerContext&, const Json&)>
Verb long_work_in_fusion(std::string_view name) {
  return {.name = name,
          .handler = [](const Json& args, HandlerContext& context) { return handle(context, args); },
          .owner = "addinOwner",
          .long_operation = true,
          .dialogs = DialogCheck::errors};
}

}  // namespace

VerbTable package_verbs() {
  return {
      long_work_in_fusion<handle_attach_3d_package>("attach_3d_package"),
      long_work_in_fusion<handle_bind_library_3d>("bind_library_3d"),
      long_work_in_fusion<handle_build_library_3d_start>("build_library_3d"),
      long_work_in_fusion<handle_make_3d_package>("make_3d_package"),
      long_work_in_fusion<show_3d_package>("show_3d_package"),
  };
}
