// The service that turns a board's STEP model into an optimised GLB. A conversion is a
// job there; nothing of it is kept here.
#pragma once

#include <optional>
#include <string>

#include "bridge/exports/glb/glb_sources.h"
#include "core/base/json.h"
#include "core/context.h"

struct GlbOptions {
  std::string pin;       // the pin size for a board that doesn't tell it
  std::string compress;  // empty: as the service likes
};

struct SubmittedJob {
  std::string id;  // empty when there is no job
  std::string error;
  std::optional<std::string> hint;
};

struct PolledJob {
  std::string status = "processing";
  Json stats = Json::object();  // the service's last answer about the job
  Json error;                   // null unless the job, its download or the writing failed
  std::string status_problem;   // why the last question got no answer
  bool is_written = false;
  std::size_t glb_bytes = 0;
  Json copies;      // `keptCopies`: of what somebody had changed in earlier files
  Json side_files;  // {"footprintPath", "symbolPath", "webGlbPath"}, null for each that the job hasn't got
};

class GlbService {
 public:
  explicit GlbService(HandlerContext& context) : context_(context), address_(context.addresses().step2glb) {}

  SubmittedJob submit(const GlbPath& glb, const GlbSources& sources, const GlbOptions& options) const;
  /// Asks at least once, and until the job has ended or the time is up. What a finished job made goes to `glb`.
  PolledJob poll(const std::string& job_id, const std::optional<GlbPath>& glb, double wait_seconds) const;

  /// {"statusUrl", "resultUrl"}
  Json links(const std::string& job_id) const;

 private:
  std::string job_url(const std::string& job_id) const;

  void download(const std::string& url, const std::optional<GlbPath>& glb, PolledJob& job) const;
  void fetch_side_files(const std::string& url, const GlbPath& glb, PolledJob& job) const;

  HandlerContext& context_;
  const std::string address_;  // empty when none is set
};
