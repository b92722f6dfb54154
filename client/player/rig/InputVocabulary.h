#pragma once

#include "engine/base/Describe.h"

namespace Telvo::VR {

// Names and numbers are those that scripts know. Always name the enumeration too: some members repeat.

/// Buttons of the head unit.
BOOST_DEFINE_ENUM_CLASS(HeadEnums, Enter, VolumeUp, VolumeDown, Return)

/// Buttons of the hand controllers: first each hand's own, then, after their count, those of either hand,
/// and the letters.
BOOST_DEFINE_ENUM_CLASS(KeyEnums, SelectLeft, SelectRight, MenuLeft, MenuRight, GraspLeft, GraspRight,
                        TouchpadTouchedLeft, TouchpadTouchedRight, TouchpadPressedLeft, TouchpadPressedRight,
                        ThumbstickPressedLeft, ThumbstickPressedRight, BackLeft, BackRight, KeyCount, Select,
                        Menu, Grasp, TouchpadTouched, TouchpadPressed, ThumbstickPressed, Back, X, Y, A, B)

/// Axes of the hand controllers: single ones, and, after their count, pairs.
BOOST_DEFINE_ENUM_CLASS(AxisEnums, SelectPressedValueLeft, SelectPressedValueRight, TouchpadXLeft,
                        TouchpadYLeft, TouchpadXRight, TouchpadYRight, ThumbstickXLeft, ThumbstickXRight,
                        ThumbstickYLeft, ThumbstickYRight, KeyCount, TouchpadLeft, TouchpadRight,
                        ThumbstickLeft, ThumbstickRight)

BOOST_DEFINE_ENUM_CLASS(TouchpadAreaEnums, None, Front, Back, Left, Right)

}  // namespace Telvo::VR
