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

/// What is known before a film is opened.
struct FilmOptions {
    /// Without them only the sound is decoded.
    bool pictures = true;
    /// Seconds.
    double start = 0;
    /// Bytes to look at before it's clear what the film holds; 0 for the usual amount.
    int64_t probeSize = 0;
    /// Seconds that a server may be silent.
    double patience = 15;
    /// Asked for all that is fetched: the address, the parts that a playlist names, and where redirects lead.
    AddressCheck allows = {};
};

enum class FilmEvent {
    /// What follows is known, and the first picture is there.
    Ready,
    Started,
    FirstPicture,
    SizeChanged,
    StartedBuffering,
    FinishedBuffering,
    /// The picture of that moment is there.
    Sought,
    Finished,
    // Each of these is the last one. The last picture stays.
    LoadFailed,
    DecodingFailed
};

/// A film, a sound or a live stream that is being played: what all players stand on.
///
/// Threads of its own read and decode ahead; nothing here waits for them. Pictures follow the sound, as far
/// as that is heard: somebody has to play Sound() with an AudioSource or audio::Play, or it stays silent and
/// the pictures go by the clock. Once a frame, before the frame callbacks, time moves on and events are told.
///
/// Times are seconds from the beginning; those of a live stream count from the moment it was opened, whatever
/// it says itself. Used on the main thread.
class Film {
public:
    /// A web address or a file's path; a relative one counts from the shipped data.
    static std::shared_ptr<Film> Open(const std::string& address, const FilmOptions& options = {});
    /// Waits for nobody.
    ~Film();
    Film(const Film&) = delete;

    std::function<void(FilmEvent)> onEvent;
    /// Texts that travel with the pictures (supplemental enhancement information), as they are.
    std::function<void(const std::string&)> onText;

    /// After the end it begins again.
    void Play();
    void Pause();
    /// An exact one goes to the very picture of that moment, another one to the nearest that is quick to
    /// reach. Ignored by live streams.
    void Seek(double seconds, bool exact = true);
    void SetLoop(bool loop);
    /// 1 is its own pace. At any other it is silent.
    void SetSpeed(float speed);
    /// It waits until each picture was shown, for whoever wants to have them all.
    void SetPatient(bool patient) { m_patient = patient; }
    /// 0 to 1.
    void SetVolume(float volume);
    /// Turns the sound to the left around the listener, in degrees; only for one without a place.
    void SetYaw(float yaw);

    /// True once what follows is known.
    bool Ready() const { return m_ready; }
    /// Between Play and the next pause, end or failure, also while it waits for its server.
    bool Playing() const { return m_playing; }
    bool Finished() const { return m_finished; }
    bool Failed() const { return m_failed; }
    double Position() const;
    /// Infinite for a live stream.
    double Duration() const { return m_duration; }
    bool HasPictures() const { return m_hasPictures; }
    bool HasSound() const { return m_hasSound; }
    int Width() const { return m_width; }
    int Height() const { return m_height; }

    /// To be played by an AudioSource or audio::Play. Ends with the film, and when another one is asked for.
    std::shared_ptr<SoundStream> Sound();
    /// Brings the texture up to date, and makes one at first and after a change of size. False when there was
    /// nothing to do.
    bool Show(Asset<Texture>& texture);

    /// Of all films together, on top of their own.
    static float VolumeOfAll();
    static void SetVolumeOfAll(float volume);

    /// Once a frame.
    static void StepAll(double seconds);
    /// Ends all films and waits a moment for their threads, so that the process can end.
    static void EndAll();

private:
    Film(const std::string& address, const FilmOptions& options);
    void Step(double seconds);
    void Settle();
    void MoveOn(double seconds);
    void FollowSound(double seconds);
    void AskForLess();
    void TakePictures();
    void FinishWhenOver();
    void Finish();
    void Note(FilmEvent event) { m_events.push_back(event); }
    void Fail(FilmEvent event);

    const std::shared_ptr<FilmWork> m_work;
    std::shared_ptr<FilmSound> m_sound;
    bool m_ready = false, m_playing = false, m_finished = false, m_failed = false;
    bool m_hasPictures = false, m_hasSound = false, m_patient = false;
    float m_speed = 1;
    double m_duration = 0;
    int m_width = 0, m_height = 0;

    /// Where it is on the time that only grows, and how much less the film's own time is.
    double m_clock = 0, m_shift = 0;
    /// After opening, a jump and a stall: pictures and sound wait for each other.
    bool m_settling = true;
    /// Of that, when it isn't a stall.
    bool m_begins = true;
    bool m_seeking = false, m_buffering = false, m_started = false;
    double m_stalled = 0;
    /// How often it had to wait for its server.
    int m_waits = 0;
    /// The picture of now; its pixels are with the texture once it is shown.
    std::vector<std::byte> m_pixels;
    bool m_fresh = false, m_wantsPicture = false, m_hadPicture = false;
    double m_pictureEnd = 0;
    std::vector<FilmEvent> m_events;
    std::vector<std::string> m_texts;
};

}  // namespace engine
