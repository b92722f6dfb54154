#pragma once

#include "client/world/records/ObjectRecords.h"
#include "engine/base/Event.h"

namespace QELBase::Proto::GameObject {
class MsgNpc;
}

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// A character or thing near the own player that the world server moves. The replica keeps the first
/// description and merges every later one into it. Main thread only.
struct NpcInfo : CharInfo {
    template <typename... Args>
    using Event = engine::Event<Args...>;

    /// With the variables that arrived, not all there are.
    Event<const std::shared_ptr<VarPool>&> OnVarPoolChanged;
    Event<const ClientFunctionList&> OnClientFunctionChanegd;
    Event<engine::Vector3 /*position*/, engine::Vector3 /*direction*/> OnPositionChanged;
    /// A command of the server for this NPC.
    Event<const std::string& /*cmd*/> OnReceiveInteractionUpd;

    /// 0 without an owner.
    uint64_t OwnerId = 0;
    /// The skin that the scene has put on; only the scene sets it.
    int32_t LocalSkinID = 0;

    /// The skin to put on; 0 is the default one.
    int32_t SkinID() const;

    /// Takes over what `objData` brings, which was made of `msgNpc`. Removed variables stay readable, their
    /// names are only noted.
    void Update(const NpcInfo& objData, const QELBase::Proto::GameObject::MsgNpc& msgNpc);
    void ReceiveInteractionUpd(const std::string& cmd);
    /// Drops the handlers of all four events.
    void ClearEvent();
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
