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

/// Calls `visit` for every listener. Listeners may be added and removed meanwhile.
template <typename Visit>
void VisibilityListener::ForEachListener(const Visit& visit) {
    std::vector<VisibilityListener*>& listeners = Listeners();
    for (size_t i = 0; i < listeners.size(); ++i) {
        if (VisibilityListener* listener = listeners[i])
            CatchAndLog(listener->m_self->Type().Name(), [&] { visit(*listener); });
    }
}

void VisibilityListener::Join(Component& self) {
    m_self = &self;
    Listeners().push_back(this);
}

void VisibilityListener::Leave() {
    // Keep the slot and set it to null, since ForEachListener() may be iterating over the list.
    const auto found = std::ranges::find(Listeners(), this);
    if (found != Listeners().end()) *found = nullptr;

    const bool wasVisible = std::exchange(m_visible, false);
    if (wasVisible) CatchAndLog(m_self->Type().Name(), [&] { OnBecameInvisible(); });
}

/// Returns true if the object has a renderer that is inside the planes `view`, and is on one of the `layers`.
bool VisibilityListener::IsSeen(std::span<const Plane> view, uint32_t layers) const {
    const SceneObject& object = m_self->Owner();
    const bool isOnLayers = (layers >> object.Layer() & 1) != 0;
    if (!isOnLayers) return false;

    const auto renderer = object.GetComponent<Renderer>();
    const bool drawsMesh = renderer && renderer->ActiveAndEnabled() && renderer->Mesh();
    return drawsMesh && renderer->WorldBounds().Intersects(view);
}

void VisibilityListener::UpdateVisibility() {
    if (Listeners().empty()) return;
    // Remove the slots of listeners that have left.
    std::erase(Listeners(), nullptr);

    // This list is static to reuse its memory in each frame.
    static std::vector<CameraView>& views = *new std::vector<CameraView>;
    views.clear();
    for (const Camera* camera : DrawWorld::Get().cameras)
        views.push_back({camera->FrustumPlanes(), camera->cullingMask & ~camera->shadowMask});

    ForEachListener([](VisibilityListener& listener) {
        const bool isVisible = std::ranges::any_of(
            views, [&](const CameraView& view) { return listener.IsSeen(view.planes, view.layers); });
        const bool wasVisible = std::exchange(listener.m_visible, isVisible);
        if (isVisible == wasVisible) return;

        if (isVisible)
            listener.OnBecameVisible();
        else
            listener.OnBecameInvisible();
    });
}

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
    // Drawing into a texture leaves its samples unresolved until the texture is read.
    return !GpuTexture::PrepareTarget(picture).unresolved;
}

}  // namespace engine
