#include "client/venue/skinning/ECS_LodGroupSystem.h"

#include <algorithm>

#include "client/venue/skinning/ECS_GPUAvatar.h"

void ECS_LodGroupSystem::Init(engine::Camera* camera, engine::Transform* lodTransform) {
    cullingGroup.camera = camera;
    cullingGroup.reference = lodTransform;
}

void ECS_LodGroupSystem::RegisterAvatar(ECS_GPUAvatar& avatar) {
    const bool isFirstAvatar = !cullingGroup.changed;
    if (isFirstAvatar) {
        cullingGroup.limits.assign(std::begin(LodDistance), std::end(LodDistance));
        cullingGroup.changed = [this](const engine::CullingGroup::Change& change) {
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

void ECS_LodGroupSystem::OnAfterFrame() {
    if (avatars.empty()) return;
    if (!cullingGroup.camera) {
        const auto camera = engine::Camera::Main();
        Init(camera.Get(), camera ? &camera->Transform() : nullptr);
    }

    constexpr float Radius = 1;
    cullingBounds.resize(avatars.size());
    for (size_t i = 0; i < avatars.size(); ++i) {
        if (avatars[i]) cullingBounds[i] = {avatars[i]->Transform().Position(), Radius};
    }
    cullingGroup.Update(cullingBounds);
}
