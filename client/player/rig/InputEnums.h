#pragma once

#include "engine/base/Describe.h"

namespace Telvo::VR {

// Scripts rely on the names and numbers of these enumerators, so don't change them. Don't import them with
// `using enum` either, since some names occur in two enumerations.

/// Buttons on the headset.
BOOST_DEFINE_ENUM_CLASS(HeadEnums, Enter, VolumeUp, VolumeDown, Return)

/// Buttons of the hand controllers. The values before KeyCount are buttons of one particular hand. The values
/// from Select to Back mean the same buttons on either hand. X to B are the buttons with these letters.
BOOST_DEFINE_ENUM_CLASS(KeyEnums, SelectLeft, SelectRight, MenuLeft, MenuRight, GraspLeft, GraspRight,
                        TouchpadTouchedLeft, TouchpadTouchedRight, TouchpadPressedLeft, TouchpadPressedRight,
                        ThumbstickPressedLeft, ThumbstickPressedRight, BackLeft, BackRight, KeyCount, Select,
                        Menu, Grasp, TouchpadTouched, TouchpadPressed, ThumbstickPressed, Back, X, Y, A, B)

/// Axes of the hand controllers. The values before KeyCount are single axes. The values after it mean both
/// axes of a touchpad or thumbstick.
BOOST_DEFINE_ENUM_CLASS(AxisEnums, SelectPressedValueLeft, SelectPressedValueRight, TouchpadXLeft,
                        TouchpadYLeft, TouchpadXRight, TouchpadYRight, ThumbstickXLeft, ThumbstickXRight,
                        ThumbstickYLeft, ThumbstickYRight, KeyCount, TouchpadLeft, TouchpadRight,
                        ThumbstickLeft, ThumbstickRight)

BOOST_DEFINE_ENUM_CLASS(TouchpadAreaEnums, None, Front, Back, Left, Right)

}  // namespace Telvo::VR
