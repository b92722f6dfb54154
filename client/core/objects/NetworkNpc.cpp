#include "client/core/objects/NetworkNpc.h"

#include "client/core/MessageNames.h"
#include "client/core/session/NetworkManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

constexpr const char* SkinVariable = "npc.avatar_id";

/// Returns the skin that an update of an NPC's variables sets; 0, the default skin, if the update removes the
/// skin. Returns std::nullopt if the update doesn't change it.
std::optional<int32_t> ReadSkin(const Defines::VarPool& variables, uint64_t npcId) {
    if (const auto* text = std::get_if<std::string>(&variables.GetVar(SkinVariable))) {
        const std::optional<int32_t> skin = engine::ParseInteger<int32_t>(*text);
        // The id comes from a space's content. Only log an invalid one: an exception would keep the other
        // NPCs from being updated.
        if (!skin) engine::LogError("The skin id of the NPC {0} isn't a number", npcId);
        return skin;
    }
    if (variables.IsDeleted(SkinVariable)) return 0;
    return std::nullopt;
}

}  // namespace

NetworkNpc::NetworkNpc(NpcRecord info, NetworkObject* netObject)
    : m_info(std::move(info)), m_netObject(netObject) {
    if (netObject) netObject->UpdateTransform(m_info->Position(), m_info->Direction());
    RegistEvent();
}

NetworkNpc::~NetworkNpc() { UnRegistEvent(); }

void NetworkNpc::RegistEvent() {
    // Only one NetworkNpc may handle the events of a record, so remove the handlers of an earlier one.
    m_info->ClearEvent();

    // The record may outlive this NetworkNpc, so its events call these handlers only while `m_listening`
    // exists. That pointer doesn't own the NetworkNpc: its deleter does nothing.
    m_listening = std::shared_ptr<NetworkNpc>(this, [](NetworkNpc*) {});
    m_info->OnPositionChanged += {m_listening, &NetworkNpc::OnPositionChanged};
    m_info->OnVarPoolChanged += {m_listening, &NetworkNpc::OnVarPoolChanged};
    m_info->OnClientFunctionChanegd += {m_listening, &NetworkNpc::OnClientFunctionChanegd};
    m_info->OnReceiveInteractionUpd += {m_listening, &NetworkNpc::OnReceiveInteractionUpd};
}

void NetworkNpc::UnRegistEvent() {
    if (!m_listening) return;
    m_listening = nullptr;
    m_info->ClearEvent();
}

/// Each skin has its own template, so an NPC with a new skin needs a new object.
void NetworkNpc::PreProcNearby(const NetworkObject::VarPoolRecord& pool, bool& skinChanged,
                               NpcRecord& removedNpc) {
    skinChanged = false;
    removedNpc = nullptr;
    if (!pool) return;
    const std::optional<int32_t> skin = ReadSkin(*pool, m_info->Id);
    const bool isNewSkin = skin && *skin != m_info->LocalSkinID;
    if (!isNewSkin) return;

    skinChanged = true;
    removedNpc = m_info;
    // This may also destroy this NetworkNpc, so don't use its members afterwards.
    NetworkManager::Instance()->DeleteNetObject(Defines::GameObjectType::Npc, removedNpc->Id,
                                                /*keepGO=*/false);
    // Set the new skin only after the deletion: the old object goes into the pool for LocalSkinID.
    removedNpc->LocalSkinID = *skin;
}

// --- Changes of the record

void NetworkNpc::OnPositionChanged(engine::Vector3 position, engine::Vector3 direction) {
    if (m_netObject) m_netObject->UpdateTransform(position, direction);
}

void NetworkNpc::OnVarPoolChanged(const NetworkObject::VarPoolRecord& pool) {
    bool skinChanged = false;
    NpcRecord removedNpc;
    // If the skin has changed, this deletes the NPC's object, and may destroy this NetworkNpc.
    PreProcNearby(pool, skinChanged, removedNpc);
    if (skinChanged) {
        // Add the NPC again, with an object for the new skin.
        NetworkManager::Instance()->SolveNearbyNpcAdd(removedNpc, skinChanged);
    } else if (m_netObject) {
        // `m_info` has no event for a change of the NPC's owner, so pass on the owner here.
        m_netObject->OwnerId = m_info->OwnerId;
        m_netObject->ReceiveVarPool(pool, NetworkManager::Instance()->GetTimeStamp());
    }
}

void NetworkNpc::OnClientFunctionChanegd(const Defines::ClientFunctionList& functions) {
    if (!m_netObject) return;
    // `m_info` has no event for a change of the NPC's owner, so pass on the owner here.
    m_netObject->OwnerId = m_info->OwnerId;
    m_netObject->ReceiveClientFunctions(functions);
}

void NetworkNpc::OnReceiveInteractionUpd(const std::string& cmd) {
    if (m_netObject && !cmd.empty()) m_netObject->ReceiveInteractionUpd(cmd);
}

// --- NetworkTransferNPC

/// Tells scene scripts that this object exists.
void NetworkTransferNPC::OnCreated() {
    engine::MessageBus::Get().Post(Message::Type::NetworkTransferNPCAwake,
                                   engine::Ref<engine::SceneObject>(&Owner()));
}

void NetworkTransferNPC::ReceiveClientFunctions(const Defines::ClientFunctionList& functions) {
    NetworkObject::ReceiveClientFunctions(functions);
    functionList = functions;
}

void NetworkTransferNPC::Transfer(int32_t index) {
    if (index < 0 || static_cast<size_t>(index) >= functionList.size()) return;
    const auto& function = functionList[static_cast<size_t>(index)];
    SendInteractionRequest("#" + function->TriggerType + " " + function->Name);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
