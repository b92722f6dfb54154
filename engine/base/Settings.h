#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace engine {

// The list of all settings, each with type, name, default value and help text.
//
// On the command line, a setting is `--name value`, `--name=value` or `name=value`, and a bool can be just
// `--name`. A value that begins with "--" needs the equals sign. A settings file has one `name=value` per
// line.
#define ENGINE_SETTINGS(SETTING)                                                                          \
    SETTING(bool, help, false, "print this list")                                                         \
    SETTING(bool, headless, false, "run without a window")                                                \
    SETTING(double, seconds, 0.0,                                                                         \
            "quit after this many seconds; 0 runs until the window is closed, or Ctrl-C")                 \
    SETTING(std::string, scene, "", "start with this scene instead of the boot scene")                    \
    SETTING(std::string, user, "",                                                                        \
            "user name: gives the client its own data folder and device id, and names a new role")        \
    SETTING(std::string, profile, "phone", "build profile: phone, desktop or headset")                    \
    SETTING(std::string, picture, "", "write the last frame to this PNG file")                            \
    SETTING(std::string, heard, "", "write what the user hears to this WAV file")                         \
    SETTING(std::string, trace, "", "write a line for each message on the message bus to this file")      \
    SETTING(std::string, robot, "",                                                                       \
            "control the client with the steps in this file; without a window, quit after the last one")  \
    SETTING(std::string, log, "", "\"always\" keeps the log on after start-up")                           \
    SETTING(std::string, data, "", "folder for persistent data, cache and preferences")                   \
    SETTING(std::string, content, "", "folder with the content that the client ships")                    \
    SETTING(std::string, microphone, "", "use this WAV file as the microphone")                           \
    SETTING(std::string, network, "local",                                                                \
            "network that the device reports: local, carrier (mobile data) or none")                      \
    SETTING(bool, cloud, false, "act as a cloud phone whose user has already signed in")                  \
    SETTING(std::string, authority, "", "PEM file with an additional certificate authority to trust")     \
    SETTING(std::string, libraries, "", "folder of the native libraries; empty means beside the program") \
    SETTING(std::string, deployment, "", "JSON file with the keys and hosts of this deployment")          \
    SETTING(int, fps, 60, "maximum number of frames per second")                                          \
    SETTING(int, width, 1280, "screen width in pixels")                                                   \
    SETTING(int, height, 720, "screen height in pixels")

/// The settings with which the client was started. Any code may read them. They change only before the first
/// frame, and in tests.
struct Settings {
#define SETTING(type, name, defaultValue, help) type name = defaultValue;
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    /// Whether the client has chosen `user` itself, for example "guest2". It does so if no user was given and
    /// another client is already running.
    bool isGuest = false;

    static Settings& Get();

    /// Sets one setting. Throws an InvalidArgumentError if no setting has this name, or if `value` isn't
    /// valid for it.
    void Set(std::string_view name, std::string_view value);
    /// Applies the settings in `arguments`: the command line without the program's name.
    void ReadCommandLine(const std::vector<std::string>& arguments);
    void ReadFile(const std::string& path);
    static std::string Help();
};

}  // namespace engine
