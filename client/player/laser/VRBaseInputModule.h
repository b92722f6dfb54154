#pragma once

#include "client/player/rig/LaserPointer.h"
#include "engine/ui/events/EventSystem.h"

namespace Telvo::VR {

/// The input module for laser pointers. Lets them point at, press and drag widgets and objects in the world,
/// several lasers at the same time.
///
/// In every frame it checks what each pointer hits, and whether the pointer's trigger is pulled. It notifies
/// interactable objects (Teleport), widgets (by the usual pointer events) and the mark at the end of the
/// pointer's ray (PointerEvent). A gaze without a trigger presses an object by resting on it for a while.
class VRBaseInputModule : public engine::ui::InputModule {
public:
    using GazeType = Teleport::GazeType;
    using SceneObject = engine::SceneObject;

    /// If true, lasers work like a mouse: a press is a click if it ends on the same target, however long it
    /// takes. If false, every short press is a click.
    bool OrbixMouseMode = false;
    /// Whether widgets receive pointer events. Interactable objects (Teleport) and the marks at the ends of
    /// the rays (PointerEvent) always receive them.
    bool SupportEventTrigger = true;
    /// Seconds for which a gaze must rest on a target to press it.
    float ReticleCountDownTime = 2;

    /// Returns the active input module for lasers in the loaded scenes, or null.
    static engine::Maybe<VRBaseInputModule> Instance();

    // --- Whether the trigger of a pointer was pulled in this frame, is held, or was released in this frame

    virtual bool GetTriggerPressDown(GazeType type) const;
    virtual bool GetTriggerPress(GazeType type) const;
    virtual bool GetTriggerPressUp(GazeType type) const;

    virtual void OnAddLaserPointer(LaserPointer&) {}
    /// Ends every press, drag and hover of the pointer, without a click. Also called while the pointer's ray
    /// is disabled.
    virtual void OnRemoveLaserPointer(LaserPointer& pointer);
    virtual void OnLock(LaserPointer& pointer, SceneObject* target);

    void OnEnabled() override;
    void OnDisabled() override;
    void Deactivate() override;
    void Process() override;
    bool IsPointerOver(int pointer) const override;
    double ClickDelay() const override { return CLICK_TIME; }

    BOOST_DESCRIBE_CLASS(VRBaseInputModule, (engine::ui::InputModule),
                         (OrbixMouseMode, SupportEventTrigger, ReticleCountDownTime), (), ())

protected:
    /// Whether the distances of objects in the world are measured from the camera's near plane, like those of
    /// widgets. If false, they are measured from the camera itself.
    bool orbix2018OrLater = false;

    void SendEnter(SceneObject& object, engine::ui::PointerData& pointer) override;
    void SendExit(SceneObject& object, engine::ui::PointerData& pointer) override;

private:
    /// In seconds. `CLICK_TIME`: shortest time between a press and the report of its release, unless the user
    /// drags or presses again. `LongestClick`: how long a press can last to count as a click.
    static constexpr double CLICK_TIME = 0.2, LongestClick = 0.3;

    /// The state of a pointer's trigger: pulled in this frame, held, and released in this frame.
    struct Trigger {
        bool wentDown = false, isHeld = false, wentUp = false;
    };

    void Process(LaserPointer& pointer);
    void ProcessKeys();
    Trigger ReadTrigger(GazeType type) const;
    void CastRay(LaserPointer& pointer);
    void StayOnLockedObject(LaserPointer& pointer);
    void StayOnObject(LaserPointer& pointer);
    void UpdatePress(LaserPointer& pointer, const Trigger& trigger);

    bool CastGraphics(LaserPointer& pointer);
    void CastCanvas(LaserPointer& pointer, engine::ui::GraphicRayCaster& caster, bool isOverlay);
    void CastPhysics(LaserPointer& pointer);
    void AddHits(LaserPointer& pointer, float lead = 0);

    void UpdateHover(LaserPointer& pointer);
    void SendStay(LaserPointer& pointer, SceneObject* object, engine::Vector3 position);
    void SetInteractive(LaserPointer& pointer, SceneObject* object);
    static SceneObject* FindInteractive(SceneObject* object);

    void HandleTriggerDown(LaserPointer& pointer);
    static bool IsShortPress(const LaserPointer& pointer);
    void HandleTriggerUp(LaserPointer& pointer);
    void UpdateDrag(LaserPointer& pointer);
    void EndPressOfOtherObject(LaserPointer& pointer);
    SceneObject* SendPress(LaserPointer& pointer, SceneObject* target);
    void SendRelease(LaserPointer& pointer);
    void SendClick(LaserPointer& pointer);
    void BeginDrag(LaserPointer& pointer);
    void EndDrag(LaserPointer& pointer);
    void ClearPress(LaserPointer& pointer);
    void CancelPress(LaserPointer& pointer);

    /// What the last ray caster has found.
    std::vector<engine::ui::RaycastResult> m_results;
    /// The pointers that Process() handles in this frame.
    std::vector<engine::Ref<LaserPointer>> m_pointers;
    /// The kind of pointer whose events are being delivered.
    GazeType m_gazeType = GazeType::None;
};

}  // namespace Telvo::VR
