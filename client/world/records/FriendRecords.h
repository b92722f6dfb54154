#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Records of friends and friend requests. A list without entries is `std::nullopt`. When a friend's name or
// online status changes, the friend service updates the FriendInfo that callers already hold.

enum class GameObjectGender : int32_t;

enum class FriendStatus : int32_t { None = 0, Delete = 1, BadData = 2 };

/// Status of a friend request. The server also sends 5, for a request that was accepted automatically.
enum class FriendRequestStatus : int32_t { UnknownStatus = 0, Todo = 1, Overdue = 2, Refuse = 3, Accept = 4 };

struct FriendInfo {
    uint64_t RoleId = 0;
    uint64_t UserId = 0;
    /// Name of the friend's character in the world.
    std::string UserName;
    std::string HeadIcon;
    /// The user's own note about this friend.
    std::string Note;
    bool IsOnline = false;
    uint64_t AgreeTimeSnamp = 0;
    GameObjectGender Gender{};
    uint32_t FaceVerison = 0;
    std::string FaceToken;
    Defines::FriendStatus FriendStatus{};
};

struct FriendList {
    std::optional<std::vector<std::shared_ptr<FriendInfo>>> Friends;
};

/// A friend request that the user received.
struct FriendRequestInfo {
    uint64_t RoleId = 0;
    std::string UserName;
    std::string HeadIcon;
    uint64_t UserId = 0;
    uint64_t UnixStamp = 0;
    GameObjectGender Gender{};
};

struct FriendRequestList {
    std::optional<std::vector<std::shared_ptr<FriendRequestInfo>>> Applys;
};

/// A friend request that the user sent. Until the server has listed it, only RoleId and UserName are set.
struct FriendRequestHistoryInfo {
    uint64_t RoleId = 0;
    std::string UserName;
    std::string HeadIcon;
    uint64_t UserId = 0;
    uint64_t UnixStamp = 0;
    FriendRequestStatus Status{};
    GameObjectGender Gender{};
};

struct FriendRequestsHistoryResponse {
    std::optional<std::vector<std::shared_ptr<FriendRequestHistoryInfo>>> RequestHistoryInfos;
};

struct QueryUserInfo {
    uint64_t RoleId = 0;
    std::string Name;
    std::string HeadIcon;
    uint64_t UserId = 0;
    uint64_t AppealID = 0;
    /// The user's id at the account service.
    uint64_t TLUserID = 0;
    GameObjectGender Gender{};
};

struct QueryUserInfoResponse {
    std::optional<std::vector<std::shared_ptr<QueryUserInfo>>> UserInfos;
};

struct FriendSetNoteResponse {
    uint64_t FriendRoleId = 0;
    std::string Note;
};

/// Another player's answer to a friend request that the user sent.
struct FriendRequestResponseUpd {
    uint64_t RoleId = 0;
    bool Accept = false;
    uint64_t UserId = 0;
};

struct RoleOnOrOffLineUpd {
    std::vector<uint64_t> OnlineRoleIds;
    std::vector<uint64_t> OfflineRoleIds;
};

struct ChangeRoleNameInfo {
    uint64_t RoleId = 0;
    std::string NewRoleName;
};

struct ChangeRoleNameNotifyUpd {
    std::optional<std::vector<std::shared_ptr<ChangeRoleNameInfo>>> Infos;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
