#include "client/venue/behaviours/GrowVinesScript.h"

#include <algorithm>
#include <cmath>

namespace {
/// Names of the material properties that this script changes.
constexpr auto GrowProperty = "Grow_", ScaleProperty = "Scale_";
}  // namespace

/// Collects the materials that can grow, and resets them.
void GrowVinesScript::OnCreated() {
    for (const auto& mesh : growVinesMeshes) {
        if (!mesh) continue;
        for (const auto& vine : mesh->OwnMaterials()) {
            if (!vine || !vine->HasProperty(GrowProperty)) continue;
            // Begin with narrow leaves. In spite of its name, `maxScale` is the lower number: both limits are
            // negative, and Grow() raises the scale towards `minScale`.
            if (adjustScale) vine->SetFloat(ScaleProperty, maxScale);
            growVinesMaterials.push_back(vine);
        }
    }
    Reset();
}

/// Gives all vines their initial size.
void GrowVinesScript::Reset() {
    const float initialGrowth = startWithMax ? maxGrow : minGrow;
    for (const auto& vine : growVinesMaterials) vine->SetFloat(GrowProperty, initialGrowth);
    // This sets `fullyGrown` to false even if the vines now have their full size. In this case, the next
    // change of `isStartGrow` only sets `fullyGrown` to true, and the one after it lets the vines shrink.
    ResetFlags();
}

/// Whenever a script has changed `isStartGrow`, lets fully grown vines shrink and all others grow. It doesn't
/// matter whether the new value is true or false.
void GrowVinesScript::OnFrame() {
    if (isStartGrow == _isPrevStartGrowState) return;
    _isPrevStartGrowState = isStartGrow;
    // Read `fullyGrown` before starting any task, since the first one may finish at once and change it.
    const bool shrinks = fullyGrown;
    for (const auto& vine : growVinesMaterials) StartTask(Grow(vine, shrinks));
}

/// Lets a vine grow step by step, or shrink if `shrinks` is true. Ends when it has its final size.
engine::Task<> GrowVinesScript::Grow(engine::Asset<engine::Material> vine, bool shrinks) {
    // At least one step, to avoid a division by zero below.
    const float steps = std::max(timeToGrow / std::max(refreshRate, 1e-3f), 1.0f);
    const float direction = shrinks ? -1.0f : 1.0f;
    const float growthPerStep = direction / steps;
    // The scale is the width of the leaves. While a vine grows, it rises from `maxScale` towards `minScale`:
    // both are negative, so `maxScale` is the lower number.
    const float scalePerStep = direction * (std::abs(maxScale) - std::abs(minScale)) / steps;

    float growth = vine->FloatOrDefault(GrowProperty);
    float scale = vine->FloatOrDefault(ScaleProperty);
    while (shrinks ? growth > minGrow : growth < maxGrow) {
        growth += growthPerStep;
        vine->SetFloat(GrowProperty, growth);
        if (adjustScale) {
            scale += scalePerStep;
            vine->SetFloat(ScaleProperty, scale);
        }
        co_await engine::Seconds(refreshRate);
    }
    fullyGrown = growth >= maxGrow;
}
