#include "client/voice/record/AudioResampler.h"

#include <algorithm>
#include <cmath>

namespace Telvo::Zuzi::QEL::Rtc {

float AudioResampler::BsplineInterpolate4p3o(float y0, float y1, float y2, float y3, float x) {
    const float ends = y0 + y2;
    const float c0 = ends / 6 + 2 * y1 / 3;
    const float c1 = (y2 - y0) / 2;
    const float c2 = ends / 2 - y1;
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
    for (; samples.size() >= channels; samples = samples.subspan(channels)) {
        float sum = 0;
        for (const float sample : samples.first(channels)) sum += sample;
        const float mixed = sum / static_cast<float>(channels);
        if (_inputSampleRate == _outputSampleRate)
            Write(mixed);
        else
            Interpolate(mixed);
    }
    if (m_filled > 0) DeliverSamples();
}

void AudioResampler::Interpolate(float sample) {
    const auto window = [this](uint32_t place) -> float& {
        return _interpolateSamples[(_interpolateStartIndex + place) % 4];
    };
    window(_interpolateSampleCount) = sample;
    if (++_interpolateSampleCount < 4) return;
    for (bool more = true; more; ++_sampleIndex) {
        const auto place =
            static_cast<float>(static_cast<double>(_sampleIndex) * _inputSampleRate / _outputSampleRate);
        if (static_cast<int32_t>(place) != _interpolateOffset) {
            ++_interpolateOffset;
            break;
        }
        Write(_interpolator(window(0), window(1), window(2), window(3),
                            place - static_cast<float>(_interpolateOffset)));
        if (_sampleIndex == _outputSampleRate) {
            // Reset both indexes every second: larger ones would make `place` less precise.
            _sampleIndex = _interpolateOffset = 0;
            more = false;
        }
    }
    _interpolateStartIndex = (_interpolateStartIndex + 1) % 4;
    --_interpolateSampleCount;
}

void AudioResampler::Write(float sample) {
    // fmin() and fmax() also turn NaN into a valid number.
    const auto value = static_cast<int32_t>(std::fmin(std::fmax(sample * 32768, -32768.0f), 32767.0f));
    _outputBuffer[m_filled++] = static_cast<uint8_t>(value);
    _outputBuffer[m_filled++] = static_cast<uint8_t>(value >> 8);
    if (m_filled == _outputBuffer.size()) DeliverSamples();
}

void AudioResampler::DeliverSamples() {
    ResampleData.Raise(std::span(_outputBuffer).first(std::exchange(m_filled, 0)));
}

}  // namespace Telvo::Zuzi::QEL::Rtc
