#pragma once

#include <cstdint>
#include <string>

#include "engine/ui/widgets/Label.h"

namespace Hotfix {

/// When something was said, as short as it can be told at `now`: "刚刚", "14:05", "昨天" or a date. An exact
/// one always has hours and minutes. Both are milliseconds since 1970.
std::string TellTime(uint64_t time, uint64_t now, bool exact = false);
/// By the world's clock, as what is said: this device's may be wrong.
uint64_t UtcMilliseconds();

/// Puts as much of a text into a label as one line holds, with "…" for the rest.
void SetLine(engine::ui::TextGraphic& label, const std::string& text);

}  // namespace Hotfix
