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

/// What a role has to do with others, who go by their ids. Times are in milliseconds since 1970.
struct Relations {
    struct Friend {
        std::string note;
        uint64_t since = 0;
    };
    /// Only the last one to or from somebody is known.
    struct Request {
        uint64_t time = 0;
        proto::EnumApplyStatus status = proto::ApplyTodo;
    };
    using Requests = std::map<uint64_t, Request>;

    std::map<uint64_t, Friend> friends;
    Requests received, sent;
    /// "verify": after consent, "no_verify": at once, "refuse": nobody.
    std::string whoMayAsk = "verify";

    static bool IsOpen(const Requests& requests, uint64_t other);

    /// Adds what `other` knows of the one to whom these belong.
    void Mirror(uint64_t own, uint64_t other, const Relations& theirs);

    nlohmann::ordered_json ToJson() const;
    /// Throws a JSON exception.
    static Relations Read(const nlohmann::json& json);
};

/// Who becomes whose friend, and who hears of it: residents do as users do.
///
/// Each change is kept first, answered then, and told at last. What can't be kept doesn't count, and throws
/// std::runtime_error.
class Friendships {
public:
    /// Gets a status of the protocol. When it isn't 0, nothing has changed.
    using Answer = std::function<void(int status)>;
    static constexpr size_t MostFriends = 500, MostRequests = 100, LongestNote = 30;

    explicit Friendships(Town& town) : m_town(town) {}

    /// Accepts when a request waits the other way round.
    void Ask(Role& from, Role& to, const Answer& answer);
    void Reply(Role& from, Role& to, bool accepts, const Answer& answer);
    void End(Role& one, Role& other, const Answer& answer);
    void SetNote(Role& role, uint64_t other, const std::string& note);
    void SetWhoMayAsk(Role& role, const std::string& who);

    // What clients hear of those whom a role knows.

    proto::SCMsgFriendListRes FriendsOf(const Role& role) const;
    proto::SCMsgFriendApplyListRes RequestsTo(const Role& role) const;
    proto::SCMsgFriendApplyHistoryListRes RequestsOf(const Role& role) const;
    void TellFriends(const Role& role) const;
    void TellRequests(const Role& role) const;

    // To a role's friends.

    void TellPresence(const Role& role) const;
    void TellName(const Role& role) const;

private:
    template <typename Change>
    void Keep(Role& one, Role& other, Change&& change);
    int RoomFor(const Role& one, const Role& other) const;
    void TellReply(const Role& to, const Role& from, bool accepts) const;
    template <typename Send>
    void EachFriend(const Role& role, Send&& send) const;

    Town& m_town;
};

}  // namespace outside::world
