#include "client/avatar/shaders/PiplineShaderMngr.h"

#include "engine/assets/Catalog.h"
#include "engine/base/Log.h"

namespace Telvo::RenderPipelines {

namespace {

// Blend factors, with the numbers from Shader.h.
constexpr int32_t Zero = 0, One = 1, SourceAlpha = 5, OneMinusSourceAlpha = 10;
constexpr int OwnQueue = -1, CutoutQueue = 2450, TransparentQueue = 3000;

constexpr const char *SourceBlend = "_SrcBlend", *TargetBlend = "_DstBlend", *WritesDepth = "_ZWrite";
constexpr const char *CutsOut = "_ALPHATEST_ON", *Blends = "_ALPHABLEND_ON",
                     *Premultiplies = "_ALPHAPREMULTIPLY_ON";

void SetBlending(engine::Material& material, int32_t source, int32_t target, bool writesDepth, int queue) {
    material.SetInteger(SourceBlend, source);
    material.SetInteger(TargetBlend, target);
    material.SetInteger(WritesDepth, writesDepth);
    material.SetRenderQueue(queue);
}

/// Returns the shader in `slot`. If `slot` is null, first stores the shader `name` there.
const PiplineShaderMngr::Shader& GetOrFindShader(PiplineShaderMngr::Shader& slot, const char* name) {
    if (!slot) slot = engine::Shader::Find(name);
    return slot;
}

template <typename Change>
void ForEachMaterialBelow(engine::SceneObject& root, Change&& change) {
    for (engine::Renderer* renderer : root.GetComponentsBelow<engine::Renderer>(true)) {
        for (const auto& material : renderer->OwnMaterials()) {
            if (material) change(*material);
        }
    }
}

}  // namespace

void PiplineShaderMngr::SetMaterialRenderingMode(const Material& material, RenderingMode renderingMode) {
    switch (renderingMode) {
        case RenderingMode::Opaque:
            SetBlending(*material, One, Zero, true, OwnQueue);
            break;
        case RenderingMode::Cutout:
            SetBlending(*material, One, Zero, true, CutoutQueue);
            material->EnableKeyword(CutsOut);
            break;
        case RenderingMode::Fade:
            SetBlending(*material, SourceAlpha, OneMinusSourceAlpha, false, TransparentQueue);
            material->DisableKeyword(CutsOut);
            break;
        case RenderingMode::Transparent:
            SetBlending(*material, One, OneMinusSourceAlpha, false, TransparentQueue);
            material->DisableKeyword(CutsOut);
            break;
    }
}

RenderingMode PiplineShaderMngr::GetRenderMode(const Material& material) {
    const int32_t source = material->IntegerOrDefault(SourceBlend),
                  target = material->IntegerOrDefault(TargetBlend),
                  depth = material->IntegerOrDefault(WritesDepth);
    const int queue = material->RenderQueue();
    if (source == One && target == Zero && depth == 1 && queue == CutoutQueue) return RenderingMode::Cutout;
    if (target == OneMinusSourceAlpha && depth == 0 && queue == TransparentQueue) {
        if (source == SourceAlpha) return RenderingMode::Fade;
        if (source == One) return RenderingMode::Transparent;
    }
    return RenderingMode::Opaque;
}

void PiplineShaderMngr::SetFadeByCustomShader(engine::SceneObject& root, float aphaneityValue) {
    const Shader& shader = GetOrFindShader(FadeShader, "CustomShader/AlphaBlendWithBothSide");
    ForEachMaterialBelow(root, [&](engine::Material& material) {
        if (shader) material.SetShader(shader);
        material.SetFloat("_AlphaScale", aphaneityValue);
    });
}

void PiplineShaderMngr::SetStandard(engine::SceneObject& root) {
    const Shader& shader = GetOrFindShader(StandardShader, "Standard");
    ForEachMaterialBelow(root, [&](engine::Material& material) {
        if (shader) material.SetShader(shader);
        SetBlending(material, One, Zero, true, OwnQueue);
        for (const char* keyword : {CutsOut, Blends, Premultiplies}) material.DisableKeyword(keyword);
    });
}

void PiplineShaderMngr::LoadUrpShaderNormal(bool isStandard2Urp, std::function<void()> callback) {
    Shader& slot = isStandard2Urp ? UrpShader : StandardShader;
    if (slot) return callback();
    const char* key = isStandard2Urp ? "Assets/Avatar/Shader/MatCapUrp.shader"
                                     : "Assets/Avatar/Shader/MatCapStandard.shader";
    engine::Catalog::OfSpace().LoadAsset<engine::Shader>(key)->Then(
        [&slot, key, callback = std::move(callback)](const engine::LoadRequestOf<Shader>& load) {
            // Keep the shader that another call may have stored while this one was loading.
            if (!slot) slot = load.Result();
            if (slot)
                callback();
            else
                engine::LogError("Can't load the shader {0}, so avatars keep their current ones: {1}", key,
                                 load.Error());
        });
}

void PiplineShaderMngr::ChangeShaderByMaterial(const Shader& shader, const Material& material) {
    if (!shader || !material) return;
    // Restore the render queue, which SetShader() resets. Also set the main texture again, since it can have
    // another property name in the new shader. Tags and keywords stay as they are.
    const auto texture = material->MainTexture();
    const int queue = material->RenderQueue();
    material->SetShader(shader);
    if (texture) material->SetMainTexture(texture);
    material->SetRenderQueue(queue);
}

void PiplineShaderMngr::ChangeShaderByRender(const Shader& shader, const Renderers& allRender) {
    for (const auto& renderer : allRender) {
        if (!renderer) continue;
        for (const Material& material : renderer->OwnMaterials()) {
            const std::string name = material && material->Shader() ? material->Shader()->Name() : "";
            if (name != "Custom/Unlit/NaviArrowM" && name != "Telvo/Avatar/EyebrowStandard")
                ChangeShaderByMaterial(shader, material);
        }
    }
}

void PiplineShaderMngr::ChangeShader(bool isUrp, const Material& material) {
    LoadUrpShaderNormal(isUrp, [isUrp, waiting = engine::WeakAsset<engine::Material>(material)] {
        ChangeShaderByMaterial(isUrp ? UrpShader : StandardShader, waiting.Lock());
    });
}

void PiplineShaderMngr::ChangeShader(bool isUrp, const Renderers& allRender) {
    LoadUrpShaderNormal(
        isUrp, [isUrp, allRender] { ChangeShaderByRender(isUrp ? UrpShader : StandardShader, allRender); });
}

}  // namespace Telvo::RenderPipelines
