#include "client/core/objects/NetworkObject.h"

#include <cmath>
#include <limits>

#include "client/core/Message.h"
#include "client/core/MessageNames.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/protocol/world_game_object.pb.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::CallHook;

namespace proto = ::QELBase::Proto::GameObject;

namespace {

constexpr float SmallestScaleChange = 1e-6f;
/// If the new position is at least this many metres away, TweenMove() jumps there instead of moving smoothly.
constexpr float JumpDistance = 50;
/// If the last move was more than this many seconds ago, TweenMove() doesn't calculate the speed from it: the
/// new move takes `minSecs` seconds.
constexpr double LongPause = 5;

/// Returns whether `value` is a valid scale that differs from `currentScale`. Players can send any value for
/// objects that they own, so this rejects NaN and values that are too large.
bool IsValidNewScale(double value, float currentScale) {
    return std::abs(value) <= std::numeric_limits<float>::max() &&
           std::abs(static_cast<float>(value) - currentScale) > SmallestScaleChange;
}

uint64_t LocalPlayerId() {
    const auto me = NetworkSetting::Me();
    return me ? me->NetworkId : 0;
}

}  // namespace

NetworkObject::NetworkObject() : msgGameObjectID(std::make_unique<proto::MsgGameObjectID>()) {}

NetworkObject::~NetworkObject() = default;

// --- Position, rotation and scale

void NetworkObject::SetPosition(engine::Vector3 value) {
    position = value;
    SyncTransform();
}

void NetworkObject::SetRotation(const engine::Quaternion& value) {
    rotation = value;
    SyncTransform();
}

void NetworkObject::SyncTransform() {
    ApplyTransform();
    // OnFrame() sends the change to the server.
    NeedSendTransform = true;
}

void NetworkObject::SetPositionAndRotation(engine::Vector3 newPosition, const engine::Quaternion& newRotation,
                                           bool isSync) {
    if (isSync && !IsOwner()) {
        engine::LogError("Only the Owner of NetworkObject can move it. Call SetOwner first.");
        return;
    }
    position = newPosition;
    rotation = newRotation;
    if (isSync) SyncTransform();
}

void NetworkObject::ApplyTransform() {
    if (OnApplyTransform)
        CallHook(OnApplyTransform, position, rotation);
    else
        Transform().SetPositionAndRotation(position, rotation);
}

void NetworkObject::ApplyScale() {
    // Before the first change, store the scale that OnRecycled() restores.
    if (!m_originalScale) m_originalScale = Transform().LocalScale();
    const engine::Vector3 scale = engine::Vector3::One() * localscale;
    if (OnApplyScale)
        CallHook(OnApplyScale, scale);
    else
        Transform().SetLocalScale(scale);
}

void NetworkObject::SetLocalScale(float value) {
    if (!IsOwner()) {
        engine::LogError("Only the Owner of NetworkObject can set LocalScale. Call SetOwner first.");
        return;
    }
    if (!IsValidNewScale(value, localscale)) return;
    localscale = value;
    ApplyScale();
    SendInteractionRequest(engine::Format("#setPro Scale {0}", value));
}

void NetworkObject::TweenMove(float minSecs, float /*maxDistance*/) {
    engine::Transform& transform = Transform();
    const float remainingDistance = engine::Distance(transform.Position(), position);
    if (remainingDistance >= JumpDistance) {
        m_move.Stop();
        transform.SetPositionAndRotation(position, rotation);
        return;
    }

    // Get the distance from the last target to the new one. In the first call, measure it from the object
    // itself.
    const bool isFirstMove = m_lastTarget.position == engine::Vector3();
    if (isFirstMove) m_lastTarget.position = transform.Position();
    const float distanceFromLastTarget = engine::Distance(m_lastTarget.position, position);
    if (distanceFromLastTarget <= 0) return;

    // Get the time that the target has taken for this distance. After a long pause, assume `minSecs` seconds.
    const double now = engine::Now();
    const bool isAfterPause = now - m_lastTarget.time > LongPause;
    const double lastMoveTime = isAfterPause ? now - minSecs : m_lastTarget.time;
    const double secondsSinceLastMove = now - lastMoveTime;
    m_lastTarget = {now, position};

    // Move the object at the target's speed.
    const double duration = remainingDistance * secondsSinceLastMove / distanceFromLastTarget;
    engine::Sequence move(this);
    move.Append(engine::Tween::Move(&transform, duration, position));
    move.AppendParallel(engine::Tween::Turn(&transform, duration, rotation));
    move.OnComplete([this] { CallHook(OnTweenMoveCompleteCallback); });
    m_move.Stop();
    m_move = engine::Tweens::Get().Start(std::move(move));
}

/// Sends the position and rotation to the server if SyncTransform() has been called since the last frame.
void NetworkObject::OnFrame() {
    if (!NeedSendTransform) return;
    NeedSendTransform = false;
    // Adding a zero vector turns -0 into 0, which reads better in a command.
    const engine::Vector3 angles = rotation.EulerAngles() + engine::Vector3();
    SendInteractionRequest(
        CreateMoveNpcCmd(position.x, position.y, position.z, angles.x, angles.y, angles.z));
}

// --- The owner

bool NetworkObject::IsOwner() const {
    const auto me = NetworkSetting::Me();
    return me && me->NetworkId == OwnerId;
}

std::shared_ptr<NetworkPlayer> NetworkObject::OwnerPlayer() const {
    return IsOwner() ? NetworkSetting::Me() : NetworkSetting::Instance()->GetPlayer(OwnerId);
}

void NetworkObject::SetOwnerPlayer(const std::shared_ptr<NetworkPlayer>& player) {
    OwnerId = player ? player->NetworkId : 0;
}

void NetworkObject::SetOwner(Response response) {
    const auto onResponse = [self = engine::Ref<NetworkObject>(this), id = Id,
                             response = std::move(response)](NetworkErrorCode code, const Text& text) {
        // The object may have been destroyed, or reused under another id, in the meantime.
        const bool hasSameId = self && self->Id == id;
        const bool isSuccess = code == NetworkErrorCode::Success;
        if (hasSameId && isSuccess) self->OwnerId = LocalPlayerId();
        if (response) response(code, text);
    };
    SendInteractionRequest("#setOwner", onResponse);
}

// --- Updates from the server

void NetworkObject::UpdateTransform(engine::Vector3 newPosition, engine::Vector3 direction) {
    if (IsMovedByLocalPlayer()) return;
    position = newPosition;
    rotation = engine::Quaternion::Euler(direction);
    ApplyTransform();
}

void NetworkObject::UpdateTransform(const std::shared_ptr<Defines::TransformInfo>& info) {
    if (info) UpdateTransform(info->Position, info->Direction);
}

void NetworkObject::ReceivePositionAndRotation(engine::Vector3 newPosition,
                                               const engine::Quaternion& newRotation) {
    if (IsOwner()) return;
    position = newPosition;
    rotation = newRotation;
    ApplyTransform();
}

void NetworkObject::UpdateScale(const VarPoolRecord& pool) {
    if (!pool) return;
    const auto* scale = std::get_if<double>(&pool->GetVar("usr.scale"));
    if (!scale || !IsValidNewScale(*scale, localscale)) return;
    localscale = static_cast<float>(*scale);
    ApplyScale();
}

void NetworkObject::ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp) {
    if (!IsMovedByLocalPlayer()) {
        UpdateTransform(data.TransInfo);
        UpdateScale(data.Pool);
    }
    OnReceiveVarPool.Raise(data.Pool, timeStamp);
}

void NetworkObject::ReceiveVarPool(const VarPoolRecord& data, uint64_t timeStamp) {
    UpdateScale(data);
    OnReceiveVarPool.Raise(data, timeStamp);
}

void NetworkObject::EnableNet(const std::shared_ptr<InstantiateNPCMessage>& msg) {
    CallHook(onEnableNet, msg);
}
void NetworkObject::DisableNet() { CallHook(onDisableNet); }
void NetworkObject::ReceiveInteractionUpd(const std::string& cmd) { CallHook(OnReceiveInteractionUpd, cmd); }
void NetworkObject::ReceiveIntimacyDoUpdSrc(const std::string& actName) {
    CallHook(OnReceiveIntimacyDoUpdSrc, actName);
}
void NetworkObject::ReceiveIntimacyDoUpdDst(const std::string& actName) {
    CallHook(OnReceiveIntimacyDoUpdDst, actName);
}
void NetworkObject::ReceiveClientFunctions(const Defines::ClientFunctionList& functions) {
    OnReceiveClientFunction.Raise(functions);
}

// --- Requests to the server

const proto::MsgGameObjectID& NetworkObject::GetMsgGameObjectID() {
    msgGameObjectID->set_nid(Id);
    msgGameObjectID->set_etype(objectType == NetworkObjectType::Player ? proto::Player : proto::Npc);
    return *msgGameObjectID;
}

void NetworkObject::SendInteractionRequest(const std::string& cmd, Response response) {
    const auto request = std::make_shared<Message::SyncObject>();
    request->id = Id;
    request->objectType = static_cast<EnumGameObjectType>(GetMsgGameObjectID().etype());
    request->cmd = cmd;
    request->response = std::move(response);
    engine::MessageBus::Get().Post(Message::Type::SyncObject, request);
}

void NetworkObject::DestorySelf() {
    const auto request = std::make_shared<Message::DestroyObject>();
    request->instanceId = Id;
    request->objectType = static_cast<EnumGameObjectType>(GetMsgGameObjectID().etype());
    engine::MessageBus::Get().Post(Message::Type::DestroyObject, request);
}

std::string NetworkObject::CreateMoveNpcCmd(float x, float y, float z, float dx, float dy, float dz) {
    return engine::Format("#moveNpc {0} {1} {2} {3} {4} {5}", x, y, z, dx, dy, dz);
}

// --- Recycling and destruction

void NetworkObject::OnRecycled() {
    m_move.Stop();
    m_lastTarget = {};
    NeedSendTransform = false;
    Inited = false;

    // This only resets the factor. If the scene object has been scaled, also restore that.
    ResetLocalScale();
    const bool wasScaled = m_originalScale.has_value();
    if (!wasScaled) return;
    // If a script scales the object itself, tell the script that the scale is 1 again.
    if (OnApplyScale)
        ApplyScale();
    else
        Transform().SetLocalScale(*m_originalScale);
    m_originalScale.reset();
}

void NetworkObject::OnDestroyed() { m_move.Stop(); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
