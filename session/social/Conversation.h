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

/// Carries messages and keeps them.
std::shared_ptr<Telvo::Zuzi::QEL::World::Protocol::IMessageService> MessageService();

/// With whom one talks: somebody, or all who are in a channel.
struct Partner {
    uint64_t role = 0;
    /// Empty for a single person.
    std::string channel;

    bool IsChannel() const { return !channel.empty(); }
    auto operator<=>(const Partner&) const = default;
};

/// Something that was said.
struct Line {
    /// Refused are words that nobody should say; who is banned may say none in a channel.
    enum class State { Said, OnTheWay, Failed, Refused, Banned };

    /// 0 until the world has told it.
    uint64_t id = 0;
    /// Milliseconds since 1970, by the server's clock.
    uint64_t time = 0;
    uint64_t from = 0;
    std::string name;
    bool isOwn = false;
    /// Plain, whatever it looks like, and without line breaks.
    std::string text;
    /// Of a voice message, which has no text: its address, and how long it takes.
    std::string voice;
    float seconds = 0;
    State state = State::Said;

    /// As the world tells it.
    static std::shared_ptr<Line> From(const Records::ChatMessageInfo& message);
};

/// What was said with one partner, as far as it is at hand: a run of at most 200 lines. It ends with the
/// newest at first, and stays there while more is said.
class Conversation : public std::enable_shared_from_this<Conversation> {
public:
    static constexpr size_t Page = 50, Most = 200;
    /// Letters of a message.
    static constexpr size_t Longest = 500;
    using Lines = std::deque<std::shared_ptr<Line>>;

    /// Talks::Open() makes them.
    Conversation(Partner partner, Talks& talks);

    const Partner partner;
    /// What the user has written and not sent.
    std::string draft;

    /// Lines came, went or changed.
    engine::Event<> onChanged;

    const Lines& GetLines() const { return m_lines; }
    /// Nothing has been said after the last line.
    bool EndsNow() const { return m_newer.empty() && !m_isCut; }
    // Fifty more at one end; what is too much goes at the other. Nothing happens while an earlier wish is
    // under way.
    void LoadOlder();
    void LoadNewer();

    /// The line shows at once, and says by its state how it goes. A text of blanks isn't sent.
    void Send(const std::string& text);
    /// One channel of 16-bit samples, 16,000 a second. Less than half a second isn't sent, and of more than a
    /// minute only the beginning.
    void SendVoice(std::span<const int16_t> samples);
    /// One that failed.
    void SendAgain(const std::shared_ptr<Line>& line);
    /// The user has seen all that is there.
    void MarkRead();

    // --- For Talks

    /// The world tells of a line.
    void Add(const std::shared_ptr<Line>& line);
    /// Goes to the newest lines, some of which may never have come.
    void CatchUp();
    /// The line broke: whoever reads further up gets there by and by.
    void Resume();
    /// Has a draft, or own lines that the world doesn't know.
    bool IsUnfinished() const { return !m_own.empty() || !draft.empty(); }

private:
    class Recording;
    /// An own line that the world hasn't told yet, and the file of a voice message until it's sent.
    struct Own {
        std::shared_ptr<Line> line;
        std::shared_ptr<Recording> recording;
    };

    /// The last ones before that time; 0 means now. Nothing is taken after a failure.
    void Fetch(size_t count, uint64_t before, std::function<void(const Lines&)> take);
    void FetchNewest();
    void TakeNewest(const Lines& page, const Lines& sent);
    void Put(std::shared_ptr<Line> told);
    /// The one that the world tells of; none for who has written elsewhere.
    std::shared_ptr<Line> FindOwn(const Line& told) const;
    void ShowOwn();
    void Drop(const std::shared_ptr<Line>& line);
    void DropOldest();
    /// None when the world has told nothing yet.
    std::shared_ptr<Line> LastTold() const;

    void Begin(Own own);
    void OnAnswer(const std::shared_ptr<Line>& line, int32_t status,
                  const Records::SendChatMessageResponse* answer);

    engine::Ref<Talks> m_talks;
    /// In the order in which they were said; those behind the run are kept for who reads further up.
    Lines m_lines, m_newer;
    /// More was said after the last of them.
    bool m_isCut = false;
    /// Nothing was said before the first one.
    bool m_beginsHere = false;
    std::vector<Own> m_own;
    /// After this one some may be missing; none when all are there.
    std::shared_ptr<Line> m_sure;
    bool m_isFetching = false;
    /// The newest page is to be fetched once more.
    bool m_isStale = false;
};

}  // namespace Hotfix
