// A simulated desktop with Fusion on it, for the length of a test.
//
//   Simulator fusion;
//   TemporaryProgram program(fusion);
//   fusion.drops_the_connection_on("save_document");
//
// The program's clock follows the simulator's, which runs many times faster
// than real time, so waits of minutes take seconds.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "tests/support/own_variables.h"
#include "tests/support/scripts.h"
#include "tests/support/temporary_folder.h"

class Simulator {
 public:
  enum class Fusion { running, closed };

  /// With Fusion running, its add-in answers when the constructor is done. A busy machine gets less than `speed`.
  explicit Simulator(Fusion fusion = Fusion::running, double speed = 20);
  /// The test fails here if it ran in company (simulator/company.py) and a design of the same name came to harm.
  ~Simulator();

  /// Asks the control route to do something (simulator/desktop/control.py lists
  /// what it can); fails the test when it refuses.
  Json control(std::string_view what, const Json& args = Json::object()) const;

  /// Fusion as it runs when the add-in was installed after it had started.
  void starts_fusion_without_addin() const;

  // What goes wrong with an add-in command, or with an agent's verb.
  void drops_the_connection_on(std::string_view command, std::string_view where = "addin") const;
  void is_slow_on(std::string_view command, double seconds, std::string_view where = "addin") const;
  void answers_nonsense_on(std::string_view command, std::string_view where = "addin") const;
  void is_silent_on(std::string_view command, std::string_view where = "addin") const;

  /// Shows one of Fusion's dialogs (simulator/desktop/dialogs.py lists them), with changes
  /// such as "title", "texts" and "buttons"; its handle.
  std::int64_t shows_dialog(std::string_view category, const Json& changes = Json::object()) const;
  /// How those dialogs were answered, one a line: "save_changes: Don't Save", or "unknown: closed".
  std::string dialog_answers() const;

  /// The user is signed in to the cloud, as the program finds it in its files.
  void signs_in_to_cloud() const;

  /// Requests that the add-in ("addin"), the agent ("agent") or the cloud ("cloud") saw, oldest first.
  std::vector<Json> asked(std::string_view where, std::string_view command) const;

  /// Whether another design of the same name is open behind each of the test's (simulator/company.py).
  bool has_company() const;

  /// The user's home on that desktop.
  const std::filesystem::path& home() const { return home_.path(); }

 private:
  void fault(std::string_view kind, std::string_view command, std::string_view where,
             const Json& more = Json::object()) const;

  TemporaryFolder home_;
  OwnVariables variables_;
  LinuxProgram process_;
  std::string control_url_;
};
