#include "client/core/session/NetworkManager.h"

#include "client/core/GlobalData.h"
#include "client/core/IMetaLogic.h"
#include "client/core/NetworkUtility.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/WorldCallbacks.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "client/player/PlayerBinderFactory.h"
#include "client/world/WorldService.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// The member names are keys in the JSON that GetRoleList() passes to downloaded modules.
BOOST_DESCRIBE_STRUCT(Role, (), (Id, Name, Gender, Staticid, Expire))
BOOST_DESCRIBE_STRUCT(RoleList, (), (List))

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace Telvo::Zuzi::QEL::MetaCore {

// ---- Component callbacks

void NetworkManager::OnCreated() {
    // The application adds its callbacks as a component of the same object.
    metaLogic = GetComponent<IMetaLogic>();
    // Each player has their own folder for saved files.
    ::PathUtils::SetPlayerId([] {
        const auto& me = GlobalData::Instance().Me;
        return me ? me->NetworkId : 0;
    });
}

void NetworkManager::OnStarted() { GetWorldService().WorldEvent() += {this, &NetworkManager::OnReceiveData}; }

void NetworkManager::OnAfterFrame() {
    SvrTimestamp = GetTimeStamp();
    Latency = GetLatency();
    CheckNearbyTimeouts();
}

// ---- Session

void NetworkManager::Login(const Text& account, const Text& token, bool isDebug, const Text& extraInfo) {
    ClearSession();
    GetWorldService().Login(account, token, isDebug, extraInfo);
}

void NetworkManager::LoginDirect(const Text& ip, uint32_t port, const Text& account, const Text& token,
                                 bool isDebug) {
    // Don't cut the port to 16 bits: the result would be another valid port.
    if (port > UINT16_MAX) throw engine::InvalidArgumentError("Invalid port: " + engine::ToText(port));

    ClearSession();
    GetWorldService().LoginDirect(ip, static_cast<uint16_t>(port), account, token, isDebug);
}

void NetworkManager::SetReconnectTimeout(int32_t timeoutSec) {
    GetWorldService().SetReconnectTimeout(timeoutSec);
}

void NetworkManager::Logout(Answer answer) {
    const auto finishLogout = [this, answer] {
        GlobalData::Instance().CurrentUser = nullptr;
        engine::CallHook(answer, NetworkErrorCode::Success, std::nullopt);
        Raise(NetworkEvent::Logout);
    };
    GetWorldService().Logout({this, OnSuccess(answer, finishLogout)});
}

void NetworkManager::Disconnect(bool force) {
    OnNetworkDisconnected(force);
    GetWorldService().DisconnectWorldServer();
}

uint64_t NetworkManager::GetTimeStamp() const { return GetWorldService().GetSvrTimestamp(); }
uint32_t NetworkManager::GetLatency() const { return GetWorldService().GetSvrLatency(); }

// ---- Roles

void NetworkManager::CheckUserName(const Text& name, Answer answer) {
    GetWorldService().CheckRoleName(name, StatusAndForbiddenWords(std::move(answer)));
}

void NetworkManager::GetRoleList(Answer answer) {
    const auto passOn = [answer](const auto& list) {
        answer(NetworkErrorCode::Success, engine::ToJson(*list).Write());
    };
    GetWorldService().GetRoleList(OnSuccess(answer, passOn));
}

void NetworkManager::CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                                const std::string& faces, const Text& equipment, const Text& surfaceEx,
                                Answer answer) {
    GetWorldService().CreateRole(name, staticId, gender, faceModeId, NetworkUtility::CompressString(faces),
                                 equipment, surfaceEx, StatusAndForbiddenWords(std::move(answer)));
}

void NetworkManager::ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender,
                                int32_t gender, bool hasFaceModeId, uint32_t faceModeId,
                                const std::string& faces, const Text& equipment, const Text& surfaceEx,
                                Answer answer) {
    GetWorldService().ChangeRole(name, hasStaticId, staticId, hasGender, gender, hasFaceModeId, faceModeId,
                                 NetworkUtility::CompressString(faces), equipment, surfaceEx,
                                 StatusAndForbiddenWords(std::move(answer)));
}

NetworkManager::PlayerRecord NetworkManager::FindRole(uint64_t instanceId) const {
    const auto found = std::find_if(RoleList.begin(), RoleList.end(),
                                    [&](const auto& role) { return role->Id == instanceId; });
    return found == RoleList.end() ? nullptr : *found;
}

// ---- The local player

NetworkManager::PlayerRecord NetworkManager::InitRole() {
    if (const auto current = GetWorldService().GetCurrentPlayer()) return current;

    const auto placeholder = std::make_shared<Defines::PlayerInfo>();
    placeholder->StaticId = 0;
    placeholder->Name = "Unknown";
    placeholder->CliType = GetCliType();
    if (const auto& user = GlobalData::Instance().CurrentUser) placeholder->Id = user->UserId;
    return placeholder;
}

uint32_t NetworkManager::GetCliType() {
    // The numbers are those of the world servers, where 0 is a headset.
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
    const auto notify = [](IMetaLogic& logic) { logic.OnCreatePlayer(); };
    CreateLocalPlayer(player, notify, std::move(onFinish));
}

void NetworkManager::RefreshPlayerAvatar(engine::SceneObject* player, std::function<void()> onFinish) {
    const auto notify = [](IMetaLogic& logic) { logic.OnRefreshPlayer(); };
    CreateLocalPlayer(player, notify, std::move(onFinish));
}

/// Creates the local player. `rig` is the object that carries the user's cameras, hands and avatar. When the
/// player is ready, calls `notify` with the application's callbacks in `metaLogic`, and then `onFinish`.
void NetworkManager::CreateLocalPlayer(engine::SceneObject* rig, void (*notify)(IMetaLogic&),
                                       std::function<void()> onFinish) {
    ResetPlayer();
    const PlayerRecord info = InitRole();
    m_rig = rig;

    const auto me = std::make_shared<NetworkPlayer>(info, /*isSelfPlayer=*/true);
    // The player accepts an avatar only while this is true.
    me->Connected = true;
    m_pendingPlayer = me;
    NetworkUtility::InitPlayer(me, info, [this, me, notify, onFinish = std::move(onFinish)] {
        // Another call may have replaced or removed this player in the meantime.
        const bool isStillWanted = m_pendingPlayer == me;
        if (isStillWanted) FinishLocalPlayer(notify, onFinish);
    });
}

namespace {

void PrepareLocalAvatar(engine::SceneObject& avatar) {
    avatar.SurviveSceneLoads();
    // Show the body that is animated with a skeleton, if the avatar has one.
    if (const auto body = avatar.Find("NormalAnimation")) body->SetActive(true);
}

/// Sets `player` to null, and destroys that player together with the avatar.
void DiscardPlayer(std::shared_ptr<NetworkPlayer>& player) {
    const std::shared_ptr<NetworkPlayer> discarded = std::exchange(player, nullptr);
    if (!discarded) return;
    // From now on, the player accepts no avatar.
    discarded->Connected = false;
    discarded->OnDestroy();
}

}  // namespace

/// Makes the pending player the local player, even if the avatar couldn't be created. Then calls `notify`,
/// which tells the application, and `onFinish`.
void NetworkManager::FinishLocalPlayer(void (*notify)(IMetaLogic&), const std::function<void()>& onFinish) {
    const std::shared_ptr<NetworkPlayer> me = std::exchange(m_pendingPlayer, nullptr);
    if (me->Avatar) PrepareLocalAvatar(me->Avatar->Owner());
    GlobalData::Instance().Me = me;
    // Connect the avatar with the rig, the object that carries the user's cameras and hands.
    AddSelfPlayerBinder();

    if (metaLogic) engine::CatchAndLog("Can't set up the local player", [&] { notify(*metaLogic); });
    if (onFinish) onFinish();
}

void NetworkManager::ResetPlayer() {
    engine::LogInfo("NetworkManager::ResetPlayer");
    DiscardPlayer(m_pendingPlayer);
    DiscardPlayer(GlobalData::Instance().Me);
}

void NetworkManager::AddSelfPlayerBinder() {
    if (curBindler) curBindler->Remove();
    curBindler = PlayerBinderFactory::AddSelfPlayerBinder(m_rig.Get(), GlobalData::Instance().Platform);
}

void NetworkManager::DestroyPlayer() {
    // The binder connects the avatar with the user's rig. It's a component of the rig, which stays.
    if (curBindler) curBindler->Remove();
    curBindler = nullptr;
    ResetPlayer();
}

void NetworkManager::InitPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& data,
                                bool /*getPlayerFaces*/, std::function<void()> onInitPlayerFinish) {
    NetworkUtility::InitPlayer(player, data, std::move(onInitPlayerFinish));
}

void NetworkManager::InitNetworkSetting() { RemoveAllNearby(); }

namespace {

engine::Task<> InvokeLater(double delay, std::function<void()> action) {
    co_await engine::Seconds(delay);
    if (action) action();
}

}  // namespace

void NetworkManager::DelayInvoke(float delay, std::function<void()> action) {
    const double wholeMilliseconds = std::trunc(delay * 1000.0);
    APPFramework::Utility::App::Instance()->StartTask(
        InvokeLater(wholeMilliseconds / 1000, std::move(action)));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
