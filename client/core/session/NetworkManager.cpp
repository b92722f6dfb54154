#include "client/core/session/NetworkManager.h"

#include "client/core/GlobalData.h"
#include "client/core/IMetaLogic.h"
#include "client/core/NetworkUtility.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/Answers.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "client/player/PlayerBinderFactory.h"
#include "client/world/WorldService.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Session modules read role lists under these names.
BOOST_DESCRIBE_STRUCT(Role, (), (Id, Name, Gender, Staticid, Expire))
BOOST_DESCRIBE_STRUCT(RoleList, (), (List))

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::MetaCore {

// ---- Life

void NetworkManager::OnCreated() {
    metaLogic = GetComponent<IMetaLogic>();
    // What somebody saves lies in a folder of their own.
    ::PathUtils::SetPlayerId([] {
        const auto& me = GlobalData::Instance().Me;
        return me ? me->NetworkId : 0;
    });
}

void NetworkManager::OnStarted() { TheWorld().WorldEvent() += {this, &NetworkManager::OnReceiveData}; }

void NetworkManager::OnAfterFrame() {
    SvrTimestamp = GetTimeStamp();
    Latency = GetLatency();
    StepNeighbourhood();
}

// ---- Session

void NetworkManager::Login(const Text& account, const Text& token, bool isDebug, const Text& extraInfo) {
    OnNetworkDisconnected(true);
    TheWorld().Login(account, token, isDebug, extraInfo);
}

void NetworkManager::LoginDirect(const Text& ip, uint32_t port, const Text& account, const Text& token,
                                 bool isDebug) {
    // A port that was cut to size would be somebody else's.
    if (port > UINT16_MAX) throw engine::InvalidArgumentError("There is no port " + engine::ToText(port));
    OnNetworkDisconnected(true);
    TheWorld().LoginDirect(ip, static_cast<uint16_t>(port), account, token, isDebug);
}

void NetworkManager::SetReconnectTimeout(int32_t timeoutSec) { TheWorld().SetReconnectTimeout(timeoutSec); }

void NetworkManager::Logout(Answer answer) {
    TheWorld().Logout({this, OnSuccess(answer, [this, answer] {
                           GlobalData::Instance().CurrentUser = nullptr;
                           engine::Tell(answer, NetworkErrorCode::Success, std::nullopt);
                           Raise(NetworkEvent::Logout);
                       })});
}

void NetworkManager::Disconnect(bool force) {
    OnNetworkDisconnected(force);
    TheWorld().DisconnectWorldServer();
}

uint64_t NetworkManager::GetTimeStamp() const { return TheWorld().GetSvrTimestamp(); }
uint32_t NetworkManager::GetLatency() const { return TheWorld().GetSvrLatency(); }

// ---- Roles

void NetworkManager::CheckUserName(const Text& name, Answer answer) {
    TheWorld().CheckRoleName(name, WithRefusedWords(std::move(answer)));
}

void NetworkManager::GetRoleList(Answer answer) {
    TheWorld().GetRoleList(OnSuccess(answer, [answer](const auto& list) {
        answer(NetworkErrorCode::Success, engine::ToJson(*list).Write());
    }));
}

void NetworkManager::CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                                const std::string& faces, const Text& equipment, const Text& surfaceEx,
                                Answer answer) {
    TheWorld().CreateRole(name, staticId, gender, faceModeId, NetworkUtility::CompressString(faces),
                          equipment, surfaceEx, WithRefusedWords(std::move(answer)));
}

void NetworkManager::ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender,
                                int32_t gender, bool hasFaceModeId, uint32_t faceModeId,
                                const std::string& faces, const Text& equipment, const Text& surfaceEx,
                                Answer answer) {
    TheWorld().ChangeRole(name, hasStaticId, staticId, hasGender, gender, hasFaceModeId, faceModeId,
                          NetworkUtility::CompressString(faces), equipment, surfaceEx,
                          WithRefusedWords(std::move(answer)));
}

NetworkManager::PlayerRecord NetworkManager::FindRole(uint64_t instanceId) const {
    const auto found = std::find_if(RoleList.begin(), RoleList.end(),
                                    [&](const auto& role) { return role->Id == instanceId; });
    return found == RoleList.end() ? nullptr : *found;
}

// ---- The own player

NetworkManager::PlayerRecord NetworkManager::InitRole() {
    if (const auto current = TheWorld().GetCurrentPlayer()) return current;
    const auto standIn = std::make_shared<Defines::PlayerInfo>();
    standIn->StaticId = 0;
    standIn->Name = "Unknown";
    standIn->CliType = GetCliType();
    if (const auto& user = GlobalData::Instance().CurrentUser) standIn->Id = user->UserId;
    return standIn;
}

uint32_t NetworkManager::GetCliType() {
    switch (GlobalData::Instance().Platform) {
        case EnumPlatformType::PC:
            return 2;
        case EnumPlatformType::MobilePhone:
            return 1;
        default:
            return 0;
    }
}

void NetworkManager::CreatePlayer(engine::SceneObject* player, std::function<void()> onFinish) {
    MakeOwnPlayer(player, &IMetaLogic::OnCreatePlayer, std::move(onFinish));
}

void NetworkManager::RefreshPlayerAvatar(engine::SceneObject* player, std::function<void()> onFinish) {
    MakeOwnPlayer(player, &IMetaLogic::OnRefreshPlayer, std::move(onFinish));
}

void NetworkManager::MakeOwnPlayer(engine::SceneObject* player, void (IMetaLogic::*made)(),
                                   std::function<void()> onFinish) {
    ResetPlayer();
    const PlayerRecord info = InitRole();
    _player = player;
    const auto me = std::make_shared<NetworkPlayer>(info, true);
    me->Connected = true;
    m_coming = me;
    NetworkUtility::InitPlayer(me, info, [this, me, made, onFinish = std::move(onFinish)] {
        // Another one took its place meanwhile.
        if (m_coming != me) return;
        m_coming = nullptr;
        if (me->Avatar) {
            engine::SceneObject& figure = me->Avatar->Owner();
            figure.SurviveSceneLoads();
            if (engine::SceneObject* animation = figure.Find("NormalAnimation")) animation->SetActive(true);
        }
        GlobalData::Instance().Me = me;
        AddSelfPlayerBinder();
        if (metaLogic) engine::Guarded("Own player", [&] { (metaLogic.Get()->*made)(); });
        if (onFinish) onFinish();
    });
}

void NetworkManager::ResetPlayer() {
    engine::LogInfo("NetworkManager::ResetPlayer");
    for (std::shared_ptr<NetworkPlayer>* place : {&m_coming, &GlobalData::Instance().Me}) {
        const std::shared_ptr<NetworkPlayer> player = std::exchange(*place, nullptr);
        if (!player) continue;
        player->Connected = false;
        player->OnDestroy();
    }
}

void NetworkManager::AddSelfPlayerBinder() {
    if (curBindler) curBindler->Remove();
    curBindler = PlayerBinderFactory::AddSelfPlayerBinder(_player.Get(), GlobalData::Instance().Platform);
}

void NetworkManager::DestroyPlayer() {
    if (curBindler) curBindler->Remove();
    curBindler = nullptr;
    ResetPlayer();
    // Assets go with their last holder.
}

void NetworkManager::InitPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& data,
                                bool /*getPlayerFaces*/, std::function<void()> onInitPlayerFinish) {
    NetworkUtility::InitPlayer(player, data, std::move(onInitPlayerFinish));
}

void NetworkManager::InitNetworkSetting() { ForgetNeighbourhood(); }

namespace {

engine::Task<> InvokeLater(double delay, std::function<void()> action) {
    co_await engine::Seconds(delay);
    if (action) action();
}

}  // namespace

void NetworkManager::DelayInvoke(float delay, std::function<void()> action) {
    // In whole milliseconds.
    APPFramework::Utility::App::Instance()->StartTask(
        InvokeLater(std::trunc(delay * 1000.0) / 1000, std::move(action)));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
