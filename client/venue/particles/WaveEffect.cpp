#include "client/venue/particles/WaveEffect.h"

#include <algorithm>
#include <cmath>

int WaveEffect::GetOffset(const engine::Vector3& pos, bool& hasPassed) const {
    // How far the seat is from where the wave starts, in units of 20 m. Seats behind the start have the
    // distance 0.
    constexpr float MetresPerUnit = 20;
    const float position = std::max((pos.x - minWave) / MetresPerUnit, 0.0f);
    // Convert both ends of the wave from angles to the same unit. In spite of its name, `waveLength` is the
    // sine wave's angle for each unit.
    const float waveBegin = curWaveLeft / waveLength, waveEnd = curWaveRight / waveLength;
    const bool isOutsideWave = position < waveBegin || position > waveEnd;
    if (isOutsideWave) return 0;
    hasPassed = false;

    // The wave has the form of half a sine wave: people in its middle are lifted most.
    constexpr float MaxHeight = 8;
    const float height = std::nearbyint(MaxHeight * std::sin(waveLength * (position - waveBegin)));
    return static_cast<int>(waveSize * height);
}

void WaveEffect::UpdateState(bool hasPassed) {
    // When the wave has passed everybody, it starts again at the first seats.
    if (hasPassed)
        curWaveRight = waveSpeed;
    else
        curWaveRight += waveSpeed;
    // The wave is half a sine wave long.
    curWaveLeft = curWaveRight - static_cast<float>(M_PI);
}
