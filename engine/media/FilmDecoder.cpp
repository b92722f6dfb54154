#include "engine/media/FilmDecoder.h"

extern "C" {
#include <libavutil/imgutils.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/scene/Clock.h"

namespace engine {

namespace {

/// Number of video frames that are converted to RGBA before they are due. Each takes megabytes.
constexpr size_t VideoFramesAhead = 4;
/// Seconds of sound that are decoded ahead of time.
constexpr double SoundAhead = 1;

/// Maximum number of pixels in a video frame, enough for panoramas. Larger frames would need too much memory:
/// several are kept, with four bytes per pixel.
constexpr int64_t MostPixels = 4096 * 4096;
/// Maximum width and height of a video frame in pixels. Textures can't be larger.
constexpr int64_t MostSide = 16384;

/// Maximum number of packets to skip while looking for the first keyframe.
constexpr int MostSkipped = 300;

/// Converts a time that FFmpeg gives in units of `base` seconds.
double InSeconds(int64_t time, AVRational base) { return static_cast<double>(time) * av_q2d(base); }

/// Takes the last one of the film's spare buffers. Returns an empty buffer if there is none.
template <typename T>
std::vector<T> TakeSpare(FilmWork& work, std::vector<std::vector<T>>& buffers) {
    std::lock_guard lock(work.mutex);
    if (buffers.empty()) return {};
    std::vector<T> buffer = std::move(buffers.back());
    buffers.pop_back();
    return buffer;
}

// Debian 12 has an older FFmpeg, which stores the display matrix and the duration of a frame elsewhere.
#if LIBAVFORMAT_VERSION_MAJOR < 60
const uint8_t* MatrixOf(const AVStream& stream) {
    return av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr);
}

int64_t DurationOf(const AVFrame& frame) { return frame.pkt_duration; }
#else
const uint8_t* MatrixOf(const AVStream& stream) {
    const AVPacketSideData* data = av_packet_side_data_get(
        stream.codecpar->coded_side_data, stream.codecpar->nb_coded_side_data, AV_PKT_DATA_DISPLAYMATRIX);
    return data ? data->data : nullptr;
}

int64_t DurationOf(const AVFrame& frame) { return frame.duration; }
#endif

/// Returns how to turn the video upright, according to the matrix in which the camera has stored its
/// orientation.
PictureOrientation OrientationOf(const AVStream& stream) {
    const auto* matrix = reinterpret_cast<const int32_t*>(MatrixOf(stream));
    if (!matrix) return {};
    // The pixel at (x, y) is shown at (a * x + c * y, b * x + d * y).
    const int64_t a = matrix[0], b = matrix[1], c = matrix[3], d = matrix[4];
    const bool rowsBecomeColumns = std::abs(b) > std::abs(a);
    if (rowsBecomeColumns) return {.swapped = true, .mirrored = c < 0, .flipped = b < 0};
    return {.swapped = false, .mirrored = a < 0, .flipped = d < 0};
}

}  // namespace

FilmDecoder::FilmDecoder(FilmWork& work, AVStream* video, AVStream* sound, double firstTimestamp)
    : m_work(work),
      m_firstTimestamp(firstTimestamp),
      m_live(std::isinf(work.duration)),
      m_received(av_frame_alloc()) {
    OpenTrack(m_tracks[FilmWork::Video], video);
    OpenTrack(m_tracks[FilmWork::Sound], sound);
    if (!video) return;
    if (video->avg_frame_rate.num > 0) m_averageDuration = 1 / av_q2d(video->avg_frame_rate);
    m_orientation = OrientationOf(*video);
}

bool FilmDecoder::TooLarge(int64_t width, int64_t height) {
    return width > MostSide || height > MostSide || width * height > MostPixels;
}

/// Prepares the decoder for a track. Leaves `track.codec` null if there is no stream or no decoder for it.
void FilmDecoder::OpenTrack(Track& track, AVStream* stream) {
    const AVCodec* codec = stream ? avcodec_find_decoder(stream->codecpar->codec_id) : nullptr;
    if (!codec) return;
    const int width = stream->codecpar->width, height = stream->codecpar->height;
    if (TooLarge(width, height))
        throw std::runtime_error("Its frames are too large: " + std::to_string(width) + " x " +
                                 std::to_string(height) + " pixels");
    track.codec.reset(avcodec_alloc_context3(codec));
    track.timeBase = stream->time_base;
    track.codec->pkt_timebase = stream->time_base;
    // Also limit the size of later frames, because the size may change within a film.
    track.codec->max_pixels = MostPixels;
    // Use more threads for large videos, since a seek may have to decode hundreds of frames. Don't use many
    // for small ones, since each additional thread delays the first video frame by one frame.
    constexpr int64_t PixelsPerThread = 1280 * 720, MaxThreads = 8;
    const int64_t threads = 1 + int64_t{width} * height / PixelsPerThread;
    track.codec->thread_count = static_cast<int>(std::clamp<int64_t>(threads, 1, MaxThreads));

    const bool isOpen = avcodec_parameters_to_context(track.codec.get(), stream->codecpar) >= 0 &&
                        avcodec_open2(track.codec.get(), codec, nullptr) >= 0;
    if (!isOpen) track.codec = nullptr;
}

void FilmDecoder::Run() {
    while (DecodeNext()) {
    }
}

/// Decodes one packet, converts one video frame, or waits for work. Returns false when decoding has to end.
bool FilmDecoder::DecodeNext() {
    std::unique_lock lock(m_work.mutex);
    if (m_work.ended || m_work.wantsLowerQuality) return false;
    if (HasNewSeek()) Reset();

    const std::optional<FilmWork::TrackName> track = TrackToDecode();
    if (track) {
        const FilmWork::Packet packet = TakePacket(*track);
        lock.unlock();
        Decode(*track, packet);
    } else if (!m_unconvertedFrames.empty() && ShouldConvertFrame()) {
        lock.unlock();
        ConvertNextFrame();
    } else {
        AwaitWork(lock);
    }
    return true;
}

/// Prepares for decoding from another position, after a seek. The caller must hold the mutex.
void FilmDecoder::Reset() {
    m_seekCount = m_work.seekCount;
    m_target = m_work.target;
    m_isExact = m_work.isExact;

    m_unconvertedFrames.clear();
    m_lastBeforeTarget = {};
    // Decoding can only begin at a keyframe. SkipUntilKeyframe() drops the packets before it.
    m_skipsLeft = MostSkipped;
    m_clockOffsets.clear();
    // The offset of a live stream depends on its first frame; see ScheduleFrame().
    if (!m_live) m_clockOffsets.push_back(0);

    for (Track& track : m_tracks) {
        if (track.codec) avcodec_flush_buffers(track.codec.get());
        track.sectionIndex = 0;
        track.jumpsPassed = 0;
        // A first frame without a timestamp then counts as the one at the target.
        track.end = m_target;
        track.hasBegun = track.hasEnded = false;
    }
}

/// Returns the track of which a packet should be decoded now; `std::nullopt` if there is none. Sound comes
/// first, since it takes little time and its gaps would be noticed.
std::optional<FilmWork::TrackName> FilmDecoder::TrackToDecode() const {
    double soundSeconds = 0;
    for (const FilmWork::Piece& piece : m_work.sound)
        soundSeconds += FilmWork::Seconds(piece.samples.size() - piece.usedSamples);
    const bool needsSound = soundSeconds < SoundAhead;
    if (needsSound && !m_work.packets[FilmWork::Sound].empty()) return FilmWork::Sound;

    const bool needsVideo = m_unconvertedFrames.empty();
    if (needsVideo && !m_work.packets[FilmWork::Video].empty()) return FilmWork::Video;
    return std::nullopt;
}

/// Removes the track's next packet from the queue.
FilmWork::Packet FilmDecoder::TakePacket(FilmWork::TrackName track) {
    FilmWork::Packet packet = std::move(m_work.packets[track].front());
    m_work.packets[track].pop_front();
    m_work.queuedSeconds[track] -= packet.seconds;
    if (packet.data) m_work.packetBytes -= static_cast<size_t>(packet.data->size);
    // The reader is waiting until there is room for more packets.
    if (m_work.isQueueFull) m_work.changed.notify_all();
    return packet;
}

/// Returns true if another video frame should be converted: because few are ready, or because the oldest one
/// is out of date. A frame is out of date when the one after it is due, which happens on slow devices.
bool FilmDecoder::ShouldConvertFrame() const {
    if (m_work.videoFrames.size() < VideoFramesAhead) return true;
    if (!m_work.mayDropLateFrames) return false;

    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_work.clockUpdated;
    // Estimate the film's clock. It can't advance further than `LongestFrame` in one frame of the
    // application. A higher value would drop video frames that are still due.
    const double clock = m_work.clock + std::min(elapsed.count(), Clock::LongestFrame);
    const FilmWork::VideoFrame& second = m_work.videoFrames[1];
    return second.dueTime <= clock;
}

/// Waits until something has changed: for example, a packet has arrived or a video frame was shown.
/// `lock`: the lock of FilmWork's mutex, which is free while this function waits.
void FilmDecoder::AwaitWork(std::unique_lock<std::mutex>& lock) {
    ReportProgress();
    // A video frame can become out of date without a notification; see ShouldConvertFrame().
    const bool mustCheckClock = !m_unconvertedFrames.empty() && m_work.mayDropLateFrames;
    constexpr std::chrono::milliseconds CheckInterval(10);
    if (mustCheckClock)
        m_work.changed.wait_for(lock, CheckInterval);
    else
        m_work.changed.wait(lock);
}

/// Tells the film which tracks have run out of packets, and whether the whole film is decoded.
void FilmDecoder::ReportProgress() {
    // While the reader waits, no more packets arrive.
    const bool isReaderWaiting = m_work.isQueueFull || m_work.readAll;
    bool decodedAll = m_work.readAll && m_unconvertedFrames.empty();
    for (const auto name : {FilmWork::Video, FilmWork::Sound}) {
        const Track& track = m_tracks[name];
        // Decoded video frames may still wait to be converted. Sound is converted at once.
        const bool hasFrames = name == FilmWork::Video && !m_unconvertedFrames.empty();
        const bool getsMoreData = hasFrames || !m_work.packets[name].empty() || !isReaderWaiting;
        m_work.outOfPackets[name] = !track.codec || !getsMoreData;
        if (track.codec && !track.hasEnded) decodedAll = false;
    }
    // Wake up the reader. It may be waiting at the film's end to learn whether anything could be decoded:
    // only then does the film loop.
    if (decodedAll && !m_work.decodedAll) m_work.changed.notify_all();
    m_work.decodedAll = decodedAll;
}

/// Decodes a packet, and queues the video frames or the sound that it completes.
void FilmDecoder::Decode(FilmWork::TrackName name, const FilmWork::Packet& packet) {
    Track& track = m_tracks[name];
    if (!track.codec) return;
    const bool isEndMark = !packet.data;
    if (name == FilmWork::Video && !isEndMark) {
        SetFrameSkipping(*packet.data);
        const bool isSkipped = SkipUntilKeyframe(*packet.data);
        if (isSkipped) return;
    }

    // Ignore errors: a damaged packet only loses its own frames. An end mark has no data, which makes FFmpeg
    // return the last frames.
    const int result = avcodec_send_packet(track.codec.get(), packet.data.get());
    const bool isFull = result == AVERROR(EAGAIN);
    if (isFull) {
        // FFmpeg takes the packet once the frames before it have been received.
        ReceiveFrames(name);
        avcodec_send_packet(track.codec.get(), packet.data.get());
    }
    ReceiveFrames(name);

    track.hasEnded = isEndMark;
    if (isEndMark) EndTrack(name, packet);
}

/// While seeking, makes FFmpeg skip frames before the target if no other frame depends on them.
void FilmDecoder::SetFrameSkipping(const AVPacket& packet) {
    // The frame that is visible at the target may begin this much earlier, and must not be skipped.
    constexpr double MarginSeconds = 0.3;
    const Track& track = m_tracks[FilmWork::Video];
    const bool hasTimestamp = packet.pts != AV_NOPTS_VALUE;
    const bool isBeforeTarget = hasTimestamp && TimeOf(track, packet.pts) + MarginSeconds < m_target;
    track.codec->skip_frame = m_isExact && isBeforeTarget ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
}

/// Returns true if the packet must be skipped because there was no keyframe yet: it depends on frames that
/// are missing. Some streams never mark a keyframe, so skipping ends when `m_skipsLeft` reaches 0.
bool FilmDecoder::SkipUntilKeyframe(const AVPacket& packet) {
    const bool isKeyframe = packet.flags & AV_PKT_FLAG_KEY;
    if (isKeyframe) m_skipsLeft = 0;
    if (m_skipsLeft == 0) return false;
    --m_skipsLeft;
    return m_skipsLeft > 0;
}

/// Takes all video frames or all sound that FFmpeg has decoded.
void FilmDecoder::ReceiveFrames(FilmWork::TrackName name) {
    const Track& track = m_tracks[name];
    while (avcodec_receive_frame(track.codec.get(), m_received.get()) >= 0) {
        if (name == FilmWork::Video)
            AddVideoFrame(*m_received);
        else
            AddSound(*m_received);
    }
}

/// Called when all packets of a track are decoded, until the film's end.
void FilmDecoder::EndTrack(FilmWork::TrackName name, const FilmWork::Packet& endMark) {
    Track& track = m_tracks[name];
    // Without this, FFmpeg wouldn't accept the packets that follow if the film loops.
    avcodec_flush_buffers(track.codec.get());

    // If the video ends before the target of the seek, show its last frame. When only the sound has ended,
    // later frames may still come.
    const bool endsBeforeTarget = name == FilmWork::Video && m_lastBeforeTarget.data;
    if (endsBeforeTarget) {
        m_unconvertedFrames.push_back(std::move(m_lastBeforeTarget));
        m_lastBeforeTarget = {};
    }

    // If the track has ended without a single video frame, reading began after the film's last keyframe. Read
    // again from an earlier time.
    const bool hasNoVideoFrame = name == FilmWork::Video && !track.hasBegun;
    if (hasNoVideoFrame) RetrySeekEarlier(m_target);

    // If the film loops, it begins again on the playback timeline when its last section ends.
    if (endMark.loops && !m_clockOffsets.empty()) {
        const double dueTime = m_clockOffsets[track.sectionIndex] + endMark.filmEnd;
        BeginSection(track, dueTime, /*filmTime=*/0, /*loops=*/true);
    }
}

/// Schedules and queues a decoded video frame. Leaves `received` empty, for the next frame.
void FilmDecoder::AddVideoFrame(AVFrame& received) {
    if (received.width <= 0 || received.height <= 0 || TooLarge(received.width, received.height)) return;
    AvPointer<AVFrame> data(av_frame_alloc());
    av_frame_move_ref(data.get(), &received);

    Track& track = m_tracks[FilmWork::Video];
    const bool isFirst = !track.hasBegun;
    const double duration = VideoFrameDuration(*data);
    const double filmTime = TimeOf(track, data->best_effort_timestamp);
    const double dueTime = ScheduleFrame(track, filmTime, duration);
    AddTexts(*data, dueTime);

    DecodedFrame frame{std::move(data), dueTime, dueTime + duration};
    // The target is in section 0: before the first jump of the timestamps and the first repetition.
    const bool canBeBeforeTarget = m_isExact && track.sectionIndex == 0;
    if (!canBeBeforeTarget) {
        m_unconvertedFrames.push_back(std::move(frame));
        return;
    }

    // If even the first frame comes after the target, reading has begun too late to decode the frame there.
    const double tolerance = duration / 2;
    const bool missesTarget = isFirst && m_target > 0 && dueTime > m_target + tolerance;
    if (missesTarget) RetrySeekEarlier(dueTime);
    AddFrameNearTarget(std::move(frame));
}

/// Queues a video frame after an exact seek, unless it ends before the target.
void FilmDecoder::AddFrameNearTarget(DecodedFrame frame) {
    // Ignore differences of up to this many seconds, since timestamps are rounded.
    constexpr double Tolerance = 0.001;
    const bool endsBeforeTarget = frame.end <= m_target + Tolerance;
    if (endsBeforeTarget) {
        m_lastBeforeTarget = std::move(frame);
        return;
    }
    // If there is a gap between two frames at the target, the first one is still visible there.
    const bool beginsAfterTarget = frame.dueTime > m_target + Tolerance;
    if (beginsAfterTarget && m_lastBeforeTarget.data)
        m_unconvertedFrames.push_back(std::move(m_lastBeforeTarget));
    m_lastBeforeTarget = {};
    m_unconvertedFrames.push_back(std::move(frame));
}

/// Returns the duration of a video frame in seconds. If its own is missing or improbable, returns that of the
/// film's frames on average.
double FilmDecoder::VideoFrameDuration(const AVFrame& frame) const {
    constexpr double LongestSeconds = 10, UsualSeconds = 0.04;
    const double duration = InSeconds(DurationOf(frame), m_tracks[FilmWork::Video].timeBase);
    if (duration > 0 && duration <= LongestSeconds) return duration;
    return m_averageDuration > 0 ? m_averageDuration : UsualSeconds;
}

/// Queues the texts for Film::onText: the user data that the video stream contains at this frame.
void FilmDecoder::AddTexts(const AVFrame& frame, double dueTime) {
    for (int i = 0; i < frame.nb_side_data; ++i) {
        const AVFrameSideData& data = *frame.side_data[i];
        if (data.type != AV_FRAME_DATA_SEI_UNREGISTERED) continue;
        std::lock_guard lock(m_work.mutex);
        // After a new seek, this text is outdated.
        if (HasNewSeek()) continue;
        m_work.texts.push_back({dueTime, {reinterpret_cast<const char*>(data.data), data.size}});
    }
}

/// Repeats the last seek, but starts reading earlier, since some films can only be decoded from certain
/// keyframes on. `firstFrameTime`: time of the first video frame that could be decoded, or the seek's target
/// if there was none.
void FilmDecoder::RetrySeekEarlier(double firstFrameTime) {
    std::lock_guard lock(m_work.mutex);
    const bool hasReadFromBeginning = m_work.prerollSeconds >= m_target;
    if (HasNewSeek() || hasReadFromBeginning) return;
    // Start earlier by at least the time that was missed. Also double the last preroll, so that a few retries
    // are enough.
    const double missedSeconds = firstFrameTime - m_target;
    m_work.prerollSeconds = std::max(missedSeconds, m_work.prerollSeconds * 2) + 1;
    m_work.RestartAtTarget();
}

/// Returns the time in the film at which a frame with this timestamp begins, in seconds. A frame without a
/// timestamp follows the one before it.
double FilmDecoder::TimeOf(const Track& track, int64_t timestamp) const {
    if (timestamp == AV_NOPTS_VALUE) return track.end;
    return InSeconds(timestamp, track.timeBase) - m_firstTimestamp;
}

/// Returns when the track's next frame is due on the playback timeline. `filmTime`: the frame's time in the
/// film. Also moves `track` on to the end of this frame.
///
/// A new section of the film begins at each jump in its timestamps and at each repetition. Within a section,
/// the due time is the film time plus the section's entry in `m_clockOffsets`.
double FilmDecoder::ScheduleFrame(Track& track, double filmTime, double duration) {
    // The first frame of a live stream is due at 0, whatever its timestamp is.
    if (m_clockOffsets.empty()) m_clockOffsets.push_back(-filmTime);

    // If timestamps jump back by more than this many seconds, the stream has started to repeat a recording.
    constexpr double LongestStepBack = 1;
    const bool jumpsBack = track.hasBegun && filmTime < track.end - LongestStepBack;

    // In a live stream, a long step ahead is always a jump. In a file, it may also be a pause: the reader
    // tells them apart, and counts the jumps in `jumpsFound`.
    const bool isFarAhead = filmTime > track.end + FilmWork::LongestPause;
    const bool jumpsAhead = isFarAhead && (m_live ? track.hasBegun : track.jumpsPassed < m_work.jumpsFound);
    if (jumpsAhead) ++track.jumpsPassed;

    if (jumpsBack || jumpsAhead) {
        // Begin a new section right where the last frame has ended, so that there is no pause.
        const double dueTime = m_clockOffsets[track.sectionIndex] + track.end;
        BeginSection(track, dueTime, filmTime, /*loops=*/false);
    }

    track.hasBegun = true;
    track.end = filmTime + duration;
    return m_clockOffsets[track.sectionIndex] + filmTime;
}

/// Begins the track's next section, because the film loops or its timestamps jump. `dueTime`: when the
/// section begins on the playback timeline. `filmTime`: when it begins in the film.
void FilmDecoder::BeginSection(Track& track, double dueTime, double filmTime, bool loops) {
    ++track.sectionIndex;
    track.end = filmTime;

    // Video and sound reach the section separately. The first of them adds the section's offset for both.
    const bool isFirstTrack = track.sectionIndex == m_clockOffsets.size();
    if (!isFirstTrack) return;
    const double clockOffset = dueTime - filmTime;
    m_clockOffsets.push_back(clockOffset);
    // When the film loops, its position starts again at 0. After a jump in the timestamps, it just continues.
    std::lock_guard lock(m_work.mutex);
    if (loops && !HasNewSeek()) m_work.repetitions.push_back({dueTime, clockOffset});
}

/// Converts the oldest decoded video frame to RGBA, and queues it for the film.
void FilmDecoder::ConvertNextFrame() {
    const DecodedFrame frame = std::move(m_unconvertedFrames.front());
    m_unconvertedFrames.pop_front();
    FilmWork::VideoFrame converted{
        .pixels = TakeSpare(m_work, m_work.sparePixels), .dueTime = frame.dueTime, .end = frame.end};
    ConvertToRgba(*frame.data, converted);

    std::lock_guard lock(m_work.mutex);
    const bool hasFailed = converted.pixels.empty();
    if (HasNewSeek() || hasFailed) return;
    // Replace the oldest video frame if it is out of date; see ShouldConvertFrame().
    if (m_work.videoFrames.size() >= VideoFramesAhead) {
        m_work.sparePixels.push_back(std::move(m_work.videoFrames.front().pixels));
        m_work.videoFrames.pop_front();
    }
    m_work.videoFrames.push_back(std::move(converted));
    m_work.decodedAny = true;
}

/// Converts a video frame to RGBA and turns it upright. As in every texture, row 0 is the bottom row. If that
/// fails, `converted` has no pixels.
void FilmDecoder::ConvertToRgba(const AVFrame& frame, FilmWork::VideoFrame& converted) {
    converted.width = IsSideways() ? frame.height : frame.width;
    converted.height = IsSideways() ? frame.width : frame.height;
    if (!PrepareScaler(frame)) {
        converted.pixels.clear();
        return;
    }

    const auto width = static_cast<size_t>(frame.width), height = static_cast<size_t>(frame.height);
    const size_t rowBytes = width * 4;
    converted.pixels.resize(rowBytes * height);
    auto* pixels = reinterpret_cast<uint8_t*>(converted.pixels.data());

    // FFmpeg writes pixels in groups, and may write past the end of a row. If the width isn't a multiple of a
    // group, let it write to a buffer with longer rows. Frames that have to be turned also need this buffer.
    constexpr size_t Group = 32;
    const size_t paddedRowBytes = (width + Group - 1) / Group * Group * 4;
    const bool isUpright = m_orientation == PictureOrientation();
    if (isUpright && paddedRowBytes == rowBytes) {
        Scale(frame, pixels, rowBytes);
        return;
    }
    m_paddedPixels.resize(paddedRowBytes * height + Group * 4);
    Scale(frame, m_paddedPixels.data(), paddedRowBytes);
    if (isUpright) {
        for (size_t y = 0; y < height; ++y)
            std::memcpy(pixels + y * rowBytes, m_paddedPixels.data() + y * paddedRowBytes, rowBytes);
    } else {
        CopyUpright(reinterpret_cast<const std::byte*>(m_paddedPixels.data()), frame.width, frame.height,
                    paddedRowBytes, m_orientation, converted.pixels.data());
    }
}

/// Prepares `m_scaler` for this frame's size and colours. Returns false if FFmpeg can't convert them.
bool FilmDecoder::PrepareScaler(const AVFrame& frame) {
    const auto format = static_cast<AVPixelFormat>(frame.format);
    // This returns the same scaler again while size and format stay the same.
    m_scaler.reset(sws_getCachedContext(m_scaler.release(), frame.width, frame.height, format, frame.width,
                                        frame.height, AV_PIX_FMT_RGBA, SWS_BILINEAR, nullptr, nullptr,
                                        nullptr));
    if (!m_scaler) return false;

    int matrix = frame.colorspace;
    // Without this information, assume what is usual for high and for standard definition.
    constexpr int HighDefinitionRows = 720;
    if (matrix == AVCOL_SPC_UNSPECIFIED)
        matrix = frame.height >= HighDefinitionRows ? SWS_CS_ITU709 : SWS_CS_ITU601;
    const int isFullRange = frame.color_range == AVCOL_RANGE_JPEG;
    // 1 as a fixed-point number
    constexpr int Unchanged = 1 << 16;
    sws_setColorspaceDetails(m_scaler.get(), sws_getCoefficients(matrix), isFullRange,
                             sws_getCoefficients(SWS_CS_DEFAULT), /*dstRange=*/1, /*brightness=*/0,
                             /*contrast=*/Unchanged, /*saturation=*/Unchanged);
    return true;
}

/// Converts a video frame to RGBA. Each row of `pixels` has `rowBytes` bytes. Row 0 becomes the bottom row.
void FilmDecoder::Scale(const AVFrame& frame, uint8_t* pixels, size_t rowBytes) {
    // FFmpeg starts at the top. So give it the last row of `pixels`, and let it go backwards from there.
    uint8_t* top = pixels + static_cast<size_t>(frame.height - 1) * rowBytes;
    const int stride = -static_cast<int>(rowBytes);
    sws_scale(m_scaler.get(), frame.data, frame.linesize, /*srcSliceY=*/0, frame.height, &top, &stride);
}

/// Converts and queues a piece of decoded sound, unless it ends before the target of an exact seek.
void FilmDecoder::AddSound(AVFrame& frame) {
    // Ignore sound with improbable sample rates. At a very low rate, the converted sound would be huge.
    constexpr int LowestRate = 4000, HighestRate = 400000;
    const bool hasProbableRate = frame.sample_rate >= LowestRate && frame.sample_rate <= HighestRate;
    if (!hasProbableRate || frame.nb_samples <= 0 || frame.ch_layout.nb_channels <= 0) return;
    if (!PrepareConverter(frame)) return;

    Track& track = m_tracks[FilmWork::Sound];
    const double duration = static_cast<double>(frame.nb_samples) / frame.sample_rate;
    const double dueTime = ScheduleFrame(track, TimeOf(track, frame.pts), duration);

    // Upper limit for the number of sound frames that the conversion yields.
    const int maxFrames = swr_get_out_samples(m_converter.get(), frame.nb_samples);
    constexpr int OneMinute = 60 * FilmWork::Rate;
    if (maxFrames <= 0 || maxFrames > OneMinute) return;
    FilmWork::Piece piece{.dueTime = dueTime, .samples = TakeSpare(m_work, m_work.spareSamples)};
    ConvertSound(frame, maxFrames, piece.samples);

    // The target is in section 0: before the first jump of the timestamps and the first repetition.
    const bool canBeBeforeTarget = m_isExact && track.sectionIndex == 0;
    const bool endsBeforeTarget = canBeBeforeTarget && dueTime + duration <= m_target;
    std::lock_guard lock(m_work.mutex);
    const bool isValid = !HasNewSeek() && !piece.samples.empty();
    // This includes sound before the target of a seek, which isn't played: a film can only loop if something
    // could be decoded.
    if (isValid) m_work.decodedAny = true;
    if (isValid && !endsBeforeTarget)
        m_work.sound.push_back(std::move(piece));
    else
        m_work.spareSamples.push_back(std::move(piece.samples));
}

/// Prepares `m_converter` for this frame's format. Returns false if FFmpeg can't convert it.
bool FilmDecoder::PrepareConverter(AVFrame& frame) {
    const bool isPrepared = m_converter && frame.sample_rate == m_soundRate &&
                            frame.format == m_soundFormat && frame.ch_layout.nb_channels == m_soundChannels;
    if (isPrepared) return true;

    AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
    SwrContext* converter = nullptr;
    swr_alloc_set_opts2(&converter, &stereo, AV_SAMPLE_FMT_FLT, FilmWork::Rate, &frame.ch_layout,
                        static_cast<AVSampleFormat>(frame.format), frame.sample_rate, /*log_offset=*/0,
                        /*log_ctx=*/nullptr);
    m_converter.reset(converter);
    if (!converter || swr_init(converter) < 0) {
        m_converter.reset();
        return false;
    }
    m_soundRate = frame.sample_rate;
    m_soundFormat = frame.format;
    m_soundChannels = frame.ch_layout.nb_channels;
    return true;
}

/// Converts sound to the format of FilmWork. `maxFrames`: maximum number of sound frames that this can yield.
void FilmDecoder::ConvertSound(const AVFrame& frame, int maxFrames, std::vector<float>& samples) {
    samples.resize(static_cast<size_t>(maxFrames) * FilmWork::Channels);
    auto* output = reinterpret_cast<uint8_t*>(samples.data());
    auto** input = const_cast<const uint8_t**>(frame.extended_data);
    const int count = swr_convert(m_converter.get(), &output, maxFrames, input, frame.nb_samples);
    samples.resize(static_cast<size_t>(std::max(count, 0)) * FilmWork::Channels);
}

}  // namespace engine
