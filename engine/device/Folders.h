#pragma once

#include <string>

/// Where the client's files are. The settings "content", "data" and "user" move them, also at run time, so
/// that two clients and every test have their own. All are absolute, without a slash at the end, and exist
/// unless the disk is too full for them.
namespace engine::folders {

/// What was shipped with the application; nobody writes here.
std::string Content();
/// What has to last: downloaded packages and the like.
std::string Persistent();
/// What may be deleted at any time.
std::string Cache();
/// Preferences and the device's id, for their owner only. Apart from the persistent data, where packages
/// clear whole folders.
std::string Private();

/// Takes the present user's folders for as long as this process lives. False: another client has them. On a
/// full disk it empties the cache; see HaveRoom(). Throws a FileError when nothing can ever be kept there.
bool Claim();

/// False while the disk is too full for settings and accounts. Where nothing can ever be kept: a FileError.
bool HaveRoom();

}  // namespace engine::folders
