#include "client/player/camera/TransparentControl.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/framework/App.h"
#include "engine/assets/Catalog.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

const engine::PropertyName ColourName("_Color"), OpacityName("_AlphaScale");

/// Restores the original materials of a renderer. Keeps a colour or texture that other code has changed while
/// the renderer was faded, for example because a lamp was switched off or a video has started.
void RestoreMaterials(engine::Renderer& renderer, const TransparentControl::TransparentParam& param) {
    renderer.SetSharedMaterials(param.SharedMats);
    for (size_t i = 0; i < param.SharedMats.size(); ++i) {
        if (!param.SharedMats[i]) continue;
        const engine::Material &before = *param.SharedMats[i], &faded = *param.Materials[i];
        engine::Colour colour = faded.ColourOrDefault(ColourName);
        colour.a = before.ColourOrDefault(ColourName).a;
        const auto picture = faded.GetTexture(before.MainTextureName());
        if (colour == before.ColourOrDefault(ColourName) && picture == before.MainTexture()) continue;
        engine::Material& own = *renderer.OwnMaterials()[i];
        own.SetColour(ColourName, colour);
        if (picture) own.SetMainTexture(picture);
    }
}

}  // namespace

void TransparentControl::OnCreated() {
    TransparentLayer = engine::layers::Mask("RaycastTransparent");
    transShader = engine::Shader::Find("Ostrel/Transparent");
    APPFramework::Utility::App::Instance()->StartTask(
        LoadUrpShader("Assets/UrpShader/URPBase/OstrelTransparentUrp.shader", {}));
}

/// Restores all materials, since nothing would restore them while this component is disabled.
void TransparentControl::OnDisabled() {
    m_hits.clear();
    for (auto& [renderer, param] : transparentDic) param->IsTransparent = false;
    for (auto& [group, isInTheWay] : m_hiddenCanvases) isInTheWay = false;
    RemoveUnuseTransparent();
}

engine::Task<> TransparentControl::LoadUrpShader(std::string path, ShaderCallback callback) {
    const engine::Ref<TransparentControl> self = this;
    const auto load = engine::Catalog::OfClient().LoadAsset<engine::Shader>(path);
    co_await load;
    if (!load->Result() || !self) co_return;
    transShaderUrp = load->Result();
    callback(transShaderUrp);
}

void TransparentControl::AddTransparent(engine::Renderer& renderer) {
    const auto& shader = GlobalData::Instance().pipeline.empty() ? transShader : transShaderUrp;
    // If the shader is still loading, do nothing. The next frame finds the same obstacle again.
    if (!shader) return;
    Param& param = transparentDic[&renderer];
    if (!param) {
        param = TransParamPool.GetItem();
        param->Reset();
        param->SharedMats = renderer.SharedMaterials();
        for (const auto& material : param->SharedMats) {
            // Copy even materials that only this renderer uses. Otherwise the changes below would remain
            // after the fading.
            param->Materials.push_back(material ? engine::Asset<engine::Material>::Make(*material) : nullptr);
            if (!material) continue;
            // Let materials that ignore lights, such as those of lanterns and video screens, stay unlit.
            if (material->Shader() && material->Shader()->Name() == "Unlit")
                param->Materials.back()->EnableKeyword("_UNLIT");
            param->Materials.back()->SetShader(shader);
            // Use the render queue of the transparent shader, even if the material has set its own.
            param->Materials.back()->SetRenderQueue(-1);
        }
        renderer.SetSharedMaterials(std::move(param->Materials));
        // Store the renderer's own copies of the materials. If a video changes them while the renderer is
        // faded, RestoreMaterials() keeps the changes.
        param->Materials = renderer.OwnMaterials();
    }
    param->IsTransparent = true;
}

void TransparentControl::FadeObject(engine::SceneObject& object) {
    object.Walk(false, [this](engine::SceneObject& part) {
        if (const auto renderer = part.GetComponent<engine::Renderer>()) AddTransparent(*renderer);
        if (part.GetComponent<engine::ui::Canvas>() && IsInTheWay(part.Transform())) HideCanvas(part);
    });
}

/// Returns whether a canvas on a faded object hides the player. It doesn't if camera and player are both in
/// front of the canvas, for example because the player stands close to a board to read it.
bool TransparentControl::IsInTheWay(const engine::Transform& canvas) const {
    const auto eye = engine::Camera::Main();
    if (!eye) return true;
    const auto isBehind = [&](const engine::Transform& other) {
        return Dot(other.Position() - canvas.Position(), canvas.Forward()) >= 0;
    };
    return isBehind(eye->Transform()) || isBehind(TargetObject ? *TargetObject : Transform());
}

/// Hides a canvas on a faded object, since its text would still cover the player. Skips a canvas if other
/// code has given it a CanvasGroup.
void TransparentControl::HideCanvas(engine::SceneObject& canvas) {
    auto group = canvas.GetComponent<engine::ui::CanvasGroup>();
    if (group && !m_hiddenCanvases.contains(group)) return;
    if (!group) group = canvas.AddComponent<engine::ui::CanvasGroup>();
    group->SetAlpha(0);
    m_hiddenCanvases[group] = true;
}

void TransparentControl::UpdateTransparentObject() {
    const float frame = engine::FrameTime();
    m_hits.clear();
    for (auto& [group, isInTheWay] : m_hiddenCanvases) isInTheWay = false;
    for (auto& [renderer, param] : transparentDic) {
        param->IsTransparent = false;
        const bool hasOwnColour = renderer && renderer->GetPropertyBlock().Has(ColourName);
        for (const auto& material : param->Materials) {
            // The time advances once for each material, so renderers with several materials fade faster.
            param->CurrentFadeTime += frame;
            if (!material) continue;
            engine::Colour colour = material->ColourOrDefault(ColourName);
            colour.a = engine::Lerp(1.f, DestTransparent, param->CurrentFadeTime / FadeInTime);
            material->SetColour(ColourName, colour);
            if (hasOwnColour) material->SetFloat(OpacityName, colour.a);
        }
    }
}

void TransparentControl::RemoveUnuseTransparent() {
    std::erase_if(transparentDic, [this](const auto& entry) {
        const auto& [renderer, param] = entry;
        if (param->IsTransparent) return false;
        if (renderer) RestoreMaterials(*renderer, *param);
        param->Reset();
        TransParamPool.ReleaseItem(param);
        return true;
    });
    std::erase_if(m_hiddenCanvases, [](const auto& entry) {
        const auto& [group, isInTheWay] = entry;
        if (!isInTheWay && group) group->Remove();
        return !isInTheWay;
    });
}

void TransparentControl::UpdateRayCastHit(const engine::RayHit& hit) {
    const engine::Ref object = &hit.Object();
    if (std::ranges::find(m_hits, object) == m_hits.end()) m_hits.push_back(object);
    FadeObject(hit.Object());
}

bool TransparentControl::IsSeenThrough(const engine::SceneObject& object) const {
    return std::ranges::any_of(m_hits, [&](const auto& hit) {
        const engine::SceneObject* part = &object;
        while (part && part != hit.Get()) part = part->Parent();
        return part != nullptr;
    });
}

void TransparentControl::UpdateRayCastHit() {
    const engine::Vector3 from = Transform().Position();
    const engine::Vector3 way = TargetObject->Position() + engine::Vector3{0, Height, 0} - from;
    for (const engine::RayHit& hit :
         engine::physics::RaycastAll({from, way.Normalised()}, way.Length(), TransparentLayer))
        UpdateRayCastHit(hit);
}

void TransparentControl::UpdateSelf() {
    if (!TargetObject || !transShaderUrp) return;
    UpdateTransparentObject();
    UpdateRayCastHit();
    RemoveUnuseTransparent();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
