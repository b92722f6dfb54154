#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// Makes 16-bit samples of one channel from a stream of sound at any rate, with any number of channels.
///
/// Belongs to one stream: a few samples of the past are kept between two offers.
class AudioResampler {
public:
    /// A curve through four neighbours; x goes from 0 to 1 between the second and the third.
    using Interpolator = float (*)(float y0, float y1, float y2, float y3, float x);
    static float BsplineInterpolate4p3o(float y0, float y1, float y2, float y3, float x);

    /// Of one block.
    static constexpr size_t MaxSamples = 2048;

    AudioResampler(int32_t inputSampleRate, int32_t inputChannels, int32_t outputSampleRate,
                   Interpolator interpolator = nullptr);

    /// One block of little-endian samples, valid during the call.
    engine::Event<std::span<const uint8_t>> ResampleData;

    /// Whole moments, their channels side by side, from -1 to 1. All that comes of them has been delivered
    /// when the call returns.
    void Offer(std::span<const float> samples);

private:
    void Interpolate(float sample);
    void Write(float sample);
    void Deliver();

    int32_t _inputSampleRate, _inputChannels, _outputSampleRate;
    Interpolator _interpolator;
    /// Used in a circle.
    std::array<float, 4> _interpolateSamples{};
    uint32_t _interpolateStartIndex = 0, _interpolateSampleCount = 0;
    // Within the present second: the next sample that goes out, and the window's oldest one that came in.
    int32_t _sampleIndex = 1, _interpolateOffset = 0;
    std::array<uint8_t, MaxSamples * 2> _outputBuffer;
    size_t m_filled = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
