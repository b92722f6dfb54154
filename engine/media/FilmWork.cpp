#include "engine/media/FilmWork.h"

extern "C" {
#include <libavcodec/packet.h>
}

#include "engine/base/Log.h"

namespace engine {

void PacketDeleter::operator()(AVPacket* packet) const { av_packet_free(&packet); }

FilmWork::FilmWork(const std::string& address, const FilmOptions& options)
    : address(address),
      options(options),
      web(std::chrono::milliseconds(static_cast<int64_t>(options.timeoutSeconds * 1000)), options.allows) {}

FilmWork::~FilmWork() = default;

void FilmWork::End() {
    {
        std::lock_guard lock(mutex);
        ended = true;
        changed.notify_all();
    }
    // The reader may be blocked in a read from the web.
    web.Abort();
}

void FilmWork::Attempt(const std::function<void()>& work) {
    const bool succeeded = CatchAndLog("Film", work);
    if (succeeded) return;
    std::lock_guard lock(mutex);
    threadFailed = true;
}

void FilmWork::Seek(double seconds, bool exactly) {
    std::lock_guard lock(mutex);
    SeekLocked(seconds, exactly);
}

void FilmWork::SeekLocked(double seconds, bool exactly) {
    target = seconds;
    isExact = exactly;
    prerollSeconds = 0;
    RestartAtTarget();
}

void FilmWork::RestartAtTarget() {
    ++seekCount;

    for (const auto track : {Video, Sound}) {
        packets[track].clear();
        queuedSeconds[track] = 0;
        outOfPackets[track] = false;
    }
    packetBytes = 0;
    jumpsFound = 0;
    isQueueFull = readAll = decodedAll = decodedAny = false;
    // Reading may succeed from another position. But a film that couldn't be opened has failed for good.
    if (isOpen) failure = Failure::None;

    // Keep the memory of video frames and sound for the next ones.
    for (VideoFrame& frame : videoFrames) sparePixels.push_back(std::move(frame.pixels));
    for (Piece& piece : sound) spareSamples.push_back(std::move(piece.samples));
    videoFrames.clear();
    sound.clear();
    texts.clear();
    repetitions.clear();

    changed.notify_all();
}

bool FilmWork::AwaitsData(TrackName track) const {
    const bool hasDecoded = track == Video ? !videoFrames.empty() : !sound.empty();
    if (!hasTrack[track] || hasDecoded) return false;
    // `outOfPackets` may be outdated: packets may have been queued since the decoder set it.
    return !outOfPackets[track] || !packets[track].empty();
}

bool FilmWork::ShouldLoop() const { return loop && decodedAny && !foundNothing && failure == Failure::None; }

}  // namespace engine
