#pragma once

#include <memory>

#include "client/core/objects/NetworkObject.h"
#include "client/world/replica/NpcInfo.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Passes changes that the server reports about an NPC on to the NPC's scene object.
///
/// Each skin has its own template. When the skin changes, this class removes the old scene object at once,
/// and NetworkManager creates a new one. NetworkManager also creates the NetworkNpc and adds it to
/// NetworkSetting.
class NetworkNpc {
public:
    using NpcRecord = std::shared_ptr<Defines::NpcInfo>;

    static constexpr NetworkObjectType NetObjectType = NetworkObjectType::Npc;

    /// Moves `netObject` to the position in `info`, and subscribes to the events of `info`.
    explicit NetworkNpc(NpcRecord info, NetworkObject* netObject = nullptr);
    ~NetworkNpc();
    NetworkNpc(const NetworkNpc&) = delete;
    NetworkNpc& operator=(const NetworkNpc&) = delete;

    const NpcRecord& Info() const { return m_info; }
    NetworkObject* NetObject() const { return m_netObject.Get(); }

    /// Subscribes to the events of Info(), after removing all other handlers from them.
    void RegistEvent();
    /// Removes all handlers from the events of Info(), including those of other listeners.
    void UnRegistEvent();
    void OnDestroy() { UnRegistEvent(); }
    void OnRecycle() { UnRegistEvent(); }

    /// Checks whether the new variables in `pool` change the skin. If so, removes the NPC's object, sets
    /// `skinChanged` to true, and sets `removedNpc` to the data from which the caller must create the
    /// object again.
    void PreProcNearby(const NetworkObject::VarPoolRecord& pool, bool& skinChanged, NpcRecord& removedNpc);

private:
    void OnPositionChanged(engine::Vector3 position, engine::Vector3 direction);
    void OnVarPoolChanged(const NetworkObject::VarPoolRecord& pool);
    void OnClientFunctionChanegd(const Defines::ClientFunctionList& functions);
    void OnReceiveInteractionUpd(const std::string& cmd);

    const NpcRecord m_info;
    const engine::Ref<NetworkObject> m_netObject;
    /// Not null while this object is subscribed to the events of `m_info`. The handlers hold weak pointers to
    /// this value, so they do nothing once it's reset.
    std::shared_ptr<NetworkNpc> m_listening;
};

/// An object that offers functions to the user, such as a door to another space.
class NetworkTransferNPC : public NetworkObject {
public:
    Hook<> OnEnter;
    /// The latest list of functions from the server.
    Defines::ClientFunctionList functionList;

    void ReceiveClientFunctions(const Defines::ClientFunctionList& functions) override;
    /// Asks the server to run the function at this index of `functionList`. Ignores an invalid index.
    void Transfer(int32_t index);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NetworkTransferNPC, (NetworkObject), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
