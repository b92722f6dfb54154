#include "client/backend/ICloudControllerManager.h"
#include "client/backend/IRestApiManager.h"
#include "client/backend/RestRecords.h"
#include "client/core/GlobalData.h"
#include "client/core/analytics/DataAnalysis.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/login/LoginRestAPI.h"
#include "client/framework/Cryptography.h"
#include "client/framework/ServiceManager.h"
#include "client/player/rig/Player.h"
#include "client/voice/RtcClient.h"
#include "engine/scene/Scenes.h"

// The part of MetaEntrance that posts the NetworkManager's events as CoreEvents, and logs in to the world
// server.

namespace Telvo::Zuzi::QEL::MetaEntrance {

using CloudController::Protocol::ICloudControllerManager;
using MetaCore::GlobalData;
using MetaCore::NetworkEvent;
using MetaCore::NetworkManager;
using Events = MetaCore::Message::CoreEventType;

namespace {

struct ForwardedEvent {
    NetworkEvent event;
    const char* coreEvent;
    /// Whether the event concerns the scripts of spaces, and is therefore posted on their topic.
    bool global = false;
};

/// Events of the NetworkManager that are posted as CoreEvents with the same data.
constexpr ForwardedEvent ForwardedEvents[] = {
    {NetworkEvent::Connect, Events::Connected},
    {NetworkEvent::Reconnecting, Events::Reconnecting},
    {NetworkEvent::ReconnectSussess, Events::ReconnectSussess},
    {NetworkEvent::Disconnect, Events::Disconnected},
    {NetworkEvent::LoginFailed, Events::LoginFailed},
    {NetworkEvent::InteractionUpd, Events::InteractionUpd},
    {NetworkEvent::FriendApplyResponseUpd, Events::FriendApplyResponseUpd},
    {NetworkEvent::PhoneCallUpd, Events::PhoneCallUpd},
    {NetworkEvent::PhoneAnswerUpd, Events::PhoneAnswerUpd},
    {NetworkEvent::PhoneHungUpUpd, Events::PhoneHungUpUpd},
    {NetworkEvent::PhoneAbortUpd, Events::PhoneAbortUpd},
    {NetworkEvent::AreaEnter, Events::AreaEnter},
    {NetworkEvent::AreaUpd, Events::AreaUpd},
    {NetworkEvent::AreaLeave, Events::AreaLeave},
    {NetworkEvent::NotifyMsg, Events::NotifyMsg},
    {NetworkEvent::PlayerAdd, Events::PlayerAdd},
    {NetworkEvent::PlayerLeave, Events::PlayerLeave},
    {NetworkEvent::TaskList, Events::TaskList},
    {NetworkEvent::TaskActivityList, Events::TaskActivityList},
    {NetworkEvent::InstantiateNPC, Events::InstantiateNPC},
    {NetworkEvent::ScItemChangeUpd, Events::ScItemChangeUpd},
    {NetworkEvent::SpaceChangeUpd, Events::SpaceParamChangeUpd, /*global=*/true},
    {NetworkEvent::ChatMessageReceived, Events::OnReceiveChatMessage},
    {NetworkEvent::ChangeRoleNameNotify, Events::OnChangeRoleNameNotify},
    {NetworkEvent::RoleOnOrOffLine, Events::OnRoleOnOrOffLine},
    {NetworkEvent::LeaveEnterChannel, Events::LeaveEnterChannel},
    {NetworkEvent::NpcInfoUpdPrev, Events::NpcInfoUpd},
    {NetworkEvent::ScItemChangeUpdQELBase, Events::ScItemChangeUpdQELBase},
};

void PostCoreEvent(const char* coreEvent, engine::Payload data, bool global = false) {
    GlobalData::SendCoreEvent(coreEvent, std::move(data), global);
}

/// Connects cloud control when the client has connected to the world server, and disconnects it together with
/// the client.
void UpdateCloudConnection(bool isOnline) {
    const auto cloud = APPFramework::ServiceManager::Get<ICloudControllerManager>();
    const bool isUpToDate = cloud->IsStarted() == isOnline;
    if (isUpToDate) return;

    if (isOnline)
        cloud->Reconnect();
    else
        cloud->Disconnect();
}

/// Posts how many people are before the user in the queue for the world server.
void PostQueueProgress(const engine::Payload& data) {
    const auto queue = data.GetShared<MetaCore::LeftUsrCount>();
    if (!queue) return;

    const auto progress = std::make_shared<MetaCore::Message::Queue>();
    progress->leftUsrCount = queue->nLeftUsrBefore;
    PostCoreEvent(Events::QueueProgress, progress);
}

NetworkManager& Session() { return *NetworkManager::Instance(); }

}  // namespace

/// Posts an event of the NetworkManager as a CoreEvent, and does what else the event requires.
void MetaEntrance::_OnNetworkEvent(NetworkEvent e, const engine::Payload& data) {
    using namespace MetaCore::Defines;
    const bool isIgnored = metaLogic && !metaLogic->OnNetworkEvent(e, data);
    if (isIgnored) return;

    // Update the login state before the event is forwarded, so that the event's handlers see the new state.
    if (e == NetworkEvent::Disconnect) GlobalData::Instance().SetIsLogin(false);
    for (const ForwardedEvent& forwarded : ForwardedEvents) {
        if (forwarded.event == e) PostCoreEvent(forwarded.coreEvent, data, forwarded.global);
    }

    switch (e) {
        // The connection to the world server
        case NetworkEvent::Connect:
        case NetworkEvent::ReconnectSussess:
            UpdateCloudConnection(/*isOnline=*/true);
            break;
        case NetworkEvent::Disconnect:
            UpdateCloudConnection(/*isOnline=*/false);
            break;
        case NetworkEvent::LeftUsrCountUpd:
            PostQueueProgress(data);
            break;
        case NetworkEvent::LoginSuccess:
            GlobalData::Instance().isNetworkLogin = true;
            PostCoreEvent(Events::LoginSuccessed, GlobalData::Instance().accountInfo);
            if (metaLogic) metaLogic->OnLoginStatusChanged();
            break;
        case NetworkEvent::EnterWorld:
            OnEntered(data, "EnterWorld");
            break;
        case NetworkEvent::SwitchScene:
            OnEntered(data, "SwitchScene");
            break;

        // What the user owns and has to do
        case NetworkEvent::PackageEnterWorldUpd:
        case NetworkEvent::PackageUpd:
            if (const auto items = data.GetShared<PackItems>()) Session().SendPackItemChange(items, e);
            break;
        case NetworkEvent::CurrencyUpd:
            if (const auto currencies = data.GetShared<CurrencyMap>())
                Session().SendCurrencyChange(*currencies);
            break;
        case NetworkEvent::TaskListQELBase:
            Session().SendTaskChange(data.GetShared<Task>());
            break;
        case NetworkEvent::TaskActivityListQELBase:
            Session().SendActivityChange(data.GetShared<Activity>());
            break;

        // Friends and chat
        case NetworkEvent::FriendApplyListChangeUpd:
            PostCoreEvent(Events::FriendApplyListChangeUpd, "");
            break;
        case NetworkEvent::FriendListChangeUpd:
            PostCoreEvent(Events::FriendListChangeUpd, "");
            break;
        case NetworkEvent::ChatForbid:
            OnChatForbid();
            break;
        default:
            break;
    }
}

/// Stores which space the user has entered, and announces it. `message` is the name of the event.
void MetaEntrance::OnEntered(const engine::Payload& data, const char* message) {
    Session().ClearNearByData();
    const auto entered = data.GetShared<MetaCore::NetworkEventMessage>();
    if (!entered) return;

    MetaCore::Message::WorldSpaceInfo& info = *GlobalData::Instance().worldSpaceInfo;
    info.world = entered->world.value_or("");
    info.space = entered->space.value_or("");
    info.spaceId = entered->spaceId;
    info.playerCG = entered->playerCG.value_or("");
    info.resourceName = entered->resourceName.value_or("");
    info.resourceDir = entered->resourceDir.value_or("");
    info.message = message;
    PostCoreEvent(Events::EnterWorldSpaceSuccessed, GlobalData::Instance().worldSpaceInfo);

    // Count down a chat ban that began before the user entered.
    if (!m_chatBanCountdown.Running() && GlobalData::Instance().ChatForbid())
        m_chatBanCountdown = StartTask(CountDownChatBan());
}

// ---- The chat ban

namespace {

/// Sets the microphone to the state that it already has. This mutes or unmutes it when a chat ban begins or
/// ends, because RtcClient only checks for a ban when the microphone is set.
void ApplyBanToMicrophone() {
    const auto voice = Rtc::RtcClient::Instance();
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
}

}  // namespace

/// Called when the user has been banned from chat, and therefore also mustn't talk.
void MetaEntrance::OnChatForbid() {
    ApplyBanToMicrophone();

    // A new ban replaces the one that is being counted down.
    m_chatBanCountdown.Stop();
    PostVoiceForbid(/*forbid=*/true, Session().unForbidTime);
    m_chatBanCountdown = StartTask(CountDownChatBan());
}

/// Counts down the seconds of the chat ban. Announces the end of the ban one second after the countdown has
/// reached 0.
engine::Task<> MetaEntrance::CountDownChatBan() {
    while (Session().unForbidTime > 0) {
        co_await engine::Seconds(1);
        --Session().unForbidTime;
    }
    co_await engine::Seconds(1);

    Session().unForbidTime = 0;
    PostVoiceForbid(/*forbid=*/false, /*countdown=*/0);
    ApplyBanToMicrophone();
}

/// Announces the beginning or the end of a chat ban, and how often the user has been banned. `countdown`:
/// seconds until the ban ends.
void MetaEntrance::PostVoiceForbid(bool forbid, int64_t countdown) {
    m_chatBan->forbid = forbid;
    m_chatBan->num = Session().forbidCnt;
    m_chatBan->countdown = countdown;
    PostCoreEvent(Events::VoiceForbid, m_chatBan);
}

// ---- Login to the world server

void MetaEntrance::Login(bool isDebug) {
    const GlobalData& data = GlobalData::Instance();
    Session().Login(data.vr_account_id, data.vr_token, isDebug, LoginExtraInfo());
}

void MetaEntrance::LoginDirect() {
    const GlobalData& data = GlobalData::Instance();
    Session().LoginDirect(DirectConnectIP, DirectConnectPort, data.vr_account_id, data.vr_token,
                          /*isDebug=*/true);
}

void MetaEntrance::SetReconnectTimeout(int32_t timeoutSec) { Session().SetReconnectTimeout(timeoutSec); }

void MetaEntrance::LoginDevelop(std::function<void(const RestApi::Protocol::DevelopResponse&)> onSuccessed) {
    const auto onFailure = [self = engine::Ref(this)](int64_t, int32_t, const std::string& message) {
        if (!self) return;
        self->errorTips = "抱歉，暂时无法获取联机服务地址接口";
        self->errorTipsReal = "Network Proxy Error. Message:" + message;
        PostCoreEvent(Events::LoginFailed, self->errorTips);
    };
    RestApi::Protocol::RestApiManager::LoginDevelop(std::move(onSuccessed), onFailure);
}

std::string MetaEntrance::LoginExtraInfo() {
    engine::JsonData info;
    info["queue_header"]["stage"] = RestApi::Protocol::RestApiManager::GetStage();
    return info.Write();
}

std::string MetaEntrance::LoginFailedFormat(int64_t status_code, int32_t error_code,
                                            const std::string& message, const std::string& error_tips) {
    return QEL::Login::LoginRestAPI::LoginFailedFormat(status_code, error_code, message, error_tips);
}

// ---- Data for fraud detection

std::string MetaEntrance::GetRiskJson(bool whole) {
    const MetaCore::DataCommon& device = MetaCore::DataAnalysis::Get().dataCommon;
    engine::JsonData facts;
    if (whole) {
        facts["c"] = device.cuid.value_or("");
        facts["i"] = device.imei1.value_or("");
        facts["idfa"] = device.idfa.value_or("");
        facts["idfv"] = device.idfv.value_or("");
        facts["mac"] = device.wifi_bssid.value_or("");
        facts["anid"] = device.anid.value_or("");
        facts["mf"] = device.manufacturer.value_or("");
    }
    facts["z"] = device.zid();
    facts["app"] = device.apptype.value_or("");
    facts["ver"] = device.app_version.value_or("");
    facts["model"] = device.model.value_or("");
    facts["brand"] = device.brand.value_or("");

    engine::JsonData& player = facts["extra"];
    const auto& me = GlobalData::Instance().Me;
    player["role_name"] = me ? me->name().value_or("") : "";
    player["position"] = GetPlayerPosition();
    player["hash_role_id"] = GetHasRoleId();
    return facts.Write();
}

std::string MetaEntrance::GetPlayerPosition() {
    using APPFramework::InputSDK::Player;
    const engine::Vector3 position =
        Player::IsInstanceValid() ? Player::Instance()->Transform().Position() : engine::Vector3();
    return engine::Format("{0}_{1}_{2}", engine::ToText(position.x, 2), engine::ToText(position.y, 2),
                          engine::ToText(position.z, 2));
}

std::string MetaEntrance::GetHasRoleId() {
    const auto& me = GlobalData::Instance().Me;
    return me ? VR::Cryptography::MD5::Sum(engine::ToText(me->NetworkId)) : "";
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
