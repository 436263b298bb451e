/*
 * Talks to the conversion service over HTTP: `submit` uploads the STEP file with board and
 * silkscreen images, `poll` asks for the job's status until it has ended or the time is up. For a
 * finished job `poll` goes on to `download`, which checks and writes the GLB and then fetches the
 * side files. Problems are told in the returned structs, so callers must look at `error` and
 * `status_problem`. With no address set, both answer with an error before any request is made.
 */
#include "bridge/exports/glb/glb_service.h"

#include <algorithm>

#include "bridge/common/design_files.h"
#include "bridge/exports/glb/silk_mask.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "core/system/process.h"
#include "version.h"

namespace {

// Timeouts of single requests. The time a caller is willing to wait for a job is the
// `wait_seconds` of `poll`, and one slow answer can exceed it.
constexpr double kSubmitSeconds = 90, kStatusSeconds = 20, kDownloadSeconds = 300;
constexpr double kPollSeconds = 6, kRetrySeconds = 4;
constexpr const char* kNoAddress = "no conversion service is set: ZURN_STEP2GLB_URL names it";

// `name` is the last part of the download address, `key` the field in the answer and `ending` what
// replaces ".glb" in the file's name.
struct SideFile {
  const char *name, *key, *ending;
};

constexpr SideFile kSideFiles[] = {{"footprint", "footprintPath", "_footprint.json"},
                                   {"symbol", "symbolPath", "_symbol.json"},
                                   {"weblod", "webGlbPath", ".web.glb"}};

/// A body of the type multipart/form-data.
class Form {
 public:
  void add(std::string_view name, const std::string& path, std::string_view type, std::string_view bytes) {
    std::string file = path.substr(path.rfind('/') + 1);
    // A quote would end the file name early and a line break would end the header line, so these
    // characters are percent-encoded: a quote becomes %22.
    for (const char* ends_the_name : {"\"", "\r", "\n"})
      file = replace_all(file, ends_the_name, url_component(ends_the_name));
    body_ += fill("--{}\r\nContent-Disposition: form-data; name=\"{}\"; filename=\"{}\"\r\nContent-Type: {}\r\n\r\n",
                  {boundary_, name, file, type});
    body_.append(bytes).append("\r\n");
  }

  // Call it once, after the last `add`: it writes the closing boundary and moves the body out of
  // the form.
  void move_into(HttpRequest& request) {
    request.headers.emplace_back("Content-Type", "multipart/form-data; boundary=" + boundary_);
    request.body = std::move(body_.append("--" + boundary_ + "--\r\n"));
  }

 private:
  // Made once per form, since the header and each part must carry the same boundary. Time and
  // process id make it unlikely to occur in the files.
  std::string boundary_ =
      "----ZurnBridgeGLB" + std::to_string(static_cast<std::int64_t>(now_secs() * 1000)) + std::to_string(process_id());
  std::string body_;
};

// Only the STEP file is required. A board or picture that is missing or can't be read is left out
// of the upload without an error.
Form upload_form(const GlbSources& sources, std::string_view step) {
  Form form;
  form.add("step", sources.step, "application/step", step);
  const auto read = [](const std::optional<std::string>& path) { return path ? read_file(*path) : FileText(); };
  if (const FileText board = read(sources.board))
    form.add("board", *sources.board, "application/octet-stream", board.text);
  for (const auto& [name, path] : {std::pair("silk_top", sources.silk_top), {"silk_bottom", sources.silk_bottom}})
    if (const FileText capture = read(path)) form.add(name, *path, "image/png", silk_mask(capture.text));
  return form;
}

HttpRequest request_to(std::string url, double timeout_seconds) {
  HttpRequest request;
  request.url = std::move(url);
  request.headers.emplace_back("User-Agent", fill("zurn-velquin/{}", {kVersion}));
  request.timeout_seconds = timeout_seconds;
  request.follow_redirects = true;
  return request;
}

/// What the service says is wrong, "" when it says nothing.
std::string reason_in(const std::string& body) {
  const Json answer = parse_json(body).value_or(Json());
  // The first of these keys that isn't null wins. An object or a list is passed on as JSON text,
  // so no detail is lost.
  for (const char* key : {"error", "detail", "message"})
    if (!answer[key].is_null()) return answer[key].is_text() ? answer[key].as_text() : json_text(answer[key]);
  return {};
}

std::string with_reason(std::string problem, const std::string& body) {
  const std::string reason = reason_in(body);
  return reason.empty() ? problem : problem + ": " + reason;
}

/// Empty for an answer that counts.
std::string problem_of(const HttpAnswer& answer) {
  // Status 0 means that no HTTP answer came, and then the client's own problem text counts.
  // Statuses below 400 pass here, so a redirect, which `submit` doesn't follow, shows up there as
  // a missing job_id.
  if (answer.status == 0) return answer.problem;
  return answer.status >= 400 ? with_reason("HTTP " + std::to_string(answer.status), answer.body) : "";
}

// Binary glTF files begin with these four ASCII characters. The check keeps an error page that
// came with status 200 from being saved as a model.
bool is_glb(std::string_view file) { return file.starts_with("glTF"); }

/// False when the service gave no answer.
bool ask_status(const std::string& url, PolledJob& job) {
  const HttpAnswer answer = http_request(request_to(url, kStatusSeconds));
  const std::optional<Json> stats = parse_json(answer.body);
  // A failed question leaves `stats` and `status` as the last good answer set them, so one lost
  // connection doesn't end the polling.
  job.status_problem = problem_of(answer);
  if (job.status_problem.empty() && !stats) job.status_problem = "the answer is no JSON";
  if (!job.status_problem.empty()) return false;
  job.stats = *stats;
  // An answer without a status counts as "processing" and keeps the loop going.
  job.status = text_member(job.stats, "status", "processing");
  return true;
}

}  // namespace

SubmittedJob GlbService::submit(const GlbPath& glb, const GlbSources& sources, const GlbOptions& options) const {
  if (address_.empty()) return {{}, kNoAddress, {}};
  // Read before any request, as there is nothing to convert without it.
  const FileText step = read_file(sources.step);
  if (!step) return {{}, "could not read STEP: " + read_problem(step), {}};

  HttpRequest request =
      request_to(address_ + "/convert?molecule=true&pin=" + url_component(options.pin), kSubmitSeconds);
  if (!options.compress.empty()) request.url += "&compress=" + url_component(options.compress);
  request.method = "POST";
  request.follow_redirects = false;  // the design goes where the user said, and nowhere else
  upload_form(sources, step.text).move_into(request);
  request.headers.emplace_back("X-Client", "velquin/zurn");
  request.headers.emplace_back("X-Job-Name", glb.design_name());

  const HttpAnswer answer = http_request(request);
  if (const std::string problem = problem_of(answer); !problem.empty())
    return {{},
            "service POST failed: " + problem,
            fill("Is {} reachable from this box? Override with ZURN_STEP2GLB_URL.", {address_})};
  // A body that is no JSON, or has no job_id, gives an empty id, which is reported as an error
  // together with whatever reason the service gave.
  const std::string id = parse_json(answer.body).value_or(Json())["job_id"].as_text();
  return {id, id.empty() ? with_reason("service did not return a job_id", answer.body) : "", {}};
}

PolledJob GlbService::poll(const std::string& job_id, const std::optional<GlbPath>& glb, double wait_seconds) const {
  PolledJob job;
  if (address_.empty()) {
    job.error = kNoAddress;
    return job;
  }
  const double deadline = now_secs() + wait_seconds;
  // Asks before it looks at the clock, so a wait of 0 still gets one answer.
  do {
    const bool answered = ask_status(job_url(job_id), job);
    if (job.status == "complete" || job.status == "error") break;
    // The pause is cut to the time left. With a wait of 20 seconds and quick answers it asks at 0,
    // 6, 12 and 18, then sleeps the last 2 and stops. After a question without an answer it tries
    // again in 4.
    sleep_secs(std::min(answered ? kPollSeconds : kRetrySeconds, deadline - now_secs()));
  } while (now_secs() < deadline);

  // If the service failed the job without saying why, its whole answer stands as the error, so
  // `error` isn't null for a failed job.
  if (job.status == "error") job.error = job.stats["error"].is_null() ? job.stats : job.stats["error"];
  // The job may be "complete" and `error` still be set, when the download or the writing went
  // wrong.
  if (job.status == "complete") download(job_url(job_id), glb, job);
  return job;
}

// Nothing here fails the job: a side file that is missing, malformed or can't be written becomes
// null under its key, and the GLB already lies in place.
void GlbService::fetch_side_files(const std::string& url, const GlbPath& glb, PolledJob& job) const {
  job.side_files = Json::object();
  for (const SideFile& side : kSideFiles) {
    const HttpAnswer answer = http_request(request_to(url + "/" + side.name, kDownloadSeconds));
    const std::string path = glb.sibling(side.ending);
    // A GLB may come for any of the names, JSON just for a path that ends in ".json".
    const bool is_meant = is_glb(answer.body) || (path.ends_with(".json") && parse_json(answer.body));
    const Json written = answer.status == 200 && is_meant ? write_keeping_changes(context_, path, answer.body) : Json();
    add_copies(written, job.copies);
    job.side_files.set(side.key, written["success"].is_true() ? Json(path) : Json());
  }
}

void GlbService::download(const std::string& url, const std::optional<GlbPath>& glb, PolledJob& job) const {
  const HttpAnswer model = http_request(request_to(url + "/result", kDownloadSeconds));
  // Set before the checks, so it tells the size of whatever came, an error text included.
  job.glb_bytes = model.body.size();
  if (model.status != 200) {
    job.error = with_reason("download failed: HTTP " + std::to_string(model.status), model.body);
  } else if (model.body.empty()) {
    job.error = "download failed: the GLB is empty";
  } else if (!is_glb(model.body)) {
    job.error = with_reason("download failed: what came is no GLB file", model.body);
  } else if (glb) {
    const Json written = write_keeping_changes(context_, glb->text(), model.body);
    job.is_written = written["success"].is_true();
    add_copies(written, job.copies);
    if (job.is_written)
      fetch_side_files(url, *glb, job);
    else
      job.error = "could not write GLB: " + written["error"].as_text();
  }
}

Json GlbService::links(const std::string& job_id) const {
  return Json::object({{"statusUrl", job_url(job_id)}, {"resultUrl", job_url(job_id) + "/result"}});
}

// The id may come from a caller, so it is encoded to stay one part of the path.
std::string GlbService::job_url(const std::string& job_id) const { return address_ + "/jobs/" + url_component(job_id); }
