#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// Converts a stream of sound to another sample rate, and to 16-bit samples in one channel. The input may
/// have any rate and any number of channels.
///
/// Use a resampler for one stream only: it keeps a few samples between two calls of Offer().
class AudioResampler {
public:
    /// Interpolates between four neighbouring samples. `x`: position between `y1` and `y2`, from 0 to 1.
    using Interpolator = float (*)(float y0, float y1, float y2, float y3, float x);
    static float BsplineInterpolate4p3o(float y0, float y1, float y2, float y3, float x);

    /// Maximum number of samples that `ResampleData` passes at once.
    static constexpr size_t MaxSamples = 2048;

    AudioResampler(int32_t inputSampleRate, int32_t inputChannels, int32_t outputSampleRate,
                   Interpolator interpolator = nullptr);

    /// Raised with each block of converted samples. They're little-endian, and only valid during the call.
    engine::Event<std::span<const uint8_t>> ResampleData;

    /// Converts the next samples, and raises `ResampleData` with all results before it returns. Samples go
    /// from -1 to 1. If there are several channels, they're interleaved and have the same number of samples.
    void Offer(std::span<const float> samples);

private:
    void Interpolate(float sample);
    void WriteInterpolated();
    /// Returns an element of `m_latestInput`, counted from the oldest sample.
    float& InputSample(uint32_t index) { return m_latestInput[(m_oldest + index) % 4]; }
    void Write(float sample);
    void DeliverSamples();

    int32_t _inputSampleRate, _inputChannels, _outputSampleRate;
    Interpolator _interpolator;
    /// A ring buffer with the latest input samples. `m_oldest`: where the oldest one is in the buffer.
    std::array<float, 4> m_latestInput{};
    uint32_t m_oldest = 0, m_inputCount = 0;
    // Both count from the start of the current second. `m_outputIndex`: index of the next output sample.
    // `m_inputIndex`: index of the oldest input sample in the ring buffer.
    int32_t m_outputIndex = 1, m_inputIndex = 0;
    std::array<uint8_t, MaxSamples * 2> _outputBuffer;
    /// Number of bytes in `_outputBuffer` that weren't delivered yet.
    size_t m_outputBytes = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
