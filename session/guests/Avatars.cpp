#include "session/guests/Avatars.h"

#include "client/config/avatar/AvatarDefine.h"
#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/facade/NetworkAvatar.h"
#include "client/player/BodyIK.h"
#include "client/player/rig/Player.h"
#include "engine/scene/Layers.h"
#include "session/figure/Gaze.h"
#include "session/figure/Legs.h"
#include "session/figure/Names.h"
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

/// Above the head's bone: the eyes, and a place over hats.
constexpr float Eyes = 0.1f, Name = 0.45f;

/// Somebody has another body from now on, which takes the place of this one.
void Remake(const NetworkAvatar::PlayerRecord& record) {
    NetworkManager& session = *NetworkManager::Instance();
    const auto& me = GlobalData::Instance().Me;
    if (me && me->playerInfo == record)
        session.RefreshPlayerAvatar(&Player::Instance()->Owner());
    else
        session.RefreshPlayerAvatarOther(record, nullptr);
}

}  // namespace

void Avatars::Make(uint64_t avatarId, Callback callback) {
    StartTask(MakeOne(avatarId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID, std::move(callback)));
}

engine::Task<> Avatars::MakeOne(bool woman, Callback callback) {
    const auto wardrobe = Wardrobe::Instance();
    const auto body = co_await wardrobe->FetchBody(woman);
    co_await engine::NextFrame();
    co_await Wardrobe::Instance()->Turn();
    callback(body ? Build(body) : nullptr);
}

SceneObject* Avatars::Build(std::shared_ptr<const Wardrobe::Body> body) {
    SceneObject* object = SceneObject::Create("Avatar");
    // Nothing wakes up before all of it is there.
    object->SetActive(false);
    const auto figure = object->AddComponent<Figure>();
    figure->Embody(std::move(body));
    const auto anchor = [&](const char* name, engine::Vector3 place) {
        SceneObject* made = SceneObject::Create(name, object);
        made->Transform().SetLocalPosition(place);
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
    const auto names = object->AddComponent<Names>();
    const auto mark = object->AddComponent<FriendMark>();
    const auto fitAnchors = [object, figure = engine::Ref(&*figure), names = engine::Ref(&*names),
                             head = avatar->HeadAnchor] {
        names->PlaceAt(figure->HeadHeight() + Name);
        // A headset or a camera may have taken it along.
        if (head && head->Parent() == &object->Transform())
            head->SetLocalPosition({0, figure->HeadHeight() + Eyes, 0});
    };
    figure->OnDressed += {object, fitAnchors};
    avatar->OnReceivePlayerInfo = {object,
                                   [figure = engine::Ref(&*figure), names = engine::Ref(&*names),
                                    mark = engine::Ref(&*mark)](const NetworkAvatar::PlayerRecord& record) {
                                       names->Update();
                                       mark->Update();
                                       Likeness::Hear(record->Id, record->HeadIcon);
                                       figure->Wear({record->Equipment, record->SurfaceEx});
                                   }};
    // The own one: its camera may leave it out.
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
    twin.OnReceiveNewAvatar = {object, &Remake};
    if (animator) object->AddComponent<Legs>()->Follow(twin, *animator);
    fitAnchors();
    return object;
}

}  // namespace Hotfix
