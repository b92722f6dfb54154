#include "client/effects/ShaderFeature.h"

#include "engine/base/Log.h"

bool IsThirdPersonCamera(const engine::RenderingData& data) {
    return data.camera->Owner().Name() == "ThirdCamera";
}

engine::TextureDescription ColourDescription(const engine::RenderingData& data) {
    engine::TextureDescription description = data.target;
    description.depthBits = 0;
    description.samples = 1;
    return description;
}

/// Only creates the material. Material() returns it.
bool ShaderFeature::GetMaterial() {
    if (m_Material) return true;
    if (!m_Shader) m_Shader = engine::Shader::Find(m_shaderName);
    if (!m_Shader) return false;
    m_Material = engine::Asset<engine::Material>::Make(m_Shader, m_shaderName);
    return true;
}

bool ShaderFeature::EnsureMaterial(const char* pass) {
    const bool hasMaterial = GetMaterial();
    if (hasMaterial) return true;
    engine::LogError(
        "{0} {1}.AddRenderPasses(): Missing material. {2} render pass will not be added. Check for "
        "missing reference in the renderer resources.",
        m_kind, name, pass);
    return false;
}
