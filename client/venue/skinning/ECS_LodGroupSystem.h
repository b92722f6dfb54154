#pragma once

#include <vector>

#include "engine/render/CullingGroup.h"
#include "engine/scene/SceneObject.h"

class ECS_GPUAvatar;

/// Tells figures how coarse they may be, by their distance.
class ECS_LodGroupSystem : public engine::Component {
public:
    /// In metres: where the second, third and last level begin.
    static constexpr float LodDistance[] = {10, 20, 30};

    /// Made on first use; stays while scenes change.
    static ECS_LodGroupSystem& Instance();
    /// None before it was needed, and at the end.
    static ECS_LodGroupSystem* Existing();

    /// Whose view counts, and from where distances are taken. Without it that is the main camera.
    void Init(engine::Camera* camera, engine::Transform* lodTransform);
    void RegisterAvatar(ECS_GPUAvatar& avatar);
    void UnRegisterAvatar(ECS_GPUAvatar& avatar);
    void SetLODMeshByDistanceIndex(int32_t level, ECS_GPUAvatar& avatar);

    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(ECS_LodGroupSystem, (engine::Component), (), (), ())

private:
    engine::CullingGroup cullingGroup;
    std::vector<engine::Ref<ECS_GPUAvatar>> avatars;
    std::vector<engine::Sphere> cullingBounds;
};
