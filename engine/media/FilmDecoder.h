#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "engine/media/FilmWork.h"
#include "engine/render/Pixels.h"

namespace engine {

/// Frees what FFmpeg made.
struct AvDeleter {
    void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
    void operator()(SwrContext* converter) const { swr_free(&converter); }
};
template <typename T>
using AvPointer = std::unique_ptr<T, AvDeleter>;

/// Makes pictures and sound of what was read.
class FilmDecoder {
public:
    /// The streams may be none. `start` is what the film's own times begin with.
    FilmDecoder(FilmWork& work, AVStream* pictures, AVStream* sound, double start);

    /// Such pictures aren't shown.
    static bool TooLarge(int64_t width, int64_t height);

    /// Whether there is something to decode it with.
    bool Has(FilmWork::TrackName track) const { return m_tracks[track].codec != nullptr; }
    /// The pictures lie on their side, and are shown as wide as they are high.
    bool Sideways() const { return m_uprighting.swapped; }
    /// Until the film is gone, or wants smaller pictures.
    void Run();

private:
    struct Track {
        AvPointer<AVCodecContext> codec;
        AVRational timeBase{1, 1};
        /// Of the last frame, in the film's own time.
        double end = 0;
        /// In which round of the film it is.
        size_t round = 0;
        /// How many of the film's gaps it has left behind.
        int gaps = 0;
        bool begun = false, done = false;
    };
    struct Frame {
        AvPointer<AVFrame> data;
        double place, end;
    };

    void OpenTrack(Track& track, AVStream* stream);
    bool Step();
    void Begin();
    FilmWork::Packet Take(FilmWork::TrackName track);
    bool WantsPicture() const;
    void AwaitWork(std::unique_lock<std::mutex>& lock);
    void Decode(FilmWork::TrackName track, const FilmWork::Packet& packet);
    void ReceivePictures();
    void ReceiveSound();
    void AddPicture(AvPointer<AVFrame> data);
    void AddTexts(const AVFrame& frame, double place);
    void AddSound(AVFrame& frame);
    void Convert(const AVFrame& frame, FilmWork::Picture& picture);
    void ShowFrame();
    /// Where on the growing time a frame stands.
    double Place(Track& track, double time, double length);
    void NextRound(Track& track, double place, double time, bool loops);
    void BeginEarlier(double found);

    FilmWork& m_work;
    const double m_start;
    const bool m_live;
    Track m_tracks[FilmWork::Tracks];
    double m_frameLength = 0;
    Uprighting m_uprighting;
    /// How many packets may still be passed over in search of a whole picture.
    int m_headless = 0;
    /// None before the beginning.
    std::optional<uint32_t> m_jump;
    double m_target = 0;
    bool m_exact = false;
    /// Decoded and not yet converted.
    std::deque<Frame> m_frames;
    /// The last one before the target: the right one when the next lies behind it.
    Frame m_before{};
    /// What each round adds to the film's own time.
    std::vector<double> m_shifts;
    AvPointer<AVFrame> m_frame;
    AvPointer<SwsContext> m_scaler;
    std::vector<uint8_t> m_wide;
    AvPointer<SwrContext> m_converter;
    int m_soundRate = 0, m_soundFormat = -1, m_soundChannels = 0;
};

}  // namespace engine
