// The operation store's files, apart from what is in them. Whatever fails throws `JournalError`.
#pragma once

#include <filesystem>
#include <functional>

/// Refuses a folder that might be another one than its name says: relative, with "..", or behind a link.
void check_store_folder(const std::filesystem::path& folder);
void make_store_folder(const std::filesystem::path& folder);
/// SQLite writes to these without asking what they are.
void check_side_files(const std::filesystem::path& database);

/// Has `fill` write an empty temporary file, and gives it the name `database` once it is whole and on the disk.
/// When another process was quicker, its file stays.
void publish_new_database(const std::filesystem::path& database,
                          const std::function<void(const std::filesystem::path&)>& fill);
