#pragma once

#include <filesystem>
#include <string>

namespace outside {

/// Writes beside and renames, so that the file is whole or as before whenever the process dies or the disk is
/// full. One that has the text already isn't touched. Only its owner may read a new one. Throws
/// std::runtime_error.
void WriteFile(const std::filesystem::path& file, const std::string& text);

/// A process that dies may leave a part of the text there. Only its owner may read a new file. Throws
/// std::runtime_error.
void AppendToFile(const std::filesystem::path& file, const std::string& text);

/// The empty text when there is no such file.
std::string ReadFile(const std::filesystem::path& file);

/// Clients keep what came from an address for ever, so what changes has a new one each time: with this, the
/// second in which the file was written. "0" when there is no such file.
std::string LastChange(const std::filesystem::path& file);

}  // namespace outside
