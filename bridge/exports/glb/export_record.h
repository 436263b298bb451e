// "export.json" beside an optimised GLB: who made the files, when and from what, and a
// digest of each, so that whoever publishes them can tell that they belong together.
#pragma once

#include <string>
#include <string_view>

#include "bridge/exports/glb/glb_sources.h"
#include "core/base/json.h"

/// Lists the zip at `path`, whose content is `bytes`. Throws ZipError when any of it is damaged.
FabZip read_fab_zip(const std::string& path, std::string_view bytes);

/// A file that can't be read is left out.
Json export_record(const GlbPath& glb, const GlbSources& sources);

/// {"exportRecordPath", "exportRecordNote"}: where it was written, or why it was not. With `keptCopies` when somebody
/// had changed an earlier one.
Json write_export_record(HandlerContext& context, const GlbPath& glb, const GlbSources& sources);
