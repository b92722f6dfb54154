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

/// Whom the user knows: friends, those who ask to become one, and those whom the user has asked.
///
/// Asks the world once after each login, and hears of every change from then on. It tells the user by a toast
/// of requests and answers. In a space without friends it knows them, and shows none.
class Contacts : public engine::Component {
public:
    using Friend = std::shared_ptr<Records::FriendInfo>;
    using Request = std::shared_ptr<Records::FriendRequestInfo>;
    using Found = std::vector<std::shared_ptr<Records::QueryUserInfo>>;

    /// Letters of a note.
    static constexpr size_t LongestNote = 30;

    enum class Relation { Stranger, Asked, Asks, Friend };
    /// Who may become a friend: after the user's yes, anybody, nobody.
    enum class Openness { AfterConsent, Everybody, Nobody };

    /// Whether the present space shows friends.
    static bool AreOffered();

    /// Friends, requests, or what is known of one of them.
    engine::Event<> onChanged;

    /// False before the first list of friends has come.
    bool IsKnown() const { return m_knownFriends.has_value(); }
    /// Those who are online first, then by name.
    const std::vector<Friend>& Friends() const { return m_friends; }
    /// Received, and not answered yet; the newest first.
    const std::vector<Request>& Requests() const { return m_requests; }
    Relation RelationTo(uint64_t role) const;
    engine::Maybe<const Records::FriendInfo> FindFriend(uint64_t role) const;
    /// A friend as the user calls them: by the note, else by the name. The empty text for all others.
    std::string NameOf(uint64_t role) const;

    // Each tells by a toast when it fails.

    /// Accepts, when a request from there waits.
    void Ask(uint64_t role, const std::string& name);
    void Answer(uint64_t role, bool accepts);
    void Remove(uint64_t role);
    void SetNote(uint64_t role, const std::string& note);

    /// Those whose names contain the text; no list, and no toast, after a failure. Only the last question is
    /// answered.
    void Find(const std::string& part, std::function<void(const std::optional<Found>&)> show);

    Openness GetOpenness() const { return m_openness; }
    void SetOpenness(Openness openness);

    void OnCreated() override;
    /// The marks over friends' heads stand in the scene, and go.
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Contacts, (engine::Component), (), (), ())

private:
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void Begin();
    /// Which requests of the user's own still wait.
    void AskForSent();
    void AskForOpenness();
    void OnAnswered(const Records::FriendRequestResponseUpd& answer);

    // Take over what the service knows by now, and tell who is new.
    void TakeFriends();
    void TakeRequests();
    void Sort();

    std::vector<Friend> m_friends;
    std::vector<Request> m_requests;
    /// None before the first list: who is in it isn't new.
    std::optional<std::set<uint64_t>> m_knownFriends, m_knownRequests;
    /// Asked in vain, though the service still has them among those who were asked.
    std::set<uint64_t> m_free;
    Openness m_openness = Openness::AfterConsent;
    /// The server has said which one holds. The line may have broken before.
    bool m_knowsOpenness = false;
    /// The user has chosen it since the login.
    bool m_hasChosen = false;
    /// And since the line was last lost, so that no other device has chosen later.
    bool m_isNewest = false;
    bool m_isIn = false;
    /// The session is lost, and the service knows nobody until the next one has brought its list.
    bool m_isLost = false;
    int m_questions = 0;
};

}  // namespace Hotfix
