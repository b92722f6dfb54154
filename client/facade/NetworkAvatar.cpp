#include "client/facade/NetworkAvatar.h"

#include "client/facade/Message.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask {

void NetworkAvatar::InitNewNetworkAvatar() {
    // The twin is the client's own NetworkAvatar on the same scene object. It does the work, so pass on to it
    // what scripts have set here.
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
    twin.OnFaceChanged = OnFaceChanged;
    twin.speedFactor = speedFactor;
    twin.IsSelf = IsSelf;
    twin.StaticId = StaticId;
    twin.RenewAnimation();
}

const Defines::PlayerInfo& NetworkAvatar::PlayerInfomation() const {
    static const Defines::PlayerInfo none;
    return newNetworkAvatar ? newNetworkAvatar->PlayerInfomation : none;
}

void NetworkTransferNPC::OnCreated() {
    newNetworkTransferNPC = Owner().GetOrAddComponent<CoreNPC>();
    InitNewNetworkObject();
    newNetworkTransferNPC->OnEnter = OnEnter;
    newNetworkTransferNPC->functionList = functionList;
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
