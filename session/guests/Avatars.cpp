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
constexpr float EyesAboveBone = 0.1f, NameTagAboveBone = 0.45f;

/// Replaces the avatar of a player who has transformed into another character, or back.
void ReplaceAvatar(const NetworkAvatar::PlayerRecord& record) {
    NetworkManager& session = *NetworkManager::Instance();
    const auto& me = GlobalData::Instance().Me;
    if (me && me->playerInfo == record)
        session.RefreshPlayerAvatar(&Player::Instance()->Owner());
    else
        session.RefreshPlayerAvatarOther(record, /*onFinish=*/nullptr);
}

/// Adds an empty object to the avatar, to which other code can attach things. Returns its transform.
engine::Transform* AddAnchor(SceneObject& avatar, const char* name, engine::Vector3 position) {
    SceneObject* anchor = SceneObject::Create(name, &avatar);
    anchor->Transform().SetLocalPosition(position);
    return &anchor->Transform();
}

/// Tells `avatar` which parts of the figure's body belong to it, and adds the anchors of its head and hands.
/// The head's anchor gets its height later, when the figure is dressed.
void ConnectBody(NetworkAvatar& avatar, const Figure& figure) {
    SceneObject& object = avatar.Owner();
    avatar.HeadAnchor = AddAnchor(object, "HeadAnchor", {});
    avatar.LeftHandAnchor = AddAnchor(object, "LeftHandAnchor", {-0.3f, 0.9f, 0.1f});
    avatar.RightHandAnchor = AddAnchor(object, "RightHandAnchor", {0.3f, 0.9f, 0.1f});
    avatar.headObject = figure.Body()->Find("Body/HeadObject");
    avatar.hairObject = figure.Body()->Find("Body/HairObject");
    object.AddComponent<BodyIK>()->root = &figure.Body()->Transform();
}

/// Lets the avatar use the figure's animations.
void ConnectAnimator(NetworkAvatar& avatar, engine::Animator& animator) {
    // After the landing that ends a jump, continue with "idle". WalkAnimator relies on this.
    for (engine::AnimatorState& state : animator.states) {
        if (state.name == "land") state.next = "idle";
    }
    avatar.modelAnim = &animator;
}

/// Updates the avatar's looks each time that the server sends its player's record.
void FollowPlayerRecord(NetworkAvatar& avatar, Figure& figure, CharacterTag& tag, FriendMark& friendMark) {
    const auto onPlayerInfo = [figure = engine::Ref(&figure), tag = engine::Ref(&tag),
                               mark = engine::Ref(&friendMark)](const NetworkAvatar::PlayerRecord& record) {
        tag->Update();
        mark->Update();
        PortraitLoader::UpdateHeadIcon(record->Id, record->HeadIcon);
        figure->Wear({record->Equipment, record->SurfaceEx});
    };
    avatar.OnReceivePlayerInfo = {&avatar.Owner(), onPlayerInfo};
}

/// Prepares the avatar of the local player. Lets it keep the user's portrait up to date. Puts it on a layer
/// of its own, so that the third-person camera can hide it when it's too close.
void PrepareOwnAvatar(SceneObject& avatar) {
    avatar.GetOrAddComponent<SelfPortrait>();
    const int bodyLayer = engine::layers::ByName("SelfPlayer");
    // In a headset, the head has a layer of its own, which the user's cameras never draw.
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

/// Passes a new avatar to `callback`, or null if the body can't be loaded.
engine::Task<> Avatars::LoadAvatar(bool isWoman, Callback callback) {
    const auto wardrobe = Wardrobe::Instance();
    const auto body = co_await wardrobe->FetchBody(isWoman);
    // Make() promises to call `callback` in a later frame, even if the body was already loaded.
    co_await engine::NextFrame();
    // If many players arrive at once, create only a few avatars per frame.
    co_await Wardrobe::Instance()->WaitForTurn();
    callback(body ? Build(body) : nullptr);
}

/// Creates the avatar with everything that it needs, and activates it.
SceneObject* Avatars::Build(std::shared_ptr<const Wardrobe::Body> body) {
    SceneObject* object = SceneObject::Create("Avatar");
    // Keep the object inactive until it's complete, so that no component starts before that.
    object->SetActive(false);
    const auto figure = object->AddComponent<Figure>();
    figure->CreateBody(std::move(body));

    const auto avatar = object->AddComponent<NetworkAvatar>();
    ConnectBody(*avatar, *figure);
    // Static objects are those that the scene file contains.
    avatar->IsStatic = false;
    const auto animator = figure->Animator();
    if (animator) ConnectAnimator(*avatar, *animator);

    object->AddComponent<Gaze>();
    const auto tag = object->AddComponent<CharacterTag>();
    const auto friendMark = object->AddComponent<FriendMark>();

    // Places the name tag and the head's anchor. Called for each new look, which may be taller or smaller.
    const auto fitToHeight = [object, figure = engine::Ref(&*figure), tag = engine::Ref(&*tag),
                              head = avatar->HeadAnchor] {
        tag->PlaceAt(figure->HeadHeight() + NameTagAboveBone);
        // Don't move the head's anchor if a headset or a camera has attached it to another object.
        if (head && head->Parent() == &object->Transform())
            head->SetLocalPosition({0, figure->HeadHeight() + EyesAboveBone, 0});
    };
    figure->OnDressed += {object, fitToHeight};

    FollowPlayerRecord(*avatar, *figure, *tag, *friendMark);
    // Raised only for the local player's avatar.
    avatar->OnBindSelf += {object, [object] { PrepareOwnAvatar(*object); }};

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
