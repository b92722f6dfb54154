#pragma once

#include <vector>

#include "engine/render/Renderer.h"

/// Lets vines grow and shrink by changing "Grow_", a property of their materials. Whenever `isStartGrow`
/// changes, fully grown vines start to shrink, and all others start to grow.
///
/// With `startWithMax`, the vines have their full size from the start, but `fullyGrown` is still false. So
/// the first change of `isStartGrow` has no visible effect, and the second one lets them shrink.
class GrowVinesScript : public engine::Component {
public:
    std::vector<engine::Ref<engine::MeshRenderer>> growVinesMeshes;
    /// `timeToGrow`: seconds in which "Grow_" changes by 1. `refreshRate`: seconds between two steps.
    float timeToGrow = 5, refreshRate = 0.05f;
    /// Values of "Grow_": `minGrow` for bare vines, `maxGrow` for fully grown ones.
    float minGrow = 0.2f, maxGrow = 0.97f;
    /// Whether the material property "Scale_", the width of the leaves, rises together with "Grow_": from
    /// `maxScale` towards `minScale`. Both are negative, so `maxScale` is the lower number.
    bool adjustScale = false;
    float minScale = -2.5f, maxScale = -3;
    /// Materials of `growVinesMeshes` that have the property "Grow_".
    std::vector<engine::Asset<engine::Material>> growVinesMaterials;
    bool fullyGrown = false;
    bool startWithMax = false;
    bool isStartGrow = false;

    void OnCreated() override;
    void OnEnabled() override { Reset(); }
    void OnFrame() override;
    void OnDisabled() override { ResetFlags(); }

    BOOST_DESCRIBE_CLASS(GrowVinesScript, (engine::Component),
                         (growVinesMeshes, timeToGrow, refreshRate, minGrow, maxGrow, adjustScale, minScale,
                          maxScale, startWithMax, isStartGrow),
                         (), ())

private:
    void Reset();
    void ResetFlags() { isStartGrow = _isPrevStartGrowState = fullyGrown = false; }
    engine::Task<> Grow(engine::Asset<engine::Material> vine, bool shrinks);

    bool _isPrevStartGrowState = false;
};
