#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "client/core/CoreEvent.h"
#include "engine/scene/SceneObject.h"
#include "session/social/Contacts.h"
#include "session/social/Conversation.h"

namespace Hotfix {

/// An entry in the list of chats: a channel, or a private chat with a player.
struct Talk {
    Partner partner;
    std::string name;
    /// The newest message; null if there is none.
    std::shared_ptr<ChatLine> last;
    int unread = 0;
};

/// The user's private chats, and the channels of the world and of the current space.
///
/// Fetches them after each login, and after a lost connection also the messages that were missed. Toasts
/// announce new private messages, several in one toast, except those in the chat that the user is looking at.
class Talks : public engine::Component {
public:
    /// Raised when the list of chats or one of its entries has changed.
    engine::Event<> onChanged;

    /// Returns false until the list of private chats has arrived.
    bool IsLoaded() const { return m_isLoaded; }
    /// Returns all chats: first the channels of the world, then those of the current space, then the private
    /// chats, of which the one with the latest message comes first.
    const std::vector<std::shared_ptr<Talk>>& List() const { return m_list; }
    /// Returns the number of unread private messages.
    int UnreadCount() const { return m_unread; }
    /// Returns the user's note for a friend, else the player's own name. Empty if the player has never been
    /// in the list of friends or chats.
    std::string DisplayName(uint64_t playerId) const;

    /// Returns whether `partner` is a channel of the whole world, not of a single space.
    bool IsWorldChannel(const Partner& partner) const { return m_worldChannels.contains(partner.channelId); }
    /// Returns the conversation with `partner`, and creates it if necessary. The object stays the same while
    /// a caller holds it, and while it has a draft or unsent lines.
    std::shared_ptr<Conversation> Open(const Partner& partner);
    /// Sets whose chat the user is looking at; std::nullopt if there is none.
    void SetShownPartner(std::optional<Partner> partner) { m_shownPartner = std::move(partner); }
    /// Leaves `channel` until the user enters a space again.
    void LeaveChannel(const Partner& channel);

    /// Returns for how many more seconds the user is banned from writing in channels; 0 without a ban.
    int64_t BanSecondsLeft() const;

    // --- Called by Conversation

    /// Makes `line` the last message of the chat with `partner` in the list of chats, unless that chat has a
    /// later one.
    void UpdateLastLine(const Partner& partner, const std::shared_ptr<ChatLine>& line);
    /// Marks everything that `playerId` wrote up to `time` as read, here and on the server.
    void MarkRead(uint64_t playerId, uint64_t time);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Talks, (engine::Component), (), (), ())

private:
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void OnSpaceEntered();
    void FetchMissed();
    void FetchTalks();
    void UpdateTalk(const Records::ChatRecord& record);
    void FetchChannels();
    void UpdateChannels(const Records::ChannelList& joined);

    void Receive(const Records::ChatMessageList& messages);
    void ReceivePrivate(const Records::ChatMessageInfo& message, const Partner& partner,
                        const std::shared_ptr<ChatLine>& line);
    std::shared_ptr<Talk> Find(const Partner& partner) const;
    Talk& FindOrAdd(const Partner& partner);
    void AddChannel(const Records::ChannelBaseInfo& channel);
    void RemoveChannel(const std::string& id);
    void UpdateNames();
    void SortAndNotify();

    void Announce(const std::shared_ptr<ChatLine>& line);
    engine::Task<> ShowToast();

    std::vector<std::shared_ptr<Talk>> m_list;
    bool m_isLoaded = false;
    int m_unread = 0;
    /// The partner in the chat that the user is looking at.
    std::optional<Partner> m_shownPartner;
    /// The conversations that a page shows, and those with a draft or unsent lines. Open() removes others.
    std::map<Partner, std::shared_ptr<Conversation>> m_conversations;
    /// Names that the players have chosen for themselves, by player id. Shown for players without a note by
    /// the user.
    std::map<uint64_t, std::string> m_playerNames;
    /// The time up to which the user has read a player's messages, by player id.
    std::map<uint64_t, uint64_t> m_readUntil;
    std::set<std::string> m_worldChannels;
    /// `m_isInSpace`: whether the user is in a space; false after the session with the server was lost.
    /// `m_hasEnteredSpace`: whether the user has been in a space since the sign-in; stays true if the session
    /// is lost.
    bool m_isInSpace = false, m_hasEnteredSpace = false;

    /// `m_newLines`: the lines that the next toast announces. `m_lastWrittenAt`: the engine::Now() at which
    /// each player last wrote, by player id.
    std::vector<std::shared_ptr<ChatLine>> m_newLines;
    std::map<uint64_t, double> m_lastWrittenAt;
    engine::TaskHandle m_toastTask;
};

}  // namespace Hotfix
