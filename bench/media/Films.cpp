extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <stdexcept>
#include <thread>

#include "bench/Benchmark.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "engine/device/Folders.h"
#include "engine/media/Film.h"
#include "engine/media/VideoPlayer.h"
#include "engine/scene/Application.h"

// Measures what a film costs the main thread. Also compares the time to seek to a video frame with that of
// plain FFmpeg.

namespace {

using namespace engine;

constexpr const char* Shown = "films/Ostrel.mp4";

/// Returns a time in seconds that also passes while this thread waits.
double RealTime() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

/// The baseline: opens and decodes the same film with nothing but FFmpeg.
class PlainDecoder {
public:
    explicit PlainDecoder(const std::string& path) {
        if (avformat_open_input(&m_format, path.c_str(), nullptr, nullptr) < 0 ||
            avformat_find_stream_info(m_format, nullptr) < 0)
            throw std::runtime_error("Can't open the film " + path);
        const AVCodec* codec = nullptr;
        m_stream = av_find_best_stream(m_format, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
        m_codec = avcodec_alloc_context3(codec);
        avcodec_parameters_to_context(m_codec, m_format->streams[m_stream]->codecpar);
        m_codec->thread_count = 0;  // as many threads as useful
        avcodec_open2(m_codec, codec, nullptr);
        const int width = m_codec->width, height = m_codec->height;
        m_scaler = sws_getContext(width, height, m_codec->pix_fmt, width, height, AV_PIX_FMT_RGBA,
                                  SWS_BILINEAR, nullptr, nullptr, nullptr);
        m_pixels.resize(static_cast<size_t>(width * height * 4));
    }
    ~PlainDecoder() {
        sws_freeContext(m_scaler);
        avcodec_free_context(&m_codec);
        avformat_close_input(&m_format);
    }
    PlainDecoder(const PlainDecoder&) = delete;

    /// Seeks to the position `seconds`, and converts the video frame there to RGBA. Returns how many seconds
    /// this took.
    double Jump(double seconds) {
        const double begin = RealTime();
        const AVStream& stream = *m_format->streams[m_stream];
        // `unit`: the unit of the stream's timestamps. `frameTime`: duration of a video frame. Both in
        // seconds.
        const double unit = av_q2d(stream.time_base), frameTime = 1 / av_q2d(stream.avg_frame_rate);
        av_seek_frame(m_format, m_stream, static_cast<int64_t>(seconds / unit), AVSEEK_FLAG_BACKWARD);
        avcodec_flush_buffers(m_codec);

        // The seek ends at a key frame before the position. Decode from there to the frame at the position.
        AVPacket* packet = av_packet_alloc();
        AVFrame* frame = av_frame_alloc();
        bool found = false;
        while (!found && av_read_frame(m_format, packet) >= 0) {
            if (packet->stream_index == m_stream) avcodec_send_packet(m_codec, packet);
            av_packet_unref(packet);
            while (!found && avcodec_receive_frame(m_codec, frame) >= 0)
                found = static_cast<double>(frame->pts) * unit + frameTime > seconds;
        }

        uint8_t* pixels = m_pixels.data();
        const int row = frame->width * 4;
        sws_scale(m_scaler, frame->data, frame->linesize, 0, frame->height, &pixels, &row);
        av_frame_free(&frame);
        av_packet_free(&packet);
        return RealTime() - begin;
    }

private:
    AVFormatContext* m_format = nullptr;
    AVCodecContext* m_codec = nullptr;
    SwsContext* m_scaler = nullptr;
    int m_stream = 0;
    std::vector<uint8_t> m_pixels;
};

/// Calls `frame` until `condition` returns true. Throws after 20 seconds.
template <typename Frame, typename Condition>
void Until(Frame frame, Condition condition) {
    for (const double end = RealTime() + 20; !condition(); frame()) {
        if (RealTime() > end) throw std::runtime_error("Timed out while waiting for the film");
    }
}

/// Measures the CPU time and the allocations of the main thread while a film plays.
const bench::Benchmark filmFrame("film-frame", [] {
    Settings::Get().headless = true;
    Application app;
    audio::Start(app);
    media::Start(app);
    const auto player = SceneObject::Create("Screen")->AddComponent<VideoPlayer>();
    player->loop = true;
    player->Open(Shown, true);
    // Run a frame, then sleep for the rest of its time, as a client with a display does.
    const auto frame = [&] {
        app.RunFrame();
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
    };
    // Don't measure the film's start.
    Until(frame, [&] { return player->Time() > 0.5; });
    const int framesBefore = player->PictureCount();
    double times[180];
    int allocations = 0;
    for (double& time : times) {
        time = bench::SecondsFor([&] { allocations += bench::AllocationsIn([&] { app.RunFrame(); }); });
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
    }
    if (player->PictureCount() - framesBefore < 30)
        throw std::runtime_error("The film has shown too few video frames");
    double sum = 0;
    for (const double time : times) sum += time;
    // Seconds that the film may take in a frame. A film and a web page together may take twice as long.
    constexpr double LimitSeconds = 0.85e-3;
    bench::Report("film-720p-main-thread", sum / std::size(times) / LimitSeconds, 1);
    bench::Report("film-allocations-a-frame", static_cast<double>(allocations) / std::size(times), 0.1);
    media::Stop();
    audio::Stop();
});

/// Compares seeking in a film with what plain FFmpeg needs for it.
const bench::Benchmark jumps("film-jump", [] {
    Settings::Get().headless = true;
    Application app;
    const std::shared_ptr<Film> film = Film::Open(Shown);
    Asset<Texture> picture;
    const auto frame = [&] {
        Film::UpdateAll(0);
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    };
    Until(frame, [&] { return film->Ready(); });
    PlainDecoder plain(folders::Content() + "/" + Shown);
    // Sums of the best times for each position: with our code, and with plain FFmpeg.
    double ours = 0, plainTime = 0;
    for (const double place : {27.9, 11.3, 19.96, 6.64}) {
        double best = 1e9, bestPlain = 1e9;
        for (int round = 0; round < 5; ++round) {
            bestPlain = std::min(bestPlain, plain.Jump(place));
            bool sought = false;
            film->onEvent = [&](FilmEvent event) { sought = sought || event == FilmEvent::FinishedSeeking; };
            const double begin = RealTime();
            film->Seek(place);
            Until(frame, [&] { return sought; });
            film->UpdateTexture(picture);
            best = std::min(best, RealTime() - begin);
        }
        ours += best;
        plainTime += bestPlain;
    }
    film->onEvent = nullptr;
    bench::Report("film-jump", ours / plainTime, 1.5);
    Film::EndAll();
});

}  // namespace
