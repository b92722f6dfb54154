#include "client/venue/particles/WaveEffect.h"

#include <algorithm>
#include <cmath>

int WaveEffect::GetOffset(const engine::Vector3& pos, bool& finishWave) const {
    const float place = std::max((pos.x - minWave) / 20, 0.0f);
    if (place < curWaveLeft / waveLength || place > curWaveRight / waveLength) return 0;
    finishWave = false;
    return static_cast<int>(waveSize *
                            std::nearbyint(8 * std::sin(waveLength * (place - curWaveLeft / waveLength))));
}

void WaveEffect::UpdateState(bool bfinish) {
    curWaveRight = bfinish ? waveSpeed : curWaveRight + waveSpeed;
    curWaveLeft = curWaveRight - static_cast<float>(M_PI);
}
