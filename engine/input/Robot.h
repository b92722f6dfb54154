#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Vector.h"

namespace engine::ui {

class ScriptedInput;

/// Runs a script that uses the client as a user would. Each line of the script is a step. Most steps name an
/// object:
///
///     wait Confirm            waits until the object is visible
///     press Confirm           clicks the object as soon as it's visible and nothing covers it
///     hold Confirm 1.5        the same, but releases the object after 1.5 seconds
///     hold Stick 0 90 2       drags it 0 pixels to the right and 90 up, and releases it after 2 seconds
///     key W 2                 holds a key for 2 seconds: a letter, a digit or a name of KeyCode
///     type Phone 13800138000  clicks a text field and types at the end of its text
///     drag Friends 0 300      drags the object 0 pixels to the right and 300 up
///     list                    prints all visible controls and texts
///     picture talk.png        saves a picture of the screen
///     always Agree            from here on, presses the object whenever that's possible, between other steps
///
/// In a headset, these steps use the laser of the right hand, and "type" presses the keys of the on-screen
/// keyboard. That keyboard has to be open: before the first "type", use "press Phone" and "wait Space". The
/// following steps need a headset:
///
///     turn Head 90 -10        turns the head 90 degrees to the right and 10 up
///     move Head 0 -0.5 0      moves the head or a hand: metres to the right, up and ahead
///     aim LeftHand Lamp       points a hand at an object, and keeps it there
///     button GraspLeft 1.5    holds a controller's button for 1.5 seconds
///     hands away              switches the controllers off; "hands back" switches them on
///
/// An object is found by its name or by a path of names, such as "Login/Confirm". It must be on a canvas or,
/// in the world, have a collider. If a step isn't possible within half a minute, the script ends, and
/// Failure() says what was in the way.
class Robot {
public:
    /// Reads the script. `usualSteps`: steps to run before it, unless the script's first line is "alone".
    /// Throws an InvalidArgumentError that names the first line that isn't a valid step.
    explicit Robot(std::string_view script, std::string_view usualSteps = {});

    /// Runs the current step for one frame. Call this once a frame.
    void Update();
    bool Done() const { return m_steps.empty(); }
    /// Call this when the application ends. If steps are left by then, the script has failed, and Failure()
    /// says so.
    void End();
    /// Returns which step has failed and why, or an empty string if none has.
    const std::string& Failure() const { return m_failure; }

    /// Returns a line for each visible control and text, in drawing order: its path, type and text.
    static std::string ListControls();

private:
    struct ScriptStep {
        /// Number of the line in the script, or 0 for a press that an "always" step has caused.
        int line;
        /// The first two words of the line. `rest`: everything after them, numbers as well.
        std::string verb, name, rest;
        std::vector<float> numbers;
    };

    void ParseScript(std::string_view script);
    static ScriptStep ParseStep(std::string_view line, int lineNumber);

    void CheckAlwaysSteps(double now);
    bool Sees(const std::string& name, double now);
    bool CanPress(const std::string& name, double now, Vector2& position);

    // The functions that run a step are called once a frame, until they return true: the step is done then.
    bool RunStep(const ScriptStep& step, ScriptedInput& input);
    bool SavePicture(const ScriptStep& step);
    bool HoldButton(const ScriptStep& step, const std::function<void(bool down)>& setDown);
    bool RunHeadsetStep(const ScriptStep& step);
    bool RunPointerStep(const ScriptStep& step, ScriptedInput& input);
    bool Drag(const ScriptStep& step, ScriptedInput& input);

    bool TypeText(const ScriptStep& step, ScriptedInput& input);
    bool TypeOnScreenKeyboard(const ScriptStep& step);
    void Fail(std::string_view reason);

    /// The steps that are left, beginning with the current one.
    std::deque<ScriptStep> m_steps;
    /// The object names of the "always" steps.
    std::vector<std::string> m_alwaysNames;
    /// The press for an "always" step that is running at the moment, before the current step continues.
    std::optional<ScriptStep> m_alwaysPress;
    /// When CheckAlwaysSteps() last looked for objects, in seconds of unscaled time.
    double m_lastAlwaysCheck = 0;
    /// For each object name, the time until which Sees() and CanPress() return false without checking again.
    /// Set when the object wasn't visible, because checking is slow.
    std::map<std::string, double> m_hiddenUntil;
    std::string m_failure;
    /// Number of frames since the current step found its object; 0 while it's still searching.
    int m_stepFrame = 0;
    /// Time at which the current step began; -1 between two steps.
    double m_stepBegin = -1;
    /// Time at which the step pressed its object or key.
    double m_pressTime = 0;
    /// Where on the screen the step presses its object.
    Vector2 m_pressPosition;
};

}  // namespace engine::ui
