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

std::vector<VisibilityListener*>& Listeners() {
    static std::vector<VisibilityListener*>& listeners = *new std::vector<VisibilityListener*>;
    return listeners;
}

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
    if (std::exchange(m_visible, false)) CatchAndLog(m_self->Type().Name(), [&] { OnBecameInvisible(); });
}

bool VisibilityListener::IsSeen(std::span<const Plane> view, uint32_t layers) const {
    const SceneObject& object = m_self->Owner();
    if (!(layers >> object.Layer() & 1)) return false;
    const auto renderer = object.GetComponent<Renderer>();
    return renderer && renderer->ActiveAndEnabled() && renderer->Mesh() &&
           renderer->WorldBounds().Intersects(view);
}

void VisibilityListener::UpdateVisibility() {
    if (Listeners().empty()) return;
    std::erase(Listeners(), nullptr);
    static std::vector<std::pair<Frustum, uint32_t>>& views = *new std::vector<std::pair<Frustum, uint32_t>>;
    views.clear();
    for (const Camera* camera : DrawWorld::Get().cameras)
        views.emplace_back(camera->FrustumPlanes(), camera->cullingMask & ~camera->shadowMask);
    ForEachListener([](VisibilityListener& listener) {
        const bool visible = std::ranges::any_of(
            views, [&](const auto& view) { return listener.IsSeen(view.first, view.second); });
        if (std::exchange(listener.m_visible, visible) == visible) return;
        if (visible)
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
    return picture.Created() && !GpuTexture::PrepareTarget(picture).unresolved;
}

}  // namespace engine
