#include "session/guests/Usher.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/facade/sound/AudioManager.h"
#include "client/framework/App.h"
#include "client/player/BodyIK.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/voice/AudioEffectPlayer.h"
#include "engine/audio/AudioSource.h"
#include "engine/physics/Collider.h"
#include "engine/scene/Application.h"
#include "session/Controls.h"
#include "session/boards/Tap.h"
#include "session/common/FindInScene.h"
#include "session/figure/CharacterTag.h"
#include "session/figure/Figure.h"
#include "session/figure/WalkAnimator.h"
#include "session/social/FriendMark.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::SceneObject;
using engine::Vector3;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::APPFramework::Utility::App;

namespace {

constexpr auto ClapCommand = "#clap", ClapSound = "Sounds/Theatre/Clap.wav";
constexpr auto SittingClip = "sit_down_2", ClappingClip = "clap";
/// How long a player claps, in seconds.
constexpr double ClapSeconds = 2.4;
/// Distances in metres. `EyesDrop`: how much lower the eyes are when a player sits. `FeetAhead`: how far the
/// feet are in front of the middle of the chair.
constexpr float EyesDrop = 0.36f, FeetAhead = 0.34f;
/// Size of a sitting player's colliders, in metres. `TapRadius`: radius of the collider for taps.
/// `BodyRadius`: radius of all other colliders.
constexpr float SittingHeight = 1.4f, TapRadius = 0.3f, BodyRadius = 0.2f;
/// The camera's near plane while the user sits, in metres. Small enough not to cut off other players beside
/// them.
constexpr float SeatedNearPlane = 0.1f;

/// Where a player's hands clap, relative to the player.
constexpr Vector3 Chest{0, 1, 0.3f};

void PlayAnimation(SceneObject& avatar, const char* clip) {
    if (const auto figure = avatar.GetComponent<Figure>()) figure->StartAnimation(clip);
}

/// Corrects the pose that the SeatsPool has given to a player's avatar. The pool leans figures back and lifts
/// them, which fits only its own figures. A player's figure has to sit upright, with its feet on the floor.
void SitDown(SceneObject& avatar, const SeatsPool& pool) {
    engine::Transform& transform = avatar.Transform();
    const Vector3 ahead = transform.Forward().Horizontal().Normalised();
    const Vector3 chair = transform.Position() - pool.PlayerOffset;
    transform.SetPositionAndRotation(chair + ahead * FeetAhead, engine::Quaternion::LookRotation(ahead));

    // Disable the components that would make the figure stand up again.
    if (const auto animator = avatar.GetComponent<WalkAnimator>()) animator->SetEnabled(false);
    if (const auto bend = avatar.GetComponent<BodyIK>()) bend->SetEnabled(false);
    // Hide the friend mark, which would hang between this player and the next seat.
    if (const auto mark = avatar.GetComponent<FriendMark>()) mark->SetEnabled(false);
    PlayAnimation(avatar, SittingClip);

    // Lower the name tag to the head. Do it again when the figure changes its clothes: that places the tag
    // above the head of a standing figure.
    const auto figure = avatar.GetComponent<Figure>();
    const auto tag = avatar.GetComponent<CharacterTag>();
    if (!figure || !tag) return;
    const auto lowerName = [figure = engine::Ref(&*figure), tag = engine::Ref(&*tag)] {
        constexpr float AboveHead = 0.08f;
        tag->PlaceAt(figure->HeadHeight() + AboveHead, FeetAhead);
    };
    lowerName();
    figure->OnDressed += {&avatar, lowerName};
}

/// Turns the user to the stage. `rig`: the object that carries the cameras.
void FaceStage(engine::Transform& rig) {
    const auto stage = FindInScene("Stage");
    if (!stage) return;
    const Vector3 towardsStage = (stage->Transform().Position() - rig.Position()).Horizontal().Normalised();
    rig.SetForward(towardsStage);

    // The front of the rig points to the stage now. But in a headset, the user may be looking to the side.
    // Then turn the rig further, by the angle between the two directions.
    const auto head = Player::Instance()->hmdTransform();
    if (!App::IsVR() || !head) return;
    const Vector3 viewDirection = head->Forward().Horizontal().Normalised();
    const auto fromViewToStage = engine::Quaternion::FromTo(viewDirection, towardsStage);
    rig.SetForward(fromViewToStage * towardsStage);
}

/// Lowers the colliders of a sitting player. Otherwise these invisible colliders would still be as high as a
/// standing player, and take taps that are meant for things behind them.
engine::Task<> LowerColliders(engine::Ref<SceneObject> avatar) {
    // One of the colliders is only created in the avatar's first frame.
    co_await engine::NextFrame();
    if (!avatar) co_return;

    // The avatar's position is that of its feet, which are in front of its body.
    const Vector3 middle = avatar->Transform().PointToWorld({0, SittingHeight / 2, -FeetAhead});
    for (engine::CapsuleCollider* collider : avatar->GetComponentsBelow<engine::CapsuleCollider>()) {
        const bool isForTaps = static_cast<bool>(collider->GetComponent<Tap>());
        collider->SetCapsule(collider->Transform().PointToLocal(middle), isForTaps ? TapRadius : BodyRadius,
                             SittingHeight);
    }
}

}  // namespace

void Usher::OnCreated() {
    m_pool = GetComponent<SeatsPool>();
    m_viewpoint = FindInScene("Camera").Get();
    StartTask(KeepSeated());
}

/// Gives the user's camera back as it was before they sat down.
void Usher::OnDestroyed() {
    const bool hasTakenSeat = m_ownSeat != 0;
    // When the user sat down, `m_viewpoint` was attached to their camera, which outlives the scene. So it has
    // to be destroyed here.
    if (m_viewpoint && hasTakenSeat) m_viewpoint->Destroy();
    if (m_camera) m_camera->nearPlane = m_originalNearPlane;
    if (hasTakenSeat) engine::MessageBus::Get().Post(PlayerControlMessages::SwitchThirdPersonCamera);
}

/// Checks several times a second who has got a seat from the server, and seats them. Ends when the user
/// leaves the theatre.
engine::Task<> Usher::KeepSeated() {
    constexpr double Interval = 0.25;
    for (;;) {
        engine::CatchAndLog("Can't seat the local player", [this] { TakeOwnSeat(); });
        engine::CatchAndLog("Can't seat other players", [this] { SeatOthers(); });
        co_await engine::Seconds(Interval);
    }
}

/// Seats the local player when the server has given them a seat, or a new one.
void Usher::TakeOwnSeat() {
    const auto& me = GlobalData::Instance().Me;
    const auto seat = static_cast<int64_t>(me ? me->playerInfo->SitNO.value_or(0) : 0);
    const bool hasNewSeat = seat != 0 && seat != m_ownSeat;
    if (!hasNewSeat) return;
    m_ownSeat = seat;

    // PlayerLogin() fills all seats again, so the other players have to sit down again, too.
    m_seating = {};
    SceneObject& rig = Player::Instance()->Owner();
    m_pool->PlayerLogin(SeatNumber(static_cast<int32_t>(seat)), &rig);
    // If PlayerLogin() doesn't know this seat, the pool is empty now.
    const bool isSeated = m_pool->SeatCount() > 0;
    if (!isSeated) return;

    const Vector3 position = rig.Transform().Position();
    FaceStage(rig.Transform());
    // Lower the view, but not in a headset: there, it's always as high as the user's head.
    if (!App::IsVR()) rig.Transform().SetPosition(position - Vector3::Up() * EyesDrop);

    if (const auto controls = engine::Scenes::Get().FindFirst<Controls>()) controls->Disable();
    SwitchToOwnEyes(rig);
}

/// Lets the user look through the eyes of the sitting player. `rig`: the object that carries the cameras.
void Usher::SwitchToOwnEyes(SceneObject& rig) {
    engine::MessageBus::Get().Post(PlayerControlMessages::SwitchFakeFirstPersonCamera);

    // In a headset, the user's head is the camera. Otherwise, it's the third-person camera.
    engine::Transform* eyes = Player::Instance()->hmdTransform().Get();
    const auto view = rig.GetComponent<PlayerThirdCamera>();
    if (view && view->thirdCamera) {
        // Look straight ahead.
        view->rotationX = 0;
        view->rotationY = 0;
        eyes = &view->thirdCamera->Transform();

        // Remember the original near plane, but not when the user changes seats: then it's already changed.
        const bool isFirstSeat = !m_camera;
        if (isFirstSeat) m_originalNearPlane = view->thirdCamera->nearPlane;
        m_camera = view->thirdCamera;
        m_camera->nearPlane = std::min(m_originalNearPlane, SeatedNearPlane);
    }

    // The spectators in the stands turn towards `m_viewpoint`, so let it move with the user's eyes.
    if (m_viewpoint && eyes) {
        m_viewpoint->SetParent(&eyes->Owner(), /*keepWorld=*/false);
        m_viewpoint->Transform().SetLocalPose({}, {}, Vector3::One());
    }
}

/// Seats the avatars of other players. From then on, each avatar claps when its player does.
void Usher::SeatOthers() {
    // The pool has no seats before the local player sits.
    if (m_ownSeat == 0) return;

    std::vector<Seating::Guest> guests;
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer()) {
        const bool hasSeat = player->Avatar && player->nSitNO.value_or(0) > 0;
        if (hasSeat) guests.push_back({static_cast<int32_t>(*player->nSitNO), &player->Avatar->Owner()});
    }

    const std::vector<SceneObject*> newlySeated = m_seating.Update(*m_pool, guests);
    for (SceneObject* avatar : newlySeated) {
        SitDown(*avatar, *m_pool);
        StartTask(LowerColliders(avatar));
        const auto onCommand = [this, avatar](const std::string& command) {
            if (command == ClapCommand) StartTask(ShowClapping(avatar));
        };
        avatar->GetComponent<NetworkAvatar>()->OnReceiveInteractionUpd = {this, onCommand};
    }
}

// --- Clapping

/// Plays the sound of clapping hands at `position`. The sound ends early if `owner` is destroyed.
engine::Task<> Usher::PlayClapSound(engine::Ref<SceneObject> owner, Vector3 position) {
    const engine::Ref<SceneObject> hands = SceneObject::Create("Hands", owner.Get());
    hands->Transform().SetPosition(position);
    const auto sound = hands->AddComponent<engine::AudioSource>();
    sound->nearDistance = 2;
    using namespace Telvo::VR::Vask::Global;
    // Make the sound as loud as the user wants sound effects to be.
    AudioManager::Instance()->SetAudioIfNotPresent(*hands, AudioOrigin::AudioSource, SoundType::Sound_Effect);
    AudioEffectPlayer::Instance()->PlayEffect(sound.Get(), ClapSound);
    co_await engine::Seconds(ClapSeconds);
    if (hands) hands->Destroy();
}

void Usher::Clap() {
    const double now = engine::Now();
    const bool isClapping = now < m_clapsUntil;
    if (isClapping) return;
    m_clapsUntil = now + ClapSeconds;
    StartTask(PlayClapSound(&Owner(), Player::Instance()->Transform().PointToWorld(Chest)));

    // The other clients call ShowClapping() when they receive this command.
    const auto& me = GlobalData::Instance().Me;
    if (me)
        NetworkManager::Instance()->SendInteractionRequest(me->NetworkId, ClapCommand, /*type=*/0,
                                                           /*answer=*/nullptr);
}

/// Makes another player's avatar clap once, and then sit still again.
engine::Task<> Usher::ShowClapping(engine::Ref<SceneObject> avatar) {
    // PlayClapSound() creates this object for as long as the player claps.
    const bool isClapping = static_cast<bool>(avatar->Find("Hands"));
    if (isClapping) co_return;

    PlayAnimation(*avatar, ClappingClip);
    co_await PlayClapSound(avatar, avatar->Transform().PointToWorld(Chest));
    if (avatar) PlayAnimation(*avatar, SittingClip);
}

}  // namespace Hotfix
