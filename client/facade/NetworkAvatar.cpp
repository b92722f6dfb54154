#include "client/facade/NetworkAvatar.h"

#include "client/facade/Message.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask {

/// Connects this object to its twin, the client's own NetworkAvatar on the same scene object. The twin does
/// the work, so it gets everything that scripts have set here.
void NetworkAvatar::InitNewNetworkAvatar() {
    CoreAvatar& twin = *Owner().GetOrAddComponent<CoreAvatar>();
    newNetworkAvatar = &twin;
    SetNetworkObject(&twin);

    twin.OnReceivePlayerInfo = OnReceivePlayerInfo;
    twin.OnChangePlayerFaceData = OnChangePlayerFaceData;
    twin.OnReceivePlayerFaceData = OnReceivePlayerFaceData;
    twin.OnReceivePlayerStateData = OnReceivePlayerStateData;
    twin.emojiPos = emojiPos;
    twin.HeadAnchor = HeadAnchor;
    twin.LeftHandAnchor = LeftHandAnchor;
    twin.RightHandAnchor = RightHandAnchor;
    twin.headObject = headObject;
    twin.hairObject = hairObject;
    twin.modelAnim = modelAnim;
    // Forward these events instead of copying their handlers, because scripts add their handlers later.
    twin.OnStartMoveSpeed = {this, [this](float speed) { OnStartMoveSpeed.Raise(speed); }};
    twin.OnStartMove = {this, [this] { OnStartMove.Raise(); }};
    twin.OnStopMove = {this, [this] { OnStopMove.Raise(); }};
    twin.OnBindSelf = {this, [this] { OnBindSelf.Raise(); }};
    // Despite its name, a flag: whether the face must be created again.
    twin.OnFaceChanged = OnFaceChanged;
    twin.speedFactor = speedFactor;
    twin.IsSelf = IsSelf;
    twin.StaticId = StaticId;
    // Let the avatar's animations use the new `modelAnim`. This also resets the twin's `speedFactor`, so the
    // value from scripts has no effect.
    twin.RenewAnimation();
}

const Defines::PlayerInfo& NetworkAvatar::PlayerInfomation() const {
    static const Defines::PlayerInfo none;
    return newNetworkAvatar ? newNetworkAvatar->PlayerInfomation : none;
}

/// Connects this object to its twin, the client's own component, which asks the server to run the object's
/// functions. `functionList` lists these, such as opening a door.
void NetworkTransferNPC::OnCreated() {
    newNetworkTransferNPC = Owner().GetOrAddComponent<CoreNPC>();
    InitNewNetworkObject();
    newNetworkTransferNPC->OnEnter = OnEnter;
    newNetworkTransferNPC->functionList = functionList;
    // Tell other scripts that this object exists.
    engine::MessageBus::Get().Post(Internal::Message::Type_NetworkTransferNPCAwake,
                                   engine::Ref<engine::SceneObject>(&Owner()));
}

void NetworkTransferNPC::Transfer(int32_t index) {
    if (newNetworkTransferNPC) newNetworkTransferNPC->Transfer(index);
}

void NetworkTransferNPC::ReceiveClientFunctions(const Defines::ClientFunctionList& functions) {
    if (newNetworkTransferNPC) newNetworkTransferNPC->ReceiveClientFunctions(functions);
}

}  // namespace Telvo::VR::Vask
