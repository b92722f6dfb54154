#include "session/social/MessageLine.h"

#include "client/core/Localization.h"
#include "engine/scene/Clock.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;
using State = ChatLine::State;

namespace {

void SetTextOrHide(engine::ui::Label& label, const std::string& text) {
    label.Owner().SetActive(!text.empty());
    label.SetText(text);
}

/// Returns the day of the year on which the line was written, in local time.
int DayOf(const ChatLine& line) { return engine::Clock::LocalTime(static_cast<int64_t>(line.time)).tm_yday; }

/// Returns whether `line` shows its time: if the line above it is from another day, or much older.
/// `lineAbove` is null for the first line.
bool NeedsTime(const ChatLine& line, const ChatLine* lineAbove) {
    const bool hasTime = line.time != 0;
    if (!hasTime) return false;
    if (!lineAbove) return true;
    constexpr uint64_t TenMinutes = 10 * 60'000;
    return line.time > lineAbove->time + TenMinutes || DayOf(line) != DayOf(*lineAbove);
}

/// Returns the key of the text that says why a line wasn't sent; null if there is no problem.
const char* ProblemWith(State state) {
    switch (state) {
        case State::Failed:
            return "talk_failed";
        case State::Refused:
            return "talk_refused";
        case State::Banned:
            return "talk_banned";
        case State::Sent:
        case State::Sending:
            break;
    }
    return nullptr;
}

}  // namespace

void MessageLine::Show(const std::shared_ptr<ChatLine>& line, const ChatLine* lineAbove, bool isChannel,
                       bool isPlaying) {
    // If the row is reused for another line, let ShowState() show the state of that line.
    if (m_line != line) {
        m_line = line;
        m_shownState.reset();
    }

    const bool needsTime = NeedsTime(*line, lineAbove);
    SetTextOrHide(*time,
                  needsTime ? FormatMessageTime(line->time, ServerMilliseconds(), /*exact=*/true) : "");

    // In channels, name the author above the first of several lines, and again after each time.
    const bool isFirstOfAuthor = needsTime || !lineAbove || lineAbove->from != line->from;
    const bool needsName = isChannel && !line->isOwn && isFirstOfAuthor;
    SetTextOrHide(*name, needsName ? line->name : "");
    ShowText(isPlaying);
    ShowState();
}

/// Shows the text, or the length of a voice message and its play button.
void MessageLine::ShowText(bool isPlaying) {
    const bool isVoice = !m_line->voice.empty();
    icon->Owner().SetActive(isVoice);
    icon->SetShape(isPlaying ? "stop" : "play");
    text->SetText(isVoice ? engine::Format("{0}″", static_cast<int>(std::ceil(m_line->seconds)))
                          : m_line->text);

    // The longer the recording, the wider the bubble. Other bubbles are as wide as their text.
    constexpr float MinWidth = 170, WidthPerSecond = 5, MaxSeconds = 60, NoPreference = -1;
    const float voiceWidth = MinWidth + WidthPerSecond * std::min(m_line->seconds, MaxSeconds);
    bubble->GetComponent<engine::ui::LayoutElement>()->SetPreferredWidth(isVoice ? voiceWidth : NoPreference);

    // A tap plays a voice message, or sends a failed line again. Other lines ignore taps.
    const bool isTappable = isVoice || m_line->state == State::Failed;
    bubble->GetComponent<engine::ui::Image>()->raycastTarget = isTappable;
}

/// Shows below the line whether it's being sent, or why it wasn't sent.
void MessageLine::ShowState() {
    // Show() may run often. Only a new state may restart ShowSending(), which begins with a delay.
    if (m_shownState == m_line->state) return;
    m_shownState = m_line->state;

    m_sendingTask.Stop();
    if (m_shownState == State::Sending) m_sendingTask = StartTask(ShowSending());

    const char* problem = ProblemWith(m_line->state);
    note->SetColour(engine::ui::Theme::Current().FindColour(problem ? "bad" : "muted"));
    SetTextOrHide(*note, problem ? Localization::Get(problem) : "");
}

/// Shows that the line is still being sent, but only after a second: most lines arrive sooner, and need no
/// such note.
engine::Task<> MessageLine::ShowSending() {
    co_await engine::Seconds(1);
    SetTextOrHide(*note, Localization::Get("talk_on_the_way"));
}

}  // namespace Hotfix
