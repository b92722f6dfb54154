#include "client/ui/keyboard/editing/CaretNavigator.h"

#include <algorithm>

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

void CaretNavigator::MoveCaretTo(int index, bool withSelection) {
    const auto length = static_cast<int>(engine::ToCodePoints(_inputField.TextValue()).size());
    _caret->MoveTo(std::clamp(index, 0, length), withSelection);
}

}  // namespace Telvo::VR::IME
