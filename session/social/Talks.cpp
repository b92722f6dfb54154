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

Partner PartnerOf(const Records::ChatMessageInfo& message, bool isOwn) {
    if (message.Type == Records::MessageType::Channel) return {0, message.ToChannelId};
    return {isOwn ? message.ToUserRoleId : message.FromRoleId, ""};
}

bool HasChannels() {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return !space || space->channel.show;
}

}  // namespace

void Talks::OnCreated() {
    engine::MessageBus::Get().Subscribe(MetaCore::Message::Type::InternalCoreEvent,
                                        {this, &Talks::OnCoreEvent}, true);
    const auto service = MessageService();
    service->MessageReceiveEvent() += {this, [this](const auto& news) { Receive(*news); }};
    service->EnterChannelEvent() += {this, [this](const auto& channel) {
                                         AddChannel(*channel);
                                         SortAndNotify();
                                     }};
    service->LeaveChannelEvent() +=
        {this, [this](const auto& channel) { RemoveChannel(channel->ChannelId); }};
    GetComponent<Contacts>()->onChanged += {this, &Talks::UpdateNames};
}

// ---- Login and connection

void Talks::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) {
        if (std::exchange(m_isIn, true)) return FetchChannels();
        if (std::exchange(m_hasBegun, true)) return FetchMissed();
        FetchChannels();
        FetchTalks();
    } else if (event->type == CoreEventType::ReconnectSussess) {
        if (m_isIn) FetchMissed();
    } else if (event->type == CoreEventType::LoginSuccessed || event->type == CoreEventType::Disconnected) {
        m_isIn = false;
    }
}

void Talks::FetchMissed() {
    // The server doesn't confirm read marks, so send all of them again.
    for (const auto& [role, time] : m_read)
        MessageService()->MarkC2CMessageAsReadByTimeStamp(role, static_cast<int64_t>(time));
    MessageService()->PullC2COfflineMessage();
    FetchTalks();
    FetchChannels();
    for (const auto& [partner, talk] : m_open) talk->OnReconnected();
}

void Talks::FetchTalks() {
    const auto take = [this](int32_t status, const std::shared_ptr<Records::ChatRecordList>& list) {
        if (status != 0 || !list) return;
        m_isKnown = true;
        if (!list->RecordList) return SortAndNotify();
        for (const auto& record : *list->RecordList) {
            if (!record->LastMsg) continue;
            const auto last = ChatLine::From(*record->LastMsg);
            const Partner partner = PartnerOf(*record->LastMsg, last->isOwn);
            m_names[partner.role] = last->isOwn ? record->LastMsg->ToUserRoleName : last->name;
            Talk& talk = FindOrAdd(partner);
            if (!talk.last || talk.last->time <= last->time) talk.last = last;
            const auto read = m_read.find(partner.role);
            const bool isRead = read != m_read.end() && read->second >= last->time;
            talk.unread = isRead ? 0 : record->UnReadMsgCount;
        }
        SortAndNotify();
    };
    MessageService()->GetC2CRecordList({this, take});
}

// ---- Channels

void Talks::FetchChannels() {
    const auto takeWorlds = [this](int32_t, const std::shared_ptr<Records::ChannelList>& list) {
        if (!list || !list->Channels) return;
        for (const auto& channel : *list->Channels) m_worldChannels.insert(channel->ChannelId);
    };
    MessageService()->GetSystemChannelList({this, takeWorlds});
    const auto take = [this](int32_t status, const std::shared_ptr<Records::ChannelList>& list) {
        if (status != 0 || !list) return;
        std::set<std::string> known;
        if (list->Channels) {
            for (const auto& channel : *list->Channels) {
                known.insert(channel->ChannelId);
                AddChannel(*channel);
            }
        }
        std::erase_if(m_list, [&](const auto& talk) {
            return talk->partner.IsChannel() && !(HasChannels() && known.contains(talk->partner.channel));
        });
        SortAndNotify();
    };
    MessageService()->GetChannelList({this, take});
}

void Talks::AddChannel(const Records::ChannelBaseInfo& channel) {
    const Partner partner{0, channel.ChannelId};
    if (!HasChannels() || !partner.IsChannel()) return;
    Talk& talk = FindOrAdd(partner);
    talk.name = channel.Name;
    const auto take = [this, partner](int32_t status, const std::shared_ptr<Records::ChatMessageList>& list) {
        if (status == 0 && list && list->Messages && Find(partner))
            UpdateLastLine(partner, ChatLine::From(*list->Messages->back()));
    };
    MessageService()->GetChannelHistoryMessage(partner.channel, 1, 0, {this, take});
}

void Talks::RemoveChannel(const std::string& id) {
    std::erase_if(m_list,
                  [&](const auto& talk) { return talk->partner.channel == id && talk->partner.IsChannel(); });
    SortAndNotify();
}

void Talks::LeaveChannel(const Partner& channel) {
    const auto answer = [this, id = channel.channel](int32_t status) {
        if (status != 0) return UI::Utils::ShowTips("friend_fails");
        RemoveChannel(id);
        UI::Utils::ShowTips("talk_left");
    };
    MessageService()->LeaveChannel(channel.channel, {this, answer});
}

int64_t Talks::BanSecondsLeft() const { return MetaCore::NetworkManager::Instance()->unForbidTime; }

// ---- Messages

std::shared_ptr<Conversation> Talks::Open(const Partner& partner) {
    std::erase_if(m_open, [](const auto& open) {
        return open.second.use_count() == 1 && !open.second->HasUnsentMessages();
    });
    std::shared_ptr<Conversation>& talk = m_open[partner];
    if (!talk) talk = std::make_shared<Conversation>(partner, *this);
    // If no page was using this conversation, go back to its newest lines: the last page may have left it at
    // older ones.
    if (talk.use_count() == 1) talk->GoToNewest();
    return talk;
}

void Talks::Receive(const Records::ChatMessageList& news) {
    if (!m_isIn || !news.Messages) return;
    for (const auto& message : *news.Messages) {
        const auto line = ChatLine::From(*message);
        const Partner partner = PartnerOf(*message, line->isOwn);
        if (!partner.IsChannel()) {
            m_names[partner.role] = line->isOwn ? message->ToUserRoleName : line->name;
            Talk& talk = FindOrAdd(partner);
            talk.name = DisplayName(partner.role);
            // Only count and announce new messages: after a reconnect, the server sends unread ones again.
            const bool isNew = !talk.last || talk.last->time < line->time;
            if (isNew && !line->isOwn) {
                ++talk.unread;
                if (m_seen != partner) Announce(line);
            }
        }
        UpdateLastLine(partner, line);
        if (const auto open = m_open.find(partner); open != m_open.end())
            std::shared_ptr(open->second)->Add(line);
    }
}

void Talks::UpdateLastLine(const Partner& partner, const std::shared_ptr<ChatLine>& line) {
    const auto talk = Find(partner);
    // If the chat isn't in the list, it's new. Fetch the list again, which also contains the partner's name.
    if (!talk && !partner.IsChannel()) FetchTalks();
    if (!talk || (talk->last && line->time <= talk->last->time)) return;
    talk->last = line;
    // Channels keep their place in the list, so there's no need to sort it for each line of a busy channel.
    partner.IsChannel() ? onChanged.Raise() : SortAndNotify();
}

void Talks::MarkRead(uint64_t role, uint64_t time) {
    const auto talk = Find({role, ""});
    if (talk && talk->unread == 0) return;
    uint64_t& read = m_read[role];
    if (time <= read) return;
    read = time;
    MessageService()->MarkC2CMessageAsReadByTimeStamp(role, static_cast<int64_t>(time));
    if (!talk || !talk->last || time < talk->last->time) return;
    talk->unread = 0;
    SortAndNotify();
}

/// Adds `line` to the next toast, unless its author's previous line is less than `Pause` seconds old.
void Talks::Announce(const std::shared_ptr<ChatLine>& line) {
    constexpr double Pause = 2;
    const double now = engine::Now();
    const auto [last, isFirst] = m_heard.try_emplace(line->from, now);
    const double before = std::exchange(last->second, now);
    if (!isFirst && now - before < Pause) return;
    m_newLines.push_back(line);
    if (!m_telling.Running()) m_telling = StartTask(ShowToast());
}

engine::Task<> Talks::ShowToast() {
    constexpr double Moment = 0.2;
    co_await engine::Seconds(Moment);
    std::vector<std::shared_ptr<ChatLine>> newLines = std::exchange(m_newLines, {});
    std::erase_if(newLines, [this](const auto& line) { return m_seen == Partner{line->from, ""}; });
    std::vector<std::string> names;
    for (const auto& line : newLines) names.push_back(DisplayName(line->from));
    if (newLines.empty()) co_return;
    if (newLines.size() > 1) {
        UI::Utils::ShowTips("talk_news_from_many", ToastText(names));
        co_return;
    }
    constexpr size_t Room = 36;
    const ChatLine& line = *newLines.front();
    const std::string text =
        line.voice.empty() ? ToastText(line.text, Room) : MetaCore::Localization::Get("talk_voice");
    UI::Utils::ShowTips("talk_news", ToastText(names), text);
}

// ---- The list

std::shared_ptr<Talk> Talks::Find(const Partner& partner) const {
    const auto found =
        std::ranges::find_if(m_list, [&](const auto& talk) { return talk->partner == partner; });
    return found == m_list.end() ? nullptr : *found;
}

Talk& Talks::FindOrAdd(const Partner& partner) {
    if (const auto known = Find(partner)) return *known;
    m_list.push_back(std::make_shared<Talk>(Talk{.partner = partner, .name = DisplayName(partner.role)}));
    return *m_list.back();
}

std::string Talks::DisplayName(uint64_t role) const {
    const std::string called = GetComponent<Contacts>()->DisplayName(role);
    const auto own = m_names.find(role);
    return !called.empty() || own == m_names.end() ? called : own->second;
}

void Talks::UpdateNames() {
    // Store the friends' own names, which are shown again when the friendship ends.
    for (const auto& known : GetComponent<Contacts>()->Friends()) m_names[known->RoleId] = known->UserName;
    for (const auto& talk : m_list)
        if (!talk->partner.IsChannel()) talk->name = DisplayName(talk->partner.role);
    onChanged.Raise();
}

void Talks::SortAndNotify() {
    const auto rank = [this](const Talk& talk) {
        const bool isWorld = m_worldChannels.contains(talk.partner.channel);
        return talk.partner.IsChannel() ? std::pair(isWorld ? 0 : 1, uint64_t(0))
                                        : std::pair(2, talk.last ? ~talk.last->time : 0);
    };
    std::ranges::sort(m_list, [&](const auto& one, const auto& other) {
        const auto first = rank(*one), second = rank(*other);
        return first != second ? first < second : one->partner < other->partner;
    });
    m_unread = 0;
    for (const auto& talk : m_list) m_unread += talk->unread;
    onChanged.Raise();
}

}  // namespace Hotfix
