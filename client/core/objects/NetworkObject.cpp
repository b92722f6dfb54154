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
constexpr double MaxSampleAge = 5;

/// Returns whether `value` is a valid scale that differs from `scale`. Players can send any value for objects
/// that they own, so this rejects NaN and values that are too large.
bool IsValidScaleChange(double value, float scale) {
    return std::abs(value) <= std::numeric_limits<float>::max() &&
           std::abs(static_cast<float>(value) - scale) > SmallestScaleChange;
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
    if (!IsValidScaleChange(value, localscale)) return;
    localscale = value;
    ApplyScale();
    SendInteractionRequest(engine::Format("#setPro Scale {0}", value));
}

void NetworkObject::TweenMove(float minSecs, float /*maxDistance*/) {
    engine::Transform& transform = Transform();
    const float distance = engine::Distance(transform.Position(), position);
    if (distance >= JumpDistance) {
        m_move.Stop();
        transform.SetPositionAndRotation(position, rotation);
        return;
    }
    if (m_sample.position == engine::Vector3()) m_sample.position = transform.Position();
    const float way = engine::Distance(m_sample.position, position);
    if (way <= 0) return;
    const double now = engine::Now();
    if (now - m_sample.time > MaxSampleAge) m_sample.time = now - minSecs;
    const double passed = now - m_sample.time;
    m_sample = {now, position};
    m_move.Stop();
    m_move = engine::Tweens::Get().Start(
        engine::Sequence(this)
            .Append(engine::Tween::Move(&transform, distance * passed / way, position))
            .AppendParallel(engine::Tween::Turn(&transform, distance * passed / way, rotation))
            .OnComplete([this] { CallHook(OnTweenMoveCompleteCallback); }));
}

void NetworkObject::OnFrame() {
    if (!std::exchange(NeedSendTransform, false)) return;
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
    SendInteractionRequest("#setOwner",
                           [self = engine::Ref<NetworkObject>(this), id = Id, response = std::move(response)](
                               NetworkErrorCode code, const Text& text) {
                               // Compare the id: the object may have been reused for something else in the
                               // meantime.
                               const bool same = self && self->Id == id;
                               if (same && code == NetworkErrorCode{}) self->OwnerId = LocalPlayerId();
                               if (response) response(code, text);
                           });
}

// --- Updates from the server

void NetworkObject::UpdateTransform(engine::Vector3 newPosition, engine::Vector3 direction) {
    if (IsOwner() && Inited) return;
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
    if (!scale || !IsValidScaleChange(*scale, localscale)) return;
    localscale = static_cast<float>(*scale);
    ApplyScale();
}

void NetworkObject::ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp) {
    if (!IsOwner() || !Inited) {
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
    m_sample = {};
    NeedSendTransform = false;
    Inited = false;
    ResetLocalScale();
    if (!m_originalScale) return;
    if (OnApplyScale)
        ApplyScale();
    else
        Transform().SetLocalScale(*m_originalScale);
    m_originalScale.reset();
}

void NetworkObject::OnDestroyed() { m_move.Stop(); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
