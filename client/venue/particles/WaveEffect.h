#pragma once

#include "engine/base/Vector.h"

/// A wave that runs across a block of seats. People get up as it reaches them, and then sit down again.
class WaveEffect {
public:
    /// Position across the hall at which the wave starts.
    float minWave = -8.681585f;
    float waveLength = 3;
    /// How far the wave moves with each update.
    float waveSpeed = 0.2f;
    float waveSize = 0.5f;
    float curWaveLeft = -3.0915928f, curWaveRight = 0.05f;

    /// Returns how far the person on the seat at `pos` is lifted. Sets `hasPassed` to false if the wave is
    /// at that seat.
    int GetOffset(const engine::Vector3& pos, bool& hasPassed) const;
    /// Moves the wave on. If `hasPassed` is true, restarts it: pass true once the wave has passed everybody.
    void UpdateState(bool hasPassed);
};
