#pragma once

#include <cstdint>
#include <string>

#include "engine/ui/widgets/Label.h"

namespace Hotfix {

/// Returns when something was said, as short as possible: "刚刚" (just now), "14:05", "昨天" (yesterday) or a
/// date. With `exact`, always includes hours and minutes. Both times are milliseconds since 1970.
std::string FormatMessageTime(uint64_t time, uint64_t now, bool exact = false);
/// Returns the server's current time, in milliseconds since 1970. Messages are dated by the server, and this
/// device's clock may be wrong.
uint64_t ServerMilliseconds();

/// Shows `text` in the label as a single line. If the label is too narrow, cuts the text and adds "…".
void SetTruncatedText(engine::ui::TextGraphic& label, const std::string& text);

}  // namespace Hotfix
