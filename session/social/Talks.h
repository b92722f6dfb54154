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

/// An entry of the list of talks.
struct Talk {
    Partner partner;
    std::string name;
    /// None when nothing was ever said.
    std::shared_ptr<Line> last;
    int unread = 0;
};

/// All that the user writes with others: private talks, and the channels of the world and of the space.
///
/// Asks for them once after each login, and after a broken line for what came meanwhile. Tells of new private
/// messages by a toast, once for many, unless their talk is in sight.
class Talks : public engine::Component {
public:
    /// The list, or one of its entries.
    engine::Event<> onChanged;

    /// False before the world has told of private talks.
    bool IsKnown() const { return m_isKnown; }
    /// Channels first, the world's before the space's; then the talk in which somebody spoke last.
    const std::vector<std::shared_ptr<Talk>>& List() const { return m_list; }
    /// Private messages.
    int Unread() const { return m_unread; }
    /// A friend as the user calls them, others by their own names; empty for who never was in a list.
    std::string NameOf(uint64_t role) const;

    /// Whether everybody in the world reads that channel, and not only who is in the space.
    bool IsWorlds(const Partner& partner) const { return m_worldChannels.contains(partner.channel); }
    /// Begins or goes on. The same one for as long as somebody holds it.
    std::shared_ptr<Conversation> Open(const Partner& partner);
    /// The talk that the user looks at; none when there is none.
    void SetSeen(std::optional<Partner> seen) { m_seen = std::move(seen); }
    /// Until the user enters a space again.
    void Leave(const Partner& channel);

    /// Seconds for which the user may not speak in channels; 0 without a ban.
    int64_t BannedFor() const;

    // --- For conversations

    /// The newest line with that partner.
    void Hear(const Partner& partner, const std::shared_ptr<Line>& line);
    /// What that role wrote until then.
    void MarkRead(uint64_t role, uint64_t time);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Talks, (engine::Component), (), (), ())

private:
    using CoreEvent = Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void CatchUp();
    void AskForTalks();
    void AskForChannels();

    void Receive(const Records::ChatMessageList& news);
    std::shared_ptr<Talk> Find(const Partner& partner) const;
    Talk& FindOrAdd(const Partner& partner);
    void AddChannel(const Records::ChannelBaseInfo& channel);
    void RemoveChannel(const std::string& id);
    void Rename();
    void Changed();

    void Announce(const std::shared_ptr<Line>& line);
    engine::Task<> Tell();

    std::vector<std::shared_ptr<Talk>> m_list;
    bool m_isKnown = false;
    int m_unread = 0;
    std::optional<Partner> m_seen;
    /// Some windows have, and those with lines that wait to be sent.
    std::map<Partner, std::shared_ptr<Conversation>> m_open;
    /// The others' own names, by role.
    std::map<uint64_t, std::string> m_names;
    /// Until when the user has read what a role wrote.
    std::map<uint64_t, uint64_t> m_read;
    std::set<std::string> m_worldChannels;
    /// A lost session ends the one, and not the other.
    bool m_isIn = false, m_hasBegun = false;

    /// Who wrote something that the next toast tells, and when each was last heard.
    std::vector<std::shared_ptr<Line>> m_news;
    std::map<uint64_t, double> m_heard;
    engine::TaskHandle m_telling;
};

}  // namespace Hotfix
