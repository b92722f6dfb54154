#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "client/core/objects/NetworkObject.h"
#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::Vask {

namespace Defines = Zuzi::QEL::World::Protocol::Defines;
using Zuzi::QEL::MetaCore::NetworkObjectType;

/// Gives scene scripts access to a networked object, which also exists on the world server.
///
/// This component doesn't talk to the server itself. A second component on the same scene object does that:
/// the client's own NetworkObject, called the twin here. OnCreated() finds or adds the twin. Calls from
/// scripts are passed on to the twin, and the twin's events are raised here again. Without a twin, most
/// functions do nothing.
class NetworkObject : public engine::Component {
public:
    using CoreObject = Zuzi::QEL::MetaCore::NetworkObject;
    template <typename... Args>
    using Hook = engine::Delegate<void(Args...)>;
    using Response = CoreObject::Response;

    engine::Event<const CoreObject::VarPoolRecord&, uint64_t /*timeStamp*/> OnReceiveVarPool;
    engine::Event<const Defines::ClientFunctionList&> OnReceiveClientFunction;

    // The next seven hooks take effect only when InitNewNetworkObject() copies them to Twin(). So call that
    // function after you have changed a hook. OnCreated() also calls it, except in a NetworkAvatar or a
    // ReelcastPlayer.
    Hook<engine::Vector3, engine::Quaternion> OnApplyTransform;
    Hook<engine::Vector3> OnApplyScale;
    Hook<const std::string& /*cmd*/> OnReceiveInteractionUpd;
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdSrc;
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdDst;
    Hook<> OnTweenMoveCompleteCallback;
    Hook<> OnTweenUpdateCallback;

    /// For scripts' own use; the client doesn't set this. Twin()->OwnerId is the real owner.
    uint64_t OwnerId = 0;
    uint64_t Id = 0;
    uint64_t StaticId = 0;
    bool Inited = false;
    bool IsStatic = true;

    /// Returns the component that connects this object to the world server. Null before
    /// InitNewNetworkObject(), and after that component was destroyed.
    CoreObject* Twin() const { return newNetworkObject.Get(); }
    void SetNetworkObject(CoreObject* no) { newNetworkObject = engine::Ref<CoreObject>(no); }
    /// Finds or adds Twin(), subscribes to its events, and copies this object's ids, flags and hooks to it.
    /// Later calls copy neither `Inited` nor hooks that are null here, because other code may have set these
    /// in Twin().
    void InitNewNetworkObject();

    engine::Vector3 Position() const;
    void SetPosition(engine::Vector3 value);
    engine::Quaternion Rotation() const;
    void SetRotation(const engine::Quaternion& value);
    void SetPositionAndRotation(engine::Vector3 position, const engine::Quaternion& rotation, bool isSync);
    void ReceivePositionAndRotation(engine::Vector3 position, const engine::Quaternion& rotation);
    void UpdateTransform(engine::Vector3 position, engine::Vector3 rotation);
    void TweenMove(float minSecs, float maxDistance);

    const QELBase::Proto::GameObject::MsgGameObjectID& GetMsgGameObjectID();
    /// Sends a text command to this object on the server. Calls InitNewNetworkObject() first if Twin() is
    /// null.
    void SendInteractionRequest(const std::string& cmd, Response response = nullptr);
    /// Asks the server to make the user the owner of the object. `response` gets the result, or LocalError if
    /// Twin() is null.
    void SetOwner(Response response = nullptr);
    void DestorySelf();

    // Scripts can override the next six functions in classes of their own. The client doesn't call them.
    virtual void ReceiveInteractionUpd(const std::string& /*cmd*/) {}
    virtual void ReceiveIntimacyDoUpdSrc(const std::string& /*actName*/) {}
    virtual void ReceiveIntimacyDoUpdDst(const std::string& /*actName*/) {}
    virtual void ReceiveData(const Defines::MapObjectInfo& /*data*/, uint64_t /*timeStamp*/) {}
    virtual void ReceiveVarPool(const CoreObject::VarPoolRecord& /*data*/, uint64_t /*timeStamp*/) {}
    virtual void ReceiveClientFunctions(const Defines::ClientFunctionList& /*functions*/) {}

    void OnCreated() override { InitNewNetworkObject(); }

    BOOST_DESCRIBE_CLASS(NetworkObject, (engine::Component), (StaticId, IsStatic), (), ())

protected:
    /// Returns the CoreObject on the same scene object, or adds one. Subclasses override this to use a
    /// subclass of CoreObject.
    virtual CoreObject& FindTwin() { return *Owner().GetOrAddComponent<CoreObject>(); }

private:
    void FollowEvents(CoreObject& twin);
    void CopyHooks(CoreObject& twin, bool isFirstLink) const;
    void CopyIds(CoreObject& twin, bool isFirstLink);

    /// `m_linkedTwin`: the twin to which InitNewNetworkObject() has connected this object.
    engine::Ref<CoreObject> newNetworkObject, m_linkedTwin;
    /// Subscriptions to the events of Twin().
    std::array<engine::Subscription, 4> m_subscriptions;
};

}  // namespace Telvo::VR::Vask
