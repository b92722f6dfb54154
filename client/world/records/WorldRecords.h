#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/world/records/ObjectRecords.h"
#include "engine/base/Quaternion.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

struct PlayerInfo;

// Responses and events of the world service. If a request fails, its response record has the default values,
// except for `SensitiveWords`.

// --- Login

struct LoginResponse {
    uint64_t UserId = 0;
    uint32_t LastLoginOnTime = 0;
    uint32_t LastLoginOffTime = 0;
    std::string LastLoginIp;
    /// Whether this is the account's first login.
    bool First = false;
    uint64_t SessionId = 0;
};

struct LeftUserCountUpd {
    /// Number of users before this one in the login queue.
    uint32_t LeftUserCount = 0;
};

struct ChangeSessionIdUpd {
    uint64_t SessionId = 0;
};

// --- Roles

struct Role {
    uint64_t Id = 0;
    std::string Name;
    /// A value of GameObjectGender.
    int32_t Gender = 0;
    uint64_t Staticid = 0;
    /// Whether the role's avatar can't be used at present.
    bool Expire = false;
};

struct RoleList {
    std::optional<std::vector<std::shared_ptr<Role>>> List;
};

// `SensitiveWords` in the next three records: the words for which the server refused the proposed name.

struct CheckRoleResponse {
    std::optional<std::vector<std::string>> SensitiveWords;
};

struct CreateRoleResponse {
    uint64_t RoleId = 0;
    std::optional<std::vector<std::string>> SensitiveWords;
};

struct ChangeRoleResponse {
    std::optional<std::vector<std::string>> SensitiveWords;
};

// --- Worlds and spaces

/// A world. In a WorldList, only its id and name are set.
struct WorldInfo : ObjectInfo {};

struct WorldList {
    std::optional<std::vector<std::shared_ptr<WorldInfo>>> List;
};

/// A space. In a SpaceList, only its id and name are set.
struct SpaceInfo : ObjectInfo {
    uint64_t WorldId = 0;
    uint64_t CopyId = 0;
};

struct SpaceList {
    uint64_t WorldId = 0;
    std::optional<std::vector<std::shared_ptr<SpaceInfo>>> List;
};

struct EnterWorldResponse {
    std::string FaceUrlPrefix;
};

/// Data of the event ENTER_WORLD_SUCCESS: the user has entered a space. The event is also raised after
/// LeaveWorld(), with null for `World` and `Space`. `Player`, `World` and `Space` are the same objects as in
/// WorldContext, which keeps `Player` up to date.
struct EnterWorldUpd {
    std::shared_ptr<PlayerInfo> Player;
    std::shared_ptr<WorldInfo> World;
    std::shared_ptr<SpaceInfo> Space;
    std::string ResourcesDir;
    std::string ResourcesName;
    /// The space's variables as JSON; empty if there are none.
    std::string CurrentSpaceInitParams;
    engine::Vector3 InitPosition;
    std::optional<engine::Quaternion> InitRotation;
    int64_t ForbidCnt = 0;
    /// Seconds from the entry into the space until the user's chat ban ends; 0 if there is no ban.
    int64_t UnForbidTime = 0;
};

struct SpaceChangedUpd {
    /// The space's variables as JSON; empty if there are none.
    std::string SpaceParam;
    /// Id of the space's copy (its instance) that the user is in; 0 if the user isn't in a copy.
    uint64_t CurrentSpaceCopyId = 0;
};

// --- Inside a space

struct ItemChangedUpd {
    uint64_t ItemId = 0;
    /// Change of the number of items; negative if there are fewer now.
    int32_t ChangedNum = 0;
    uint32_t Reason = 0;
    std::string BusinessId;
};

struct Area {
    uint64_t Id = 0;
    std::shared_ptr<VarPool> Pool;
};

struct AreaUpd {
    std::shared_ptr<Area> EnterArea;
    /// The area whose variables have changed.
    std::shared_ptr<Area> UpdArea;
    /// The area that the player has left. It has only an id.
    std::shared_ptr<Area> LeaveArea;
};

/// Crowd density around the player, for downloaded modules.
struct NearbyHotUpd {
    uint32_t Level = 0;
    uint32_t AreaWide = 0;
    int32_t XIDx = 0;
    int32_t ZIDx = 0;
    std::vector<uint32_t> AreaObjCount;
    uint32_t OverTimeMs = 0;
};

struct ChatForbidUpd {
    int64_t StartTime = 0;
    int64_t OverTime = 0;
    std::string Reason;
};

/// The group of players that gets a notification.
enum class NotifyType : int32_t { None = 0, Server = 1, Space = 2, Area = 3, Role = 4 };

struct NotifyMsgUpd {
    NotifyType Type{};
    std::string Message;
    uint64_t WorldId = 0;
};

// The next two records are for events that the world service doesn't pass on to its listeners.

struct IntimacyPrepareUpd {
    std::shared_ptr<ObjectID> Dst;
    std::string ActName;
};

struct IntimacyDoUpd {
    std::shared_ptr<ObjectID> Dst;
    std::string ActName;
    std::shared_ptr<ObjectID> Src;
};

struct PlayerMoveData {
    /// Euler angles in degrees.
    engine::Vector3 Direction;
    engine::Vector3 StartPos;
    engine::Vector3 EndPos;
    /// Whether the positions are relative to the player's vehicle.
    bool IsRelativeMove = false;
    EWalkAction WalkAction{};
};

// --- Interaction and voice

struct InteractionResponse {
    // `Id` and `Type` name the object that has responded.
    uint64_t Id = 0;
    GameObjectType Type{};
    std::string Response;
};

/// Name and access token of a voice room for background sounds. The token is a secret.
struct BackgroundInfo {
    std::string ChatToken;
    std::string RoomName;
    uint32_t SpaceLevel = 0;
    uint32_t CellLevel = 0;
};

/// Name and access token of a space's voice room. The token is a secret.
struct ChatTokenResponse {
    std::string ChatToken;
    std::string RoomName;
    std::shared_ptr<BackgroundInfo> Background;
};

struct ChatForbidResponse {
    uint32_t ForbidCnt = 0;
    /// Time when the ban ends, by the server's clock, in seconds since 1970.
    uint32_t UnForbidTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
