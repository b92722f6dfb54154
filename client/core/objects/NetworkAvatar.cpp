#include "client/core/objects/NetworkAvatar.h"

#include "client/core/Message.h"
#include "client/core/MessageNames.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::CallHook;

namespace {

/// Ids of body parts, the same as on the server.
constexpr int32_t LeftHand = 1, RightHand = 2, Head = 3;

}  // namespace

void NetworkAvatar::OnCreated() {
    objectType = NetworkObjectType::Player;
    // Create the AvatarAnimation, unless it exists already.
    Animation();
}

void NetworkAvatar::OnDestroyed() {
    // Destroy the anchors separately: those of the local player may have been moved below the camera rig.
    for (const engine::Ref<engine::Transform>& anchor : {HeadAnchor, LeftHandAnchor, RightHandAnchor}) {
        if (anchor) anchor->Owner().Destroy();
    }
    OnStopMove.Clear();
    OnStartMove.Clear();
    OnStartMoveSpeed.Clear();
    NetworkObject::OnDestroyed();
}

// --- Walking

/// Creates the object on first use, because this may be called before OnCreated().
AvatarAnimation& NetworkAvatar::Animation() {
    if (!m_animation) {
        // Only scripts use this value. Each new AvatarAnimation resets it.
        speedFactor = DefaultSpeedFactor;
        m_animation.emplace(modelAnim.Get());
    }
    return *m_animation;
}

void NetworkAvatar::RenewAnimation() {
    m_animation.reset();
    // This creates a new AvatarAnimation for the current `modelAnim`.
    Animation();
}

void NetworkAvatar::StartMove() { OnStartMove.Raise(); }
void NetworkAvatar::StopMove() { OnStopMove.Raise(); }
void NetworkAvatar::StartMoveSpeed(float speed) { OnStartMoveSpeed.Raise(speed); }

bool NetworkAvatar::CanMove() {
    switch (Animation().GetAnimState()) {
        case AvatarAnimation::AnimState_Idle:
        case AvatarAnimation::AnimState_Walk:
        case AvatarAnimation::AnimState_Run:
            return true;
        default:
            return false;
    }
}

void NetworkAvatar::SetWalkAction(Defines::EWalkAction value) {
    m_walkAction = value;
    if (value == Defines::EWalkAction::JumpStop) StopJump();
    if (value == Defines::EWalkAction::JumpStart) StartJump();
}

void NetworkAvatar::StartJump() {
    engine::LogInfo("Jump StartJump id:{0}", Id);
    m_isJumping = true;
    OnJumpEvent.Raise(true);
}

void NetworkAvatar::StopJump() {
    engine::LogInfo("Jump StopJump id:{0}", Id);
    m_isJumping = false;
    OnJumpEvent.Raise(false);
}

// --- Updates from the server

void NetworkAvatar::UpdatePlayerInfo(const PlayerRecord& info) {
    if (!info) return;
    // Copy only the fields that the avatar needs. ReceivePlayerInfo() stores the player's name separately.
    Defines::PlayerInfo& own = PlayerInfomation;
    own.UserId = info->UserId;
    own.Gender = info->Gender;
    own.HeadIcon = info->HeadIcon;
    own.CliType = info->CliType;
    own.FaceModeId = info->FaceModeId;
    own.Equipment = info->Equipment;
    own.FacesVersion = info->FacesVersion;
    own.AppealNO = info->AppealNO;
    own.SitNO = info->SitNO;
    own.FacesToken = info->FacesToken;
    own.RoleConfigs = info->RoleConfigs;
    own.Transfiguration = info->Transfiguration;
    own.Basicstate = info->Basicstate;
    own.PlayerAllGears = info->PlayerAllGears;
    own.PlayingAnimationId = info->PlayingAnimationId;
    own.PlayingAnimationTime = info->PlayingAnimationTime;
}

void NetworkAvatar::ReceivePlaySitNO(std::optional<uint64_t> seat) {
    PlayerInfomation.SitNO = seat;
    if (seat && OnReceivePlayerSitNO) OnReceivePlayerSitNO(*seat);
}

void NetworkAvatar::ReceivePlayerInfo(const PlayerRecord& data) {
    UpdatePlayerInfo(data);
    // An update may leave out the name. The player in the registry still has it.
    const bool hasName = data && data->Name && !data->Name->empty();
    if (hasName) {
        name = *data->Name;
    } else if (const auto player = NetworkSetting::Instance()->GetPlayer(Id)) {
        name = player->name().value_or(name);
    }
    CallHook(OnReceivePlayerInfo, data);
}

void NetworkAvatar::ChangePlayerFaceData(const PlayerRecord& info, uint32_t faceModeId, uint32_t facesVersion,
                                         const std::string& facesToken, const std::string& surfaceEx) {
    PlayerInfomation.FaceModeId = faceModeId;
    PlayerInfomation.FacesVersion = facesVersion;
    PlayerInfomation.FacesToken = facesToken;
    // `surfaceEx` has more data about the appearance, which PlayerInfomation doesn't contain.
    if (OnChangePlayerFaceData) OnChangePlayerFaceData(info, faceModeId, facesVersion, facesToken, surfaceEx);
}

void NetworkAvatar::ReceivePlayerFaceData(const std::string& faces) {
    CallHook(OnReceivePlayerFaceData, faces);
}
void NetworkAvatar::ReceivePlayerStateData(const std::string& state) {
    CallHook(OnReceivePlayerStateData, state);
}

void NetworkAvatar::ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp) {
    for (const auto& [part, info] : data.SubTransInfo) ReceiveBodyChange(part, info);
    OnReceiveVarPool.Raise(data.Pool, timeStamp);
}

engine::Transform* NetworkAvatar::GetPartTransform(int32_t part) const {
    if (part == RightHand) return RightHandAnchor.Get();
    if (part == LeftHand) return LeftHandAnchor.Get();
    return nullptr;
}

void NetworkAvatar::ReceiveBodyChange(int32_t part, const std::shared_ptr<Defines::TransformInfo>& info) {
    engine::Transform* hand = GetPartTransform(part);
    if (!hand || !info) return;

    // `info` is relative to the avatar. The tweens need a pose relative to the hand's parent.
    engine::Vector3 position = Transform().PointToWorld(info->Position);
    engine::Quaternion rotation = Transform().Rotation() * engine::Quaternion::Euler(info->Direction);
    if (const engine::Transform* parent = hand->Parent()) {
        position = parent->PointToLocal(position);
        rotation = parent->Rotation().Inverse() * rotation;
    }

    engine::TweenHandle& move = BodyMoveSequeue[hand];
    move.Stop();
    move = engine::Tweens::Get().Start(
        engine::Sequence(this)
            .Append(engine::Tween::MoveLocal(hand, TweenDuration, position))
            .AppendParallel(engine::Tween::TurnLocal(hand, TweenDuration, rotation)));
}

// --- Sending the local player's pose

void NetworkAvatar::SendPose() {
    CheckAndSendPose(LeftHand, LeftHandAnchor.Get());
    CheckAndSendPose(RightHand, RightHandAnchor.Get());
    CheckAndSendPose(Head, HeadAnchor.Get());
}

void NetworkAvatar::CheckAndSendPose(int32_t partId, engine::Transform* target) {
    if (!target) return;
    const engine::Quaternion rotation = Transform().Rotation().Inverse() * target->Rotation();
    const PosData pose{.pos = Transform().PointToLocal(target->Position()), .rot = rotation.EulerAngles()};

    const auto [lastSent, isFirst] = LastPosDatas.try_emplace(partId, pose);
    const bool hasMoved = isFirst || lastSent->second != pose;
    if (!hasMoved) return;
    lastSent->second = pose;
    SendPoseChange(partId, pose.pos, pose.rot);
}

/// The downloaded session module sends the pose to the server.
void NetworkAvatar::SendPoseChange(int32_t partId, engine::Vector3 partPosition, engine::Vector3 direction) {
    const auto pose = std::make_shared<Message::SyncPlayerPose>();
    pose->playerId = Id;
    pose->partId = partId;
    pose->position = partPosition;
    pose->direction = direction;
    engine::MessageBus::Get().Post(Message::Type::SyncPlayerPose, pose);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
