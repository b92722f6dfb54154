#include "client/voice/record/AudioResampler.h"

#include <algorithm>
#include <cmath>

namespace Telvo::Zuzi::QEL::Rtc {

/// Interpolates on a smooth curve, a cubic B-spline.
float AudioResampler::BsplineInterpolate4p3o(float y0, float y1, float y2, float y3, float x) {
    // Coefficients of the cubic polynomial between `y1` and `y2`.
    const float neighbourSum = y0 + y2;
    const float c0 = neighbourSum / 6 + 2 * y1 / 3;
    const float c1 = (y2 - y0) / 2;
    const float c2 = neighbourSum / 2 - y1;
    const float c3 = (y1 - y2) / 2 + (y3 - y0) / 6;
    return std::clamp(((c3 * x + c2) * x + c1) * x + c0, -1.0f, 1.0f);
}

AudioResampler::AudioResampler(int32_t inputSampleRate, int32_t inputChannels, int32_t outputSampleRate,
                               Interpolator interpolator)
    : _inputSampleRate(inputSampleRate),
      _inputChannels(inputChannels),
      _outputSampleRate(outputSampleRate),
      _interpolator(interpolator ? interpolator : &BsplineInterpolate4p3o) {}

void AudioResampler::Offer(std::span<const float> samples) {
    const auto channels = static_cast<size_t>(_inputChannels);
    while (samples.size() >= channels) {
        // Mix the channels into one.
        float sum = 0;
        for (const float sample : samples.first(channels)) sum += sample;
        const float mixed = sum / static_cast<float>(channels);
        samples = samples.subspan(channels);

        if (_inputSampleRate == _outputSampleRate)
            Write(mixed);
        else
            Interpolate(mixed);
    }
    if (m_outputBytes > 0) DeliverSamples();
}

/// Takes the next input sample, and writes the output samples that can now be calculated.
///
/// Each output sample is calculated from the latest four input samples, and lies between the second and the
/// third of them. If the output has a higher rate than the input, there can be several output samples for the
/// same four input samples. If it has a lower rate, there can be none.
void AudioResampler::Interpolate(float sample) {
    InputSample(m_inputCount) = sample;
    ++m_inputCount;
    const bool isBufferFull = m_inputCount == 4;
    if (!isBufferFull) return;

    WriteInterpolated();
    // Drop the oldest input sample.
    m_oldest = (m_oldest + 1) % 4;
    --m_inputCount;
}

/// Writes the output samples that lie between the second and the third sample of the full input buffer.
void AudioResampler::WriteInterpolated() {
    for (;;) {
        // Position of the output sample, counted in input samples.
        const auto position =
            static_cast<float>(static_cast<double>(m_outputIndex) * _inputSampleRate / _outputSampleRate);
        const bool needsNextInput = static_cast<int32_t>(position) != m_inputIndex;
        if (needsNextInput) {
            ++m_inputIndex;
            return;
        }
        Write(_interpolator(InputSample(0), InputSample(1), InputSample(2), InputSample(3),
                            position - static_cast<float>(m_inputIndex)));

        const bool isEndOfSecond = m_outputIndex == _outputSampleRate;
        if (isEndOfSecond) {
            // Count from the start again every second: larger indexes would make `position` less precise. The
            // sample that was just written is number 0 of the new second, so the next one is number 1.
            m_outputIndex = 1;
            m_inputIndex = 0;
            return;
        }
        ++m_outputIndex;
    }
}

/// Appends a sample to the output, as a 16-bit number with the low byte first.
void AudioResampler::Write(float sample) {
    // fmin() and fmax() also turn NaN into a valid number.
    const auto value = static_cast<int32_t>(std::fmin(std::fmax(sample * 32768, -32768.0f), 32767.0f));
    _outputBuffer[m_outputBytes++] = static_cast<uint8_t>(value);
    _outputBuffer[m_outputBytes++] = static_cast<uint8_t>(value >> 8);
    if (m_outputBytes == _outputBuffer.size()) DeliverSamples();
}

void AudioResampler::DeliverSamples() {
    const size_t size = std::exchange(m_outputBytes, 0);
    ResampleData.Raise(std::span(_outputBuffer).first(size));
}

}  // namespace Telvo::Zuzi::QEL::Rtc
