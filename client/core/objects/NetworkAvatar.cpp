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

/// Creates the AvatarAnimation on first use, because this may be called before OnCreated().
AvatarAnimation& NetworkAvatar::Animation() {
    if (!m_animation) {
        speedFactor = DefaultSpeedFactor;
        m_animation.emplace(modelAnim.Get());
    }
    return *m_animation;
}

void NetworkAvatar::RenewAnimation() {
    m_animation.reset();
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
    // Copy only the fields that the avatar needs.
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
    engine::Transform* anchor = GetPartTransform(part);
    if (!anchor || !info) return;

    // `info` is relative to the avatar. The tweens need a pose relative to the anchor's parent.
    engine::Vector3 position = Transform().PointToWorld(info->Position);
    engine::Quaternion rotation = Transform().Rotation() * engine::Quaternion::Euler(info->Direction);
    if (const engine::Transform* parent = anchor->Parent()) {
        position = parent->PointToLocal(position);
        rotation = parent->Rotation().Inverse() * rotation;
    }

    engine::TweenHandle& move = BodyMoveSequeue[anchor];
    move.Stop();
    move = engine::Tweens::Get().Start(
        engine::Sequence(this)
            .Append(engine::Tween::MoveLocal(anchor, TweenDuration, position))
            .AppendParallel(engine::Tween::TurnLocal(anchor, TweenDuration, rotation)));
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

    const auto [sent, isFirst] = LastPosDatas.try_emplace(partId, pose);
    const bool hasMoved = isFirst || sent->second != pose;
    if (!hasMoved) return;
    sent->second = pose;
    SendPoseChange(partId, pose.pos, pose.rot);
}

void NetworkAvatar::SendPoseChange(int32_t partId, engine::Vector3 partPosition, engine::Vector3 direction) {
    const auto pose = std::make_shared<Message::SyncPlayerPose>();
    pose->playerId = Id;
    pose->partId = partId;
    pose->position = partPosition;
    pose->direction = direction;
    engine::MessageBus::Get().Post(Message::Type::SyncPlayerPose, pose);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
