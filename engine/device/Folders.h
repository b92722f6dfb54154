#pragma once

#include <string>

/// The client's folders. The settings "content", "data" and "user" determine where they are, so that two
/// clients or two tests can have separate folders. Each call uses the current settings.
///
/// All functions return absolute paths without a slash at the end. They create a missing folder, unless it's
/// Content() or the disk is full.
namespace engine::folders {

/// Returns the folder with the files that were shipped with the client. Never write there.
std::string Content();
/// Returns the folder for files that must be kept, such as downloaded packages.
std::string Persistent();
/// Returns the folder for files that may be deleted at any time.
std::string Cache();
/// Returns the folder for preferences and the device's id, which only its owner can read. It isn't inside
/// Persistent(), because removing a downloaded package deletes a whole folder there.
std::string Private();

/// Reserves the current user's folders for this process until it ends. Returns false if another client is
/// using them. If the disk is full, empties the cache; call HasFreeSpace() to see whether that was enough.
/// Throws a FileError if the folders can't be written at all.
bool Lock();

/// Returns whether the disk has room for settings and accounts. Throws a FileError if the folders can't be
/// written for a reason other than a full disk.
bool HasFreeSpace();

}  // namespace engine::folders
