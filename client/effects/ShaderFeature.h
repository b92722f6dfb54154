#pragma once

#include "engine/render/Pipeline.h"

/// Returns whether `data` is for the third-person camera, which PlayerThirdCamera creates. Effects such as
/// fog apply only to this camera.
bool IsThirdPersonCamera(const engine::RenderingData& data);
/// Returns the description of a texture like the camera's frame, but without depth and multisampling.
engine::TextureDescription ColourDescription(const engine::RenderingData& data);

/// Base class for effects that process a camera's frame with a shader. Creates the material on first use.
class ShaderFeature : public engine::RenderFeature {
public:
    /// Creates the material if there's none yet. Returns false if the shader doesn't exist.
    bool GetMaterial();
    const engine::Asset<engine::Material>& Material() const { return m_Material; }

    void Create() override { GetMaterial(); }
    void Release() override { m_Material = nullptr; }

    BOOST_DESCRIBE_CLASS(ShaderFeature, (engine::RenderFeature), (), (), ())

protected:
    /// `kind` is the first word of the error that EnsureMaterial() logs.
    ShaderFeature(const char* shader, const char* kind) : m_shaderName(shader), m_kind(kind) {}
    /// Does the same as GetMaterial(), but also logs an error that names `pass` if the shader doesn't exist.
    bool EnsureMaterial(const char* pass);

private:
    const char *m_shaderName, *m_kind;
    engine::Asset<engine::Shader> m_Shader;
    engine::Asset<engine::Material> m_Material;
};
