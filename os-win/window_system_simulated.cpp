// The windows of the simulated desktop, which stand for the platform's own.

#include "core/base/json.h"
#include "core/system/environment.h"
#include "core/system/http.h"
#include "os-win/window_system.h"

namespace {

// Questions go out as GET requests on a path under url_, and orders as JSON posted to url_ itself,
// where "do" names the order. Both use the same timeout, so a call can block its caller for up to
// that long.
class SimulatedWindows : public WindowSystem {
 public:
  explicit SimulatedWindows(std::string url) : url_(std::move(url)) {}

  std::optional<Foreground> foreground() override {
    const auto answer = ask("/foreground");
    if (!answer) return std::nullopt;
    return Foreground{(*answer)["hwnd"].as_int(), static_cast<std::uint32_t>((*answer)["pid"].as_int()),
                      (*answer)["idleSeconds"].as_double()};
  }

  std::optional<WindowFacts> facts(std::int64_t hwnd) override {
    const auto answer = ask("/" + std::to_string(hwnd));
    if (!answer) return std::nullopt;
    // Numbers are read as doubles and cut toward zero, so 10.9 becomes 10 and -10.9 becomes -10.
    const auto whole = [](const Json& value) { return static_cast<int>(value.as_double()); };
    const Json& origin = (*answer)["clientOrigin"];
    const Json& area = (*answer)["workArea"];
    return WindowFacts{(*answer)["hung"].as_bool(),
                       (*answer)["maximised"].as_bool(),
                       (*answer)["dpiScale"].as_double(1),
                       {whole(origin[0]), whole(origin[1])},
                       WorkArea{whole(area["left"]), whole(area["top"]), whole(area["width"]), whole(area["height"])}};
  }

  void put_behind(std::int64_t hwnd) override { tell(Json::object({{"do", "behind"}, {"hwnd", hwnd}})); }
  void minimise(std::int64_t hwnd) override { tell(Json::object({{"do", "minimise"}, {"hwnd", hwnd}})); }
  void lock_foreground(bool on) override { tell(Json::object({{"do", "foreground_lock"}, {"on", on}})); }

 private:
  static constexpr double kTimeout = 60;  // of a clock that may run a hundred times faster

  // Nothing comes back in three cases: no URL is set, the request fails, or the body can't be
  // parsed. foreground() and facts() pass that on as their own "nothing".
  std::optional<Json> ask(const std::string& path) {
    if (url_.empty()) return std::nullopt;
    const HttpAnswer answer = http_get(url_ + path, kTimeout);
    return answer.ok() ? parse_json(answer.body) : std::nullopt;
  }
  void tell(const Json& what) {
    // The answer is dropped, so a caller can't learn that an order failed.
    if (!url_.empty()) http_post_json(url_, json_text(what), kTimeout);
  }

  std::string url_;
};

}  // namespace

std::unique_ptr<WindowSystem> window_system_new() {
  // The variable is read when the object is made; changing it later doesn't redirect an object
  // that already exists.
  return std::make_unique<SimulatedWindows>(environment("ZURN_SIM_WINDOWS_URL"));
}
