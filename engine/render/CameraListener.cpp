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

std::vector<SightListener*>& Listeners() {
    static std::vector<SightListener*>& listeners = *new std::vector<SightListener*>;
    return listeners;
}

}  // namespace

/// Listeners may come and go meanwhile.
template <typename Visit>
void SightListener::Each(const Visit& visit) {
    std::vector<SightListener*>& listeners = Listeners();
    for (size_t i = 0; i < listeners.size(); ++i) {
        if (SightListener* listener = listeners[i])
            Guarded(listener->m_self->Type().Name(), [&] { visit(*listener); });
    }
}

void SightListener::Join(Component& self) {
    m_self = &self;
    Listeners().push_back(this);
}

void SightListener::Leave() {
    // Its place stays empty, since somebody may be going through the list.
    const auto found = std::ranges::find(Listeners(), this);
    if (found != Listeners().end()) *found = nullptr;
    if (std::exchange(m_visible, false)) Guarded(m_self->Type().Name(), [&] { OnBecameInvisible(); });
}

bool SightListener::IsSeen(std::span<const Plane> view, uint32_t layers) const {
    const SceneObject& object = m_self->Owner();
    if (!(layers >> object.Layer() & 1)) return false;
    const auto renderer = object.GetComponent<Renderer>();
    return renderer && renderer->ActiveAndEnabled() && renderer->Mesh() &&
           renderer->WorldBounds().Reaches(view);
}

void SightListener::Look() {
    if (Listeners().empty()) return;
    std::erase(Listeners(), nullptr);
    static std::vector<std::pair<Frustum, uint32_t>>& views = *new std::vector<std::pair<Frustum, uint32_t>>;
    views.clear();
    for (const Camera* camera : DrawWorld::Get().cameras)
        views.emplace_back(camera->FrustumPlanes(), camera->cullingMask & ~camera->shadowMask);
    Each([](SightListener& listener) {
        const bool visible = std::ranges::any_of(
            views, [&](const auto& view) { return listener.IsSeen(view.first, view.second); });
        if (std::exchange(listener.m_visible, visible) == visible) return;
        if (visible)
            listener.OnBecameVisible();
        else
            listener.OnBecameInvisible();
    });
}

void SightListener::TellBeforeDrawn(Camera& camera, const View& view) {
    if (Listeners().empty()) return;
    const Frustum planes = PlanesOf(view.projection * view.view);
    Each([&](SightListener& listener) {
        if (listener.IsSeen(planes, view.layers)) listener.OnBeforeDrawn(camera);
    });
}

void SightListener::TellSceneDrawn(Camera& camera) {
    Each([&](SightListener& listener) { listener.OnSceneDrawn(camera); });
}

bool WasShown(const RenderTexture& picture) {
    return picture.Created() && !GpuTexture::UseTarget(picture).unmixed;
}

}  // namespace engine
