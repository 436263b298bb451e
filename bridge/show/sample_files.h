// The sample part that ships with the program: a library of one part and its STEP model.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

class HandlerContext;

inline constexpr std::string_view kSampleDeviceset = "ADS8588SIPM";

/// Copies the sample afresh to ZurnDemoSample.lbr and ZurnDemoSample.step in a work folder, so
/// that Fusion never edits the shipped files. The library copy's path, or nothing when there is none.
std::optional<std::string> demo_sample_files(HandlerContext& context);
/// The same from a folder of samples into a folder for temporary files.
std::optional<std::string> demo_sample_files(const std::filesystem::path& samples,
                                             const std::filesystem::path& temp_dir);
