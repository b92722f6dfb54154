#pragma once

#include <vector>

#include "client/venue/skinning/ECS_GPUAnimator.h"
#include "client/venue/skinning/ECS_GPUSkinMesh.h"

/// A figure that is animated in the vertex shader. Passes the animator's frame and the level of detail to the
/// parts of the figure.
class ECS_GPUAvatar : public engine::Component {
public:
    engine::Ref<ECS_GPUAnimator> Animator;

    void Attach(ECS_GPUSkinMesh& part);
    void Deattach(ECS_GPUSkinMesh& part);
    void ReplaceAvatarShader();

    void SetLodLevel(int32_t level);
    int32_t LodLevel() const { return m_CurrentLodLevel; }
    void SetIsVisable(bool visible);
    engine::Bounds Bounds() const { return {}; }

    void SendFrameIndexToSkinMesh(ECS_GPUSkinMesh& part);
    void SendFrameIndexToSkinMeshes();
    void SendBoneScaleIndex(ECS_GPUSkinMesh& /*part*/) {}
    void BoneScaleIndexChange() {}

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ECS_GPUAvatar, (engine::Component), (Animator), (), ())

private:
    std::vector<engine::Ref<ECS_GPUSkinMesh>> m_Parts;
    int32_t m_CurrentLodLevel = 0, m_CurrentFrame = -1;
    bool m_isVisiable = true;
    /// Whether the frame, the level of detail or the visibility has changed since the parts were updated.
    bool m_Changed = false;
};
