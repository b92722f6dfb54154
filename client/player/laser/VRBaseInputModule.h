#pragma once

#include "client/player/rig/LaserPointer.h"
#include "engine/ui/events/EventSystem.h"

namespace Telvo::VR {

/// Lets every laser point, press and drag, on widgets and on things in the world, all at once.
///
/// Once a frame it asks each pointer what it meets, and each pointer's trigger whether it is pulled. What is
/// under it hears of that in three ways: interactables (Teleport), widgets by the usual pointer events, and
/// the pointer's own mark. A gaze without a trigger presses what it stays on for a while.
class VRBaseInputModule : public engine::ui::InputModule {
public:
    using GazeType = Teleport::GazeType;
    using SceneObject = engine::SceneObject;

    /// Presses and drags as a mouse does: a press that moves off its target is no click.
    bool OrbixMouseMode = false;
    /// Widgets hear of it too.
    bool SupportEventTrigger = true;
    /// Seconds on one target until a gaze presses it.
    float ReticleCountDownTime = 2;

    /// The active one of the loaded scenes.
    static engine::Maybe<VRBaseInputModule> Instance();

    // --- The trigger of a source: went down in this frame, is held, went up in this frame

    virtual bool GetTriggerPressDown(GazeType type) const;
    virtual bool GetTriggerPress(GazeType type) const;
    virtual bool GetTriggerPressUp(GazeType type) const;

    virtual void OnAddLaserPointer(LaserPointer&) {}
    /// Lets go of all that it pressed, held or met.
    virtual void OnRemoveLaserPointer(LaserPointer& pointer);
    virtual void OnLock(LaserPointer& pointer, SceneObject* target);

    void OnEnabled() override;
    void OnDisabled() override;
    void Deactivate() override;
    void Process() override;
    bool IsPointerOver(int pointer) const override;
    double PressPause() const override { return CLICK_TIME; }

    BOOST_DESCRIBE_CLASS(VRBaseInputModule, (engine::ui::InputModule),
                         (OrbixMouseMode, SupportEventTrigger, ReticleCountDownTime), (), ())

protected:
    /// Distances to things count from the camera's near plane, as those to widgets do.
    bool orbix2018OrLater = false;

    void Enter(SceneObject& object, engine::ui::PointerData& pointer) override;
    void Exit(SceneObject& object, engine::ui::PointerData& pointer) override;

private:
    /// Seconds after a press until its release is told, and up to which one is a click.
    static constexpr double CLICK_TIME = 0.2, LongestClick = 0.3;

    void Process(LaserPointer& pointer);
    void ProcessKeys();

    /// True when a canvas lies over all things there: nothing behind it is met.
    bool CastGraphics(LaserPointer& pointer);
    void CastPhysics(LaserPointer& pointer);
    /// Takes over the last results: the nearest one of all is the target. A later one has to be nearer by more
    /// than the lead, in metres.
    void Keep(LaserPointer& pointer, float lead = 0);

    void EnterAndExit(LaserPointer& pointer);
    void Stay(LaserPointer& pointer, SceneObject* object, engine::Vector3 position);
    void SetInteractive(LaserPointer& pointer, SceneObject* object);
    static SceneObject* FindInteractive(SceneObject* object);

    void TriggerDown(LaserPointer& pointer);
    void TriggerUp(LaserPointer& pointer);
    void Drag(LaserPointer& pointer);
    SceneObject* PressDown(LaserPointer& pointer, SceneObject* target);
    void PressUp(LaserPointer& pointer);
    void Click(LaserPointer& pointer);
    void BeginDrag(LaserPointer& pointer);
    void EndDrag(LaserPointer& pointer);
    void Forget(LaserPointer& pointer);
    /// Without a click and without a drop.
    void LetGo(LaserPointer& pointer);

    std::vector<engine::ui::RaycastResult> m_results;
    std::vector<engine::Ref<LaserPointer>> m_pointers;
    /// Whose events are being delivered.
    GazeType m_source = GazeType::None;
};

}  // namespace Telvo::VR
