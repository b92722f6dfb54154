#pragma once

#include <filesystem>
#include <string>

namespace outside {

/// Replaces the file's content. Writes a temporary file and renames it, so that a crash or a full disk never
/// leaves half a file. Does nothing if the file has this text already. Only the owner can read the new file.
/// Throws std::runtime_error if writing fails.
void WriteFile(const std::filesystem::path& file, const std::string& text);

/// Appends to the file, or creates it so that only its owner can read it. If the process dies meanwhile, a
/// part of the text may remain in the file. Throws std::runtime_error if writing fails.
void AppendToFile(const std::filesystem::path& file, const std::string& text);

/// Returns the file's content, or an empty string if there is no such file.
std::string ReadFile(const std::filesystem::path& file);

/// Returns the time of the file's last change in seconds since 1970, or "0" if there is no such file. Add it
/// to the URL of a file that can change, because clients cache the content of each URL for ever.
std::string ModificationTime(const std::filesystem::path& file);

}  // namespace outside
