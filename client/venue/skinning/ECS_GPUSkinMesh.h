#pragma once

#include <vector>

#include "engine/render/Renderer.h"

/// A part of an ECS_GPUAvatar. Tells the mesh renderer on the same object which frame to draw.
class ECS_GPUSkinMesh : public engine::Component {
public:
    /// Meshes for the levels of detail, from the finest to the coarsest.
    std::vector<engine::Asset<engine::Mesh>> Lods;

    void Init(engine::Asset<engine::Texture> aniTexture, float boneTextureBlockWidth);
    /// Gives the renderer's materials a shader that animates the vertices with the bone matrices in the
    /// animation texture.
    void ReplaceShader();
    void SetFrameIndex(int32_t frame);
    void SetLodLevel(int32_t level) {
        if (level >= 0 && level != m_CurrentLodLevel) SwitchLodAsset(level);
    }
    /// Switches to the mesh for this level of detail. If there is none, keeps the current mesh.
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
