// The C runtime keeps a copy of the environment in the ANSI code page, which has no room for most letters.

#include "core/system/environment.h"
#include "core/system/win32.h"

std::optional<std::string> find_environment(const std::string& name) {
  const std::wstring wide_name = to_wide(name);
  const std::optional<std::wstring> value = wide_answer(
      [&](wchar_t* buffer, DWORD size) { return GetEnvironmentVariableW(wide_name.c_str(), buffer, size); });
  return value ? std::optional(from_wide(*value)) : std::nullopt;
}

void set_environment(const std::string& name, const std::optional<std::string>& value) {
  SetEnvironmentVariableW(to_wide(name).c_str(), value ? to_wide(*value).c_str() : nullptr);
}
