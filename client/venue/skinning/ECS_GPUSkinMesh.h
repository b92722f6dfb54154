#pragma once

#include <vector>

#include "engine/render/Renderer.h"

/// A part of a figure that is animated in the vertex shader: a mesh renderer, told the frame's number.
class ECS_GPUSkinMesh : public engine::Component {
public:
    /// The part from near to far.
    std::vector<engine::Asset<engine::Mesh>> Lods;

    void Init(engine::Asset<engine::Texture> aniTexture, float boneTextureBlockWidth);
    /// Gives the renderer's materials the shader that moves vertices by the texture.
    void ReplaceShader();
    void SetFrameIndex(int32_t frame);
    void SetLodLevel(int32_t level) {
        if (level >= 0 && level != m_CurrentLodLevel) SwitchLodAsset(level);
    }
    /// A level without a mesh keeps the one that is there.
    void SwitchLodAsset(int32_t level);
    void SetVisiable(bool visible);
    void SetBoneScale(int32_t /*row*/) {}
    void RecordCurrentActiveLod() {}

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ECS_GPUSkinMesh, (engine::Component), (Lods), (), ())

private:
    engine::Ref<engine::Renderer> m_Render;
    engine::Asset<engine::Texture> m_AniTexture;
    float m_boneTextureBlockWidth = 0;
    int32_t m_CurrentLodLevel = 0, m_CurrentFrameIndex = -1;
};
