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

/// State that a film shares with its two threads. The reader thread fills `packets`. The decoder thread turns
/// packets into `videoFrames` and `sound`, which the main thread takes.
///
/// There are two tracks, video and sound. Each video frame and each piece of sound has a `dueTime`, and is
/// played when the film's clock reaches that time. Clock and due times are seconds on the film's playback
/// timeline. They keep increasing when the film loops, and when the timestamps of a live stream jump back.
class FilmWork {
public:
    enum TrackName { Video, Sound, TrackCount };

    FilmWork(const std::string& address, const FilmOptions& options);
    ~FilmWork();
    /// Tells the reader and the decoder thread to end, but doesn't wait for them.
    void End();
    /// Runs `work` on the calling thread. If `work` throws, Film::ResumeIfDataArrived() makes the film fail.
    void Attempt(const std::function<void()>& work);
    void Seek(double seconds, bool exactly);
    /// Does the same as Seek(), for callers that already hold the mutex.
    void SeekLocked(double seconds, bool exactly);
    /// Discards everything that was read and decoded. The reader and the decoder notice the new `seekCount`,
    /// and start again at `target`, or `prerollSeconds` before it. The caller must hold the mutex.
    void RestartAtTarget();
    /// Returns true if the track has no decoded data now, but will get more. The caller must hold the mutex.
    bool AwaitsData(TrackName track) const;
    /// Returns true if the film should be read again after its end. The caller must hold the mutex.
    bool ShouldLoop() const;

    struct Packet {
        /// The packet from FFmpeg. Null in an end mark: an additional entry after the last packet of each
        /// track.
        std::unique_ptr<AVPacket, PacketDeleter> data;
        double seconds = 0;
        /// Only for the end mark after a track's last packet. `loops`: the film loops, so more packets
        /// follow. `filmEnd`: the film's duration in seconds, as found while reading.
        bool loops = false;
        double filmEnd = 0;
    };
    struct VideoFrame {
        int width = 0, height = 0;
        std::vector<std::byte> pixels;
        /// Times at which the video frame begins and ends, on the playback timeline.
        double dueTime = 0, end = 0;
    };
    struct Piece {
        double dueTime = 0;
        /// Interleaved samples of two channels.
        std::vector<float> samples;
        /// Number of samples that have been played or skipped.
        size_t usedSamples = 0;
    };
    struct Text {
        double dueTime;
        std::string text;
    };
    /// A repetition of a looping film. It begins when the film's clock reaches `dueTime`. From then on, the
    /// position in the film is the clock minus `clockOffset`. All times are in seconds.
    struct Repetition {
        double dueTime, clockOffset;
    };

    static constexpr int Rate = 48000, Channels = 2;
    /// Returns how long this many interleaved samples last, in seconds.
    static double Seconds(size_t samples) { return static_cast<double>(samples) / Channels / Rate; }
    /// Timestamps that jump ahead by more than this many seconds show a cut or an error, not a pause in the
    /// film.
    static constexpr double LongestPause = 10;

    const std::string address;
    const FilmOptions options;
    WebAccess web;
    std::atomic<bool> ended{false}, loop{false};
    /// Number of jumps longer than `LongestPause` in the timestamps that were read since the last seek.
    std::atomic<int> jumpsFound{0};

    // --- The mutex protects everything below

    std::mutex mutex;
    std::condition_variable changed;

    /// Number of seeks and restarts so far. Everything that was read before the last one is discarded.
    uint32_t seekCount = 0;
    /// `target`: position from which to play. `isExact`: see Film::Seek().
    double target = 0;
    bool isExact = true;
    /// Reading starts this many seconds before `target`. 0 at first; increased if no video frame up to
    /// `target` could be decoded.
    double prerollSeconds = 0;

    /// True if the film could be opened, so that its tracks, duration and size are known.
    bool isOpen = false;
    /// Whether the film has this track and there is a decoder for it.
    bool hasTrack[TrackCount] = {};
    /// Duration in seconds; infinite if it isn't known.
    double duration = 0;
    int width = 0, height = 0;
    /// `hasLowerQuality`: the playlist also offers the film in a lower quality. `wantsLowerQuality`: tells
    /// the reader and the decoder to end, because the film will be opened again in that quality.
    bool hasLowerQuality = false, wantsLowerQuality = false;

    std::deque<Packet> packets[TrackCount];
    /// `queuedSeconds`: duration of each track's `packets`. `packetBytes`: total size of the packets.
    double queuedSeconds[TrackCount] = {};
    size_t packetBytes = 0;
    /// Why the reader is waiting. `isQueueFull`: enough packets are queued. `readAll`: the film was read to
    /// its end.
    bool isQueueFull = false, readAll = false;
    /// True if the reader has reached the end without finding a packet. Such a film never loops.
    bool foundNothing = false;
    enum class Failure { None, Load, Decode } failure = Failure::None;
    /// True if the reader or the decoder has ended with an exception.
    bool threadFailed = false;

    std::deque<VideoFrame> videoFrames;
    std::deque<Piece> sound;
    std::deque<Text> texts;
    std::deque<Repetition> repetitions;
    /// `outOfPackets`: the decoder has decoded all packets of the track and gets no more for now.
    /// `decodedAll`: it has decoded both tracks to their end.
    bool outOfPackets[TrackCount] = {}, decodedAll = false;
    /// True if anything could be decoded since the last seek.
    bool decodedAny = false;
    std::vector<std::vector<std::byte>> sparePixels;
    std::vector<std::vector<float>> spareSamples;

    /// `clock`: value of the film's clock in the application's last frame, in seconds. `clockUpdated`: real
    /// time of that frame. From these, the decoder estimates which video frames would come too late.
    /// `mayDropLateFrames`: false if every video frame must be shown, or if the film's clock doesn't advance
    /// in real time.
    double clock = 0;
    std::chrono::steady_clock::time_point clockUpdated;
    bool mayDropLateFrames = false;
};

/// Opens and reads the film, and starts a thread that decodes it. Returns only when the film is destroyed, so
/// that it can seek and loop even after its end, or if it can't be opened or has failed with an exception.
void ReadFilm(const std::shared_ptr<FilmWork>& work);

}  // namespace engine
