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

/// Tells others what pointers do to its object, and hears taps on the object's own collider through the
/// third-person camera.
///
/// A tap counts when the finger goes down, unless it is on a canvas. What acts on it should wait for the
/// release: the finger may yet turn the view.
///
///     lamp.AddComponent<TeleportEventListener>()->onTriggerClick += {&lamp, [&](GazeType) { Switch(); }};
class TeleportEventListener : public Teleport {
public:
    engine::Event<GazeType> onTriggerClick, onTriggerDown, onTriggerUp, onHoverEnter, onHoverExit;
    /// A bit for each layer on which a tap may meet something.
    uint32_t clickLayerMask = engine::layers::All;

    /// Objects with these names let taps through to the world.
    static const std::vector<std::string> ignoreRemoveRayCastObjName;
    /// Whether the mouse, or the finger that stands for it, is over a canvas. Both arguments are filled.
    static bool IsClickOverUI(engine::ui::PointerData& eventData,
                              std::vector<engine::ui::RaycastResult>& raycastResults);
    /// Whether the only finger has just come down on a canvas.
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
    /// None while there is no rig with one.
    engine::Camera* ClickCamera();

    engine::Ref<PlayerThirdCamera> playerThirdCamerapri;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore::Event
