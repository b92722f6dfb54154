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

float g_volumeOfAll = 1;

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
        constexpr int Most = 16;
        std::lock_guard lock(mutex);
        return count >= Most;
    }
    void Add(int more) {
        std::lock_guard lock(mutex);
        count += more;
        changed.notify_all();
    }
};

}  // namespace

std::shared_ptr<Film> Film::Open(const std::string& address, const FilmOptions& options) {
    const bool full = Readers::Get().Full();
    if (full) LogWarning("Can't open another film: too many are already open");
    // If there are too many films, open an empty address: the new film then fails with LoadFailed, like any
    // film that can't be loaded.
    std::shared_ptr<Film> film(new Film(full ? "" : address, options));
    Films().push_back(film);
    Readers::Get().Add(1);
    std::thread([work = film->m_work]() mutable {
        work->Attempt([&] { ReadFilm(work); });
        work = nullptr;
        Readers::Get().Add(-1);
    }).detach();
    return film;
}

Film::Film(const std::string& address, const FilmOptions& options)
    : m_work(std::make_shared<FilmWork>(address, options)), m_sound(std::make_shared<FilmSound>(m_work)) {
    if (options.start > 0) m_work->Seek(options.start, true);
}

Film::~Film() {
    m_sound->End();
    m_work->End();
}

void Film::EndAll() {
    for (const std::weak_ptr<Film>& each : Films()) {
        if (const auto film = each.lock()) film->m_work->End();
    }
    Readers& readers = Readers::Get();
    std::unique_lock lock(readers.mutex);
    readers.changed.wait_for(lock, std::chrono::seconds(2), [&] { return readers.count == 0; });
}

// --- Commands

void Film::Play() {
    if (m_failed) return;
    if (m_finished) Seek(0);
    m_playing = true;
}

void Film::Pause() { m_playing = m_started = false; }

void Film::Seek(double seconds, bool exact) {
    if (m_failed || (m_ready && std::isinf(m_duration) && !m_finished)) return;
    m_clock = std::max(seconds, 0.0);
    if (m_ready) m_clock = std::min(m_clock, m_duration);
    m_shift = 0;
    m_work->Seek(m_clock, exact);
    m_sound->Continue(m_clock);
    m_finished = false;
    m_settling = m_begins = m_seeking = true;
}

void Film::SetLoop(bool loop) {
    if (m_work->loop.exchange(loop) == loop) return;
    std::lock_guard lock(m_work->mutex);
    m_work->changed.notify_all();
}

void Film::SetSpeed(float speed) {
    speed = std::max(speed, 0.0f);
    if (speed == m_speed) return;
    m_speed = speed;
    m_sound->Continue(m_clock);
}
void Film::SetVolume(float volume) { m_sound->volume = volume; }
void Film::SetYaw(float yaw) { m_sound->yaw = yaw; }
float Film::MasterVolume() { return g_volumeOfAll; }
void Film::SetMasterVolume(float volume) { g_volumeOfAll = volume; }

// --- State, sound and video

double Film::Position() const {
    if (m_finished && !std::isinf(m_duration)) return m_duration;
    return std::clamp(m_clock - m_shift, 0.0, m_ready ? m_duration : m_clock);
}

std::shared_ptr<SoundStream> Film::CreateSoundStream() {
    const auto before = std::exchange(m_sound, std::make_shared<FilmSound>(m_work));
    before->End();
    m_sound->volume = before->volume;
    m_sound->yaw = before->yaw;
    m_sound->Continue(m_clock);
    return m_sound;
}

bool Film::UpdateTexture(Asset<Texture>& texture) {
    if (!m_fresh) return false;
    m_fresh = false;
    if (!texture || texture->Width() != m_width || texture->Height() != m_height) {
        texture = Asset<Texture>::Make(m_width, m_height, std::exchange(m_pixels, {}));
        texture->wrap = TextureWrap::Clamp;
    } else {
        texture->SwapBytes(m_pixels);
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
        ResumeIfLoaded();
        if (!m_failed && m_ready) Advance(seconds * static_cast<double>(m_speed));
    }
    for (size_t i = 0; i < m_texts.size(); ++i) engine::CallHook(std::function(onText), m_texts[i]);
    m_texts.clear();
    // Call a copy of `onEvent`, since the handler may close this film and set `onEvent` to null.
    for (size_t i = 0; i < m_events.size(); ++i) engine::CallHook(std::function(onEvent), m_events[i]);
    m_events.clear();
}

void Film::ResumeIfLoaded() {
    FilmWork& work = *m_work;
    if (work.broken) return Fail(FilmEvent::DecodingFailed);
    if (!m_settling) return;
    if (work.failure != FilmWork::Failure::None && !work.known) return Fail(FilmEvent::LoadFailed);
    if (!work.known || work.LacksData(FilmWork::Pictures) || work.LacksData(FilmWork::Sound)) return;
    const bool nothing = work.pictures.empty() && work.sound.empty();
    if (nothing && !work.done) return;
    if (nothing && (work.failure != FilmWork::Failure::None || !m_ready))
        return Fail(work.failure == FilmWork::Failure::Load ? FilmEvent::LoadFailed
                                                            : FilmEvent::DecodingFailed);
    constexpr double Reserve = 0.5;
    const double reserve = std::max(work.queued[FilmWork::Pictures], work.queued[FilmWork::Sound]);
    if (m_buffering && !work.full && !work.readAll && reserve < Reserve) return;
    m_settling = false;
    if (std::exchange(m_begins, false)) {
        m_hasPictures = work.has[FilmWork::Pictures];
        m_hasSound = work.has[FilmWork::Sound];
        m_duration = work.duration;
        if (!m_ready) {
            m_width = work.width;
            m_height = work.height;
        }
        const bool found = work.exact && !std::isinf(m_duration);
        m_clock = found || nothing         ? std::min(work.target, m_duration)
                  : !work.pictures.empty() ? work.pictures.front().place
                                           : work.sound.front().place;
        m_pictureEnd = m_clock;
        m_wantsPicture = true;
        m_sound->Continue(m_clock);
    }
    if (!std::exchange(m_ready, true)) QueueEvent(FilmEvent::Ready);
    if (std::exchange(m_buffering, false)) QueueEvent(FilmEvent::FinishedBuffering);
    if (std::exchange(m_seeking, false)) QueueEvent(FilmEvent::FinishedSeeking);
}

void Film::Advance(double seconds) {
    FilmWork& work = *m_work;
    const bool moves = m_playing && !m_settling;
    m_sound->paused = !moves;
    m_sound->silent = m_speed != 1;
    if (moves) {
        if (!std::exchange(m_started, true)) QueueEvent(FilmEvent::Started);
        AdvanceClock(seconds);
        while (!work.rounds.empty() && work.rounds.front().place <= m_clock) {
            // Looping was turned off after the film's beginning had been read again. So finish here.
            if (!work.loop) return Finish();
            m_shift = work.rounds.front().shift;
            work.rounds.pop_front();
        }
        m_sound->SkipUnheard(m_clock, seconds);
    }
    DequeuePictures();
    while (!work.texts.empty() && work.texts.front().place <= m_clock) {
        m_texts.push_back(std::move(work.texts.front().text));
        work.texts.pop_front();
    }
    if (moves) FinishWhenOver();
    work.clock = m_clock;
    work.clockRead = std::chrono::steady_clock::now();
    work.clockRuns = moves && !m_showsEveryFrame && !Application::Get().clock.IsManual();
}

/// Advances the film's clock by `seconds`, and corrects the clock to stay in sync with the sound that is
/// being heard. The clock stands still while the next sound or video frame is missing.
void Film::AdvanceClock(double seconds) {
    const FilmWork& work = *m_work;
    double clock = m_clock + seconds;
    if (const auto heard = m_sound->TakeHeardTime()) {
        constexpr double Far = 0.15, Share = 0.1;
        const double difference = *heard - m_clock;
        clock += std::abs(difference) > Far ? difference : difference * Share;
    }
    const bool sounds = m_hasSound && !(work.sound.empty() && !work.LacksData(FilmWork::Sound));
    double limit = clock;
    if (sounds && work.sound.empty())
        limit = m_sound->ReadPosition();
    else if (!sounds && work.LacksData(FilmWork::Pictures))
        limit = m_pictureEnd;
    // With a manual clock, as in tests, the application's frames can pass faster than the film is decoded.
    // Wait for the decoder then, so that no video frame is skipped.
    const bool awaited = work.LacksData(FilmWork::Pictures);
    const bool late = awaited && Application::Get().clock.IsManual();
    const bool everyFrame = m_showsEveryFrame && (awaited || !work.pictures.empty());
    // If there is a gap between two video frames, the clock may advance until the second one begins.
    const double next = work.pictures.empty() ? m_pictureEnd : work.pictures.front().place;
    if ((late || everyFrame) && std::max(next, m_pictureEnd) < limit) {
        limit = std::max(next, m_pictureEnd);
        m_sound->paused = true;
    }
    const bool stalls = limit < clock;
    if (stalls) clock = std::max(limit, std::min(m_clock, clock));
    m_clock = clock;
    // Report stalls as buffering only after this many seconds, and only for films from the web: files never
    // stall for long.
    constexpr double Noticed = 0.15;
    const bool starves = stalls && !work.readAll && work.packets[FilmWork::Pictures].empty() &&
                         work.packets[FilmWork::Sound].empty() && WebAccess::IsWeb(work.address);
    m_stalled = starves ? m_stalled + seconds : 0;
    if (m_stalled < Noticed) return;
    m_stalled = 0;
    m_settling = m_buffering = true;
    QueueEvent(FilmEvent::StartedBuffering);
    // Switch to a lower quality only at every second stall, since a single one may be bad luck.
    if (++m_waits % 2 == 0 && work.hasSmaller) LowerQuality();
}

/// Switches to a lower quality, because the connection is too slow. For a live stream, the clock restarts at
/// 0, and `m_shift` makes Position() continue from the old value.
void Film::LowerQuality() {
    const double place = Position();
    m_clock = std::isinf(m_duration) ? 0 : place;
    m_shift = m_clock - place;
    m_begins = true;
    m_sound->Continue(m_clock);
    m_work->SeekLocked(m_clock, true);
    m_work->wantsSmaller = true;
}

void Film::DequeuePictures() {
    FilmWork& work = *m_work;
    constexpr double Near = 0.002;
    while (!work.pictures.empty() && (m_wantsPicture || work.pictures.front().place <= m_clock + Near)) {
        FilmWork::Picture& picture = work.pictures.front();
        if (!m_pixels.empty()) work.sparePixels.push_back(std::move(m_pixels));
        m_pixels = std::move(picture.pixels);
        m_pictureEnd = picture.end;
        m_fresh = true;
        m_wantsPicture = false;
        const bool differs = picture.width != m_width || picture.height != m_height;
        m_width = picture.width;
        m_height = picture.height;
        work.pictures.pop_front();
        work.changed.notify_all();
        if (!std::exchange(m_hadPicture, true))
            QueueEvent(FilmEvent::FirstPicture);
        else if (differs)
            QueueEvent(FilmEvent::SizeChanged);
    }
}

void Film::FinishWhenOver() {
    const FilmWork& work = *m_work;
    const bool over = work.done && !work.ShouldLoop() && work.pictures.empty() && work.sound.empty() &&
                      m_clock >= std::max(m_pictureEnd, m_sound->ReadPosition());
    if (!over) return;
    if (work.failure != FilmWork::Failure::None)
        return Fail(work.failure == FilmWork::Failure::Load ? FilmEvent::LoadFailed
                                                            : FilmEvent::DecodingFailed);
    Finish();
}

void Film::Finish() {
    m_playing = m_started = false;
    m_sound->paused = true;
    m_finished = true;
    QueueEvent(FilmEvent::Finished);
}

void Film::Fail(FilmEvent event) {
    m_failed = true;
    m_playing = m_started = false;
    m_sound->paused = true;
    QueueEvent(event);
}

}  // namespace engine
