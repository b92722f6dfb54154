#include "client/facade/NetworkObject.h"

#include "client/core/NetworkEvent.h"
#include "client/protocol/world_game_object.pb.h"

namespace Telvo::VR::Vask {

using engine::Quaternion;
using engine::Vector3;

void NetworkObject::InitNewNetworkObject() {
    CoreObject& twin = FindTwin();
    const bool again = m_linked == &twin;
    m_linked = &twin;
    SetNetworkObject(&twin);

    m_subscriptions = {
        twin.OnReceiveVarPool.Subscribe(
            {this, [this](const CoreObject::VarPoolRecord& pool,
                          uint64_t time) { OnReceiveVarPool.Raise(pool, time); }}),
        twin.OnReceiveClientFunction.Subscribe({this,
                                                [this](const Defines::ClientFunctionList& functions) {
                                                    OnReceiveClientFunction.Raise(functions);
                                                }}),
        twin.OnIDChanged.Subscribe({this, [this](uint64_t id) { Id = id; }}),
        twin.OnStaticChanged.Subscribe({this, [this](bool isStatic) { IsStatic = isStatic; }})};

    // If this isn't the first call, copy only the hooks that aren't null: other code may have set the others
    // in `twin`.
    const auto hand = [again](auto& to, const auto& hook) {
        if (hook || !again) to = hook;
    };
    hand(twin.OnApplyTransform, OnApplyTransform);
    hand(twin.OnApplyScale, OnApplyScale);
    hand(twin.OnReceiveInteractionUpd, OnReceiveInteractionUpd);
    hand(twin.OnReceiveIntimacyDoUpdSrc, OnReceiveIntimacyDoUpdSrc);
    hand(twin.OnReceiveIntimacyDoUpdDst, OnReceiveIntimacyDoUpdDst);
    hand(twin.OnTweenMoveCompleteCallback, OnTweenMoveCompleteCallback);
    hand(twin.OnTweenUpdateCallback, OnTweenUpdateCallback);

    // If a script adds this component to an object that already has an id from the server, copy the ids and
    // flags from `twin`.
    if (!again && Id == 0 && twin.Id != 0) {
        Id = twin.Id;
        StaticId = twin.StaticId;
        Inited = twin.Inited;
        IsStatic = twin.IsStatic;
    }
    twin.Id = Id;
    twin.StaticId = StaticId;
    if (!again) twin.Inited = Inited;
    twin.IsStatic = IsStatic;
}

Vector3 NetworkObject::Position() const { return Twin() ? Twin()->Position() : Vector3(); }
void NetworkObject::SetPosition(Vector3 value) {
    if (Twin()) Twin()->SetPosition(value);
}
Quaternion NetworkObject::Rotation() const { return Twin() ? Twin()->Rotation() : Quaternion(); }
void NetworkObject::SetRotation(const Quaternion& value) {
    if (Twin()) Twin()->SetRotation(value);
}
void NetworkObject::SetPositionAndRotation(Vector3 position, const Quaternion& rotation, bool isSync) {
    if (Twin()) Twin()->SetPositionAndRotation(position, rotation, isSync);
}
void NetworkObject::ReceivePositionAndRotation(Vector3 position, const Quaternion& rotation) {
    if (Twin()) Twin()->ReceivePositionAndRotation(position, rotation);
}
void NetworkObject::UpdateTransform(Vector3 position, Vector3 rotation) {
    if (Twin()) Twin()->UpdateTransform(position, rotation);
}
void NetworkObject::TweenMove(float minSecs, float maxDistance) {
    if (Twin()) Twin()->TweenMove(minSecs, maxDistance);
}

const QELBase::Proto::GameObject::MsgGameObjectID& NetworkObject::GetMsgGameObjectID() {
    return Twin() ? Twin()->GetMsgGameObjectID()
                  : QELBase::Proto::GameObject::MsgGameObjectID::default_instance();
}

void NetworkObject::SendInteractionRequest(const std::string& cmd, Response response) {
    if (!Twin()) InitNewNetworkObject();
    Twin()->SendInteractionRequest(cmd, std::move(response));
}

void NetworkObject::SetOwner(Response response) {
    if (Twin())
        Twin()->SetOwner(std::move(response));
    else
        engine::CallHook(response, Zuzi::QEL::MetaCore::NetworkErrorCode::LocalError,
                         Zuzi::QEL::MetaCore::Text("The object doesn't exist in the world"));
}

void NetworkObject::DestorySelf() {
    if (Twin()) Twin()->DestorySelf();
}

}  // namespace Telvo::VR::Vask
