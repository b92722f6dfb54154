#include "engine/render/LevelGroup.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/render/Camera.h"

namespace engine {

void LevelGroup::RecalculateBounds() {
    std::optional<Bounds> all;
    for (const Level& level : levels) {
        for (const Ref<Renderer>& renderer : level.renderers) {
            if (!renderer || !renderer->Mesh()) continue;
            const Bounds one = renderer->WorldBounds();
            all = all ? all->Joined(one) : one;
        }
    }
    m_bounds = all ? all->Transformed(Transform().WorldMatrix().Inverse()) : Bounds();
    m_shown = SIZE_MAX;
}

void LevelGroup::OnAfterFrame() {
    const auto camera = Camera::Main();
    if (!camera || levels.empty()) return;
    const Bounds bounds = m_bounds.Transformed(Transform().WorldMatrix());
    const float distance = Distance(bounds.centre, camera->Transform().Position());
    const float half = distance * std::tan(camera->fieldOfView * DegreesToRadians / 2);
    const float share = bounds.extents.Length() / std::max(half, 1e-4f);
    size_t wanted = 0;
    while (wanted < levels.size() && share < levels[wanted].height) ++wanted;
    if (std::exchange(m_shown, wanted) == wanted) return;
    // Enable the renderers of the wanted level last: some may also belong to other levels, which disable
    // them.
    for (size_t i = 0; i <= levels.size(); ++i) {
        const size_t level = i == levels.size() ? wanted : i;
        if (level == levels.size()) continue;
        for (const Ref<Renderer>& renderer : levels[level].renderers) {
            if (renderer) renderer->SetEnabled(level == wanted);
        }
    }
}

}  // namespace engine
