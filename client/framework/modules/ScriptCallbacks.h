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

/// Interface for components that receive the UI events of their object and of all objects below it. An event
/// goes to the nearest listener first. If a listener returns false, those above it don't get the event.
class IUIEventListener {
public:
    virtual ~IUIEventListener() = default;
    virtual bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) = 0;
};

/// Callbacks for scripts, in addition to those of engine::Component for frames, physics steps, focus, pause
/// and the end of the application. A script gets only the callbacks that it overrides; the others cost
/// nothing. A disabled script still gets UI events and contacts with colliders, but none of the other
/// callbacks below.
///
/// There are no callbacks for 2D physics, joints, character controllers, particles, root motion, inverse
/// kinematics, immediate-mode UI, editors (reset, validation, gizmos) or networking, because the engine
/// doesn't have these. There's none for the removal of an object's rectangle either, since that never
/// happens.
class ScriptCallbacks : public engine::Component, public IUIEventListener {
public:
    bool OnUIEventListener(const std::string&, engine::SceneObject&) override { return true; }

    // --- Contacts with a collider of the object or of its rigid body; see engine::ContactListener.

    virtual void OnTriggerEnter(engine::Collider& /*other*/) {}
    virtual void OnTriggerStay(engine::Collider& /*other*/) {}
    virtual void OnTriggerExit(engine::Collider& /*other*/) {}
    virtual void OnContactEnter(engine::Collider& /*other*/) {}
    virtual void OnContactStay(engine::Collider& /*other*/) {}
    virtual void OnContactExit(engine::Collider& /*other*/) {}

    // --- Pointer events. The pointer must be on the object's collider, if the camera has a PhysicsRayCaster,
    // or on its graphic on a canvas. A script that overrides callbacks for presses, clicks or drags keeps
    // these events from the objects above.

    virtual void OnPointerEnter(engine::ui::PointerData& /*data*/) {}
    /// Called in every frame between OnPointerEnter() and OnPointerExit().
    virtual void OnPointerOver() {}
    virtual void OnPointerExit(engine::ui::PointerData& /*data*/) {}
    virtual void OnPointerDown(engine::ui::PointerData& /*data*/) {}
    virtual void OnDrag(engine::ui::PointerData& /*data*/) {}
    /// Called on the object that was pressed, wherever the pointer is when it's released.
    virtual void OnPointerUp(engine::ui::PointerData& /*data*/) {}
    /// Called if the pointer is released on the same object on which it was pressed.
    virtual void OnPointerClick(engine::ui::PointerData& /*data*/) {}

    // --- Visibility of the object, and cameras that draw it; see engine::VisibilityListener.

    virtual void OnBecameVisible() {}
    virtual void OnBecameInvisible() {}
    virtual void OnBeforeDrawn(engine::Camera& /*camera*/) {}
    virtual void OnSceneDrawn(engine::Camera& /*camera*/) {}

    // --- Drawing by the camera on the same object; see engine::CameraListener and engine::ImageHook.

    virtual void OnBeforeCulling() {}
    virtual void OnBeforeDrawing() {}
    virtual void OnAfterDrawing() {}
    /// Called to change the camera's finished frame. Must draw the changed `source` to the whole
    /// `destination`.
    virtual void OnImage(const engine::Asset<engine::RenderTexture>& /*source*/,
                         const engine::Asset<engine::RenderTexture>& /*destination*/) {}

    // --- Changes of the object's parent, children and rectangle; see engine::HierarchyListener.

    virtual void OnParentChanging() {}
    virtual void OnParentChanged() {}
    virtual void OnChildrenChanged() {}
    virtual void OnRectangleResized() {}
    virtual void OnGroupChanged() {}

    // --- Sound of the AudioSource or AudioListener on the object. May be called on another thread, so read
    // engine::SoundFilter first.

    virtual void OnSound(std::span<float> /*samples*/, int /*channels*/) {}

    BOOST_DESCRIBE_CLASS(ScriptCallbacks, (engine::Component), (), (), ())
};

}  // namespace Telvo::APPFramework::Utility
