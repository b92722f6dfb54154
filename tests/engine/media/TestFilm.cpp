#include "tests/engine/media/TestFilm.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "engine/device/Files.h"

namespace engine::test {

namespace {

constexpr int SoundRate = 48000;

void Check(int result) {
    if (result < 0) throw std::runtime_error("A test's film can't be made");
}

/// One track with its encoder.
class Track {
public:
    Track(AVFormatContext* format, const char* encoder) : m_format(format) {
        const AVCodec* codec = avcodec_find_encoder_by_name(encoder);
        m_codec = avcodec_alloc_context3(codec);
        if (format->oformat->flags & AVFMT_GLOBALHEADER) m_codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    }
    ~Track() { avcodec_free_context(&m_codec); }
    Track(const Track&) = delete;

    AVCodecContext* operator->() { return m_codec; }
    /// Adds the track to the file. If `stream` isn't null, continues that track instead.
    void Open(AVStream* stream = nullptr) {
        Check(avcodec_open2(m_codec, nullptr, nullptr));
        m_stream = stream ? stream : avformat_new_stream(m_format, nullptr);
        if (stream) return;
        m_stream->time_base = m_codec->time_base;
        Check(avcodec_parameters_from_context(m_stream->codecpar, m_codec));
    }
    AVStream* Stream() const { return m_stream; }
    /// Encodes a frame and writes it to the file. Null ends the track.
    void Encode(AVFrame* frame) {
        Check(avcodec_send_frame(m_codec, frame));
        AVPacket* packet = av_packet_alloc();
        while (avcodec_receive_packet(m_codec, packet) >= 0) {
            av_packet_rescale_ts(packet, m_codec->time_base, m_stream->time_base);
            packet->stream_index = m_stream->index;
            Check(av_interleaved_write_frame(m_format, packet));
        }
        av_packet_free(&packet);
    }

private:
    AVFormatContext* m_format;
    AVCodecContext* m_codec;
    AVStream* m_stream = nullptr;
};

void SetUpPictures(Track& track, int width, int height) {
    track->width = width;
    track->height = height;
    track->pix_fmt = AV_PIX_FMT_YUV420P;
    track->time_base = {1, TestFilm::Rate};
    track->framerate = {TestFilm::Rate, 1};
    track->gop_size = 20;
    track->max_b_frames = 2;
    track->thread_count = 1;
    av_opt_set(track->priv_data, "crf", "10", 0);
}

void EncodePicture(Track& track, int number) {
    AVFrame* frame = av_frame_alloc();
    frame->format = track->pix_fmt;
    frame->width = track->width;
    frame->height = track->height;
    Check(av_frame_get_buffer(frame, 0));
    for (int y = 0; y < frame->height; ++y)
        std::memset(frame->data[0] + y * frame->linesize[0], y < frame->height / 4 ? 235 : 20 + number * 3,
                    static_cast<size_t>(frame->width));
    for (int plane : {1, 2})
        std::memset(frame->data[plane], 128,
                    static_cast<size_t>(frame->linesize[plane]) * static_cast<size_t>(frame->height / 2));
    frame->pts = number;
    track.Encode(frame);
    av_frame_free(&frame);
}

/// Encodes the audio frame that begins with the sample `first`.
void EncodeSound(Track& track, int64_t first, double seconds) {
    AVFrame* frame = av_frame_alloc();
    frame->format = track->sample_fmt;
    frame->nb_samples = track->frame_size;
    frame->sample_rate = SoundRate;
    av_channel_layout_copy(&frame->ch_layout, &track->ch_layout);
    Check(av_frame_get_buffer(frame, 0));
    for (int i = 0; i < frame->nb_samples; ++i) {
        const auto at = static_cast<double>(first + i);
        const auto tone = static_cast<float>(0.5 * std::sin(at * 440 * 6.2832 / SoundRate));
        const bool left = at < seconds / 2 * SoundRate;
        reinterpret_cast<float*>(frame->data[0])[i] = left ? tone : 0;
        reinterpret_cast<float*>(frame->data[1])[i] = left ? 0 : tone;
    }
    frame->pts = first;
    track.Encode(frame);
    av_frame_free(&frame);
}

}  // namespace

std::string TestFilm::Make() const {
    av_log_set_level(AV_LOG_QUIET);
    AVFormatContext* format = nullptr;
    Check(avformat_alloc_output_context2(&format, nullptr, container.c_str(), nullptr));
    Check(avio_open_dyn_buf(&format->pb));
    format->output_ts_offset = int64_t{firstTimestamp} * AV_TIME_BASE;
    Track first(format, "libx264"), grown(format, "libx264"), sound(format, "aac");
    if (pictures > 0) {
        SetUpPictures(first, width, height);
        first.Open();
        SetUpPictures(grown, width * 2, height);
        grown.Open(first.Stream());
    }
    if (soundSeconds > 0) {
        sound->sample_fmt = AV_SAMPLE_FMT_FLTP;
        sound->sample_rate = SoundRate;
        sound->time_base = {1, SoundRate};
        av_channel_layout_default(&sound->ch_layout, 2);
        sound.Open();
    }
    if (sideways) {
        constexpr int32_t One = 1 << 16, Turned[] = {0, One, 0, -One, 0, 0, 0, 0, 1 << 30};
#if LIBAVFORMAT_VERSION_MAJOR < 60
        uint8_t* matrix = av_stream_new_side_data(first.Stream(), AV_PKT_DATA_DISPLAYMATRIX, sizeof Turned);
#else
        AVCodecParameters& track = *first.Stream()->codecpar;
        uint8_t* matrix = av_packet_side_data_new(&track.coded_side_data, &track.nb_coded_side_data,
                                                  AV_PKT_DATA_DISPLAYMATRIX, sizeof Turned, 0)->data;
#endif
        std::memcpy(matrix, Turned, sizeof Turned);
    }
    AVDictionary* options = nullptr;
    if (container == "mp4") av_dict_set(&options, "movflags", "frag_keyframe+empty_moov", 0);
    if (container == "flv") av_dict_set(&options, "flvflags", "no_duration_filesize", 0);
    Check(avformat_write_header(format, &options));
    av_dict_free(&options);

    int64_t heard = 0;
    const auto end = static_cast<int64_t>(soundSeconds * SoundRate);
    const auto encodeSound = [&](int64_t until) {
        for (; heard < std::min(until, end); heard += sound->frame_size)
            EncodeSound(sound, heard, soundSeconds);
    };
    for (int i = 0; i < pictures; ++i) {
        if (growsAt > 0 && i == growsAt) first.Encode(nullptr);
        EncodePicture(growsAt > 0 && i >= growsAt ? grown : first, i);
        encodeSound((i + 1) * SoundRate / Rate);
    }
    encodeSound(end);
    if (pictures > 0) (growsAt > 0 ? grown : first).Encode(nullptr);
    if (soundSeconds > 0) sound.Encode(nullptr);
    Check(av_write_trailer(format));

    uint8_t* bytes = nullptr;
    const int size = avio_close_dyn_buf(format->pb, &bytes);
    std::string film(reinterpret_cast<char*>(bytes), static_cast<size_t>(size));
    av_free(bytes);
    format->pb = nullptr;
    avformat_free_context(format);
    return film;
}

std::string TestFilm::Write(const std::string& name) const {
    const std::string path = testing::TempDir() + "ostrel-" + name;
    files::Write(path, Make());
    return path;
}

int NumberOf(const Asset<Texture>& picture) {
    if (!picture) return -1;
    const int x = picture->Width() / 2, height = picture->Height();
    const auto grey = [&](int y) { return picture->GetPixel(x, y).r * 255; };
    if (grey(height - 2) < 250) return -2;
    return static_cast<int>(std::lround((grey(height / 4) / 255 * 219 + 16 - 20) / 3));
}

}  // namespace engine::test
