#pragma once

#include "engine/base/Vector.h"

/// A wave that runs across a block of seats. People get up as it reaches them, and then sit down again.
class WaveEffect {
public:
    /// Position across the hall at which the wave starts.
    float minWave = -8.681585f;
    /// In spite of its name, this is the angle in radians by which the sine wave advances in 20 m.
    float waveLength = 3;
    /// How far the wave moves with each update, as an angle in radians.
    float waveSpeed = 0.2f;
    float waveSize = 0.5f;
    /// Where the wave begins and ends now, as angles in radians.
    float curWaveLeft = -3.0915928f, curWaveRight = 0.05f;

    /// Returns how many metres the person on the seat at `pos` is lifted. Sets `hasPassed` to false if the
    /// wave is at that seat, otherwise leaves it unchanged.
    int GetOffset(const engine::Vector3& pos, bool& hasPassed) const;
    /// Moves the wave on. If `hasPassed` is true, restarts it: pass true once the wave has passed everybody.
    void UpdateState(bool hasPassed);
};
