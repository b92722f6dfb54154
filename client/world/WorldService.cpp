#include "client/world/WorldService.h"

#include "client/world/Translation.h"
#include "client/world/native/WorldPb.h"
#include "client/world/records/WorldRecords.h"
#include "client/world/replica/WorldContext.h"

namespace Telvo::Zuzi::QEL::World {

using namespace Protocol;
namespace Proto = QELBase::Proto;
using Core::WorldPb;

namespace {

// ---- From replies to records

/// What says which world, space or role an entry of a list is.
const Proto::GameObject::MsgGameObjectBase& Header(const Proto::GameObject::MsgWorld& world) {
    return world.msgobject();
}
const Proto::GameObject::MsgGameObjectBase& Header(const Proto::GameObject::MsgWorldSpace& space) {
    return space.msgobject();
}
const Proto::GameObject::MsgGameObjectBase& Header(const Proto::GameObject::MsgPlayer& role) {
    return role.msgchar().msgmapobj().msgobject();
}

/// One record with id and name for each entry, made complete by `fill`. Callers rely on a list, if only an
/// empty one. An entry without an id is of no use to them.
template <typename Record, typename Messages, typename Fill>
std::vector<std::shared_ptr<Record>> Named(const Messages& messages, Fill fill) {
    std::vector<std::shared_ptr<Record>> list;
    for (const auto& message : messages) {
        const auto& header = Header(message);
        if (!header.has_instanceid()) {
            engine::LogError("{0} without an id in a list", message.GetDescriptor()->name());
            continue;
        }
        auto record = std::make_shared<Record>();
        record->Id = header.instanceid().nid();
        record->Name = header.strname();
        fill(message, *record);
        list.push_back(std::move(record));
    }
    return list;
}

constexpr auto NothingMore = [](const auto&, auto&) {};

/// A number of the role list's model table as a whole one: ids and milliseconds don't fit into floats. None
/// when it is absent or can't be one; a time beyond all others is the last one.
std::optional<uint64_t> Whole(const engine::JsonData& entry, std::string_view key) {
    const engine::JsonData* node = entry.GetValue(key);
    if (!node) return {};
    const std::string text = node->ToString();
    if (const auto whole = engine::ParseInteger<uint64_t>(text)) return whole;
    const auto number = engine::ParseDouble(text);
    if (!number || !(*number >= 0)) return {};
    return *number < 0x1p64 ? uint64_t(*number) : UINT64_MAX;
}

/// Whether a role's model may not be used now. The first entry for the model decides; one without an entry
/// may always be used.
bool IsExpired(const engine::JsonData& models, uint64_t staticId, uint64_t now) {
    for (const engine::JsonData& entry : models.Elements()) {
        if (!entry.IsObject() || Whole(entry, "id") != staticId) continue;
        return Whole(entry, "tm_limit_start").value_or(0) >= now ||
               Whole(entry, "tm_limit_end").value_or(0) <= now;
    }
    return false;
}

template <typename Reply>
std::optional<std::vector<std::string>> Words(const Reply& reply) {
    if (reply.sensitive_words().empty()) return {};
    return std::vector<std::string>(reply.sensitive_words().begin(), reply.sensitive_words().end());
}

InteractionResponse ToInteraction(const Proto::SCInteractionRes& reply) {
    InteractionResponse response;
    response.Id = reply.instanceid().nid();
    response.Type = GameObjectType(reply.instanceid().etype());
    response.Response = reply.strresponse();
    return response;
}

ChatTokenResponse ToChatToken(const Proto::SCMsgChatTokenRes& reply) {
    ChatTokenResponse response;
    response.ChatToken = reply.chattoken();
    response.RoomName = reply.roomname();
    if (reply.has_msgbackgroundinfo()) {
        const auto& background = reply.msgbackgroundinfo();
        response.Background =
            std::make_shared<BackgroundInfo>(BackgroundInfo{.ChatToken = background.chattoken(),
                                                            .RoomName = background.roomname(),
                                                            .SpaceLevel = background.spacelevel(),
                                                            .CellLevel = background.celllevel()});
    }
    return response;
}

}  // namespace

// ---- Life

WorldService::WorldService() : worldContext(std::make_unique<Core::WorldContext>()) {}
WorldService::~WorldService() = default;

void WorldService::Init() {
    WorldPb& pb = WorldPb::Instance();
    pb.Init();
    m_listening.End();
    m_listening = pb.WorldPbEvent.Subscribe({this, &WorldService::WorldPbEventCallback});
}

void WorldService::Uninit() {
    m_listening.End();
    WorldPb::Instance().Uninit();
}

void WorldService::ForgetAccount() {
    ++m_visits;
    worldContext->Clear();
    AccountLeft.Raise();
}

// ---- Account

// Who logs in again begins anew, whatever became of the last time.

void WorldService::Login(const Text& kavro, bool debug, const Text& extraInfo) {
    ForgetAccount();
    WorldPb::Login(kavro, debug, extraInfo);
}

void WorldService::Login(const Text& vrAccountId, const Text& token, bool debug, const Text& extraInfo) {
    ForgetAccount();
    WorldPb::LoginByVrToken(vrAccountId, token, debug, extraInfo);
}

void WorldService::LoginDirect(const Text& ip, uint16_t port, const Text& vrAccountId, const Text& token,
                               bool debug) {
    ForgetAccount();
    WorldPb::LoginDirect(ip, port, vrAccountId, token, debug);
}

void WorldService::Logout(Callback<> func) {
    WorldPb::Logout([self = shared_from_this(), func = std::move(func)](int32_t status) {
        if (status == 0) self->ForgetAccount();
        func(status);
    });
}

// ---- Roles

void WorldService::GetRoleList(Callback<RoleList> func) {
    auto answer = Answer(std::move(func), [self = shared_from_this(), visit = m_visits](const auto& reply) {
        Core::WorldContext& replica = *self->worldContext;
        if (visit == self->m_visits) replica.UpdateRoleList(reply);
        RoleList roles;
        roles.List = Named<Role>(reply.arrplayerlist(), [&](const auto& player, Role& role) {
            role.Gender = player.msgchar().egender();
            role.Staticid = player.msgchar().staticid();
            role.Expire = IsExpired(replica.AvatarExpire, role.Staticid, self->SvrTimestamp);
        });
        return roles;
    });
    WorldPb::GetRoleList([self = shared_from_this(), answer = std::move(answer)](
                             int32_t status, const std::shared_ptr<Proto::SCRoleListRes>& reply) {
        self->SvrTimestamp = self->GetSvrTimestamp();
        answer(status, reply);
    });
}

void WorldService::CheckRoleName(const Text& name, Callback<CheckRoleResponse> func) {
    WorldPb::CheckRoleName(AnyAnswer(std::move(func),
                                     [](int32_t, const auto& reply) {
                                         return CheckRoleResponse{.SensitiveWords = Words(reply)};
                                     }),
                           name);
}

void WorldService::CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                              const Bytes& faces, const Text& equipment, const Text& surfaceEx,
                              Callback<CreateRoleResponse> func) {
    WorldPb::CreateRole(AnyAnswer(std::move(func),
                                  [](int32_t status, const auto& reply) {
                                      return CreateRoleResponse{.RoleId = status == 0 ? reply.roleid() : 0,
                                                                .SensitiveWords = Words(reply)};
                                  }),
                        name, staticId, gender, faceModeId, faces, equipment, surfaceEx);
}

void WorldService::ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender,
                              int32_t gender, bool hasFaceModeId, uint32_t faceModeId, const Bytes& faces,
                              const Text& equipment, const Text& surfaceEx,
                              Callback<ChangeRoleResponse> func) {
    WorldPb::ChangeRole(AnyAnswer(std::move(func),
                                  [](int32_t, const auto& reply) {
                                      return ChangeRoleResponse{.SensitiveWords = Words(reply)};
                                  }),
                        name, hasStaticId, staticId, hasGender, gender, hasFaceModeId, faceModeId, faces,
                        equipment, surfaceEx);
}

void WorldService::ActiveRole(Callback<> func) { WorldPb::ActiveRole(std::move(func)); }

uint64_t WorldService::GetCurrentRoleId() {
    const auto player = GetCurrentPlayer();
    return player ? player->Id : 0;
}

// ---- Worlds and spaces

void WorldService::GetWorldList(Callback<WorldList> func) {
    WorldPb::GetWorldList(Answer(std::move(func), [](const auto& reply) {
        return WorldList{.List = Named<WorldInfo>(reply.arrworlds(), NothingMore)};
    }));
}

void WorldService::GetSpaceList(uint64_t worldId, Callback<SpaceList> func) {
    WorldPb::GetSpaceList(Answer(std::move(func),
                                 [worldId](const auto& reply) {
                                     return SpaceList{
                                         .WorldId = worldId,
                                         .List = Named<SpaceInfo>(reply.arrspaces(), NothingMore)};
                                 }),
                          worldId);
}

void WorldService::EnterWorld(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const Text& msgEx,
                              Callback<EnterWorldResponse> func) {
    WorldPb::EnterWorld(Answer(std::move(func),
                               [](const auto& reply) {
                                   return EnterWorldResponse{.FaceUrlPrefix = reply.face_url_prefix()};
                               }),
                        worldId, spaceId, copyId, msgEx);
}

void WorldService::LeaveWorld(Callback<> func) { WorldPb::LeaveWorld(std::move(func)); }

void WorldService::DisconnectWorldServer() {
    WorldPb::DisconnectWorldServer();
    ForgetAccount();
}

// ---- Belongings and tasks

void WorldService::UseProp(uint64_t id, Callback<> func) { WorldPb::UseProp(std::move(func), id); }

void WorldService::PackItemDelNew(uint64_t itemId, Callback<> func) {
    WorldPb::PackItemDelNew(std::move(func), itemId);
}

void WorldService::PackItemsDelNew(const Ids& ids, Callback<> func) {
    WorldPb::PackItemsDelNew(std::move(func), ids);
}

void WorldService::GetCoin(Callback<> func) { WorldPb::GetCoin(std::move(func)); }

void WorldService::FriendInteractionToServer(Callback<> func) {
    WorldPb::FriendInteractionToServer(std::move(func));
}

void WorldService::ShareToServer(Callback<> func) { WorldPb::ShareToServer(std::move(func)); }

void WorldService::TakePhotoToServer(Callback<> func) { WorldPb::TakePhotoToServer(std::move(func)); }

void WorldService::CommitTask(uint64_t taskId, Callback<> func) {
    WorldPb::CommitTask(std::move(func), taskId);
}

// ---- The own player and those around it

void WorldService::PlayerWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                              float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                              int32_t walkAction, Callback<> func) {
    WorldPb::PlayerWalk(std::move(func), targetPositionX, targetPositionY, targetPositionZ, targetDirectionX,
                        targetDirectionY, targetDirectionZ, walkAction);
}

void WorldService::PlayerRelativeWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                                      float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                                      int32_t walkAction, Callback<> func) {
    WorldPb::PlayerRelativeWalk(std::move(func), targetPositionX, targetPositionY, targetPositionZ,
                                targetDirectionX, targetDirectionY, targetDirectionZ, walkAction);
}

void WorldService::PlayerPose(int32_t partId, float positionX, float positionY, float positionZ,
                              float directionX, float directionY, float directionZ, Callback<> func) {
    WorldPb::PlayerPose(std::move(func), partId, positionX, positionY, positionZ, directionX, directionY,
                        directionZ);
}

void WorldService::IntimacyDo(uint64_t toRoleId, const Text& actName, Callback<> func) {
    WorldPb::IntimacyDo(std::move(func), toRoleId, actName);
}

std::shared_ptr<PlayerInfo> WorldService::GetCurrentPlayer() { return worldContext->CurrentPlayer(); }

const PlayerDictionary& WorldService::GetNearbyPlayerDictionary() { return worldContext->NearByPlayers(); }

std::shared_ptr<PlayerInfo> WorldService::GetNearbyPlayer(uint64_t id) {
    const auto* player = GetNearbyPlayerDictionary().Find(id);
    return player ? *player : nullptr;
}

// ---- Objects

void WorldService::NpcRequest(const Ids& ids, const Text& cmd, Callback<InteractionResponse> func) {
    WorldPb::NpcRequest(Answer(std::move(func), ToInteraction), ids, cmd);
}

void WorldService::InteractionRequest(uint64_t id, const Text& cmd, GameObjectType type,
                                      Callback<InteractionResponse> func) {
    WorldPb::InteractionRequest(Answer(std::move(func), ToInteraction), id, cmd, uint32_t(type));
}

void WorldService::CreateNpcObject(uint32_t staticId, float positionX, float positionY, float positionZ,
                                   float directionX, float directionY, float directionZ,
                                   Callback<InteractionResponse> func) {
    WorldPb::CreateNpcObject(Answer(std::move(func), ToInteraction), staticId, positionX, positionY,
                             positionZ, directionX, directionY, directionZ);
}

void WorldService::DeleteNpcObject(uint64_t id, Callback<InteractionResponse> func) {
    WorldPb::DeleteNpcObject(Answer(std::move(func), ToInteraction), id);
}

void WorldService::TransferScene(uint64_t sceneId, Callback<InteractionResponse> func) {
    WorldPb::TransferScene(Answer(std::move(func), ToInteraction), sceneId);
}

const NpcDictionary& WorldService::GetNearByNpcDictionary() { return worldContext->NearByObjects(); }

std::shared_ptr<NpcInfo> WorldService::GetNearbyNpc(uint64_t id) {
    const auto* npc = GetNearByNpcDictionary().Find(id);
    return npc ? *npc : nullptr;
}

// ---- Voice rooms, clock and connection

void WorldService::GetRtcToken(Callback<ChatTokenResponse> func) {
    WorldPb::GetRtcToken(Answer(std::move(func), ToChatToken));
}

void WorldService::ChatForbid(const Text& forbidSrc, Callback<ChatForbidResponse> func) {
    WorldPb::ChatForbid(Answer(std::move(func),
                               [](const auto& reply) {
                                   return ChatForbidResponse{.ForbidCnt = reply.forbidcnt(),
                                                             .UnForbidTime = reply.unforbidtime()};
                               }),
                        forbidSrc);
}

uint64_t WorldService::GetSvrTimestamp() {
    uint64_t timestamp = 0;
    return WorldPb::GetSvrTimestamp(timestamp) ? timestamp : 0;
}

uint32_t WorldService::GetSvrLatency() {
    uint32_t latency = 0;
    return WorldPb::GetSvrLatency(latency) ? latency : 0;
}

void WorldService::SetReconnectTimeout(int32_t timeoutSec) { WorldPb::SetReconnectTimeout(timeoutSec); }

}  // namespace Telvo::Zuzi::QEL::World
