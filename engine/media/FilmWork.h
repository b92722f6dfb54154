#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/media/Film.h"
#include "engine/media/WebAccess.h"

struct AVPacket;

namespace engine {

struct PacketDeleter {
    void operator()(AVPacket* packet) const;
};

/// What a film and its two threads share: the one that reads fills `packets`, the one that decodes makes
/// pictures and sound of them, the film takes these.
///
/// There are two tracks, pictures and sound. "Place" is a time that only grows, however often a film begins
/// again or a live stream jumps back: pictures and sound are put on it, and the clock runs along it.
class FilmWork {
public:
    enum TrackName { Pictures, Sound, Tracks };

    FilmWork(const std::string& address, const FilmOptions& options);
    ~FilmWork();
    /// The film is gone: both threads end by themselves.
    void End();
    /// Does a thread's work. What it throws ends the film.
    void Attempt(const std::function<void()>& work);
    void Jump(double seconds, bool exactly);
    /// The same under the mutex.
    void JumpNow(double seconds, bool exactly);
    /// Drops what was read and made, and begins again at the target. Under the mutex.
    void Restart();
    /// Whether a track has nothing for now and will have more. Under the mutex.
    bool Waits(TrackName track) const;
    /// Whether a film that was read to its end is played once more. Under the mutex.
    bool BeginsAgain() const;

    struct Packet {
        /// None for a mark: the track ends here.
        std::unique_ptr<AVPacket, PacketDeleter> data;
        /// Seconds.
        double length = 0;
        /// Of a mark: it begins again.
        bool loops = false;
        /// Of a mark: the film's length, as it was found.
        double end = 0;
    };
    struct Picture {
        int width = 0, height = 0;
        std::vector<std::byte> pixels;
        double place = 0, end = 0;
    };
    struct Piece {
        double place = 0;
        /// Two channels.
        std::vector<float> samples;
        size_t used = 0;
    };
    struct Text {
        double place;
        std::string text;
    };
    /// From this place on, the film's own time is so much less.
    struct Round {
        double place, shift;
    };

    static constexpr int Rate = 48000, Channels = 2;
    /// Seconds that are too long for a pause.
    static constexpr double Gap = 10;

    const std::string address;
    const FilmOptions options;
    WebAccess web;
    std::atomic<bool> ended{false}, loop{false};
    /// How often the times of all that was read have jumped ahead since the last jump of the film.
    std::atomic<int> gaps{0};

    // --- All below under this mutex

    std::mutex mutex;
    std::condition_variable changed;

    /// Counts the jumps. What was read before the last one is dropped.
    uint32_t jump = 0;
    double target = 0;
    bool exact = true;
    /// How much earlier to begin, as what was found there lies behind the target.
    double earlier = 0;

    bool known = false;
    bool has[Tracks] = {};
    /// Infinite when it isn't known.
    double duration = 0;
    int width = 0, height = 0;
    /// The film is also there with smaller pictures. Once they are wanted, both threads begin anew with them.
    bool hasSmaller = false, wantsSmaller = false;

    std::deque<Packet> packets[Tracks];
    /// Seconds and bytes of them.
    double queued[Tracks] = {};
    size_t packetBytes = 0;
    /// The reader waits: there is enough, or nothing more.
    bool full = false, readAll = false;
    /// There was nothing to read from the last beginning to the end.
    bool barren = false;
    enum class Failure { None, Load, Decode } failure = Failure::None;
    /// A thread has given up.
    bool broken = false;

    std::deque<Picture> pictures;
    std::deque<Piece> sound;
    std::deque<Text> texts;
    std::deque<Round> rounds;
    /// The decoder has made all that there is of a track for now, of both for ever.
    bool dry[Tracks] = {}, done = false;
    /// Something could be decoded.
    bool fruitful = false;
    std::vector<std::vector<std::byte>> sparePixels;
    std::vector<std::vector<float>> spareSamples;

    /// As the film said last; the decoder guesses from it which pictures come too late.
    double clock = 0;
    std::chrono::steady_clock::time_point clockRead;
    bool clockRuns = false;
};

/// Opens the film and reads it, with a second thread that decodes. Returns when the film is gone or can't be
/// opened.
void ReadFilm(const std::shared_ptr<FilmWork>& work);

}  // namespace engine
