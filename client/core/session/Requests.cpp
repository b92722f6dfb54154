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
    if (CurrentWorld && CurrentWorld->Id == worldId && !m_hasLeftWorld) {
        if (CurrentSpace && CurrentSpace->Id == sceneId) return;
        return GetWorldService().TransferScene(sceneId, StatusOnly(std::move(answer)));
    }
    if (!GetWorldService().GetCurrentPlayer()) {
        return answer(NetworkErrorCode::InvalidInputData, "Need select a role before enter world.");
    }
    engine::JsonData msgEx;
    msgEx["client_key"] = metaLogic ? metaLogic->ClientKey() : "";
    engine::LogInfo("App msgEx: {\"client_key\":\"***\"}");
    GetWorldService().EnterWorld(
        worldId, sceneId, zoneId, msgEx.Write(),
        {this, [this, answer = std::move(answer)](int32_t status, const auto& entered) {
             if (status == 0 && entered) facePrefix = entered->FaceUrlPrefix;
             answer(NetworkErrorCode(status), std::nullopt);
         }});
}

void NetworkManager::LeaveWorld(Answer answer) {
    m_hasLeftWorld = true;
    GetWorldService().LeaveWorld({this, [this, answer = std::move(answer)](int32_t status) {
                                      if (status != 0) m_hasLeftWorld = false;
                                      answer(NetworkErrorCode(status), std::nullopt);
                                  }});
}

void NetworkManager::GetWorldList(Answer answer) {
    GetWorldService().GetWorldList({this, OnSuccess(answer, [this, answer](const auto& list) {
                                        const std::string text =
                                            engine::ToJson(BasicTypeConvert::ToWorldList(*list)).Write();
                                        engine::CallHook(answer, NetworkErrorCode::Success, text);
                                        Raise(NetworkEvent::WorldList, text);
                                    })});
}

void NetworkManager::GetSpaceList(uint64_t worldId, Answer answer) {
    GetWorldService().GetSpaceList(
        worldId, {this, OnSuccess(answer, [this, answer, worldId](const auto& list) {
                      const std::string text =
                          engine::ToJson(BasicTypeConvert::ToSpaceList(*list, worldId)).Write();
                      engine::CallHook(answer, NetworkErrorCode::Success, text);
                      Raise(NetworkEvent::SpaceList, text);
                  })});
}

void NetworkManager::GetVoiceToken(const Text&, const Text&, const Text&, uint32_t, RecordAnswer answer) {
    GetWorldService().GetRtcToken(OnSuccess(
        answer, [answer](const auto& token) { answer(NetworkErrorCode::Success, engine::Payload(token)); }));
}

void NetworkManager::ChatForbid(const Text& strForbidSrc, Answer answer) {
    GetWorldService().ChatForbid(strForbidSrc, {this, OnSuccess(answer, [this, answer](const auto& ban) {
                                                    const uint64_t now = GetTimeStamp() / 1000;
                                                    forbidCnt = ban->ForbidCnt;
                                                    unForbidTime =
                                                        ban->UnForbidTime < now ? 0 : ban->UnForbidTime - now;
                                                    Raise(NetworkEvent::ChatForbid, "");
                                                    answer(NetworkErrorCode::Success, "");
                                                })});
}

void NetworkManager::SendUserActiveReq(Answer answer) {
    GetWorldService().ActiveRole(
        {this, [this, answer = std::move(answer)](int32_t status) {
             LoggerUtils::Log(engine::Format("SendUserActiveReq code ={0}", status), "RECtag",
                              LoggerUtils::white);
             engine::CallHook(answer, NetworkErrorCode(status), std::nullopt);
             if (status != 0) return;
             if (const auto me = GlobalData::Instance().Me; me && enterWorldSpacePlayerInfo) {
                 engine::CatchAndLog("Own player", [&] {
                     me->ReceiveData(*enterWorldSpacePlayerInfo, enterWorldSpaceTimestamp);
                 });
             }
             Raise(NetworkEvent::Active, "");
         }});
}

// ---- Movement of the local player

void NetworkManager::SendPlayerWalk(const PlayerWalkData& data) {
    if (!IsLocalPlayer(data.PlayerId)) return;
    const auto walk = data.IsRelativeMove ? &QEL::World::WorldService::PlayerRelativeWalk
                                          : &QEL::World::WorldService::PlayerWalk;
    const auto &to = data.EndPos, &direction = data.Direction;
    (GetWorldService().*walk)(to.x, to.y, to.z, direction.x, direction.y, direction.z,
                              static_cast<int32_t>(data.walkAction), Ignore);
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

auto InteractionCallback(const std::string& cmd, NetworkManager::Answer answer) {
    return [cmd, answer = std::move(answer)](int32_t status, const auto& response) {
        const auto code = NetworkErrorCode(status);
        LoggerUtils::Log("cmd: " + cmd + " code:" + ToString(code), "InteractionCmd", LoggerUtils::white);
        if (status != 0) return answer(code, std::nullopt);
        // A "#server_gm" command may create an object, so put the object's id before the response.
        const bool withId = cmd.find("#server_gm") != cmd.npos;
        answer(code, withId ? engine::ToText(response->Id) + ":" + response->Response : response->Response);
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

void NetworkManager::CreateNetworkObject(uint32_t staticId, int32_t skinID, engine::Transform* parent,
                                         float positionX, float positionY, float positionZ, float directionX,
                                         float directionY, float directionZ, ObjectAnswer answer) {
    const auto place = [=, this, below = engine::Ref(parent), space = CurrentSpace]() -> NetworkObject* {
        // Create nothing here if the local player has left the space.
        if (space != CurrentSpace) return nullptr;
        NetworkObject* object =
            InstantiateNetworkObject(staticId, skinID, positionX, positionY, positionZ, directionX,
                                     directionY, directionZ, below.Get(), false);
        if (object)
            object->UpdateTransform({positionX, positionY, positionZ}, {directionX, directionY, directionZ});
        return object;
    };
    const auto answered = [place, answer = std::move(answer)](int32_t status, const auto& made) {
        if (status != 0) return answer(NetworkErrorCode(status), std::nullopt, nullptr);
        NetworkSetting& setting = *NetworkSetting::Instance();
        NetworkObject* object = setting.GetObject(made->Id);
        if (!object) {
            object = place();
            if (!object)
                return answer(NetworkErrorCode::LocalError, "Fail to InstantiateNetworkObject", nullptr);
            object->Id = made->Id;
            object->OnIDChanged.Raise(made->Id);
            setting.AddObject(object, nullptr);
        }
        answer(NetworkErrorCode::Success, std::nullopt, object);
    };
    GetWorldService().CreateNpcObject(staticId, positionX, positionY, positionZ, directionX, directionY,
                                      directionZ, {this, answered});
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
