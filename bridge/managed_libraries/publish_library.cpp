/*
 * Saves a library file to a cloud folder through Fusion's add-in and gathers what came of each
 * step in one reply. Project, folder and older files of the same name are settled first; then the
 * library is opened, made active and saved within one EditorTurn. Earlier published copies of the
 * file are closed last, and only after a save. Trouble with the project or folder leaves a note
 * and the work goes on, while a library that can't be opened or made active is not saved.
 */
#include "bridge/managed_libraries/publish_library.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <system_error>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/work_folder.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kDefaultFolder = "Zurn Libraries";
constexpr const char* kDescription = "Imported by Zurn (bound 3D packages)";
// How long bring_forward keeps asking for the document to become active.
constexpr double kActiveSeconds = 120;
constexpr int kCloseSeconds = 30;

// Expects '/' between folders: "/lib/a.b.lbr" gives "a.b". Without a slash, npos + 1 wraps round
// to 0 and the whole text is kept; without a dot nothing is cut off.
std::string file_stem(const std::string& path) {
  const std::string file = path.substr(path.rfind('/') + 1);
  return file.substr(0, file.rfind('.'));
}

std::string short_error(const Json& answer, std::string_view command) {
  return first_chars(text_member(answer, "error", fill("{} failed", {command})), 120);
}

/// The installation's own project, else "Main", else the first.
std::optional<std::string> choose_project(const Json& hubs, const std::string& own_id) {
  std::vector<std::string> names;
  for (const Json& hub : hubs.items())
    for (const Json& project : hub["projects"].items()) {
      // Later calls pass the project by name, so one without a name is of no use, even if its id
      // fits.
      const std::string& name = project["name"].as_text();
      if (name.empty()) continue;
      // The own project wins at once, even over a "Main" met earlier. An empty own id is not
      // compared, or it would match a project that has no id.
      if (!own_id.empty() && project["id"].as_text() == own_id) return name;
      names.push_back(name);
    }
  if (names.empty()) return std::nullopt;
  return std::ranges::count(names, "Main") > 0 ? "Main" : names.front();
}

// One object serves one publication: the steps hand on the project and the reply through its
// members. It keeps a reference to the context, which must outlive it.
class Publishing {
 public:
  Publishing(HandlerContext& context, const std::string& path, const Json& args)
      : context_(context),
        path_(path),
        stem_(file_stem(path)),
        name_(trim(text_arg(args, "name"))),
        folder_(text_arg(args, "folder")) {
    // A name of blanks counts as none, so "/lib/R0402.lbr" is then saved as R0402.
    if (name_.empty()) name_ = stem_;
    if (folder_.empty()) folder_ = kDefaultFolder;
    // No step changes `success` afterwards; whether the library reached the cloud is told by
    // `saved`, and the reason why not by `error`.
    reply_ = Json::object({{"success", true}, {"saved", false}, {"name", name_}, {"folder", folder_}});
  }

  // The project comes first because the later calls carry it. The older files must be listed
  // before the save, or the new one would be counted among them.
  Json run() {
    find_project();
    make_folder();
    note_older_files();
    const Json document = publish();
    if (reply_["saved"].is_true()) close_earlier(document);
    return reply_;
  }

 private:
  Json publish() {
    // Held from the opening to the last look at unsaved changes, and given up on return, before
    // close_earlier runs.
    const EditorTurn turn;
    const Json document = open_library();
    // The step that failed has already put its `error` into the reply.
    if (document.is_null() || !bring_forward(document)) return document;
    if (const Json answer = save(document); answer["success"].is_true())
      reply_.set("savedClean", ends_clean(document));
    else
      reply_.set("error", short_error(answer, "save_to_cloud"));
    return document;
  }

  Json in_project(std::string_view command, std::initializer_list<Json::Member> members) {
    Json args = Json::object(members);
    if (project_) args.set("projectName", *project_);
    return context_.addin(command, args);
  }

  void find_project() {
    const Json answer = context_.addin("list_cloud_projects");
    if (!answer["success"].is_true()) reply_.set("projectNote", short_error(answer, "list_cloud_projects"));
    // If the answer names no project, project_ stays empty and in_project leaves projectName out
    // of the calls.
    project_ = choose_project(answer["data"]["hubs"], default_project_id());
    reply_.set("project", project_);
  }

  void make_folder() {
    const Json answer = in_project("create_cloud_folder", {{"folderName", folder_}});
    if (answer["success"].is_true())
      reply_.set("folderCreated", !answer["data"]["existed"].is_true());
    else
      reply_.set("folderNote", short_error(answer, "create_cloud_folder"));
  }

  void note_older_files() {
    const Json answer = in_project("list_cloud_files", {{"folderPath", folder_}});
    // Null means that the files could not be listed, while 0 means that none had this name.
    reply_.set("duplicatesBefore", nullptr);
    if (!answer["success"].is_true()) return;
    Json ids = Json::array();
    for (const Json& file : answer["data"]["files"].items())
      if (lower(file["name"].as_text()) == lower(name_)) ids.push_back(file["id"]);
    reply_.set("duplicatesBefore", ids.size());
    reply_.set("olderSameName", ids);
  }

  /// Its id; null when it didn't open. A copy that the user opened or changed is not what the file holds.
  Json open_library() {
    const Json open = document_of_library(front_document(context_).documents, path_);
    // A copy that is open just as it was opened is used again; the reply then has no `reopened`.
    if (open["asOpened"].is_true()) return open["documentId"];
    const Json opened = handle_open_lbr(Json::object({{"filePath", path_}}), context_);
    const bool is_open = opened["success"].is_true();
    reply_.set("reopened", is_open);
    if (!is_open)
      reply_.set("error", "could not reopen the library to save it: " + first_chars(opened["error"].as_text(), 160));
    return opened["data"]["documentId"];
  }

  bool bring_forward(const Json& document) {
    Json shown;
    const auto is_closed = [&] { return shown["errorCode"] == Json("document_not_open"); };
    // Asks every 2 seconds, but gives up early once the add-in says that the document isn't open,
    // as waiting would not bring it back.
    for (const double deadline = now_secs() + kActiveSeconds; now_secs() < deadline && !is_closed(); sleep_secs(2)) {
      shown = context_.addin("activate_document", Json::object({{"name", document}}));
      // Counts only when the answer names the very document that was asked for.
      if (shown["data"]["documentId"] == document) return true;
    }
    reply_.set("error", fill("library document {} could not be made active ({}), so it was not saved",
                             {py_str_literal(stem_), short_error(shown, "activate_document")}));
    return false;
  }

  /// By its id, since the user may bring another document to the front at any moment.
  Json save(const Json& document) {
    Json answer = in_project(
        "save_to_cloud",
        {{"name", name_}, {"folderPath", folder_}, {"description", kDescription}, {"documentName", document}});
    // Copied, because `answer` is overwritten by the call that still uses it. That second save
    // names only the earlier file, without name, folder or project.
    if (const Json earlier = answer["nextVersionOf"]; earlier.is_text())  // a delivery may follow another one
      answer = context_.addin(
          "save_to_cloud",
          Json::object({{"nextVersionOf", earlier}, {"description", kDescription}, {"documentName", document}}));
    if (!answer["success"].is_true()) return answer;
    const Json& saved = answer["data"];
    reply_.set("saved", true);
    // From here the reply tells where the file really lies, which may differ from what was asked
    // for. An empty folder leaves the requested one standing.
    reply_.set("project", saved["project"]);
    if (!saved["folder"].as_text().empty()) reply_.set("folder", saved["folder"]);
    for (const char* key : {"fileId", "versionId", "versionNumber"}) reply_.set(key, saved[key]);
    return answer;
  }

  /// Fusion can take a moment to drop the mark of unsaved changes. What is changed after that is the user's to save.
  bool ends_clean(const Json& saved) {
    const auto is_clean = [&] {
      // A list that can't be had counts as empty, so the library is then not reported as clean.
      const Json::Array open = list_open_documents(context_.addin_call()).value_or(Json::Array());
      return std::ranges::any_of(
          open, [&](const Json& document) { return document["documentId"] == saved && !has_changes(document); });
    };
    if (is_clean()) return true;
    sleep_secs(2);
    return is_clean();
  }

  /// What was published of this file before lies in the cloud; left open, it would be taken for the new one.
  void close_earlier(const Json& published) {
    // With an error code, equivalent gives false instead of throwing when a file is gone, so that
    // document just stays open.
    std::error_code missing;
    for (const Json& document : list_open_documents(context_.addin_call()).value_or(Json::Array()))
      if (document["documentId"] != published && document["isSaved"].is_true() && is_opened_by_program(document) &&
          std::filesystem::equivalent(document["openedFrom"].as_text(), path_, missing))
        close_documents_when_idle(context_, document, kCloseSeconds, context_.addin_call());
  }

  HandlerContext& context_;
  std::string path_, stem_, name_, folder_;
  std::optional<std::string> project_;
  Json reply_;
};

}  // namespace

Json publish_library_to_cloud(const Json& args, HandlerContext& context) {
  const std::optional<std::string> path = arg_path(args, "libraryPath");
  // Fails before anything is asked of Fusion.
  if (!path) return plain_failure("libraryPath required");
  return Publishing(context, *path, args).run();
}
