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
    // The name of a sender who isn't a player is in FromCustom.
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
        // AudioClip stores samples between -1 and 1.
        constexpr float FullScale = 32768;
        std::vector<float> values(samples.size());
        std::ranges::transform(samples, values.begin(), [](int16_t sample) { return sample / FullScale; });
        constexpr int Channels = 1;
        engine::AudioClip clip("Voice message", samples.size(), Channels, SampleRate);
        clip.Write(/*frame=*/0, values);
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

/// Requests the last `count` lines before the time `before`, or the newest lines if `before` is 0. Calls
/// `onLines` with them when they arrive, but not if the request fails.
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
        MessageService()->GetChannelHistoryMessage(partner.channelId, size, anchor,
                                                   {shared_from_this(), onResponse});
    else
        MessageService()->GetC2CHistoryMessage(partner.playerId, size, anchor,
                                               {shared_from_this(), onResponse});
}

/// Requests the newest page, and merges it into the loaded lines. If another request is running, does so when
/// that one has ended.
void Conversation::FetchNewest() {
    if (m_isFetching) {
        m_mustFetchNewest = true;
        return;
    }

    // Remember which of the user's lines the server has accepted by now. The page will contain them, but
    // maybe with a changed text, so MergeNewest() can't find them by their text alone.
    Lines accepted;
    for (const PendingLine& pending : m_pendingLines)
        if (pending.line->state == ChatLine::State::Sent) accepted.push_back(pending.line);
    constexpr uint64_t NoTimeLimit = 0;
    FetchLines(PageSize, NoTimeLimit, [this, accepted](const Lines& page) { MergeNewest(page, accepted); });
}

/// Merges the newest page into the loaded lines. `accepted`: the user's lines that the server had accepted
/// before the page was requested.
void Conversation::MergeNewest(const Lines& page, const Lines& accepted) {
    // Lines may be missing after m_lineBeforeGap. If the page doesn't reach back that far, the gap remains.
    // Then show only the page. LoadOlder() fetches the lines before it when the user scrolls up.
    const bool isGapLeft = m_lineBeforeGap && !page.empty() && IsBefore(*m_lineBeforeGap, *page.front());
    if (isGapLeft) {
        m_lines.clear();
        m_isAtOldest = false;
    }
    m_lineBeforeGap = nullptr;

    for (const auto& line : page) InsertLine(line);
    // The page contains all accepted lines. InsertLine() has given them their ids, except where the server
    // has changed the text. Remove these old versions: the changed ones have been inserted as new lines.
    for (const auto& line : accepted)
        if (line->id == 0) RemoveLine(line);
    InsertPendingLines();
    UnloadOldest();

    if (!page.empty() && m_talks) m_talks->UpdateLastLine(partner, page.back());
}

/// Adds a line from the server to m_lines or m_newerLines, unless it's already there.
void Conversation::InsertLine(std::shared_ptr<ChatLine> chatLine) {
    // While the user reads older lines, store the lines after the loaded ones in m_newerLines.
    const bool isLater = !IsAtNewest() && !m_lines.empty() && IsBefore(*m_lines.back(), *chatLine);
    Lines& lines = isLater ? m_newerLines : m_lines;
    const auto position = FindPosition(lines, *chatLine);

    // If the line at `position` isn't later than this one, it's the same line.
    const bool isKnown = position != lines.end() && !IsBefore(*chatLine, **position);
    if (isKnown) return;
    // If lines are missing between m_newerLines and `chatLine`, don't add `chatLine` either. GoToNewest()
    // fetches all of them later.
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

    // If the user reads older lines for long, don't store any more after this number. The rest is fetched
    // when the user scrolls down to it.
    constexpr size_t MaxNewer = 1000;
    if (m_newerLines.size() > MaxNewer) m_missesLaterLines = true;
}

/// Gives the user's line `pending` the id, time and text with which the server has sent it back: those of
/// `confirmed`. Also removes the line from the lists. The caller inserts it again, at its new time.
void Conversation::ConfirmLine(const std::shared_ptr<ChatLine>& pending, const ChatLine& confirmed) {
    RemoveLine(pending);

    // The server may have given this line a later time than the client had estimated. Shift the user's
    // later lines by the difference, so that they stay behind this one.
    const uint64_t difference = std::max(confirmed.time, pending->time) - pending->time;
    for (const auto& [line, recording] : m_pendingLines)
        if (line->time > pending->time) line->time += difference;
    for (Lines* lines : {&m_lines, &m_newerLines}) std::ranges::sort(*lines, Precedes);

    *pending = confirmed;
}

/// The server has sent `chatLine`, a line by the user. Returns the pending line that it belongs to, or null
/// if the user wrote it on another device.
std::shared_ptr<ChatLine> Conversation::FindPendingLine(const ChatLine& chatLine) const {
    // Milliseconds by which the estimated server time may be wrong.
    constexpr uint64_t Slack = 1000;
    std::shared_ptr<ChatLine> lastFailed;
    for (const auto& [line, recording] : m_pendingLines) {
        const bool isRejected =
            line->state == ChatLine::State::Refused || line->state == ChatLine::State::Banned;
        const bool isWrittenLater = line->time > chatLine.time + Slack;
        if (isRejected || isWrittenLater) continue;

        // Compare voice messages by their length, which is sent in whole seconds. `voice` is the path of the
        // recording here, but a URL in `chatLine`.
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

/// Adds the user's lines that the server hasn't sent back yet, unless they are among the loaded ones.
void Conversation::InsertPendingLines() {
    for (const auto& [line, recording] : m_pendingLines) {
        const auto position = FindPosition(m_lines, *line);
        const bool isThere = position != m_lines.end() && *position == line;
        if (!isThere) m_lines.insert(position, line);
    }
}

/// Removes a line from all lists. If it's a pending line, it's no longer tracked.
void Conversation::RemoveLine(const std::shared_ptr<ChatLine>& line) {
    std::erase_if(m_pendingLines, [&](const PendingLine& pending) { return pending.line == line; });
    std::erase(m_lines, line);
    std::erase(m_newerLines, line);
}

/// Limits the loaded lines to the last `MaxLines`. LoadOlder() can fetch the others again.
void Conversation::UnloadOldest() {
    while (m_lines.size() > MaxLines) {
        // Copy the pointer: a reference would become invalid when RemoveLine() removes the line from m_lines.
        const std::shared_ptr<ChatLine> oldest = m_lines.front();
        RemoveLine(oldest);
        m_isAtOldest = false;
    }
}

/// Returns the last loaded line that came from the server, or null.
std::shared_ptr<ChatLine> Conversation::LastFromServer() const {
    const auto last =
        std::find_if(m_lines.rbegin(), m_lines.rend(), [](const auto& line) { return line->id != 0; });
    return last == m_lines.rend() ? nullptr : *last;
}

void Conversation::Add(const std::shared_ptr<ChatLine>& line) {
    const bool wasAtNewest = IsAtNewest();
    InsertLine(line);
    UnloadOldest();
    // While the user reads older lines, the new one isn't visible yet.
    if (wasAtNewest) onChanged.Raise();
}

void Conversation::GoToNewest() {
    // Between the loaded lines and the newest page, which is fetched below, lines may be missing. Remember
    // the last line before this gap: MergeNewest() checks whether the page reaches back to it. If there's an
    // earlier gap, that one counts.
    if (!m_lineBeforeGap) m_lineBeforeGap = LastFromServer();

    // The newest page replaces the lines that were stored for LoadNewer().
    m_newerLines.clear();
    m_missesLaterLines = false;
    // Some of the user's pending lines may have been in m_newerLines.
    InsertPendingLines();
    FetchNewest();
}

void Conversation::OnReconnected() {
    // Lines may have been missed. If the user is reading older ones, LoadNewer() fetches them later.
    if (IsAtNewest())
        GoToNewest();
    else
        m_missesLaterLines = true;
}

// ---- Reading

/// Requests the page before the loaded lines.
void Conversation::LoadOlder() {
    if (m_isFetching || m_isAtOldest) return;

    // Lines that the server hasn't sent back yet have the id 0.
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

        // Unload the newest lines if there are too many. LoadNewer() gets them back from m_newerLines.
        while (m_lines.size() > MaxLines) {
            m_newerLines.push_front(m_lines.back());
            m_lines.pop_back();
        }
    };
    FetchLines(PageSize + static_cast<size_t>(loadedWithSameTime), /*before=*/time + 1, onOlderLines);
}

/// Adds the next page after the loaded lines.
void Conversation::LoadNewer() {
    if (m_isFetching || IsAtNewest()) return;
    // Usually, the page is in `m_newerLines`. But lines that were missed during a lost connection, or that
    // were too many to store, still have to be fetched.
    if (m_newerLines.empty()) {
        GoToNewest();
        return;
    }

    const auto pageEnd =
        m_newerLines.begin() + static_cast<ptrdiff_t>(std::min(PageSize, m_newerLines.size()));
    m_lines.insert(m_lines.end(), m_newerLines.begin(), pageEnd);
    m_newerLines.erase(m_newerLines.begin(), pageEnd);
    UnloadOldest();
    onChanged.Raise();
}

void Conversation::MarkRead() {
    // Only private chats count unread lines.
    const auto last = LastFromServer();
    if (last && !partner.IsChannel() && m_talks) m_talks->MarkRead(partner.playerId, last->time);
}

// ---- Writing

void Conversation::Send(const std::string& text) {
    const std::string message = OneLine(text, LongestMessage);
    if (message.empty()) return;

    const auto line = std::make_shared<ChatLine>(ChatLine{.isOwn = true, .text = message});
    SendLine({.line = line, .recording = nullptr});
}

void Conversation::SendVoice(std::span<const int16_t> samples) {
    // Voice messages have between half a second and a minute. Channels only have text messages.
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
    const auto found = std::ranges::find(m_pendingLines, line, &PendingLine::line);
    if (found == m_pendingLines.end() || line->state != ChatLine::State::Failed) return;

    // Move the line to the end of the conversation. The copy keeps the recording's file meanwhile.
    const PendingLine pending = *found;
    RemoveLine(line);
    SendLine(pending);
}

/// Appends the line, and sends it.
void Conversation::SendLine(PendingLine pending) {
    if (!IsAtNewest()) GoToNewest();

    // The estimated server time may be behind the last line's time. Place the new line after it anyway.
    const uint64_t lastTime = m_lines.empty() ? 0 : m_lines.back()->time;
    pending.line->time = std::max(NetworkManager::Instance()->GetTimeStamp(), lastTime + 1);
    pending.line->state = ChatLine::State::Sending;
    m_pendingLines.push_back(pending);
    m_lines.push_back(pending.line);
    UnloadOldest();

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
        MessageService()->SendChannelTextMessage(partner.channelId, line->text,
                                                 {shared_from_this(), onResponse});
    else if (pending.recording)
        MessageService()->SendC2CVoiceMessage(partner.playerId, pending.recording->path,
                                              static_cast<int32_t>(std::ceil(line->seconds)),
                                              {shared_from_this(), onResponse});
    else
        MessageService()->SendC2CTextMessage(partner.playerId, line->text, {shared_from_this(), onResponse});
}

/// Handles the server's response to a line that the user has sent.
void Conversation::OnSendResponse(const std::shared_ptr<ChatLine>& line, int32_t status,
                                  const Records::SendChatMessageResponse* response) {
    const auto pending = std::ranges::find(m_pendingLines, line, &PendingLine::line);
    // Nothing to update if the line was unloaded, or if the server has sent it back before this response.
    if (pending == m_pendingLines.end()) return;

    line->state = StateAfter(status, response);
    // Only a failed line can be sent again. For any other, delete the file with the recording.
    if (line->state != ChatLine::State::Failed) pending->recording = nullptr;
    // `response` isn't null here: without one, StateAfter() never returns Sent.
    if (line->state == ChatLine::State::Sent) {
        if (!response->VoiceUrl.empty()) line->voice = response->VoiceUrl;
        // The server sends a new private message only to the partner. So fetch the user's own message from
        // the history.
        if (!partner.IsChannel()) FetchNewest();
    }
    onChanged.Raise();
}

}  // namespace Hotfix
