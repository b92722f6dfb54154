#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace engine {

// Every setting once: kind, name, default, what it does. The command line gives them as `--name value`,
// `--name=value` or `name=value` (a switch also as a bare `--name`), a settings file has one `name=value` a
// line. A value that begins with "--" needs the equals sign.
#define ENGINE_SETTINGS(SETTING)                                                                          \
    SETTING(bool, help, false, "print this list")                                                         \
    SETTING(bool, headless, false, "run without a window")                                                \
    SETTING(double, seconds, 0.0, "quit after this many seconds; 0 runs until told to quit")              \
    SETTING(std::string, scene, "", "start with this scene instead of the boot scene")                    \
    SETTING(std::string, user, "", "own folders and device id, and the name of a new role")               \
    SETTING(std::string, profile, "phone", "build profile: phone, desktop or headset")                    \
    SETTING(std::string, picture, "", "write the last frame to this PNG file")                            \
    SETTING(std::string, heard, "", "write what the user hears to this WAV file")                         \
    SETTING(std::string, trace, "", "write a line for each message-bus post to this file")                \
    SETTING(std::string, robot, "", "play the steps of this file; without a window, end after them")      \
    SETTING(std::string, log, "", "always: log even after start-up switched the log off")                 \
    SETTING(std::string, data, "", "folder below which persistent data, cache and preferences live")      \
    SETTING(std::string, content, "", "folder of the shipped data")                                       \
    SETTING(std::string, microphone, "", "feed the microphone from this WAV file")                        \
    SETTING(std::string, network, "local", "what the device is connected to: local, carrier or none")     \
    SETTING(bool, cloud, false, "the device is a phone in the cloud, and its user has signed in")         \
    SETTING(std::string, authority, "", "PEM file of an extra certificate authority")                     \
    SETTING(std::string, libraries, "", "folder of the native libraries; empty means beside the program") \
    SETTING(std::string, deployment, "", "JSON file with the keys and hosts of this deployment")          \
    SETTING(int, fps, 60, "highest number of frames a second")                                            \
    SETTING(int, width, 1280, "screen width in pixels")                                                   \
    SETTING(int, height, 720, "screen height in pixels")

/// What a start of the client can be told. Read anywhere, written before the first frame and by tests.
struct Settings {
#define SETTING(kind, name, value, help) kind name = value;
    ENGINE_SETTINGS(SETTING)
#undef SETTING
    /// Another client runs already: the user was told apart from it, and hasn't chosen that name.
    bool isGuest = false;

    static Settings& Get();

    /// Throws an InvalidArgumentError for an unknown name or a value of the wrong kind.
    void Set(std::string_view name, std::string_view value);
    /// The arguments after the program's name.
    void ReadCommandLine(const std::vector<std::string>& arguments);
    void ReadFile(const std::string& path);
    static std::string Help();
};

}  // namespace engine
