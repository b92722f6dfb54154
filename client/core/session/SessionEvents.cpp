#include "client/core/BasicTypeConvert.h"
#include "client/core/GlobalData.h"
#include "client/core/SessionRecords.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/WorldCallbacks.h"
#include "client/protocol/vask/MiscGameObject.pb.h"
#include "client/protocol/vask/MiscProtocalDefine.pb.h"
#include "client/world/WorldService.h"
#include "client/world/replica/NpcInfo.h"
#include "client/world/replica/PlayerInfo.h"
#include "client/world/replica/ProtobufTransUtils.h"
#include "engine/base/Describe.h"
#include "engine/device/Preferences.h"

// Handles events of the world service, and raises NetworkManager's own events for them.

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

std::string LoginFailure(Defines::WorldErrorCode errorCode, int32_t detailErrorCode,
                         const engine::Payload& data) {
    engine::JsonData failure;
    failure["errorCode"] = static_cast<int32_t>(errorCode);
    failure["detailErrorCode"] = detailErrorCode;
    if (const auto* message = data.Get<std::string>()) failure["message"] = *message;
    return failure.Write();
}

void PostAnimation(const std::string& animation) {
    if (!animation.empty()) engine::MessageBus::Get().Post(Message::Type::ActionEmojUpdateMsg, animation);
}

}  // namespace

void NetworkManager::OnReceiveData(Defines::WorldEventType type, Defines::WorldErrorCode errorCode,
                                   int32_t detailErrorCode, const engine::Payload& payload) {
    using enum Defines::WorldEventType;
    switch (type) {
        case LOGIN_DIRECT_SUCCESS:
            if (const auto login = payload.GetShared<Defines::LoginResponse>()) {
                GlobalData::Instance().CurrentUser = std::make_shared<UserInfo>(
                    UserInfo{login->UserId, login->LastLoginOnTime, login->LastLoginOffTime,
                             login->LastLoginIp, login->First});
            }
            [[fallthrough]];
        case LOGIN_SUCCESS:
            ResetLogin();
            return Raise(NetworkEvent::LoginSuccess, "");
        case LOGIN_QUEUE_PROGRESS:
            if (const auto queue = payload.GetShared<Defines::LeftUserCountUpd>())
                Raise(NetworkEvent::LeftUsrCountUpd,
                      std::make_shared<LeftUsrCount>(LeftUsrCount{queue->LeftUserCount}));
            return;
        case LOGIN_WORLD_CONNECTED:
            return OnNetworkConnected(false);
        case LOGIN_FAILED:
            return Raise(NetworkEvent::LoginFailed, LoginFailure(errorCode, detailErrorCode, payload));
        case ENTER_WORLD_SUCCESS:
            if (const auto entered = payload.GetShared<Defines::EnterWorldUpd>())
                SolveEnterWorldUpd(*entered, GetTimeStamp());
            return;
        case WORLD_RECONNECTING:
            return OnNetworkReconnecting();
        case WORLD_RECONNECT_SUCCESS:
            return OnNetworkReconnectSuccess();
        case WORLD_DISCONNECTED:
            return OnNetworkDisconnected(false);
        case PACKAGE_UPD:
            if (const auto change = payload.GetShared<Defines::ItemChangedUpd>()) SolveItemChange(change);
            return;
        case AREA_UPD:
            if (const auto areas = payload.GetShared<Defines::AreaUpd>()) {
                if (areas->LeaveArea) Raise(NetworkEvent::AreaLeave, areas->LeaveArea);
                // Always raise both events, with null for the one that doesn't apply: listeners rely on that.
                Raise(NetworkEvent::AreaEnter, areas->EnterArea);
                Raise(NetworkEvent::AreaUpd, areas->UpdArea);
            }
            return;
        case CLEAR_NEAR_BY_UPD:
            return RemoveAllNearby();
        case INTIMACY_DO_UPD:
            if (const auto act = payload.GetShared<Defines::IntimacyDoUpd>()) {
                const auto player = [](const std::shared_ptr<Defines::ObjectID>& id) {
                    const bool isPlayer = id && id->Type == EnumGameObjectType::Player;
                    return isPlayer ? NetworkSetting::Instance()->GetPlayer(id->Id) : nullptr;
                };
                if (const auto source = player(act->Src)) source->ReceiveIntimacyDoUpdSrc(act->ActName);
                if (const auto target = player(act->Dst)) target->ReceiveIntimacyDoUpdDst(act->ActName);
            }
            return;
        case NOTIFY_MSG_UPD:
            if (const auto notice = payload.GetShared<Defines::NotifyMsgUpd>())
                Raise(NetworkEvent::NotifyMsg,
                      std::make_shared<NotifyMsg>(
                          NotifyMsg{NotifyType(notice->Type), notice->Message, notice->WorldId}));
            return;
        case SPACE_CHANGE_UPD:
            if (const auto change = payload.GetShared<Defines::SpaceChangedUpd>()) {
                CurSpaceCopyId = change->CurrentSpaceCopyId;
                SetSpaceParam(change->SpaceParam, true);
            }
            return;
        case NEARBY_PLAYER_ENTER:
            if (const auto player = payload.GetShared<Defines::PlayerInfo>()) SolveNearbyPlayerEnter(player);
            return;
        case NEARBY_PLAYER_LEAVE:
            if (const auto player = payload.GetShared<Defines::PlayerInfo>()) SolveNearbyPlayerLeave(player);
            return;
        case NEARBY_NPC_ADD:
            if (const auto npc = payload.GetShared<Defines::NpcInfo>()) {
                const auto known = NetworkSetting::Instance()->GetNpc(npc->Id);
                const bool same = known && known->Info() && known->Info()->LocalSkinID == npc->SkinID();
                npc->LocalSkinID = npc->SkinID();
                SolveNearbyNpcAdd(npc, !same);
            }
            return;
        case NEARBY_NPC_DELETE:
            if (const auto npc = payload.GetShared<Defines::NpcInfo>()) SolveNearbyNpcDelete(npc);
            return;
        case REPLACE_LOGOUT:
            if (!payload.Empty()) {
                isReplaceLogout = true;
                Disconnect(false);
            }
            return;
        default:
            return;
    }
}

// ---- Entering a space

void NetworkManager::SolveEnterWorldUpd(const Defines::EnterWorldUpd& msg, uint64_t timeStamp) {
    const std::shared_ptr<Defines::PlayerInfo> player = msg.Player;
    enterWorldSpacePlayerInfo = player;
    enterWorldSpaceTimestamp = timeStamp;
    CurrentSpaceInitVar = player ? player->Pool : nullptr;
    SetSpaceParam(msg.CurrentSpaceInitParams, false);
    forbidCnt = msg.ForbidCnt;
    unForbidTime = msg.UnForbidTime;
    if (player) OnLocalPlayerEntered(*player);

    const bool sameWorld =
        CurrentWorld && msg.World ? CurrentWorld->Id == msg.World->Id : !CurrentWorld && !msg.World;
    CurrentWorld = msg.World;
    CurrentSpace = msg.Space;
    m_hasLeftWorld = false;
    InitPosition = msg.InitPosition;
    if (msg.InitRotation) InitRotation = msg.InitRotation;

    const auto entered = std::make_shared<NetworkEventMessage>();
    if (CurrentWorld) {
        entered->world = CurrentWorld->Name.value_or("");
        entered->space = CurrentSpace ? CurrentSpace->Name.value_or("") : "";
        entered->spaceId = CurrentSpace ? CurrentSpace->Id : 0;
        entered->playerCG = "";
        entered->resourceName = msg.ResourcesName;
        entered->resourceDir = msg.ResourcesDir;
    }
    if (sameWorld)
        Raise(NetworkEvent::SwitchScene, entered);
    else
        Raise(CurrentWorld ? NetworkEvent::EnterWorld : NetworkEvent::LeaveWorld, entered);
}

/// Raises events for the local player's possessions, tasks and animations, and stores the ids of the player's
/// own space.
void NetworkManager::OnLocalPlayerEntered(const Defines::PlayerInfo& player) {
    MySpaceCopyId = player.SelfCopyId;
    MySpaceId = player.SelfSpaceId;
    Raise(NetworkEvent::CurrencyUpd, std::make_shared<Defines::CurrencyMap>(player.Currency));
    if (player.PackItems) Raise(NetworkEvent::PackageEnterWorldUpd, player.PackItems);
    if (player.Task) {
        Raise(NetworkEvent::TaskListQELBase, player.Task);
        Raise(NetworkEvent::TaskList, BasicTypeConvert::ToMsgTask(player.Task));
    }
    if (player.Activity) {
        Raise(NetworkEvent::TaskActivityListQELBase, player.Activity);
        Raise(NetworkEvent::TaskActivityList, BasicTypeConvert::ToMsgTaskActivity(player.Activity));
    }
    PostAnimation(player.DefaultAvatarAnimation);
    PostAnimation(player.AvatarAnimation);
    if (const auto& me = GlobalData::Instance().Me) me->SetMiscProp();
}

void NetworkManager::SetSpaceParam(const std::string& spaceParam, bool isUpdate) {
    if (isUpdate) Raise(NetworkEvent::SpaceChangeUpd, spaceParam);
    CurrentSpaceInitParams = spaceParam;
    // `spaceParam` is empty if the space has no variables.
    if (isUpdate && CurrentSpace && !spaceParam.empty()) {
        engine::CatchAndLog("Space parameters", [&] {
            const engine::JsonData param = engine::JsonData::Parse(spaceParam);
            const engine::JsonData* variables = param.GetValue("AllVars");
            if (!variables) return;
            if (!CurrentSpace->Pool) CurrentSpace->Pool = std::make_shared<VarPool>();
            for (const auto& [name, value] : variables->Members())
                CurrentSpace->Pool->AllVars[name] =
                    std::make_shared<VarObj>(value.ToString(), true, true, true);
        });
    }
    engine::CatchAndLog("Space parameters",
                        [&] { engine::Preferences::Get().SetText("SpaceParam", spaceParam); });
}

std::string NetworkManager::VarsToJson(const VarPool::VarMap& AllVars,
                                       const std::vector<std::string>& DelVars) {
    return QEL::World::Core::Utils::ProtobufTransUtils::VarsToJson(AllVars, DelVars);
}

// ---- Items and connection

void NetworkManager::SolveItemChange(const std::shared_ptr<Defines::ItemChangedUpd>& change) {
    Raise(NetworkEvent::ScItemChangeUpdQELBase, change);
    const auto message = std::make_shared<Vask::SCMsgItemChangeUpd>();
    message->set_item_id(change->ItemId);
    message->set_change_num(change->ChangedNum);
    message->set_reason(change->Reason);
    Raise(NetworkEvent::ScItemChangeUpd, message);
}

void NetworkManager::OnNetworkConnected(bool queue) {
    if (!queue) Raise(NetworkEvent::Connect);
}
void NetworkManager::OnNetworkReconnecting() { Raise(NetworkEvent::Reconnecting); }
void NetworkManager::OnNetworkReconnectSuccess() { Raise(NetworkEvent::ReconnectSussess); }

void NetworkManager::OnNetworkDisconnected(bool force) {
    GlobalData::Instance().CurrentUser = nullptr;
    CurrentWorld = nullptr;
    CurrentSpace = nullptr;
    MySpaceCopyId = MySpaceId = 0;
    SvrTimestamp = 0;
    InitPosition = {};
    const bool replaced = std::exchange(isReplaceLogout, false);
    if (!force) Raise(NetworkEvent::Disconnect, replaced ? "ReplaceLogout" : "ReConnect Failed");
}

void NetworkManager::ResetLogin() {
    if (NetworkSetting::IsInstanceValid()) RemoveAllNearby();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
