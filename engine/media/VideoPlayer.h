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

/// Plays a video file, an audio file or a live stream. Reads and decodes on background threads, so that it
/// doesn't delay any frame.
///
/// While the component is disabled or the application is paused, playback pauses. If the film was playing
/// before, it resumes afterwards.
class VideoPlayer : public Component {
public:
    /// Error codes that `event` passes with VideoEvent::Error.
    static constexpr int LoadFailed = 100, DecodingFailed = 200;

    /// Raised on the main thread. The number is the error code for VideoEvent::Error, otherwise 0.
    Event<VideoEvent, int> event;

    /// Raised for every video frame, with the frame's number since the film was opened, starting from 0.
    /// Picture() then shows this frame. While there are listeners, playback skips no frames. A listener that
    /// needs more time can pause the player.
    Event<int> frameReady;

    bool loop = false;
    /// Playback speed; 1 is normal. At any other speed the film is silent.
    float speed = 1;
    /// Decides which web addresses may be fetched; see FilmOptions::allows. Takes effect with the next
    /// Open().
    AddressCheck allows;

    /// Closes the current film and opens a web address or a file. Relative paths start in folders::Content().
    /// If `play` is true, the film starts as soon as it has loaded.
    void Open(const std::string& address, bool play);
    /// Closes the film and releases its texture.
    void Close();
    void Play();
    void Pause();
    /// Pauses and goes back to the beginning.
    void Stop();
    /// Jumps to the video frame at exactly this time, or to the end if the film is shorter. Does nothing for
    /// live streams.
    void Seek(double seconds);

    /// Returns true from Open() to Close(), even while the film is still loading.
    bool HasMedia() const;
    /// Returns true once the film's duration, size and tracks are known.
    bool HasMetadata() const;
    bool CanPlay() const;
    /// Returns true from Play() until Pause() or the end of the film, but not while the film is still
    /// loading. Buffering, disabling the component and pausing the application don't change this.
    bool IsPlaying() const;
    bool IsPaused() const;
    bool IsFinished() const;
    double Time() const;
    /// Returns the duration in seconds; infinite for a live stream.
    double Duration() const;
    /// Returns the latest time that Seek() can reach, in seconds; 0 for a live stream.
    double SeekableEnd() const;
    bool HasVideo() const;
    int Width() const;
    int Height() const;

    /// Returns the texture with the current video frame; null until the first frame has arrived. It stays the
    /// same texture until the video's size changes.
    const Asset<Texture>& Picture() const { return m_picture; }
    /// Returns the number of video frames shown since the film was opened.
    int PictureCount() const { return m_pictureCount; }
    /// Returns false: Picture() is never upside down.
    bool PictureNeedsFlip() const { return false; }

    float Volume() const { return m_volume; }
    /// Sets the volume, from 0 to 1.
    void SetVolume(float volume);
    /// Sets the AudioSource that plays the film's sound, so that the sound comes from its position. Null
    /// plays the sound without a position. The source can't play anything else meanwhile.
    void SetOutput(Maybe<AudioSource> output);

    /// Returns the master volume. Each VideoPlayer plays at its own Volume(), multiplied by this.
    static float MasterVolume();
    static void SetMasterVolume(float volume);

    BOOST_DESCRIBE_CLASS(VideoPlayer, (Component), (loop, speed, Play, Pause, Stop), (), ())

    VideoPlayer();
    ~VideoPlayer() override;

    void OnPause(bool paused) override;

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    friend struct VideoPlayers;

    void Update();
    void UpdatePicture();
    void PlaySound();
    void OnFilmEvent(FilmEvent what);
    void PlayOrPause();

    std::shared_ptr<Film> m_film;
    Asset<Texture> m_picture;
    /// `m_pictureCount`: see PictureCount(). `m_reportedPictureCount`: its value when `frameReady` was last
    /// raised.
    int m_pictureCount = 0, m_reportedPictureCount = 0;
    float m_volume = 1;
    Ref<AudioSource> m_output;
    /// `m_wantsToPlay`: whether the film should play; see PlayOrPause(). `m_isEnabled`: true from OnJoin() to
    /// OnLeave().
    bool m_wantsToPlay = false, m_isEnabled = false;
};

namespace media {

/// Registers the component type VideoPlayer. From then on, all films and players are updated once a frame.
void Start(Application& application);
void Stop();

}  // namespace media

}  // namespace engine
