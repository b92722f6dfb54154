#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Whole files. Every failure is a FileError with its platform code.
namespace engine::files {

bool Exists(const std::string& path);
/// 0 for a file that isn't there.
uint64_t Size(const std::string& path);

std::string Read(const std::string& path);
/// Writes beside the file and renames, so that a reader or a killed process never sees half of it. Makes the
/// folders above. `mode` holds from the first byte.
void Write(const std::string& path, std::string_view bytes, unsigned mode = 0644);
/// Writes what `change` answers, unless it's none. Nobody else writes the file meanwhile, in any process: who
/// reads it inside `change` loses nothing of what others keep there. Waits for the disk, so that a power
/// failure leaves no empty file either.
void Change(const std::string& path, const std::function<std::optional<std::string>()>& change,
            unsigned mode = 0644);
/// Makes the file and the folders above when they are missing.
void Append(const std::string& path, std::string_view bytes);

/// Takes the file for as long as this process lives, and makes it when it's missing. False: another process
/// has it.
bool Claim(const std::string& path);

/// Replaces a file that is there.
void Rename(const std::string& from, const std::string& to);

void CreateFolder(const std::string& path);
/// A file, or a folder with all that is in it. An absent one is no failure.
void Remove(const std::string& path);
/// The files below a folder, all levels, as sorted paths relative to it; none for an absent folder.
std::vector<std::string> List(const std::string& folder);

}  // namespace engine::files
