#include "engine/render/ShaderWarmup.h"

#include <algorithm>
#include <chrono>
#include <unordered_set>
#include <utility>

#include "engine/render/Camera.h"
#include "engine/render/CommandBuffer.h"
#include "engine/render/Renderer.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/frame/LivePipeline.h"
#include "engine/render/frame/PreparedMaterial.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/scene/Scenes.h"

namespace engine {

ShaderWarmup::ShaderWarmup(const std::vector<Asset<Template>>& models) {
    if (!gl.DrawElements) return;
    std::unordered_set<const Material*> known;
    for (const Asset<Template>& model : models) {
        for (const Renderer* renderer : model->Root().GetComponentsBelow<Renderer>(true)) {
            const std::vector<Asset<Material>>& materials = renderer->SharedMaterials();
            for (size_t i = 0; renderer->Mesh() && i < materials.size(); ++i) {
                if (materials[i] && known.insert(materials[i].Get()).second)
                    m_parts.push_back({renderer->Mesh(), materials[i], i});
            }
        }
    }
}

bool ShaderWarmup::CompileSome() {
    constexpr std::chrono::milliseconds Share(8);
    const auto end = std::chrono::steady_clock::now() + Share;
    const auto camera = Camera::Main();
    // Use the same number of samples as the scene will, or drivers compile the shaders again.
    const TextureDescription target{
        .width = 8,
        .height = 8,
        .format = camera && camera->hdr ? TextureFormat::RgbaHalf : TextureFormat::Rgba8,
        .depthBits = 32,
        .samples = std::max(1, LivePipeline().samples)};
    const Asset<RenderTexture> picture = RenderTexture::GetTemporary(target);
    const Asset<RenderTexture> surfaces = RenderTexture::GetTemporary(
        {.width = 8, .height = 8, .format = TextureFormat::Numbers, .depthBits = 32});
    const Asset<RenderTexture> shadow =
        RenderTexture::GetTemporary({.width = 8, .height = 8, .format = TextureFormat::Depth});
    const bool shadowless = std::exchange(PreparedMaterial::shadowless, !m_shadows);
    for (; m_next < m_parts.size() && std::chrono::steady_clock::now() < end; ++m_next) {
        const Part& part = m_parts[m_next];
        CommandBuffer& commands = CommandBuffer::TakeFromPool("Rehearsal");
        PreparedMaterial& prepared = PreparedMaterial::Prepare(*part.material, NextFrameNumber());
        // Compile the first pass in any case, even if another one is drawn below: the scene's first frame
        // needs both.
        PreparePass(prepared, 0, false);
        commands.SetTarget(prepared.isDeferred ? surfaces : picture);
        commands.DrawMesh(part.mesh, Matrix(), part.material, part.subMesh,
                          prepared.isDeferred ? prepared.surfacePass : 0);
        if (const int pass = part.material->Shader()->FindPass("Shadow"); m_shadows && pass >= 0) {
            commands.SetTarget(shadow);
            commands.DrawMesh(part.mesh, Matrix(), part.material, part.subMesh, pass);
        }
        commands.Execute();
        CommandBuffer::ReturnToPool(commands);
    }
    if (Limits().deferredShading) {
        BindTarget(*picture, true);
        DrawBackground(DeferredLightMaterial(), surfaces.Get());
    }
    PreparedMaterial::shadowless = shadowless;
    RenderTexture::ReleaseTemporary(picture);
    RenderTexture::ReleaseTemporary(surfaces);
    RenderTexture::ReleaseTemporary(shadow);
    if (m_next < m_parts.size()) return true;
    m_next = 0;
    return !std::exchange(m_shadows, true);
}

}  // namespace engine
