#include "engine/media/Film.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "engine/base/Log.h"
#include "engine/media/FilmSound.h"
#include "engine/media/FilmWork.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {

float g_masterVolume = 1;

/// Returns all open films, for UpdateAll() and EndAll(). Some entries may have expired. The list is never
/// destroyed, so that films can be opened until the process ends.
std::vector<std::weak_ptr<Film>>& Films() {
    static std::vector<std::weak_ptr<Film>>& films = *new std::vector<std::weak_ptr<Film>>;
    return films;
}

/// Counts the films that are being read. This object is never destroyed, since the films' threads may outlive
/// main().
struct Readers {
    std::mutex mutex;
    std::condition_variable changed;
    int count = 0;

    static Readers& Get() {
        static Readers& readers = *new Readers;
        return readers;
    }
    /// Returns true if no more films may be opened. Without this limit, a space with many films could use up
    /// all memory and processor time.
    bool Full() {
        constexpr int MaxFilms = 16;
        std::lock_guard lock(mutex);
        return count >= MaxFilms;
    }
    void ChangeCount(int difference) {
        std::lock_guard lock(mutex);
        count += difference;
        changed.notify_all();
    }
};

/// The main function of a film's reader thread; see ReadFilm().
void RunReader(std::shared_ptr<FilmWork> work) {
    work->Attempt([&] { ReadFilm(work); });
    // Free the film's data before the count decreases: at 0, the process may exit.
    work = nullptr;
    Readers::Get().ChangeCount(-1);
}

FilmEvent EventFor(FilmWork::Failure failure) {
    return failure == FilmWork::Failure::Load ? FilmEvent::LoadFailed : FilmEvent::DecodingFailed;
}

}  // namespace

std::shared_ptr<Film> Film::Open(const std::string& address, const FilmOptions& options) {
    const bool tooMany = Readers::Get().Full();
    if (tooMany) LogWarning("Can't open another film: too many are already open");
    // If there are too many films, open an empty address: the new film then fails with LoadFailed, like any
    // film that can't be loaded.
    std::shared_ptr<Film> film(new Film(tooMany ? "" : address, options));
    Films().push_back(film);

    Readers::Get().ChangeCount(1);
    std::thread(RunReader, film->m_work).detach();
    return film;
}

Film::Film(const std::string& address, const FilmOptions& options)
    : m_work(std::make_shared<FilmWork>(address, options)), m_sound(std::make_shared<FilmSound>(m_work)) {
    if (options.start > 0) m_work->Seek(options.start, /*exactly=*/true);
}

Film::~Film() {
    m_sound->End();
    m_work->End();
}

void Film::EndAll() {
    for (const std::weak_ptr<Film>& each : Films()) {
        if (const auto film = each.lock()) film->m_work->End();
    }

    // Let the threads free their data before the process exits, but don't wait long for one that hangs.
    constexpr std::chrono::seconds MaxWait(2);
    Readers& readers = Readers::Get();
    std::unique_lock lock(readers.mutex);
    readers.changed.wait_for(lock, MaxWait, [&] { return readers.count == 0; });
}

// --- Commands

void Film::Play() {
    if (m_failed) return;
    if (m_finished) Seek(0);
    m_playing = true;
}

void Film::Pause() { m_playing = m_raisedStarted = false; }

void Film::Seek(double seconds, bool exact) {
    if (m_failed) return;
    // A live stream can't seek. But when it has finished, Play() can start it again.
    if (IsLive() && !m_finished) return;

    m_clock = std::max(seconds, 0.0);
    if (m_ready) m_clock = std::min(m_clock, m_duration);
    m_clockOffset = 0;
    m_work->Seek(m_clock, exact);
    m_sound->RestartAt(m_clock);
    m_finished = false;
    // Playback waits until there is data from the new position; see ResumeIfDataArrived().
    m_awaitsData = m_mustSetClock = m_seeking = true;
}

void Film::SetLoop(bool loop) {
    const bool wasLooping = m_work->loop.exchange(loop);
    if (loop == wasLooping) return;
    // Wake up the reader, which may be waiting at the film's end.
    std::lock_guard lock(m_work->mutex);
    m_work->changed.notify_all();
}

void Film::SetSpeed(float speed) {
    speed = std::max(speed, 0.0f);
    if (speed == m_speed) return;
    m_speed = speed;
    // Discard the sound that the mixer has already read, since the film won't be in step with it any more.
    m_sound->RestartAt(m_clock);
}
void Film::SetVolume(float volume) { m_sound->volume = volume; }
void Film::SetYaw(float yaw) { m_sound->yaw = yaw; }
float Film::MasterVolume() { return g_masterVolume; }
void Film::SetMasterVolume(float volume) { g_masterVolume = volume; }

// --- State, sound and video

/// Returns true for a live stream, once the film is ready.
bool Film::IsLive() const { return std::isinf(m_duration); }

double Film::Position() const {
    if (m_finished && !IsLive()) return m_duration;
    // When the film loops, the clock just keeps increasing. `m_clockOffset` makes up for that.
    const double position = std::max(m_clock - m_clockOffset, 0.0);
    const bool isDurationKnown = m_ready;
    return isDurationKnown ? std::min(position, m_duration) : position;
}

std::shared_ptr<SoundStream> Film::CreateSoundStream() {
    const std::shared_ptr<FilmSound> previous = m_sound;
    m_sound = std::make_shared<FilmSound>(m_work);
    previous->End();

    m_sound->volume = previous->volume;
    m_sound->yaw = previous->yaw;
    m_sound->RestartAt(m_clock);
    return m_sound;
}

bool Film::UpdateTexture(Asset<Texture>& texture) {
    if (!m_hasNewVideoFrame) return false;
    m_hasNewVideoFrame = false;

    const bool fits = texture && texture->Width() == m_width && texture->Height() == m_height;
    if (fits) {
        // `m_pixels` gets the previous video frame, whose memory the decoder will reuse.
        texture->SwapBytes(m_pixels);
    } else {
        texture = Asset<Texture>::Make(m_width, m_height, std::move(m_pixels));
        texture->wrap = TextureWrap::Clamp;
    }
    return true;
}

// --- Once a frame

void Film::UpdateAll(double seconds) {
    std::vector<std::weak_ptr<Film>>& films = Films();
    // Iterate by index, since event handlers may open more films.
    for (size_t i = 0; i < films.size(); ++i) {
        if (const auto film = films[i].lock()) film->Update(seconds);
    }
    std::erase_if(films, [](const std::weak_ptr<Film>& film) { return film.expired(); });
}

void Film::Update(double seconds) {
    if (m_failed) return;
    {
        std::lock_guard lock(m_work->mutex);
        ResumeIfDataArrived();
        // The film may just have failed or become ready.
        if (!m_failed && m_ready) Advance(seconds * static_cast<double>(m_speed));
    }
    // The handlers may call any function of the film, so the mutex must be free.
    RaiseEvents();
}

/// After opening, a seek or a stall: lets playback continue as soon as there is enough data. Fails if the
/// film can't be played.
void Film::ResumeIfDataArrived() {
    const FilmWork& work = *m_work;
    if (work.threadFailed) {
        Fail(FilmEvent::DecodingFailed);
        return;
    }
    if (!m_awaitsData) return;

    const bool hasFailure = work.failure != FilmWork::Failure::None;
    if (!work.isOpen) {
        if (hasFailure) Fail(FilmEvent::LoadFailed);
        return;
    }
    if (work.AwaitsData(FilmWork::Video) || work.AwaitsData(FilmWork::Sound)) return;

    const bool hasData = !work.videoFrames.empty() || !work.sound.empty();
    if (!hasData) {
        // Until the whole film is decoded, some data may still come.
        if (!work.decodedAll) return;
        // If the film could be played before, this is just its end, for example after a seek. Otherwise,
        // nothing could be decoded from it.
        const bool isAtEnd = m_ready && !hasFailure;
        if (!isAtEnd) {
            Fail(EventFor(work.failure));
            return;
        }
    }
    // After a stall, wait until some more is read, or playback would soon stall again.
    if (m_buffering && !HasReserve()) return;
    FinishWaiting();
}

/// Lets playback continue, and reports what has finished: opening, buffering or a seek.
void Film::FinishWaiting() {
    m_awaitsData = false;
    if (m_mustSetClock) {
        m_mustSetClock = false;
        StartAtTarget();
    }
    if (!m_ready) {
        m_ready = true;
        QueueEvent(FilmEvent::Ready);
    }
    if (m_buffering) {
        m_buffering = false;
        QueueEvent(FilmEvent::FinishedBuffering);
    }
    if (m_seeking) {
        m_seeking = false;
        QueueEvent(FilmEvent::FinishedSeeking);
    }
}

/// Returns true if enough was read to resume after a stall, or if the reader won't read more for now.
bool Film::HasReserve() const {
    const FilmWork& work = *m_work;
    constexpr double MinSeconds = 0.5;
    const double seconds = std::max(work.queuedSeconds[FilmWork::Video], work.queuedSeconds[FilmWork::Sound]);
    return seconds >= MinSeconds || work.isQueueFull || work.readAll;
}

/// Sets the clock to the position from which the film was read: its beginning, or the target of a seek. Also
/// updates what is known about the film, since it may have been opened again in another quality.
void Film::StartAtTarget() {
    const FilmWork& work = *m_work;
    m_hasVideo = work.hasTrack[FilmWork::Video];
    m_hasSound = work.hasTrack[FilmWork::Sound];
    m_duration = work.duration;
    // Once the film is ready, DequeueVideoFrame() updates the size when a video frame of another size is due.
    if (!m_ready) {
        m_width = work.width;
        m_height = work.height;
    }

    // After an inexact seek, and in a live stream, start where the first decoded data begins. If there is
    // none, the target was the film's end.
    const bool isAtEnd = work.videoFrames.empty() && work.sound.empty();
    const bool startsExactly = work.isExact && !IsLive();
    if (isAtEnd || startsExactly)
        m_clock = std::min(work.target, m_duration);
    else if (!work.videoFrames.empty())
        m_clock = work.videoFrames.front().dueTime;
    else
        m_clock = work.sound.front().dueTime;
    // No video frame from the new position has been shown yet.
    m_videoFrameEnd = m_clock;

    // Show the first video frame in any case, even if the film is paused.
    m_showsNextFrameAtOnce = true;
    m_sound->RestartAt(m_clock);
}

/// Advances the film by `seconds` if it is playing, and takes the video frames and texts that are due.
void Film::Advance(double seconds) {
    const bool isMoving = m_playing && !m_awaitsData;
    m_sound->paused = !isMoving;
    // Sound is only played at normal speed.
    m_sound->silent = m_speed != 1;
    if (isMoving) {
        if (!m_raisedStarted) {
            m_raisedStarted = true;
            QueueEvent(FilmEvent::Started);
        }
        AdvanceClock(seconds);
        BeginDueRepetitions();
        // If looping was turned off meanwhile, BeginDueRepetitions() has finished the film. The next video
        // frames belong to the repetition that isn't played, so don't show them.
        if (m_finished) return;
        m_sound->SkipUnheard(m_clock, seconds);
    }

    // A film that isn't playing still shows its first video frame, and the one at the target of a seek.
    DequeueVideoFrames();
    DequeueTexts();
    if (isMoving) FinishWhenOver();
    ReportClock(isMoving);
}

/// Advances the film's clock by `seconds`, and corrects the clock to stay in sync with the sound that is
/// being heard. The clock stands still while the next sound or video frame is missing.
void Film::AdvanceClock(double seconds) {
    const FilmWork& work = *m_work;
    const double target = m_clock + seconds + TakeSoundCorrection();

    // The clock stops where sound is missing. Missing video only stops it if no sound is left.
    double limit = target;
    const bool isSoundMissing = m_hasSound && work.AwaitsData(FilmWork::Sound);
    const bool hasSoundLeft = m_hasSound && !work.sound.empty();
    if (isSoundMissing)
        limit = m_sound->ReadPosition();
    else if (!hasSoundLeft && work.AwaitsData(FilmWork::Video))
        limit = m_videoFrameEnd;

    // If there is a gap between two video frames, the clock may advance until the second one begins.
    const double nextFrameTime = work.videoFrames.empty()
                                     ? m_videoFrameEnd
                                     : std::max(work.videoFrames.front().dueTime, m_videoFrameEnd);
    if (nextFrameTime < limit && MustStopAtNextFrame()) {
        limit = nextFrameTime;
        // The sound waits, too, so that it doesn't get ahead of the video. Advance() resumes it in the next
        // frame.
        m_sound->paused = true;
    }

    const bool isStalled = limit < target;
    if (!isStalled) {
        m_clock = target;
        m_starvedSeconds = 0;
        return;
    }
    // Advance only to the limit. If the clock has already passed it, only the sound may set the clock back.
    const double clockWithoutAdvance = std::min(m_clock, target);
    m_clock = std::max(limit, clockWithoutAdvance);
    BufferIfStarved(seconds);
}

/// Returns the seconds to add to the clock so that it stays in sync with the sound that is being heard.
double Film::TakeSoundCorrection() {
    const std::optional<double> heardTime = m_sound->TakeHeardTime();
    if (!heardTime) return 0;
    // Correct small differences gradually, so that the video runs evenly.
    constexpr double SmallSeconds = 0.15, SharePerFrame = 0.1;
    const double difference = *heardTime - m_clock;
    return std::abs(difference) > SmallSeconds ? difference : difference * SharePerFrame;
}

/// Returns true if the clock must not advance past the next video frame before that frame is shown.
/// Otherwise, frames that come too late are skipped.
bool Film::MustStopAtNextFrame() const {
    const FilmWork& work = *m_work;
    const bool isAwaited = work.AwaitsData(FilmWork::Video);
    if (m_showsEveryFrame) return isAwaited || !work.videoFrames.empty();
    // With a manual clock, as in tests, the application's frames can pass faster than the film is decoded.
    // Wait for the decoder then, so that no video frame is skipped.
    return isAwaited && Application::Get().clock.IsManual();
}

/// Starts buffering if the clock has stood still for a moment because nothing arrives from the web. Called in
/// every frame in which the clock stands still. `seconds`: duration of that frame.
void Film::BufferIfStarved(double seconds) {
    const FilmWork& work = *m_work;
    const bool hasPackets = !work.packets[FilmWork::Video].empty() || !work.packets[FilmWork::Sound].empty();
    // Files never stall for long.
    const bool isStarved = !hasPackets && !work.readAll && WebAccess::IsWeb(work.address);
    if (!isStarved) {
        m_starvedSeconds = 0;
        return;
    }
    m_starvedSeconds += seconds;
    constexpr double NoticeableSeconds = 0.15;
    if (m_starvedSeconds < NoticeableSeconds) return;

    m_starvedSeconds = 0;
    m_awaitsData = m_buffering = true;
    QueueEvent(FilmEvent::StartedBuffering);
    // Switch to a lower quality only at every second stall, since a single one may be bad luck.
    ++m_bufferingCount;
    const bool isSecondStall = m_bufferingCount % 2 == 0;
    if (isSecondStall && work.hasLowerQuality) LowerQuality();
}

/// Makes the reader open the film again in a lower quality, because the connection is too slow. The clock of
/// a live stream then restarts at 0, and `m_clockOffset` makes Position() continue from the old value.
void Film::LowerQuality() {
    const double position = Position();
    m_clock = IsLive() ? 0 : position;
    m_clockOffset = m_clock - position;
    m_mustSetClock = true;
    m_sound->RestartAt(m_clock);
    m_work->SeekLocked(m_clock, /*exactly=*/true);
    m_work->wantsLowerQuality = true;
}

/// Begins the next repetition of a looping film once the clock has reached it.
void Film::BeginDueRepetitions() {
    std::deque<FilmWork::Repetition>& repetitions = m_work->repetitions;
    while (!repetitions.empty() && repetitions.front().dueTime <= m_clock) {
        // Looping was turned off when the film's beginning had been read again already. Don't play it.
        if (!m_work->loop) {
            Finish();
            return;
        }
        m_clockOffset = repetitions.front().clockOffset;
        repetitions.pop_front();
    }
}

/// Takes all video frames that are due. Only the last one will be seen.
void Film::DequeueVideoFrames() {
    while (IsNextFrameDue()) DequeueVideoFrame();
}

bool Film::IsNextFrameDue() const {
    const std::deque<FilmWork::VideoFrame>& frames = m_work->videoFrames;
    if (frames.empty()) return false;
    // Timestamps in files are rounded. So a frame may be this many seconds early.
    constexpr double Tolerance = 0.002;
    return m_showsNextFrameAtOnce || frames.front().dueTime <= m_clock + Tolerance;
}

/// Makes the next decoded video frame the current one.
void Film::DequeueVideoFrame() {
    FilmWork& work = *m_work;
    // Let the decoder reuse the memory of the previous video frame.
    if (!m_pixels.empty()) work.sparePixels.push_back(std::move(m_pixels));

    FilmWork::VideoFrame frame = std::move(work.videoFrames.front());
    work.videoFrames.pop_front();
    // The decoder now has room for another video frame.
    work.changed.notify_all();

    const bool hasNewSize = frame.width != m_width || frame.height != m_height;
    m_width = frame.width;
    m_height = frame.height;
    m_pixels = std::move(frame.pixels);
    m_videoFrameEnd = frame.end;
    m_hasNewVideoFrame = true;
    m_showsNextFrameAtOnce = false;

    if (!m_raisedFirstPicture) {
        m_raisedFirstPicture = true;
        QueueEvent(FilmEvent::FirstPicture);
    } else if (hasNewSize) {
        QueueEvent(FilmEvent::SizeChanged);
    }
}

/// Takes the texts that are due: user data of the video stream. RaiseEvents() passes them to `onText`.
void Film::DequeueTexts() {
    std::deque<FilmWork::Text>& texts = m_work->texts;
    while (!texts.empty() && texts.front().dueTime <= m_clock) {
        m_texts.push_back(std::move(texts.front().text));
        texts.pop_front();
    }
}

/// Tells the decoder the film's clock, so that it can drop video frames that would come too late.
void Film::ReportClock(bool isMoving) {
    FilmWork& work = *m_work;
    work.clock = m_clock;
    work.clockUpdated = std::chrono::steady_clock::now();
    // The decoder estimates the clock from real time, which a manual clock doesn't follow.
    work.mayDropLateFrames = isMoving && !m_showsEveryFrame && !Application::Get().clock.IsManual();
}

/// Finishes the film once everything has been played. If its end couldn't be read, the film fails instead.
void Film::FinishWhenOver() {
    const FilmWork& work = *m_work;
    const bool hasMore =
        !work.decodedAll || work.ShouldLoop() || !work.videoFrames.empty() || !work.sound.empty();
    // The last video frame and the last sound are played to their end.
    const bool isAtEnd = m_clock >= std::max(m_videoFrameEnd, m_sound->ReadPosition());
    if (hasMore || !isAtEnd) return;

    if (work.failure == FilmWork::Failure::None)
        Finish();
    else
        Fail(EventFor(work.failure));
}

void Film::Finish() {
    m_playing = m_raisedStarted = false;
    m_sound->paused = true;
    m_finished = true;
    QueueEvent(FilmEvent::Finished);
}

void Film::Fail(FilmEvent event) {
    m_failed = true;
    m_playing = m_raisedStarted = false;
    m_sound->paused = true;
    QueueEvent(event);
}

/// Calls `onText` and `onEvent` for everything that has happened in this frame. The mutex must be free, since
/// the handlers may call any function of the film.
void Film::RaiseEvents() {
    // Call copies of `onText` and `onEvent`, since the handler may close this film and set them to null.
    for (size_t i = 0; i < m_texts.size(); ++i) {
        const std::function<void(const std::string&)> handler = onText;
        CallHook(handler, m_texts[i]);
    }
    m_texts.clear();
    for (size_t i = 0; i < m_events.size(); ++i) {
        const std::function<void(FilmEvent)> handler = onEvent;
        CallHook(handler, m_events[i]);
    }
    m_events.clear();
}

}  // namespace engine
