#pragma once

#include <algorithm>

#include "engine/base/Vector.h"

namespace Telvo::APPFramework::InputSDK::TeleportUtil {

/// Maps `num` linearly from the range [low1, high1] to [low2, high2].
inline float RemapNumber(float num, float low1, float high1, float low2, float high2) {
    return low2 + (num - low1) * (high2 - low2) / (high1 - low1);
}
/// Like RemapNumber(), but clamps the result to the second range.
inline float RemapNumberClamped(float num, float low1, float high1, float low2, float high2) {
    return std::clamp(RemapNumber(num, low1, high1, low2, high2), std::min(low2, high2),
                      std::max(low2, high2));
}
/// Does nothing. Kept for scripts that call it.
inline void DrawCross(engine::Vector3 /*origin*/, engine::Colour /*colour*/, float /*size*/) {}

}  // namespace Telvo::APPFramework::InputSDK::TeleportUtil
