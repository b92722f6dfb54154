#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/Quaternion.h"
#include "engine/ui/events/InputSource.h"

namespace engine {

class Application;

BOOST_DEFINE_ENUM_CLASS(TrackedNode, Head, LeftHand, RightHand)

/// Position and rotation of the head or a hand, relative to the player's rig, which carries the camera.
struct TrackedPose {
    Vector3 position;
    Quaternion rotation;
};

struct Gyroscope {
    bool present = false, enabled = false;
    /// Seconds between two measurements.
    float interval = 0.05f;
    Quaternion attitude;
};

/// The state of all input devices: keyboard, mouse, touchscreen, game pads, and the tracked head and hands.
/// The window, a script or a test sets it.
///
/// Changes of keys and buttons take effect when the next frame begins. So KeyWentDown(), for example, is true
/// during exactly one frame, whichever code asks. The base class holds the mouse, the touches and the typed
/// text, because the event system reads them there.
///
///     if (Input::Get().KeyWentDown(ui::KeyCode::Space)) Jump();
///     const float turn = Input::Get().Axis("ThumbstickXRight");
class Input : public ui::ScriptedInput {
public:
    static Input& Get();

    // --- Reading

    bool KeyHeld(ui::KeyCode key) const { return m_held.contains(static_cast<int>(key)); }
    bool KeyWentDown(ui::KeyCode key) const { return m_down.contains(static_cast<int>(key)); }
    bool KeyWentUp(ui::KeyCode key) const { return m_up.contains(static_cast<int>(key)); }

    /// The next three functions are for buttons with a name, such as "SelectLeft". They return false if the
    /// name is unknown.
    bool NamedButtonHeld(std::string_view button) const { return m_buttons.held.contains(button); }
    bool NamedButtonWentDown(std::string_view button) const { return m_buttons.down.contains(button); }
    bool NamedButtonWentUp(std::string_view button) const { return m_buttons.up.contains(button); }
    /// Returns the value of an axis, from -1 to 1, or 0 if the name is unknown. "Mouse X", "Mouse Y" and
    /// "Mouse ScrollWheel" return how far the mouse or its wheel has moved in this frame, in units of 20
    /// pixels or 10 steps. These values can be larger than 1.
    float Axis(std::string_view name) const;
    /// Returns the names of the controllers that are connected at the moment.
    const std::vector<std::string>& Controllers() const { return m_controllers; }
    /// Returns the pose of the head or a hand, or `std::nullopt` while that device isn't tracked.
    std::optional<TrackedPose> PoseOf(TrackedNode node) const;
    Gyroscope gyroscope;

    // --- Supplying input

    /// Presses or releases a key in the next frame. A press also types `character`, unless it's 0.
    void SetKey(ui::KeyCode key, bool down, uint32_t modifiers = ui::NoModifier,
                char32_t character = 0) override;
    void SetNamedButton(const std::string& button, bool down);
    void SetAxis(const std::string& name, float value) { m_axes[name] = value; }
    void SetControllers(std::vector<std::string> names) { m_controllers = std::move(names); }
    void SetPose(TrackedNode node, std::optional<TrackedPose> pose) { m_tracked[node] = pose; }

    /// Begins a frame: applies everything that was set since the last call.
    void BeginFrame();

private:
    template <typename T>
    struct Pressed {
        std::set<T, std::less<>> held, down, up;
    };
    using Keys = std::set<int>;

    /// Keys by their KeyCode. `m_down` and `m_up`: those that were pressed or released in this frame.
    /// `m_nextDown` and `m_nextUp`: those that will count as such in the next frame.
    Keys m_held, m_down, m_up, m_nextDown, m_nextUp;
    /// The same for the buttons with names.
    Pressed<std::string> m_buttons, m_nextButtons;
    std::map<std::string, float, std::less<>> m_axes;
    std::vector<std::string> m_controllers;
    std::map<TrackedNode, std::optional<TrackedPose>> m_tracked;
    /// Position of the mouse at the last BeginFrame(), and how far it had moved since the frame before.
    Vector2 m_lastMousePosition, m_mouseMovement;
};

namespace input {

/// Makes Input the event system's input source, and updates it in every frame from now on. If there's a
/// window, its events are read first.
void Start(Application& application);

}  // namespace input

}  // namespace engine
