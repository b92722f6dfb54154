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
        const engine::Material& original = *param.SharedMats[i];
        const engine::Material& faded = *param.Materials[i];

        // Compare without the opacity, which was changed by the fading.
        const engine::Colour originalColour = original.ColourOrDefault(ColourName);
        engine::Colour colour = faded.ColourOrDefault(ColourName);
        colour.a = originalColour.a;
        const auto texture = faded.GetTexture(original.MainTextureName());
        const bool isUnchanged = colour == originalColour && texture == original.MainTexture();
        if (isUnchanged) continue;

        // Other renderers may share the original, so change only this renderer's own copy.
        engine::Material& restored = *renderer.OwnMaterials()[i];
        restored.SetColour(ColourName, colour);
        if (texture) restored.SetMainTexture(texture);
    }
}

/// Returns a copy of a material that is drawn with `shader`, the shader for faded objects.
engine::Asset<engine::Material> MakeTransparent(const engine::Material& original,
                                                const engine::Asset<engine::Shader>& shader) {
    auto copy = engine::Asset<engine::Material>::Make(original);
    // Let materials that ignore lights, such as those of lanterns and video screens, stay unlit.
    if (original.Shader() && original.Shader()->Name() == "Unlit") copy->EnableKeyword("_UNLIT");
    copy->SetShader(shader);
    // Use the render queue of the transparent shader, even if the material has set its own.
    constexpr int QueueOfShader = -1;
    copy->SetRenderQueue(QueueOfShader);
    return copy;
}

/// Gives a renderer transparent materials. Stores them in `param`, together with the original ones.
void ReplaceMaterials(engine::Renderer& renderer, const engine::Asset<engine::Shader>& shader,
                      TransparentControl::TransparentParam& param) {
    param.SharedMats = renderer.SharedMaterials();
    // Copy even materials that only this renderer uses. Otherwise their changes would remain after the
    // fading.
    std::vector<engine::Asset<engine::Material>> transparent;
    for (const auto& material : param.SharedMats)
        transparent.push_back(material ? MakeTransparent(*material, shader) : nullptr);
    renderer.SetSharedMaterials(std::move(transparent));
    // Store the renderer's own copies of the materials. If a video changes them while the renderer is
    // faded, RestoreMaterials() keeps the changes.
    param.Materials = renderer.OwnMaterials();
}

}  // namespace

void TransparentControl::OnCreated() {
    m_fadingLayer = engine::layers::Mask("RaycastTransparent");
    m_standardShader = engine::Shader::Find("Ostrel/Transparent");
    // If the client uses a render pipeline, faded objects need this shader instead.
    APPFramework::Utility::App::Instance()->StartTask(
        LoadUrpShader("Assets/UrpShader/URPBase/OstrelTransparentUrp.shader", /*callback=*/{}));
}

/// Restores all materials, since nothing would restore them while this component is disabled.
void TransparentControl::OnDisabled() {
    // Treat everything as out of the way.
    m_obstacles.clear();
    for (auto& [renderer, param] : m_fadedRenderers) param->IsTransparent = false;
    for (auto& [group, isInTheWay] : m_hiddenCanvases) isInTheWay = false;
    RemoveUnuseTransparent();
}

engine::Task<> TransparentControl::LoadUrpShader(std::string path, ShaderCallback callback) {
    const engine::Ref<TransparentControl> self = this;
    const auto load = engine::Catalog::OfClient().LoadAsset<engine::Shader>(path);
    co_await load;
    // This component may have been destroyed while the shader was loading.
    if (!load->Result() || !self) co_return;
    m_pipelineShader = load->Result();
    callback(m_pipelineShader);  // does nothing if it's empty
}

void TransparentControl::AddTransparent(engine::Renderer& renderer) {
    const auto& shader = GlobalData::Instance().pipeline.empty() ? m_standardShader : m_pipelineShader;
    // If the shader is still loading, do nothing. The next frame finds the same obstacle again.
    if (!shader) return;

    Param& param = m_fadedRenderers[&renderer];
    const bool isFadedAlready = param != nullptr;
    if (!isFadedAlready) {
        param = m_paramPool.GetItem();
        param->Reset();
        ReplaceMaterials(renderer, shader, *param);
    }
    param->IsTransparent = true;
}

/// Fades all renderers of an object and of its children, and hides their canvases if these cover the player.
void TransparentControl::FadeObject(engine::SceneObject& object) {
    object.Walk(/*withInactive=*/false, [this](engine::SceneObject& part) {
        if (const auto renderer = part.GetComponent<engine::Renderer>()) AddTransparent(*renderer);
        if (part.GetComponent<engine::ui::Canvas>() && IsInTheWay(part.Transform())) HideCanvas(part);
    });
}

/// Returns whether a canvas on a faded object hides the player. It doesn't if camera and player are both in
/// front of the canvas, for example because the player stands close to a board to read it.
bool TransparentControl::IsInTheWay(const engine::Transform& canvas) const {
    const auto eye = engine::Camera::Main();
    if (!eye) return true;
    const engine::Transform& player = TargetObject ? *TargetObject : Transform();
    // The forward axis of a canvas points away from its readers.
    const auto isBehind = [&](const engine::Transform& other) {
        return Dot(other.Position() - canvas.Position(), canvas.Forward()) >= 0;
    };
    return isBehind(eye->Transform()) || isBehind(player);
}

/// Hides a canvas on a faded object, since its text would still cover the player. Skips a canvas to which
/// other code has added a CanvasGroup, since RestoreCanvases() would remove this group.
void TransparentControl::HideCanvas(engine::SceneObject& canvas) {
    auto group = canvas.GetComponent<engine::ui::CanvasGroup>();
    if (group && !m_hiddenCanvases.contains(group)) return;
    if (!group) group = canvas.AddComponent<engine::ui::CanvasGroup>();
    group->SetAlpha(0);
    m_hiddenCanvases[group] = true;  // it's in the way in this frame
}

/// Begins a frame: fades the renderers further, and assumes that nothing is in the way any more.
/// UpdateRayCastHit() marks this frame's obstacles again, and RemoveUnuseTransparent() restores all others.
void TransparentControl::UpdateTransparentObject() {
    m_obstacles.clear();
    for (auto& [group, isInTheWay] : m_hiddenCanvases) isInTheWay = false;
    for (auto& [renderer, param] : m_fadedRenderers) {
        param->IsTransparent = false;
        const bool hasOwnColour = renderer && renderer->GetPropertyBlock().Has(ColourName);
        FadeFurther(*param, hasOwnColour);
    }
}

/// Fades a renderer's materials by one frame. `hasOwnColour`: whether the renderer has a colour that hides
/// the colours of its materials.
void TransparentControl::FadeFurther(TransparentParam& param, bool hasOwnColour) const {
    const float seconds = engine::FrameTime();
    for (const auto& material : param.Materials) {
        // The time advances once for each material, so renderers with several materials fade faster.
        param.CurrentFadeTime += seconds;
        if (!material) continue;
        engine::Colour colour = material->ColourOrDefault(ColourName);
        colour.a = engine::Lerp(1.f, DestTransparent, param.CurrentFadeTime / FadeInTime);
        material->SetColour(ColourName, colour);
        // The renderer's colour replaces this one, so set the opacity separately, too.
        if (hasOwnColour) material->SetFloat(OpacityName, colour.a);
    }
}

void TransparentControl::RemoveUnuseTransparent() {
    RestoreRenderers();
    RestoreCanvases();
}

/// Restores the renderers that are no longer in the way.
void TransparentControl::RestoreRenderers() {
    for (auto entry = m_fadedRenderers.begin(); entry != m_fadedRenderers.end();) {
        const auto& [renderer, param] = *entry;
        const bool isInTheWay = param->IsTransparent;
        if (isInTheWay) {
            ++entry;
            continue;
        }
        if (renderer) RestoreMaterials(*renderer, *param);
        param->Reset();
        m_paramPool.ReleaseItem(param);
        entry = m_fadedRenderers.erase(entry);
    }
}

/// Shows the canvases again that are no longer in the way.
void TransparentControl::RestoreCanvases() {
    for (auto entry = m_hiddenCanvases.begin(); entry != m_hiddenCanvases.end();) {
        const auto& [group, isInTheWay] = *entry;
        if (isInTheWay) {
            ++entry;
            continue;
        }
        // Without its CanvasGroup, the canvas is visible again.
        if (group) group->Remove();
        entry = m_hiddenCanvases.erase(entry);
    }
}

void TransparentControl::UpdateRayCastHit(const engine::RayHit& hit) {
    const engine::Ref object = &hit.Object();
    if (std::ranges::find(m_obstacles, object) == m_obstacles.end()) m_obstacles.push_back(object);
    FadeObject(hit.Object());
}

bool TransparentControl::IsSeenThrough(const engine::SceneObject& object) const {
    return std::ranges::any_of(m_obstacles, [&](const auto& hit) { return hit && object.IsWithin(*hit); });
}

void TransparentControl::UpdateRayCastHit() {
    const engine::Vector3 from = Transform().Position();
    const engine::Vector3 toTarget = TargetObject->Position() + engine::Vector3{0, Height, 0} - from;
    const engine::Ray ray{from, toTarget.Normalised()};
    for (const engine::RayHit& hit : engine::physics::RaycastAll(ray, toTarget.Length(), m_fadingLayer))
        UpdateRayCastHit(hit);
}

void TransparentControl::UpdateSelf() {
    if (!TargetObject || !m_pipelineShader) return;
    UpdateTransparentObject();  // forgets what was in the way in the last frame
    UpdateRayCastHit();         // fades what is in the way
    RemoveUnuseTransparent();   // restores everything else
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
