#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Vector.h"

namespace engine::ui {

class ScriptedInput;

/// Uses the client as a person would, by the names of what is on the screen. One step a line:
///
///     wait Confirm            until it can be seen
///     press Confirm           as soon as it can be seen and nothing covers it
///     hold Confirm 1.5        the same, and lets go after so many seconds
///     hold Stick 0 90 2       and moves there meanwhile: pixels to the right and up
///     key W 2                 holds a key: a letter, a digit or a name of KeyCode
///     type Phone 13800138000  behind what is there
///     drag Friends 0 300      in pixels, to the right and up
///     list                    prints what can be seen
///     picture talk.png        writes down what is seen
///     always Agree            from here on: presses it whenever that is possible, between the other steps
///
/// In a headset all of this goes through the right hand's laser, and through the keyboard that opens for a
/// text: there "press Phone" and "wait Space" come before the first "type". It also has a body:
///
///     turn Head 90 -10        degrees to the right and down
///     move Head 0 -0.5 0      metres to the right, up and ahead; a hand too
///     aim LeftHand Lamp       has a hand point there; it goes on doing so
///     button GraspLeft 1.5    holds a controller's button for so many seconds
///     hands away              switches the controllers off; "hands back" switches them on
///
/// Objects are found by name or by a path of names, "Login/Confirm": on canvases, and in the world those with
/// a collider. A step that isn't possible within half a minute ends the script, and says what was in the way.
class Robot {
public:
    /// Throws an InvalidArgumentError that names the first line that is no step. `usual` comes before the
    /// script, unless that begins with the line "alone".
    explicit Robot(std::string_view script, std::string_view usual = {});

    /// Once a frame.
    void Step();
    bool Done() const { return m_steps.empty(); }
    /// No more frames come: a step that is left has failed.
    void End();
    /// Names the step that ended the script early; else empty.
    const std::string& Failure() const { return m_failure; }

    /// One line for each control and text that can be seen, in drawing order: its path, its kind and its
    /// text.
    static std::string List();

private:
    struct Order {
        /// 0 for what is pressed when it's possible.
        int line;
        std::string verb, name, rest;
        std::vector<float> numbers;
    };

    void Read(std::string_view script);
    bool Act(const Order& order, ScriptedInput& input);
    /// Whether something of that name can be seen; with `place` also reached by a pointer there.
    bool Sees(const std::string& name, double now, Vector2* place = nullptr);
    /// Finds what should always be pressed, to be pressed before the present step.
    void LookForMore(double now);
    bool HoldKey(const Order& order, ScriptedInput& input);
    /// The steps of those who have a headset on.
    bool MoveBody(const Order& order);
    /// Types on a keyboard that can be seen: true when the text became steps of their own.
    bool TypeOnKeys(const Order& order);
    bool Drag(const Order& order, ScriptedInput& input);
    void Fail(std::string_view reason);

    std::deque<Order> m_steps;
    std::vector<std::string> m_always;
    std::optional<Order> m_between;
    /// When it looked for them last.
    double m_looked = 0;
    /// What was hidden, and until when it counts as that: each look costs.
    std::map<std::string, double> m_hidden;
    std::string m_failure;
    /// Frames into the present step, once its object was found.
    int m_frame = 0;
    /// When the present step began, and when it pressed.
    double m_since = -1, m_pressed = 0;
    Vector2 m_start;
};

}  // namespace engine::ui
