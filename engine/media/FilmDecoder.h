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

/// Deleter for FFmpeg's objects; see AvPointer.
struct AvDeleter {
    void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
    void operator()(SwrContext* converter) const { swr_free(&converter); }
};
template <typename T>
using AvPointer = std::unique_ptr<T, AvDeleter>;

/// Decodes a film's packets into video frames and sound.
class FilmDecoder {
public:
    /// Either stream may be null. `firstTimestamp`: the film's first timestamp, in seconds.
    FilmDecoder(FilmWork& work, AVStream* video, AVStream* sound, double firstTimestamp);

    /// Returns true if video frames of this size are too large to be played.
    static bool TooLarge(int64_t width, int64_t height);

    /// Returns true if the film has this track and there is a decoder for it.
    bool CanDecode(FilmWork::TrackName track) const { return m_tracks[track].codec != nullptr; }
    /// Returns true if the video has to be turned by 90 degrees, which swaps its width and height.
    bool IsSideways() const { return m_orientation.swapped; }
    /// Decodes until the film is destroyed or switches to a lower quality.
    void Run();

private:
    struct Track {
        AvPointer<AVCodecContext> codec;
        AVRational timeBase{1, 1};
        /// Time at which the last decoded frame ends, in seconds from the film's beginning.
        double end = 0;
        /// Index of the track's current section in `m_clockOffsets`. A new section begins when the film
        /// loops, and when its timestamps jump.
        size_t sectionIndex = 0;
        /// Number of long jumps in the timestamps that the decoder has passed in this track.
        /// FilmWork::jumpsFound is the number that the reader has found.
        int jumpsPassed = 0;
        /// `hasBegun`: a frame was decoded since the last seek. `hasEnded`: the end mark was the last packet.
        bool hasBegun = false, hasEnded = false;
    };
    struct DecodedFrame {
        AvPointer<AVFrame> data;
        /// Times at which the frame begins and ends, on the playback timeline (see FilmWork).
        double dueTime, end;
    };

    void OpenTrack(Track& track, AVStream* stream);
    bool DecodeNext();
    /// Returns true if the film was sought since decoding last restarted. Everything that was decoded since
    /// then is outdated. The caller must hold the mutex.
    bool HasNewSeek() const { return m_seekCount != m_work.seekCount; }
    void Reset();
    std::optional<FilmWork::TrackName> TrackToDecode() const;
    FilmWork::Packet TakePacket(FilmWork::TrackName track);
    bool ShouldConvertFrame() const;
    void AwaitWork(std::unique_lock<std::mutex>& lock);
    void ReportProgress();

    void Decode(FilmWork::TrackName track, const FilmWork::Packet& packet);
    void SetFrameSkipping(const AVPacket& packet);
    bool SkipUntilKeyframe(const AVPacket& packet);
    void ReceiveFrames(FilmWork::TrackName track);
    void EndTrack(FilmWork::TrackName track, const FilmWork::Packet& endMark);

    void AddVideoFrame(AVFrame& received);
    void AddFrameNearTarget(DecodedFrame frame);
    double VideoFrameDuration(const AVFrame& frame) const;
    void AddTexts(const AVFrame& frame, double dueTime);
    void RetrySeekEarlier(double firstFrameTime);
    void ConvertNextFrame();
    void ConvertToRgba(const AVFrame& frame, FilmWork::VideoFrame& converted);
    bool PrepareScaler(const AVFrame& frame);
    void Scale(const AVFrame& frame, uint8_t* pixels, size_t rowBytes);

    void AddSound(AVFrame& frame);
    bool PrepareConverter(AVFrame& frame);
    void ConvertSound(const AVFrame& frame, int maxFrames, std::vector<float>& samples);

    double TimeOf(const Track& track, int64_t timestamp) const;
    double ScheduleFrame(Track& track, double filmTime, double duration);
    void BeginSection(Track& track, double dueTime, double filmTime, bool loops);

    FilmWork& m_work;
    const double m_firstTimestamp;
    const bool m_live;
    Track m_tracks[FilmWork::TrackCount];
    /// Average duration of the film's video frames in seconds; 0 if it isn't known.
    double m_averageDuration = 0;
    PictureOrientation m_orientation;
    /// Number of packets that may still be skipped while looking for the first keyframe.
    int m_skipsLeft = 0;
    /// Value of FilmWork::seekCount when decoding last restarted; `std::nullopt` before the first time.
    std::optional<uint32_t> m_seekCount;
    /// FilmWork::target and FilmWork::isExact of that moment.
    double m_target = 0;
    bool m_isExact = false;
    /// Video frames that are decoded, but not converted to RGBA yet.
    std::deque<DecodedFrame> m_unconvertedFrames;
    /// Last video frame that ends before the target of a seek. Shown if the next frame begins only after the
    /// target.
    DecodedFrame m_lastBeforeTarget{};
    /// For each section (see Track::sectionIndex), the seconds to add to a time in the film to get its time
    /// on the playback timeline (see FilmWork).
    std::vector<double> m_clockOffsets;
    /// Receives each frame from FFmpeg.
    AvPointer<AVFrame> m_received;
    AvPointer<SwsContext> m_scaler;
    /// Pixels of a video frame whose rows are longer than in its texture; see ConvertToRgba().
    std::vector<uint8_t> m_paddedPixels;
    /// Converts sound of the format below to that of FilmWork.
    AvPointer<SwrContext> m_converter;
    int m_soundRate = 0, m_soundFormat = -1, m_soundChannels = 0;
};

}  // namespace engine
