#include "client/facade/NetworkObject.h"

#include "client/core/NetworkEvent.h"
#include "client/protocol/world_game_object.pb.h"

namespace Telvo::VR::Vask {

using engine::Quaternion;
using engine::Vector3;

namespace {

/// Copies a script's hook to the twin. Null hooks are copied only the first time: later, other code may have
/// set the twin's hook.
template <typename Hook>
void CopyHook(const Hook& from, Hook& to, bool isFirstLink) {
    if (from || isFirstLink) to = from;
}

}  // namespace

/// Connects this object to its twin.
void NetworkObject::InitNewNetworkObject() {
    CoreObject& twin = FindTwin();
    // Scripts may call this again after they have changed a hook. Later calls copy neither null hooks nor
    // `Inited`, because other code may have set these in the twin.
    const bool isFirstLink = m_linkedTwin != &twin;
    m_linkedTwin = &twin;
    SetNetworkObject(&twin);

    FollowEvents(twin);
    CopyHooks(twin, isFirstLink);
    CopyIds(twin, isFirstLink);
}

/// Raises the twin's events here, too, and follows changes of its id and of `IsStatic`.
void NetworkObject::FollowEvents(CoreObject& twin) {
    const auto onVarPool = [this](const CoreObject::VarPoolRecord& pool, uint64_t time) {
        OnReceiveVarPool.Raise(pool, time);
    };
    const auto onClientFunction = [this](const Defines::ClientFunctionList& functions) {
        OnReceiveClientFunction.Raise(functions);
    };
    m_subscriptions = {
        twin.OnReceiveVarPool.Subscribe({this, onVarPool}),
        twin.OnReceiveClientFunction.Subscribe({this, onClientFunction}),
        twin.OnIDChanged.Subscribe({this, [this](uint64_t id) { Id = id; }}),
        twin.OnStaticChanged.Subscribe({this, [this](bool isStatic) { IsStatic = isStatic; }})};
}

/// Copies the hooks (callbacks) that scripts have set here to the twin, which calls them. Null hooks are
/// copied only the first time: later, other code may have set the twin's hook.
void NetworkObject::CopyHooks(CoreObject& twin, bool isFirstLink) const {
    CopyHook(OnApplyTransform, twin.OnApplyTransform, isFirstLink);
    CopyHook(OnApplyScale, twin.OnApplyScale, isFirstLink);
    CopyHook(OnReceiveInteractionUpd, twin.OnReceiveInteractionUpd, isFirstLink);
    CopyHook(OnReceiveIntimacyDoUpdSrc, twin.OnReceiveIntimacyDoUpdSrc, isFirstLink);
    CopyHook(OnReceiveIntimacyDoUpdDst, twin.OnReceiveIntimacyDoUpdDst, isFirstLink);
    CopyHook(OnTweenMoveCompleteCallback, twin.OnTweenMoveCompleteCallback, isFirstLink);
    CopyHook(OnTweenUpdateCallback, twin.OnTweenUpdateCallback, isFirstLink);
}

/// Gives this object and its twin the same ids and flags.
void NetworkObject::CopyIds(CoreObject& twin, bool isFirstLink) {
    // Usually, the scene has set this object's ids and flags, and the twin gets them below. But a script may
    // have added this component to an object that already has an id from the server. Then take over the
    // twin's ids and flags first.
    const bool onlyTwinHasId = Id == 0 && twin.Id != 0;
    if (isFirstLink && onlyTwinHasId) {
        Id = twin.Id;
        StaticId = twin.StaticId;
        Inited = twin.Inited;
        IsStatic = twin.IsStatic;
    }

    // Only the first call copies `Inited`: later, the client may have changed it in the twin.
    twin.Id = Id;
    twin.StaticId = StaticId;
    if (isFirstLink) twin.Inited = Inited;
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
