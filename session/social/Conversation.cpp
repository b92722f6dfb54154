#include "session/social/Conversation.h"

#include <algorithm>
#include <cmath>

#include "client/core/session/NetworkManager.h"
#include "client/framework/ServiceManager.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IWorldService.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/audio/AudioClip.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "session/social/PlainText.h"
#include "session/social/Talks.h"

namespace Hotfix {

using Records::MessageContentType;
using Telvo::APPFramework::ServiceManager;
using Telvo::Zuzi::QEL::MetaCore::NetworkManager;
using Telvo::Zuzi::QEL::World::Protocol::IMessageService;
using Telvo::Zuzi::QEL::World::Protocol::IWorldService;

namespace {

constexpr int Rate = 16'000;

/// Compares by time, then by id. Among lines of the same time, the user's new lines, which have no id (0),
/// come last.
bool IsBefore(const ChatLine& one, const ChatLine& other) {
    return std::pair(one.time, one.id - 1) < std::pair(other.time, other.id - 1);
}

bool Precedes(const std::shared_ptr<ChatLine>& one, const std::shared_ptr<ChatLine>& other) {
    return IsBefore(*one, *other);
}

auto FindPosition(Conversation::Lines& run, const ChatLine& line) {
    return std::ranges::lower_bound(run, line, IsBefore,
                                    [](const auto& each) -> const ChatLine& { return *each; });
}

}  // namespace

std::shared_ptr<IMessageService> MessageService() { return ServiceManager::Get<IMessageService>(); }

std::shared_ptr<ChatLine> ChatLine::From(const Records::ChatMessageInfo& message) {
    const auto me = ServiceManager::Get<IWorldService>()->GetCurrentPlayer();
    const bool isVoice = message.ContentType == MessageContentType::Voic;
    constexpr size_t LongestName = 64;
    const std::string& text = message.SimpleText.empty() ? message.RichText : message.SimpleText;
    return std::make_shared<ChatLine>(ChatLine{
        .id = message.Id,
        .time = message.Timestamp,
        .from = message.FromRoleId,
        .name =
            OneLine(message.FromRoleName.empty() ? message.FromCustom : message.FromRoleName, LongestName),
        .isOwn = me && me->Id == message.FromRoleId,
        .text = isVoice ? "" : OneLine(text, Conversation::LongestMessage),
        .voice = isVoice ? message.SimpleText : "",
        .seconds = isVoice ? engine::ParseFloat(message.RichText).value_or(0) : 0});
}

/// The local file of a voice message, which is needed until the message has been sent. The destructor deletes
/// the file.
class Conversation::Recording {
public:
    explicit Recording(std::span<const int16_t> samples) : path(NextPath()) {
        std::vector<float> values(samples.size());
        std::ranges::transform(samples, values.begin(), [](int16_t sample) { return sample / 32768.0f; });
        engine::AudioClip clip("Voice message", samples.size(), 1, Rate);
        clip.Write(0, values);
        // Other users of this device must not be able to listen to the recording.
        constexpr unsigned OwnerOnly = 0600;
        engine::files::Write(path, clip.ToWav(), OwnerOnly);
    }
    Recording(const Recording&) = delete;
    Recording& operator=(const Recording&) = delete;
    ~Recording() {
        engine::CatchAndLog("Voice message", [this] { engine::files::Remove(path); });
    }

    const std::string path;

private:
    /// Returns the path for a new file. The count starts again in each run, so files that a crash has left
    /// are overwritten.
    static std::string NextPath() {
        static int count = 0;
        return engine::folders::Cache() + "/voice-messages/" + engine::ToText(++count) + ".wav";
    }
};

Conversation::Conversation(Partner partner, Talks& talks) : partner(std::move(partner)), m_talks(&talks) {}

// ---- Messages from the server

void Conversation::FetchLines(size_t count, uint64_t before, std::function<void(const Lines&)> take) {
    m_isFetching = true;
    const auto answer = [this, take = std::move(take)](
                            int32_t status, const std::shared_ptr<Records::ChatMessageList>& list) {
        m_isFetching = false;
        if (status == 0 && list) {
            Lines page;
            if (list->Messages)
                for (const auto& message : *list->Messages) page.push_back(ChatLine::From(*message));
            take(page);
            onChanged.Raise();
        }
        if (std::exchange(m_isStale, false)) FetchNewest();
    };
    const auto size = static_cast<int32_t>(count);
    const auto anchor = static_cast<int64_t>(before);
    if (partner.IsChannel())
        MessageService()->GetChannelHistoryMessage(partner.channel, size, anchor,
                                                   {shared_from_this(), answer});
    else
        MessageService()->GetC2CHistoryMessage(partner.role, size, anchor, {shared_from_this(), answer});
}

void Conversation::FetchNewest() {
    if (m_isFetching) {
        m_isStale = true;
        return;
    }
    Lines sent;
    for (const Own& own : m_own)
        if (own.line->state == ChatLine::State::Sent) sent.push_back(own.line);
    FetchLines(PageSize, 0, [this, sent](const Lines& page) { MergeNewest(page, sent); });
}

/// Merges the newest page into the loaded lines. `sent`: the user's lines that the server had accepted before
/// the page was requested.
void Conversation::MergeNewest(const Lines& page, const Lines& sent) {
    if (m_beforeGap && !page.empty() && IsBefore(*m_beforeGap, *page.front())) {
        m_lines.clear();
        m_beginsHere = false;
    }
    m_beforeGap = nullptr;
    for (const auto& line : page) InsertLine(line);
    // If a line of `sent` has no id yet, InsertLine() didn't find it in the page, because the server has
    // changed its text. Drop it: the page has the changed version.
    for (const auto& line : sent)
        if (line->id == 0) Drop(line);
    InsertOwnLines();
    DropOldest();
    if (!page.empty() && m_talks) m_talks->UpdateLastLine(partner, page.back());
}

void Conversation::InsertLine(std::shared_ptr<ChatLine> chatLine) {
    const bool isLater = !IsAtNewest() && !m_lines.empty() && IsBefore(*m_lines.back(), *chatLine);
    Lines& run = isLater ? m_newer : m_lines;
    const auto place = FindPosition(run, *chatLine);
    if (place != run.end() && !IsBefore(*chatLine, **place)) return;
    if (isLater && m_isCut && place == run.end()) return;
    if (const auto own = chatLine->isOwn ? FindOwnLine(*chatLine) : nullptr) {
        Drop(own);
        // The server may have given this line a later time than the client had estimated. Shift the user's
        // later lines by the difference, so that they stay behind this one.
        const uint64_t delay = std::max(chatLine->time, own->time) - own->time;
        for (const auto& [line, recording] : m_own)
            if (line->time > own->time) line->time += delay;
        for (Lines* each : {&m_lines, &m_newer}) std::ranges::sort(*each, Precedes);
        // The UI identifies a line by its ChatLine object. So update the existing object instead of replacing
        // it.
        *own = *chatLine;
        chatLine = own;
    }
    run.insert(FindPosition(run, *chatLine), chatLine);
    constexpr size_t Kept = 1000;
    m_isCut |= m_newer.size() > Kept;
}

std::shared_ptr<ChatLine> Conversation::FindOwnLine(const ChatLine& chatLine) const {
    // Milliseconds by which the estimated server time may be wrong.
    constexpr uint64_t Slack = 1000;
    std::shared_ptr<ChatLine> found;
    for (const auto& [line, recording] : m_own) {
        // Compare voice messages by their length: `voice` is the path of the recording here, but a URL in
        // `chatLine`.
        const bool isSame = recording
                                ? !chatLine.voice.empty() && std::ceil(line->seconds) == chatLine.seconds
                                : line->text == chatLine.text && line->voice == chatLine.voice;
        if (line->state >= ChatLine::State::Refused || !isSame || line->time > chatLine.time + Slack)
            continue;
        // The server may have received a line although its state is Failed, if the connection broke before
        // the response. Prefer a line that hasn't failed. Otherwise, take the last failed one, which is the
        // closest in time.
        if (line->state != ChatLine::State::Failed) return line;
        found = line;
    }
    return found;
}

void Conversation::InsertOwnLines() {
    for (const auto& [line, recording] : m_own) {
        const auto place = FindPosition(m_lines, *line);
        if (place == m_lines.end() || *place != line) m_lines.insert(place, line);
    }
}

void Conversation::Drop(const std::shared_ptr<ChatLine>& line) {
    std::erase_if(m_own, [&](const Own& own) { return own.line == line; });
    std::erase(m_lines, line);
    std::erase(m_newer, line);
}

void Conversation::DropOldest() {
    while (m_lines.size() > MaxLines) {
        Drop(std::shared_ptr(m_lines.front()));
        m_beginsHere = false;
    }
}

std::shared_ptr<ChatLine> Conversation::LastFromServer() const {
    const auto last =
        std::find_if(m_lines.rbegin(), m_lines.rend(), [](const auto& line) { return line->id != 0; });
    return last == m_lines.rend() ? nullptr : *last;
}

void Conversation::Add(const std::shared_ptr<ChatLine>& line) {
    const bool isSeen = IsAtNewest();
    InsertLine(line);
    DropOldest();
    if (isSeen) onChanged.Raise();
}

void Conversation::GoToNewest() {
    if (!m_beforeGap) m_beforeGap = LastFromServer();
    m_newer.clear();
    m_isCut = false;
    InsertOwnLines();
    FetchNewest();
}

void Conversation::OnReconnected() {
    if (IsAtNewest())
        GoToNewest();
    else
        m_isCut = true;
}

// ---- Reading

void Conversation::LoadOlder() {
    if (m_isFetching || m_beginsHere) return;
    const auto first = std::ranges::find_if(m_lines, [](const auto& line) { return line->id != 0; });
    if (first == m_lines.end()) return FetchNewest();
    // There may be more lines with exactly the time of the first loaded one, so request that time again.
    const uint64_t time = (*first)->time;
    const auto known = std::ranges::count_if(m_lines, [=](const auto& line) { return line->time == time; });
    FetchLines(PageSize + static_cast<size_t>(known), time + 1, [this](const Lines& page) {
        const size_t before = m_lines.size();
        for (const auto& line : page) InsertLine(line);
        m_beginsHere = m_lines.size() == before;
        while (m_lines.size() > MaxLines) {
            m_newer.push_front(m_lines.back());
            m_lines.pop_back();
        }
    });
}

void Conversation::LoadNewer() {
    if (m_isFetching || IsAtNewest()) return;
    if (m_newer.empty()) return GoToNewest();
    const auto end = m_newer.begin() + static_cast<ptrdiff_t>(std::min(PageSize, m_newer.size()));
    m_lines.insert(m_lines.end(), m_newer.begin(), end);
    m_newer.erase(m_newer.begin(), end);
    DropOldest();
    onChanged.Raise();
}

void Conversation::MarkRead() {
    const auto last = LastFromServer();
    if (last && !partner.IsChannel() && m_talks) m_talks->MarkRead(partner.role, last->time);
}

// ---- Writing

void Conversation::Send(const std::string& text) {
    const std::string said = OneLine(text, LongestMessage);
    if (!said.empty()) SendLine({std::make_shared<ChatLine>(ChatLine{.isOwn = true, .text = said}), nullptr});
}

void Conversation::SendVoice(std::span<const int16_t> samples) {
    constexpr size_t Shortest = Rate / 2, LongestVoice = 60 * Rate;
    if (samples.size() < Shortest || partner.IsChannel()) return;
    samples = samples.first(std::min(samples.size(), LongestVoice));
    std::shared_ptr<Recording> recording;
    if (!engine::CatchAndLog("Voice message", [&] { recording = std::make_shared<Recording>(samples); }))
        return Telvo::Zuzi::QEL::UI::Utils::ShowTips("friend_fails");
    const float seconds = static_cast<float>(samples.size()) / Rate;
    SendLine(
        {std::make_shared<ChatLine>(ChatLine{.isOwn = true, .voice = recording->path, .seconds = seconds}),
         recording});
}

void Conversation::SendAgain(const std::shared_ptr<ChatLine>& line) {
    const auto found = std::ranges::find(m_own, line, &Own::line);
    if (found == m_own.end() || line->state != ChatLine::State::Failed) return;
    const Own own = *found;
    Drop(line);
    SendLine(own);
}

void Conversation::SendLine(Own own) {
    if (!IsAtNewest()) GoToNewest();
    const std::shared_ptr<ChatLine> line = own.line;
    const uint64_t last = m_lines.empty() ? 0 : m_lines.back()->time;
    line->time = std::max(NetworkManager::Instance()->GetTimeStamp(), last + 1);
    line->state = ChatLine::State::Sending;
    m_own.push_back(own);
    m_lines.push_back(line);
    DropOldest();
    const auto answer = [this, line](int32_t status,
                                     const std::shared_ptr<Records::SendChatMessageResponse>& response) {
        OnAnswer(line, status, response.get());
    };
    if (partner.IsChannel())
        MessageService()->SendChannelTextMessage(partner.channel, line->text, {shared_from_this(), answer});
    else if (own.recording)
        MessageService()->SendC2CVoiceMessage(partner.role, own.recording->path,
                                              static_cast<int32_t>(std::ceil(line->seconds)),
                                              {shared_from_this(), answer});
    else
        MessageService()->SendC2CTextMessage(partner.role, line->text, {shared_from_this(), answer});
    onChanged.Raise();
}

void Conversation::OnAnswer(const std::shared_ptr<ChatLine>& line, int32_t status,
                            const Records::SendChatMessageResponse* answer) {
    const auto own = std::ranges::find(m_own, line, &Own::line);
    // Nothing to update if the line was unloaded, or if the server has sent it back before this response.
    if (own == m_own.end()) return;
    using enum ChatLine::State;
    line->state = status == QELBase::Proto::MessageUserAlreadyNoSpeaking ? Banned
                  : status != 0 || !answer                               ? Failed
                  : answer->IsSensitive                                  ? Refused
                                                                         : Sent;
    if (line->state != Failed) own->recording = nullptr;
    if (line->state == Sent) {
        if (!answer->VoiceUrl.empty()) line->voice = answer->VoiceUrl;
        // The server sends a new private message only to the partner. So fetch the user's own message from
        // the history.
        if (!partner.IsChannel()) FetchNewest();
    }
    onChanged.Raise();
}

}  // namespace Hotfix
