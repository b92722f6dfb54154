#pragma once

#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/audio/AudioClip.h"

namespace LOM::Moxel {

/// Between clips and 16-bit samples, little-endian.
struct AudioClipConvert {
    using Clip = engine::Asset<engine::AudioClip>;

    static Clip ToAudioClip(std::span<const float> samples, std::string name, int channels, int frequency);
    /// Of the first `frames` moments.
    static std::string ToBytesPCM(const engine::AudioClip& clip,
                                  size_t frames = std::numeric_limits<size_t>::max());
    static Clip ToAudioClipPCM(std::string_view buffer, std::string name, int channels, int frequency);
    /// Throws a CryptoError.
    static Clip ToAudioClipPCMBase64(std::string_view base64, std::string name, int channels, int frequency);
    /// One clip for each channel of two, else one for all; none for what has no sound in it. The header is
    /// taken on trust.
    static std::vector<Clip> ToAudioClipWAV(std::string_view buffer, const std::string& name);
};

}  // namespace LOM::Moxel
