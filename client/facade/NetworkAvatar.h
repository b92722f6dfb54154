#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/facade/NetworkObject.h"

namespace Telvo::VR::Vask {

/// A player's body as scene scripts know it. Everything here goes to its twin when it is created.
class NetworkAvatar : public NetworkObject {
public:
    using CoreAvatar = Zuzi::QEL::MetaCore::NetworkAvatar;
    using PlayerRecord = CoreAvatar::PlayerRecord;

    Hook<const PlayerRecord&> OnReceivePlayerInfo;
    Hook<const PlayerRecord&, uint32_t, uint32_t, const std::string&, const std::string&>
        OnChangePlayerFaceData;
    Hook<const std::string&> OnReceivePlayerFaceData;
    Hook<const std::string&> OnReceivePlayerStateData;

    engine::Ref<engine::Transform> emojiPos;
    engine::Ref<engine::Transform> HeadAnchor, LeftHandAnchor, RightHandAnchor;
    engine::Ref<engine::SceneObject> headObject, hairObject;
    engine::Ref<engine::Animator> modelAnim;
    engine::Event<> OnStartMove, OnStopMove;
    engine::Event<float> OnStartMoveSpeed;
    engine::Event<> OnBindSelf;

    bool OnFaceChanged = true;
    std::string name;
    /// The twin's own record; an empty one without a twin.
    const Defines::PlayerInfo& PlayerInfomation() const;
    /// The twin begins with 5, whatever stands here.
    float speedFactor = 5;
    bool IsSelf = false;

    engine::Ref<CoreAvatar> newNetworkAvatar;
    void InitNewNetworkAvatar();

    void OnCreated() override { InitNewNetworkAvatar(); }

    BOOST_DESCRIBE_CLASS(NetworkAvatar, (NetworkObject),
                         (emojiPos, HeadAnchor, LeftHandAnchor, RightHandAnchor, headObject, hairObject,
                          modelAnim, speedFactor, OnStartMoveSpeed, OnStartMove, OnStopMove, OnBindSelf),
                         (), ())

protected:
    CoreObject& FindTwin() override { return *Owner().GetOrAddComponent<CoreAvatar>(); }
};

/// Something that offers functions of its own, such as a door.
class NetworkTransferNPC : public NetworkObject {
public:
    using CoreNPC = Zuzi::QEL::MetaCore::NetworkTransferNPC;

    Hook<> OnEnter;
    Defines::ClientFunctionList functionList;
    engine::Ref<CoreNPC> newNetworkTransferNPC;

    void Transfer(int32_t index);
    void ReceiveClientFunctions(const Defines::ClientFunctionList& functions) override;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NetworkTransferNPC, (NetworkObject), (), (), ())

protected:
    CoreObject& FindTwin() override { return *Owner().GetOrAddComponent<CoreNPC>(); }
};

}  // namespace Telvo::VR::Vask
