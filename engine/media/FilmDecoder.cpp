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

constexpr int MostSkipped = 300;

constexpr double Unknown = -1;

double InSeconds(int64_t time, AVRational base) {
    return time == AV_NOPTS_VALUE ? Unknown : static_cast<double>(time) * av_q2d(base);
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
    const bool swapped = std::abs(int64_t{matrix[1]}) > std::abs(int64_t{matrix[0]});
    return {
        .swapped = swapped, .mirrored = matrix[swapped ? 3 : 0] < 0, .flipped = matrix[swapped ? 1 : 4] < 0};
}

}  // namespace

FilmDecoder::FilmDecoder(FilmWork& work, AVStream* pictures, AVStream* sound, double start)
    : m_work(work), m_start(start), m_live(std::isinf(work.duration)), m_frame(av_frame_alloc()) {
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
    constexpr int64_t PixelsForEach = 1280 * 720;
    track.codec->thread_count =
        static_cast<int>(std::clamp<int64_t>(1 + int64_t{width} * height / PixelsForEach, 1, 8));
    if (avcodec_parameters_to_context(track.codec.get(), stream->codecpar) < 0 ||
        avcodec_open2(track.codec.get(), codec, nullptr) < 0)
        track.codec = nullptr;
}

void FilmDecoder::Run() {
    while (DecodeNext()) {
    }
}

/// Decodes one packet, converts one video frame, or waits for work. Returns false when decoding has to end.
/// Decodes sound first, since that takes little time and gaps in the sound would be noticed.
bool FilmDecoder::DecodeNext() {
    std::unique_lock lock(m_work.mutex);
    if (m_work.ended || m_work.wantsSmaller) return false;
    if (m_seekCount != m_work.seekCount) Reset();
    double sound = 0;
    for (const FilmWork::Piece& piece : m_work.sound)
        sound += static_cast<double>(piece.samples.size() - piece.used) / FilmWork::Channels / FilmWork::Rate;
    for (const auto track : {FilmWork::Sound, FilmWork::Pictures}) {
        const bool room = track == FilmWork::Sound ? sound < SoundAhead : m_frames.empty();
        if (!room || m_work.packets[track].empty()) continue;
        const FilmWork::Packet packet = TakePacket(track);
        lock.unlock();
        Decode(track, packet);
        return true;
    }
    if (!m_frames.empty() && WantsPicture()) {
        lock.unlock();
        ConvertNextFrame();
        return true;
    }
    AwaitWork(lock);
    return true;
}

void FilmDecoder::Reset() {
    m_seekCount = m_work.seekCount;
    m_target = m_work.target;
    m_exact = m_work.exact;
    m_frames.clear();
    m_before = {};
    m_skipsLeft = MostSkipped;
    m_shifts.clear();
    if (!m_live) m_shifts.push_back(0);
    for (Track& track : m_tracks) {
        if (track.codec) avcodec_flush_buffers(track.codec.get());
        track.round = 0;
        track.gaps = 0;
        track.end = m_target;
        track.begun = track.done = false;
    }
}

FilmWork::Packet FilmDecoder::TakePacket(FilmWork::TrackName track) {
    FilmWork::Packet packet = std::move(m_work.packets[track].front());
    m_work.packets[track].pop_front();
    m_work.queued[track] -= packet.length;
    if (packet.data) m_work.packetBytes -= static_cast<size_t>(packet.data->size);
    if (m_work.full) m_work.changed.notify_all();
    return packet;
}

/// Returns true if another video frame should be converted: because few are ready, or because the oldest one
/// is out of date. A frame is out of date when the one after it is due, which happens on slow devices.
bool FilmDecoder::WantsPicture() const {
    if (m_work.pictures.size() < PicturesAhead) return true;
    const std::chrono::duration<double> since = std::chrono::steady_clock::now() - m_work.clockRead;
    // `passed` is at most `LongestFrame`, since the film's clock can't advance further in one frame of the
    // application. A higher value would drop video frames that are still due.
    const double passed = std::min(since.count(), Clock::LongestFrame);
    return m_work.clockRuns && m_work.pictures[1].place <= m_work.clock + passed;
}

void FilmDecoder::AwaitWork(std::unique_lock<std::mutex>& lock) {
    const bool nothingComes = m_work.full || m_work.readAll;
    bool dry[] = {m_frames.empty(), true}, done = m_work.readAll && m_frames.empty();
    for (const auto name : {FilmWork::Pictures, FilmWork::Sound}) {
        const Track& track = m_tracks[name];
        dry[name] = !track.codec || (dry[name] && m_work.packets[name].empty() && nothingComes);
        done = done && (!track.codec || track.done);
        m_work.dry[name] = dry[name];
    }
    if (done && !m_work.done) m_work.changed.notify_all();
    m_work.done = done;
    if (m_frames.empty() || !m_work.clockRuns)
        m_work.changed.wait(lock);
    else
        m_work.changed.wait_for(lock, std::chrono::milliseconds(10));
}

void FilmDecoder::Decode(FilmWork::TrackName name, const FilmWork::Packet& packet) {
    Track& track = m_tracks[name];
    if (!track.codec) return;
    if (name == FilmWork::Pictures && packet.data) {
        // While seeking, don't decode frames before the target if no other frame depends on them.
        constexpr double Margin = 0.3;
        const double time = InSeconds(packet.data->pts, track.timeBase) - m_start;
        const bool skips = m_exact && packet.data->pts != AV_NOPTS_VALUE && time + Margin < m_target;
        track.codec->skip_frame = skips ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
        // Skip everything before the first keyframe, since it depends on frames that are missing. Some
        // streams never mark a keyframe, so stop skipping after a while.
        if (packet.data->flags & AV_PKT_FLAG_KEY) m_skipsLeft = 0;
        if (m_skipsLeft > 0 && --m_skipsLeft > 0) return;
    }
    const auto receive = [&] {
        if (name == FilmWork::Pictures)
            ReceivePictures();
        else
            ReceiveSound();
    };
    // Ignore errors: a damaged packet only loses its own frames.
    if (avcodec_send_packet(track.codec.get(), packet.data.get()) == AVERROR(EAGAIN)) {
        receive();
        avcodec_send_packet(track.codec.get(), packet.data.get());
    }
    receive();
    track.done = !packet.data;
    if (packet.data) return;
    avcodec_flush_buffers(track.codec.get());
    if (m_before.data) m_frames.push_back(std::exchange(m_before, {}));
    // The track has ended without a single video frame, so reading began after the film's last keyframe. Read
    // again from an earlier time.
    if (name == FilmWork::Pictures && !track.begun) RetrySeekEarlier(m_target);
    if (packet.loops && !m_shifts.empty()) BeginRound(track, m_shifts[track.round] + packet.end, 0, true);
}

void FilmDecoder::ReceivePictures() {
    const Track& track = m_tracks[FilmWork::Pictures];
    while (avcodec_receive_frame(track.codec.get(), m_frame.get()) >= 0) {
        if (m_frame->width <= 0 || m_frame->height <= 0 || TooLarge(m_frame->width, m_frame->height))
            continue;
        AvPointer<AVFrame> frame(av_frame_alloc());
        av_frame_move_ref(frame.get(), m_frame.get());
        AddPicture(std::move(frame));
    }
}

void FilmDecoder::AddPicture(AvPointer<AVFrame> data) {
    Track& track = m_tracks[FilmWork::Pictures];
    double length = InSeconds(LengthOf(*data), track.timeBase);
    if (length <= 0 || length > 10) length = m_frameLength > 0 ? m_frameLength : 0.04;
    const double time = data->best_effort_timestamp == AV_NOPTS_VALUE
                            ? track.end
                            : InSeconds(data->best_effort_timestamp, track.timeBase) - m_start;
    const bool first = !track.begun;
    const double place = ScheduleFrame(track, time, length);
    AddTexts(*data, place);
    Frame frame{std::move(data), place, place + length};
    constexpr double Near = 0.001;
    if (!m_exact || track.round > 0) return m_frames.push_back(std::move(frame));
    if (first && place > m_target + length / 2 && m_target > 0) RetrySeekEarlier(place);
    if (frame.end <= m_target + Near) {
        m_before = std::move(frame);
        return;
    }
    if (m_before.data && place > m_target + Near) m_frames.push_back(std::move(m_before));
    m_before = {};
    m_frames.push_back(std::move(frame));
}

void FilmDecoder::AddTexts(const AVFrame& frame, double place) {
    for (int i = 0; i < frame.nb_side_data; ++i) {
        const AVFrameSideData& data = *frame.side_data[i];
        if (data.type != AV_FRAME_DATA_SEI_UNREGISTERED) continue;
        std::lock_guard lock(m_work.mutex);
        if (m_seekCount == m_work.seekCount)
            m_work.texts.push_back({place, {reinterpret_cast<const char*>(data.data), data.size}});
    }
}

/// Repeats the last seek, but starts reading earlier, since some films can only be decoded from certain
/// keyframes on. `found`: time of the first video frame that could be decoded, or the seek's target if there
/// was none.
void FilmDecoder::RetrySeekEarlier(double found) {
    std::lock_guard lock(m_work.mutex);
    if (m_seekCount != m_work.seekCount || m_work.earlier >= m_target) return;
    m_work.earlier = std::max(found - m_target, m_work.earlier * 2) + 1;
    m_work.Restart();
}

double FilmDecoder::ScheduleFrame(Track& track, double time, double length) {
    if (m_shifts.empty()) m_shifts.push_back(-time);
    const double next = m_shifts[track.round] + track.end;
    // If timestamps jump back by more than this many seconds, the stream has started to repeat a recording.
    constexpr double Back = 1;
    const bool back = track.begun && time < track.end - Back;
    const bool forth = time > track.end + FilmWork::Gap && (m_live ? track.begun : track.gaps < m_work.gaps);
    if (forth) ++track.gaps;
    if (back || forth) BeginRound(track, next, time, false);
    track.begun = true;
    track.end = time + length;
    return m_shifts[track.round] + time;
}

void FilmDecoder::BeginRound(Track& track, double place, double time, bool loops) {
    // A new round begins when the film loops or its timestamps jump. Video and sound reach it separately: the
    // track that is first adds the round's shift for both.
    if (++track.round == m_shifts.size()) {
        m_shifts.push_back(place - time);
        std::lock_guard lock(m_work.mutex);
        if (loops && m_seekCount == m_work.seekCount) m_work.rounds.push_back({place, place - time});
    }
    track.end = time;
}

void FilmDecoder::ConvertNextFrame() {
    Frame frame = std::move(m_frames.front());
    m_frames.pop_front();
    FilmWork::Picture picture;
    {
        std::lock_guard lock(m_work.mutex);
        if (!m_work.sparePixels.empty()) {
            picture.pixels = std::move(m_work.sparePixels.back());
            m_work.sparePixels.pop_back();
        }
    }
    picture.place = frame.place;
    picture.end = frame.end;
    ConvertToRgba(*frame.data, picture);
    std::lock_guard lock(m_work.mutex);
    if (m_seekCount != m_work.seekCount || picture.pixels.empty()) return;
    if (m_work.pictures.size() >= PicturesAhead) {
        m_work.sparePixels.push_back(std::move(m_work.pictures.front().pixels));
        m_work.pictures.pop_front();
    }
    m_work.pictures.push_back(std::move(picture));
    m_work.decodedAny = true;
}

/// Converts a video frame to RGBA and turns it upright. Row 0 becomes the bottom row.
void FilmDecoder::ConvertToRgba(const AVFrame& frame, FilmWork::Picture& picture) {
    picture.width = IsSideways() ? frame.height : frame.width;
    picture.height = IsSideways() ? frame.width : frame.height;
    const auto format = static_cast<AVPixelFormat>(frame.format);
    m_scaler.reset(sws_getCachedContext(m_scaler.release(), frame.width, frame.height, format, frame.width,
                                        frame.height, AV_PIX_FMT_RGBA, SWS_BILINEAR, nullptr, nullptr,
                                        nullptr));
    if (!m_scaler) return picture.pixels.clear();
    const bool unsaid = frame.colorspace == AVCOL_SPC_UNSPECIFIED;
    const int matrix = unsaid ? (frame.height >= 720 ? SWS_CS_ITU709 : SWS_CS_ITU601) : frame.colorspace;
    constexpr int One = 1 << 16;
    sws_setColorspaceDetails(m_scaler.get(), sws_getCoefficients(matrix),
                             frame.color_range == AVCOL_RANGE_JPEG, sws_getCoefficients(SWS_CS_DEFAULT), 1, 0,
                             One, One);
    const auto width = static_cast<size_t>(frame.width), height = static_cast<size_t>(frame.height);
    const size_t row = width * 4;
    picture.pixels.resize(row * height);
    auto* pixels = reinterpret_cast<uint8_t*>(picture.pixels.data());
    // FFmpeg writes pixels in groups, and may write past the end of a row. If the width isn't a multiple of a
    // group, use a buffer with longer rows.
    constexpr size_t Group = 32;
    const size_t wide = (width + Group - 1) / Group * Group * 4;
    const bool askew = m_orientation != PictureOrientation(), fits = wide == row && !askew;
    if (!fits) m_wide.resize(wide * height + Group * 4);
    const size_t stride = fits ? row : wide;
    uint8_t* target = (fits ? pixels : m_wide.data()) + (height - 1) * stride;
    const int strides = -static_cast<int>(stride);
    sws_scale(m_scaler.get(), frame.data, frame.linesize, 0, frame.height, &target, &strides);
    if (askew)
        return CopyUpright(reinterpret_cast<const std::byte*>(m_wide.data()), frame.width, frame.height, wide,
                           m_orientation, picture.pixels.data());
    for (size_t y = 0; !fits && y < height; ++y) std::memcpy(pixels + y * row, m_wide.data() + y * wide, row);
}

void FilmDecoder::ReceiveSound() {
    const Track& track = m_tracks[FilmWork::Sound];
    while (avcodec_receive_frame(track.codec.get(), m_frame.get()) >= 0) AddSound(*m_frame);
}

void FilmDecoder::AddSound(AVFrame& frame) {
    // Ignore sound with improbable sample rates. At a very low rate, the converted sound would be huge.
    constexpr int Slowest = 4000, Fastest = 400000;
    if (frame.sample_rate < Slowest || frame.sample_rate > Fastest || frame.nb_samples <= 0 ||
        frame.ch_layout.nb_channels <= 0)
        return;
    Track& track = m_tracks[FilmWork::Sound];
    if (!m_converter || frame.sample_rate != m_soundRate || frame.format != m_soundFormat ||
        frame.ch_layout.nb_channels != m_soundChannels) {
        AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
        SwrContext* made = nullptr;
        swr_alloc_set_opts2(&made, &stereo, AV_SAMPLE_FMT_FLT, FilmWork::Rate, &frame.ch_layout,
                            static_cast<AVSampleFormat>(frame.format), frame.sample_rate, 0, nullptr);
        m_converter.reset(made);
        if (!made || swr_init(made) < 0) return m_converter.reset();
        m_soundRate = frame.sample_rate;
        m_soundFormat = frame.format;
        m_soundChannels = frame.ch_layout.nb_channels;
    }
    const double length = static_cast<double>(frame.nb_samples) / frame.sample_rate;
    const double time =
        frame.pts == AV_NOPTS_VALUE ? track.end : InSeconds(frame.pts, track.timeBase) - m_start;
    const double place = ScheduleFrame(track, time, length);
    const int room = swr_get_out_samples(m_converter.get(), frame.nb_samples);
    constexpr int MostRoom = 60 * FilmWork::Rate;
    if (room <= 0 || room > MostRoom) return;
    FilmWork::Piece piece;
    {
        std::lock_guard lock(m_work.mutex);
        if (!m_work.spareSamples.empty()) {
            piece.samples = std::move(m_work.spareSamples.back());
            m_work.spareSamples.pop_back();
        }
    }
    piece.place = place;
    piece.samples.resize(static_cast<size_t>(room) * FilmWork::Channels);
    auto* samples = reinterpret_cast<uint8_t*>(piece.samples.data());
    const int count = swr_convert(m_converter.get(), &samples, room,
                                  const_cast<const uint8_t**>(frame.extended_data), frame.nb_samples);
    piece.samples.resize(static_cast<size_t>(std::max(count, 0)) * FilmWork::Channels);
    const bool early = m_exact && track.round == 0 && place + length <= m_target;
    std::lock_guard lock(m_work.mutex);
    const bool counts = m_seekCount == m_work.seekCount && count > 0;
    // Sound before the target of a seek isn't played, but it also shows that the film can be decoded.
    if (counts) m_work.decodedAny = true;
    if (!counts || early) return m_work.spareSamples.push_back(std::move(piece.samples));
    m_work.sound.push_back(std::move(piece));
}

}  // namespace engine
