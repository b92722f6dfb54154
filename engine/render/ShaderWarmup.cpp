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
    const bool hasGpuContext = gl.DrawElements != nullptr;
    if (!hasGpuContext) return;
    // Add each material once, with the first sub-mesh that uses it.
    std::unordered_set<const Material*> known;
    for (const Asset<Template>& model : models) {
        for (const Renderer* renderer : model->Root().GetComponentsBelow<Renderer>(/*withInactive=*/true)) {
            if (!renderer->Mesh()) continue;
            const std::vector<Asset<Material>>& materials = renderer->SharedMaterials();
            for (size_t i = 0; i < materials.size(); ++i) {
                if (!materials[i]) continue;
                const bool isNew = known.insert(materials[i].Get()).second;
                if (isNew)
                    m_parts.push_back({.mesh = renderer->Mesh(), .material = materials[i], .subMesh = i});
            }
        }
    }
}

bool ShaderWarmup::CompileSome() {
    constexpr std::chrono::milliseconds TimeLimit(8);
    const auto end = std::chrono::steady_clock::now() + TimeLimit;

    // Use the same number of samples as the scene will, or drivers compile the shaders again.
    const auto camera = Camera::Main();
    const TextureDescription pictureDescription{
        .width = 8,
        .height = 8,
        .format = camera && camera->hdr ? TextureFormat::RgbaHalf : TextureFormat::Rgba8,
        .depthBits = 32,
        .samples = std::max(1, LivePipeline().samples)};
    const Targets targets{
        .picture = RenderTexture::GetTemporary(pictureDescription),
        .gBuffer = RenderTexture::GetTemporary(
            {.width = 8, .height = 8, .format = TextureFormat::Numbers, .depthBits = 32}),
        .shadow = RenderTexture::GetTemporary({.width = 8, .height = 8, .format = TextureFormat::Depth})};

    // Choose the shaders' variants for this round, and restore the scene's choice afterwards.
    const bool hadNoShadows = std::exchange(PreparedMaterial::sceneHasNoShadows, !m_withShadows);
    for (; m_next < m_parts.size() && std::chrono::steady_clock::now() < end; ++m_next)
        DrawPart(m_parts[m_next], targets);
    if (Limits().deferredShading) {
        // The scene also needs the shader that calculates the light from the G-buffer.
        BindTarget(*targets.picture, /*depth=*/true);
        DrawBackground(DeferredLightMaterial(), targets.gBuffer.Get());
    }
    PreparedMaterial::sceneHasNoShadows = hadNoShadows;

    RenderTexture::ReleaseTemporary(targets.picture);
    RenderTexture::ReleaseTemporary(targets.gBuffer);
    RenderTexture::ReleaseTemporary(targets.shadow);
    if (m_next < m_parts.size()) return true;

    // This round is over. After the first one, begin the second, which is with shadows.
    m_next = 0;
    const bool wasSecondRound = std::exchange(m_withShadows, true);
    return !wasSecondRound;
}

/// Draws a part with all shader passes that the scene's first frame needs.
void ShaderWarmup::DrawPart(const Part& part, const Targets& targets) const {
    CommandBuffer& commands = CommandBuffer::TakeFromPool("Rehearsal");
    PreparedMaterial& prepared = PreparedMaterial::Prepare(*part.material, NextFrameNumber());
    // With deferred shading, the scene draws the material into the G-buffer, with another pass. But its first
    // frame also prepares the normal pass, so compile both.
    PreparePass(prepared, /*pass=*/0, /*skinned=*/false);
    commands.SetTarget(prepared.isDeferred ? targets.gBuffer : targets.picture);
    commands.DrawMesh(part.mesh, Matrix(), part.material, part.subMesh,
                      prepared.isDeferred ? prepared.surfacePass : 0);

    const int shadowPass = part.material->Shader()->FindPass("Shadow");
    if (m_withShadows && shadowPass >= 0) {
        commands.SetTarget(targets.shadow);
        commands.DrawMesh(part.mesh, Matrix(), part.material, part.subMesh, shadowPass);
    }
    commands.Execute();
    CommandBuffer::ReturnToPool(commands);
}

}  // namespace engine
