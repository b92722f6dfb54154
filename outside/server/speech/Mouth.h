#pragma once

#include <array>
#include <string_view>

#include "outside/server/speech/Voice.h"

namespace outside::speech {

/// A face at one moment of the speech: blend-shape weights from 0 to 1, in the order of `Names`.
///
/// Always send all weights. Clients keep the last value of a weight that is missing.
struct Face {
    static constexpr std::string_view Names[] = {
        "jawOpen",        "mouthFunnel",     "mouthPucker",    "mouthStretchLeft", "mouthStretchRight",
        "mouthPressLeft", "mouthPressRight", "mouthRollLower", "eyeBlinkLeft",     "eyeBlinkRight"};

    std::array<float, std::size(Names)> weights{};
};

constexpr double FrameTime = 0.04;

/// Returns the faces for a speech, one for each frame, and at least one. The lips meet at m, b and p, and are
/// round at o and u; the jaw opens for a. In the last face the mouth is closed.
std::vector<Face> FaceAnimation(const Speech& speech);

}  // namespace outside::speech
