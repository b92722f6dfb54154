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

/// Describes a failed login to the listeners, as JSON.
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

std::shared_ptr<UserInfo> MakeUser(const Defines::LoginResponse& login) {
    return std::make_shared<UserInfo>(UserInfo{login.UserId, login.LastLoginOnTime, login.LastLoginOffTime,
                                               login.LastLoginIp, login.First});
}

/// Returns null if `id` isn't the id of a player nearby.
std::shared_ptr<NetworkPlayer> FindNearbyPlayer(const std::shared_ptr<Defines::ObjectID>& id) {
    const bool isPlayer = id && id->Type == EnumGameObjectType::Player;
    return isPlayer ? NetworkSetting::Instance()->GetPlayer(id->Id) : nullptr;
}

/// Tells both players of a gesture, if they are nearby.
void ShowGesture(const Defines::IntimacyDoUpd& gesture) {
    if (const auto source = FindNearbyPlayer(gesture.Src)) source->ReceiveIntimacyDoUpdSrc(gesture.ActName);
    if (const auto target = FindNearbyPlayer(gesture.Dst)) target->ReceiveIntimacyDoUpdDst(gesture.ActName);
}

}  // namespace

void NetworkManager::OnReceiveData(Defines::WorldEventType type, Defines::WorldErrorCode errorCode,
                                   int32_t detailErrorCode, const engine::Payload& payload) {
    using enum Defines::WorldEventType;
    switch (type) {
        // ---- The connection
        case LOGIN_DIRECT_SUCCESS:
            if (const auto login = payload.GetShared<Defines::LoginResponse>())
                GlobalData::Instance().CurrentUser = MakeUser(*login);
            [[fallthrough]];
        case LOGIN_SUCCESS:
            // This only removes the players and objects of the last session.
            ResetLogin();
            Raise(NetworkEvent::LoginSuccess, "");
            break;
        case LOGIN_QUEUE_PROGRESS:
            if (const auto queue = payload.GetShared<Defines::LeftUserCountUpd>())
                Raise(NetworkEvent::LeftUsrCountUpd,
                      std::make_shared<LeftUsrCount>(LeftUsrCount{queue->LeftUserCount}));
            break;
        case LOGIN_WORLD_CONNECTED:
            OnNetworkConnected(/*queue=*/false);
            break;
        case LOGIN_FAILED:
            Raise(NetworkEvent::LoginFailed, LoginFailure(errorCode, detailErrorCode, payload));
            break;
        case WORLD_RECONNECTING:
            OnNetworkReconnecting();
            break;
        case WORLD_RECONNECT_SUCCESS:
            OnNetworkReconnectSuccess();
            break;
        case WORLD_DISCONNECTED:
            OnNetworkDisconnected(/*force=*/false);
            break;
        case REPLACE_LOGOUT:
            // The account has signed in elsewhere. The payload is the server's command.
            if (!payload.Empty()) {
                m_isSignedInElsewhere = true;
                Disconnect(/*force=*/false);
            }
            break;

        // ---- The space
        case ENTER_WORLD_SUCCESS:
            if (const auto entry = payload.GetShared<Defines::EnterWorldUpd>())
                SolveEnterWorldUpd(*entry, GetTimeStamp());
            break;
        case SPACE_CHANGE_UPD:
            if (const auto change = payload.GetShared<Defines::SpaceChangedUpd>()) {
                CurSpaceCopyId = change->CurrentSpaceCopyId;
                SetSpaceParam(change->SpaceParam, /*isUpdate=*/true);
            }
            break;
        case AREA_UPD:
            if (const auto areas = payload.GetShared<Defines::AreaUpd>()) {
                if (areas->LeaveArea) Raise(NetworkEvent::AreaLeave, areas->LeaveArea);
                // Always raise both events, with null for the one that doesn't apply: listeners rely on that.
                Raise(NetworkEvent::AreaEnter, areas->EnterArea);
                Raise(NetworkEvent::AreaUpd, areas->UpdArea);
            }
            break;
        case PACKAGE_UPD:
            if (const auto change = payload.GetShared<Defines::ItemChangedUpd>()) SolveItemChange(change);
            break;
        case NOTIFY_MSG_UPD:
            if (const auto notice = payload.GetShared<Defines::NotifyMsgUpd>())
                Raise(NetworkEvent::NotifyMsg,
                      std::make_shared<NotifyMsg>(
                          NotifyMsg{NotifyType(notice->Type), notice->Message, notice->WorldId}));
            break;

        // ---- Players and NPCs nearby
        case NEARBY_PLAYER_ENTER:
            if (const auto player = payload.GetShared<Defines::PlayerInfo>()) SolveNearbyPlayerEnter(player);
            break;
        case NEARBY_PLAYER_LEAVE:
            if (const auto player = payload.GetShared<Defines::PlayerInfo>()) SolveNearbyPlayerLeave(player);
            break;
        case NEARBY_NPC_ADD:
            if (const auto npc = payload.GetShared<Defines::NpcInfo>()) OnNpcEntered(npc);
            break;
        case NEARBY_NPC_DELETE:
            if (const auto npc = payload.GetShared<Defines::NpcInfo>()) SolveNearbyNpcDelete(npc);
            break;
        case CLEAR_NEAR_BY_UPD:
            RemoveAllNearby();
            break;
        case INTIMACY_DO_UPD:
            if (const auto gesture = payload.GetShared<Defines::IntimacyDoUpd>()) ShowGesture(*gesture);
            break;
        default:
            break;
    }
}

/// Queues the creation of an NPC's object, and finds out whether the NPC has a new skin.
void NetworkManager::OnNpcEntered(const NpcRecord& npc) {
    // SkinID() is the skin in the server's variables, LocalSkinID the one that the NPC's scene object shows.
    const int32_t skin = npc->SkinID();
    const auto known = NetworkSetting::Instance()->GetNpc(npc->Id);
    const bool isSkinShown = known && known->Info() && known->Info()->LocalSkinID == skin;
    npc->LocalSkinID = skin;
    SolveNearbyNpcAdd(npc, /*skinChanged=*/!isSkinShown);
}

// ---- Entering a space

namespace {

bool IsSameWorld(const std::shared_ptr<Defines::WorldInfo>& a, const std::shared_ptr<Defines::WorldInfo>& b) {
    if (a && b) return a->Id == b->Id;
    return !a && !b;
}

/// Describes the entry to the listeners. All fields are empty if the player has left the world.
std::shared_ptr<NetworkEventMessage> MakeEntryMessage(const Defines::EnterWorldUpd& entry) {
    const auto message = std::make_shared<NetworkEventMessage>();
    if (!entry.World) return message;
    message->world = entry.World->Name.value_or("");
    message->space = entry.Space ? entry.Space->Name.value_or("") : "";
    message->spaceId = entry.Space ? entry.Space->Id : 0;
    // Listeners copy this field, but it's always empty.
    message->playerCG = "";
    message->resourceName = entry.ResourcesName;
    message->resourceDir = entry.ResourcesDir;
    return message;
}

}  // namespace

/// Stores the data of the space that the local player has entered, and raises the events for it. An entry
/// without a world means that the player has left the last one.
void NetworkManager::SolveEnterWorldUpd(const Defines::EnterWorldUpd& entry, uint64_t timeStamp) {
    const std::shared_ptr<Defines::PlayerInfo> player = entry.Player;
    enterWorldSpacePlayerInfo = player;
    enterWorldSpaceTimestamp = timeStamp;
    // Despite its name, this has the player's variables. SetSpaceParam() stores those of the space.
    CurrentSpaceInitVar = player ? player->Pool : nullptr;
    SetSpaceParam(entry.CurrentSpaceInitParams, /*isUpdate=*/false);
    forbidCnt = entry.ForbidCnt;
    unForbidTime = entry.UnForbidTime;
    if (player) OnLocalPlayerEntered(*player);

    const bool isSameWorld = IsSameWorld(CurrentWorld, entry.World);
    CurrentWorld = entry.World;
    CurrentSpace = entry.Space;
    m_hasLeftWorld = false;
    InitPosition = entry.InitPosition;
    if (entry.InitRotation) InitRotation = entry.InitRotation;

    const auto message = MakeEntryMessage(entry);
    if (isSameWorld)
        Raise(NetworkEvent::SwitchScene, message);
    else if (CurrentWorld)
        Raise(NetworkEvent::EnterWorld, message);
    else
        Raise(NetworkEvent::LeaveWorld, message);
}

/// Raises events for the local player's possessions, tasks and animations, and stores the ids of the player's
/// own space.
void NetworkManager::OnLocalPlayerEntered(const Defines::PlayerInfo& player) {
    MySpaceCopyId = player.SelfCopyId;
    MySpaceId = player.SelfSpaceId;
    Raise(NetworkEvent::CurrencyUpd, std::make_shared<Defines::CurrencyMap>(player.Currency));
    if (player.PackItems) Raise(NetworkEvent::PackageEnterWorldUpd, player.PackItems);
    // Tasks and activities have two events each: one with the client's record, and one with the same data as
    // a protocol message.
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
    // This copies the seat and the avatar's template from the local player's record.
    if (const auto& me = GlobalData::Instance().Me) me->SetMiscProp();
}

namespace {

/// Sets the variables that `json` lists under "AllVars". Other variables stay as they are.
void UpdateVariables(Defines::SpaceInfo& space, const std::string& json) {
    const engine::JsonData param = engine::JsonData::Parse(json);
    const engine::JsonData* variables = param.GetValue("AllVars");
    if (!variables) return;
    if (!space.Pool) space.Pool = std::make_shared<VarPool>();
    for (const auto& [name, value] : variables->Members()) {
        space.Pool->AllVars[name] = std::make_shared<VarObj>(value.ToString(), /*toOwnerClient=*/true,
                                                             /*toOtherClient=*/true, /*toDb=*/true);
    }
}

}  // namespace

void NetworkManager::SetSpaceParam(const std::string& variables, bool isUpdate) {
    if (isUpdate) Raise(NetworkEvent::SpaceChangeUpd, variables);
    CurrentSpaceInitParams = variables;

    // On entry, the server's record of the space contains the variables already.
    const bool hasNewVariables = isUpdate && !variables.empty();
    if (hasNewVariables && CurrentSpace)
        engine::CatchAndLog("Space parameters", [&] { UpdateVariables(*CurrentSpace, variables); });

    // Downloaded modules can read this preference. The client itself never does.
    engine::CatchAndLog("Space parameters",
                        [&] { engine::Preferences::Get().SetText("SpaceParam", variables); });
}

std::string NetworkManager::VarsToJson(const VarPool::VarMap& AllVars,
                                       const std::vector<std::string>& DelVars) {
    return QEL::World::Core::Utils::ProtobufTransUtils::VarsToJson(AllVars, DelVars);
}

// ---- Items and connection

/// Tells the listeners that the user has more or fewer of an item.
void NetworkManager::SolveItemChange(const std::shared_ptr<Defines::ItemChangedUpd>& change) {
    Raise(NetworkEvent::ScItemChangeUpdQELBase, change);
    // Other listeners expect the same data as a protocol message.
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
    // Read this before ClearSession() resets it.
    const bool wasSignedInElsewhere = m_isSignedInElsewhere;
    ClearSession();

    // `force` is true if the client itself ends the session. That raises no event.
    if (force) return;
    Raise(NetworkEvent::Disconnect, wasSignedInElsewhere ? "ReplaceLogout" : "ReConnect Failed");
}

/// Clears the user, the world and the space of the last session. CurSpaceCopyId, the id of the space's copy
/// that the player was in, stays: SCLauncher needs it to load the space's components.
void NetworkManager::ClearSession() {
    GlobalData::Instance().CurrentUser = nullptr;
    CurrentWorld = nullptr;
    CurrentSpace = nullptr;
    MySpaceCopyId = 0;
    MySpaceId = 0;
    SvrTimestamp = 0;
    InitPosition = {};
    m_isSignedInElsewhere = false;
}

void NetworkManager::ResetLogin() {
    // Without a registry there's nothing to remove. Don't create one only for that.
    if (NetworkSetting::IsInstanceValid()) RemoveAllNearby();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
