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
constexpr size_t PicturesAhead = 4;
/// Seconds of sound that are decoded ahead of time.
constexpr double SoundAhead = 1;

/// Maximum number of pixels in a video frame, enough for panoramas. Larger frames would need too much memory:
/// several are kept, with four bytes per pixel.
constexpr int64_t MostPixels = 4096 * 4096;
/// Maximum width and height of a video frame in pixels. Textures can't be larger.
constexpr int64_t MostSide = 16384;

/// Maximum number of packets to skip while looking for the first keyframe.
constexpr int MostSkipped = 300;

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

int64_t LengthOf(const AVFrame& picture) { return picture.pkt_duration; }
#else
const uint8_t* MatrixOf(const AVStream& stream) {
    const AVPacketSideData* data = av_packet_side_data_get(
        stream.codecpar->coded_side_data, stream.codecpar->nb_coded_side_data, AV_PKT_DATA_DISPLAYMATRIX);
    return data ? data->data : nullptr;
}

int64_t LengthOf(const AVFrame& picture) { return picture.duration; }
#endif

/// Returns how to turn the video upright, according to the matrix in which the camera has stored its
/// orientation.
PictureOrientation OrientationOf(const AVStream& stream) {
    const auto* matrix = reinterpret_cast<const int32_t*>(MatrixOf(stream));
    if (!matrix) return {};
    // The pixel at (x, y) is shown at (a * x + c * y, b * x + d * y).
    const int64_t a = matrix[0], b = matrix[1], c = matrix[3], d = matrix[4];
    const bool isSwapped = std::abs(b) > std::abs(a);
    if (isSwapped) return {.swapped = true, .mirrored = c < 0, .flipped = b < 0};
    return {.swapped = false, .mirrored = a < 0, .flipped = d < 0};
}

}  // namespace

FilmDecoder::FilmDecoder(FilmWork& work, AVStream* pictures, AVStream* sound, double start)
    : m_work(work), m_start(start), m_live(std::isinf(work.duration)), m_received(av_frame_alloc()) {
    OpenTrack(m_tracks[FilmWork::Pictures], pictures);
    OpenTrack(m_tracks[FilmWork::Sound], sound);
    if (!pictures) return;
    if (pictures->avg_frame_rate.num > 0) m_frameLength = 1 / av_q2d(pictures->avg_frame_rate);
    m_orientation = OrientationOf(*pictures);
}

bool FilmDecoder::TooLarge(int64_t width, int64_t height) {
    return width > MostSide || height > MostSide || width * height > MostPixels;
}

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
    } else if (!m_frames.empty() && WantsPicture()) {
        lock.unlock();
        ConvertNextFrame();
    } else {
        AwaitWork(lock);
    }
    return true;
}

/// Prepares for decoding from another position.
void FilmDecoder::Reset() {
    m_seekCount = m_work.seekCount;
    m_target = m_work.target;
    m_isExact = m_work.isExact;

    m_frames.clear();
    m_lastBeforeTarget = {};
    // Decoding can only begin at a keyframe. SkipToKeyframe() drops the packets before it.
    m_skipsLeft = MostSkipped;
    m_shifts.clear();
    // The shift of a live stream depends on its first frame; see ScheduleFrame().
    if (!m_live) m_shifts.push_back(0);

    for (Track& track : m_tracks) {
        if (track.codec) avcodec_flush_buffers(track.codec.get());
        track.round = 0;
        track.jumpsPassed = 0;
        track.end = m_target;
        track.hasBegun = track.hasEnded = false;
    }
}

/// Returns the track of which a packet should be decoded now; `std::nullopt` if there is none. Sound comes
/// first, since it takes little time and its gaps would be noticed.
std::optional<FilmWork::TrackName> FilmDecoder::TrackToDecode() const {
    double soundSeconds = 0;
    for (const FilmWork::Piece& piece : m_work.sound)
        soundSeconds += FilmWork::Seconds(piece.samples.size() - piece.used);
    const bool needsSound = soundSeconds < SoundAhead;
    if (needsSound && !m_work.packets[FilmWork::Sound].empty()) return FilmWork::Sound;

    const bool needsPictures = m_frames.empty();
    if (needsPictures && !m_work.packets[FilmWork::Pictures].empty()) return FilmWork::Pictures;
    return std::nullopt;
}

FilmWork::Packet FilmDecoder::TakePacket(FilmWork::TrackName track) {
    FilmWork::Packet packet = std::move(m_work.packets[track].front());
    m_work.packets[track].pop_front();
    m_work.queuedSeconds[track] -= packet.length;
    if (packet.data) m_work.packetBytes -= static_cast<size_t>(packet.data->size);
    // The reader is waiting until there is room for more packets.
    if (m_work.isQueueFull) m_work.changed.notify_all();
    return packet;
}

/// Returns true if another video frame should be converted: because few are ready, or because the oldest one
/// is out of date. A frame is out of date when the one after it is due, which happens on slow devices.
bool FilmDecoder::WantsPicture() const {
    if (m_work.pictures.size() < PicturesAhead) return true;
    if (!m_work.clockRuns) return false;

    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_work.clockUpdated;
    // The film's clock can't advance further than `LongestFrame` in one frame of the application. A higher
    // value would drop video frames that are still due.
    const double clock = m_work.clock + std::min(elapsed.count(), Clock::LongestFrame);
    const FilmWork::Picture& second = m_work.pictures[1];
    return second.place <= clock;
}

void FilmDecoder::AwaitWork(std::unique_lock<std::mutex>& lock) {
    ReportProgress();
    // While the film's clock runs, WantsPicture() can become true without a notification.
    const bool mustCheckClock = !m_frames.empty() && m_work.clockRuns;
    if (mustCheckClock)
        m_work.changed.wait_for(lock, std::chrono::milliseconds(10));
    else
        m_work.changed.wait(lock);
}

/// Stores which tracks have run out of packets, and whether the whole film is decoded.
void FilmDecoder::ReportProgress() {
    // While the reader waits, no more packets arrive.
    const bool readerWaits = m_work.isQueueFull || m_work.readAll;
    bool decodedAll = m_work.readAll && m_frames.empty();
    for (const auto name : {FilmWork::Pictures, FilmWork::Sound}) {
        const Track& track = m_tracks[name];
        // Decoded video frames wait in `m_frames` until they are converted. Sound is converted at once.
        const bool hasFrames = name == FilmWork::Pictures && !m_frames.empty();
        const bool getsMore = hasFrames || !m_work.packets[name].empty() || !readerWaits;
        m_work.outOfPackets[name] = !track.codec || !getsMore;
        if (track.codec && !track.hasEnded) decodedAll = false;
    }
    // Wake up the reader: it only reads a looping film again if something could be decoded.
    if (decodedAll && !m_work.decodedAll) m_work.changed.notify_all();
    m_work.decodedAll = decodedAll;
}

void FilmDecoder::Decode(FilmWork::TrackName name, const FilmWork::Packet& packet) {
    Track& track = m_tracks[name];
    if (!track.codec) return;
    const bool isEndMark = !packet.data;
    if (name == FilmWork::Pictures && !isEndMark) {
        SkipUnneededFrames(*packet.data);
        if (SkipToKeyframe(*packet.data)) return;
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
void FilmDecoder::SkipUnneededFrames(const AVPacket& packet) {
    constexpr double Margin = 0.3;
    const Track& track = m_tracks[FilmWork::Pictures];
    const bool hasTimestamp = packet.pts != AV_NOPTS_VALUE;
    const bool isBeforeTarget = hasTimestamp && TimeOf(track, packet.pts) + Margin < m_target;
    track.codec->skip_frame = m_isExact && isBeforeTarget ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
}

/// Returns true if the packet must be skipped because there was no keyframe yet: it depends on frames that
/// are missing. Some streams never mark a keyframe, so skipping ends after a while.
bool FilmDecoder::SkipToKeyframe(const AVPacket& packet) {
    const bool isKeyframe = packet.flags & AV_PKT_FLAG_KEY;
    if (isKeyframe) m_skipsLeft = 0;
    if (m_skipsLeft == 0) return false;
    --m_skipsLeft;
    return m_skipsLeft > 0;
}

/// Takes all frames that FFmpeg has decoded.
void FilmDecoder::ReceiveFrames(FilmWork::TrackName name) {
    const Track& track = m_tracks[name];
    while (avcodec_receive_frame(track.codec.get(), m_received.get()) >= 0) {
        if (name == FilmWork::Pictures)
            AddPicture(*m_received);
        else
            AddSound(*m_received);
    }
}

void FilmDecoder::EndTrack(FilmWork::TrackName name, const FilmWork::Packet& endMark) {
    Track& track = m_tracks[name];
    // Without this, FFmpeg wouldn't accept the packets that follow if the film loops.
    avcodec_flush_buffers(track.codec.get());

    // If the video ends before the target of the seek, show its last frame. When only the sound has ended,
    // later frames may still come.
    const bool endsBeforeTarget = name == FilmWork::Pictures && m_lastBeforeTarget.data;
    if (endsBeforeTarget) {
        m_frames.push_back(std::move(m_lastBeforeTarget));
        m_lastBeforeTarget = {};
    }

    // If the track has ended without a single video frame, reading began after the film's last keyframe. Read
    // again from an earlier time.
    const bool lacksPictures = name == FilmWork::Pictures && !track.hasBegun;
    if (lacksPictures) RetrySeekEarlier(m_target);

    // If the film loops, its beginning follows on the playback timeline where this round ends.
    if (endMark.loops && !m_shifts.empty()) {
        const double end = m_shifts[track.round] + endMark.end;
        BeginRound(track, end, /*time=*/0, /*loops=*/true);
    }
}

void FilmDecoder::AddPicture(AVFrame& received) {
    if (received.width <= 0 || received.height <= 0 || TooLarge(received.width, received.height)) return;
    AvPointer<AVFrame> data(av_frame_alloc());
    av_frame_move_ref(data.get(), &received);

    Track& track = m_tracks[FilmWork::Pictures];
    const bool isFirst = !track.hasBegun;
    const double length = PictureLength(*data);
    const double time = TimeOf(track, data->best_effort_timestamp);
    const double place = ScheduleFrame(track, time, length);
    AddTexts(*data, place);

    Frame frame{std::move(data), place, place + length};
    // Only frames up to the first jump or repetition of the film can be before the target of an exact seek.
    const bool canBeBeforeTarget = m_isExact && track.round == 0;
    if (!canBeBeforeTarget) {
        m_frames.push_back(std::move(frame));
        return;
    }

    // If even the first frame comes after the target, reading has begun too late to decode the frame there.
    const bool missesTarget = isFirst && m_target > 0 && place > m_target + length / 2;
    if (missesTarget) RetrySeekEarlier(place);
    AddPictureNearTarget(std::move(frame));
}

/// Queues a video frame after an exact seek, unless it ends before the target.
void FilmDecoder::AddPictureNearTarget(Frame frame) {
    // Ignore differences of up to this many seconds, since timestamps are rounded.
    constexpr double Tolerance = 0.001;
    const bool endsBeforeTarget = frame.end <= m_target + Tolerance;
    if (endsBeforeTarget) {
        m_lastBeforeTarget = std::move(frame);
        return;
    }
    // If there is a gap between two frames at the target, the first one is still visible there.
    const bool beginsAfterTarget = frame.place > m_target + Tolerance;
    if (beginsAfterTarget && m_lastBeforeTarget.data) m_frames.push_back(std::move(m_lastBeforeTarget));
    m_lastBeforeTarget = {};
    m_frames.push_back(std::move(frame));
}

/// Returns the duration of a video frame in seconds. If its own is missing or improbable, returns that of the
/// film's frames on average.
double FilmDecoder::PictureLength(const AVFrame& frame) const {
    constexpr double Longest = 10, Usual = 0.04;
    const double length = InSeconds(LengthOf(frame), m_tracks[FilmWork::Pictures].timeBase);
    if (length > 0 && length <= Longest) return length;
    return m_frameLength > 0 ? m_frameLength : Usual;
}

/// Queues the user data that the video stream contains at this frame; see Film::onText.
void FilmDecoder::AddTexts(const AVFrame& frame, double place) {
    for (int i = 0; i < frame.nb_side_data; ++i) {
        const AVFrameSideData& data = *frame.side_data[i];
        if (data.type != AV_FRAME_DATA_SEI_UNREGISTERED) continue;
        std::lock_guard lock(m_work.mutex);
        if (HasNewSeek()) continue;
        m_work.texts.push_back({place, {reinterpret_cast<const char*>(data.data), data.size}});
    }
}

/// Repeats the last seek, but starts reading earlier, since some films can only be decoded from certain
/// keyframes on. `found`: time of the first video frame that could be decoded, or the seek's target if there
/// was none.
void FilmDecoder::RetrySeekEarlier(double found) {
    std::lock_guard lock(m_work.mutex);
    const bool hasReadFromBeginning = m_work.preroll >= m_target;
    if (HasNewSeek() || hasReadFromBeginning) return;
    m_work.preroll = std::max(found - m_target, m_work.preroll * 2) + 1;
    m_work.Restart();
}

double FilmDecoder::TimeOf(const Track& track, int64_t timestamp) const {
    if (timestamp == AV_NOPTS_VALUE) return track.end;
    return InSeconds(timestamp, track.timeBase) - m_start;
}

double FilmDecoder::ScheduleFrame(Track& track, double time, double length) {
    // A round is a part of the film without jumps. Its shift converts times in the film to times on the
    // playback timeline. The first frame of a live stream is due at 0, whatever its timestamp is.
    if (m_shifts.empty()) m_shifts.push_back(-time);

    // If timestamps jump back by more than this many seconds, the stream has started to repeat a recording.
    constexpr double LongestStepBack = 1;
    const bool jumpsBack = track.hasBegun && time < track.end - LongestStepBack;

    // Timestamps that jump ahead in a file may also be a pause. The reader decides that, and counts only the
    // jumps in `jumpsFound`.
    const bool isFarAhead = time > track.end + FilmWork::LongestPause;
    const bool jumpsAhead = isFarAhead && (m_live ? track.hasBegun : track.jumpsPassed < m_work.jumpsFound);
    if (jumpsAhead) ++track.jumpsPassed;

    if (jumpsBack || jumpsAhead) {
        // Begin a new round right where the last frame has ended, so that playback continues without a pause.
        const double place = m_shifts[track.round] + track.end;
        BeginRound(track, place, time, /*loops=*/false);
    }

    track.hasBegun = true;
    track.end = time + length;
    return m_shifts[track.round] + time;
}

/// Begins the track's next round, because the film loops or its timestamps jump. `place`: when the round
/// begins on the playback timeline. `time`: when it begins in the film.
void FilmDecoder::BeginRound(Track& track, double place, double time, bool loops) {
    ++track.round;
    track.end = time;

    // Video and sound reach the round separately. The track that is first adds the round's shift for both.
    const bool isFirst = track.round == m_shifts.size();
    if (!isFirst) return;
    const double shift = place - time;
    m_shifts.push_back(shift);
    std::lock_guard lock(m_work.mutex);
    if (loops && !HasNewSeek()) m_work.rounds.push_back({place, shift});
}

void FilmDecoder::ConvertNextFrame() {
    const Frame frame = std::move(m_frames.front());
    m_frames.pop_front();
    FilmWork::Picture picture{
        .pixels = TakeSpare(m_work, m_work.sparePixels), .place = frame.place, .end = frame.end};
    ConvertToRgba(*frame.data, picture);

    std::lock_guard lock(m_work.mutex);
    const bool hasFailed = picture.pixels.empty();
    if (HasNewSeek() || hasFailed) return;
    // Replace the oldest video frame if it is out of date; see WantsPicture().
    if (m_work.pictures.size() >= PicturesAhead) {
        m_work.sparePixels.push_back(std::move(m_work.pictures.front().pixels));
        m_work.pictures.pop_front();
    }
    m_work.pictures.push_back(std::move(picture));
    m_work.decodedAny = true;
}

/// Converts a video frame to RGBA and turns it upright. Row 0 becomes the bottom row. If that fails,
/// `picture` has no pixels.
void FilmDecoder::ConvertToRgba(const AVFrame& frame, FilmWork::Picture& picture) {
    picture.width = IsSideways() ? frame.height : frame.width;
    picture.height = IsSideways() ? frame.width : frame.height;
    if (!PrepareScaler(frame)) {
        picture.pixels.clear();
        return;
    }

    const auto width = static_cast<size_t>(frame.width), height = static_cast<size_t>(frame.height);
    const size_t rowBytes = width * 4;
    picture.pixels.resize(rowBytes * height);
    auto* pixels = reinterpret_cast<uint8_t*>(picture.pixels.data());

    // FFmpeg writes pixels in groups, and may write past the end of a row. If the width isn't a multiple of a
    // group, use a buffer with longer rows.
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
                    paddedRowBytes, m_orientation, picture.pixels.data());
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
    // Without this information, assume what is usual for the video's size.
    if (matrix == AVCOL_SPC_UNSPECIFIED) matrix = frame.height >= 720 ? SWS_CS_ITU709 : SWS_CS_ITU601;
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
    sws_scale(m_scaler.get(), frame.data, frame.linesize, 0, frame.height, &top, &stride);
}

void FilmDecoder::AddSound(AVFrame& frame) {
    // Ignore sound with improbable sample rates. At a very low rate, the converted sound would be huge.
    constexpr int LowestRate = 4000, HighestRate = 400000;
    const bool hasProbableRate = frame.sample_rate >= LowestRate && frame.sample_rate <= HighestRate;
    if (!hasProbableRate || frame.nb_samples <= 0 || frame.ch_layout.nb_channels <= 0) return;
    if (!PrepareConverter(frame)) return;

    Track& track = m_tracks[FilmWork::Sound];
    const double length = static_cast<double>(frame.nb_samples) / frame.sample_rate;
    const double place = ScheduleFrame(track, TimeOf(track, frame.pts), length);

    // Maximum number of sound frames that the conversion can yield.
    const int maxFrames = swr_get_out_samples(m_converter.get(), frame.nb_samples);
    constexpr int OneMinute = 60 * FilmWork::Rate;
    if (maxFrames <= 0 || maxFrames > OneMinute) return;
    FilmWork::Piece piece{.place = place, .samples = TakeSpare(m_work, m_work.spareSamples)};
    ConvertSound(frame, maxFrames, piece.samples);

    // Only sound up to the first jump or repetition of the film can be before the target of an exact seek.
    const bool canBeBeforeTarget = m_isExact && track.round == 0;
    const bool endsBeforeTarget = canBeBeforeTarget && place + length <= m_target;
    std::lock_guard lock(m_work.mutex);
    const bool isValid = !HasNewSeek() && !piece.samples.empty();
    // Sound before the target of a seek isn't played, but it also shows that the film can be decoded.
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
                        static_cast<AVSampleFormat>(frame.format), frame.sample_rate, 0, nullptr);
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
