#pragma once

#include <vector>

#include "client/framework/Singleton.h"
#include "engine/render/CullingGroup.h"

class ECS_GPUAvatar;

/// Tells figures how coarse they may be, by their distance.
class ECS_LodGroupSystem : public Telvo::VR::SingletonDontDestroy<ECS_LodGroupSystem> {
public:
    /// In metres: where the second, third and last level begin.
    static constexpr float LodDistance[] = {10, 20, 30};

    /// Whose view counts, and from where distances are taken. Without it that is the main camera.
    void Init(engine::Camera* camera, engine::Transform* lodTransform);
    void RegisterAvatar(ECS_GPUAvatar& avatar);
    void UnRegisterAvatar(ECS_GPUAvatar& avatar);
    void SetLODMeshByDistanceIndex(int32_t level, ECS_GPUAvatar& avatar);

    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(ECS_LodGroupSystem, (Telvo::VR::SingletonDontDestroy<ECS_LodGroupSystem>), (), (),
                         ())

private:
    engine::CullingGroup cullingGroup;
    std::vector<engine::Ref<ECS_GPUAvatar>> avatars;
    std::vector<engine::Sphere> cullingBounds;
};
