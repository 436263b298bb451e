// Libraries and zips for chains, and a host whose answers a test writes.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "bridge/chains/chain_host.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"
#include "tests/support/own_folders.h"
#include "tests/support/zips.h"

/// A library of two-pin components, each given with its footprint.
inline std::string library_of(const std::vector<std::pair<std::string, std::string>>& components) {
  std::string packages, devicesets;
  std::set<std::string> written;
  for (const auto& [name, package] : components) {
    if (written.insert(package).second)
      packages += fill(R"(<package name="{}"><smd name="1" x="-1" y="0" dx="1" dy="1.2" layer="1"/>
<smd name="2" x="1" y="0" dx="1" dy="1.2" layer="1"/></package>)",
                       {package});
    devicesets += fill(R"(<deviceset name="{}" prefix="R"><description>A resistor</description>
<gates><gate name="G$1" symbol="R" x="0" y="0"/></gates><devices><device name="" package="{}"><connects>
<connect gate="G$1" pin="1" pad="1"/><connect gate="G$1" pin="2" pad="2"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset>)",
                       {name, package});
  }
  return fill(R"(<?xml version="1.0" encoding="utf-8"?>
<eagle version="9.6.2"><drawing><layers><layer number="1" name="Top" color="4" fill="1"/>
<layer number="94" name="Symbols" color="4" fill="1"/></layers><library><packages>{}</packages>
<symbols><symbol name="R"><wire x1="-2.54" y1="0" x2="2.54" y2="0" width="0.254" layer="94"/>
<pin name="1" x="-5.08" y="0" length="short"/><pin name="2" x="5.08" y="0" length="short" rot="R180"/></symbol>
</symbols><devicesets>{}</devicesets></library></drawing></eagle>)",
              {packages, devicesets});
}

/// Answers as a Fusion in which everything works, until a test says otherwise.
class ScriptedHost : public ChainHost {
 public:
  using Step = std::function<Json(const Json& args)>;

  ScriptedHost() {
    answers("chain_docs_open", success({{"documents", Json::array({"Mine"})}}));
    answers("chain_close_bridge_doc", success({{"closed", true}}));
    steps["build_library_3d"] = [](const Json& args) { return success({{"partsBound", args["parts"].size()}}); };
    answers("prove_library",
            success({{"proven", true}, {"evidence", Json::array({Json::object({{"step", "symbol"}})})}}));
  }

  void answers(const std::string& step, const Json& answer) {
    steps[step] = [answer](const Json&) { return answer; };
  }
  /// The arguments of each call of that step.
  Json asked(const std::string& step) {
    const std::lock_guard lock(mutex_);
    return asked_[step];
  }

  Json run_step(std::string_view name, const Json& args, int) override {
    {
      const std::lock_guard lock(mutex_);
      asked_[std::string(name)].push_back(args);
    }
    const auto step = steps.find(std::string(name));
    return step == steps.end() ? success() : step->second(args);
  }
  std::filesystem::path settings_folder() override { return os_->bridge_state_dir(); }
  OsHost& os() override {
    if (falls_asleep.load() == std::this_thread::get_id()) {
      falls_asleep = std::thread::id();
      sleep_secs(1200);
    }
    return *os_;
  }
  bool addin_app_state_ok() override { return now_secs() >= addin_answers_at; }
  Json probe_addin() override { return Json::object({{"busy", now_secs() < busy_until}}); }
  bool fusion_running() override { return fusion_runs; }
  bool addin_is_loaded() override { return has_addin; }
  void show_taskbar_progress(double) override {}
  void clear_taskbar_progress() override {}
  bool called_by_ai_thread() override { return by_ai_thread; }

  std::map<std::string, Step> steps;
  double addin_answers_at = 0, busy_until = 0;
  bool fusion_runs = true, has_addin = false;
  bool by_ai_thread = false;
  /// The machine sleeps for twenty minutes when that thread next saves or reads a record. Between two parts of a run
  /// nothing else happens at which a test could step in.
  std::atomic<std::thread::id> falls_asleep;

 private:
  const std::unique_ptr<OsHost> os_ = os_host_new();
  std::mutex mutex_;
  std::map<std::string, Json> asked_;
};

/// Chains without Fusion, on a clock that only their sleeping moves.
class ChainTest : public testing::Test {
 protected:
  static constexpr double kStart = 1e9;

  ChainTest() { stop_clock_at(kStart); }
  ~ChainTest() override {
    wait_for_chains();
    run_clock_at(1, kStart);
  }

  void wait_for_chains() const {
    ASSERT_TRUE(eventually([&] { return host.use_count() == 1; }));
  }
  std::string staged(const std::string& name, std::string_view bytes) const {
    const std::filesystem::path path = folders.home() / "staged" / name;
    EXPECT_EQ(write_file_copy(path, bytes), "");
    return path_text(path);
  }

  const OwnFolders folders;
  const std::shared_ptr<ScriptedHost> host = std::make_shared<ScriptedHost>();
};
