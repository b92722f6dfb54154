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

/// What scene scripts know of something that stands in the world.
///
/// The session works with another object on the same scene object, the twin, which is found or added when
/// this one is created. What scripts ask for here goes to the twin; what the twin hears is told here. Without
/// a twin an operation does nothing.
class NetworkObject : public engine::Component {
public:
    using CoreObject = Zuzi::QEL::MetaCore::NetworkObject;
    template <typename... Args>
    using Hook = engine::Delegate<void(Args...)>;
    using Response = CoreObject::Response;

    engine::Event<const CoreObject::VarPoolRecord&, uint64_t /*timeStamp*/> OnReceiveVarPool;
    engine::Event<const Defines::ClientFunctionList&> OnReceiveClientFunction;

    // The twin gets these as they are when it is linked, and no later ones. An avatar's twin gets none.
    Hook<engine::Vector3, engine::Quaternion> OnApplyTransform;
    Hook<engine::Vector3> OnApplyScale;
    Hook<const std::string& /*cmd*/> OnReceiveInteractionUpd;
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdSrc;
    Hook<const std::string& /*actName*/> OnReceiveIntimacyDoUpdDst;
    Hook<> OnTweenMoveCompleteCallback;
    Hook<> OnTweenUpdateCallback;

    /// The script's own note; the twin knows who the owner is.
    uint64_t OwnerId = 0;
    uint64_t Id = 0;
    uint64_t StaticId = 0;
    bool Inited = false;
    bool IsStatic = true;

    /// None before it is linked, and once the twin is gone.
    CoreObject* Twin() const { return newNetworkObject.Get(); }
    void SetNetworkObject(CoreObject* no) { newNetworkObject = engine::Ref<CoreObject>(no); }
    /// Finds or adds the twin, gives it the settings and hooks, and listens to it. Doing it again hands over
    /// what has been set since, and leaves alone what the session has made of the twin.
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
    /// Links first when that hasn't been done.
    void SendInteractionRequest(const std::string& cmd, Response response = nullptr);
    /// Without a twin the answer is LocalError.
    void SetOwner(Response response = nullptr);
    void DestorySelf();

    // For scripts that make a kind of their own.
    virtual void ReceiveInteractionUpd(const std::string& /*cmd*/) {}
    virtual void ReceiveIntimacyDoUpdSrc(const std::string& /*actName*/) {}
    virtual void ReceiveIntimacyDoUpdDst(const std::string& /*actName*/) {}
    virtual void ReceiveData(const Defines::MapObjectInfo& /*data*/, uint64_t /*timeStamp*/) {}
    virtual void ReceiveVarPool(const CoreObject::VarPoolRecord& /*data*/, uint64_t /*timeStamp*/) {}
    virtual void ReceiveClientFunctions(const Defines::ClientFunctionList& /*functions*/) {}

    void OnCreated() override { InitNewNetworkObject(); }

    BOOST_DESCRIBE_CLASS(NetworkObject, (engine::Component), (StaticId, IsStatic), (), ())

protected:
    /// Of this one's own kind, added where there is none.
    virtual CoreObject& FindTwin() { return *Owner().GetOrAddComponent<CoreObject>(); }

private:
    engine::Ref<CoreObject> newNetworkObject, m_linked;
    /// What listens to the twin.
    std::array<engine::Subscription, 4> m_relays;
};

}  // namespace Telvo::VR::Vask
