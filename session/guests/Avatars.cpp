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

/// Heights above the head's bone, in metres. The name tag has to be above hats.
constexpr float EyesAboveHead = 0.1f, NameTagAboveHead = 0.45f;

/// Replaces the avatar of a player who has changed into another body.
void ReplaceAvatar(const NetworkAvatar::PlayerRecord& record) {
    NetworkManager& session = *NetworkManager::Instance();
    const auto& me = GlobalData::Instance().Me;
    if (me && me->playerInfo == record)
        session.RefreshPlayerAvatar(&Player::Instance()->Owner());
    else
        session.RefreshPlayerAvatarOther(record, nullptr);
}

/// Adds an empty object to the avatar, to which other code can attach things. Returns its transform.
engine::Transform* AddAnchor(SceneObject& avatar, const char* name, engine::Vector3 position) {
    SceneObject* anchor = SceneObject::Create(name, &avatar);
    anchor->Transform().SetLocalPosition(position);
    return &anchor->Transform();
}

/// Tells `avatar` which parts of the figure's body belong to it, and adds the anchors of its head and hands.
void ConnectBody(NetworkAvatar& avatar, const Figure& figure) {
    SceneObject& object = avatar.Owner();
    avatar.HeadAnchor = AddAnchor(object, "HeadAnchor", {});
    avatar.LeftHandAnchor = AddAnchor(object, "LeftHandAnchor", {-0.3f, 0.9f, 0.1f});
    avatar.RightHandAnchor = AddAnchor(object, "RightHandAnchor", {0.3f, 0.9f, 0.1f});
    avatar.headObject = figure.Body()->Find("Body/HeadObject");
    avatar.hairObject = figure.Body()->Find("Body/HairObject");
    object.AddComponent<BodyIK>()->root = &figure.Body()->Transform();
}

/// Updates the avatar's looks each time that the server sends its player's record.
void FollowPlayerRecord(NetworkAvatar& avatar, Figure& figure, CharacterTag& tag, FriendMark& mark) {
    const auto onPlayerInfo = [figure = engine::Ref(&figure), tag = engine::Ref(&tag),
                               mark = engine::Ref(&mark)](const NetworkAvatar::PlayerRecord& record) {
        tag->Update();
        mark->Update();
        PortraitLoader::UpdateHeadIcon(record->Id, record->HeadIcon);
        figure->Wear({record->Equipment, record->SurfaceEx});
    };
    avatar.OnReceivePlayerInfo = {&avatar.Owner(), onPlayerInfo};
}

/// Marks the avatar as that of the local player: puts it on its own layer, so that the user's camera can hide
/// it, and lets it send its portrait.
void MarkAsOwn(SceneObject& avatar) {
    avatar.GetOrAddComponent<SelfPortrait>();
    const int bodyLayer = engine::layers::ByName("SelfPlayer");
    const int headLayer = engine::layers::ByName("SelfHead");
    avatar.Walk(/*withInactive=*/true, [&](SceneObject& part) {
        if (part.Layer() != headLayer) part.SetLayer(bodyLayer);
    });
}

}  // namespace

void Avatars::Make(uint64_t avatarId, Callback callback) {
    const bool isWoman = avatarId == AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
    StartTask(LoadAvatar(isWoman, std::move(callback)));
}

engine::Task<> Avatars::LoadAvatar(bool woman, Callback callback) {
    const auto wardrobe = Wardrobe::Instance();
    const auto body = co_await wardrobe->FetchBody(woman);
    // If the body was loaded already, wait all the same: the callback has to run in a later frame.
    co_await engine::NextFrame();
    // If many players arrive at once, create only a few avatars per frame.
    co_await Wardrobe::Instance()->WaitForTurn();
    callback(body ? Build(body) : nullptr);
}

SceneObject* Avatars::Build(std::shared_ptr<const Wardrobe::Body> body) {
    SceneObject* object = SceneObject::Create("Avatar");
    // Keep the object inactive until it's complete, so that no component starts before that.
    object->SetActive(false);
    const auto figure = object->AddComponent<Figure>();
    figure->CreateBody(std::move(body));

    const auto avatar = object->AddComponent<NetworkAvatar>();
    ConnectBody(*avatar, *figure);
    avatar->IsStatic = false;

    const auto animator = figure->Animator();
    if (animator) {
        // After a jump, the figure stands still.
        for (engine::AnimatorState& state : animator->states) {
            if (state.name == "land") state.next = "idle";
        }
        avatar->modelAnim = animator;
    }

    object->AddComponent<Gaze>();
    const auto tag = object->AddComponent<CharacterTag>();
    const auto mark = object->AddComponent<FriendMark>();

    // A new look can change the shape of the body, and so its height.
    const auto fitToHeight = [object, figure = engine::Ref(&*figure), tag = engine::Ref(&*tag),
                              head = avatar->HeadAnchor] {
        tag->PlaceAt(figure->HeadHeight() + NameTagAboveHead);
        // Don't move the head's anchor if a headset or a camera has attached it to another object.
        if (head && head->Parent() == &object->Transform())
            head->SetLocalPosition({0, figure->HeadHeight() + EyesAboveHead, 0});
    };
    figure->OnDressed += {object, fitToHeight};

    FollowPlayerRecord(*avatar, *figure, *tag, *mark);
    avatar->OnBindSelf += {object, [object] { MarkAsOwn(*object); }};

    // Activating the object creates the twin, the component that the client itself uses for this avatar.
    object->SetActive(true);
    NetworkAvatar::CoreAvatar& twin = *avatar->newNetworkAvatar;
    twin.IsStatic = false;
    twin.OnReceiveNewAvatar = {object, &ReplaceAvatar};
    if (animator) object->AddComponent<WalkAnimator>()->SetAvatar(twin, *animator);
    fitToHeight();
    return object;
}

}  // namespace Hotfix
