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
#include "session/figure/Figure.h"
#include "session/figure/Legs.h"
#include "session/figure/Names.h"
#include "session/social/FriendMark.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::SceneObject;
using engine::Vector3;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::APPFramework::Utility::App;

namespace {

constexpr auto ClapCommand = "#clap", Hands = "Sounds/Theatre/Clap.wav";
constexpr auto SittingClip = "sit_down_2", ClappingClip = "clap";
/// Seconds that one person claps.
constexpr double ClapLasts = 2.4;
/// Metres: how much lower the eyes of somebody who sits are, and how far the feet stand before the chair's
/// middle.
constexpr float Lower = 0.36f, FeetAhead = 0.34f;
/// Metres: as high as somebody who sits, and as wide for fingers and for all else.
constexpr float SittingHeight = 1.4f, HalfWidth = 0.3f, Slim = 0.2f;
/// Metres: whoever sits beside the user is to be seen whole.
constexpr float Nearest = 0.1f;

constexpr Vector3 Chest{0, 1, 0.3f};

void Play(SceneObject& avatar, const char* clip) {
    if (const auto figure = avatar.GetComponent<Figure>()) figure->Start(clip);
}

/// The pool leans people back and lifts them, for which the audience's figures are made. Real people's bodies
/// stand on the floor and sit upright.
void SitDown(SceneObject& avatar, const SeatsPool& pool) {
    engine::Transform& body = avatar.Transform();
    const Vector3 ahead = body.Forward().Level().Normalised();
    body.SetPositionAndRotation(body.Position() - pool.PlayerOffset + ahead * FeetAhead,
                                engine::Quaternion::LookRotation(ahead));
    // They would have it stand again.
    if (const auto legs = avatar.GetComponent<Legs>()) legs->SetEnabled(false);
    if (const auto bend = avatar.GetComponent<BodyIK>()) bend->SetEnabled(false);
    // It would hang between them and the next seat.
    if (const auto mark = avatar.GetComponent<FriendMark>()) mark->SetEnabled(false);
    Play(avatar, SittingClip);
    const auto figure = avatar.GetComponent<Figure>();
    const auto names = avatar.GetComponent<Names>();
    if (!figure || !names) return;
    const auto lowerName = [figure = engine::Ref(&*figure), names = engine::Ref(&*names)] {
        names->PlaceAt(figure->HeadHeight() + 0.08f, FeetAhead);
    };
    lowerName();
    figure->OnDressed += {&avatar, lowerName};
}

/// An unseen body that went on standing would take what is meant for things behind it.
engine::Task<> LowerBodies(engine::Ref<SceneObject> avatar) {
    // One of them comes with the avatar's first frame.
    co_await engine::NextFrame();
    if (!avatar) co_return;
    const Vector3 middle = avatar->Transform().PointToWorld({0, SittingHeight / 2, -FeetAhead});
    for (engine::CapsuleCollider* body : avatar->GetComponentsBelow<engine::CapsuleCollider>())
        body->SetCapsule(body->Transform().PointToLocal(middle), body->GetComponent<Tap>() ? HalfWidth : Slim,
                         SittingHeight);
}

}  // namespace

void Usher::OnCreated() {
    m_pool = GetComponent<SeatsPool>();
    m_view = FindInScene("Camera").Get();
    StartTask(Follow());
}

void Usher::OnDestroyed() {
    // It has gone along with the user's camera, which stays.
    if (m_view && m_ownSeat != 0) m_view->Destroy();
    if (m_camera) m_camera->nearPlane = m_nearPlane;
    if (m_ownSeat != 0) engine::MessageBus::Get().Post(PlayerControlMessages::SwitchThirdPersonCamera);
}

engine::Task<> Usher::Follow() {
    constexpr double Interval = 0.25;
    for (;;) {
        engine::Guarded("The own seat", [this] { TakeOwnSeat(); });
        engine::Guarded("Others' seats", [this] { SeatOthers(); });
        co_await engine::Seconds(Interval);
    }
}

void Usher::TakeOwnSeat() {
    const auto& me = GlobalData::Instance().Me;
    const auto seat = static_cast<int64_t>(me ? me->playerInfo->SitNO.value_or(0) : 0);
    if (seat == 0 || std::exchange(m_ownSeat, seat) == seat) return;
    m_seating = {};
    SceneObject& rig = Player::Instance()->Owner();
    m_pool->PlayerLogin(SeatNumber(static_cast<int32_t>(seat)), &rig);
    if (m_pool->SeatCount() == 0) return;
    const Vector3 place = rig.Transform().Position();
    if (const auto stage = FindInScene("Stage")) {
        const Vector3 ahead = (stage->Transform().Position() - place).Level().Normalised();
        rig.Transform().SetForward(ahead);
        // Wherever the user's head is turned: the stage is before it.
        const auto head = Player::Instance()->hmdTransform();
        if (App::IsVR() && head)
            rig.Transform().SetForward(
                engine::Quaternion::FromTo(head->Forward().Level().Normalised(), ahead) * ahead);
    }
    // A headset is as high as its user holds the head.
    if (!App::IsVR()) rig.Transform().SetPosition(place - Vector3::Up() * Lower);

    if (const auto controls = engine::Scenes::Get().FindFirst<Controls>()) controls->TakeAway();
    engine::MessageBus::Get().Post(PlayerControlMessages::SwitchFakeFirstPersonCamera);
    engine::Transform* eyes = Player::Instance()->hmdTransform().Get();
    if (const auto view = rig.GetComponent<PlayerThirdCamera>(); view && view->thirdCamera) {
        view->rotationX = view->rotationY = 0;
        eyes = &view->thirdCamera->Transform();
        if (!m_camera) m_nearPlane = view->thirdCamera->nearPlane;
        m_camera = view->thirdCamera;
        m_camera->nearPlane = std::min(m_nearPlane, Nearest);
    }
    if (m_view && eyes) {
        m_view->SetParent(&eyes->Owner(), false);
        m_view->Transform().SetLocalPose({}, {}, Vector3::One());
    }
}

void Usher::SeatOthers() {
    if (m_ownSeat == 0) return;
    std::vector<Seating::Guest> guests;
    for (const auto& player : NetworkSetting::Instance()->GetAllPlayer()) {
        if (player->Avatar && player->nSitNO.value_or(0) > 0)
            guests.push_back({static_cast<int32_t>(*player->nSitNO), &player->Avatar->Owner()});
    }
    for (SceneObject* avatar : m_seating.Follow(*m_pool, guests)) {
        SitDown(*avatar, *m_pool);
        StartTask(LowerBodies(avatar));
        avatar->GetComponent<NetworkAvatar>()->OnReceiveInteractionUpd = {
            this, [this, avatar](const std::string& command) {
                if (command == ClapCommand) StartTask(ClapAt(avatar));
            }};
    }
}

// --- Hands

/// Sounds from before somebody's chest, as loud as the user likes. The hands go with `owner` if not sooner.
engine::Task<> Usher::SoundHands(engine::Ref<SceneObject> owner, Vector3 place) {
    const engine::Ref<SceneObject> hands = SceneObject::Create("Hands", owner.Get());
    hands->Transform().SetPosition(place);
    const auto sound = hands->AddComponent<engine::AudioSource>();
    sound->nearDistance = 2;
    using namespace Telvo::VR::Vask::Global;
    AudioManager::Instance()->SetAudioIfNotPresent(*hands, AudioOrigin::AudioSource, SoundType::Sound_Effect);
    AudioEffectPlayer::Instance()->PlayEffect(sound.Get(), Hands);
    co_await engine::Seconds(ClapLasts);
    if (hands) hands->Destroy();
}

void Usher::Clap() {
    const double now = engine::Now();
    if (now < m_clapsUntil) return;
    m_clapsUntil = now + ClapLasts;
    StartTask(SoundHands(&Owner(), Player::Instance()->Transform().PointToWorld(Chest)));
    const auto& me = GlobalData::Instance().Me;
    constexpr int32_t Object = 0;
    if (me) NetworkManager::Instance()->SendInteractionRequest(me->NetworkId, ClapCommand, Object, nullptr);
}

engine::Task<> Usher::ClapAt(engine::Ref<SceneObject> avatar) {
    if (avatar->Find("Hands")) co_return;
    Play(*avatar, ClappingClip);
    co_await SoundHands(avatar, avatar->Transform().PointToWorld(Chest));
    if (avatar) Play(*avatar, SittingClip);
}

}  // namespace Hotfix
