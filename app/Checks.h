#pragma once

namespace engine {
struct Settings;
}

// What makes a start impossible is found here, before the client begins: it switches its log off, and then
// nobody would hear the reason. Both throw an error that tells it in one line.

/// Every file that the settings name can be read or written, and the profile is one.
void CheckSettings(const engine::Settings& settings);

/// Takes the folders of the user whom the settings name. Without a name, a client beside another one is a
/// user of its own and says which.
void ChooseUser(engine::Settings& settings);
