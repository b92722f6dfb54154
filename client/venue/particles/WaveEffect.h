#pragma once

#include "engine/base/Vector.h"

/// A wave that runs across a block of seats. Whoever it passes gets up and sits down again.
class WaveEffect {
public:
    /// Where it begins, across the hall.
    float minWave = -8.681585f;
    float waveLength = 3;
    /// How far it gets with each update.
    float waveSpeed = 0.2f;
    float waveSize = 0.5f;
    float curWaveLeft = -3.0915928f, curWaveRight = 0.05f;

    /// How high somebody on this seat rises. Clears the flag when the wave is there.
    int GetOffset(const engine::Vector3& pos, bool& finishWave) const;
    /// Moves on, or begins again once it has passed everybody.
    void UpdateState(bool bfinish);
};
