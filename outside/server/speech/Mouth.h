#pragma once

#include <array>
#include <string_view>

#include "outside/server/speech/Voice.h"

namespace outside::speech {

/// What a face does while it speaks: weights from 0 to 1, in the order of the names.
///
/// A face keeps what nobody changes, so every frame names them all.
struct Face {
    static constexpr std::string_view Names[] = {
        "jawOpen",        "mouthFunnel",     "mouthPucker",    "mouthStretchLeft", "mouthStretchRight",
        "mouthPressLeft", "mouthPressRight", "mouthRollLower", "eyeBlinkLeft",     "eyeBlinkRight"};

    std::array<float, std::size(Names)> weights{};
};

constexpr double FrameTime = 0.04;

/// One face for each frame of the speech, at least one; the last one has its mouth closed. The lips meet at
/// m, b and p, are round at o and u, and the jaw opens for a.
std::vector<Face> Faces(const Speech& speech);

}  // namespace outside::speech
