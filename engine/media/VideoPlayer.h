#pragma once

#include <memory>
#include <string>

#include "engine/base/Event.h"
#include "engine/net/Url.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Application;
class AudioSource;
class Film;
enum class FilmEvent;

BOOST_DEFINE_ENUM_CLASS(VideoEvent, ReadyToPlay, Started, FirstFrameReady, FinishedPlaying, Error,
                        ResolutionChanged, StartedBuffering, FinishedBuffering)

/// Plays a film, a sound or a live stream. Threads of its own read and decode; no frame waits for them.
///
/// Disabled, and while the application is paused, it holds on; if it was playing, it goes on afterwards.
class VideoPlayer : public Component {
public:
    /// The codes that come with VideoEvent::Error.
    static constexpr int LoadFailed = 100, DecodingFailed = 200;

    /// On the main thread; the number is an error's code, else 0.
    Event<VideoEvent, int> event;

    /// With the picture's number since the film was opened, from 0, once Picture() is this one. Who listens
    /// misses none: the film goes on when each has been told, and not while it is paused.
    Event<int> frameReady;

    bool loop = false;
    /// 1 is the film's own pace; at any other it is silent.
    float speed = 1;
    /// What films may be fetched from, as FilmOptions has it; for those opened afterwards.
    AddressCheck allows;

    /// A web address or a file's path; a relative one counts from the shipped data. What was open is closed.
    /// Plays once it can when `play` says so.
    void Open(const std::string& address, bool play);
    /// Gives back the pictures too.
    void Close();
    void Play();
    void Pause();
    /// Pauses at the beginning.
    void Stop();
    /// To the very picture of that moment, within what can be reached.
    void Seek(double seconds);

    /// From Open to Close, also while it is still loading.
    bool HasMedia() const;
    /// True once what follows is known.
    bool HasInformation() const;
    bool CanPlay() const;
    /// From Play, as soon as it can, to the next pause or the end; also while it holds on or waits for data.
    bool IsPlaying() const;
    bool IsPaused() const;
    bool IsFinished() const;
    double Time() const;
    /// Seconds; infinite for a live stream.
    double Duration() const;
    /// How far Seek gets; 0 for a live stream.
    double SeekableEnd() const;
    bool HasVideo() const;
    int Width() const;
    int Height() const;

    /// What is shown now; none before the first picture. Always the same texture until the size changes.
    const Asset<Texture>& Picture() const { return m_picture; }
    /// Counts up with every picture.
    int PictureCount() const { return m_pictures; }
    /// Whether Picture() is upside down. Ours never is.
    bool PictureNeedsFlip() const { return false; }

    float Volume() const { return m_volume; }
    /// 0 to 1.
    void SetVolume(float volume);
    /// Lets the sound come from this source, and so from its place. None is everywhere alike.
    /// It plays nothing else meanwhile.
    void SetOutput(Maybe<AudioSource> output);

    /// Of all players together, on top of their own.
    static float VolumeOfAll();
    static void SetVolumeOfAll(float volume);

    BOOST_DESCRIBE_CLASS(VideoPlayer, (Component), (loop, speed, Play, Pause, Stop), (), ())

    VideoPlayer();
    ~VideoPlayer() override;

    void OnPause(bool paused) override;

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    friend struct VideoPlayers;

    void Step();
    void TakePicture();
    void PlaySound();
    void Hear(FilmEvent what);
    /// Plays or holds on, as its user and everything else wants.
    void Follow();

    std::shared_ptr<Film> m_film;
    Asset<Texture> m_picture;
    int m_pictures = 0, m_told = 0;
    float m_volume = 1;
    Ref<AudioSource> m_output;
    bool m_wanted = false, m_joined = false;
};

namespace media {

/// Makes the players known and moves them on, once a frame.
void Start(Application& application);
void Stop();

}  // namespace media

}  // namespace engine
