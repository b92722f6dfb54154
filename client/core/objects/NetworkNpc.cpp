#include "client/core/objects/NetworkNpc.h"

#include "client/core/MessageNames.h"
#include "client/core/session/NetworkManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

constexpr const char* SkinVariable = "npc.avatar_id";

}  // namespace

NetworkNpc::NetworkNpc(NpcRecord info, NetworkObject* netObject)
    : m_info(std::move(info)), m_netObject(netObject) {
    if (netObject) netObject->UpdateTransform(m_info->Position(), m_info->Direction());
    RegistEvent();
}

NetworkNpc::~NetworkNpc() { UnRegistEvent(); }

/// Subscribes to the events of `m_info`, the server's record of the NPC. The record may outlive this
/// NetworkNpc, so the handlers reach the NetworkNpc only through a weak pointer.
void NetworkNpc::RegistEvent() {
    m_info->ClearEvent();
    m_listening = std::make_shared<NetworkNpc*>(this);
    const auto pass = [listening = std::weak_ptr<NetworkNpc*>(m_listening)](auto method) {
        return [listening, method](const auto&... args) {
            if (const auto npc = listening.lock()) ((*npc)->*method)(args...);
        };
    };
    m_info->OnPositionChanged += pass(&NetworkNpc::OnPositionChanged);
    m_info->OnVarPoolChanged += pass(&NetworkNpc::OnVarPoolChanged);
    m_info->OnClientFunctionChanegd += pass(&NetworkNpc::OnClientFunctionChanegd);
    m_info->OnReceiveInteractionUpd += pass(&NetworkNpc::OnReceiveInteractionUpd);
}

void NetworkNpc::UnRegistEvent() {
    if (!m_listening) return;
    m_listening = nullptr;
    m_info->ClearEvent();
}

void NetworkNpc::PreProcNearby(const NetworkObject::VarPoolRecord& pool, bool& skinChanged,
                               NpcRecord& postProcData) {
    skinChanged = false;
    postProcData = nullptr;
    if (!pool) return;
    std::optional<int32_t> skin;
    if (const auto* text = std::get_if<std::string>(&pool->GetVar(SkinVariable))) {
        skin = engine::ParseInteger<int32_t>(*text);
        // The id comes from a space's content. Only log an invalid one: an exception would keep the other
        // NPCs from being updated.
        if (!skin) engine::LogError("The skin id of the NPC {0} isn't a number", m_info->Id);
    } else if (pool->IsDeleted(SkinVariable)) {
        skin = 0;
    }
    if (!skin || *skin == m_info->LocalSkinID) return;
    skinChanged = true;
    postProcData = m_info;
    // Delete the object before `postProcData` gets the new skin, so that the object goes into the pool of the
    // old skin. This may also destroy this NetworkNpc.
    NetworkManager::Instance()->DeleteNetObject(Defines::GameObjectType::Npc, postProcData->Id, false);
    postProcData->LocalSkinID = *skin;
}

// --- Changes of the record

void NetworkNpc::OnPositionChanged(engine::Vector3 position, engine::Vector3 direction) {
    if (m_netObject) m_netObject->UpdateTransform(position, direction);
}

void NetworkNpc::OnVarPoolChanged(const NetworkObject::VarPoolRecord& pool) {
    bool skinChanged = false;
    NpcRecord again;
    PreProcNearby(pool, skinChanged, again);
    if (skinChanged) {
        NetworkManager::Instance()->SolveNearbyNpcAdd(again, true);
    } else if (m_netObject) {
        m_netObject->OwnerId = m_info->OwnerId;
        m_netObject->ReceiveVarPool(pool, NetworkManager::Instance()->GetTimeStamp());
    }
}

void NetworkNpc::OnClientFunctionChanegd(const Defines::ClientFunctionList& functions) {
    if (!m_netObject) return;
    m_netObject->OwnerId = m_info->OwnerId;
    m_netObject->ReceiveClientFunctions(functions);
}

void NetworkNpc::OnReceiveInteractionUpd(const std::string& cmd) {
    if (m_netObject && !cmd.empty()) m_netObject->ReceiveInteractionUpd(cmd);
}

// --- NetworkTransferNPC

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
