#pragma once

#include <vector>

#include "client/framework/Singleton.h"
#include "engine/render/CullingGroup.h"

class ECS_GPUAvatar;

/// Sets the level of detail of all ECS_GPUAvatars by their distance.
class ECS_LodGroupSystem : public Telvo::VR::SingletonDontDestroy<ECS_LodGroupSystem> {
public:
    /// Distances in metres at which levels of detail 1, 2 and 3 begin. Level 0 is the finest.
    static constexpr float LodDistance[] = {10, 20, 30};

    /// Sets the camera and the reference point. A figure's level of detail only changes while `camera` sees
    /// the figure. Distances are measured from `lodTransform`. By default, both belong to the main camera.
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
