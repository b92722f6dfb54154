#pragma once

#include <functional>
#include <optional>
#include <set>

#include "client/core/CoreEvent.h"
#include "client/world/records/FriendRecords.h"
#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

namespace Records = Telvo::Zuzi::QEL::World::Protocol::Defines;

/// The user's friends, and the friend requests that the user has received and sent.
///
/// Fetches all of them after each login; from then on, the server sends every change. Toasts announce new
/// friends, new requests and refusals. In a space that doesn't show friends, Friends() and Requests() are
/// empty, but RelationTo() and FindFriend() still work.
class Contacts : public engine::Component {
public:
    using Friend = std::shared_ptr<Records::FriendInfo>;
    using Request = std::shared_ptr<Records::FriendRequestInfo>;
    using FoundPlayers = std::vector<std::shared_ptr<Records::QueryUserInfo>>;

    /// The maximum length of the user's note for a friend, in characters.
    static constexpr size_t LongestNote = 30;

    enum class Relation { Stranger, RequestSent, RequestReceived, Friend };
    /// Who can become the user's friend: players whom the user accepts, everybody who asks, or nobody.
    enum class FriendPolicy { AfterConsent, Everybody, Nobody };

    /// Returns whether the current space shows friends.
    static bool AreShownInSpace();

    /// Raised when a friend, a request or GetFriendPolicy() has changed.
    engine::Event<> onChanged;

    /// Returns whether the friend list has arrived since the login.
    bool IsLoaded() const { return m_knownFriends.has_value(); }
    /// Returns the friends: first those who are online, then the others, both sorted by displayed name.
    const std::vector<Friend>& Friends() const { return m_friends; }
    /// Returns the received requests that the user hasn't answered, the newest first.
    const std::vector<Request>& Requests() const { return m_requests; }
    Relation RelationTo(uint64_t playerId) const;
    engine::Maybe<const Records::FriendInfo> FindFriend(uint64_t playerId) const;
    /// Returns the user's note for a friend, or the friend's own name if there is no note. Empty if
    /// `playerId` isn't a friend.
    std::string DisplayName(uint64_t playerId) const;

    // The next four functions send a request to the server, and show a toast if it fails.

    /// Sends a friend request to `playerId`. If `playerId` has already sent one to the user, accepts that
    /// instead.
    void SendRequest(uint64_t playerId, const std::string& name);
    void AnswerRequest(uint64_t playerId, bool accepts);
    void Remove(uint64_t playerId);
    void SetNote(uint64_t playerId, const std::string& note);

    /// Searches for players whose names contain `namePart`, and calls `onResult` with them, or with
    /// std::nullopt if the search fails. Shows no toast. A new search cancels the previous one, whose
    /// `onResult` isn't called.
    void SearchPlayers(const std::string& namePart,
                       std::function<void(const std::optional<FoundPlayers>&)> onResult);

    FriendPolicy GetFriendPolicy() const { return m_friendPolicy; }
    void SetFriendPolicy(FriendPolicy policy);

    void OnCreated() override;
    /// Empties the friend list and raises onChanged, so that the marks beside friends' heads disappear.
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Contacts, (engine::Component), (), (), ())

private:
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    bool MayPolicyChangeElsewhere(const CoreEvent& event) const;
    void OnSpaceEntered();
    void OnReconnected();
    void FetchLists();
    void FetchSentRequests();
    void FetchFriendPolicy();
    void OnAnswered(const Records::FriendRequestResponseUpd& answer);

    // The next two functions copy the friend service's current list, and show a toast for new entries.
    void UpdateFriends();
    void UpdateRequests();
    void SortAndNotify();

    std::vector<Friend> m_friends;
    std::vector<Request> m_requests;
    /// Ids of the players in earlier lists. Toasts announce players with other ids, because they are new.
    /// std::nullopt until the first list after a login has arrived, because that list causes no toasts.
    std::optional<std::set<uint64_t>> m_knownFriends, m_knownRequests;
    /// Players who have refused the user's last friend request, or for whom it couldn't be sent. The friend
    /// service still lists this request as unanswered, but the user can send them a new one.
    std::set<uint64_t> m_failedRequests;
    FriendPolicy m_friendPolicy = FriendPolicy::AfterConsent;
    /// Whether m_friendPolicy was fetched after the login. If the connection broke before that, it's fetched
    /// after the reconnect.
    bool m_hasFetchedPolicy = false;
    /// Whether the user has changed m_friendPolicy since the login. If so, it's sent again after a reconnect,
    /// and the server's value is ignored.
    bool m_hasChosenPolicy = false;
    /// Whether to send m_friendPolicy again after the next login. True if the user has changed it here since
    /// the connection was last lost: then it's newer than any value from other devices.
    bool m_mustResendPolicy = false;
    /// Whether the user has entered a space since the login. False again after the session with the server
    /// was lost.
    bool m_isInSpace = false;
    /// True after the session with the server was lost, until the friend list arrives after the next login.
    /// Meanwhile, the friend service's cache is empty, so FindFriend() searches m_friends instead.
    bool m_isSessionLost = false;
    /// Number of the latest search for players. Used to ignore responses to earlier searches.
    int m_latestSearchNumber = 0;
};

}  // namespace Hotfix
