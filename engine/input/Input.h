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

/// Where a tracked device is, relative to the rig that carries it.
struct TrackedPose {
    Vector3 position;
    Quaternion rotation;
};

struct Gyroscope {
    bool present = false, enabled = false;
    /// Seconds between two readings.
    float interval = 0.05f;
    Quaternion attitude;
};

/// Everything a user can do with hands, fingers and head, from one device that the desktop, a script or a
/// test feeds.
///
/// What it is told holds from the next frame on, so that "went down" is true for exactly one frame and for
/// every reader. Mouse, touches and typed text are those of the event system's source.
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

    /// Buttons with a name, such as "SelectLeft". False for an unknown one.
    bool NamedHeld(std::string_view button) const { return m_buttons.held.contains(button); }
    bool NamedWentDown(std::string_view button) const { return m_buttons.down.contains(button); }
    bool NamedWentUp(std::string_view button) const { return m_buttons.up.contains(button); }
    /// -1 to 1, 0 for an unknown one. "Mouse X", "Mouse Y" and "Mouse ScrollWheel" are what the mouse did in
    /// this frame: a twentieth of a pixel's move, and a tenth of a wheel's step.
    float Axis(std::string_view name) const;
    /// The names of connected controllers; changes while the client runs.
    const std::vector<std::string>& Controllers() const { return m_controllers; }
    /// None while the device isn't tracked.
    std::optional<TrackedPose> Tracked(TrackedNode node) const;
    Gyroscope gyroscope;

    // --- Feeding

    /// Also types the character, when there is one.
    void SetKey(ui::KeyCode key, bool down, uint32_t modifiers = ui::NoModifier,
                char32_t character = 0) override;
    void SetNamed(const std::string& button, bool down);
    void SetAxis(const std::string& name, float value) { m_axes[name] = value; }
    void SetControllers(std::vector<std::string> names) { m_controllers = std::move(names); }
    void SetTracked(TrackedNode node, std::optional<TrackedPose> pose) { m_tracked[node] = pose; }

    /// Begins a frame.
    void Step();

private:
    template <typename T>
    struct Pressed {
        std::set<T, std::less<>> held, down, up;
    };
    using Keys = std::set<int>;

    Keys m_held, m_down, m_up, m_nextDown, m_nextUp;
    Pressed<std::string> m_buttons, m_nextButtons;
    std::map<std::string, float, std::less<>> m_axes;
    std::vector<std::string> m_controllers;
    std::map<TrackedNode, std::optional<TrackedPose>> m_tracked;
    Vector2 m_mouse, m_moved;
};

namespace input {

/// Feeds the device from the window, when there is one, and makes it the event system's source.
void Start(Application& application);

}  // namespace input

}  // namespace engine
