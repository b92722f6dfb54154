#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/facade/NetworkObject.h"

namespace Telvo::VR::Vask {

/// Gives scene scripts access to a player's avatar. The client's own component for avatars is on the same
/// scene object. OnCreated() finds or adds it, and copies the hooks and settings below to it.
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

    /// Whether the face has changed and must be created again.
    bool OnFaceChanged = true;
    std::string name;
    /// Returns the server's data about the player, which `newNetworkAvatar` has. Returns an empty PlayerInfo
    /// if `newNetworkAvatar` is null.
    const Defines::PlayerInfo& PlayerInfomation() const;
    /// Has no effect: the value in `newNetworkAvatar` is always reset to 5.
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

/// A networked object that offers actions to the user, such as a door.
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
