#pragma once

#include "engine/render/Pipeline.h"

/// The camera behind the player, for which the venue's effects are. Made by the player's camera.
bool IsThirdCamera(const engine::RenderingData& data);
/// The camera's picture as a texture that passes draw over: a single sample, and no depth.
engine::TextureDescription PictureOf(const engine::RenderingData& data);

/// An effect over a camera's picture: a shader, and the material that is made of it at first need.
class ShaderFeature : public engine::RenderFeature {
public:
    /// False without the shader.
    bool GetMaterial();
    const engine::Asset<engine::Material>& Material() const { return m_Material; }

    void Create() override { GetMaterial(); }
    void End() override { m_Material = nullptr; }

    BOOST_DESCRIBE_CLASS(ShaderFeature, (engine::RenderFeature), (), (), ())

protected:
    /// `kind` begins the log line of a missing material.
    ShaderFeature(const char* shader, const char* kind) : m_shaderName(shader), m_kind(kind) {}
    /// Logs what is missing.
    bool Ready(const char* pass);

private:
    const char *m_shaderName, *m_kind;
    engine::Asset<engine::Shader> m_Shader;
    engine::Asset<engine::Material> m_Material;
};
