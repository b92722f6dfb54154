#pragma once

namespace engine {
struct Settings;
}

// Call the next two functions before the client starts. Its start-up turns logging off, so problems couldn't
// be reported later. Both throw an error with a one-line message if the client can't start with the settings.

/// Checks that the profile is valid, and that all files in the settings can be read or written.
void CheckSettings(const engine::Settings& settings);

/// Reserves the data folders of `settings.user`. If another client is already using them, prints a message
/// and continues. If the settings name a user, both clients then share the folders. Otherwise, sets
/// `settings.user` to the first guest user whose folders are free, such as "guest2".
void ReserveUserFolders(engine::Settings& settings);
