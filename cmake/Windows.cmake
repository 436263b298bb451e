# What every target of the Windows build needs.

add_compile_definitions(_WIN32_WINNT=0x0A00 WIN32_LEAN_AND_MEAN NOMINMAX UNICODE _UNICODE)
include_directories(SYSTEM ${CMAKE_FIND_ROOT_PATH}/include)

# This compiler sees these faults inside its own std::string. The Linux build looks for them in our code.
add_compile_options(-Wno-array-bounds -Wno-restrict -Wno-stringop-overflow -Wno-stringop-overread)

# One file that needs only Windows' own DLLs, with stacks as deep as on Linux.
add_compile_definitions(CURL_STATICLIB U_STATIC_IMPLEMENTATION XML_STATIC ZIP_STATIC)
add_link_options(-static -Wl,--stack,8388608)
string(PREPEND CMAKE_CXX_STANDARD_LIBRARIES "-lz -lws2_32 -lcrypt32 -lbcrypt ")  # for curl, libzip and httplib

# This libstdc++ makes a path from a std::string byte by byte, yet gives it back as UTF-8. Those conversions are implicit
# and everywhere, so a copy of its header that reads UTF-8 comes first on the include path.
function(read_paths_as_utf8)
  find_file(LIBSTDCXX_PATH_HEADER bits/fs_path.h PATHS ${CMAKE_CXX_IMPLICIT_INCLUDE_DIRECTORIES}
    NO_CMAKE_FIND_ROOT_PATH NO_DEFAULT_PATH REQUIRED)
  file(READ ${LIBSTDCXX_PATH_HEADER} original)
  string(REGEX REPLACE "struct _UCvt : std::codecvt<wchar_t, char, std::mbstate_t>[^}]*} __cvt;[^;]*return __wstr;"
    "return __detail::__wstr_from_utf8(string_view(__f, __l - __f));" mended "${original}")
  if(mended STREQUAL original)
    message(WARNING "${LIBSTDCXX_PATH_HEADER} has changed; the tests show whether it reads paths as UTF-8")
  endif()
  set(folder ${CMAKE_BINARY_DIR}/mended)
  file(WRITE ${folder}/fs_path.new "${mended}")
  configure_file(${folder}/fs_path.new ${folder}/bits/fs_path.h COPYONLY)  # keeps its time while it is the same
  include_directories(BEFORE SYSTEM ${folder})
endfunction()
read_paths_as_utf8()

# Half of the compiler's time would go into the standard headers.
add_library(standard_headers INTERFACE)
target_precompile_headers(standard_headers INTERFACE <algorithm> <array> <chrono> <cmath> <filesystem> <functional>
  <map> <memory> <mutex> <optional> <set> <string> <string_view> <thread> <unordered_map> <vector>)
link_libraries(standard_headers)
if(CMAKE_CXX_COMPILER_LAUNCHER)
  list(PREPEND CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_SLOPPINESS=pch_defines,time_macros)
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fpch-preprocess>)
endif()
