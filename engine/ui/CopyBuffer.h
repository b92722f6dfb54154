#pragma once

#include <functional>
#include <string>

namespace engine::ui {

/// The text that copy and paste share: the system's where a window gives access to it, else this process's
/// own.
class CopyBuffer {
public:
    static std::string Get();
    static void Set(const std::string& text);

    /// Both or none; the window sets them.
    static void SetSystem(std::function<std::string()> get, std::function<void(const std::string&)> set);
};

}  // namespace engine::ui
