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

/// What the event system reads in each frame. The input devices implement it; so does a script.
class InputSource {
public:
    virtual ~InputSource() = default;

    /// In pixels from the lower left; outside the screen when there is no mouse.
    virtual Vector2 MousePosition() const = 0;
    /// 0 left, 1 right, 2 middle.
    virtual bool ButtonHeld(int button) const = 0;
    /// In this frame, even when the button is up again.
    virtual bool ButtonWentDown(int button) const = 0;
    virtual bool ButtonWentUp(int button) const = 0;
    /// Steps of the wheel in this frame; y is positive away from the user.
    virtual Vector2 Scroll() const = 0;
    /// One entry for each finger, also in the frame in which it left.
    virtual const std::vector<TouchPoint>& Touches() const = 0;
    /// In the order pressed, repeats included.
    virtual const std::vector<KeyEvent>& Keys() const = 0;

    /// A tap began in this frame: with the mouse's left button or a finger.
    bool TapBegan() const;
    /// Of the finger that has just come down, else of the first one, else of the mouse.
    Vector2 TapPosition() const;

    /// Never none: a source without any input stands in until one is set.
    static InputSource& Current();
    /// None takes it away again. The caller keeps the source alive.
    static void SetCurrent(InputSource* source);
};

/// Made-up input for tests and the robot. What it is told holds from the next frame on.
class ScriptedInput : public InputSource {
public:
    void MoveMouse(Vector2 position) { m_next.mouse = position; }
    void Press(int button = 0);
    void Release(int button = 0);
    void Wheel(Vector2 steps) { m_next.scroll += steps; }
    void Touch(int finger, TouchPhase phase, Vector2 position);
    void Key(KeyCode code, uint32_t modifiers = NoModifier, char32_t character = 0);
    /// A key that stays down until it's let go. Here only its press counts.
    virtual void SetKey(KeyCode key, bool down, uint32_t modifiers = NoModifier, char32_t character = 0) {
        if (down) Key(key, modifiers, character);
    }
    /// One key event for each character.
    void Type(std::string_view text);

    /// Begins a frame with what it was told since the last one.
    void Step();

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
