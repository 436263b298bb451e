// Verbs that make 3D packages, bind them into libraries and show them.

#include "bridge/common/view_manners.h"
#include "bridge/packages3d/attach_package.h"
#include "bridge/packages3d/bind_library.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/packages3d/make_package.h"
#include "bridge/packages3d/show_package.h"
#include "bridge/verbs.h"

namespace {

Verb long_work_in_fusion(std::string_view name, VerbHandler handler) {
  return {
      .name = name, .handler = handler, .owner = "addinOwner", .long_operation = true, .dialogs = DialogCheck::errors};
}

}  // namespace

VerbTable package_verbs() {
  return {
      long_work_in_fusion("add_body", handle_attach_3d_package),  // hints of the check engine call it so
      long_work_in_fusion("attach_3d_package", handle_attach_3d_package),
      long_work_in_fusion("bind_library_3d", handle_bind_library_3d),
      long_work_in_fusion("build_library_3d", handle_build_library_3d_start),
      long_work_in_fusion("make_3d_package", handle_make_3d_package),
      long_work_in_fusion("show_3d_package", as_a_view<handle_show_3d_package>),
  };
}
