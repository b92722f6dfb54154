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

/// Shows the level of detail that fits the object's height on the screen: enables its renderers, and disables
/// those of the other levels.
void LevelGroup::OnAfterFrame() {
    const auto camera = Camera::Main();
    if (!camera || levels.empty()) return;

    // Calculate which part of the screen's height the object takes up.
    const Bounds bounds = m_bounds.Transformed(Transform().WorldMatrix());
    const float distance = Distance(bounds.centre, camera->Transform().Position());
    const float halfViewHeight = distance * std::tan(camera->fieldOfView * DegreesToRadians / 2);
    const float radius = bounds.extents.Length();
    const float heightOnScreen = radius / std::max(halfViewHeight, 1e-4f);  // never divides by zero

    // If the object is too small for all levels, this ends at `levels.size()`, and nothing is shown.
    size_t wantedLevel = 0;
    while (wantedLevel < levels.size() && heightOnScreen < levels[wantedLevel].height) ++wantedLevel;
    const size_t previousLevel = std::exchange(m_shownLevel, wantedLevel);
    if (wantedLevel == previousLevel) return;

    const auto updateRenderers = [&](size_t level) {
        for (const Ref<Renderer>& renderer : levels[level].renderers) {
            if (renderer) renderer->SetEnabled(level == wantedLevel);
        }
    };
    for (size_t level = 0; level < levels.size(); ++level) updateRenderers(level);
    // Enable the renderers of the wanted level once more: some may also belong to a later level, which has
    // just disabled them.
    const bool showsLevel = wantedLevel < levels.size();
    if (showsLevel) updateRenderers(wantedLevel);
}

}  // namespace engine
