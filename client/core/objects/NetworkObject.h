#pragma once

#include <cstdint>
#include <memory>

#include "client/core/ObjectRecords.h"
#include "engine/base/Event.h"
#include "engine/base/Quaternion.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"

namespace QELBase::Proto::GameObject {
class MsgGameObjectID;
}

namespace Telvo::Zuzi::QEL::MetaCore {

enum class NetworkErrorCode : int32_t;
class NetworkPlayer;
struct InstantiateNPCMessage;

enum class NetworkObjectType : int32_t { Object = 0, Player = 1, Npc = 2 };

/// A scene object that stands for something in the world: an NPC, a thing, or, as a NetworkAvatar, a player.
///
/// What the world tells of it reaches it through NetworkNpc or NetworkPlayer. What changes here goes to the
/// world as a text command on the message bus, one move a frame at most. NetworkSetting keeps all of them by
/// id, and hides them for the next one of their kind when they leave. Main thread only.
class NetworkObject : public engine::Component {
public:
    template <typename... Args>
    using Hook = engine::Delegate<void(Args...)>;
    /// What the world answered to a command; code 0 is success.
    using Response = Hook<NetworkErrorCode, const Text&>;
    using VarPoolRecord = std::shared_ptr<Defines::VarPool>;

    NetworkObject();
    ~NetworkObject() override;

    // --- For scene scripts. Who listens and what is hooked in outlives the pool.

    engine::Event<const VarPoolRecord&, uint64_t /*timeStamp*/> OnReceiveVarPool;
    engine::Event<const Defines::ClientFunctionList&> OnReceiveClientFunction;
    // Raised by whoever makes the change.
    engine::Event<uint64_t> OnIDChanged;
    engine::Event<bool> OnStaticChanged;

    Hook<const Defines::MapObjectInfo&, uint64_t> OnReceiveData;
    /// Instead of moving the scene object.
    Hook<engine::Vector3, engine::Quaternion> OnApplyTransform;
    /// Instead of sizing the scene object.
    Hook<engine::Vector3> OnApplyScale;
    Hook<const std::string& /*cmd*/> OnReceiveInteractionUpd;
    // This one did something to somebody, or somebody to it.
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdSrc;
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdDst;
    Hook<> OnTweenMoveCompleteCallback;
    Hook<> OnTweenUpdateCallback;
    /// With none when the object didn't come by a message.
    Hook<const std::shared_ptr<InstantiateNPCMessage>&> onEnableNet;
    Hook<> onDisableNet;

    /// The world's id of what it stands for; a player's id for an avatar.
    uint64_t Id = 0;
    /// The template that it is made from.
    uint64_t StaticId = 0;
    /// The player who may move it; 0 when nobody owns it.
    uint64_t OwnerId = 0;
    /// Has its first full state. Until then the world also moves what the own player owns.
    bool Inited = false;
    /// Part of a scene, not made from a template at run time.
    bool IsStatic = true;
    NetworkObjectType objectType = NetworkObjectType::Object;

    // --- Where it stands in the world. A new value moves it at once and goes to the world, whoever owns it.

    engine::Vector3 Position() const { return position; }
    void SetPosition(engine::Vector3 value);
    engine::Quaternion Rotation() const { return rotation; }
    void SetRotation(const engine::Quaternion& value);
    void SyncTransform();
    /// With `isSync` for its owner only; without it nothing moves yet.
    void SetPositionAndRotation(engine::Vector3 position, const engine::Quaternion& rotation, bool isSync);
    /// Glides to where the world last put it, as fast as it moved between the last two calls. The first way,
    /// and one after a long rest, takes `minSecs`.
    void TweenMove(float minSecs, float maxDistance);

    float LocalScale() const { return localscale; }
    /// For its owner only.
    void SetLocalScale(float value);
    void ResetLocalScale() { localscale = 1; }

    // --- Whose it is (Component::Owner is the scene object)

    bool IsOwner() const;
    /// None when the owner isn't near.
    std::shared_ptr<NetworkPlayer> OwnerPlayer() const;
    void SetOwnerPlayer(const std::shared_ptr<NetworkPlayer>& player);
    /// Asks the world to make the own player its owner.
    void SetOwner(Response response = nullptr);

    // --- What the world tells

    /// Degrees. Nothing happens to what the own player moves.
    void UpdateTransform(engine::Vector3 position, engine::Vector3 direction);
    void UpdateTransform(const std::shared_ptr<Defines::TransformInfo>& info);
    void ReceivePositionAndRotation(engine::Vector3 position, const engine::Quaternion& rotation);
    void UpdateScale(const VarPoolRecord& pool);

    virtual void EnableNet(const std::shared_ptr<InstantiateNPCMessage>& msg);
    virtual void DisableNet();
    virtual void ReceiveInteractionUpd(const std::string& cmd);
    virtual void ReceiveIntimacyDoUpdSrc(const std::string& actName);
    virtual void ReceiveIntimacyDoUpdDst(const std::string& actName);
    virtual void ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp);
    virtual void ReceiveVarPool(const VarPoolRecord& data, uint64_t timeStamp);
    virtual void ReceiveClientFunctions(const Defines::ClientFunctionList& functions);
    virtual void ApplyTransform();
    void ApplyScale();

    // --- What it asks of the world

    const QELBase::Proto::GameObject::MsgGameObjectID& GetMsgGameObjectID();
    void SendInteractionRequest(const std::string& cmd, Response response = nullptr);
    /// It stays until the world takes it away.
    void DestorySelf();
    static std::string CreateMoveNpcCmd(float x, float y, float z, float dx, float dy, float dz);

    /// For the pools: the next thing that it stands for finds nothing of the last one, neither its size nor a
    /// move that was still under way.
    void OnRecycled();

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(NetworkObject, (engine::Component), (StaticId, IsStatic), (localscale), ())

protected:
    engine::Vector3 position;
    engine::Quaternion rotation;
    float localscale = 1;

private:
    /// Two successive targets of TweenMove tell its speed.
    struct Sample {
        double time = 0;
        engine::Vector3 position;
    };

    bool NeedSendTransform = false;
    std::unique_ptr<QELBase::Proto::GameObject::MsgGameObjectID> msgGameObjectID;
    engine::TweenHandle m_move;
    Sample m_sample;
    /// The size before the world gave it one.
    std::optional<engine::Vector3> m_ownScale;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
