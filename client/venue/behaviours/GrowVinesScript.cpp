#include "client/venue/behaviours/GrowVinesScript.h"

#include <algorithm>
#include <cmath>

namespace {
/// Names of the material properties that this script changes.
constexpr auto GrowProperty = "Grow_", ScaleProperty = "Scale_";
}  // namespace

void GrowVinesScript::OnCreated() {
    for (const auto& mesh : growVinesMeshes) {
        if (!mesh) continue;
        for (const auto& vine : mesh->OwnMaterials()) {
            if (!vine || !vine->HasProperty(GrowProperty)) continue;
            if (adjustScale) vine->SetFloat(ScaleProperty, maxScale);
            growVinesMaterials.push_back(vine);
        }
    }
    Reset();
}

void GrowVinesScript::Reset() {
    const float initialGrowth = startWithMax ? maxGrow : minGrow;
    for (const auto& vine : growVinesMaterials) vine->SetFloat(GrowProperty, initialGrowth);
    ForgetGrowth();
}

void GrowVinesScript::OnFrame() {
    if (isStartGrow == _isPrevStartGrowState) return;
    _isPrevStartGrowState = isStartGrow;
    // Read `fullyGrown` before starting any task, since the first one may finish at once and change it.
    const bool shrinks = fullyGrown;
    for (const auto& vine : growVinesMaterials) StartTask(Grow(vine, shrinks));
}

engine::Task<> GrowVinesScript::Grow(engine::Asset<engine::Material> vine, bool shrinks) {
    // At least one step, to avoid a division by zero below.
    const float steps = std::max(timeToGrow / std::max(refreshRate, 1e-3f), 1.0f);
    const float direction = shrinks ? -1.0f : 1.0f;
    const float growthPerStep = direction / steps;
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
