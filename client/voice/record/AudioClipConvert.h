#pragma once

#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/audio/AudioClip.h"

namespace LOM::Moxel {

/// Converts between audio clips and sound data. PCM data consists of 16-bit little-endian samples.
struct AudioClipConvert {
    using Clip = engine::Asset<engine::AudioClip>;

    static Clip ToAudioClip(std::span<const float> samples, std::string name, int channels, int frequency);
    /// Converts the first `frames` frames of the clip to PCM data with 16-bit samples. A frame has one sample
    /// for each channel.
    static std::string ToBytesPCM(const engine::AudioClip& clip,
                                  size_t frames = std::numeric_limits<size_t>::max());
    static Clip ToAudioClipPCM(std::string_view buffer, std::string name, int channels, int frequency);
    /// Throws a CryptoError if `base64` is invalid.
    static Clip ToAudioClipPCMBase64(std::string_view base64, std::string name, int channels, int frequency);
    /// Returns one clip for each channel of a stereo file. Reads any other file as mono, and returns a single
    /// clip. Returns no clips if the file has no sound data or no valid sample rate. The samples must have 16
    /// bits: this isn't checked.
    static std::vector<Clip> ToAudioClipWAV(std::string_view buffer, const std::string& name);
};

}  // namespace LOM::Moxel
