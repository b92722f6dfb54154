#pragma once

#include "client/world/records/ObjectRecords.h"
#include "engine/base/Event.h"

namespace QELBase::Proto::GameObject {
class MsgNpc;
}

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// An NPC or object near the local player. WorldContext keeps the same NpcInfo for as long as the NPC is
/// nearby, and merges each update from the server into it. Main thread only.
struct NpcInfo : CharInfo {
    template <typename... Args>
    using Event = engine::Event<Args...>;

    /// Raised with the variables that an update contains, not with all variables of the NPC.
    Event<const std::shared_ptr<VarPool>&> OnVarPoolChanged;
    Event<const ClientFunctionList&> OnClientFunctionChanegd;
    Event<engine::Vector3 /*position*/, engine::Vector3 /*direction*/> OnPositionChanged;
    /// Raised when the server sends a command to this NPC.
    Event<const std::string& /*cmd*/> OnReceiveInteractionUpd;

    /// Id of the player who owns the NPC; 0 if it has no owner.
    uint64_t OwnerId = 0;
    /// Skin that the scene shows at present. Only the scene sets it.
    int32_t LocalSkinID = 0;

    /// Returns the skin that the scene should show; 0 for the default skin.
    int32_t SkinID() const;

    /// Merges an update into this record, and raises the events for the data that the update contains.
    /// `objData` must be the record made from the message `msgNpc`. Removed variables stay in AllVars; only
    /// their names are added to DelVars.
    void Update(const NpcInfo& objData, const QELBase::Proto::GameObject::MsgNpc& msgNpc);
    void ReceiveInteractionUpd(const std::string& cmd);
    /// Removes all listeners from the four events of this NPC. Call this when the NPC's object in the scene
    /// is deleted or replaced.
    void ClearEvent();
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
