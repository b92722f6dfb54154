#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/audio/SoundStream.h"
#include "engine/net/Url.h"
#include "engine/render/Texture.h"

namespace engine {

class FilmSound;
class FilmWork;

/// Options for Film::Open().
struct FilmOptions {
    /// If false, only the sound is decoded.
    bool pictures = true;
    /// Position at which the film starts, in seconds.
    double start = 0;
    /// Maximum number of bytes to read while looking for the film's tracks; 0 for FFmpeg's default.
    int64_t probeSize = 0;
    /// Timeout for the server's response and for each piece of its data.
    double timeoutSeconds = 15;
    /// Decides which web addresses may be fetched: the film's own, those in playlists, and redirect targets.
    AddressCheck allows = {};
};

enum class FilmEvent {
    /// The film has loaded: its duration, its size and the first video frame are available.
    Ready,
    Started,
    FirstPicture,
    SizeChanged,
    StartedBuffering,
    FinishedBuffering,
    /// A Seek() has finished: the video frame at the new position is available.
    FinishedSeeking,
    Finished,
    // After LoadFailed or DecodingFailed, a film raises no more events. Its texture keeps the last video
    // frame.
    LoadFailed,
    DecodingFailed
};

/// Plays a video file, an audio file or a live stream. All media players are built on this class.
///
/// Background threads read and decode the film ahead of time, so no function blocks. The sound is only heard
/// if an AudioSource or audio::Play() plays the stream from CreateSoundStream(). Video then stays in sync
/// with the sound; otherwise it follows the time passed to UpdateAll(). Events are raised once a frame,
/// before the frame callbacks.
///
/// Times are in seconds from the film's beginning. For a live stream, they count from the moment when it was
/// opened, whatever timestamps it contains. Use this class on the main thread only.
class Film {
public:
    /// Opens a web address or a file. Relative paths start in folders::Content(). Play() starts the film.
    static std::shared_ptr<Film> Open(const std::string& address, const FilmOptions& options = {});
    /// Doesn't block: the film's threads end on their own.
    ~Film();
    Film(const Film&) = delete;

    std::function<void(FilmEvent)> onEvent;
    /// Callback for user data in the video stream (SEI messages), which is passed on as raw bytes.
    std::function<void(const std::string&)> onText;

    /// Starts or resumes playback. A film that has finished starts again from the beginning.
    void Play();
    void Pause();
    /// Jumps to the video frame at exactly this time. If `exact` is false, jumps to a keyframe near it
    /// instead, which is faster. Does nothing for live streams.
    void Seek(double seconds, bool exact = true);
    void SetLoop(bool loop);
    /// Sets the playback speed; 1 is normal. At any other speed the film is silent.
    void SetSpeed(float speed);
    /// Sets whether playback slows down instead of skipping video frames, for callers that need every frame.
    void ShowEveryFrame(bool everyFrame) { m_showsEveryFrame = everyFrame; }
    /// Sets the volume, from 0 to 1.
    void SetVolume(float volume);
    /// Rotates stereo sound around the listener, by `yaw` degrees to the left. Has no effect if a spatial
    /// AudioSource plays the sound.
    void SetYaw(float yaw);

    /// Returns true once Duration(), HasVideo(), HasSound() and the size are known.
    bool Ready() const { return m_ready; }
    /// Returns true from Play() until the film is paused, finishes or fails, even while it is buffering.
    bool Playing() const { return m_playing; }
    bool Finished() const { return m_finished; }
    bool Failed() const { return m_failed; }
    double Position() const;
    /// Returns the duration in seconds; infinite for a live stream.
    double Duration() const { return m_duration; }
    bool HasVideo() const { return m_hasVideo; }
    bool HasSound() const { return m_hasSound; }
    int Width() const { return m_width; }
    int Height() const { return m_height; }

    /// Returns a new stream with the film's sound, for an AudioSource or audio::Play(). The stream ends when
    /// the film is destroyed or this function is called again.
    std::shared_ptr<SoundStream> CreateSoundStream();
    /// Puts the current video frame into `texture`, or into a new texture if `texture` is null or has another
    /// size. Returns false if there has been no new frame since the last call.
    bool UpdateTexture(Asset<Texture>& texture);

    /// Returns the master volume, which is multiplied by the volume of each film.
    static float MasterVolume();
    static void SetMasterVolume(float volume);

    /// Advances all films by `seconds` and raises their events. Call this once a frame.
    static void UpdateAll(double seconds);
    /// Ends the threads of all films, waiting at most two seconds. Call this before the process exits.
    static void EndAll();

private:
    Film(const std::string& address, const FilmOptions& options);
    bool IsLive() const;
    void Update(double seconds);
    void ResumeIfDataArrived();
    void FinishWaiting();
    bool HasReserve() const;
    void StartAtTarget();
    void Advance(double seconds);
    void AdvanceClock(double seconds);
    double TakeSoundCorrection();
    bool MustStopAtNextFrame() const;
    void BufferIfStarved(double seconds);
    void LowerQuality();
    void BeginDueRepetitions();
    void DequeueVideoFrames();
    bool IsNextFrameDue() const;
    void DequeueVideoFrame();
    void DequeueTexts();
    void ReportClock(bool isMoving);
    void FinishWhenOver();
    void Finish();
    void Fail(FilmEvent event);
    void QueueEvent(FilmEvent event) { m_events.push_back(event); }
    void RaiseEvents();

    const std::shared_ptr<FilmWork> m_work;
    std::shared_ptr<FilmSound> m_sound;
    bool m_ready = false, m_playing = false, m_finished = false, m_failed = false;
    bool m_hasVideo = false, m_hasSound = false, m_showsEveryFrame = false;
    float m_speed = 1;
    double m_duration = 0;
    int m_width = 0, m_height = 0;

    /// `m_clock`: current time on the playback timeline (see FilmWork), in seconds. `m_clockOffset`: seconds
    /// by which `m_clock` is ahead of Position().
    double m_clock = 0, m_clockOffset = 0;
    /// True after opening, a seek or a stall, until video and sound are available. Playback waits meanwhile.
    bool m_awaitsData = true;
    /// Whether to set `m_clock` to the position that was read, as soon as there is data. False after a stall:
    /// `m_clock` then just continues.
    bool m_mustSetClock = true;
    /// Whether playback waits because of a seek or a stall; each has its own event when the data is there.
    bool m_seeking = false, m_buffering = false;
    /// True if FilmEvent::Started was raised since playback last stopped.
    bool m_raisedStarted = false;
    /// Seconds for which the clock has stood still because nothing arrives from the web.
    double m_starvedSeconds = 0;
    /// Number of times that playback has stopped for buffering.
    int m_bufferingCount = 0;
    /// Pixels of the current video frame, until they are moved to a texture.
    std::vector<std::byte> m_pixels;
    /// `m_hasNewVideoFrame`: whether UpdateTexture() hasn't taken the current video frame yet.
    /// `m_showsNextFrameAtOnce`: whether to show the next video frame even if it isn't due, because playback
    /// begins or a seek has ended.
    bool m_hasNewVideoFrame = false, m_showsNextFrameAtOnce = false;
    /// True if FilmEvent::FirstPicture was raised.
    bool m_raisedFirstPicture = false;
    /// Time at which the current video frame ends, on the same timeline as `m_clock`.
    double m_videoFrameEnd = 0;
    std::vector<FilmEvent> m_events;
    std::vector<std::string> m_texts;
};

}  // namespace engine
