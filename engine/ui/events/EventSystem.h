#pragma once

#include <deque>
#include <vector>

#include "engine/ui/events/Handlers.h"
#include "engine/ui/events/PointerData.h"

namespace engine::ui {

/// Base class of modules that turn the input of a device into UI events. The event system uses one module at
/// a time. That module runs once per frame, before the frame callbacks.
class InputModule : public Component {
public:
    /// Returns whether the event system can use this module on the current device.
    virtual bool ShouldActivate() const { return ActiveAndEnabled(); }
    virtual void Activate() {}
    virtual void Deactivate() {}
    virtual void Process() = 0;
    /// Returns whether the mouse, finger or laser with this number is over an object that takes pointers.
    virtual bool IsPointerOver(int /*pointer*/) const { return false; }
    /// Returns how long after a press this module may wait before it reports the release and the click, in
    /// seconds.
    virtual double ClickDelay() const { return 0; }
    /// Returns whether the last press was probably meant for an object that the previous click had just
    /// closed. This happens when the user clicks several times quickly.
    virtual bool PressWasStale() const { return false; }

    BOOST_DESCRIBE_CLASS(InputModule, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    /// Sets the object that is under the pointer. The old object and its parents get Exit, the new one and
    /// its parents get Enter. Parents that both objects share get neither.
    void SetHovered(PointerData& pointer, SceneObject* target);
    virtual void SendEnter(SceneObject& object, PointerData& pointer);
    virtual void SendExit(SceneObject& object, PointerData& pointer);
};

/// Sends input to objects, and knows which object is selected. Only one event system is in use at a time.
class EventSystem : public Component {
public:
    /// Returns the event system that was enabled first; null if none is enabled.
    static Maybe<EventSystem> Current();

    /// A press becomes a drag when the pointer has moved this many pixels. After that, it's no longer a
    /// click, unless the pressed object is also the one that's dragged.
    float dragThreshold = 10;

    /// Returns the object that receives keys; null if nothing is selected.
    SceneObject* Selected() const { return m_selected.Get(); }
    /// Selects an object; null selects nothing. Notifies the old object first, then the new one.
    void SetSelected(SceneObject* object);
    /// Returns whether a text field is selected, so that keys are typed there.
    static bool IsTyping();

    /// Finds everything under a pointer, with all ray casters. The results are sorted from front to back:
    /// first by RayCaster::Priority(), which is highest for overlays, then by distance.
    void RaycastAll(const PointerData& pointer, std::vector<RaycastResult>& results) const;
    bool IsPointerOver(int pointer = PointerData::Mouse) const;

    /// Returns the input module in use; null if there is none. Other modules aren't used until this one is
    /// disabled.
    InputModule* ActiveModule() const { return m_module.Get(); }
    /// Lets the input module send the UI events of this frame. Called once per frame.
    void ProcessInput();

    BOOST_DESCRIBE_CLASS(EventSystem, (Component), (dragThreshold), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    void SwitchModule();

    Ref<SceneObject> m_selected;
    /// The input module in use; null if there is none.
    Ref<InputModule> m_module;
    /// Whether SetSelected() is notifying the old and the new object.
    bool m_isNotifying = false;
};

/// The input module for mouse, touchscreen and keyboard.
class StandardInputModule : public InputModule {
public:
    void Activate() override { m_pointers.clear(); }
    void Deactivate() override;
    void Process() override;
    bool IsPointerOver(int pointer) const override;
    bool PressWasStale() const override { return m_pressWasStale; }

    BOOST_DESCRIBE_CLASS(StandardInputModule, (InputModule), (), (), ())

protected:
    /// Cancels the click if the user switches to another window while a mouse button is held.
    void OnFocus(bool focused) override;

private:
    PointerData& FindOrAddPointer(int id, int button = 0);
    void MovePointer(PointerData& pointer, Vector2 position);
    bool IsStalePress(Vector2 place) const;
    void RecordClick(const Ref<SceneObject>& object, Vector2 place);
    void ProcessPress(PointerData& pointer);
    void ProcessRelease(PointerData& pointer);
    void ProcessDrag(PointerData& pointer);
    void ProcessMouse();
    void ProcessButton(int button, const PointerData& leftPointer);
    void ProcessTouches();
    void ProcessKeys();

    /// A deque, so that pointers stay at the same address when others are added: handlers keep references to
    /// them.
    std::deque<PointerData> m_pointers;
    std::vector<RaycastResult> m_results;
    /// The event system that was current when this frame began. A handler may disable it during the frame,
    /// and then Current() returns another one.
    EventSystem* m_system = nullptr;
    /// The pointer for which ProcessRelease() is running; null if there is none.
    const PointerData* m_releasing = nullptr;
    struct Click {
        Ref<SceneObject> object;
        Vector2 place;
        double time = 0;
        uint64_t frame = 0;
    };
    /// The last click. A press for which IsStalePress() is true only renews `time` and `frame`, so that the
    /// following quick presses count as stale, too.
    Click m_clicked;
    bool m_pressWasStale = false;
};

}  // namespace engine::ui
