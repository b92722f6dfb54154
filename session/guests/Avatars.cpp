#include "session/guests/Avatars.h"

#include "client/config/avatar/AvatarDefine.h"
#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/facade/NetworkAvatar.h"
#include "client/player/BodyIK.h"
#include "client/player/rig/Player.h"
#include "engine/scene/Layers.h"
#include "session/figure/CharacterTag.h"
#include "session/figure/Gaze.h"
#include "session/figure/WalkAnimator.h"
#include "session/fitting/SelfPortrait.h"
#include "session/social/FriendMark.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::VR::Vask::NetworkAvatar;
using Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarDefine;
using Telvo::Zuzi::QEL::MetaCore::BodyIK;
using Telvo::Zuzi::QEL::MetaCore::GlobalData;
using Telvo::Zuzi::QEL::MetaCore::NetworkManager;

namespace {

/// Heights above the head's bone, in metres. `Eyes`: of the eyes. `Name`: of the name tag, which has to be
/// above hats.
constexpr float Eyes = 0.1f, Name = 0.45f;

/// Replaces the avatar of a player who has changed into another body.
void ReplaceAvatar(const NetworkAvatar::PlayerRecord& record) {
    NetworkManager& session = *NetworkManager::Instance();
    const auto& me = GlobalData::Instance().Me;
    if (me && me->playerInfo == record)
        session.RefreshPlayerAvatar(&Player::Instance()->Owner());
    else
        session.RefreshPlayerAvatarOther(record, nullptr);
}

}  // namespace

void Avatars::Make(uint64_t avatarId, Callback callback) {
    StartTask(LoadAvatar(avatarId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID, std::move(callback)));
}

engine::Task<> Avatars::LoadAvatar(bool woman, Callback callback) {
    const auto wardrobe = Wardrobe::Instance();
    const auto body = co_await wardrobe->FetchBody(woman);
    co_await engine::NextFrame();
    co_await Wardrobe::Instance()->WaitForTurn();
    callback(body ? Build(body) : nullptr);
}

SceneObject* Avatars::Build(std::shared_ptr<const Wardrobe::Body> body) {
    SceneObject* object = SceneObject::Create("Avatar");
    // Keep the object inactive until it's complete, so that no component starts before that.
    object->SetActive(false);
    const auto figure = object->AddComponent<Figure>();
    figure->CreateBody(std::move(body));
    const auto anchor = [&](const char* name, engine::Vector3 position) {
        SceneObject* made = SceneObject::Create(name, object);
        made->Transform().SetLocalPosition(position);
        return &made->Transform();
    };
    const auto avatar = object->AddComponent<NetworkAvatar>();
    avatar->HeadAnchor = anchor("HeadAnchor", {});
    avatar->LeftHandAnchor = anchor("LeftHandAnchor", {-0.3f, 0.9f, 0.1f});
    avatar->RightHandAnchor = anchor("RightHandAnchor", {0.3f, 0.9f, 0.1f});
    avatar->headObject = figure->Body()->Find("Body/HeadObject");
    avatar->hairObject = figure->Body()->Find("Body/HairObject");
    object->AddComponent<BodyIK>()->root = &figure->Body()->Transform();
    avatar->IsStatic = false;
    const auto animator = figure->Animator();
    if (animator) {
        for (engine::AnimatorState& state : animator->states) {
            if (state.name == "land") state.next = "idle";
        }
        avatar->modelAnim = animator;
    }
    object->AddComponent<Gaze>();
    const auto tag = object->AddComponent<CharacterTag>();
    const auto mark = object->AddComponent<FriendMark>();
    const auto fitAnchors = [object, figure = engine::Ref(&*figure), tag = engine::Ref(&*tag),
                             head = avatar->HeadAnchor] {
        tag->PlaceAt(figure->HeadHeight() + Name);
        // Don't move the head's anchor if a headset or a camera has attached it to another object.
        if (head && head->Parent() == &object->Transform())
            head->SetLocalPosition({0, figure->HeadHeight() + Eyes, 0});
    };
    figure->OnDressed += {object, fitAnchors};
    avatar->OnReceivePlayerInfo = {object,
                                   [figure = engine::Ref(&*figure), tag = engine::Ref(&*tag),
                                    mark = engine::Ref(&*mark)](const NetworkAvatar::PlayerRecord& record) {
                                       tag->Update();
                                       mark->Update();
                                       PortraitLoader::UpdateHeadIcon(record->Id, record->HeadIcon);
                                       figure->Wear({record->Equipment, record->SurfaceEx});
                                   }};
    // If this is the local player's avatar, put it on its own layer, so that the user's camera can hide it.
    avatar->OnBindSelf += {object, [object] {
                               object->GetOrAddComponent<SelfPortrait>();
                               const int layer = engine::layers::ByName("SelfPlayer"),
                                         head = engine::layers::ByName("SelfHead");
                               object->Walk(true, [&](SceneObject& part) {
                                   if (part.Layer() != head) part.SetLayer(layer);
                               });
                           }};
    object->SetActive(true);
    NetworkAvatar::CoreAvatar& twin = *avatar->newNetworkAvatar;
    twin.IsStatic = false;
    twin.OnReceiveNewAvatar = {object, &ReplaceAvatar};
    if (animator) object->AddComponent<WalkAnimator>()->SetAvatar(twin, *animator);
    fitAnchors();
    return object;
}

}  // namespace Hotfix
