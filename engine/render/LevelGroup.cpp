#include "engine/render/LevelGroup.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/render/Camera.h"

namespace engine {

void LevelGroup::RecalculateBounds() {
    std::optional<Bounds> worldBounds;
    for (const Level& level : levels) {
        for (const Ref<Renderer>& renderer : level.renderers) {
            if (!renderer || !renderer->Mesh()) continue;
            const Bounds added = renderer->WorldBounds();
            worldBounds = worldBounds ? worldBounds->Joined(added) : added;
        }
    }
    m_bounds = worldBounds ? worldBounds->Transformed(Transform().WorldMatrix().Inverse()) : Bounds();

    // Let the next frame enable and disable the renderers again, even if it chooses the same level.
    m_shownLevel = SIZE_MAX;
}

void LevelGroup::OnAfterFrame() {
    const auto camera = Camera::Main();
    if (!camera || levels.empty()) return;

    // Calculate which part of the screen's height the object takes up.
    const Bounds bounds = m_bounds.Transformed(Transform().WorldMatrix());
    const float distance = Distance(bounds.centre, camera->Transform().Position());
    const float halfViewHeight = distance * std::tan(camera->fieldOfView * DegreesToRadians / 2);
    const float heightOnScreen = bounds.extents.Length() / std::max(halfViewHeight, 1e-4f);

    size_t wanted = 0;
    while (wanted < levels.size() && heightOnScreen < levels[wanted].height) ++wanted;
    const size_t previous = std::exchange(m_shownLevel, wanted);
    if (wanted == previous) return;

    const auto updateRenderers = [&](size_t level) {
        for (const Ref<Renderer>& renderer : levels[level].renderers) {
            if (renderer) renderer->SetEnabled(level == wanted);
        }
    };
    for (size_t level = 0; level < levels.size(); ++level) updateRenderers(level);
    // Enable the renderers of the wanted level once more: some may also belong to a later level, which has
    // just disabled them.
    const bool showsLevel = wanted < levels.size();
    if (showsLevel) updateRenderers(wanted);
}

}  // namespace engine
