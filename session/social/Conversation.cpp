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

constexpr int SampleRate = 16'000;

/// Compares by time, then by id. Among lines of the same time, the user's new lines, which have no id (0),
/// come last.
bool IsBefore(const ChatLine& one, const ChatLine& other) {
    // Subtracting 1 turns the id 0 into the greatest number.
    return std::pair(one.time, one.id - 1) < std::pair(other.time, other.id - 1);
}

bool Precedes(const std::shared_ptr<ChatLine>& one, const std::shared_ptr<ChatLine>& other) {
    return IsBefore(*one, *other);
}

/// Returns the position at which `line` is, or would have to be inserted, in the sorted `lines`.
auto FindPosition(Conversation::Lines& lines, const ChatLine& line) {
    return std::ranges::lower_bound(lines, line, IsBefore,
                                    [](const auto& each) -> const ChatLine& { return *each; });
}

Conversation::Lines ToLines(const Records::ChatMessageList& list) {
    Conversation::Lines lines;
    if (!list.Messages) return lines;
    for (const auto& message : *list.Messages) lines.push_back(ChatLine::From(*message));
    return lines;
}

/// Returns the state of the user's line after the server's response; `response` is null if there is none.
ChatLine::State StateAfter(int32_t status, const Records::SendChatMessageResponse* response) {
    using enum ChatLine::State;
    if (status == QELBase::Proto::MessageUserAlreadyNoSpeaking) return Banned;
    if (status != 0 || !response) return Failed;
    return response->IsSensitive ? Refused : Sent;
}

}  // namespace

std::shared_ptr<IMessageService> MessageService() { return ServiceManager::Get<IMessageService>(); }

std::shared_ptr<ChatLine> ChatLine::From(const Records::ChatMessageInfo& message) {
    constexpr size_t LongestName = 64;
    const auto me = ServiceManager::Get<IWorldService>()->GetCurrentPlayer();
    const std::string& author = message.FromRoleName.empty() ? message.FromCustom : message.FromRoleName;
    const auto line = std::make_shared<ChatLine>(ChatLine{.id = message.Id,
                                                          .time = message.Timestamp,
                                                          .from = message.FromRoleId,
                                                          .name = OneLine(author, LongestName),
                                                          .isOwn = me && me->Id == message.FromRoleId});

    if (message.ContentType == MessageContentType::Voic) {
        // In voice messages, SimpleText is the URL, and RichText the duration.
        line->voice = message.SimpleText;
        line->seconds = engine::ParseFloat(message.RichText).value_or(0);
    } else {
        const std::string& text = message.SimpleText.empty() ? message.RichText : message.SimpleText;
        line->text = OneLine(text, Conversation::LongestMessage);
    }
    return line;
}

/// The local file of a voice message, which is needed until the message has been sent. The destructor deletes
/// the file.
class Conversation::Recording {
public:
    explicit Recording(std::span<const int16_t> samples) : path(NextPath()) {
        std::vector<float> values(samples.size());
        std::ranges::transform(samples, values.begin(), [](int16_t sample) { return sample / 32768.0f; });
        engine::AudioClip clip("Voice message", samples.size(), 1, SampleRate);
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

void Conversation::FetchLines(size_t count, uint64_t before, std::function<void(const Lines&)> onLines) {
    m_isFetching = true;
    const auto onResponse = [this, onLines = std::move(onLines)](
                                int32_t status, const std::shared_ptr<Records::ChatMessageList>& list) {
        m_isFetching = false;
        if (status == 0 && list) {
            onLines(ToLines(*list));
            onChanged.Raise();
        }

        // FetchNewest() was called during this request, and had to wait for its end.
        if (m_mustFetchNewest) {
            m_mustFetchNewest = false;
            FetchNewest();
        }
    };

    const auto size = static_cast<int32_t>(count);
    const auto anchor = static_cast<int64_t>(before);
    if (partner.IsChannel())
        MessageService()->GetChannelHistoryMessage(partner.channel, size, anchor,
                                                   {shared_from_this(), onResponse});
    else
        MessageService()->GetC2CHistoryMessage(partner.role, size, anchor, {shared_from_this(), onResponse});
}

void Conversation::FetchNewest() {
    if (m_isFetching) {
        m_mustFetchNewest = true;
        return;
    }

    // The page will contain all lines by the user that the server has accepted by now. MergeNewest() needs
    // them, to find those whose text the server has changed.
    Lines accepted;
    for (const PendingLine& pending : m_pending)
        if (pending.line->state == ChatLine::State::Sent) accepted.push_back(pending.line);
    constexpr uint64_t NoTimeLimit = 0;
    FetchLines(PageSize, NoTimeLimit, [this, accepted](const Lines& page) { MergeNewest(page, accepted); });
}

/// Merges the newest page into the loaded lines. `accepted`: the user's lines that the server had accepted
/// before the page was requested.
void Conversation::MergeNewest(const Lines& page, const Lines& accepted) {
    // Some of the lines after m_beforeGap haven't been loaded. If the page doesn't reach back to m_beforeGap,
    // there are still lines missing in between. Then continue with the page alone; LoadOlder() fetches the
    // lines before it.
    const bool isGapLeft = m_beforeGap && !page.empty() && IsBefore(*m_beforeGap, *page.front());
    if (isGapLeft) {
        m_lines.clear();
        m_isAtOldest = false;
    }
    m_beforeGap = nullptr;

    for (const auto& line : page) InsertLine(line);
    // If an accepted line has no id yet, InsertLine() didn't find it in the page, because the server has
    // changed its text. Drop it: the page has the changed version.
    for (const auto& line : accepted)
        if (line->id == 0) Drop(line);
    InsertPendingLines();
    DropOldest();

    if (!page.empty() && m_talks) m_talks->UpdateLastLine(partner, page.back());
}

void Conversation::InsertLine(std::shared_ptr<ChatLine> chatLine) {
    // While the user reads older lines, m_newer stores those that follow later.
    const bool isLater = !IsAtNewest() && !m_lines.empty() && IsBefore(*m_lines.back(), *chatLine);
    Lines& lines = isLater ? m_newer : m_lines;
    const auto position = FindPosition(lines, *chatLine);

    // If the line at `position` isn't later than this one, it's the same line.
    const bool isKnown = position != lines.end() && !IsBefore(*chatLine, **position);
    if (isKnown) return;
    // Other lines are missing between m_newer and this one. It will be fetched together with them.
    const bool isBehindGap = isLater && m_missesLaterLines && position == lines.end();
    if (isBehindGap) return;

    const auto pending = chatLine->isOwn ? FindPendingLine(*chatLine) : nullptr;
    if (pending) {
        // The UI identifies a line by its ChatLine object. So update the existing object instead of replacing
        // it.
        ConfirmLine(pending, *chatLine);
        chatLine = pending;
    }
    // Search again, because ConfirmLine() moves lines.
    lines.insert(FindPosition(lines, *chatLine), chatLine);

    // From this number on, lines at the end aren't stored, but fetched when the user scrolls down to them.
    constexpr size_t MaxNewer = 1000;
    if (m_newer.size() > MaxNewer) m_missesLaterLines = true;
}

void Conversation::ConfirmLine(const std::shared_ptr<ChatLine>& pending, const ChatLine& confirmed) {
    Drop(pending);

    // The server may have given this line a later time than the client had estimated. Shift the user's
    // later lines by the difference, so that they stay behind this one.
    const uint64_t delay = std::max(confirmed.time, pending->time) - pending->time;
    for (const auto& [line, recording] : m_pending)
        if (line->time > pending->time) line->time += delay;
    for (Lines* lines : {&m_lines, &m_newer}) std::ranges::sort(*lines, Precedes);

    *pending = confirmed;
}

std::shared_ptr<ChatLine> Conversation::FindPendingLine(const ChatLine& chatLine) const {
    // Milliseconds by which the estimated server time may be wrong.
    constexpr uint64_t Slack = 1000;
    std::shared_ptr<ChatLine> lastFailed;
    for (const auto& [line, recording] : m_pending) {
        const bool isRejected =
            line->state == ChatLine::State::Refused || line->state == ChatLine::State::Banned;
        const bool isTooLate = line->time > chatLine.time + Slack;
        if (isRejected || isTooLate) continue;

        // Compare voice messages by their length: `voice` is the path of the recording here, but a URL in
        // `chatLine`.
        const bool isSame = recording
                                ? !chatLine.voice.empty() && std::ceil(line->seconds) == chatLine.seconds
                                : line->text == chatLine.text && line->voice == chatLine.voice;
        if (!isSame) continue;

        // The server may have received a line although its state is Failed, if the connection broke before
        // the response. Prefer a line that hasn't failed. Otherwise, take the last failed one, which is the
        // closest in time.
        if (line->state != ChatLine::State::Failed) return line;
        lastFailed = line;
    }
    return lastFailed;
}

void Conversation::InsertPendingLines() {
    for (const auto& [line, recording] : m_pending) {
        const auto position = FindPosition(m_lines, *line);
        const bool isThere = position != m_lines.end() && *position == line;
        if (!isThere) m_lines.insert(position, line);
    }
}

void Conversation::Drop(const std::shared_ptr<ChatLine>& line) {
    std::erase_if(m_pending, [&](const PendingLine& pending) { return pending.line == line; });
    std::erase(m_lines, line);
    std::erase(m_newer, line);
}

void Conversation::DropOldest() {
    while (m_lines.size() > MaxLines) {
        // Pass a copy of the pointer, because Drop() removes the one in m_lines while it still needs it.
        const std::shared_ptr<ChatLine> oldest = m_lines.front();
        Drop(oldest);
        m_isAtOldest = false;
    }
}

std::shared_ptr<ChatLine> Conversation::LastFromServer() const {
    const auto last =
        std::find_if(m_lines.rbegin(), m_lines.rend(), [](const auto& line) { return line->id != 0; });
    return last == m_lines.rend() ? nullptr : *last;
}

void Conversation::Add(const std::shared_ptr<ChatLine>& line) {
    const bool wasAtNewest = IsAtNewest();
    InsertLine(line);
    DropOldest();
    // While the user reads older lines, the new one isn't visible yet.
    if (wasAtNewest) onChanged.Raise();
}

void Conversation::GoToNewest() {
    // Lines may be missing between the loaded ones and the newest page, which is fetched below. Remember the
    // last line before this gap, so that MergeNewest() can tell whether the page closes it. If an earlier gap
    // is still open, keep the line before that one.
    if (!m_beforeGap) m_beforeGap = LastFromServer();
    m_newer.clear();
    m_missesLaterLines = false;
    // Some of the user's pending lines may have been in m_newer.
    InsertPendingLines();
    FetchNewest();
}

void Conversation::OnReconnected() {
    if (IsAtNewest())
        GoToNewest();
    else
        m_missesLaterLines = true;
}

// ---- Reading

void Conversation::LoadOlder() {
    if (m_isFetching || m_isAtOldest) return;

    const auto first = std::ranges::find_if(m_lines, [](const auto& line) { return line->id != 0; });
    const bool hasLinesFromServer = first != m_lines.end();
    if (!hasLinesFromServer) {
        FetchNewest();
        return;
    }

    // There may be more lines with exactly the time of the first loaded one, so request that time again. The
    // response then also contains the loaded lines with this time, so request that many more.
    const uint64_t time = (*first)->time;
    const auto loadedWithSameTime =
        std::ranges::count_if(m_lines, [=](const auto& line) { return line->time == time; });
    const auto onOlderLines = [this](const Lines& page) {
        const size_t oldCount = m_lines.size();
        for (const auto& line : page) InsertLine(line);
        // If the page has nothing new, the first loaded line is the first one of the chat.
        m_isAtOldest = m_lines.size() == oldCount;

        // Keep the lines at the other end in m_newer, from where LoadNewer() gets them back.
        while (m_lines.size() > MaxLines) {
            m_newer.push_front(m_lines.back());
            m_lines.pop_back();
        }
    };
    FetchLines(PageSize + static_cast<size_t>(loadedWithSameTime), time + 1, onOlderLines);
}

void Conversation::LoadNewer() {
    if (m_isFetching || IsAtNewest()) return;
    // The later lines aren't stored here, so fetch them from the server.
    if (m_newer.empty()) {
        GoToNewest();
        return;
    }

    const auto pageEnd = m_newer.begin() + static_cast<ptrdiff_t>(std::min(PageSize, m_newer.size()));
    m_lines.insert(m_lines.end(), m_newer.begin(), pageEnd);
    m_newer.erase(m_newer.begin(), pageEnd);
    DropOldest();
    onChanged.Raise();
}

void Conversation::MarkRead() {
    const auto last = LastFromServer();
    if (last && !partner.IsChannel() && m_talks) m_talks->MarkRead(partner.role, last->time);
}

// ---- Writing

void Conversation::Send(const std::string& text) {
    const std::string message = OneLine(text, LongestMessage);
    if (message.empty()) return;

    const auto line = std::make_shared<ChatLine>(ChatLine{.isOwn = true, .text = message});
    SendLine({.line = line, .recording = nullptr});
}

void Conversation::SendVoice(std::span<const int16_t> samples) {
    constexpr size_t MinSamples = SampleRate / 2, MaxSamples = 60 * SampleRate;
    if (samples.size() < MinSamples || partner.IsChannel()) return;
    samples = samples.first(std::min(samples.size(), MaxSamples));

    std::shared_ptr<Recording> recording;
    const bool isStored =
        engine::CatchAndLog("Voice message", [&] { recording = std::make_shared<Recording>(samples); });
    if (!isStored) {
        Telvo::Zuzi::QEL::UI::Utils::ShowTips("friend_fails");
        return;
    }

    const float seconds = static_cast<float>(samples.size()) / SampleRate;
    const auto line =
        std::make_shared<ChatLine>(ChatLine{.isOwn = true, .voice = recording->path, .seconds = seconds});
    SendLine({line, recording});
}

void Conversation::SendAgain(const std::shared_ptr<ChatLine>& line) {
    const auto found = std::ranges::find(m_pending, line, &PendingLine::line);
    if (found == m_pending.end() || line->state != ChatLine::State::Failed) return;

    // Move the line to the end of the conversation. The copy keeps the recording's file meanwhile.
    const PendingLine pending = *found;
    Drop(line);
    SendLine(pending);
}

void Conversation::SendLine(PendingLine pending) {
    if (!IsAtNewest()) GoToNewest();

    // The estimated server time may be behind the last line's time. Place the new line after it anyway.
    const uint64_t lastTime = m_lines.empty() ? 0 : m_lines.back()->time;
    pending.line->time = std::max(NetworkManager::Instance()->GetTimeStamp(), lastTime + 1);
    pending.line->state = ChatLine::State::Sending;
    m_pending.push_back(pending);
    m_lines.push_back(pending.line);
    DropOldest();

    RequestSending(pending);
    onChanged.Raise();
}

void Conversation::RequestSending(const PendingLine& pending) {
    const std::shared_ptr<ChatLine> line = pending.line;
    const auto onResponse = [this, line](int32_t status,
                                         const std::shared_ptr<Records::SendChatMessageResponse>& response) {
        OnSendResponse(line, status, response.get());
    };

    if (partner.IsChannel())
        MessageService()->SendChannelTextMessage(partner.channel, line->text,
                                                 {shared_from_this(), onResponse});
    else if (pending.recording)
        MessageService()->SendC2CVoiceMessage(partner.role, pending.recording->path,
                                              static_cast<int32_t>(std::ceil(line->seconds)),
                                              {shared_from_this(), onResponse});
    else
        MessageService()->SendC2CTextMessage(partner.role, line->text, {shared_from_this(), onResponse});
}

void Conversation::OnSendResponse(const std::shared_ptr<ChatLine>& line, int32_t status,
                                  const Records::SendChatMessageResponse* response) {
    const auto pending = std::ranges::find(m_pending, line, &PendingLine::line);
    // Nothing to update if the line was unloaded, or if the server has sent it back before this response.
    if (pending == m_pending.end()) return;

    line->state = StateAfter(status, response);
    // Only a failed line can be sent again, and needs its recording for that.
    if (line->state != ChatLine::State::Failed) pending->recording = nullptr;
    if (line->state == ChatLine::State::Sent) {
        if (!response->VoiceUrl.empty()) line->voice = response->VoiceUrl;
        // The server sends a new private message only to the partner. So fetch the user's own message from
        // the history.
        if (!partner.IsChannel()) FetchNewest();
    }
    onChanged.Raise();
}

}  // namespace Hotfix
