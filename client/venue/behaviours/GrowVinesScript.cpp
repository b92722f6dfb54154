#include "client/venue/behaviours/GrowVinesScript.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr auto GrowValue = "Grow_", ScaleValue = "Scale_";
}

void GrowVinesScript::OnCreated() {
    for (const auto& mesh : growVinesMeshes) {
        if (!mesh) continue;
        for (const auto& vine : mesh->OwnMaterials()) {
            if (!vine || !vine->HasProperty(GrowValue)) continue;
            if (adjustScale) vine->SetFloat(ScaleValue, maxScale);
            growVinesMaterials.push_back(vine);
        }
    }
    Reset();
}

void GrowVinesScript::Reset() {
    for (const auto& vine : growVinesMaterials) vine->SetFloat(GrowValue, startWithMax ? maxGrow : minGrow);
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
    const float way = shrinks ? -1.0f : 1.0f;
    const float stretch = way * (std::abs(maxScale) - std::abs(minScale)) / steps;
    float grown = vine->FloatOrDefault(GrowValue), scale = vine->FloatOrDefault(ScaleValue);
    while (way > 0 ? grown < maxGrow : grown > minGrow) {
        grown += way / steps;
        vine->SetFloat(GrowValue, grown);
        if (adjustScale) vine->SetFloat(ScaleValue, scale += stretch);
        co_await engine::Seconds(refreshRate);
    }
    fullyGrown = grown >= maxGrow;
}
