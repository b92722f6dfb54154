#pragma once

#include <vector>

#include "engine/render/Renderer.h"

/// Lets vines grow and shrink again, by the value "Grow_" of their materials. Each change of isStartGrow
/// begins one or the other.
class GrowVinesScript : public engine::Component {
public:
    std::vector<engine::Ref<engine::MeshRenderer>> growVinesMeshes;
    /// Seconds: for all of it, and between two steps.
    float timeToGrow = 5, refreshRate = 0.05f;
    /// Of "Grow_", from bare to full.
    float minGrow = 0.2f, maxGrow = 0.97f;
    /// Also changes "Scale_", between these.
    bool adjustScale = false;
    float minScale = -2.5f, maxScale = -3;
    /// Of the meshes that can grow.
    std::vector<engine::Asset<engine::Material>> growVinesMaterials;
    bool fullyGrown = false;
    bool startWithMax = false;
    bool isStartGrow = false;

    void OnCreated() override;
    void OnEnabled() override { Reset(); }
    void OnFrame() override;
    void OnDisabled() override { ForgetGrowth(); }

    BOOST_DESCRIBE_CLASS(GrowVinesScript, (engine::Component),
                         (growVinesMeshes, timeToGrow, refreshRate, minGrow, maxGrow, adjustScale, minScale,
                          maxScale, startWithMax, isStartGrow),
                         (), ())

private:
    void Reset();
    void ForgetGrowth() { isStartGrow = _isPrevStartGrowState = fullyGrown = false; }
    engine::Task<> Grow(engine::Asset<engine::Material> vine, bool shrinks);

    bool _isPrevStartGrowState = false;
};
