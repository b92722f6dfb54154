#include "outside/logic/hotfix/Avatars.h"

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/BodyIK.h"
#include "engine/scene/Layers.h"
#include "outside/logic/hotfix/Legs.h"
#include "outside/logic/hotfix/Names.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::Zuzi::QEL::MetaCore::BodyIK;
using Telvo::Zuzi::QEL::MetaCore::NetworkAvatar;

std::string Avatars::ModelOf(uint64_t avatarId) {
    // 1 is the first man, 2 the first woman, and so on; whoever isn't among them gets one of them.
    const uint64_t person = (avatarId + People - 1) % People;
    return engine::Format("Models/People/{0}{1}.glb", person % 2 == 0 ? "Male" : "Female", person / 2 + 1);
}

void Avatars::Make(uint64_t avatarId, Callback callback) {
    auto& model = m_models[ModelOf(avatarId)];
    if (!model || model->Status() == engine::LoadStatus::Failed)
        model = engine::Catalog::Internal().LoadAsset<engine::Template>(ModelOf(avatarId));
    model->Then(
        {this, [callback = std::move(callback)](engine::LoadingOf<engine::Asset<engine::Template>>& load) {
             callback(load.Result() ? Build(*load.Result()) : nullptr);
         }});
}

SceneObject* Avatars::Build(const engine::Template& model) {
    SceneObject* figure = SceneObject::Create("Avatar");
    // Nothing wakes up before all of it is there.
    figure->SetActive(false);
    SceneObject* body = engine::Instantiate(model.Root(), figure);
    const auto anchor = [&](const char* name, engine::Vector3 place) {
        SceneObject* made = SceneObject::Create(name, figure);
        made->Transform().SetLocalPosition(place);
        return &made->Transform();
    };
    const auto avatar = figure->AddComponent<NetworkAvatar>();
    avatar->HeadAnchor = anchor("HeadAnchor", {0, 1.6f, 0});
    avatar->LeftHandAnchor = anchor("LeftHandAnchor", {-0.3f, 0.9f, 0.1f});
    avatar->RightHandAnchor = anchor("RightHandAnchor", {0.3f, 0.9f, 0.1f});
    avatar->headObject = body->Find("Body/HeadObject");
    avatar->hairObject = body->Find("Body/HairObject");
    figure->AddComponent<BodyIK>()->root = &body->Transform();
    avatar->IsStatic = false;
    if (engine::Animator* animator = body->GetComponent<engine::Animator>()) {
        for (engine::AnimatorState& state : animator->states) {
            if (state.name == "land") state.next = "idle";
        }
        avatar->modelAnim = animator;
        figure->AddComponent<Legs>()->Follow(*avatar, *animator);
    }
    figure->AddComponent<Names>();
    // The own one: its camera may leave it out.
    avatar->OnBindSelf += {figure, [figure] {
                               const int layer = engine::layers::ByName("SelfPlayer"),
                                         head = engine::layers::ByName("SelfHead");
                               figure->Walk(true, [&](SceneObject& part) {
                                   if (part.Layer() != head) part.SetLayer(layer);
                               });
                           }};
    figure->SetActive(true);
    return figure;
}

}  // namespace Hotfix
