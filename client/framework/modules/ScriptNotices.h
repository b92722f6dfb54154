#pragma once

#include <span>
#include <string>

#include "engine/base/Asset.h"
#include "engine/scene/SceneObject.h"

namespace engine {
class Camera;
class Collider;
class RenderTexture;
namespace ui {
struct PointerData;
}
}  // namespace engine

namespace Telvo::APPFramework::Utility {

/// A component that hears of UI events on its object and below. They go to the nearest listener first, and
/// stop at the first that answers false.
class IUIEventListener {
public:
    virtual ~IUIEventListener() = default;
    virtual bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) = 0;
};

/// All that a script may hear, beside what every engine::Component does: frames, physics steps, focus, pause
/// and the end. A script overrides what it wants, and only that is told to it; what nobody overrides costs
/// nothing. While it is disabled, it hears of UI events and of what touches it, and of nothing else here.
///
/// This engine has no 2D physics, joints, character controllers or particles, no root motion and no inverse
/// kinematics, no immediate UI, no editor (resets, validation, gizmos) and no networking of its own, and an
/// object never loses its rectangle: those notices don't exist.
class ScriptNotices : public engine::Component, public IUIEventListener {
public:
    bool OnUIEventListener(const std::string&, engine::SceneObject&) override { return true; }

    // --- Something touches a collider of the object or of its rigid body; see engine::ContactListener.

    virtual void OnTriggerEnter(engine::Collider& /*other*/) {}
    virtual void OnTriggerStay(engine::Collider& /*other*/) {}
    virtual void OnTriggerExit(engine::Collider& /*other*/) {}
    virtual void OnContactEnter(engine::Collider& /*other*/) {}
    virtual void OnContactStay(engine::Collider& /*other*/) {}
    virtual void OnContactExit(engine::Collider& /*other*/) {}

    // --- A pointer on the object's collider, where the camera has a PhysicsRayCaster, or on its picture on a
    // canvas. Who takes presses, clicks or drags takes them from the objects above.

    virtual void OnPointerEnter(engine::ui::PointerData& /*data*/) {}
    /// Each frame from enter to exit.
    virtual void OnPointerOver() {}
    virtual void OnPointerExit(engine::ui::PointerData& /*data*/) {}
    virtual void OnPointerDown(engine::ui::PointerData& /*data*/) {}
    virtual void OnDrag(engine::ui::PointerData& /*data*/) {}
    /// Wherever the pointer is by now.
    virtual void OnPointerUp(engine::ui::PointerData& /*data*/) {}
    /// Let go over the same object.
    virtual void OnPointerClick(engine::ui::PointerData& /*data*/) {}

    // --- What cameras see; see engine::SightListener.

    virtual void OnBecameVisible() {}
    virtual void OnBecameInvisible() {}
    virtual void OnBeforeDrawn(engine::Camera& /*camera*/) {}
    virtual void OnSceneDrawn(engine::Camera& /*camera*/) {}

    // --- The camera on the object; see engine::CameraListener and engine::ImageHook.

    virtual void OnBeforeCulling() {}
    virtual void OnBeforeDrawing() {}
    virtual void OnAfterDrawing() {}
    /// Has to fill the destination.
    virtual void OnImage(const engine::Asset<engine::RenderTexture>& /*source*/,
                         const engine::Asset<engine::RenderTexture>& /*destination*/) {}

    // --- What is around the object; see engine::HierarchyListener.

    virtual void OnParentChanging() {}
    virtual void OnParentChanged() {}
    virtual void OnChildrenChanged() {}
    virtual void OnRectangleResized() {}
    virtual void OnGroupChanged() {}

    // --- The sound that passes the object, also on another thread: see engine::SoundFilter first.

    virtual void OnSound(std::span<float> /*samples*/, int /*channels*/) {}

    BOOST_DESCRIBE_CLASS(ScriptNotices, (engine::Component), (), (), ())
};

}  // namespace Telvo::APPFramework::Utility
