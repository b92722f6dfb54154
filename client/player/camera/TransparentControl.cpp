#include "client/player/camera/TransparentControl.h"

#include "client/core/GlobalData.h"
#include "client/framework/App.h"
#include "engine/assets/Catalog.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void TransparentControl::OnCreated() {
    TransparentLayer = engine::layers::Mask(engine::layers::ByName("RaycastTransparent"));
    transShader = engine::Shader::Find("Ostrel/Transparent");
    APPFramework::Utility::App::Instance()->StartTask(
        LoadUrpShader("Assets/UrpShader/URPBase/OstrelTransparentUrp.shader", {}));
}

/// Nobody would give the materials back later.
void TransparentControl::OnDisabled() {
    for (auto& [renderer, param] : transparentDic) param->IsTransparent = false;
    RemoveUnuseTransparent();
}

engine::Task<> TransparentControl::LoadUrpShader(std::string path, ShaderCallback callback) {
    const engine::Ref<TransparentControl> self = this;
    const auto load = engine::Catalog::Internal().LoadAsset<engine::Shader>(path);
    co_await load;
    if (!load->Result() || !self) co_return;
    transShaderUrp = load->Result();
    callback(transShaderUrp);
}

void TransparentControl::AddTransparent(engine::Renderer& renderer) {
    Param& param = transparentDic[&renderer];
    if (!param) {
        param = TransParamPool.GetItem();
        param->Reset();
        param->SharedMats = renderer.SharedMaterials();
        const auto& shader = GlobalData::Instance().pipeline.empty() ? transShader : transShaderUrp;
        for (const auto& material : param->SharedMats) {
            // Copies also of materials that are the renderer's own, or it would get back what was changed.
            param->Materials.push_back(material ? engine::Asset<engine::Material>::Make(*material) : nullptr);
            if (material && shader) param->Materials.back()->SetShader(shader);
        }
        if (shader) renderer.SetSharedMaterials(param->Materials);
    }
    param->IsTransparent = true;
}

void TransparentControl::AddBelow(engine::SceneObject& object) {
    object.Walk(false, [this](engine::SceneObject& part) {
        if (const auto renderer = part.GetComponent<engine::Renderer>()) AddTransparent(*renderer);
    });
}

void TransparentControl::UpdateTransparentObject() {
    static const engine::PropertyName ColourName("_Color");
    const float frame = engine::Application::Get().clock.FrameTime();
    for (auto& [renderer, param] : transparentDic) {
        param->IsTransparent = false;
        for (const auto& material : param->Materials) {
            // Once for each material: things of many parts fade faster.
            param->CurrentFadeTime += frame;
            if (!material) continue;
            engine::Colour colour = material->ColourOf(ColourName);
            colour.a = engine::Lerp(1.f, DestTransparent, param->CurrentFadeTime / FadeInTime);
            material->SetColour(ColourName, colour);
        }
    }
}

void TransparentControl::RemoveUnuseTransparent() {
    std::erase_if(transparentDic, [this](const auto& entry) {
        const auto& [renderer, param] = entry;
        if (param->IsTransparent) return false;
        if (renderer) renderer->SetSharedMaterials(param->SharedMats);
        param->Reset();
        TransParamPool.ReleaseItem(param);
        return true;
    });
}

void TransparentControl::UpdateRayCastHit(const engine::RayHit& hit) { AddBelow(hit.Object()); }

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
