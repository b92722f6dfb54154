#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "engine/base/Vector.h"

namespace engine::ui {

class ScriptedInput;

/// Uses the interface as a person would, by the names of what is on the screen. One step a line:
///
///     wait Confirm            until it can be seen
///     press Confirm           as soon as nothing covers it
///     type Phone 13800138000  behind what is there
///     drag Friends 0 300      in pixels, to the right and up
///     list                    prints what can be seen
///
/// A step that isn't possible within half a minute ends the script with a message. Objects are found by name
/// or by a path of names, "Login/Confirm".
class Robot {
public:
    explicit Robot(std::string_view script);

    /// Once a frame.
    void Step();
    bool Done() const { return m_steps.empty(); }
    /// Empty unless the script ended early.
    const std::string& Failure() const { return m_failure; }

    /// One line for each control and text that can be seen, in drawing order: its path, its kind and its
    /// text.
    static std::string List();

private:
    struct Order {
        int line;
        std::string verb, name, rest;
    };

    bool Act(const Order& order, ScriptedInput& input);
    bool Drag(const Order& order, ScriptedInput& input);

    std::deque<Order> m_steps;
    std::string m_failure;
    /// Frames into the present step, once its object was found.
    int m_frame = 0;
    double m_since = -1;
    Vector2 m_start;
};

}  // namespace engine::ui
