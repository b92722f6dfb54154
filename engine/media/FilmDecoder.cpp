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

/// Pictures that are ready before their time. Each takes megabytes.
constexpr size_t PicturesAhead = 4;
/// Seconds of sound.
constexpr double SoundAhead = 1;

/// Of a picture: as large as panoramas are. Several of them stand ready, with four bytes for each pixel.
constexpr int64_t MostPixels = 4096 * 4096;
/// No texture is wider or higher.
constexpr int64_t MostSide = 16384;

constexpr int HeadlessPackets = 300;

constexpr double Unknown = -1;

double InSeconds(int64_t time, AVRational base) {
    return time == AV_NOPTS_VALUE ? Unknown : static_cast<double>(time) * av_q2d(base);
}

// Debian 12 has the older names.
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

/// From the matrix in which films say how the camera was held.
Uprighting UprightingOf(const AVStream& stream) {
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
    m_uprighting = UprightingOf(*pictures);
}

bool FilmDecoder::TooLarge(int64_t width, int64_t height) {
    return width > MostSide || height > MostSide || width * height > MostPixels;
}

void FilmDecoder::OpenTrack(Track& track, AVStream* stream) {
    const AVCodec* codec = stream ? avcodec_find_decoder(stream->codecpar->codec_id) : nullptr;
    if (!codec) return;
    const int width = stream->codecpar->width, height = stream->codecpar->height;
    if (TooLarge(width, height)) throw std::runtime_error("Its pictures are too large");
    track.codec.reset(avcodec_alloc_context3(codec));
    track.timeBase = stream->time_base;
    track.codec->pkt_timebase = stream->time_base;
    // Pictures may grow later on.
    track.codec->max_pixels = MostPixels;
    // Each further thread holds back one more picture at the beginning, but a jump has up to hundreds to
    // decode.
    constexpr int64_t PixelsForEach = 1280 * 720;
    track.codec->thread_count =
        static_cast<int>(std::clamp<int64_t>(1 + int64_t{width} * height / PixelsForEach, 1, 8));
    if (avcodec_parameters_to_context(track.codec.get(), stream->codecpar) < 0 ||
        avcodec_open2(track.codec.get(), codec, nullptr) < 0)
        track.codec = nullptr;
}

void FilmDecoder::Run() {
    while (Step()) {
    }
}

/// One packet or one picture. Sound comes first: it is quick, and its gaps are noticed.
bool FilmDecoder::Step() {
    std::unique_lock lock(m_work.mutex);
    if (m_work.ended || m_work.wantsSmaller) return false;
    if (m_jump != m_work.jump) Begin();
    double sound = 0;
    for (const FilmWork::Piece& piece : m_work.sound)
        sound += static_cast<double>(piece.samples.size() - piece.used) / FilmWork::Channels / FilmWork::Rate;
    for (const auto track : {FilmWork::Sound, FilmWork::Pictures}) {
        const bool room = track == FilmWork::Sound ? sound < SoundAhead : m_frames.empty();
        if (!room || m_work.packets[track].empty()) continue;
        const FilmWork::Packet packet = Take(track);
        lock.unlock();
        Decode(track, packet);
        return true;
    }
    if (!m_frames.empty() && WantsPicture()) {
        lock.unlock();
        ShowFrame();
        return true;
    }
    AwaitWork(lock);
    return true;
}

void FilmDecoder::Begin() {
    m_jump = m_work.jump;
    m_target = m_work.target;
    m_exact = m_work.exact;
    m_frames.clear();
    m_before = {};
    m_headless = HeadlessPackets;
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

FilmWork::Packet FilmDecoder::Take(FilmWork::TrackName track) {
    FilmWork::Packet packet = std::move(m_work.packets[track].front());
    m_work.packets[track].pop_front();
    m_work.queued[track] -= packet.length;
    if (packet.data) m_work.packetBytes -= static_cast<size_t>(packet.data->size);
    if (m_work.full) m_work.changed.notify_all();
    return packet;
}

/// A film that is looked at rarely, on a slow device, still shows the picture of the moment.
bool FilmDecoder::WantsPicture() const {
    if (m_work.pictures.size() < PicturesAhead) return true;
    const std::chrono::duration<double> since = std::chrono::steady_clock::now() - m_work.clockRead;
    // The film's clock goes no further in one frame. What lies behind that would never be shown.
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
        // On the way to a picture, those on which no other one builds needn't be decoded.
        constexpr double Margin = 0.3;
        const double time = InSeconds(packet.data->pts, track.timeBase) - m_start;
        const bool skips = m_exact && packet.data->pts != AV_NOPTS_VALUE && time + Margin < m_target;
        track.codec->skip_frame = skips ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
        // What comes before the first whole picture builds on others that aren't there. Some streams have
        // none that says so.
        if (packet.data->flags & AV_PKT_FLAG_KEY) m_headless = 0;
        if (m_headless > 0 && --m_headless > 0) return;
    }
    const auto receive = [&] {
        if (name == FilmWork::Pictures)
            ReceivePictures();
        else
            ReceiveSound();
    };
    // A damaged packet costs its own pictures only.
    if (avcodec_send_packet(track.codec.get(), packet.data.get()) == AVERROR(EAGAIN)) {
        receive();
        avcodec_send_packet(track.codec.get(), packet.data.get());
    }
    receive();
    track.done = !packet.data;
    if (packet.data) return;
    avcodec_flush_buffers(track.codec.get());
    if (m_before.data) m_frames.push_back(std::exchange(m_before, {}));
    // The last whole picture stands before the place where the search began.
    if (name == FilmWork::Pictures && !track.begun) BeginEarlier(m_target);
    if (packet.loops && !m_shifts.empty()) NextRound(track, m_shifts[track.round] + packet.end, 0, true);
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
    const double place = Place(track, time, length);
    AddTexts(*data, place);
    Frame frame{std::move(data), place, place + length};
    constexpr double Near = 0.001;
    if (!m_exact || track.round > 0) return m_frames.push_back(std::move(frame));
    if (first && place > m_target + length / 2 && m_target > 0) BeginEarlier(place);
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
        if (m_jump == m_work.jump)
            m_work.texts.push_back({place, {reinterpret_cast<const char*>(data.data), data.size}});
    }
}

/// Some films can't be entered at any place: what was found first may lie behind the one that was wanted.
void FilmDecoder::BeginEarlier(double found) {
    std::lock_guard lock(m_work.mutex);
    if (m_jump != m_work.jump || m_work.earlier >= m_target) return;
    m_work.earlier = std::max(found - m_target, m_work.earlier * 2) + 1;
    m_work.Restart();
}

double FilmDecoder::Place(Track& track, double time, double length) {
    if (m_shifts.empty()) m_shifts.push_back(-time);
    const double next = m_shifts[track.round] + track.end;
    // A stream that is sent round and round begins again in its middle.
    constexpr double Back = 1;
    const bool back = track.begun && time < track.end - Back;
    const bool forth = time > track.end + FilmWork::Gap && (m_live ? track.begun : track.gaps < m_work.gaps);
    if (forth) ++track.gaps;
    if (back || forth) NextRound(track, next, time, false);
    track.begun = true;
    track.end = time + length;
    return m_shifts[track.round] + time;
}

void FilmDecoder::NextRound(Track& track, double place, double time, bool loops) {
    // Whichever track gets there first says where the round begins.
    if (++track.round == m_shifts.size()) {
        m_shifts.push_back(place - time);
        std::lock_guard lock(m_work.mutex);
        if (loops && m_jump == m_work.jump) m_work.rounds.push_back({place, place - time});
    }
    track.end = time;
}

void FilmDecoder::ShowFrame() {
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
    Convert(*frame.data, picture);
    std::lock_guard lock(m_work.mutex);
    if (m_jump != m_work.jump || picture.pixels.empty()) return;
    if (m_work.pictures.size() >= PicturesAhead) {
        m_work.sparePixels.push_back(std::move(m_work.pictures.front().pixels));
        m_work.pictures.pop_front();
    }
    m_work.pictures.push_back(std::move(picture));
    m_work.fruitful = true;
}

/// Row 0 becomes the bottom row.
void FilmDecoder::Convert(const AVFrame& frame, FilmWork::Picture& picture) {
    picture.width = Sideways() ? frame.height : frame.width;
    picture.height = Sideways() ? frame.width : frame.height;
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
    // FFmpeg writes whole groups of pixels, over the end of a row that isn't made of such.
    constexpr size_t Group = 32;
    const size_t wide = (width + Group - 1) / Group * Group * 4;
    const bool askew = m_uprighting != Uprighting(), fits = wide == row && !askew;
    if (!fits) m_wide.resize(wide * height + Group * 4);
    const size_t stride = fits ? row : wide;
    uint8_t* target = (fits ? pixels : m_wide.data()) + (height - 1) * stride;
    const int strides = -static_cast<int>(stride);
    sws_scale(m_scaler.get(), frame.data, frame.linesize, 0, frame.height, &target, &strides);
    if (askew)
        return CopyUpright(reinterpret_cast<const std::byte*>(m_wide.data()), frame.width, frame.height, wide,
                           m_uprighting, picture.pixels.data());
    for (size_t y = 0; !fits && y < height; ++y) std::memcpy(pixels + y * row, m_wide.data() + y * wide, row);
}

void FilmDecoder::ReceiveSound() {
    const Track& track = m_tracks[FilmWork::Sound];
    while (avcodec_receive_frame(track.codec.get(), m_frame.get()) >= 0) AddSound(*m_frame);
}

void FilmDecoder::AddSound(AVFrame& frame) {
    // Slower sound would become a mass of samples.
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
    const double place = Place(track, time, length);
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
    const bool counts = m_jump == m_work.jump && count > 0;
    // Also what ends before the place that was wanted shows that there is something to play.
    if (counts) m_work.fruitful = true;
    if (!counts || early) return m_work.spareSamples.push_back(std::move(piece.samples));
    m_work.sound.push_back(std::move(piece));
}

}  // namespace engine
