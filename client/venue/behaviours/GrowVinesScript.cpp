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
    // The first one may be done at once.
    const bool shrinks = fullyGrown;
    for (const auto& vine : growVinesMaterials) StartTask(Grow(vine, shrinks));
}

engine::Task<> GrowVinesScript::Grow(engine::Asset<engine::Material> vine, bool shrinks) {
    // One step at least, or nothing would ever change.
    const float steps = std::max(timeToGrow / std::max(refreshRate, 1e-3f), 1.0f);
    const float way = shrinks ? -1.0f : 1.0f;
    const float stretch = way * (std::abs(maxScale) - std::abs(minScale)) / steps;
    float grown = vine->Float(GrowValue), scale = vine->Float(ScaleValue);
    while (way > 0 ? grown < maxGrow : grown > minGrow) {
        grown += way / steps;
        vine->SetFloat(GrowValue, grown);
        if (adjustScale) vine->SetFloat(ScaleValue, scale += stretch);
        co_await engine::Seconds(refreshRate);
    }
    fullyGrown = grown >= maxGrow;
}
