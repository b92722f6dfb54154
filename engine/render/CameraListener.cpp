#include "engine/render/CameraListener.h"

#include <algorithm>
#include <vector>

#include "engine/base/Log.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/render/frame/ViewData.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

/// All listeners that have joined. Those that have left are null until the next UpdateVisibility().
std::vector<VisibilityListener*>& Listeners() {
    static std::vector<VisibilityListener*>& listeners = *new std::vector<VisibilityListener*>;
    return listeners;
}

/// What a camera can see: the planes around its view, and the layers that it draws.
struct CameraView {
    Frustum planes;
    uint32_t layers;
};

}  // namespace

/// Calls `visit` for every listener. Listeners may join and leave meanwhile; those that have left are null.
template <typename Visit>
void VisibilityListener::ForEachListener(const Visit& visit) {
    std::vector<VisibilityListener*>& listeners = Listeners();
    for (size_t i = 0; i < listeners.size(); ++i) {
        if (VisibilityListener* listener = listeners[i])
            CatchAndLog(listener->m_component->Type().Name(), [&] { visit(*listener); });
    }
}

void VisibilityListener::Join(Component& self) {
    m_component = &self;
    Listeners().push_back(this);
}

void VisibilityListener::Leave() {
    // Keep the slot and set it to null, since ForEachListener() may be iterating over the list.
    const auto found = std::ranges::find(Listeners(), this);
    if (found != Listeners().end()) *found = nullptr;

    const bool wasVisible = std::exchange(m_visible, false);
    if (wasVisible) CatchAndLog(m_component->Type().Name(), [&] { OnBecameInvisible(); });
}

/// Returns true if a camera sees the object's renderer. `planes`: the planes around the camera's view.
/// `layers`: the layers that it draws.
bool VisibilityListener::IsSeen(std::span<const Plane> planes, uint32_t layers) const {
    const SceneObject& object = m_component->Owner();
    const bool isOnLayers = (layers >> object.Layer() & 1) != 0;
    if (!isOnLayers) return false;

    const auto renderer = object.GetComponent<Renderer>();
    const bool drawsMesh = renderer && renderer->ActiveAndEnabled() && renderer->Mesh();
    return drawsMesh && renderer->WorldBounds().Intersects(planes);
}

void VisibilityListener::UpdateVisibility() {
    if (Listeners().empty()) return;
    // Remove the slots of listeners that have left.
    std::erase(Listeners(), nullptr);

    // This list is static to reuse its memory in each frame.
    static std::vector<CameraView>& cameraViews = *new std::vector<CameraView>;
    cameraViews.clear();
    for (const Camera* camera : DrawWorld::Get().cameras) {
        // Objects on the layers in `shadowMask` cast shadows, but are invisible.
        const uint32_t visibleLayers = camera->cullingMask & ~camera->shadowMask;
        cameraViews.push_back({camera->FrustumPlanes(), visibleLayers});
    }

    ForEachListener([](VisibilityListener& listener) {
        const bool isVisible = std::ranges::any_of(
            cameraViews, [&](const CameraView& view) { return listener.IsSeen(view.planes, view.layers); });
        const bool wasVisible = std::exchange(listener.m_visible, isVisible);
        if (isVisible == wasVisible) return;

        if (isVisible)
            listener.OnBecameVisible();
        else
            listener.OnBecameInvisible();
    });
}

/// Calls OnBeforeDrawn() for all objects in the camera's view.
void VisibilityListener::NotifyBeforeDrawn(Camera& camera, const View& view) {
    if (Listeners().empty()) return;
    const Frustum planes = ExtractFrustum(view.projection * view.view);
    ForEachListener([&](VisibilityListener& listener) {
        if (listener.IsSeen(planes, view.layers)) listener.OnBeforeDrawn(camera);
    });
}

void VisibilityListener::NotifySceneDrawn(Camera& camera) {
    ForEachListener([&](VisibilityListener& listener) { listener.OnSceneDrawn(camera); });
}

bool WasShown(const RenderTexture& picture) {
    if (!picture.Created()) return false;
    // Drawing into the texture leaves its samples unresolved. They're resolved when the texture is next read.
    const bool isUnread = GpuTexture::PrepareTarget(picture).unresolved;
    return !isUnread;
}

}  // namespace engine
