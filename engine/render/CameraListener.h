#pragma once

#include <cstdint>
#include <span>

#include "engine/render/Geometry.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Camera;
class RenderTexture;
struct View;

/// Hears of the work of the camera on its object.
class CameraListener : public Listener {
public:
    /// Before the camera looks what is in view; it may still be moved.
    virtual void OnBeforeCulling() {}
    virtual void OnBeforeDrawing() {}
    /// The picture is there, but no ImageHook has worked over it yet.
    virtual void OnAfterDrawing() {}
};

/// Hears, on any object, what cameras see. Counts from Join() to Leave(), which belong into OnJoin() and
/// OnLeave().
///
/// An object is visible while the renderer on it lies in the view of an enabled camera, whether anybody looks
/// at that camera's picture or not.
class SightListener {
public:
    virtual ~SightListener() = default;

    virtual void OnBecameVisible() {}
    virtual void OnBecameInvisible() {}
    /// A camera is about to draw the object's renderer.
    virtual void OnBeforeDrawn(Camera& /*camera*/) {}
    /// A camera has drawn all renderers. What is drawn now lies over them.
    virtual void OnSceneDrawn(Camera& /*camera*/) {}

    void Join(Component& self);
    /// One that is visible becomes invisible.
    void Leave();

    // --- For the engine

    /// Once a frame: finds out who has become visible and who has ceased to be.
    static void Look();
    static void TellBeforeDrawn(Camera& camera, const View& view);
    static void TellSceneDrawn(Camera& camera);

private:
    template <typename Visit>
    static void Each(const Visit& visit);
    bool IsSeen(std::span<const Plane> view, uint32_t layers) const;

    Ref<Component> m_self;
    bool m_visible = false;
};

/// Whether anything was drawn with the picture since something was last drawn into it.
bool WasShown(const RenderTexture& picture);

}  // namespace engine
