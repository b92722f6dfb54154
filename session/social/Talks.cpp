#include "session/social/Talks.h"

#include <algorithm>

#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/SpaceConfig.h"
#include "client/core/session/NetworkManager.h"
#include "client/ui/Utils.h"
#include "engine/scene/Application.h"
#include "session/social/PlainText.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using MetaCore::Message::CoreEventType;

namespace {

/// Returns the other side of the chat to which `message` belongs. `isOwn`: whether the user has written it.
Partner PartnerOf(const Records::ChatMessageInfo& message, bool isOwn) {
    if (message.Type == Records::MessageType::Channel) return {.channelId = message.ToChannelId};
    return {.playerId = isOwn ? message.ToUserRoleId : message.FromRoleId};
}

/// Returns whether the current space shows channels.
bool HasChannels() {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return !space || space->channel.show;
}

}  // namespace

void Talks::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &Talks::OnCoreEvent}, engine::Immediately);
    const auto service = MessageService();
    service->MessageReceiveEvent() += {this, [this](const auto& messages) { Receive(*messages); }};
    const auto onChannelEntered = [this](const auto& channel) {
        AddChannel(*channel);
        SortAndNotify();
    };
    service->EnterChannelEvent() += {this, onChannelEntered};
    service->LeaveChannelEvent() +=
        {this, [this](const auto& channel) { RemoveChannel(channel->ChannelId); }};
    GetComponent<Contacts>()->onChanged += {this, &Talks::UpdateNames};
}

// ---- Login and connection

void Talks::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) {
        OnSpaceEntered();
    } else if (event->type == CoreEventType::ReconnectSussess) {
        // Outside a space, there's nothing to do yet: OnSpaceEntered() will fetch everything.
        if (m_isInSpace) FetchMissed();
    } else if (event->type == CoreEventType::LoginSuccessed || event->type == CoreEventType::Disconnected) {
        // The previous session with the server is over.
        m_isInSpace = false;
    }
}

void Talks::OnSpaceEntered() {
    // m_isInSpace is only reset when the session with the server ends. So if it's still true, the user has
    // come directly from another space.
    const bool hasChangedSpace = m_isInSpace;
    const bool isBackAfterLostSession = !m_isInSpace && m_hasEnteredSpace;
    m_isInSpace = true;
    m_hasEnteredSpace = true;

    if (hasChangedSpace) {
        // The private chats needn't be fetched again: they are the same in all spaces.
        FetchChannels();
    } else if (isBackAfterLostSession) {
        FetchMissed();
    } else {
        // This is the first space since the sign-in.
        FetchChannels();
        FetchTalks();
    }
}

/// Fetches the chats and messages that were missed while the connection was lost.
void Talks::FetchMissed() {
    // Tell the server again up to where the user has read each private chat: it doesn't confirm this, so
    // earlier marks may have been lost.
    for (const auto& [playerId, time] : m_readUntil)
        MessageService()->MarkC2CMessageAsReadByTimeStamp(playerId, static_cast<int64_t>(time));
    MessageService()->PullC2COfflineMessage();
    FetchTalks();
    FetchChannels();
    for (const auto& [partner, conversation] : m_conversations) conversation->OnReconnected();
}

/// Requests the list of private chats, and updates their entries.
void Talks::FetchTalks() {
    const auto onResponse = [this](int32_t status, const std::shared_ptr<Records::ChatRecordList>& list) {
        if (status != 0 || !list) return;
        m_isLoaded = true;
        if (list->RecordList)
            for (const auto& record : *list->RecordList) UpdateTalk(*record);
        SortAndNotify();
    };
    MessageService()->GetC2CRecordList({this, onResponse});
}

/// Updates the entry for the private chat that `record` describes.
void Talks::UpdateTalk(const Records::ChatRecord& record) {
    if (!record.LastMsg) return;
    const auto last = ChatLine::From(*record.LastMsg);
    const Partner partner = PartnerOf(*record.LastMsg, last->isOwn);
    m_playerNames[partner.playerId] = last->isOwn ? record.LastMsg->ToUserRoleName : last->name;

    // A later message may have arrived since the server sent the list.
    Talk& talk = FindOrAdd(partner);
    if (!talk.last || talk.last->time <= last->time) talk.last = last;

    // The server may not know yet that the user has read these messages.
    const auto readUntil = m_readUntil.find(partner.playerId);
    const bool isRead = readUntil != m_readUntil.end() && readUntil->second >= last->time;
    talk.unread = isRead ? 0 : record.UnReadMsgCount;
}

// ---- Channels

/// Requests the ids of the world's channels, and all channels that the user is in.
void Talks::FetchChannels() {
    const auto onWorldChannels = [this](int32_t, const std::shared_ptr<Records::ChannelList>& list) {
        if (!list || !list->Channels) return;
        for (const auto& channel : *list->Channels) m_worldChannels.insert(channel->ChannelId);
    };
    MessageService()->GetSystemChannelList({this, onWorldChannels});

    const auto onJoinedChannels = [this](int32_t status, const std::shared_ptr<Records::ChannelList>& list) {
        if (status == 0 && list) UpdateChannels(*list);
    };
    MessageService()->GetChannelList({this, onJoinedChannels});
}

/// Updates the entries for channels. `joined`: the channels that the user is in.
void Talks::UpdateChannels(const Records::ChannelList& joined) {
    std::set<std::string> joinedIds;
    if (joined.Channels) {
        for (const auto& channel : *joined.Channels) {
            joinedIds.insert(channel->ChannelId);
            AddChannel(*channel);
        }
    }

    std::erase_if(m_list, [&](const auto& talk) {
        if (!talk->partner.IsChannel()) return false;
        const bool isShown = HasChannels() && joinedIds.contains(talk->partner.channelId);
        return !isShown;
    });
    SortAndNotify();
}

/// Adds the channel to the list, unless the space doesn't show channels. The caller has to sort the list.
void Talks::AddChannel(const Records::ChannelBaseInfo& channel) {
    const Partner partner{.channelId = channel.ChannelId};
    // Ignore a channel without an id: Partner would take it for a player.
    if (!HasChannels() || !partner.IsChannel()) return;
    Talk& talk = FindOrAdd(partner);
    talk.name = channel.Name;

    // Fetch the channel's newest message for the list of chats.
    const auto onNewest = [this, partner](int32_t status,
                                          const std::shared_ptr<Records::ChatMessageList>& list) {
        // The user may have left the channel meanwhile. If there are no messages, `Messages` is std::nullopt.
        if (status == 0 && list && list->Messages && Find(partner))
            UpdateLastLine(partner, ChatLine::From(*list->Messages->back()));
    };
    constexpr int32_t Count = 1;
    constexpr int64_t NoTimeLimit = 0;
    MessageService()->GetChannelHistoryMessage(partner.channelId, Count, NoTimeLimit, {this, onNewest});
}

void Talks::RemoveChannel(const std::string& id) {
    std::erase_if(
        m_list, [&](const auto& talk) { return talk->partner.channelId == id && talk->partner.IsChannel(); });
    SortAndNotify();
}

void Talks::LeaveChannel(const Partner& channel) {
    const auto onResponse = [this, id = channel.channelId](int32_t status) {
        if (status != 0) {
            UI::Utils::ShowTips("friend_fails");
            return;
        }
        RemoveChannel(id);
        UI::Utils::ShowTips("talk_left");
    };
    MessageService()->LeaveChannel(channel.channelId, {this, onResponse});
}

int64_t Talks::BanSecondsLeft() const { return MetaCore::NetworkManager::Instance()->unForbidTime; }

// ---- Messages

std::shared_ptr<Conversation> Talks::Open(const Partner& partner) {
    // m_conversations holds each conversation once. Without another holder, no page shows it.
    const auto isUnused = [](const std::shared_ptr<Conversation>& one) { return one.use_count() == 1; };
    std::erase_if(m_conversations, [&](const auto& entry) {
        return isUnused(entry.second) && !entry.second->HasUnsentMessages();
    });

    std::shared_ptr<Conversation>& conversation = m_conversations[partner];
    if (!conversation) conversation = std::make_shared<Conversation>(partner, *this);
    // The last page that showed this conversation may have left it at older lines.
    if (isUnused(conversation)) conversation->GoToNewest();
    return conversation;
}

/// Handles new messages from the server.
void Talks::Receive(const Records::ChatMessageList& messages) {
    // Earlier messages don't matter: OnSpaceEntered() fetches the chats.
    if (!m_isInSpace || !messages.Messages) return;
    for (const auto& message : *messages.Messages) {
        const auto line = ChatLine::From(*message);
        const Partner partner = PartnerOf(*message, line->isOwn);
        if (!partner.IsChannel()) ReceivePrivate(*message, partner, line);
        UpdateLastLine(partner, line);

        const auto found = m_conversations.find(partner);
        if (found != m_conversations.end()) {
            // Hold the conversation: its event handlers may call Open(), which removes unused ones.
            const std::shared_ptr<Conversation> conversation = found->second;
            conversation->Add(line);
        }
    }
}

/// Counts and announces a private message, if it's new. `line` is the message as chats show it.
void Talks::ReceivePrivate(const Records::ChatMessageInfo& message, const Partner& partner,
                           const std::shared_ptr<ChatLine>& line) {
    m_playerNames[partner.playerId] = line->isOwn ? message.ToUserRoleName : line->name;
    Talk& talk = FindOrAdd(partner);
    talk.name = DisplayName(partner.playerId);

    // Only count and announce new messages: after a reconnect, the server sends unread ones again.
    const bool isNew = !talk.last || talk.last->time < line->time;
    if (!isNew || line->isOwn) return;
    ++talk.unread;
    // The user needs no toast for the chat that they are looking at. TalkPage marks the message as read.
    if (m_shownPartner != partner) Announce(line);
}

void Talks::UpdateLastLine(const Partner& partner, const std::shared_ptr<ChatLine>& line) {
    const auto talk = Find(partner);
    if (!talk) {
        // The chat is new. Fetch the list again, which also contains the partner's name.
        if (!partner.IsChannel()) FetchTalks();
        return;
    }

    const bool isLater = !talk->last || line->time > talk->last->time;
    if (!isLater) return;
    talk->last = line;
    // Channels keep their place in the list, so there's no need to sort it for each line of a busy channel.
    if (partner.IsChannel())
        onChanged.Raise();
    else
        SortAndNotify();
}

void Talks::MarkRead(uint64_t playerId, uint64_t time) {
    const auto talk = Find({.playerId = playerId});
    // Before the list of chats has arrived, `talk` may be null, and there may be unread messages.
    const bool isAllRead = talk && talk->unread == 0;
    if (isAllRead) return;

    uint64_t& readUntil = m_readUntil[playerId];
    if (time <= readUntil) return;
    readUntil = time;
    MessageService()->MarkC2CMessageAsReadByTimeStamp(playerId, static_cast<int64_t>(time));

    const bool includesLast = talk && talk->last && time >= talk->last->time;
    if (!includesLast) return;
    talk->unread = 0;
    SortAndNotify();
}

/// Adds `line` to the next toast. If a player writes several lines, one soon after the other, only announces
/// the first of them.
void Talks::Announce(const std::shared_ptr<ChatLine>& line) {
    constexpr double Pause = 2;
    const double now = engine::Now();
    const auto [lastWritten, isFirst] = m_lastWrittenAt.try_emplace(line->from, now);
    const bool isSoonAfter = !isFirst && now - lastWritten->second < Pause;
    lastWritten->second = now;
    if (isSoonAfter) return;

    m_newLines.push_back(line);
    if (!m_toastTask.Running()) m_toastTask = StartTask(ShowToast());
}

/// Shows a toast that announces `m_newLines`.
engine::Task<> Talks::ShowToast() {
    // Wait a moment for other new lines, to announce them in the same toast.
    constexpr double Moment = 0.2;
    co_await engine::Seconds(Moment);
    std::vector<std::shared_ptr<ChatLine>> newLines = std::exchange(m_newLines, {});
    // The user may have opened one of these chats meanwhile.
    std::erase_if(newLines,
                  [this](const auto& line) { return m_shownPartner == Partner{.playerId = line->from}; });
    if (newLines.empty()) co_return;

    std::vector<std::string> names;
    for (const auto& line : newLines) names.push_back(DisplayName(line->from));
    if (newLines.size() > 1) {
        UI::Utils::ShowTips("talk_news_from_many", ToastText(names));
        co_return;
    }

    constexpr size_t MaxColumns = 36;
    const ChatLine& line = *newLines.front();
    const std::string text =
        line.voice.empty() ? ToastText(line.text, MaxColumns) : MetaCore::Localization::Get("talk_voice");
    UI::Utils::ShowTips("talk_news", ToastText(names), text);
}

// ---- The list

std::shared_ptr<Talk> Talks::Find(const Partner& partner) const {
    const auto found =
        std::ranges::find_if(m_list, [&](const auto& talk) { return talk->partner == partner; });
    return found == m_list.end() ? nullptr : *found;
}

Talk& Talks::FindOrAdd(const Partner& partner) {
    if (const auto talk = Find(partner)) return *talk;
    m_list.push_back(std::make_shared<Talk>(Talk{.partner = partner, .name = DisplayName(partner.playerId)}));
    return *m_list.back();
}

std::string Talks::DisplayName(uint64_t playerId) const {
    const std::string friendName = GetComponent<Contacts>()->DisplayName(playerId);
    if (!friendName.empty()) return friendName;
    const auto ownName = m_playerNames.find(playerId);
    return ownName == m_playerNames.end() ? "" : ownName->second;
}

/// Called when the user's friends, or the notes about them, have changed.
void Talks::UpdateNames() {
    // Remember the friends' own names: when a friendship has ended, Contacts no longer knows them.
    for (const auto& friendInfo : GetComponent<Contacts>()->Friends())
        m_playerNames[friendInfo->RoleId] = friendInfo->UserName;
    for (const auto& talk : m_list)
        if (!talk->partner.IsChannel()) talk->name = DisplayName(talk->partner.playerId);
    onChanged.Raise();
}

void Talks::SortAndNotify() {
    // Returns the place of a chat in the list: its group, and its place in the group. Lower values come
    // first.
    const auto rank = [this](const Talk& talk) {
        enum Group { WorldChannel, SpaceChannel, PrivateChat };
        if (talk.partner.IsChannel())
            return std::pair(IsWorldChannel(talk.partner) ? WorldChannel : SpaceChannel, uint64_t(0));
        // Reverse the order of the times, so that the latest chat comes first. New chats without messages
        // come before it.
        const uint64_t place = talk.last ? ~talk.last->time : 0;
        return std::pair(PrivateChat, place);
    };
    std::ranges::sort(m_list, [&](const auto& one, const auto& other) {
        const auto rankOfOne = rank(*one), rankOfOther = rank(*other);
        return rankOfOne != rankOfOther ? rankOfOne < rankOfOther : one->partner < other->partner;
    });

    m_unread = 0;
    for (const auto& talk : m_list) m_unread += talk->unread;
    onChanged.Raise();
}

}  // namespace Hotfix
