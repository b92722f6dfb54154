#pragma once

#include <span>

#include "engine/scene/SceneObject.h"

namespace engine {

/// Receives sound while it plays, and may change it. On an object with an AudioSource, the filter receives
/// the sound of that source. On the object of the active AudioListener, it receives everything that is heard.
///
/// Call Join() in the component's OnJoin(), and Leave() in its OnLeave(). OnSound() isn't called before the
/// end of the frame in which Join() was called, so never before OnEnabled(). Leave() blocks while OnSound()
/// runs on another thread. After Leave(), OnSound() isn't called any more.
class SoundFilter {
public:
    virtual ~SoundFilter() = default;

    /// Called with each block of sound: samples from -1 to 1, with the channels interleaved. On the
    /// listener's object, this function runs on the sound card's thread. There, it must not block or use
    /// engine objects, and needs a lock or an atomic for data that the main thread changes.
    virtual void OnSound(std::span<float> samples, int channels) = 0;

    void Join(Component& self);
    void Leave();
};

}  // namespace engine
