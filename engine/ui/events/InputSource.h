#pragma once

#include <string_view>
#include <vector>

#include "engine/base/Vector.h"
#include "engine/ui/events/KeyEvent.h"

namespace engine::ui {

enum class TouchPhase { Began, Moved, Stationary, Ended, Cancelled };

struct TouchPoint {
    int finger = 0;
    TouchPhase phase = TouchPhase::Began;
    Vector2 position;
};

/// The input that the event system reads in each frame. It comes from real devices, or from a test
/// (ScriptedInput).
class InputSource {
public:
    virtual ~InputSource() = default;

    /// Returns the position in pixels from the lower left. Without a mouse, it's outside the screen.
    virtual Vector2 MousePosition() const = 0;
    /// Returns whether a button is held: 0 is the left one, 1 the right one, 2 the middle one.
    virtual bool ButtonHeld(int button) const = 0;
    /// Returns whether the button was pressed in this frame, even if it's already released again.
    virtual bool ButtonWentDown(int button) const = 0;
    virtual bool ButtonWentUp(int button) const = 0;
    /// Returns how many steps the wheel was turned in this frame. y is positive if it was turned away from
    /// the user.
    virtual Vector2 Scroll() const = 0;
    /// Returns an entry for each finger on the screen, and for those that were lifted in this frame.
    virtual const std::vector<TouchPoint>& Touches() const = 0;
    /// Returns the keys pressed in this frame, in order, including key repeats.
    virtual const std::vector<KeyEvent>& Keys() const = 0;

    /// Returns whether a tap began in this frame, with the left mouse button or with a finger.
    bool TapBegan() const;
    /// Returns where the user taps: the position of a finger that touched the screen in this frame, else that
    /// of the first finger, else that of the mouse.
    Vector2 TapPosition() const;

    /// Returns the current source. Until one is set, that's a source without any input.
    static InputSource& Current();
    /// Sets the current source; null removes it. The caller must keep the source alive until it's removed.
    static void SetCurrent(InputSource* source);
};

/// Input that is set through function calls, for example by tests and by ui::Robot. All calls take effect in
/// the next frame.
class ScriptedInput : public InputSource {
public:
    void MoveMouse(Vector2 position) { m_next.mouse = position; }
    void PressButton(int button = 0);
    void ReleaseButton(int button = 0);
    void Wheel(Vector2 steps) { m_next.scroll += steps; }
    void Touch(int finger, TouchPhase phase, Vector2 position);
    void TypeKey(KeyCode code, uint32_t modifiers = NoModifier, char32_t character = 0);
    /// Presses or releases a key. In this class, only a press has an effect: it adds a key event. Subclasses
    /// can also remember which keys are held.
    virtual void SetKey(KeyCode key, bool down, uint32_t modifiers = NoModifier, char32_t character = 0) {
        if (down) TypeKey(key, modifiers, character);
    }
    /// Types a text, with one key event for each character.
    void Type(std::string_view text);

    /// Starts a new frame. Its input is everything that was set since the last call of BeginFrame().
    void BeginFrame();

    Vector2 MousePosition() const override { return m_now.mouse; }
    bool ButtonHeld(int button) const override { return m_now.held >> button & 1; }
    bool ButtonWentDown(int button) const override { return m_now.down >> button & 1; }
    bool ButtonWentUp(int button) const override { return m_now.up >> button & 1; }
    Vector2 Scroll() const override { return m_now.scroll; }
    const std::vector<TouchPoint>& Touches() const override { return m_now.touches; }
    const std::vector<KeyEvent>& Keys() const override { return m_now.keys; }

private:
    struct State {
        Vector2 mouse{-1, -1}, scroll;
        uint32_t held = 0, down = 0, up = 0;
        std::vector<TouchPoint> touches;
        std::vector<KeyEvent> keys;
    };
    State m_now, m_next;
};

}  // namespace engine::ui
