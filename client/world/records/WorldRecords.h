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

// What the world service answers and tells. An answer that failed has the defaults.

// --- The session

struct LoginResponse {
    uint64_t UserId = 0;
    uint32_t LastLoginOnTime = 0;
    uint32_t LastLoginOffTime = 0;
    std::string LastLoginIp;
    /// The account's first login.
    bool First = false;
    uint64_t SessionId = 0;
};

struct LeftUserCountUpd {
    /// Users ahead in the queue.
    uint32_t LeftUserCount = 0;
};

struct ChangeSessionIdUpd {
    uint64_t SessionId = 0;
};

// --- Roles

struct Role {
    uint64_t Id = 0;
    std::string Name;
    /// A GameObjectGender.
    int32_t Gender = 0;
    uint64_t Staticid = 0;
    /// The avatar may not be used now.
    bool Expire = false;
};

struct RoleList {
    std::optional<std::vector<std::shared_ptr<Role>>> List;
};

// The words are those of a proposed name that the server refuses.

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

/// In a list, only id and name are set.
struct WorldInfo : ObjectInfo {};

struct WorldList {
    std::optional<std::vector<std::shared_ptr<WorldInfo>>> List;
};

/// In a list, only id and name are set.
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

/// The own player is in a space. Player, World and Space are the ones that the replica keeps up to date.
struct EnterWorldUpd {
    std::shared_ptr<PlayerInfo> Player;
    std::shared_ptr<WorldInfo> World;
    std::shared_ptr<SpaceInfo> Space;
    std::string ResourcesDir;
    std::string ResourcesName;
    /// The space's variables as JSON; empty when it has none.
    std::string CurrentSpaceInitParams;
    engine::Vector3 InitPosition;
    std::optional<engine::Quaternion> InitRotation;
    int64_t ForbidCnt = 0;
    /// Seconds until the user may chat again.
    int64_t UnForbidTime = 0;
};

struct SpaceChangedUpd {
    /// The space's variables as JSON; empty when it has none.
    std::string SpaceParam;
    /// 0 when the space is no copy.
    uint64_t CurrentSpaceCopyId = 0;
};

// --- Inside a space

struct ItemChangedUpd {
    uint64_t ItemId = 0;
    /// Negative when there are fewer.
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
    /// The one whose variables changed.
    std::shared_ptr<Area> UpdArea;
    /// Without variables.
    std::shared_ptr<Area> LeaveArea;
};

/// How crowded the surroundings are, for the session module.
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

/// Whom a notification is for.
enum class NotifyType : int32_t { None = 0, Server = 1, Space = 2, Area = 3, Role = 4 };

struct NotifyMsgUpd {
    NotifyType Type{};
    std::string Message;
    uint64_t WorldId = 0;
};

// The world service keeps these two to itself.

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
    /// The positions are relative to the player's vehicle.
    bool IsRelativeMove = false;
    EWalkAction WalkAction{};
};

// --- Interaction and voice

struct InteractionResponse {
    // The object that answers.
    uint64_t Id = 0;
    GameObjectType Type{};
    std::string Response;
};

/// The way into a background voice room. The token is a secret.
struct BackgroundInfo {
    std::string ChatToken;
    std::string RoomName;
    uint32_t SpaceLevel = 0;
    uint32_t CellLevel = 0;
};

/// The way into a space's voice room. The token is a secret.
struct ChatTokenResponse {
    std::string ChatToken;
    std::string RoomName;
    std::shared_ptr<BackgroundInfo> Background;
};

struct ChatForbidResponse {
    uint32_t ForbidCnt = 0;
    /// In server seconds.
    uint32_t UnForbidTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
