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

int DayOf(const ChatLine& line) { return engine::Clock::LocalTime(static_cast<int64_t>(line.time)).tm_yday; }

}  // namespace

void MessageLine::Show(const std::shared_ptr<ChatLine>& line, const ChatLine* before, bool isChannel,
                       bool plays) {
    // A line shows its time if the previous line is from another day, or more than this many milliseconds
    // older.
    constexpr uint64_t Pause = 10 * 60'000;
    if (std::exchange(m_line, line) != line) m_state.reset();
    const bool isLater =
        line->time && (!before || line->time > before->time + Pause || DayOf(*line) != DayOf(*before));
    SetTextOrHide(*time, isLater ? FormatMessageTime(line->time, ServerMilliseconds(), true) : "");
    const bool isNamed = isChannel && !line->isOwn && (isLater || !before || before->from != line->from);
    SetTextOrHide(*name, isNamed ? line->name : "");
    ShowText(plays);
    ShowState();
}

void MessageLine::ShowText(bool plays) {
    const bool isVoice = !m_line->voice.empty();
    icon->Owner().SetActive(isVoice);
    icon->SetShape(plays ? "stop" : "play");
    text->SetText(isVoice ? engine::Format("{0}″", static_cast<int>(std::ceil(m_line->seconds)))
                          : m_line->text);
    // The longer the recording, the wider the bubble.
    constexpr float Shortest = 170, Second = 5;
    bubble->GetComponent<engine::ui::LayoutElement>()->SetPreferredWidth(
        isVoice ? Shortest + Second * std::min(m_line->seconds, 60.0f) : -1);
    bubble->GetComponent<engine::ui::Image>()->raycastTarget = isVoice || m_line->state == State::Failed;
}

void MessageLine::ShowState() {
    if (m_state == m_line->state) return;
    m_state = m_line->state;
    m_waiting.Stop();
    if (m_state == State::Sending) m_waiting = StartTask(ShowSending());
    const char* why = m_state == State::Failed    ? "talk_failed"
                      : m_state == State::Refused ? "talk_refused"
                      : m_state == State::Banned  ? "talk_banned"
                                                  : nullptr;
    note->SetColour(engine::ui::Theme::Current().FindColour(why ? "bad" : "muted"));
    SetTextOrHide(*note, why ? Localization::Get(why) : "");
}

/// Shows that the line is still being sent, but only after a second: most lines arrive sooner, and need no
/// such note.
engine::Task<> MessageLine::ShowSending() {
    co_await engine::Seconds(1);
    SetTextOrHide(*note, Localization::Get("talk_on_the_way"));
}

}  // namespace Hotfix
