#pragma once

#include <cstdint>
#include <span>

#include "engine/render/Geometry.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Camera;
class RenderTexture;
struct View;

/// Callbacks for components on a camera's object, called whenever that camera draws.
class CameraListener : public Listener {
public:
    /// Called before the camera determines what is in view. The camera may still be moved here.
    virtual void OnBeforeCulling() {}
    virtual void OnBeforeDrawing() {}
    /// Called when everything is drawn, but before any ImageHook has processed the frame.
    virtual void OnAfterDrawing() {}
};

/// Tells a component when its object becomes visible or invisible, and when cameras draw. Call Join() in the
/// component's OnJoin(), and Leave() in its OnLeave().
///
/// An object is visible while its renderer is in the view of an enabled camera, even if that camera's frame
/// isn't shown anywhere.
class VisibilityListener {
public:
    virtual ~VisibilityListener() = default;

    virtual void OnBecameVisible() {}
    virtual void OnBecameInvisible() {}
    /// Called when a camera is about to draw the object's renderer.
    virtual void OnBeforeDrawn(Camera& /*camera*/) {}
    /// Called after a camera has drawn all renderers, even if this object isn't in its view. What you draw
    /// here appears on top of the scene.
    virtual void OnSceneDrawn(Camera& /*camera*/) {}

    void Join(Component& self);
    /// Stops the callbacks. If the object is visible at this moment, calls OnBecameInvisible() a last time.
    void Leave();

    // --- Called by the engine only

    /// Calls the listeners whose objects have become visible or invisible. Runs once a frame.
    static void UpdateVisibility();
    static void NotifyBeforeDrawn(Camera& camera, const View& view);
    static void NotifySceneDrawn(Camera& camera);

private:
    template <typename Visit>
    static void ForEachListener(const Visit& visit);
    bool IsSeen(std::span<const Plane> planes, uint32_t layers) const;

    Ref<Component> m_component;
    bool m_visible = false;
};

/// Returns true if the texture has been read since something was last drawn into it. That mostly means that
/// it was shown.
bool WasShown(const RenderTexture& picture);

}  // namespace engine
