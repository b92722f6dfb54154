#pragma once

#include <memory>

#include "engine/audio/AudioClip.h"
#include "engine/audio/SoundStream.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Application;

/// Plays a clip from its object's place, or, when it isn't spatial, from everywhere alike.
///
/// Time runs on without a sound card: a clip that doesn't loop ends after its length. A new clip replaces the
/// one that plays. Sound falls off with the distance from the listener.
class AudioSource : public Component {
public:
    bool loop = false;
    bool playOnEnable = false;
    bool spatial = true;
    /// As loud as ever while the listener's volume is low.
    bool ignoresListener = false;
    /// Metres up to which a spatial source is at its loudest, and beyond which it gets no quieter.
    float nearDistance = 1, farDistance = 50;
    /// Metres from its place to its edge. Up close, a wide one sounds from all around.
    float radius = 0;

    const Asset<AudioClip>& Clip() const { return clip; }
    void SetClip(Asset<AudioClip> value);
    float Volume() const { return volume; }
    /// 0 to 1.
    void SetVolume(float value) { volume = value; }

    /// From the set position. Starts over when it plays already.
    void Play();
    /// In place of a clip that plays. Ends with the stream, with Stop() and when this is disabled.
    void PlayStream(std::shared_ptr<SoundStream> stream);
    /// Goes back to the beginning. Harmless on a silent source.
    void Stop();
    /// How often it was stopped. Who loads a sound first sees by it whether the sound is still wanted.
    uint32_t Stops() const { return m_stops; }
    bool IsPlaying() const;
    /// Seconds from the clip's beginning.
    float Position() const;
    void SetPosition(float seconds);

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
    void Silence();

    std::unique_ptr<Voice> m_voice;
    uint32_t m_stops = 0;
};

/// Where the user hears from; usually on the main camera. The last one enabled counts.
class AudioListener : public Component {
public:
    /// Of all sources, 0 to 1. Voice rooms have their own.
    static float Volume();
    static void SetVolume(float volume);

    BOOST_DESCRIBE_CLASS(AudioListener, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

namespace audio {

/// Registers the component types and plays on the sound card, or in real time into nothing where there is
/// none.
void Start(Application& application);
void Stop();

/// Plays a stream that has no place, until it has ended.
void Play(std::shared_ptr<SoundStream> stream);

/// Keeps what is heard from now on; EndRecording gives it.
void BeginRecording();
Asset<AudioClip> EndRecording();

}  // namespace audio

}  // namespace engine
