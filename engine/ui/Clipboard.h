#pragma once

#include <functional>
#include <string>

namespace engine::ui {

/// The clipboard for copy and paste. It's the system's clipboard if a window gives access to that, otherwise
/// one within this process.
class Clipboard {
public:
    static std::string Get();
    static void Set(const std::string& text);

    /// Sets the functions that read and write the system's clipboard. Called by the window. Two empty
    /// functions disconnect the system's clipboard.
    static void SetSystem(std::function<std::string()> get, std::function<void(const std::string&)> set);
};

}  // namespace engine::ui
