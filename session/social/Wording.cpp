#include "session/social/Wording.h"

#include "client/core/Localization.h"
#include "client/core/Utils.h"
#include "client/core/session/NetworkManager.h"
#include "session/social/PlainText.h"

namespace Hotfix {

namespace MetaCore = Telvo::Zuzi::QEL::MetaCore;
using MetaCore::Localization;

uint64_t ServerMilliseconds() { return MetaCore::NetworkManager::Instance()->GetTimeStamp(); }

std::string FormatMessageTime(uint64_t time, uint64_t now, bool exact) {
    using namespace std::chrono;
    constexpr uint64_t Minute = 60'000;
    // Also say "just now" if `time` is slightly later than `now`, because `now` is only an estimate of the
    // server's time.
    if (!exact && time + Minute > now) return Localization::Get("talk_just_now");
    const auto then = MetaCore::Utils::ParseDateTime(static_cast<int64_t>(time));
    const auto present = MetaCore::Utils::ParseDateTime(static_cast<int64_t>(now));
    const local_days day = floor<days>(then), today = floor<days>(present);
    // FormatTwoTime() is for minutes and seconds, but hours and minutes have the same format.
    const std::string clock = MetaCore::Utils::FormatTwoTime(duration_cast<minutes>(then - day).count());
    if (day == today) return clock;
    const year_month_day date(day);
    const std::string name =
        day + days(1) == today ? Localization::Get("talk_yesterday")
        : date.year() == year_month_day(today).year()
            ? Localization::Get("talk_date", unsigned(date.month()), unsigned(date.day()))
            : Localization::Get("talk_date_with_year", int(date.year()), unsigned(date.month()),
                                unsigned(date.day()));
    return exact ? name + " " + clock : name;
}

void SetTruncatedText(engine::ui::TextGraphic& label, const std::string& text) {
    // No label has room for more characters in a line.
    constexpr size_t Most = 120;
    const std::u32string letters = engine::ToCodePoints(OneLine(text, Most));
    engine::ui::TextSettings settings = label.Settings(label.Rectangle().Size());
    settings.wrap = settings.markup = false;
    engine::ui::TextLayout layout;
    layout.Populate(engine::ToUtf8(letters), settings);
    if (layout.Size().x <= settings.extents.x && letters.size() < Most)
        return label.SetText(engine::ToUtf8(letters));
    float room = settings.extents.x - settings.size;
    size_t count = 0;
    while (count < letters.size() && (room -= layout.Characters()[count].width) > 0) ++count;
    label.SetText(engine::ToUtf8(letters.substr(0, count)) + "…");
}

}  // namespace Hotfix
