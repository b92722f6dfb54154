#include "engine/input/Input.h"

#include <algorithm>

#include "engine/input/TrackedObject.h"
#include "engine/input/WindowEvents.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

Input& Input::Get() {
    static Input input;
    return input;
}

float Input::Axis(std::string_view name) const {
    constexpr float UnitsPerPixel = 0.05f, UnitsPerWheelStep = 0.1f;
    if (name == "Mouse X") return m_mouseMovement.x * UnitsPerPixel;
    if (name == "Mouse Y") return m_mouseMovement.y * UnitsPerPixel;
    if (name == "Mouse ScrollWheel") return Scroll().y * UnitsPerWheelStep;

    const auto found = m_axes.find(name);
    return found == m_axes.end() ? 0 : std::clamp(found->second, -1.0f, 1.0f);
}

std::optional<TrackedPose> Input::PoseOf(TrackedNode node) const {
    const auto found = m_tracked.find(node);
    return found == m_tracked.end() ? std::nullopt : found->second;
}

void Input::SetKey(ui::KeyCode key, bool down, uint32_t modifiers, char32_t character) {
    if (key == ui::KeyCode::None) return;
    if (down) {
        m_nextDown.insert(static_cast<int>(key));
        TypeKey(key, modifiers, character);
    } else {
        m_nextUp.insert(static_cast<int>(key));
    }
}

/// Presses or releases a button in the next frame.
void Input::SetNamedButton(const std::string& button, bool down) {
    (down ? m_nextButtons.down : m_nextButtons.up).insert(button);
}

namespace {

/// Updates the state of keys or buttons for a new frame. `nextDown` and `nextUp`: those that were pressed or
/// released since the last frame. A key that was pressed and released again is then in both `down` and `up`,
/// and stays in `held` until the next frame.
template <typename Set>
void Advance(Set& held, Set& down, Set& up, Set& nextDown, Set& nextUp) {
    const bool isUnchanged = down.empty() && up.empty() && nextDown.empty() && nextUp.empty();
    if (isUnchanged) return;

    // Keys that were both pressed and released in the last frame are still in `held`.
    for (const auto& key : up) held.erase(key);

    down.clear();
    for (const auto& key : nextDown) {
        // The system also reports a key as pressed while it's held. Ignore these repetitions.
        const bool isNewPress = held.insert(key).second;
        if (isNewPress) down.insert(key);
    }

    up.clear();
    for (const auto& key : nextUp) {
        if (!held.contains(key)) continue;
        up.insert(key);
        // A key that was also pressed in this frame stays in `held` until the next one.
        if (!down.contains(key)) held.erase(key);
    }

    nextDown.clear();
    nextUp.clear();
}

}  // namespace

void Input::BeginFrame() {
    ScriptedInput::BeginFrame();  // updates MousePosition(), touches and typed text
    Advance(m_held, m_down, m_up, m_nextDown, m_nextUp);
    Advance(m_buttons.held, m_buttons.down, m_buttons.up, m_nextButtons.down, m_nextButtons.up);

    m_mouseMovement = MousePosition() - m_lastMousePosition;
    m_lastMousePosition = MousePosition();
}

namespace input {

void Start(Application& application) {
    ComponentType::Register<TrackedObject>();
    ui::InputSource::SetCurrent(&Input::Get());
    application.AddStep(FrameMoment::Devices, [&application] {
        ReadWindowEvents(application, Input::Get());
        Input::Get().BeginFrame();
    });
}

}  // namespace input

}  // namespace engine
