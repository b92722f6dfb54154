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

/// How many films are being read. Outlives the program's end, as the threads may.
struct Readers {
    std::mutex mutex;
    std::condition_variable changed;
    int count = 0;

    static Readers& Get() {
        static Readers& readers = *new Readers;
        return readers;
    }
    /// More at once would take all of the machine, and a space may bring any number.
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
    if (full) LogWarning("Too many films play already");
    // Without an address it can't be loaded, and says so like any other.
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
    if (options.start > 0) m_work->Jump(options.start, true);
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

// --- What it is told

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
    m_work->Jump(m_clock, exact);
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
float Film::VolumeOfAll() { return g_volumeOfAll; }
void Film::SetVolumeOfAll(float volume) { g_volumeOfAll = volume; }

// --- What it tells

double Film::Position() const {
    if (m_finished && !std::isinf(m_duration)) return m_duration;
    return std::clamp(m_clock - m_shift, 0.0, m_ready ? m_duration : m_clock);
}

std::shared_ptr<SoundStream> Film::Sound() {
    const auto before = std::exchange(m_sound, std::make_shared<FilmSound>(m_work));
    before->End();
    m_sound->volume = before->volume;
    m_sound->yaw = before->yaw;
    m_sound->Continue(m_clock);
    return m_sound;
}

bool Film::Show(Asset<Texture>& texture) {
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

// --- A frame

void Film::StepAll(double seconds) {
    std::vector<std::weak_ptr<Film>>& films = Films();
    // A film's listeners may open others.
    for (size_t i = 0; i < films.size(); ++i) {
        if (const auto film = films[i].lock()) film->Step(seconds);
    }
    std::erase_if(films, [](const std::weak_ptr<Film>& film) { return film.expired(); });
}

void Film::Step(double seconds) {
    if (m_failed) return;
    {
        std::lock_guard lock(m_work->mutex);
        Settle();
        if (!m_failed && m_ready) MoveOn(seconds * static_cast<double>(m_speed));
    }
    for (size_t i = 0; i < m_texts.size(); ++i) engine::Tell(std::function(onText), m_texts[i]);
    m_texts.clear();
    // The listener may close this film and forget itself.
    for (size_t i = 0; i < m_events.size(); ++i) engine::Tell(std::function(onEvent), m_events[i]);
    m_events.clear();
}

void Film::Settle() {
    FilmWork& work = *m_work;
    if (work.broken) return Fail(FilmEvent::DecodingFailed);
    if (!m_settling) return;
    if (work.failure != FilmWork::Failure::None && !work.known) return Fail(FilmEvent::LoadFailed);
    if (!work.known || work.Waits(FilmWork::Pictures) || work.Waits(FilmWork::Sound)) return;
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
    if (!std::exchange(m_ready, true)) Note(FilmEvent::Ready);
    if (std::exchange(m_buffering, false)) Note(FilmEvent::FinishedBuffering);
    if (std::exchange(m_seeking, false)) Note(FilmEvent::Sought);
}

void Film::MoveOn(double seconds) {
    FilmWork& work = *m_work;
    const bool moves = m_playing && !m_settling;
    m_sound->holds = !moves;
    m_sound->silent = m_speed != 1;
    if (moves) {
        if (!std::exchange(m_started, true)) Note(FilmEvent::Started);
        FollowSound(seconds);
        while (!work.rounds.empty() && work.rounds.front().place <= m_clock) {
            // It was to begin again when this was read.
            if (!work.loop) return Finish();
            m_shift = work.rounds.front().shift;
            work.rounds.pop_front();
        }
        m_sound->Pass(m_clock, seconds);
    }
    TakePictures();
    while (!work.texts.empty() && work.texts.front().place <= m_clock) {
        m_texts.push_back(std::move(work.texts.front().text));
        work.texts.pop_front();
    }
    if (moves) FinishWhenOver();
    work.clock = m_clock;
    work.clockRead = std::chrono::steady_clock::now();
    work.clockRuns = moves && !m_patient && !Application::Get().clock.Manual();
}

/// The clock runs on by itself and leans on what is heard. It waits for what isn't there yet.
void Film::FollowSound(double seconds) {
    const FilmWork& work = *m_work;
    double clock = m_clock + seconds;
    if (const auto heard = m_sound->TakeHeard()) {
        constexpr double Far = 0.15, Share = 0.1;
        const double difference = *heard - m_clock;
        clock += std::abs(difference) > Far ? difference : difference * Share;
    }
    const bool sounds = m_hasSound && !(work.sound.empty() && !work.Waits(FilmWork::Sound));
    double limit = clock;
    if (sounds && work.sound.empty())
        limit = m_sound->ReadUntil();
    else if (!sounds && work.Waits(FilmWork::Pictures))
        limit = m_pictureEnd;
    // Where time passes by steps, the threads have none of their own: no picture may be lost by that.
    const bool awaited = work.Waits(FilmWork::Pictures);
    const bool late = awaited && Application::Get().clock.Manual();
    const bool patient = m_patient && (awaited || !work.pictures.empty());
    // Between two pictures there may be a gap.
    const double next = work.pictures.empty() ? m_pictureEnd : work.pictures.front().place;
    if ((late || patient) && std::max(next, m_pictureEnd) < limit) {
        limit = std::max(next, m_pictureEnd);
        m_sound->holds = true;
    }
    const bool stalls = limit < clock;
    if (stalls) clock = std::max(limit, std::min(m_clock, clock));
    m_clock = clock;
    // Only the web keeps one waiting for long.
    constexpr double Noticed = 0.15;
    const bool starves = stalls && !work.readAll && work.packets[FilmWork::Pictures].empty() &&
                         work.packets[FilmWork::Sound].empty() && WebAccess::IsWeb(work.address);
    m_stalled = starves ? m_stalled + seconds : 0;
    if (m_stalled < Noticed) return;
    m_stalled = 0;
    m_settling = m_buffering = true;
    Note(FilmEvent::StartedBuffering);
    // Once may be bad luck.
    if (++m_waits % 2 == 0 && work.hasSmaller) AskForLess();
}

/// The line is too slow for pictures of this size. A live stream begins anew with smaller ones, but its time
/// goes on.
void Film::AskForLess() {
    const double place = Position();
    m_clock = std::isinf(m_duration) ? 0 : place;
    m_shift = m_clock - place;
    m_begins = true;
    m_sound->Continue(m_clock);
    m_work->JumpNow(m_clock, true);
    m_work->wantsSmaller = true;
}

void Film::TakePictures() {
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
            Note(FilmEvent::FirstPicture);
        else if (differs)
            Note(FilmEvent::SizeChanged);
    }
}

void Film::FinishWhenOver() {
    const FilmWork& work = *m_work;
    const bool over = work.done && !work.BeginsAgain() && work.pictures.empty() && work.sound.empty() &&
                      m_clock >= std::max(m_pictureEnd, m_sound->ReadUntil());
    if (!over) return;
    if (work.failure != FilmWork::Failure::None)
        return Fail(work.failure == FilmWork::Failure::Load ? FilmEvent::LoadFailed
                                                            : FilmEvent::DecodingFailed);
    Finish();
}

void Film::Finish() {
    m_playing = m_started = false;
    m_sound->holds = true;
    m_finished = true;
    Note(FilmEvent::Finished);
}

void Film::Fail(FilmEvent event) {
    m_failed = true;
    m_playing = m_started = false;
    m_sound->holds = true;
    Note(event);
}

}  // namespace engine
