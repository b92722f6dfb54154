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
    /// See GlobalData::SendCoreEvent().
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
    {NetworkEvent::SpaceChangeUpd, Events::SpaceParamChangeUpd, true},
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

/// Connects or disconnects cloud control, the remote configuration. Called when the client has connected to
/// the world server or disconnected from it.
void UpdateCloudConnection(bool connected) {
    const auto cloud = APPFramework::ServiceManager::Get<ICloudControllerManager>();
    if (cloud->IsStarted() == connected) return;
    if (connected)
        cloud->Reconnect();
    else
        cloud->Disconnect();
}

NetworkManager& Session() { return *NetworkManager::Instance(); }

}  // namespace

void MetaEntrance::_OnNetworkEvent(NetworkEvent e, const engine::Payload& data) {
    using namespace MetaCore::Defines;
    if (metaLogic && !metaLogic->OnNetworkEvent(e, data)) return;
    if (e == NetworkEvent::Disconnect) GlobalData::Instance().SetIsLogin(false);
    for (const ForwardedEvent& forwarded : ForwardedEvents) {
        if (forwarded.event == e) PostCoreEvent(forwarded.coreEvent, data, forwarded.global);
    }

    switch (e) {
        case NetworkEvent::Connect:
        case NetworkEvent::ReconnectSussess:
            return UpdateCloudConnection(true);
        case NetworkEvent::Disconnect:
            return UpdateCloudConnection(false);
        case NetworkEvent::LoginSuccess:
            GlobalData::Instance().isNetworkLogin = true;
            PostCoreEvent(Events::LoginSuccessed, GlobalData::Instance().accountInfo);
            if (metaLogic) metaLogic->OnLoginStatusChanged();
            return;
        case NetworkEvent::EnterWorld:
            return OnEntered(data, "EnterWorld");
        case NetworkEvent::SwitchScene:
            return OnEntered(data, "SwitchScene");
        case NetworkEvent::ChatForbid:
            return OnChatForbid();
        case NetworkEvent::PackageEnterWorldUpd:
        case NetworkEvent::PackageUpd:
            if (const auto items = data.GetShared<PackItems>()) Session().SendPackItemChange(items, e);
            return;
        case NetworkEvent::CurrencyUpd:
            if (const auto currencies = data.GetShared<CurrencyMap>())
                Session().SendCurrencyChange(*currencies);
            return;
        case NetworkEvent::TaskListQELBase:
            return Session().SendTaskChange(data.GetShared<Task>());
        case NetworkEvent::TaskActivityListQELBase:
            return Session().SendActivityChange(data.GetShared<Activity>());
        case NetworkEvent::FriendApplyListChangeUpd:
            return PostCoreEvent(Events::FriendApplyListChangeUpd, "");
        case NetworkEvent::FriendListChangeUpd:
            return PostCoreEvent(Events::FriendListChangeUpd, "");
        case NetworkEvent::LeftUsrCountUpd:
            if (const auto queue = data.GetShared<MetaCore::LeftUsrCount>()) {
                const auto progress = std::make_shared<MetaCore::Message::Queue>();
                progress->leftUsrCount = queue->nLeftUsrBefore;
                PostCoreEvent(Events::QueueProgress, progress);
            }
            return;
        default:
            return;
    }
}

void MetaEntrance::OnEntered(const engine::Payload& data, const char* message) {
    Session().ClearNearByData();
    const auto entered = data.GetShared<MetaCore::NetworkEventMessage>();
    if (!entered) return;
    MetaCore::Message::WorldSpaceInfo& place = *GlobalData::Instance().worldSpaceInfo;
    place.world = entered->world.value_or("");
    place.space = entered->space.value_or("");
    place.spaceId = entered->spaceId;
    place.playerCG = entered->playerCG.value_or("");
    place.resourceName = entered->resourceName.value_or("");
    place.resourceDir = entered->resourceDir.value_or("");
    place.message = message;
    PostCoreEvent(Events::EnterWorldSpaceSuccessed, GlobalData::Instance().worldSpaceInfo);
    if (!chatForbidCountdown.Running() && GlobalData::Instance().ChatForbid())
        chatForbidCountdown = StartTask(CountDownChatBan());
}

// ---- The chat ban

namespace {

/// Sets the microphone to the state that it already has. This mutes or unmutes it when a chat ban begins or
/// ends, because RtcClient only checks for a ban when the microphone is set.
void UpdateMicrophoneMute() {
    const auto voice = Rtc::RtcClient::Instance();
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
}

}  // namespace

void MetaEntrance::OnChatForbid() {
    UpdateMicrophoneMute();
    chatForbidCountdown.Stop();
    PostVoiceForbid(true, Session().unForbidTime);
    chatForbidCountdown = StartTask(CountDownChatBan());
}

/// Counts down the seconds of the chat ban. Announces the end of the ban one second after the countdown has
/// reached 0.
engine::Task<> MetaEntrance::CountDownChatBan() {
    while (true) {
        const int64_t left = Session().unForbidTime;
        co_await engine::Seconds(1);
        if (left <= 0) break;
        --Session().unForbidTime;
    }
    Session().unForbidTime = 0;
    PostVoiceForbid(false, 0);
    UpdateMicrophoneMute();
}

void MetaEntrance::PostVoiceForbid(bool forbid, int64_t countdown) {
    voiceForbid->forbid = forbid;
    voiceForbid->num = Session().forbidCnt;
    voiceForbid->countdown = countdown;
    PostCoreEvent(Events::VoiceForbid, voiceForbid);
}

// ---- Login to the world server

void MetaEntrance::Login(bool isDebug) {
    const GlobalData& data = GlobalData::Instance();
    Session().Login(data.vr_account_id, data.vr_token, isDebug, LoginExtraInfo());
}

void MetaEntrance::LoginDirect() {
    const GlobalData& data = GlobalData::Instance();
    Session().LoginDirect(DirectConnectIP, DirectConnectPort, data.vr_account_id, data.vr_token, true);
}

void MetaEntrance::SetReconnectTimeout(int32_t timeoutSec) { Session().SetReconnectTimeout(timeoutSec); }

void MetaEntrance::LoginDevelop(std::function<void(const RestApi::Protocol::DevelopResponse&)> onSuccessed) {
    RestApi::Protocol::RestApiManager::LoginDevelop(
        std::move(onSuccessed), [self = engine::Ref(this)](int64_t, int32_t, const std::string& message) {
            if (!self) return;
            self->errorTips = "抱歉，暂时无法获取联机服务地址接口";
            self->errorTipsReal = "Network Proxy Error. Message:" + message;
            PostCoreEvent(Events::LoginFailed, self->errorTips);
        });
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

// ---- Facts for risk control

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
    engine::JsonData& extra = facts["extra"];
    const auto& me = GlobalData::Instance().Me;
    extra["role_name"] = me ? me->name().value_or("") : "";
    extra["position"] = GetPlayerPosition();
    extra["hash_role_id"] = GetHasRoleId();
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
