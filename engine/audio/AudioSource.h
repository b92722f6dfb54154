#pragma once

#include <memory>

#include "engine/audio/AudioClip.h"
#include "engine/audio/SoundStream.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Application;

/// Plays a clip at its object's position, or without a position if `spatial` is false.
///
/// A spatial source gets quieter with the distance from the listener. SetClip() stops the clip that is
/// playing. Without a sound card, clips still play in real time, so a clip that doesn't loop ends after its
/// length.
class AudioSource : public Component {
public:
    bool loop = false;
    bool playOnEnable = false;
    bool spatial = true;
    /// Whether AudioListener::Volume() has no effect on this source.
    bool ignoresListenerVolume = false;
    /// Distances from the listener in metres. A spatial source has its full volume up to `nearDistance`, and
    /// gets no quieter beyond `farDistance`.
    float nearDistance = 1, farDistance = 50;
    /// Radius of the source in metres. Close to a large source, the sound comes from all around.
    float radius = 0;

    const Asset<AudioClip>& Clip() const { return clip; }
    void SetClip(Asset<AudioClip> value);
    float Volume() const { return volume; }
    /// Sets the volume, from 0 to 1.
    void SetVolume(float value) { volume = value; }

    /// Plays the clip from the position set by SetTime(), by default from its beginning. Restarts the
    /// clip if it's already playing.
    void Play();
    /// Plays `stream` instead of the clip, until the stream ends, Stop() is called or this component is
    /// disabled.
    void PlayStream(std::shared_ptr<SoundStream> stream);
    /// Stops playing and goes back to the beginning. Can also be called when nothing plays.
    void Stop();
    /// Returns how often Stop() has been called. Code that loads a sound and then plays it compares this
    /// number before and after loading. If the number has changed, the sound isn't wanted any more.
    uint32_t StopCount() const { return m_stops; }
    bool IsPlaying() const;
    /// Returns the position in seconds from the clip's beginning.
    float Time() const;
    void SetTime(float seconds);

    BOOST_DESCRIBE_CLASS(AudioSource, (Component),
                         (loop, playOnEnable, spatial, nearDistance, farDistance, radius, Play, Stop),
                         (clip, volume), ())

    AudioSource();
    ~AudioSource() override;

protected:
    void OnJoin() override;
    void OnLeave() override;
    Asset<AudioClip> clip;
    float volume = 1;

private:
    friend class Mixer;
    struct Voice;
    void FadeOut();

    std::unique_ptr<Voice> m_voice;
    uint32_t m_stops = 0;
};

/// The point from which the user hears the scene, usually on the main camera. If several listeners are
/// enabled, the one that was enabled last is used.
class AudioListener : public Component {
public:
    /// Returns the overall volume, from 0 to 1, by which the volume of each source is multiplied. Voice chat
    /// has a volume of its own.
    static float Volume();
    static void SetVolume(float volume);

    BOOST_DESCRIBE_CLASS(AudioListener, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

namespace audio {

/// Registers the component types and starts to play on the sound card. Without a card, sound is still mixed
/// in real time, but not heard.
void Start(Application& application);
void Stop();

/// Plays a stream to its end, without a position in the scene.
void Play(std::shared_ptr<SoundStream> stream);

/// Starts recording everything that is heard. EndOutputRecording() returns the recording.
void BeginOutputRecording();
Asset<AudioClip> EndOutputRecording();

}  // namespace audio

}  // namespace engine
