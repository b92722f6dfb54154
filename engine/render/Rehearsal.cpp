#include "engine/render/Rehearsal.h"

#include <algorithm>
#include <chrono>
#include <unordered_set>
#include <utility>

#include "engine/render/Camera.h"
#include "engine/render/CommandBuffer.h"
#include "engine/render/Renderer.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/frame/LivePipeline.h"
#include "engine/render/frame/MaterialDraw.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/scene/Scenes.h"

namespace engine {

Rehearsal::Rehearsal(const std::vector<Asset<Template>>& models) {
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

bool Rehearsal::Step() {
    constexpr std::chrono::milliseconds Share(8);
    const auto end = std::chrono::steady_clock::now() + Share;
    const auto camera = Camera::Main();
    // With as many samples as the scene will have: for another number drivers translate again.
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
    const bool shadowless = std::exchange(MaterialDraw::shadowless, !m_shadows);
    for (; m_next < m_parts.size() && std::chrono::steady_clock::now() < end; ++m_next) {
        const Part& part = m_parts[m_next];
        CommandBuffer& commands = CommandBuffer::Take("Rehearsal");
        MaterialDraw& draw = MaterialDraw::Prepare(*part.material, NextFrameNumber());
        // Its program is there, whichever pass is drawn.
        PreparePass(draw, 0, false);
        commands.SetTarget(draw.waitsForLight ? surfaces : picture);
        commands.DrawMesh(part.mesh, Matrix(), part.material, part.subMesh,
                          draw.waitsForLight ? draw.surfacePass : 0);
        if (const int pass = part.material->Shader()->FindPass("Shadow"); m_shadows && pass >= 0) {
            commands.SetTarget(shadow);
            commands.DrawMesh(part.mesh, Matrix(), part.material, part.subMesh, pass);
        }
        commands.Execute();
        CommandBuffer::GiveBack(commands);
    }
    if (Limits().lightsPictures) {
        BindTarget(*picture, true);
        DrawBackground(LightMaterial(), surfaces.Get());
    }
    MaterialDraw::shadowless = shadowless;
    RenderTexture::ReleaseTemporary(picture);
    RenderTexture::ReleaseTemporary(surfaces);
    RenderTexture::ReleaseTemporary(shadow);
    if (m_next < m_parts.size()) return true;
    m_next = 0;
    return !std::exchange(m_shadows, true);
}

}  // namespace engine
