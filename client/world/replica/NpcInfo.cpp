#include "client/world/replica/NpcInfo.h"

#include "client/protocol/world_game_object.pb.h"
#include "client/world/replica/MessageHelpers.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

using Core::RaiseOrLog;

namespace {

/// Adds the variables of an update to `kept`. Removed variables stay there; only their names are marked as
/// deleted. The mark stays even if the server sets the variable again.
void Merge(VarPool& kept, const VarPool& incoming) {
    for (const auto& [name, variable] : incoming.AllVars) kept.AllVars[name] = variable;
    for (const std::string& name : incoming.DelVars) {
        if (!kept.IsDeleted(name)) kept.DelVars.push_back(name);
    }
}

}  // namespace

int32_t NpcInfo::SkinID() const {
    constexpr int32_t DefaultSkin = 0;
    if (!Pool) return DefaultSkin;

    // The server sends the number as text.
    const auto* skin = std::get_if<std::string>(&Pool->GetVar("npc.avatar_id"));
    if (!skin) return DefaultSkin;
    return engine::ParseInteger<int32_t>(*skin).value_or(DefaultSkin);
}

void NpcInfo::Update(const NpcInfo& objData, const QELBase::Proto::GameObject::MsgNpc& msgNpc) {
    OwnerId = objData.OwnerId;

    if (const auto& newVariables = objData.Pool) {
        if (Pool) {
            Merge(*Pool, *newVariables);
        } else {
            Pool = newVariables;
        }
        if (!newVariables->Empty()) RaiseOrLog(OnVarPoolChanged, newVariables);
    }

    if (objData.ClientFunctions && !objData.ClientFunctions->empty()) {
        ClientFunctions = objData.ClientFunctions;
        RaiseOrLog(OnClientFunctionChanegd, *ClientFunctions);
    }

    // Look at the message, because the record has zeros if the update doesn't tell the position.
    const auto& pose = msgNpc.msgchar().msgmapobj().msgposdir();
    const bool hasPose = pose.has_msgposition() || pose.has_msgdirection();
    if (hasPose) {
        TransInfo = objData.TransInfo;
        RaiseOrLog(OnPositionChanged, Position(), Direction());
    }
}

void NpcInfo::ReceiveInteractionUpd(const std::string& cmd) { RaiseOrLog(OnReceiveInteractionUpd, cmd); }

void NpcInfo::ClearEvent() {
    OnVarPoolChanged.Clear();
    OnClientFunctionChanegd.Clear();
    OnPositionChanged.Clear();
    OnReceiveInteractionUpd.Clear();
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
