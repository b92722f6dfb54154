#pragma once

#include <string>
#include <vector>

namespace Hotfix {

/// What somebody wrote as one line: line breaks and control characters become blanks, and none stand at its
/// ends. Marks that change the direction of what follows are left out. Empty when there are only blanks.
/// Nothing stays of what comes after `most` letters.
std::string OneLine(const std::string& text, size_t most);

/// The same for toasts, with "…" for what they have no room for. `room` counts narrow letters; Chinese ones
/// take two.
std::string ForToast(const std::string& text, size_t room = 24);
/// The first of them, and how many there are.
std::string ForToast(const std::vector<std::string>& names);

}  // namespace Hotfix
