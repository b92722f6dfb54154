#include "client/world/replica/NpcInfo.h"

#include "client/protocol/world_game_object.pb.h"
#include "client/world/replica/MessageHelpers.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

using Core::RaiseOrLog;

namespace {

void Merge(VarPool& kept, const VarPool& incoming) {
    for (const auto& [name, variable] : incoming.AllVars) kept.AllVars[name] = variable;
    for (const std::string& name : incoming.DelVars) {
        if (!kept.IsDeleted(name)) kept.DelVars.push_back(name);
    }
}

}  // namespace

int32_t NpcInfo::SkinID() const {
    const auto* skin = Pool ? std::get_if<std::string>(&Pool->GetVar("npc.avatar_id")) : nullptr;
    return skin ? engine::ParseInteger<int32_t>(*skin).value_or(0) : 0;
}

void NpcInfo::Update(const NpcInfo& objData, const QELBase::Proto::GameObject::MsgNpc& msgNpc) {
    OwnerId = objData.OwnerId;
    if (const auto& arrived = objData.Pool) {
        if (Pool)
            Merge(*Pool, *arrived);
        else
            Pool = arrived;
        if (!arrived->Empty()) RaiseOrLog(OnVarPoolChanged, arrived);
    }
    if (objData.ClientFunctions && !objData.ClientFunctions->empty()) {
        ClientFunctions = objData.ClientFunctions;
        RaiseOrLog(OnClientFunctionChanegd, *ClientFunctions);
    }
    const auto& place = msgNpc.msgchar().msgmapobj().msgposdir();
    if (place.has_msgposition() || place.has_msgdirection()) {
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
