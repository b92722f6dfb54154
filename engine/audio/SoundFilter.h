#pragma once

#include <span>

#include "engine/scene/SceneObject.h"

namespace engine {

/// Hears, and may change, the sound that passes its object: what the AudioSource there plays, or, beside the
/// AudioListener that counts, all that is heard.
///
/// Counts from the end of the frame with Join() to Leave(), which belong into OnJoin() and OnLeave(). So the
/// first block comes after OnEnabled(), and none after OnDisabled() has ended: when Leave() returns, nobody
/// works on one any more.
class SoundFilter {
public:
    virtual ~SoundFilter() = default;

    /// Numbers from -1 to 1, the channels of each moment side by side. What is heard comes on the sound
    /// card's own thread and can't wait: use nothing here that the main thread changes without a lock or an
    /// atomic, and no engine object.
    virtual void OnSound(std::span<float> samples, int channels) = 0;

    void Join(Component& self);
    void Leave();
};

}  // namespace engine
