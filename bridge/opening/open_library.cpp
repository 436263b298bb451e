/*
 * Checks a library file on disk, has Fusion open it, and reports what came up. open_library takes
 * the path from the arguments, runs the preflight and stages the file before it takes the editor's
 * turn, so a missing path or an unreadable library is answered early. open_in_fusion closes stale
 * copies next, because the documents that remain are what Opening compares with to recognise the
 * new one. Opening::open must set document_id before show_symbol and verify run, as both address
 * the document by it; the lines they add to steps become data.results. A library that doesn't come
 * up leaves by a thrown Refusal, while a symbol or an export that fails is only told in the reply.
 */
#include "bridge/opening/open_library.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <system_error>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/metadata_coverage.h"
#include "bridge/common/part_names.h"
#include "bridge/common/refusal.h"
#include "core/answer_due.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/paths_without_blanks.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/desktop/screenshots.h"
#include "core/editor_turn.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "lbr/preflight.h"
#include "os-win/os_host.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* kNoPath =
    "No library path was given, so nothing was opened. This verb accepts filePath, lbrPath, libraryPath or path - the "
    "file itself was never examined, so do NOT re-stage it.";
constexpr const char* kNoPathHint =
    "Re-call with a Windows-local path, for example fusion_open_lbr {\"lbrPath\": \"C:/libs/parts.lbr\"}.";
// The first {} takes the path, the second the preflight's errors, joined by "; " and cut to 240
// characters.
constexpr const char* kInvalid =
    "{} will not open in Fusion: {} - refusing to hand it over (the only possible outcome is a blocking Error modal "
    "plus an orphaned empty design).";
constexpr const char* kInvalidHint =
    "The file on THIS box is bad. Re-stage it from the source and compare hashes - a transfer that truncates or "
    "re-encodes is the usual culprit. fusion_preflight_lbr re-runs these checks in isolation. Nothing was opened and "
    "no dialog was raised.";
constexpr const char* kNotOpenedHint =
    "The open did not complete AND the document never became active. On slow/software-rendered machines opens can take "
    "60s+; this call already waited + verified by state. Check fusion_check_dialogs for a blocking modal, then retry.";
constexpr const char* kStaysOpen = "'{}' ({}) stays open: it has changes that what was opened now lacks.";
constexpr const char* kOpenedHint =
    "ALWAYS VERIFY VIA SCREENSHOT: a .lbr can fail to open with Fusion's \"has errors and cannot be opened\" message "
    "while the call still returns success, since that error is an OWNED POPUP. Take desktop_screenshot_window of "
    "Fusion's main window and check ownedPopupCount and the _screenshots[] array (kelo v1.8.177 and later captures "
    "owned dialogs): ownedPopupCount above 0 means that an error or confirm dialog is up. A zurn-lbr library is 2D "
    "ONLY (symbol, footprint and a PLACEHOLDER 3D package): fusion_attach_3d_package attaches the real 3D body (it "
    "runs Fusion's Package3D generator and FINISH, which binds the 3D onto the deviceset).";

/// What Fusion can't open at all. The other checks are advice.
constexpr std::array<std::string_view, 4> kBlockingChecks = {"file-readable", "size-sane", "xml-parses",
                                                             "root-is-eagle"};
constexpr int kCloseSeconds = 30;
// Each look comes after a sleep of 3 seconds, so 20 looks wait for at least 60 seconds, unless
// time_is_up ends them sooner.
constexpr int kSlowOpenPolls = 20;

// The path with forward slashes only, so that splitting at '/' is enough: "C:\libs\parts.lbr"
// becomes "C:/libs/parts.lbr", with the file name "parts.lbr" and the name "parts".
struct LibraryFile {
  std::string path;
  std::string name;  // as Fusion calls the document; empty for a file without an extension

  // The body calls file_name(), which reads path; that works because path is initialised before
  // the body runs.
  explicit LibraryFile(std::string_view given) : path(replace_all(given, "\\", "/")) {
    const std::string file = file_name();
    // The last dot counts: "parts.v2.lbr" gives "parts.v2".
    if (const std::size_t dot = file.rfind('.'); dot != std::string::npos) name = file.substr(0, dot);
  }
  // Without a slash, rfind answers npos, and npos + 1 wraps to 0, so the whole path is the file
  // name.
  std::string file_name() const { return path.substr(path.rfind('/') + 1); }
};

/// "b'\x00A\n'", as Python prints bytes: shows what a spoilt file begins with.
std::string bytes_literal(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string out = "b'";
  for (const char c : bytes) {
    // A plain char may be signed; a byte from 0x80 on would then be negative and give a wrong
    // index into kDigits.
    const auto byte = static_cast<unsigned char>(c);
    if (c == '\t') {
      out += "\\t";
    } else if (c == '\n') {
      out += "\\n";
    } else if (c == '\r') {
      out += "\\r";
    } else if (c == '\'' || c == '\\') {
      out += {'\\', c};
    } else if (byte >= 0x20 && byte < 0x7F) {
      out += c;
    } else {
      // One hex digit for each half of the byte: 0x9C gives 9 and 12, hence "\x9c".
      out += {'\\', 'x', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return out + "'";
}

// In order of preference: path_of_library takes the first of these that holds a text. The reply to
// a missing path lists them as well.
constexpr std::string_view kPathNames[] = {"filePath", "lbrPath", "libraryPath", "path"};

/// The first that is a text.
std::string path_of_library(const Json& args) {
  std::optional<std::string> path;
  for (const std::string_view name : kPathNames) {
    const Json& value = args[name];
    // Once a text is found, later values that aren't null are reported as ignored, and so is a
    // value that isn't a text, such as a number. An empty text counts as found.
    if (value.is_text() && !path)
      path = value.as_text();
    else if (!value.is_null())
      ignore_argument(name, value);
  }
  return path.value_or("");
}

Json no_path(const Json& args) {
  // A set, so that a name which is both among the arguments and among the ignored ones is told
  // once.
  std::set<std::string> received;
  for (const auto& [key, value] : args.members()) received.insert(key);
  if (const IgnoredArguments* ignored = ignored_arguments())
    received.insert(ignored->names().begin(), ignored->names().end());
  return failure("no_path_argument", kNoPath, {},
                 {{"acceptedArgs", Json::Array(std::begin(kPathNames), std::end(kPathNames))},
                  {"receivedArgs", Json::Array(received.begin(), received.end())},
                  {"_hint", kNoPathHint}});
}

// A failed check that isn't in kBlockingChecks doesn't stop the opening.
bool blocks_opening(const lbr::LbrPreflightReport& report) {
  return std::ranges::any_of(report.checks, [](const lbr::LbrCheck& check) {
    return !check.ok && std::ranges::find(kBlockingChecks, check.check) != kBlockingChecks.end();
  });
}

Json invalid_library(const LibraryFile& library, const lbr::LbrPreflightReport& report) {
  std::error_code error;
  // With an error code, file_size doesn't throw for a file that is missing; fileSize is null in
  // the reply then.
  const std::uintmax_t size = fs::file_size(library.path, error);
  const std::string head = read_file(library.path).text.substr(0, 32);
  return Json::object({{"success", false},
                       {"errorCode", "lbr_invalid"},
                       {"preflight", preflight_report_to_json(report)},
                       {"error", fill(kInvalid, {library.path, first_chars(join(report.errors, "; "), 240)})},
                       {"fileSize", error ? Json() : Json(size)},
                       {"fileHead", bytes_literal(head)},
                       {"_hint", kInvalidHint}});
}

/// Closes the copies of that file which the program opened and nobody has changed. A library that only bears its name
/// is somebody's own. Answers the documents that stay open.
Json::Array close_stale_copies(HandlerContext& context, const std::string& path) {
  // Holds both the documents that aren't copies of the file and the copies that could not be
  // closed. The caller keeps it as the state before the opening.
  Json::Array open;
  for (const Json& document : list_open_documents(context.addin_call()).value_or(Json::Array())) {
    // The order of the two matters: closing is asked for only after is_copy_of has said yes, so
    // other documents are left alone.
    const bool is_closed =
        is_copy_of(document, path) &&
        close_documents_when_idle(context, document, kCloseSeconds, context.addin_call())["closed"].is_true();
    if (!is_closed) open.push_back(document);
  }
  return open;
}

/// Which copies of that file, among the documents that were `open`, somebody has changed.
Json::Array changes_elsewhere(HandlerContext& context, const Json::Array& open, const std::string& path) {
  const auto is_copy = [&](const Json& document) { return is_copy_of(document, path); };
  if (std::ranges::none_of(open, is_copy)) return {};  // comparing takes time
  Json::Array told;
  // Asked anew, because the entries of `open` were listed before the library was opened. The new
  // document is a copy of the file too; is_among keeps it out.
  const Json answer = context.addin("document_info", Json::object({{"compare", true}}));
  for (const Json& document : answer["data"]["openDocuments"].items())
    if (is_copy(document) && is_among(open, document) && document["holdsWork"].is_true())
      told.push_back(fill(kStaysOpen, {document["name"].as_text(), document["documentId"].as_text()}));
  return told;
}

/// For the name of a temporary file: the milliseconds of the last weeks, in eight digits or more.
std::string time_stamp() {
  // The step through 64 bits is needed: a double too large for 32 bits must not be converted to
  // them directly, while the second cast just wraps, about every 49.7 days. For 1700000000
  // seconds, 1700000000000 milliseconds become 3487918080.
  std::string stamp = std::to_string(static_cast<std::uint32_t>(static_cast<std::uint64_t>(now_secs() * 1000)));
  while (stamp.size() < 8) stamp.insert(0, "0");
  return stamp;
}

// Callers may write "R0402" or "R0402.sym"; both give "R0402", as the users of the result add the
// kind themselves. Only the ending in lower case is taken off.
std::string without_symbol_ending(const std::string& name) {
  return name.ends_with(".sym") ? name.substr(0, name.size() - 4) : name;
}

/// What is done in Fusion, step by step.
struct Opening {
  // The context and the library are held by reference, so both must outlive this object.
  HandlerContext& context;
  const LibraryFile& library;
  // Must be taken before open() runs: find_opened regards a document that isn't in here as new.
  Json::Array open_before;
  // Null until open() has succeeded.
  Json document_id = {};
  Json steps = Json::array();

  /// The id of the library's new document, wherever it stands; null without one.
  Json find_opened() const {
    // Being new isn't enough, since the user may open something else meanwhile. The type and the
    // name must fit as well, and the document must not be known to come from another file. The
    // first that passes is taken.
    for (const Json& document : list_open_documents(context.addin_call()).value_or(Json::Array()))
      if (!is_among(open_before, document) && may_be_library(document["productType"].as_text()) &&
          is_named_after(document, library_document_name(library.path)) && !is_of_another_file(document, library.path))
        return document["documentId"];
    return {};
  }

  /// Throws Refusal when it doesn't open.
  void open(const std::string& path) {
    // The command gets the staged path, but the note on what it opens names the library's own
    // file, made absolute.
    const std::string file = path_text(absolute_path(library.path));
    const Json answer = context.addin(
        "execute_text_command", Json::object({{"command", "Document.newDesignFromLocal " + path},
                                              {"opens", opens("ElectronLibraryProductType", Whose::users, file)}}));
    document_id = answer["data"]["openedId"];
    if (!document_id.is_null()) {
      steps.push_back("Document.newDesignFromLocal: ok");
      return;
    }
    // A command that never ran opens nothing, so waiting is pointless, and the add-in's answer is
    // the refusal as it stands. When commandRan is absent or true, the document may still come up.
    if (answer["commandRan"].is_false()) throw Refusal{answer};
    // Fusion may be slow. It reports success for a file that it can't read, too, and shows an empty design instead.
    for (int poll = 0; poll < kSlowOpenPolls && !time_is_up(context); ++poll) {
      sleep_secs(3);
      document_id = find_opened();
      if (document_id.is_null()) continue;
      // The add-in's answer carried no id for this document, so its opening is noted here and in
      // the add-in once the search has found it.
      note_opened(context, document_id);
      context.addin("note_opened", Json::object({{"documentId", document_id}}));
      steps.push_back("Document.newDesignFromLocal: ok (verified by app state after slow open)");
      return;
    }
    // Reached when the looks or the time ran out. The add-in's own error is told if it gave one.
    Json reply =
        plain_failure("Document.newDesignFromLocal failed: " + text_member(answer, "error", "no library came up"),
                      {{"_hint", kNotOpenedHint}, {"data", Json::object({{"filePath", library.path}})}});
    copy_known(answer, {"errorCode"}, reply);
    throw Refusal{std::move(reply)};
  }

  void show_symbol(const std::string& wanted) {
    sleep_secs(3);
    // A name that can't be resolved skips the EDIT command, and the step then says success=False
    // with the name as the caller wrote it. The opening itself still counts as done.
    const ResolvedName name = resolve_library_name(without_symbol_ending(wanted), "sym", library.path);
    // Hides the member `library` from here on, which is why library.path is read above. Merged
    // into each command, it directs the command to the opened document.
    const Json library = Json::object({{"documentId", document_id}});
    const bool shown =
        name && context.addin("electron_run", edit_command(name.name, "sym").merge(library))["success"].is_true();
    steps.push_back(fill("EDIT {}.sym: success={}", {name ? name.name : wanted, shown ? "True" : "False"}));
    context.addin("electron_run", Json::object({{"command", "WINDOW FIT"}}).merge(library));
    steps.push_back("WINDOW FIT: ok");
  }

  /// Has Fusion write the library as a script: what it could not read isn't in there.
  Json verify(const std::string& symbol) {
    sleep_secs(2);
    // The stamp keeps the scripts of separate calls apart.
    const std::string path = path_text(context.host().temp_dir() / fill("_zurn_verify_{}.scr", {time_stamp()}));
    context.addin("activate_document", Json::object({{"name", document_id}}));  // the user may have gone elsewhere
    const Json answer = context.addin("export_lbr", Json::object({{"outputPath", path}}));
    const bool exported = answer["success"].is_true();
    steps.push_back(fill("Verification: exported={}", {exported ? "True" : "False"}));
    // A failed export doesn't undo the success of the opening; it is told under data.verification.
    if (!exported) return Json::object({{"exported", false}, {"error", text_member(answer, "error", "unknown")}});
    const std::string& preview = answer["data"]["preview"].as_text();
    const std::string name = without_symbol_ending(symbol);
    // The quotes and the ending are part of what is looked for, so that 'R0402.sym' isn't found
    // within 'XR0402.sym'.
    const auto has = [&](const std::string& wanted) { return contains(preview, "'" + wanted + ".sym'"); };
    // hasSymbol accepts the name in capitals or as given, and is false when no symbol was asked
    // for. It searches the add-in's whole preview, of which the reply carries 500 characters.
    return Json::object({{"exported", true},
                         {"fileSize", answer["data"]["fileSize"].as_int()},
                         {"hasSymbol", !symbol.empty() && (has(upper(name)) || has(name))},
                         {"preview", first_chars(preview, 500)}});
  }
};

/// Opens the library and does what `args` ask for beyond that. What the answer tells of it.
Json open_in_fusion(HandlerContext& context, const LibraryFile& library, const std::string& staged_path,
                    const Json& args) {
  const ActivityBanner banner(context, "Opening library " + library.name,
                              "Fusion's Electronics Library editor, in the background",
                              timing_eta_known(context.settings_dir(), "open_lbr"));
  // The copies are closed while this object is built, hence before open() adds the new document.
  Opening opening{context, library, close_stale_copies(context, library.path)};
  opening.open(staged_path);
  // The results are filled in below, when the optional steps have added their lines.
  Json data = Json::object({{"results", nullptr}, {"filePath", library.path}, {"documentId", opening.document_id}});

  const std::string symbol = text_arg(args, "symbolName");
  if (!symbol.empty()) {
    opening.show_symbol(symbol);
    data.set("symbolName", symbol);
  }
  if (args["verify"].is_true()) data.set("verification", opening.verify(symbol));
  data.set("results", opening.steps);
  // Taken after the symbol and the verification, so that it shows the window as these steps leave
  // it.
  data.set("postOpenScreenshot", screenshot_with_dialogs(context, 2));
  Json told = Json::object({{"data", data}});
  // "warnings" is set only when a changed copy stayed open; open_library merges it into the reply
  // beside "data".
  if (const Json::Array changes = changes_elsewhere(context, opening.open_before, library.path); !changes.empty())
    told.set("warnings", changes);
  return told;
}

/// Notes the library that was opened last, by whatever verb. Captures take it when their caller names none.
void note_opened_library(const HandlerContext& context, const std::string& path) {
  // The outcome of the write is dropped: the library is open by now, and a note that can't be
  // written must not turn that into a failure.
  const Json record = Json::object({{"libraryPath", path}, {"at", now_secs()}});
  (void)write_file(context.settings_dir() / "open_library.json", json_text(record));
}

Json open_library(const Json& args, HandlerContext& context) {
  const LibraryFile library(path_of_library(args));
  // Blanks are trimmed for this test only; the path itself is used as it was given.
  if (trim(library.path).empty()) return no_path(args);
  const lbr::LbrPreflightReport report = lbr::lbr_preflight(library.path);
  if (blocks_opening(report)) return invalid_library(library, report);
  const StagedPath staged = stage_for_fusion(context.settings_dir(), library.path);
  if (!staged) return failure("stage_failed", staged.problem);

  // Taken after the checks and the staging, so that a file which is turned down doesn't take a
  // turn.
  const EditorTurn turn;
  const Json told = open_in_fusion(context, library, staged.path, args);
  note_opened_library(context, library.path);
  Json reply = success({{"output", "Opened library: " + library.file_name()},
                        {"partMetadata", bom_metadata_coverage(library.path)},
                        {"_hint", kOpenedHint}});
  return reply.merge(told);
}

}  // namespace

// Opening::open throws Refusal, so open_library has to be called through refuses.
Json handle_open_lbr(const Json& args, HandlerContext& context) { return refuses<open_library>(args, context); }

// A preference of its own, apart from open_library.json, which is written for every library that
// open_library opens.
void remember_library(const HandlerContext& context, const std::string& path) {
  prefs_set(context.settings_dir(), "lastLibraryPath", path);
}

// A preference that was never set becomes a null Json, whose text is empty.
std::string last_library_path(const HandlerContext& context) {
  return prefs_get(context.settings_dir(), "lastLibraryPath").value_or(Json()).as_text();
}
