#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <nlohmann/json_fwd.hpp>
#include <string>

#include "client/protocol/world_protocal_define.pb.h"

namespace outside::world {

namespace proto = ::QELBase::Proto;

class Town;
struct Role;

/// The friends and friend requests of a role (a character in the world), by the id of the other role. Times
/// are in milliseconds since 1970.
struct Relations {
    struct Friend {
        std::string note;
        uint64_t since = 0;
    };
    /// The latest friend request to or from another role. Earlier ones aren't stored.
    struct Request {
        uint64_t time = 0;
        proto::EnumApplyStatus status = proto::ApplyTodo;
    };
    using Requests = std::map<uint64_t, Request>;

    std::map<uint64_t, Friend> friends;
    Requests received, sent;
    /// What happens to friend requests from others. "verify" asks the user, "no_verify" accepts them at once,
    /// "refuse" refuses them at once.
    std::string whoMayAsk = "verify";

    static bool HasOpenRequest(const Requests& requests, uint64_t other);

    /// Restores what a resident has had to do with a user from the user's relations, since only those are
    /// saved. This object has the resident's relations.
    void RestoreFromUser(uint64_t resident, uint64_t user, const Relations& usersRelations);

    nlohmann::ordered_json ToJson() const;
    /// Reads what ToJson() has returned. Throws a JSON exception if something is missing or has the wrong
    /// type.
    static Relations FromJson(const nlohmann::json& json);
};

/// Handles friend requests and friendships between roles, the characters in the world, and tells the clients
/// about changes. Users can also be friends with residents, the characters that the server controls.
///
/// Each change is saved first. Then `answer` is called, and then the clients are told. If a change can't be
/// saved, it's undone, and std::runtime_error is thrown.
class Friendships {
public:
    /// Callback for the result: proto::Success, or a status that says why nothing has changed.
    using Answer = std::function<void(int status)>;
    static constexpr size_t MostFriends = 500, MostRequests = 100, LongestNote = 30;

    explicit Friendships(Town& town) : m_town(town) {}

    /// Sends a friend request. If `receiver` has already sent one to `sender`, accepts that one instead.
    void RequestFriendship(Role& sender, Role& receiver, const Answer& answer);
    /// Accepts or refuses the friend request that `sender` has sent to `receiver`.
    void AnswerRequest(Role& receiver, Role& sender, bool accepts, const Answer& answer);
    void End(Role& one, Role& other, const Answer& answer);
    void SetNote(Role& role, uint64_t other, const std::string& note);
    void SetWhoMayAsk(Role& role, const std::string& who);

    // The next three functions return lists for clients: a role's friends, the friend requests that it has
    // received and not answered yet, and all those that it has sent. The two functions after them send the
    // first two lists to the role's client.

    proto::SCMsgFriendListRes FriendsOf(const Role& role) const;
    proto::SCMsgFriendApplyListRes ReceivedRequests(const Role& role) const;
    proto::SCMsgFriendApplyHistoryListRes SentRequests(const Role& role) const;
    void SendFriendList(const Role& role) const;
    void SendReceivedRequests(const Role& role) const;

    /// Tells the role's friends whether it is online.
    void SendPresence(const Role& role) const;
    /// Tells the role's new name to its friends, and to players with an open friend request from it.
    void SendName(const Role& role) const;

private:
    template <typename Change>
    void ChangeAndSave(Role& one, Role& other, Change&& change);
    int CheckFriendLimit(const Role& one, const Role& other) const;
    void SendReply(const Role& sender, const Role& receiver, bool accepts) const;
    template <typename Send>
    void ForEachFriendOnline(const Role& role, Send&& send) const;

    Town& m_town;
};

}  // namespace outside::world
