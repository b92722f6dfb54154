#pragma once

#include <string>
#include <vector>

#include "client/player/rig/Teleport.h"
#include "engine/base/Event.h"
#include "engine/physics/Physics.h"
#include "engine/ui/events/PointerData.h"

namespace engine {
class Camera;
}
namespace Telvo::Zuzi::QEL::MetaCore {
class PlayerThirdCamera;
}

namespace Telvo::Zuzi::QEL::MetaCore::Event {

/// Raises events when pointers act on its object. Also raises onTriggerClick when the user taps the object's
/// own collider in the view of the third-person camera.
///
/// A tap is reported as soon as the finger touches the screen. Wait for the finger's release before you act
/// on a tap, since the finger may still begin to turn the view. Taps on canvases aren't reported.
///
///     lamp.AddComponent<TeleportEventListener>()->onTriggerClick += {&lamp, [&](GazeType) { Switch(); }};
class TeleportEventListener : public Teleport {
public:
    engine::Event<GazeType> onTriggerClick, onTriggerDown, onTriggerUp, onHoverEnter, onHoverExit;
    /// Bit mask of the layers whose colliders a tap can hit.
    uint32_t clickLayerMask = engine::layers::All;

    /// Names of objects on canvases that let taps through to the world.
    static const std::vector<std::string> ignoreRemoveRayCastObjName;
    /// Returns whether the mouse or the finger is over a canvas. Stores the position of the mouse or finger
    /// in `eventData`, and the canvas objects at this position in `raycastResults`.
    static bool IsClickOverUI(engine::ui::PointerData& eventData,
                              std::vector<engine::ui::RaycastResult>& raycastResults);
    /// Returns whether a single finger is on the screen and has touched a canvas in this frame. Unlike
    /// IsClickOverUI(), also counts the canvas objects that let taps through to the world. The client itself
    /// doesn't call this.
    static bool IsClickOverUI2();

    using Teleport::OnGazeEnter;
    using Teleport::OnGazeExit;
    bool OnGazeEnter(GazeType type) override;
    void OnGazeExit(GazeType type) override;
    void OnTriggerClick(GazeType type) override;
    void OnTriggerDown(GazeType type) override;
    void OnTriggerUp(GazeType type) override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TeleportEventListener, (Teleport),
                         (onTriggerClick, onTriggerDown, onTriggerUp, onHoverEnter, onHoverExit,
                          clickLayerMask),
                         (), ())

private:
    engine::Camera* FindThirdCamera();

    engine::Ref<PlayerThirdCamera> m_thirdCamera;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore::Event
