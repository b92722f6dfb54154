#include "session/social/Wording.h"

#include "client/core/Localization.h"
#include "client/core/Utils.h"
#include "client/core/session/NetworkManager.h"
#include "session/social/PlainText.h"

namespace Hotfix {

namespace MetaCore = Telvo::Zuzi::QEL::MetaCore;
using MetaCore::Localization;

uint64_t ServerMilliseconds() { return MetaCore::NetworkManager::Instance()->GetTimeStamp(); }

namespace {

/// Returns a short name for `day`, which isn't `today`.
std::string DayText(std::chrono::local_days day, std::chrono::local_days today) {
    using namespace std::chrono;
    if (day + days(1) == today) return Localization::Get("talk_yesterday");

    const year_month_day date(day);
    const auto month = unsigned(date.month()), dayOfMonth = unsigned(date.day());
    const bool isThisYear = date.year() == year_month_day(today).year();
    if (isThisYear) return Localization::Get("talk_date", month, dayOfMonth);
    return Localization::Get("talk_date_with_year", int(date.year()), month, dayOfMonth);
}

}  // namespace

std::string FormatMessageTime(uint64_t time, uint64_t now, bool exact) {
    using namespace std::chrono;
    constexpr uint64_t Minute = 60'000;
    // Also say "just now" if `time` is slightly later than `now`, because `now` is only an estimate of the
    // server's time.
    const bool isRecent = time + Minute > now;
    if (isRecent && !exact) return Localization::Get("talk_just_now");

    const auto localTime = MetaCore::Utils::ParseDateTime(static_cast<int64_t>(time));
    const auto localNow = MetaCore::Utils::ParseDateTime(static_cast<int64_t>(now));
    const local_days day = floor<days>(localTime), today = floor<days>(localNow);
    // FormatTwoTime() is for minutes and seconds, but hours and minutes have the same format.
    const auto minutesOfDay = duration_cast<minutes>(localTime - day).count();
    const std::string clock = MetaCore::Utils::FormatTwoTime(minutesOfDay);
    if (day == today) return clock;

    const std::string dayText = DayText(day, today);
    return exact ? dayText + " " + clock : dayText;
}

void SetTruncatedText(engine::ui::TextGraphic& label, const std::string& text) {
    // No label has room for this many characters in a line. So a text that reaches this limit is too long.
    constexpr size_t MaxCharacters = 120;
    const std::u32string letters = engine::ToCodePoints(OneLine(text, MaxCharacters));

    engine::ui::TextSettings settings = label.Settings(label.Rectangle().Size());
    settings.wrap = false;
    settings.markup = false;
    engine::ui::TextLayout layout;
    layout.Populate(engine::ToUtf8(letters), settings);
    const bool fits = layout.Size().x <= settings.extents.x && letters.size() < MaxCharacters;
    if (fits) {
        label.SetText(engine::ToUtf8(letters));
        return;
    }

    // Count the letters that fit beside the "…", which is about as wide as the text is high.
    float room = settings.extents.x - settings.size;
    size_t count = 0;
    while (count < letters.size()) {
        room -= layout.Characters()[count].width;
        const bool hasRoom = room > 0;
        if (!hasRoom) break;
        ++count;
    }
    label.SetText(engine::ToUtf8(letters.substr(0, count)) + "…");
}

}  // namespace Hotfix
