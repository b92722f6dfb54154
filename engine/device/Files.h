#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Reads, writes and manages whole files. A function that fails throws a FileError, whose Code() tells the
/// cause.
namespace engine::files {

bool Exists(const std::string& path);
/// Returns the size in bytes, or 0 if the file doesn't exist.
uint64_t Size(const std::string& path);

std::string Read(const std::string& path);
/// Replaces the file's contents. Creates the file and its parent folders if they don't exist. Writes to a
/// temporary file first and then renames it, so no reader ever sees a half-written file, even if the process
/// is killed. `mode`: the file's permissions. It's created with them, so other users can't read a private
/// file even for a moment.
void Write(const std::string& path, std::string_view bytes, unsigned mode = 0644);
/// Calls `change` and replaces the file's contents by the returned text; `std::nullopt` leaves the file
/// unchanged. While `change` runs, all other calls of Write() and Change() for this file wait, even in other
/// processes. So `change` can read the file and return an edited version, without undoing other changes.
/// Blocks until the contents are on the disk, so that not even a power failure leaves an empty file.
void Change(const std::string& path, const std::function<std::optional<std::string>()>& change,
            unsigned mode = 0644);
/// Appends to the file. Creates the file and its parent folders if they don't exist.
void Append(const std::string& path, std::string_view bytes);

/// Locks the file until this process ends. Creates the file if it doesn't exist. Returns false if it's
/// already locked, by this or another process.
bool Lock(const std::string& path);

/// Renames a file. If `to` exists, it's replaced.
void Rename(const std::string& from, const std::string& to);

void CreateFolder(const std::string& path);
/// Removes a file, or a folder with everything in it. Does nothing if `path` doesn't exist.
void Remove(const std::string& path);
/// Returns all files in a folder and its subfolders, as sorted paths relative to `folder`. Returns an empty
/// list if the folder doesn't exist.
std::vector<std::string> List(const std::string& folder);

}  // namespace engine::files
