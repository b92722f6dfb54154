#include "client/core/BasicTypeConvert.h"
#include "client/core/GlobalData.h"
#include "client/core/IMetaLogic.h"
#include "client/core/objects/NetworkObject.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/WorldCallbacks.h"
#include "client/framework/LoggerUtils.h"
#include "client/world/WorldService.h"
#include "engine/base/JsonMapping.h"

// Requests to the server, apart from login and roles.

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::LoggerUtils;

namespace {

/// Callback for requests whose result doesn't matter. For example, a failed move isn't repeated, because the
/// next move sends the latest position anyway.
constexpr auto Ignore = [](int32_t, const auto&...) {};

bool IsLocalPlayer(uint64_t playerId) {
    const auto& me = GlobalData::Instance().Me;
    return me && me->NetworkId == playerId;
}

}  // namespace

// ---- Worlds and spaces

void NetworkManager::EnterScene(uint64_t worldId, uint64_t sceneId, uint64_t zoneId, Answer answer) {
    engine::LogInfo("EnterScene with id. World: [{0}]. Scene: [{1}].", worldId, sceneId);

    const bool isInWorld = CurrentWorld && CurrentWorld->Id == worldId && !m_hasLeftWorld;
    if (isInWorld) {
        // If the player is in the space already, there's nothing to request, and `answer` isn't called.
        const bool isInSpace = CurrentSpace && CurrentSpace->Id == sceneId;
        if (!isInSpace) GetWorldService().TransferScene(sceneId, StatusOnly(std::move(answer)));
        return;
    }

    if (!GetWorldService().GetCurrentPlayer()) {
        return answer(NetworkErrorCode::InvalidInputData, "Need select a role before enter world.");
    }

    engine::JsonData extraData;
    extraData["client_key"] = metaLogic ? metaLogic->ClientKey() : "";
    // The key is secret, so it isn't logged.
    engine::LogInfo("App msgEx: {\"client_key\":\"***\"}");

    const auto onResponse = [this, answer = std::move(answer)](int32_t status, const auto& response) {
        if (status == 0 && response) facePrefix = response->FaceUrlPrefix;
        answer(NetworkErrorCode(status), std::nullopt);
    };
    GetWorldService().EnterWorld(worldId, sceneId, zoneId, extraData.Write(), {this, onResponse});
}

void NetworkManager::LeaveWorld(Answer answer) {
    // Don't wait for the response: from now on, EnterScene() has to request the entry into the world again.
    m_hasLeftWorld = true;
    const auto onResponse = [this, answer = std::move(answer)](int32_t status) {
        const bool isStillInWorld = status != 0;
        if (isStillInWorld) m_hasLeftWorld = false;
        answer(NetworkErrorCode(status), std::nullopt);
    };
    GetWorldService().LeaveWorld({this, onResponse});
}

void NetworkManager::GetWorldList(Answer answer) {
    const auto passOn = [this, answer](const auto& worlds) {
        const std::string json = engine::ToJson(BasicTypeConvert::ToWorldList(*worlds)).Write();
        engine::CallHook(answer, NetworkErrorCode::Success, json);
        Raise(NetworkEvent::WorldList, json);
    };
    GetWorldService().GetWorldList({this, OnSuccess(answer, passOn)});
}

void NetworkManager::GetSpaceList(uint64_t worldId, Answer answer) {
    const auto passOn = [this, answer, worldId](const auto& spaces) {
        const std::string json = engine::ToJson(BasicTypeConvert::ToSpaceList(*spaces, worldId)).Write();
        engine::CallHook(answer, NetworkErrorCode::Success, json);
        Raise(NetworkEvent::SpaceList, json);
    };
    GetWorldService().GetSpaceList(worldId, {this, OnSuccess(answer, passOn)});
}

void NetworkManager::GetVoiceToken(const Text&, const Text&, const Text&, uint32_t, RecordAnswer answer) {
    const auto passOn = [answer](const auto& token) {
        answer(NetworkErrorCode::Success, engine::Payload(token));
    };
    GetWorldService().GetRtcToken(OnSuccess(answer, passOn));
}

/// Despite the name, forbids nothing.
void NetworkManager::ChatForbid(const Text& strForbidSrc, Answer answer) {
    const auto storeChatBan = [this, answer](const auto& ban) {
        // `ban->UnForbidTime` is the time when the ban from chat ends, `unForbidTime` the seconds until then.
        const uint64_t nowSeconds = GetTimeStamp() / 1000;
        const bool isOver = ban->UnForbidTime < nowSeconds;
        forbidCnt = ban->ForbidCnt;
        unForbidTime = isOver ? 0 : ban->UnForbidTime - nowSeconds;
        Raise(NetworkEvent::ChatForbid, "");
        answer(NetworkErrorCode::Success, "");
    };
    GetWorldService().ChatForbid(strForbidSrc, {this, OnSuccess(answer, storeChatBan)});
}

void NetworkManager::SendUserActiveReq(Answer answer) {
    const auto onResponse = [this, answer = std::move(answer)](int32_t status) {
        LoggerUtils::Log(engine::Format("SendUserActiveReq code ={0}", status), "RECtag", LoggerUtils::white);
        engine::CallHook(answer, NetworkErrorCode(status), std::nullopt);
        if (status != 0) return;

        PassEntryDataToAvatar();
        Raise(NetworkEvent::Active, "");
    };
    GetWorldService().ActiveRole({this, onResponse});
}

/// Passes the data that arrived when the local player entered the space on to the avatar. So far, it has only
/// been stored.
void NetworkManager::PassEntryDataToAvatar() {
    const auto me = GlobalData::Instance().Me;
    if (!me || !enterWorldSpacePlayerInfo) return;
    engine::CatchAndLog("Own player",
                        [&] { me->ReceiveData(*enterWorldSpacePlayerInfo, enterWorldSpaceTimestamp); });
}

// ---- Movement of the local player

void NetworkManager::SendPlayerWalk(const PlayerWalkData& data) {
    if (!IsLocalPlayer(data.PlayerId)) return;
    const engine::Vector3& target = data.EndPos;
    const engine::Vector3& direction = data.Direction;
    const auto action = static_cast<int32_t>(data.walkAction);
    if (data.IsRelativeMove) {
        GetWorldService().PlayerRelativeWalk(target.x, target.y, target.z, direction.x, direction.y,
                                             direction.z, action, Ignore);
    } else {
        GetWorldService().PlayerWalk(target.x, target.y, target.z, direction.x, direction.y, direction.z,
                                     action, Ignore);
    }
}

void NetworkManager::SendPoseChange(uint64_t playerId, int32_t partId, float positionX, float positionY,
                                    float positionZ, float directionX, float directionY, float directionZ) {
    if (!IsLocalPlayer(playerId)) return;
    GetWorldService().PlayerPose(partId, positionX, positionY, positionZ, directionX, directionY, directionZ,
                                 Ignore);
}

// ---- Objects, items and tasks

namespace {

constexpr const char* DeleteCommand = "#delNpc";

/// Returns a callback that logs the result of the command and passes the response to `answer`.
auto InteractionCallback(const std::string& cmd, NetworkManager::Answer answer) {
    return [cmd, answer = std::move(answer)](int32_t status, const auto& response) {
        const auto code = NetworkErrorCode(status);
        LoggerUtils::Log("cmd: " + cmd + " code:" + ToString(code), "InteractionCmd", LoggerUtils::white);
        if (status != 0) return answer(code, std::nullopt);

        // For "#server_gm" commands, the text begins with the id of the object that has responded: "42:text".
        const bool includesId = cmd.find("#server_gm") != cmd.npos;
        const std::string prefix = includesId ? engine::ToText(response->Id) + ":" : "";
        answer(code, prefix + response->Response);
    };
}

}  // namespace

void NetworkManager::SendInteractionRequest(uint64_t id, const std::string& cmd, int32_t type,
                                            Answer answer) {
    GetWorldService().InteractionRequest(id, cmd, EnumGameObjectType(type),
                                         InteractionCallback(cmd, std::move(answer)));
}

void NetworkManager::SendInteractionRequest(const std::vector<uint64_t>& ids, const std::string& cmd,
                                            Answer answer) {
    GetWorldService().NpcRequest(ids, cmd, InteractionCallback(cmd, std::move(answer)));
}

void NetworkManager::DeleteNetworkObject(uint64_t id, int32_t type, Answer answer) {
    SendInteractionRequest(id, DeleteCommand, type, std::move(answer));
}

namespace {

/// An object that CreateNetworkObject() has requested from the server.
struct NewObject {
    uint32_t staticId;
    /// Only for the scene object in this client: the request to the server contains no skin.
    int32_t skinId;
    engine::Ref<engine::Transform> parent;
    engine::Vector3 position, direction;
};

/// Creates the scene object and registers it under `id`. Returns null if there's no template for it.
NetworkObject* CreateSceneObject(const NewObject& requested, uint64_t id) {
    const engine::Vector3& position = requested.position;
    const engine::Vector3& direction = requested.direction;
    NetworkObject* object = NetworkManager::InstantiateNetworkObject(
        requested.staticId, requested.skinId, position.x, position.y, position.z, direction.x, direction.y,
        direction.z, requested.parent.Get(), /*global=*/false);
    if (!object) return nullptr;

    // InstantiateNetworkObject() has only placed the scene object. Also set Position() and Rotation().
    object->UpdateTransform(position, direction);
    object->Id = id;
    object->OnIDChanged.Raise(id);
    NetworkSetting::Instance()->AddObject(object);
    return object;
}

}  // namespace

void NetworkManager::CreateNetworkObject(uint32_t staticId, int32_t skinID, engine::Transform* parent,
                                         float positionX, float positionY, float positionZ, float directionX,
                                         float directionY, float directionZ, ObjectAnswer answer) {
    const NewObject requested{.staticId = staticId,
                              .skinId = skinID,
                              .parent = parent,
                              .position = {positionX, positionY, positionZ},
                              .direction = {directionX, directionY, directionZ}};
    const auto onResponse = [this, requested, space = CurrentSpace, answer = std::move(answer)](
                                int32_t status, const auto& response) {
        if (status != 0) return answer(NetworkErrorCode(status), std::nullopt, nullptr);

        // The object exists already if the server has reported it before this response.
        NetworkObject* object = NetworkSetting::Instance()->GetObject(response->Id);
        // If the local player has changed to another space in the meantime, create nothing there.
        const bool isInSameSpace = space == CurrentSpace;
        if (!object && isInSameSpace) object = CreateSceneObject(requested, response->Id);

        if (object)
            answer(NetworkErrorCode::Success, std::nullopt, object);
        else
            answer(NetworkErrorCode::LocalError, "Fail to InstantiateNetworkObject", nullptr);
    };
    GetWorldService().CreateNpcObject(staticId, positionX, positionY, positionZ, directionX, directionY,
                                      directionZ, {this, onResponse});
}

std::string NetworkManager::CreateNPCCmd(uint32_t staticId, float positionX, float positionY, float positionZ,
                                         float directionX, float directionY, float directionZ) {
    return engine::Format("#createNpc {0} {1} {2} {3} {4} {5} {6}", staticId, positionX, positionY, positionZ,
                          directionX, directionY, directionZ);
}

void NetworkManager::PackItemDelNew(uint64_t nItemID, Answer answer) {
    GetWorldService().PackItemDelNew(nItemID, StatusOnly(std::move(answer)));
}
void NetworkManager::PackItemsDelNew(const std::vector<uint64_t>& nItemIDs, Answer answer) {
    GetWorldService().PackItemsDelNew(nItemIDs, StatusOnly(std::move(answer)));
}
void NetworkManager::IntimacyDo(uint64_t nRoleID, const Text& actName, Answer answer) {
    GetWorldService().IntimacyDo(nRoleID, actName, StatusOnly(std::move(answer)));
}
void NetworkManager::GetCion(Answer answer) { GetWorldService().GetCoin(StatusOnly(std::move(answer))); }

void NetworkManager::CommitTask(uint64_t taskId, StatusAnswer callback) {
    GetWorldService().CommitTask(taskId, [taskId, callback = std::move(callback)](int32_t status) {
        if (status == 0)
            engine::LogInfo("提交任务成功:{0}", taskId);
        else
            engine::LogError("提交任务失败,错误码{0}", ToString(NetworkErrorCode(status)));
        callback(status);
    });
}

void NetworkManager::UseProp(uint64_t id, StatusAnswer callback) {
    GetWorldService().UseProp(id, [callback = std::move(callback)](int32_t status) {
        callback(status);
        if (status == 0) engine::LogInfo("客户端道具使用,发送成功");
    });
}

void NetworkManager::FriendInteractionToS() { GetWorldService().FriendInteractionToServer(Ignore); }
void NetworkManager::ShareToS() { GetWorldService().ShareToServer(Ignore); }
void NetworkManager::TakePhotoToS() { GetWorldService().TakePhotoToServer(Ignore); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
