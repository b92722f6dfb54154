#pragma once

#include <deque>
#include <vector>

#include "engine/ui/events/Handlers.h"
#include "engine/ui/events/PointerData.h"

namespace engine::ui {

/// Turns a device into events. The module of the event system's choice runs once a frame, before the frame
/// callbacks.
class InputModule : public Component {
public:
    /// Whether it has anything to do on this device.
    virtual bool ShouldActivate() const { return ActiveAndEnabled(); }
    virtual void Activate() {}
    virtual void Deactivate() {}
    virtual void Process() = 0;
    /// Whether this finger or laser is over something that takes pointers.
    virtual bool IsPointerOver(int /*pointer*/) const { return false; }
    /// Seconds after a press until the next one counts.
    virtual double PressPause() const { return 0; }
    /// Whether the last press is one of several quick clicks of which the first has closed what was there.
    virtual bool CameLate() const { return false; }

    BOOST_DESCRIBE_CLASS(InputModule, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    /// Tells every object from the old and the new one up to what they have in common, which hears nothing.
    void Hover(PointerData& pointer, SceneObject* target);
    virtual void Enter(SceneObject& object, PointerData& pointer);
    virtual void Exit(SceneObject& object, PointerData& pointer);
};

/// Where pointers, keys and the selected object meet. One is current at a time.
class EventSystem : public Component {
public:
    /// The first enabled one; none when there is none.
    static Maybe<EventSystem> Current();

    /// Pixels that a press may move and still be a click.
    float dragThreshold = 10;

    /// The object that keys go to.
    SceneObject* Selected() const { return m_selected.Get(); }
    /// Tells the old one, then the new one. None selects nothing.
    void SetSelected(SceneObject* object);
    /// Keys go to a text field.
    static bool IsTyping();

    /// Everything under a pointer, over all ray casters: overlays first, then by distance, then topmost
    /// first.
    void CastAll(const PointerData& pointer, std::vector<RaycastResult>& results) const;
    bool IsPointerOver(int pointer = PointerData::Mouse) const;

    /// The one module that acts; others wait until it is disabled.
    InputModule* ActiveModule() const { return m_module.Get(); }
    /// Once a frame.
    void Step();

    BOOST_DESCRIBE_CLASS(EventSystem, (Component), (dragThreshold), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    Ref<SceneObject> m_selected;
    Ref<InputModule> m_module;
    bool m_selecting = false;
};

/// Mouse, touches and keys.
class StandardInputModule : public InputModule {
public:
    void Activate() override { m_pointers.clear(); }
    void Deactivate() override;
    void Process() override;
    bool IsPointerOver(int pointer) const override;
    bool CameLate() const override { return m_cameLate; }

    BOOST_DESCRIBE_CLASS(StandardInputModule, (InputModule), (), (), ())

protected:
    /// Who turns to another window with a button held hasn't clicked.
    void OnFocus(bool focused) override;

private:
    PointerData& Pointer(int id, int button = 0);
    void Aim(PointerData& pointer, Vector2 position);
    /// Whether a press there is meant for what was clicked before, and has just gone.
    bool IsLate(Vector2 place) const;
    void KeepClick(const Ref<SceneObject>& object, Vector2 place);
    void Press(PointerData& pointer);
    void Release(PointerData& pointer);
    void Drag(PointerData& pointer);
    void ProcessMouse();
    /// Of the mouse, at this place of the first one's pointer.
    void ProcessButton(int button, const PointerData& first);
    void ProcessTouches();
    void ProcessKeys();

    /// Places stay, since receivers hold on to their pointer while others join.
    std::deque<PointerData> m_pointers;
    std::vector<RaycastResult> m_results;
    /// The one that this frame's events belong to. A receiver may switch it off, so that it is no longer the
    /// current one.
    EventSystem* m_system = nullptr;
    const PointerData* m_releasing = nullptr;
    struct Click {
        Ref<SceneObject> object;
        Vector2 place;
        double time = 0;
        uint64_t frame = 0;
    };
    /// The last one, with the time of those that came late.
    Click m_clicked;
    bool m_cameLate = false;
};

}  // namespace engine::ui
