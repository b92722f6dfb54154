#include "engine/ui/events/InputSource.h"

#include <algorithm>

#include "engine/base/Text.h"

namespace engine::ui {

namespace {
InputSource* g_source = nullptr;
}

InputSource& InputSource::Current() {
    static ScriptedInput noInput;
    return g_source ? *g_source : noInput;
}

void InputSource::SetCurrent(InputSource* source) { g_source = source; }

namespace {

/// Returns the first finger that has touched the screen in this frame, which begins a tap. Null if there is
/// none.
const TouchPoint* FindNewFinger(const InputSource& source) {
    for (const TouchPoint& touch : source.Touches()) {
        if (touch.phase == TouchPhase::Began) return &touch;
    }
    return nullptr;
}

}  // namespace

bool InputSource::TapBegan() const { return ButtonWentDown(0) || FindNewFinger(*this); }

Vector2 InputSource::TapPosition() const {
    if (const TouchPoint* finger = FindNewFinger(*this)) return finger->position;
    return Touches().empty() ? MousePosition() : Touches().front().position;
}

void ScriptedInput::PressButton(int button) {
    m_next.held |= 1u << button;
    m_next.down |= 1u << button;
}

void ScriptedInput::ReleaseButton(int button) {
    m_next.held &= ~(1u << button);
    m_next.up |= 1u << button;
}

/// Sets what a finger does in the next frame. Only the last call for each finger counts.
void ScriptedInput::Touch(int finger, TouchPhase phase, Vector2 position) {
    const auto found = std::find_if(m_next.touches.begin(), m_next.touches.end(),
                                    [&](const TouchPoint& touch) { return touch.finger == finger; });
    if (found != m_next.touches.end())
        *found = {finger, phase, position};
    else
        m_next.touches.push_back({finger, phase, position});
}

void ScriptedInput::TypeKey(KeyCode code, uint32_t modifiers, char32_t character) {
    m_next.keys.push_back({code, character, modifiers});
}

void ScriptedInput::Type(std::string_view text) {
    for (const char32_t character : ToCodePoints(text)) TypeKey(KeyCode::None, NoModifier, character);
}

void ScriptedInput::BeginFrame() {
    m_now = m_next;

    // Held buttons and fingers, and the mouse position, also apply to the frames that follow. Everything else
    // happens in one frame only.
    m_next.down = m_next.up = 0;
    m_next.scroll = {};
    m_next.keys.clear();
    std::erase_if(m_next.touches, [](const TouchPoint& touch) {
        return touch.phase == TouchPhase::Ended || touch.phase == TouchPhase::Cancelled;
    });
    for (TouchPoint& touch : m_next.touches) touch.phase = TouchPhase::Stationary;
}

}  // namespace engine::ui
