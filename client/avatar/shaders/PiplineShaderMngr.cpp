#include "client/avatar/shaders/PiplineShaderMngr.h"

#include "engine/assets/Catalog.h"
#include "engine/base/Log.h"

namespace Telvo::RenderPipelines {

namespace {

// Blend factors, with the numbers from Shader.h.
constexpr int32_t Zero = 0, One = 1, SourceAlpha = 5, OneMinusSourceAlpha = 10;
// Render queues. `ShaderQueue` stands for the queue of the material's shader.
constexpr int ShaderQueue = -1, CutoutQueue = 2450, TransparentQueue = 3000;

// Names of the shaders' properties, then of their keywords.
constexpr const char *SourceBlend = "_SrcBlend", *TargetBlend = "_DstBlend", *WritesDepth = "_ZWrite";
constexpr const char *CutoutKeyword = "_ALPHATEST_ON", *BlendKeyword = "_ALPHABLEND_ON",
                     *PremultiplyKeyword = "_ALPHAPREMULTIPLY_ON";

/// How a material is combined with the picture behind it.
struct BlendSettings {
    /// Blend factors of the material's own colour and of the picture behind it.
    int32_t source, target;
    bool writesDepth;
    int queue;
};

void SetBlending(engine::Material& material, const BlendSettings& settings) {
    material.SetInteger(SourceBlend, settings.source);
    material.SetInteger(TargetBlend, settings.target);
    material.SetInteger(WritesDepth, settings.writesDepth);
    material.SetRenderQueue(settings.queue);
}

/// Returns the shader in `slot`. If `slot` is null, first stores the shader `name` there.
const PiplineShaderMngr::Shader& GetOrFindShader(PiplineShaderMngr::Shader& slot, const char* name) {
    if (!slot) slot = engine::Shader::Find(name);
    return slot;
}

/// Calls `change` for all materials on and below `root`. These are the renderers' own copies, so other
/// objects with the same materials don't change.
template <typename Change>
void ForEachMaterialBelow(engine::SceneObject& root, Change&& change) {
    for (engine::Renderer* renderer : root.GetComponentsBelow<engine::Renderer>(/*withInactive=*/true)) {
        for (const auto& material : renderer->OwnMaterials()) {
            if (material) change(*material);
        }
    }
}

}  // namespace

void PiplineShaderMngr::SetMaterialRenderingMode(const Material& material, RenderingMode renderingMode) {
    switch (renderingMode) {
        case RenderingMode::Opaque:
            // Unlike the other modes, this one leaves `CutoutKeyword` as it is.
            SetBlending(*material,
                        {.source = One, .target = Zero, .writesDepth = true, .queue = ShaderQueue});
            break;
        case RenderingMode::Cutout:
            SetBlending(*material,
                        {.source = One, .target = Zero, .writesDepth = true, .queue = CutoutQueue});
            material->EnableKeyword(CutoutKeyword);
            break;
        case RenderingMode::Fade:
            SetBlending(*material, {.source = SourceAlpha,
                                    .target = OneMinusSourceAlpha,
                                    .writesDepth = false,
                                    .queue = TransparentQueue});
            material->DisableKeyword(CutoutKeyword);
            break;
        case RenderingMode::Transparent:
            // Unlike in Fade, the material's own colour keeps its full strength, like reflections on glass.
            SetBlending(*material, {.source = One,
                                    .target = OneMinusSourceAlpha,
                                    .writesDepth = false,
                                    .queue = TransparentQueue});
            material->DisableKeyword(CutoutKeyword);
            break;
    }
}

RenderingMode PiplineShaderMngr::GetRenderMode(const Material& material) {
    const int32_t source = material->IntegerOrDefault(SourceBlend);
    const int32_t target = material->IntegerOrDefault(TargetBlend);
    const int32_t writesDepth = material->IntegerOrDefault(WritesDepth);
    const int queue = material->RenderQueue();

    const bool isCutout = source == One && target == Zero && writesDepth == 1 && queue == CutoutQueue;
    if (isCutout) return RenderingMode::Cutout;

    // Fade and Transparent differ only in the factor of the material's own colour.
    const bool showsBackground =
        target == OneMinusSourceAlpha && writesDepth == 0 && queue == TransparentQueue;
    if (showsBackground && source == SourceAlpha) return RenderingMode::Fade;
    if (showsBackground && source == One) return RenderingMode::Transparent;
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
        SetBlending(material, {.source = One, .target = Zero, .writesDepth = true, .queue = ShaderQueue});
        for (const char* keyword : {CutoutKeyword, BlendKeyword, PremultiplyKeyword})
            material.DisableKeyword(keyword);
    });
}

/// Despite its name, loads the shader for either pipeline.
void PiplineShaderMngr::LoadUrpShaderNormal(bool isUrp, std::function<void()> callback) {
    // The loaded shader is kept here for later calls.
    Shader& slot = isUrp ? UrpShader : StandardShader;
    if (slot) {
        callback();
        return;
    }

    const char* key =
        isUrp ? "Assets/Avatar/Shader/MatCapUrp.shader" : "Assets/Avatar/Shader/MatCapStandard.shader";
    auto onLoaded = [&slot, key, callback = std::move(callback)](const engine::LoadRequestOf<Shader>& load) {
        // Keep the shader that another call may have stored while this one was loading.
        if (!slot) slot = load.Result();
        if (slot)
            callback();
        else
            engine::LogError("Can't load the shader {0}, so avatars keep their current ones: {1}", key,
                             load.Error());
    };
    engine::Catalog::OfSpace().LoadAsset<engine::Shader>(key)->Then(std::move(onLoaded));
}

void PiplineShaderMngr::ChangeShaderByMaterial(const Shader& shader, const Material& material) {
    if (!shader || !material) return;
    // Restore the render queue, which SetShader() resets. Also set the main texture again, since it can have
    // another property name in the new shader.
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
            // Eyebrows and navigation arrows keep their own shaders.
            const std::string name = material && material->Shader() ? material->Shader()->Name() : "";
            const bool keepsShader =
                name == "Custom/Unlit/NaviArrowM" || name == "Telvo/Avatar/EyebrowStandard";
            if (!keepsShader) ChangeShaderByMaterial(shader, material);
        }
    }
}

void PiplineShaderMngr::ChangeShader(bool isUrp, const Material& material) {
    auto changeShader = [isUrp, weakMaterial = engine::WeakAsset<engine::Material>(material)] {
        // This is null if the material was released while the shader was loading. Then nothing changes.
        const Material stillUsed = weakMaterial.Lock();
        ChangeShaderByMaterial(isUrp ? UrpShader : StandardShader, stillUsed);
    };
    LoadUrpShaderNormal(isUrp, std::move(changeShader));
}

void PiplineShaderMngr::ChangeShader(bool isUrp, const Renderers& allRender) {
    auto changeShaders = [isUrp, allRender] {
        ChangeShaderByRender(isUrp ? UrpShader : StandardShader, allRender);
    };
    LoadUrpShaderNormal(isUrp, std::move(changeShaders));
}

}  // namespace Telvo::RenderPipelines
