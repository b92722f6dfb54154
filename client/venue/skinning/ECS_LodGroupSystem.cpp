#include "client/venue/skinning/ECS_LodGroupSystem.h"

#include <algorithm>

#include "client/venue/skinning/ECS_GPUAvatar.h"

void ECS_LodGroupSystem::Init(engine::Camera* camera, engine::Transform* lodTransform) {
    cullingGroup.camera = camera;
    cullingGroup.reference = lodTransform;
}

/// Adds a figure, whose level of detail then depends on its distance.
void ECS_LodGroupSystem::RegisterAvatar(ECS_GPUAvatar& avatar) {
    // Set up the culling group with the first figure. The group calls its callback `changed` when a figure
    // enters or leaves the camera's view, or reaches another band of distances.
    const bool isFirstAvatar = !cullingGroup.changed;
    if (isFirstAvatar) {
        cullingGroup.limits.assign(std::begin(LodDistance), std::end(LodDistance));
        cullingGroup.changed = [this](const engine::CullingGroup::Change& change) {
            // A sphere has the index of its figure, and a distance band that of its level of detail. Figures
            // out of view keep their level.
            if (change.visible && avatars[change.sphere])
                SetLODMeshByDistanceIndex(change.band, *avatars[change.sphere]);
        };
    }
    avatars.emplace_back(&avatar);
}

void ECS_LodGroupSystem::UnRegisterAvatar(ECS_GPUAvatar& avatar) {
    // The avatars behind the removed one have new indices now. Make the culling group report all avatars
    // again.
    if (std::erase(avatars, engine::Ref<ECS_GPUAvatar>(&avatar)) > 0) cullingGroup.Reset();
}

void ECS_LodGroupSystem::SetLODMeshByDistanceIndex(int32_t level, ECS_GPUAvatar& avatar) {
    avatar.SetLodLevel(level);
}

/// Updates the levels of detail of all figures: passes their positions to the culling group, which checks
/// their distances.
void ECS_LodGroupSystem::OnAfterFrame() {
    if (avatars.empty()) return;
    // Use the main camera, unless Init() has set another one.
    if (!cullingGroup.camera) {
        const auto camera = engine::Camera::Main();
        Init(camera.Get(), camera ? &camera->Transform() : nullptr);
    }

    constexpr float FigureRadius = 1;  // in metres
    cullingBounds.resize(avatars.size());
    for (size_t i = 0; i < avatars.size(); ++i) {
        if (avatars[i]) cullingBounds[i] = {avatars[i]->Transform().Position(), FigureRadius};
    }
    cullingGroup.Update(cullingBounds);
}
