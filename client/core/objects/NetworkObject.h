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

/// Component of a scene object that also exists on the world server: a player's avatar (see NetworkAvatar),
/// an NPC or another object.
///
/// Updates from the server arrive through NetworkNpc or NetworkPlayer. Changes made here are posted on the
/// message bus as text commands for the server, with at most one move per frame. NetworkSetting stores NPCs
/// and other objects by id. When one of them leaves, NetworkSetting hides it and reuses it for a new one of
/// the same kind. Main thread only.
class NetworkObject : public engine::Component {
public:
    template <typename... Args>
    using Hook = engine::Delegate<void(Args...)>;
    /// Callback for the server's response to a command. Code 0 means success.
    using Response = Hook<NetworkErrorCode, const Text&>;
    using VarPoolRecord = std::shared_ptr<Defines::VarPool>;

    NetworkObject();
    ~NetworkObject() override;

    // --- Events and hooks for scene scripts. They keep their handlers when the object is reused from a pool.

    engine::Event<const VarPoolRecord&, uint64_t /*timeStamp*/> OnReceiveVarPool;
    engine::Event<const Defines::ClientFunctionList&> OnReceiveClientFunction;
    // Code that changes `Id` or `IsStatic` must raise these two events itself.
    engine::Event<uint64_t> OnIDChanged;
    engine::Event<bool> OnStaticChanged;

    Hook<const Defines::MapObjectInfo&, uint64_t> OnReceiveData;
    /// If set, this is called instead of moving the scene object.
    Hook<engine::Vector3, engine::Quaternion> OnApplyTransform;
    /// If set, this is called instead of scaling the scene object.
    Hook<engine::Vector3> OnApplyScale;
    Hook<const std::string& /*cmd*/> OnReceiveInteractionUpd;
    // The next two are only for avatars. The first is called when this player makes a gesture towards another
    // player, the second when another player makes a gesture towards this one.
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdSrc;
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdDst;
    Hook<> OnTweenMoveCompleteCallback;
    Hook<> OnTweenUpdateCallback;
    /// Called when the object is added to NetworkSetting, the registry of networked objects. The argument is
    /// the request for which the object was created, or null.
    Hook<const std::shared_ptr<InstantiateNPCMessage>&> onEnableNet;
    Hook<> onDisableNet;

    /// Id on the world server. For an avatar, this is the player's id.
    uint64_t Id = 0;
    /// Id of the template from which the object was created.
    uint64_t StaticId = 0;
    /// Id of the player who may move the object; 0 if it has no owner.
    uint64_t OwnerId = 0;
    /// Whether the object's first full state has arrived. Before that, the server's moves are applied even if
    /// the local player owns the object.
    bool Inited = false;
    /// Whether the object is part of a scene, and not created from a template at run time.
    bool IsStatic = true;
    NetworkObjectType objectType = NetworkObjectType::Object;

    // --- Position and rotation in the world. SetPosition() and SetRotation() move the object at once and
    // send the change to the server, even if another player owns the object.

    engine::Vector3 Position() const { return position; }
    void SetPosition(engine::Vector3 value);
    engine::Quaternion Rotation() const { return rotation; }
    void SetRotation(const engine::Quaternion& value);
    void SyncTransform();
    /// Stores a new position and rotation. If `isSync` is true, also moves the object and sends the change to
    /// the server; only the owner may do that. Otherwise the object stays where it is, for example until
    /// TweenMove() moves it.
    void SetPositionAndRotation(engine::Vector3 position, const engine::Quaternion& rotation, bool isSync);
    /// Moves the object smoothly to Position(), at the speed at which Position() has changed since the last
    /// call. The first move takes `minSecs` seconds, as does a move after a long pause. `maxDistance` is
    /// ignored.
    void TweenMove(float minSecs, float maxDistance);

    float LocalScale() const { return localscale; }
    /// Scales the object and sends the scale to the server. Only the owner may do that.
    void SetLocalScale(float value);
    void ResetLocalScale() { localscale = 1; }

    // --- The player who owns the object. (Component::Owner() is something else: the scene object.)

    /// Returns whether the local player owns the object.
    bool IsOwner() const;
    /// Returns null if the object has no owner, or if the owner isn't nearby.
    std::shared_ptr<NetworkPlayer> OwnerPlayer() const;
    void SetOwnerPlayer(const std::shared_ptr<NetworkPlayer>& player);
    /// Asks the server to make the local player the owner.
    void SetOwner(Response response = nullptr);

    // --- Updates from the server

    /// Moves the object. `direction` has Euler angles in degrees. Does nothing if the local player owns the
    /// object, unless `Inited` is still false.
    void UpdateTransform(engine::Vector3 position, engine::Vector3 direction);
    void UpdateTransform(const std::shared_ptr<Defines::TransformInfo>& info);
    /// Moves the object, unless the local player owns it. Unlike UpdateTransform(), this makes no exception
    /// for the object's first position.
    void ReceivePositionAndRotation(engine::Vector3 position, const engine::Quaternion& rotation);
    /// Applies the scale in the object's variables, if they contain one.
    void UpdateScale(const VarPoolRecord& pool);

    virtual void EnableNet(const std::shared_ptr<InstantiateNPCMessage>& msg);
    virtual void DisableNet();
    virtual void ReceiveInteractionUpd(const std::string& cmd);
    virtual void ReceiveIntimacyDoUpdSrc(const std::string& actName);
    virtual void ReceiveIntimacyDoUpdDst(const std::string& actName);
    /// Applies the object's whole state, and passes its variables on to scripts. Ignores the pose and the
    /// scale while the local player moves the object.
    virtual void ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp);
    /// Handles new variables. Their scale also applies if the local player owns the object.
    virtual void ReceiveVarPool(const VarPoolRecord& data, uint64_t timeStamp);
    virtual void ReceiveClientFunctions(const Defines::ClientFunctionList& functions);
    /// Moves the scene object to Position() and Rotation(), or calls OnApplyTransform instead.
    virtual void ApplyTransform();
    /// Scales the scene object to LocalScale(), or calls OnApplyScale instead.
    void ApplyScale();

    // --- Requests to the server

    /// Returns the id with which messages to the server name the object. Everything but players counts as an
    /// NPC.
    const QELBase::Proto::GameObject::MsgGameObjectID& GetMsgGameObjectID();
    /// Sends a text command for this object to the server: the downloaded session module takes it from the
    /// message bus.
    void SendInteractionRequest(const std::string& cmd, Response response = nullptr);
    /// Asks the server to remove the object. It stays in the scene until the server reports that it's gone.
    void DestorySelf();
    static std::string CreateMoveNpcCmd(float x, float y, float z, float dx, float dy, float dz);

    /// Resets the object when it goes into a pool: stops its movement and restores its original scale, so
    /// that the last use doesn't affect the next one.
    void OnRecycled();

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(NetworkObject, (engine::Component), (StaticId, IsStatic), (localscale), ())

protected:
    engine::Vector3 position;
    engine::Quaternion rotation;
    float localscale = 1;

private:
    /// Where and when a TweenMove() call has sent the object.
    struct MoveTarget {
        double time = 0;
        engine::Vector3 position;
    };

    /// Returns whether only this client moves the object, so that the server's moves are ignored.
    bool IsMovedByLocalPlayer() const { return IsOwner() && Inited; }

    bool NeedSendTransform = false;
    std::unique_ptr<QELBase::Proto::GameObject::MsgGameObjectID> msgGameObjectID;
    engine::TweenHandle m_move;
    /// The last target of TweenMove(). The next call calculates the object's speed from it.
    MoveTarget m_lastTarget;
    /// Scale of the scene object before the first ApplyScale(). OnRecycled() restores it.
    std::optional<engine::Vector3> m_originalScale;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
