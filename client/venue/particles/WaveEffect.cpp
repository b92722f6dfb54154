#include "client/venue/particles/WaveEffect.h"

#include <algorithm>
#include <cmath>

int WaveEffect::GetOffset(const engine::Vector3& pos, bool& hasPassed) const {
    // Positions are in units of 20 m here. `curWaveLeft` and `curWaveRight` are angles of the sine wave in
    // radians, which `waveLength` converts to this unit.
    constexpr float MetresPerUnit = 20;
    const float position = std::max((pos.x - minWave) / MetresPerUnit, 0.0f);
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
