#include "client/world/WorldService.h"

#include "client/world/Conversion.h"
#include "client/world/native/WorldPb.h"
#include "client/world/records/WorldRecords.h"
#include "client/world/replica/WorldContext.h"

namespace Telvo::Zuzi::QEL::World {

using namespace Protocol;
namespace Proto = QELBase::Proto;
using Core::WorldPb;

namespace {

// ---- Conversion of responses to records

/// The Header() functions return the part of a list entry that has the id and the name.
const Proto::GameObject::MsgGameObjectBase& Header(const Proto::GameObject::MsgWorld& world) {
    return world.msgobject();
}
const Proto::GameObject::MsgGameObjectBase& Header(const Proto::GameObject::MsgWorldSpace& space) {
    return space.msgobject();
}
const Proto::GameObject::MsgGameObjectBase& Header(const Proto::GameObject::MsgPlayer& role) {
    return role.msgchar().msgmapobj().msgobject();
}

/// Converts each entry of a list to a record. Sets the record's id and name, and calls `fill` for its other
/// members. Skips entries without an id, since callers can't use them.
template <typename Record, typename Messages, typename Fill>
std::vector<std::shared_ptr<Record>> ReadEntries(const Messages& messages, Fill fill) {
    std::vector<std::shared_ptr<Record>> list;
    for (const auto& message : messages) {
        const auto& header = Header(message);
        if (!header.has_instanceid()) {
            engine::LogError("Ignoring an entry of a list, a {0} without an id",
                             message.GetDescriptor()->name());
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

/// The `fill` function for ReadEntries() if a record needs nothing but the id and the name.
constexpr auto NothingMore = [](const auto&, auto&) {};

/// Returns the id or time that `entry` has under `key`. Returns std::nullopt if there's no number or a
/// negative one, and UINT64_MAX if it's too large.
std::optional<uint64_t> ReadInteger(const engine::JsonData& entry, std::string_view key) {
    const engine::JsonData* node = entry.GetValue(key);
    if (!node) return {};
    const std::string text = node->ToString();
    // A double would lose the last digits of a long id, so it's only used for numbers such as 1.7e12.
    if (const auto integer = engine::ParseInteger<uint64_t>(text)) return integer;

    const auto number = engine::ParseDouble(text);
    // This is also false for NaN.
    const bool isPositiveOrZero = number && *number >= 0;
    if (!isPositiveOrZero) return {};

    const bool fits = *number < 0x1p64;
    return fits ? uint64_t(*number) : UINT64_MAX;
}

/// Returns whether the avatar model `staticId` can't be used at the time `now`. The model's first entry in
/// `timeLimits` decides; without an end time, it counts as ended. A model without an entry can always be
/// used.
bool IsExpired(const engine::JsonData& timeLimits, uint64_t staticId, uint64_t now) {
    for (const engine::JsonData& entry : timeLimits.Elements()) {
        const bool isForModel = entry.IsObject() && ReadInteger(entry, "id") == staticId;
        if (!isForModel) continue;

        const uint64_t start = ReadInteger(entry, "tm_limit_start").value_or(0);
        const uint64_t end = ReadInteger(entry, "tm_limit_end").value_or(0);
        const bool hasStarted = start < now;
        const bool hasEnded = end <= now;
        return !hasStarted || hasEnded;
    }
    return false;
}

/// Converts the list of the user's characters. `timeLimits` tells when each avatar model may be used, and
/// `now` is the server's time.
RoleList ToRoles(const Proto::SCRoleListRes& reply, const engine::JsonData& timeLimits, uint64_t now) {
    const auto fill = [&](const Proto::GameObject::MsgPlayer& player, Role& role) {
        role.Gender = player.msgchar().egender();
        role.Staticid = player.msgchar().staticid();
        role.Expire = IsExpired(timeLimits, role.Staticid, now);
    };
    return {.List = ReadEntries<Role>(reply.arrplayerlist(), fill)};
}

template <typename Reply>
std::optional<std::vector<std::string>> ReadSensitiveWords(const Reply& reply) {
    if (reply.sensitive_words().empty()) return {};
    return std::vector<std::string>(reply.sensitive_words().begin(), reply.sensitive_words().end());
}

/// Converts the response to a command for an object, such as an NPC.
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
        // The voice room for background sounds.
        const auto& background = reply.msgbackgroundinfo();
        response.Background = std::make_shared<BackgroundInfo>();
        response.Background->ChatToken = background.chattoken();
        response.Background->RoomName = background.roomname();
        response.Background->SpaceLevel = background.spacelevel();
        response.Background->CellLevel = background.celllevel();
    }
    return response;
}

}  // namespace

// ---- Start and end

WorldService::WorldService() : worldContext(std::make_unique<Core::WorldContext>()) {}
WorldService::~WorldService() = default;

void WorldService::Init() {
    WorldPb& pb = WorldPb::Instance();
    pb.Init();
    // After a second Init(), each event must still be handled only once.
    m_pbEventSubscription.End();
    m_pbEventSubscription = pb.WorldPbEvent.Subscribe({this, &WorldService::WorldPbEventCallback});
}

void WorldService::Uninit() {
    m_pbEventSubscription.End();
    WorldPb::Instance().Uninit();
}

/// Clears the client's copy of the world, and raises AccountLeft, so that the other services clear their
/// caches. Called before each login, after a logout, and when the connection to the world servers has ended
/// for good.
void WorldService::ForgetAccount() {
    ++m_sessionNumber;
    worldContext->Clear();
    AccountLeft.Raise();
}

// ---- Account

// The three login functions first clear the data of the previous account, since it may not have signed out.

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
    auto onResponse = [self = shared_from_this(), func = std::move(func)](int32_t status) {
        if (status == 0) self->ForgetAccount();
        func(status);
    };
    WorldPb::Logout(std::move(onResponse));
}

// ---- Roles

void WorldService::GetRoleList(Callback<RoleList> func) {
    // Called only if the request has succeeded.
    auto storeAndConvert = [self = shared_from_this(), session = m_sessionNumber](const auto& reply) {
        // If the user has signed out since the request, the list must not get into the next account's data.
        const bool isSameSession = session == self->m_sessionNumber;
        if (isSameSession) self->worldContext->UpdateRoleList(reply);
        return ToRoles(reply, self->worldContext->AvatarExpire, self->SvrTimestamp);
    };
    auto storeAndAnswer = ReplyHandler(std::move(func), std::move(storeAndConvert));

    // Called for every response.
    auto onResponse = [self = shared_from_this(), storeAndAnswer = std::move(storeAndAnswer)](
                          int32_t status, const std::shared_ptr<Proto::SCRoleListRes>& reply) {
        // ToRoles() compares this time with the time limits of the avatar models.
        self->SvrTimestamp = self->GetSvrTimestamp();
        storeAndAnswer(status, reply);
    };
    WorldPb::GetRoleList(std::move(onResponse));
}

void WorldService::CheckRoleName(const Text& name, Callback<CheckRoleResponse> func) {
    // Also convert the response to a refused name: it contains the words that aren't allowed.
    const auto convert = [](int32_t /*status*/, const auto& reply) {
        return CheckRoleResponse{.SensitiveWords = ReadSensitiveWords(reply)};
    };
    WorldPb::CheckRoleName(AnyReplyHandler(std::move(func), convert), name);
}

void WorldService::CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                              const Bytes& faces, const Text& equipment, const Text& surfaceEx,
                              Callback<CreateRoleResponse> func) {
    // Also convert the response to a refused name: it contains the words that aren't allowed.
    const auto convert = [](int32_t status, const auto& reply) {
        return CreateRoleResponse{.RoleId = status == 0 ? reply.roleid() : 0,
                                  .SensitiveWords = ReadSensitiveWords(reply)};
    };
    WorldPb::CreateRole(AnyReplyHandler(std::move(func), convert), name, staticId, gender, faceModeId, faces,
                        equipment, surfaceEx);
}

/// Changes the user's current character. A value stays unchanged if its `has` flag is false.
void WorldService::ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender,
                              int32_t gender, bool hasFaceModeId, uint32_t faceModeId, const Bytes& faces,
                              const Text& equipment, const Text& surfaceEx,
                              Callback<ChangeRoleResponse> func) {
    // Also convert the response to a refused name: it contains the words that aren't allowed.
    const auto convert = [](int32_t /*status*/, const auto& reply) {
        return ChangeRoleResponse{.SensitiveWords = ReadSensitiveWords(reply)};
    };
    WorldPb::ChangeRole(AnyReplyHandler(std::move(func), convert), name, hasStaticId, staticId, hasGender,
                        gender, hasFaceModeId, faceModeId, faces, equipment, surfaceEx);
}

void WorldService::ActiveRole(Callback<> func) { WorldPb::ActiveRole(std::move(func)); }

uint64_t WorldService::GetCurrentRoleId() {
    const auto player = GetCurrentPlayer();
    return player ? player->Id : 0;
}

// ---- Worlds and spaces

void WorldService::GetWorldList(Callback<WorldList> func) {
    const auto convert = [](const auto& reply) {
        return WorldList{.List = ReadEntries<WorldInfo>(reply.arrworlds(), NothingMore)};
    };
    WorldPb::GetWorldList(ReplyHandler(std::move(func), convert));
}

void WorldService::GetSpaceList(uint64_t worldId, Callback<SpaceList> func) {
    const auto convert = [worldId](const auto& reply) {
        return SpaceList{.WorldId = worldId, .List = ReadEntries<SpaceInfo>(reply.arrspaces(), NothingMore)};
    };
    WorldPb::GetSpaceList(ReplyHandler(std::move(func), convert), worldId);
}

/// Asks the server to let the user into a space. `func` gets the response to this request. The user has
/// entered when the event ENTER_WORLD_SUCCESS arrives.
void WorldService::EnterWorld(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const Text& msgEx,
                              Callback<EnterWorldResponse> func) {
    const auto convert = [](const auto& reply) {
        return EnterWorldResponse{.FaceUrlPrefix = reply.face_url_prefix()};
    };
    WorldPb::EnterWorld(ReplyHandler(std::move(func), convert), worldId, spaceId, copyId, msgEx);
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

// ---- The local player and nearby players

void WorldService::PlayerWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                              float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                              int32_t walkAction, Callback<> func) {
    WorldPb::PlayerWalk(std::move(func), targetPositionX, targetPositionY, targetPositionZ, targetDirectionX,
                        targetDirectionY, targetDirectionZ, walkAction);
}

/// Like PlayerWalk(), but position and direction are relative to the player's vehicle.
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
    WorldPb::NpcRequest(ReplyHandler(std::move(func), ToInteraction), ids, cmd);
}

void WorldService::InteractionRequest(uint64_t id, const Text& cmd, GameObjectType type,
                                      Callback<InteractionResponse> func) {
    WorldPb::InteractionRequest(ReplyHandler(std::move(func), ToInteraction), id, cmd, uint32_t(type));
}

void WorldService::CreateNpcObject(uint32_t staticId, float positionX, float positionY, float positionZ,
                                   float directionX, float directionY, float directionZ,
                                   Callback<InteractionResponse> func) {
    WorldPb::CreateNpcObject(ReplyHandler(std::move(func), ToInteraction), staticId, positionX, positionY,
                             positionZ, directionX, directionY, directionZ);
}

void WorldService::DeleteNpcObject(uint64_t id, Callback<InteractionResponse> func) {
    WorldPb::DeleteNpcObject(ReplyHandler(std::move(func), ToInteraction), id);
}

void WorldService::TransferScene(uint64_t sceneId, Callback<InteractionResponse> func) {
    WorldPb::TransferScene(ReplyHandler(std::move(func), ToInteraction), sceneId);
}

const NpcDictionary& WorldService::GetNearByNpcDictionary() { return worldContext->NearByObjects(); }

std::shared_ptr<NpcInfo> WorldService::GetNearbyNpc(uint64_t id) {
    const auto* npc = GetNearByNpcDictionary().Find(id);
    return npc ? *npc : nullptr;
}

// ---- Voice rooms, clock and connection

void WorldService::GetRtcToken(Callback<ChatTokenResponse> func) {
    WorldPb::GetRtcToken(ReplyHandler(std::move(func), ToChatToken));
}

/// Reports to the server that the user has said forbidden words.
void WorldService::ChatForbid(const Text& forbidSrc, Callback<ChatForbidResponse> func) {
    const auto convert = [](const auto& reply) {
        return ChatForbidResponse{.ForbidCnt = reply.forbidcnt(), .UnForbidTime = reply.unforbidtime()};
    };
    WorldPb::ChatForbid(ReplyHandler(std::move(func), convert), forbidSrc);
}

uint64_t WorldService::GetSvrTimestamp() {
    uint64_t timestamp = 0;
    const bool isKnown = WorldPb::GetSvrTimestamp(timestamp);
    return isKnown ? timestamp : 0;
}

uint32_t WorldService::GetSvrLatency() {
    uint32_t latency = 0;
    const bool isKnown = WorldPb::GetSvrLatency(latency);
    return isKnown ? latency : 0;
}

void WorldService::SetReconnectTimeout(int32_t timeoutSec) { WorldPb::SetReconnectTimeout(timeoutSec); }

}  // namespace Telvo::Zuzi::QEL::World
