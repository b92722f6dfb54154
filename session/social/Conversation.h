#pragma once

#include <compare>
#include <deque>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "client/world/protocol/IMessageService.h"
#include "client/world/records/ChatRecords.h"
#include "engine/base/Event.h"
#include "engine/base/Object.h"

namespace Hotfix {

namespace Records = Telvo::Zuzi::QEL::World::Protocol::Defines;

class Talks;

/// Returns the service that sends chat messages and keeps the history.
std::shared_ptr<Telvo::Zuzi::QEL::World::Protocol::IMessageService> MessageService();

/// The other side of a conversation: a player or a channel.
struct Partner {
    /// 0 if the partner is a channel.
    uint64_t playerId = 0;
    /// Empty if the partner is a player.
    std::string channelId;

    bool IsChannel() const { return !channelId.empty(); }
    auto operator<=>(const Partner&) const = default;
};

/// A message in a chat: a text or a voice message.
struct ChatLine {
    /// `Refused`: the text contains forbidden words. `Banned`: the user may not write in channels now.
    enum class State { Sent, Sending, Failed, Refused, Banned };

    /// Assigned by the server; 0 for a line by the user that the server hasn't sent back yet.
    uint64_t id = 0;
    /// Milliseconds since 1970, by the server's clock.
    uint64_t time = 0;
    /// Id and name of the player who wrote the line.
    uint64_t from = 0;
    std::string name;
    bool isOwn = false;
    /// Plain text without line breaks. Anything that looks like markup is meant literally.
    std::string text;
    /// The next two members are only set in voice messages, which have no text. `voice`: the URL, or a local
    /// path until the message has been sent. `seconds`: the duration.
    std::string voice;
    float seconds = 0;
    State state = State::Sent;

    /// Converts a message from the server.
    static std::shared_ptr<ChatLine> From(const Records::ChatMessageInfo& message);
};

/// The loaded part of the chat with one partner: up to 200 consecutive lines. At first these are the newest
/// lines, and new ones are appended. LoadOlder() and LoadNewer() move to other parts.
class Conversation : public std::enable_shared_from_this<Conversation> {
public:
    static constexpr size_t PageSize = 50, MaxLines = 200;
    /// The maximum length of a message, in characters.
    static constexpr size_t LongestMessage = 500;
    using Lines = std::deque<std::shared_ptr<ChatLine>>;

    /// Only Talks::Open() creates conversations.
    Conversation(Partner partner, Talks& talks);

    const Partner partner;
    /// What the user has written and not sent.
    std::string draft;

    /// Raised when lines were added, removed or changed.
    engine::Event<> onChanged;

    const Lines& GetLines() const { return m_lines; }
    /// Returns whether the loaded lines end with the newest one.
    bool IsAtNewest() const { return m_newerLines.empty() && !m_missesLaterLines; }
    // The next two functions load up to 50 more lines at one end, and unload lines at the other end if there
    // are more than 200. They do nothing while an earlier request is running.
    void LoadOlder();
    void LoadNewer();

    /// Adds a line with this text at once, and sends it. The state of the line tells whether that succeeds.
    /// Ignores text that is only whitespace.
    void Send(const std::string& text);
    /// Sends a voice message: 16-bit mono samples at 16 kHz. Ignores recordings of less than half a second,
    /// and sends only the first minute of longer ones. Does nothing in channels.
    void SendVoice(std::span<const int16_t> samples);
    /// Sends a line again if its state is Failed, else does nothing.
    void SendAgain(const std::shared_ptr<ChatLine>& line);
    /// Marks the partner's lines as read, up to the last one that is loaded.
    void MarkRead();

    // --- Called by Talks

    /// Adds a line that the server has sent.
    void Add(const std::shared_ptr<ChatLine>& line);
    /// Goes back to the newest lines, and fetches them again because some may have been missed.
    void GoToNewest();
    /// Fetches the lines that were missed during a lost connection. If the user is reading older lines, does
    /// so only when the user scrolls down to the missed ones.
    void OnReconnected();
    /// Returns whether there is a draft, or a line by the user that the server hasn't sent back yet.
    bool HasUnsentMessages() const { return !m_pendingLines.empty() || !draft.empty(); }

private:
    class Recording;
    /// A line by the user that the server hasn't sent back yet. `recording` is the file of a voice message
    /// until it has been sent; otherwise null.
    struct PendingLine {
        std::shared_ptr<ChatLine> line;
        std::shared_ptr<Recording> recording;
    };

    void FetchLines(size_t count, uint64_t before, std::function<void(const Lines&)> onLines);
    void FetchNewest();
    void MergeNewest(const Lines& page, const Lines& accepted);
    void InsertLine(std::shared_ptr<ChatLine> chatLine);
    std::shared_ptr<ChatLine> FindPendingLine(const ChatLine& chatLine) const;
    void ConfirmLine(const std::shared_ptr<ChatLine>& pending, const ChatLine& confirmed);
    void InsertPendingLines();
    void RemoveLine(const std::shared_ptr<ChatLine>& line);
    void UnloadOldest();
    std::shared_ptr<ChatLine> LastFromServer() const;

    void SendLine(PendingLine pending);
    void RequestSending(const PendingLine& pending);
    void OnSendResponse(const std::shared_ptr<ChatLine>& line, int32_t status,
                        const Records::SendChatMessageResponse* response);

    engine::Ref<Talks> m_talks;
    /// `m_lines`: the loaded lines. `m_newerLines`: later lines, which LoadNewer() adds when the user scrolls
    /// down. Both are sorted by time.
    Lines m_lines, m_newerLines;
    /// Whether there are later lines that are neither in m_lines nor in m_newerLines.
    bool m_missesLaterLines = false;
    /// Whether the first line in m_lines is the first one of the whole chat.
    bool m_isAtOldest = false;
    /// In the order in which they were sent.
    std::vector<PendingLine> m_pendingLines;
    /// The last line before a possible gap: later lines may be missing until the newest page has arrived.
    /// Null if there is no gap.
    std::shared_ptr<ChatLine> m_lineBeforeGap;
    bool m_isFetching = false;
    /// Whether to fetch the newest page again when the running request has ended.
    bool m_mustFetchNewest = false;
};

}  // namespace Hotfix
