#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <span>
#include <thread>

#include "engine/base/Log.h"
#include "engine/device/Folders.h"
#include "engine/media/FilmDecoder.h"
#include "engine/net/Url.h"

namespace engine {

namespace {

using Failure = FilmWork::Failure;
using PacketPointer = std::unique_ptr<AVPacket, PacketDeleter>;

/// Limits for data from the web. Opening a film may take `MostTime` and read `MostBytes`; each packet may
/// take another `MostBytes`. Without these limits, an endless playlist would be read forever, and need ten
/// times its size in memory.
constexpr int64_t MostBytes = 32 << 20;
constexpr std::chrono::seconds MostTime(60);

/// The index of a stream that doesn't exist. As an argument for FFmpeg, it stands for any stream.
constexpr int NoStream = -1;

/// Returns the text of an option; empty if it isn't set.
std::string GetOption(const AVDictionary* options, const char* name) {
    const AVDictionaryEntry* found = av_dict_get(options, name, nullptr, 0);
    return found ? found->value : "";
}

/// Opens a file that a playlist refers to, such as a segment. Called by FFmpeg. Returns 0 or an error code.
int OpenPart(AVFormatContext* format, AVIOContext** file, const char* address, int /*flags*/,
             AVDictionary** options) {
    // FFmpeg puts this in front of the addresses of encrypted segments.
    constexpr std::string_view Encrypted = "crypto+";
    std::string url = address;
    if (url.starts_with(Encrypted)) url.erase(0, Encrypted.size());

    // FFmpeg passes on what the playlist says about the segment.
    const AVDictionary* segmentOptions = options ? *options : nullptr;
    const PlaylistSegment segment{
        .start = ParseInteger<int64_t>(GetOption(segmentOptions, "offset")).value_or(0),
        .key = GetOption(segmentOptions, "key"),
        .vector = GetOption(segmentOptions, "iv")};
    WebAccess& web = static_cast<FilmWork*>(format->opaque)->web;
    *file = web.Open(url, segment);
    if (!*file) return AVERROR(EIO);

    // FFmpeg skips segments that can't be opened. So forget an earlier failure once a later segment opens.
    web.ResetFailed();
    return 0;
}

/// Quality of a video stream. The one with more pixels is better; among equals, the one with more bits.
struct Quality {
    int64_t pixelsPerFrame = 0, bitsPerSecond = 0;
    auto operator<=>(const Quality&) const = default;
};
constexpr Quality BetterThanAll{.pixelsPerFrame = std::numeric_limits<int64_t>::max()};

Quality QualityOf(const AVStream& stream) {
    const std::string bitRate = GetOption(stream.metadata, "variant_bitrate");
    return {.pixelsPerFrame = int64_t{stream.codecpar->width} * stream.codecpar->height,
            .bitsPerSecond = ParseInteger<int64_t>(bitRate).value_or(0)};
}

/// Returns the path of a film that isn't on the web; see Film::Open().
std::string PathOf(std::string address) {
    constexpr std::string_view Scheme = "file://";
    if (address.starts_with(Scheme)) address.erase(0, Scheme.size());
    const bool isRelative = !address.starts_with('/');
    return isRelative ? folders::Content() + "/" + address : address;
}

/// Opens a film and reads its packets.
class FilmReader {
public:
    /// If a playlist offers several qualities, the reader uses the best one below `qualityLimit`.
    FilmReader(FilmWork& work, Quality qualityLimit) : m_work(work), m_qualityLimit(qualityLimit) {}
    ~FilmReader() {
        avformat_close_input(&m_format);
        WebAccess::Close(m_webFile);
    }
    FilmReader(const FilmReader&) = delete;

    bool Open();
    AVStream* Stream(FilmWork::TrackName track) const {
        return m_streams[track] == NoStream ? nullptr : m_format->streams[m_streams[track]];
    }
    /// Returns the film's first timestamp, in seconds.
    double FirstTimestamp() const { return m_firstTimestamp; }
    double Duration() const;
    std::optional<Quality> ReducibleQuality() const;
    void Run();

private:
    bool OpenInput();
    bool Connect();
    bool IsPlaylist() const { return m_webFile && std::string_view(m_format->iformat->name) == "hls"; }
    std::span<AVStream*> AllStreams() const { return {m_format->streams, m_format->nb_streams}; }
    int FindStream(AVMediaType type, int wanted, int related) const;
    int BestVideoStream(Quality below) const;
    /// Returns true if there was a seek that Run() hasn't handled yet. What has been read until then is
    /// outdated. The caller must hold the mutex.
    bool HasNewSeek() const { return m_seekCount != m_work.seekCount; }
    void AwaitWork(std::unique_lock<std::mutex>& lock);
    bool ReportEnd();
    void GoTo(double position);
    bool CanSeek() const;
    bool SeekNear(double position);
    bool SeekTo(double position);
    bool ShouldOpenAgain() const;
    bool OpenAgain();
    bool ReadPacket();
    bool RecoverFrom(int error);
    void QueuePacket(FilmWork::TrackName track, PacketPointer packet);
    void AddEndMarks(bool loops);
    bool HasEnoughQueued() const;
    bool JumpsAhead(double time) const;
    Failure EndReason(int error) const;
    bool IsEnd(int error) const;

    FilmWork& m_work;
    const Quality m_qualityLimit;
    AVFormatContext* m_format = nullptr;
    /// The film's file on the web; null for a local file.
    AVIOContext* m_webFile = nullptr;
    /// For each track, the index of the stream that is read.
    int m_streams[FilmWork::TrackCount] = {NoStream, NoStream};
    double m_firstTimestamp = 0;
    /// Value of FilmWork::seekCount at the last seek.
    uint32_t m_seekCount = 0;
    /// Target of the last seek, in seconds.
    double m_seekTarget = 0;
    /// Time up to which the film has been read, in seconds.
    double m_readUntil = 0;
    /// Number of packets read since the last seek.
    size_t m_packetCount = 0;
    /// True if OpenAgain() was called after the last seek.
    bool m_openedAgain = false;
    /// Number of errors since the last packet.
    int m_errorCount = 0;
    Failure m_failure = Failure::None;
};

/// Opens the film's file or web address, but doesn't look for its tracks yet. Returns false if that fails.
bool FilmReader::OpenInput() {
    m_format = avformat_alloc_context();
    m_format->opaque = &m_work;
    // FFmpeg gives up waiting as soon as this returns 1.
    const auto hasEnded = [](void* work) { return static_cast<FilmWork*>(work)->ended ? 1 : 0; };
    m_format->interrupt_callback = {.callback = hasEnded, .opaque = &m_work};
    constexpr int64_t MinProbeSize = 32;  // FFmpeg accepts no less
    if (m_work.options.probeSize > 0) m_format->probesize = std::max(m_work.options.probeSize, MinProbeSize);

    std::string address = m_work.address;
    if (WebAccess::IsWeb(address)) {
        if (!Connect()) return false;
    } else {
        const std::string path = PathOf(address);
        std::error_code error;
        if (!std::filesystem::is_regular_file(path, error)) return false;
        address = "file:" + path;
    }

    AVDictionary* options = nullptr;
    // Make FFmpeg use a new connection for each segment of a playlist. It can't reuse the connections of
    // WebAccess.
    av_dict_set(&options, "http_persistent", "0", 0);
    av_dict_set(&options, "http_multiple", "0", 0);
    // Accept playlist segments with any file extension. That is safe, since a playlist from the web can only
    // open web addresses.
    av_dict_set(&options, "extension_picky", "0", 0);
    const int result = avformat_open_input(&m_format, address.c_str(), nullptr, &options);
    av_dict_free(&options);
    return result >= 0;
}

/// Connects to the film's server, and makes FFmpeg read from there. Returns false if that fails.
bool FilmReader::Connect() {
    m_work.web.LimitReading(MostBytes, MostTime);
    m_webFile = m_work.web.Open(m_work.address);
    if (!m_webFile) return false;
    m_format->pb = m_webFile;

    // Forbid all protocols of FFmpeg, since some playlist formats would otherwise open connections of their
    // own.
    m_format->protocol_whitelist = av_strdup("none");
    m_format->io_open = OpenPart;
    m_format->io_close2 = [](AVFormatContext*, AVIOContext* file) {
        WebAccess::Close(file);
        return 0;
    };
    return true;
}

/// Opens the film and chooses the streams to read. Returns false if it can't be opened.
bool FilmReader::Open() {
    if (!OpenInput() || avformat_find_stream_info(m_format, nullptr) < 0) return false;

    if (m_work.options.pictures) {
        // The video streams of a playlist are the same video in several qualities.
        const int wanted = IsPlaylist() ? BestVideoStream(m_qualityLimit) : NoStream;
        m_streams[FilmWork::Video] = FindStream(AVMEDIA_TYPE_VIDEO, wanted, /*related=*/NoStream);
    }
    m_streams[FilmWork::Sound] =
        FindStream(AVMEDIA_TYPE_AUDIO, /*wanted=*/NoStream, m_streams[FilmWork::Video]);
    // Skip all other streams. In a playlist, FFmpeg then doesn't download them either.
    for (AVStream* stream : AllStreams()) {
        const bool isUsed = stream == Stream(FilmWork::Video) || stream == Stream(FilmWork::Sound);
        if (!isUsed) stream->discard = AVDISCARD_ALL;
    }

    if (m_format->start_time != AV_NOPTS_VALUE)
        m_firstTimestamp = static_cast<double>(m_format->start_time) / AV_TIME_BASE;
    return true;
}

/// Returns the index of the best stream of this type; NoStream if there is none. Takes the stream `wanted` if
/// that is given. Otherwise prefers one from the same programme as the stream `related`.
int FilmReader::FindStream(AVMediaType type, int wanted, int related) const {
    const int index =
        av_find_best_stream(m_format, type, wanted, related, /*decoder_ret=*/nullptr, /*flags=*/0);
    if (index < 0) return NoStream;
    // Ignore cover pictures of audio files, which FFmpeg lists as video.
    const bool isCover = m_format->streams[index]->disposition & AV_DISPOSITION_ATTACHED_PIC;
    return isCover ? NoStream : index;
}

/// Returns the index of the playlist's best video stream below this quality; NoStream if there is none.
int FilmReader::BestVideoStream(Quality below) const {
    int best = NoStream;
    Quality bestQuality;
    for (const AVStream* stream : AllStreams()) {
        const AVCodecParameters& parameters = *stream->codecpar;
        const bool isPlayable = parameters.codec_type == AVMEDIA_TYPE_VIDEO &&
                                !FilmDecoder::TooLarge(parameters.width, parameters.height);
        if (!isPlayable) continue;

        const Quality quality = QualityOf(*stream);
        if (quality > bestQuality && quality < below) {
            bestQuality = quality;
            best = stream->index;
        }
    }
    return best;
}

/// Returns the quality of the film's video, or `std::nullopt` if the playlist offers no lower one.
std::optional<Quality> FilmReader::ReducibleQuality() const {
    const AVStream* video = Stream(FilmWork::Video);
    if (!video || !IsPlaylist()) return std::nullopt;
    const Quality quality = QualityOf(*video);
    const bool hasLower = BestVideoStream(quality) != NoStream;
    return hasLower ? std::optional(quality) : std::nullopt;
}

/// Returns the film's duration in seconds; infinite if FFmpeg doesn't know it, as for a live stream.
double FilmReader::Duration() const {
    const bool known = m_format->duration != AV_NOPTS_VALUE && m_format->duration > 0;
    return known ? static_cast<double>(m_format->duration) / AV_TIME_BASE
                 : std::numeric_limits<double>::infinity();
}

/// Reads until the film is destroyed or switches to a lower quality.
void FilmReader::Run() {
    while (true) {
        std::unique_lock lock(m_work.mutex);
        AwaitWork(lock);
        if (m_work.ended || m_work.wantsLowerQuality) return;

        if (HasNewSeek()) {
            m_seekCount = m_work.seekCount;
            const double position = std::max(0.0, m_work.target - m_work.prerollSeconds);
            lock.unlock();
            GoTo(position);
            continue;
        }

        // After the film's end, there is nothing left to read: AwaitWork() returns only so that it can loop.
        if (!m_work.readAll) {
            lock.unlock();
            if (ReadPacket()) continue;
            lock.lock();
            // The film was sought meanwhile. So the end that was reached doesn't count.
            if (HasNewSeek()) continue;
        }

        const bool loops = ReportEnd();
        lock.unlock();
        if (loops) GoTo(0);
    }
}

/// Queues end marks for the decoder, since reading has reached the film's end or has failed. Returns true if
/// the film loops and must be read again from its beginning. The caller must hold the mutex.
bool FilmReader::ReportEnd() {
    // ShouldLoop() depends on these two values: a film that has failed or is empty doesn't loop.
    m_work.failure = m_failure;
    m_work.foundNothing = m_packetCount == 0;
    const bool loops = m_work.ShouldLoop();

    m_work.readAll = !loops;
    AddEndMarks(loops);
    return loops;
}

/// Waits until there is something to read, or a reason to stop or to seek. `lock`: the lock of FilmWork's
/// mutex, which is free while this function waits.
void FilmReader::AwaitWork(std::unique_lock<std::mutex>& lock) {
    while (true) {
        m_work.isQueueFull = !m_work.readAll && HasEnoughQueued();
        const bool canRead = m_work.readAll ? m_work.ShouldLoop() : !m_work.isQueueFull;
        if (canRead || HasNewSeek() || m_work.ended || m_work.wantsLowerQuality) return;
        m_work.changed.wait(lock);
    }
}

/// Continues reading at this time in the film, in seconds.
void FilmReader::GoTo(double position) {
    // The limits for opening the film and for the last packet (see MostBytes) don't apply to a seek.
    constexpr std::nullopt_t NoLimit = std::nullopt;
    m_work.web.LimitReading(NoLimit);
    m_openedAgain = false;
    m_seekTarget = m_readUntil = position;

    // In a live stream, reading just continues. A local file isn't live, even if its duration is unknown.
    const bool isLive = std::isinf(Duration()) && m_webFile;
    const bool canRead = isLive || SeekNear(position) || OpenAgain();
    // Forget earlier failures. Otherwise, RecoverFrom() would take the next error for a broken connection.
    if (canRead) m_work.web.ResetFailed();

    m_packetCount = 0;
    m_errorCount = 0;
    m_failure = Failure::None;
}

/// Returns false for playlists of fragmented MP4 files, in which FFmpeg can't seek reliably.
bool FilmReader::CanSeek() const {
    if (!IsPlaylist()) return true;
    const auto isMp4 = [](const AVStream* stream) {
        return av_dict_get(stream->metadata, "major_brand", nullptr, 0) != nullptr;
    };
    return std::ranges::none_of(AllStreams(), isMp4);
}

/// Seeks to `position`, or to slightly before it. Returns false if that fails.
bool FilmReader::SeekNear(double position) {
    const bool toBeginning = position == 0;
    // To return to the beginning of a file without an index, such as MPEG-TS, seek to its first byte. If
    // FFmpeg searched for the time 0, it would miss the first video frames.
    const int flags = m_format->iformat->flags;
    const bool lacksIndex = (flags & AVFMT_TS_DISCONT) && !(flags & AVFMT_NO_BYTE_SEEK);
    if (toBeginning && lacksIndex && av_seek_frame(m_format, NoStream, 0, AVSEEK_FLAG_BYTE) >= 0) return true;
    if (!CanSeek()) return false;

    // After a seek, the first piece of sound is incomplete. Seek to a slightly earlier time if that would be
    // noticed: in films without video, and when a film starts again.
    constexpr double Slightly = 0.1;
    const bool isNoticed = toBeginning || !Stream(FilmWork::Video);
    const double earlier = isNoticed ? position - Slightly : position;
    // If seeking to the slightly earlier time fails, try the exact time: some formats refuse to seek to a
    // time before their first packet.
    return SeekTo(earlier) || SeekTo(position);
}

/// Seeks to the last keyframe up to `position`, a time in the film in seconds. Returns false if that fails.
bool FilmReader::SeekTo(double position) {
    constexpr int64_t Earliest = std::numeric_limits<int64_t>::min();
    const auto latest = static_cast<int64_t>((position + m_firstTimestamp) * AV_TIME_BASE);
    return avformat_seek_file(m_format, NoStream, Earliest, /*ts=*/latest, latest, /*flags=*/0) >= 0;
}

/// Returns true if the film should be opened again, because nothing can be read after a seek that has seemed
/// to succeed. That happens, for example, if the server doesn't support range requests.
bool FilmReader::ShouldOpenAgain() const {
    const bool readNothing = m_packetCount == 0;
    // Any target but the beginning may be the end of a file, where it's normal that nothing follows.
    const bool shouldHaveData = m_seekTarget == 0 || IsPlaylist();
    const bool isPointless = m_openedAgain || m_work.web.Failed() || m_work.ended;
    return readNothing && shouldHaveData && !isPointless;
}

/// Opens the film again to read it from the beginning, because a seek has failed. If that fails, too, returns
/// false and keeps the film as it is.
bool FilmReader::OpenAgain() {
    m_openedAgain = true;
    FilmReader fresh(m_work, m_qualityLimit);
    if (!fresh.Open()) return false;
    // `fresh` gets the old film in exchange, and closes it.
    std::swap(m_format, fresh.m_format);
    std::swap(m_webFile, fresh.m_webFile);
    std::swap(m_streams, fresh.m_streams);
    m_readUntil = 0;
    return true;
}

/// Reads one packet, and queues it if it belongs to one of the film's tracks. Returns false after the end or
/// a failure; see `m_failure`.
bool FilmReader::ReadPacket() {
    PacketPointer packet(av_packet_alloc());
    // Without this limit, an endless playlist would be read forever.
    m_work.web.LimitReading(MostBytes);
    const int result = av_read_frame(m_format, packet.get());
    if (result < 0) return RecoverFrom(result);

    m_errorCount = 0;
    if (packet->stream_index == m_streams[FilmWork::Video])
        QueuePacket(FilmWork::Video, std::move(packet));
    else if (packet->stream_index == m_streams[FilmWork::Sound])
        QueuePacket(FilmWork::Sound, std::move(packet));
    return true;
}

/// Returns true if reading can continue after this error of FFmpeg. Otherwise sets `m_failure`.
bool FilmReader::RecoverFrom(int error) {
    if (ShouldOpenAgain() && OpenAgain()) return true;

    // Ask IsEnd() last, since FFmpeg may try to read more for the answer.
    const bool isOver = m_work.web.Failed() || m_work.ended || IsEnd(error);
    if (!isOver) {
        // The film is damaged here. Go on with the next packet, unless too many have failed in a row.
        constexpr int MaxErrors = 50;
        ++m_errorCount;
        if (m_errorCount < MaxErrors) return true;
    }
    m_failure = EndReason(error);
    return false;
}

/// Passes a packet on to the decoder.
void FilmReader::QueuePacket(FilmWork::TrackName track, PacketPointer packet) {
    const double timeBase = av_q2d(Stream(track)->time_base);
    const double seconds = static_cast<double>(std::max<int64_t>(packet->duration, 0)) * timeBase;
    const bool hasTimestamp = packet->pts != AV_NOPTS_VALUE;
    const double time =
        hasTimestamp ? static_cast<double>(packet->pts) * timeBase - m_firstTimestamp : m_readUntil;

    // In a playlist, let `m_readUntil` follow if the time jumps back: each segment may have its own
    // timestamps.
    constexpr double LongestStepBack = 1;
    if (IsPlaylist() && time < m_readUntil - LongestStepBack) m_readUntil = time;
    // If the film was opened again because of a failed seek, skip packets long before the seek's target.
    constexpr double LongestPreroll = 15;
    if (m_openedAgain && time < m_seekTarget - LongestPreroll) return;

    const bool jumpsAhead = JumpsAhead(time);
    m_readUntil = std::max(m_readUntil, time + seconds);
    ++m_packetCount;

    std::lock_guard lock(m_work.mutex);
    // After a new seek, this packet is outdated.
    if (HasNewSeek()) return;
    // The decoder uses this count to close the gap, so that playback doesn't pause there.
    if (jumpsAhead) ++m_work.jumpsFound;
    m_work.packetBytes += static_cast<size_t>(packet->size);
    m_work.queuedSeconds[track] += seconds;
    m_work.packets[track].push_back({std::move(packet), seconds});
    m_work.changed.notify_all();
}

/// Returns true if the timestamp `time` lies far after everything read before. That happens if recordings
/// were joined without adjusting their timestamps, or if `time` is damaged.
bool FilmReader::JumpsAhead(double time) const {
    const bool isFarAhead = time > m_readUntil + FilmWork::LongestPause;
    if (!isFarAhead) return false;
    // In a film with only one track, this may just be a long pause, unless there is another sign of a jump.
    const bool hasBothTracks = Stream(FilmWork::Video) && Stream(FilmWork::Sound);
    const bool formatAllowsJumps = m_format->iformat->flags & AVFMT_TS_DISCONT;
    const bool isAfterEnd = time > Duration() + FilmWork::LongestPause;
    return hasBothTracks || formatAllowsJumps || isAfterEnd;
}

/// Returns the reason why reading has ended: None at the regular end of the film. For a truncated film,
/// FFmpeg also reports a regular end, so this function compares the time that was reached with the film's
/// duration.
Failure FilmReader::EndReason(int error) const {
    if (m_work.web.Failed()) return Failure::Load;

    const double duration = Duration();
    const bool isEstimated = m_format->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
    const bool isReliable = !std::isinf(duration) && !isEstimated && !IsPlaylist();
    // A film counts as truncated if more than a tenth of its duration and another second are missing.
    const bool endsFarTooEarly = m_readUntil < duration * 0.9 - 1;
    if (isReliable && endsFarTooEarly) return Failure::Decode;

    return IsEnd(error) ? Failure::None : Failure::Decode;
}

/// Returns true if this error of FFmpeg only says that the film is over.
bool FilmReader::IsEnd(int error) const {
    return error == AVERROR_EOF || (m_format->pb && avio_feof(m_format->pb));
}

/// Queues an end mark after the last packet of each track; see FilmWork::Packet.
void FilmReader::AddEndMarks(bool loops) {
    for (std::deque<FilmWork::Packet>& packets : m_work.packets)
        packets.push_back({.data = nullptr, .loops = loops, .filmEnd = m_readUntil});
    m_work.changed.notify_all();
}

/// Returns true if reading can pause until the decoder has used up some packets.
bool FilmReader::HasEnoughQueued() const {
    constexpr size_t MaxBytes = 32 << 20;
    if (m_work.packetBytes > MaxBytes) return true;
    // Queue this much of each track. Queue more from the web, where data arrives irregularly.
    const double enoughSeconds = m_webFile ? 8 : 2;
    // Stop reading if one track has this much queued, even if the other track has less than `enoughSeconds`:
    // the other track's next packet may be far away in the file.
    constexpr double PlentySeconds = 30;
    bool hasEnough = true;
    for (const auto track : {FilmWork::Video, FilmWork::Sound}) {
        const double queued = m_work.queuedSeconds[track];
        if (queued >= PlentySeconds) return true;
        if (m_work.hasTrack[track] && queued < enoughSeconds) hasEnough = false;
    }
    return hasEnough;
}

/// Creates the decoder for an open film, and sets the film's tracks, duration and size in `work`. Returns
/// null if no track can be decoded. The caller must hold the mutex.
std::unique_ptr<FilmDecoder> CreateDecoder(FilmWork& work, const FilmReader& reader) {
    AVStream* video = reader.Stream(FilmWork::Video);
    AVStream* sound = reader.Stream(FilmWork::Sound);
    work.duration = reader.Duration();
    auto decoder = std::make_unique<FilmDecoder>(work, video, sound, reader.FirstTimestamp());

    const bool hasVideo = decoder->CanDecode(FilmWork::Video);
    const bool hasSound = decoder->CanDecode(FilmWork::Sound);
    work.hasTrack[FilmWork::Video] = hasVideo;
    work.hasTrack[FilmWork::Sound] = hasSound;
    if (!hasVideo && !hasSound) return nullptr;

    if (hasVideo) {
        work.width = video->codecpar->width;
        work.height = video->codecpar->height;
        if (decoder->IsSideways()) std::swap(work.width, work.height);
    }
    return decoder;
}

/// Reads and decodes the film in the best quality that is lower than `below`. Blocks until the film is
/// destroyed; returns earlier if it can't be opened or a thread has thrown an exception. If the connection is
/// too slow, returns the quality that was read, so that the caller can continue with a lower one.
std::optional<Quality> ReadBelowQuality(FilmWork& work, Quality below) {
    FilmReader reader(work, below);
    const bool isOpen = reader.Open();
    const std::optional<Quality> reducible = isOpen ? reader.ReducibleQuality() : std::nullopt;
    std::unique_ptr<FilmDecoder> decoder;
    {
        std::lock_guard lock(work.mutex);
        work.hasTrack[FilmWork::Video] = work.hasTrack[FilmWork::Sound] = false;
        if (isOpen) decoder = CreateDecoder(work, reader);
        if (!decoder) {
            work.isOpen = false;
            work.failure = Failure::Load;
            return std::nullopt;
        }
        // The first target is FilmOptions::start. A live stream can't start there.
        const bool isFirstTime = !work.isOpen;
        if (isFirstTime && std::isinf(work.duration)) work.target = 0;
        work.hasLowerQuality = reducible.has_value();
        work.wantsLowerQuality = false;
        work.isOpen = true;
    }

    std::thread decoding([&] { work.Attempt([&] { decoder->Run(); }); });
    work.Attempt([&] { reader.Run(); });
    decoding.join();
    // If the film isn't over, both threads have ended because it has to continue in a lower quality.
    const bool isOver = work.ended || work.threadFailed;
    return isOver ? std::nullopt : reducible;
}

}  // namespace

void ReadFilm(const std::shared_ptr<FilmWork>& work) {
    // Turn off FFmpeg's log: it has a line for every damaged byte, and contains addresses with secrets.
    av_log_set_level(AV_LOG_QUIET);
    // Limit each allocation of FFmpeg, since a few bytes in a file can request gigabytes.
    constexpr size_t MaxAllocation = 64 << 20;
    av_max_alloc(MaxAllocation);

    // Begin with the best quality. Each time the connection is too slow, continue with the next lower one.
    std::optional<Quality> tooHigh = BetterThanAll;
    while (tooHigh) tooHigh = ReadBelowQuality(*work, *tooHigh);
}

}  // namespace engine
