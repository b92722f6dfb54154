#pragma once

#include <memory>

#include "client/core/objects/NetworkObject.h"
#include "client/world/replica/NpcInfo.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Between the world's record of an NPC and its scene object: hears what changes and passes it on.
///
/// An NPC with another skin needs another template. Its object then goes at once, and the session makes a new
/// one. The session makes it, NetworkSetting keeps it.
class NetworkNpc {
public:
    using NpcRecord = std::shared_ptr<Defines::NpcInfo>;

    static constexpr NetworkObjectType NetObjectType = NetworkObjectType::Npc;

    /// Puts the object where the record says.
    explicit NetworkNpc(NpcRecord info, NetworkObject* netObject = nullptr);
    ~NetworkNpc();
    NetworkNpc(const NetworkNpc&) = delete;
    NetworkNpc& operator=(const NetworkNpc&) = delete;

    const NpcRecord& Info() const { return m_info; }
    NetworkObject* NetObject() const { return m_netObject.Get(); }

    void RegistEvent();
    /// Nobody hears the record's events afterwards.
    void UnRegistEvent();
    void OnDestroy() { UnRegistEvent(); }
    void OnRecycle() { UnRegistEvent(); }

    /// Puts the object away when the variables that arrived bring another skin, and says so. `postProcData`
    /// is then the record to make the NPC from again.
    void PreProcNearby(const NetworkObject::VarPoolRecord& pool, bool& skinChanged, NpcRecord& postProcData);

private:
    void OnPositionChanged(engine::Vector3 position, engine::Vector3 direction);
    void OnVarPoolChanged(const NetworkObject::VarPoolRecord& pool);
    void OnClientFunctionChanegd(const Defines::ClientFunctionList& functions);
    void OnReceiveInteractionUpd(const std::string& cmd);

    const NpcRecord m_info;
    const engine::Ref<NetworkObject> m_netObject;
    /// There while it listens.
    std::shared_ptr<NetworkNpc*> m_listening;
};

/// Something that offers the user functions of its own, such as a door to another space.
class NetworkTransferNPC : public NetworkObject {
public:
    Hook<> OnEnter;
    /// The last ones that arrived.
    Defines::ClientFunctionList functionList;

    void ReceiveClientFunctions(const Defines::ClientFunctionList& functions) override;
    /// Asks the world for the function at this place of the list; other numbers do nothing.
    void Transfer(int32_t index);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NetworkTransferNPC, (NetworkObject), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
