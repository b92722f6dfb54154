#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <thread>

#include "engine/base/Log.h"
#include "engine/device/Folders.h"
#include "engine/media/FilmDecoder.h"
#include "engine/net/Url.h"

namespace engine {

namespace {

using Failure = FilmWork::Failure;

/// Limits for data from the web. Opening a film may take `MostTime` and read `MostBytes`; each packet may
/// take another `MostBytes`. Without these limits, an endless playlist would be read forever, and need ten
/// times its size in memory.
constexpr int64_t MostBytes = 32 << 20;
constexpr std::chrono::seconds MostTime(60);

/// Opens a file that a playlist refers to, such as a segment, for FFmpeg.
int OpenPart(AVFormatContext* format, AVIOContext** file, const char* address, int, AVDictionary** options) {
    const auto option = [&](const char* name) -> std::string {
        const AVDictionaryEntry* found = options ? av_dict_get(*options, name, nullptr, 0) : nullptr;
        return found ? found->value : "";
    };
    constexpr std::string_view Encrypted = "crypto+";
    std::string url = address;
    if (url.starts_with(Encrypted)) url.erase(0, Encrypted.size());
    WebAccess& web = static_cast<FilmWork*>(format->opaque)->web;
    *file = web.Open(url, {.start = ParseInteger<int64_t>(option("offset")).value_or(0),
                           .key = option("key"),
                           .vector = option("iv")});
    // FFmpeg skips segments that can't be opened. So forget an earlier failure once a later segment opens.
    if (*file) web.ResetFailed();
    return *file ? 0 : AVERROR(EIO);
}

/// Quality of a video stream: pixels per frame, then bits per second.
using Quality = std::pair<int64_t, int64_t>;
constexpr Quality Best{std::numeric_limits<int64_t>::max(), 0};

Quality QualityOf(const AVStream& stream) {
    const AVDictionaryEntry* rate = av_dict_get(stream.metadata, "variant_bitrate", nullptr, 0);
    return {int64_t{stream.codecpar->width} * stream.codecpar->height,
            rate ? ParseInteger<int64_t>(rate->value).value_or(0) : 0};
}

/// Opens a film and reads its packets.
class FilmReader {
public:
    /// If a playlist offers several qualities, the reader takes the best one that is lower than `below`.
    FilmReader(FilmWork& work, Quality below) : m_work(work), m_below(below) {}
    ~FilmReader() {
        avformat_close_input(&m_format);
        WebAccess::Close(m_file);
    }
    FilmReader(const FilmReader&) = delete;

    bool Open();
    AVStream* Stream(FilmWork::TrackName track) const {
        return m_streams[track] < 0 ? nullptr : m_format->streams[m_streams[track]];
    }
    /// Returns the film's first timestamp, in seconds.
    double Start() const { return m_start; }
    double Duration() const;
    /// Returns the quality of the film's video, or `std::nullopt` if the playlist offers no lower one.
    std::optional<Quality> ReducibleQuality() const;
    /// Reads until the film is destroyed or switches to a lower quality.
    void Run();

private:
    bool OpenInput();
    bool IsPlaylist() const { return m_file && std::string_view(m_format->iformat->name) == "hls"; }
    /// Returns the index of the playlist's best video stream below this quality; -1 if there is none.
    int BestVideoStream(Quality below) const;
    void GoTo(double place);
    /// Returns false for playlists of fragmented MP4 files, in which FFmpeg can't seek reliably.
    bool CanSeek() const;
    bool SeekTo(double place);
    /// Returns true if nothing can be read after a seek that has seemed to succeed. That happens, for
    /// example, if the server doesn't support range requests.
    bool SeekFailed() const;
    /// Opens the film again to read it from the beginning, because a seek has failed. If that fails, too,
    /// returns false and keeps the film as it is.
    bool OpenAgain();
    /// Reads one packet and queues it. Returns false after the end or a failure, see `m_failure`.
    bool ReadPacket();
    void AddEndMarks(bool loops);
    bool HasEnoughQueued() const;
    /// Returns true if the timestamp of a packet jumps far ahead of everything read before.
    bool IsGap(double time) const;
    Failure EndReason(int result) const;

    FilmWork& m_work;
    const Quality m_below;
    AVFormatContext* m_format = nullptr;
    AVIOContext* m_file = nullptr;
    int m_streams[FilmWork::Tracks] = {-1, -1};
    double m_start = 0;
    uint32_t m_seekCount = 0;
    /// Target of the last seek, in seconds.
    double m_place = 0;
    /// Time up to which the film has been read, in seconds.
    double m_end = 0;
    size_t m_packets = 0;
    /// True if OpenAgain() was called after the last seek.
    bool m_openedAgain = false;
    int m_errors = 0;
    Failure m_failure = Failure::None;
};

bool FilmReader::OpenInput() {
    m_format = avformat_alloc_context();
    m_format->opaque = &m_work;
    m_format->interrupt_callback = {[](void* work) { return static_cast<FilmWork*>(work)->ended ? 1 : 0; },
                                    &m_work};
    if (m_work.options.probeSize > 0) m_format->probesize = std::max<int64_t>(m_work.options.probeSize, 32);
    std::string address = m_work.address;
    if (WebAccess::IsWeb(address)) {
        m_work.web.Limit(MostBytes, MostTime);
        m_file = m_work.web.Open(address);
        if (!m_file) return false;
        m_format->pb = m_file;
        // Forbid all protocols of FFmpeg, since some playlist formats would otherwise open connections of
        // their own.
        m_format->protocol_whitelist = av_strdup("none");
        m_format->io_open = OpenPart;
        m_format->io_close2 = [](AVFormatContext*, AVIOContext* file) {
            WebAccess::Close(file);
            return 0;
        };
    } else {
        constexpr std::string_view Scheme = "file://";
        if (address.starts_with(Scheme)) address.erase(0, Scheme.size());
        if (!address.starts_with('/')) address = folders::Content() + "/" + address;
        std::error_code error;
        if (!std::filesystem::is_regular_file(address, error)) return false;
        address = "file:" + address;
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

bool FilmReader::Open() {
    if (!OpenInput() || avformat_find_stream_info(m_format, nullptr) < 0) return false;
    const auto choose = [&](AVMediaType type, int near, int wanted = -1) {
        const int stream = av_find_best_stream(m_format, type, wanted, near, nullptr, 0);
        // Ignore cover pictures of audio files, which FFmpeg lists as video.
        return stream >= 0 && !(m_format->streams[stream]->disposition & AV_DISPOSITION_ATTACHED_PIC) ? stream
                                                                                                      : -1;
    };
    if (m_work.options.pictures)
        m_streams[FilmWork::Pictures] =
            choose(AVMEDIA_TYPE_VIDEO, -1, IsPlaylist() ? BestVideoStream(m_below) : -1);
    m_streams[FilmWork::Sound] = choose(AVMEDIA_TYPE_AUDIO, m_streams[FilmWork::Pictures]);
    for (unsigned i = 0; i < m_format->nb_streams; ++i) {
        const auto index = static_cast<int>(i);
        if (std::ranges::find(m_streams, index) == std::end(m_streams))
            m_format->streams[i]->discard = AVDISCARD_ALL;
    }
    if (m_format->start_time != AV_NOPTS_VALUE)
        m_start = static_cast<double>(m_format->start_time) / AV_TIME_BASE;
    return true;
}

int FilmReader::BestVideoStream(Quality below) const {
    int best = -1;
    Quality most;
    for (unsigned i = 0; i < m_format->nb_streams; ++i) {
        const AVStream& stream = *m_format->streams[i];
        if (stream.codecpar->codec_type != AVMEDIA_TYPE_VIDEO ||
            FilmDecoder::TooLarge(stream.codecpar->width, stream.codecpar->height))
            continue;
        const Quality quality = QualityOf(stream);
        if (quality <= most || quality >= below) continue;
        most = quality;
        best = static_cast<int>(i);
    }
    return best;
}

std::optional<Quality> FilmReader::ReducibleQuality() const {
    const AVStream* pictures = Stream(FilmWork::Pictures);
    if (!pictures || !IsPlaylist() || BestVideoStream(QualityOf(*pictures)) < 0) return std::nullopt;
    return QualityOf(*pictures);
}

double FilmReader::Duration() const {
    const bool known = m_format->duration != AV_NOPTS_VALUE && m_format->duration > 0;
    return known ? static_cast<double>(m_format->duration) / AV_TIME_BASE
                 : std::numeric_limits<double>::infinity();
}

void FilmReader::Run() {
    while (true) {
        std::unique_lock lock(m_work.mutex);
        m_work.changed.wait(lock, [&] {
            m_work.full = !m_work.readAll && HasEnoughQueued();
            return m_work.ended || m_work.wantsSmaller || m_seekCount != m_work.seekCount ||
                   (m_work.readAll ? m_work.ShouldLoop() : !m_work.full);
        });
        if (m_work.ended || m_work.wantsSmaller) return;
        if (m_seekCount != m_work.seekCount) {
            m_seekCount = m_work.seekCount;
            const double place = std::max(0.0, m_work.target - m_work.earlier);
            lock.unlock();
            GoTo(place);
            continue;
        }
        if (!m_work.readAll) {
            lock.unlock();
            if (ReadPacket()) continue;
            lock.lock();
            if (m_seekCount != m_work.seekCount) continue;
        }
        m_work.failure = m_failure;
        m_work.foundNothing = m_packets == 0;
        const bool again = m_work.ShouldLoop();
        m_work.readAll = !again;
        AddEndMarks(again);
        lock.unlock();
        if (again) GoTo(0);
    }
}

void FilmReader::GoTo(double place) {
    // After a seek, the first piece of sound is incomplete. Seek to a slightly earlier time if that would be
    // noticed: in films without video, and when a film starts again.
    constexpr double Before = 0.1;
    const double early = place == 0 || m_streams[FilmWork::Pictures] < 0 ? Before : 0;
    const bool live = std::isinf(Duration()) && m_file;
    m_work.web.Limit(std::nullopt);
    m_openedAgain = false;
    m_place = m_end = place;
    // To return to the beginning of a file without an index, seek to its first byte. If FFmpeg searched for
    // the time 0, it would miss the first video frames.
    const int kind = m_format->iformat->flags;
    const bool searched = (kind & AVFMT_TS_DISCONT) && !(kind & AVFMT_NO_BYTE_SEEK);
    bool found = live;
    if (!live && place == 0 && searched) found = av_seek_frame(m_format, -1, 0, AVSEEK_FLAG_BYTE) >= 0;
    // If seeking to the slightly earlier time fails, try the exact time: some formats refuse to seek to a
    // time before their first packet.
    if (!found && CanSeek()) found = SeekTo(place - early) || SeekTo(place);
    if (found || OpenAgain()) m_work.web.ResetFailed();
    m_packets = 0;
    m_errors = 0;
    m_failure = Failure::None;
}

bool FilmReader::CanSeek() const {
    const auto inBoxes = [](const AVStream* stream) {
        return av_dict_get(stream->metadata, "major_brand", nullptr, 0) != nullptr;
    };
    return !IsPlaylist() ||
           std::none_of(m_format->streams, m_format->streams + m_format->nb_streams, inBoxes);
}

bool FilmReader::SeekTo(double place) {
    const auto time = static_cast<int64_t>((place + m_start) * AV_TIME_BASE);
    return avformat_seek_file(m_format, -1, std::numeric_limits<int64_t>::min(), time, time, 0) >= 0;
}

bool FilmReader::SeekFailed() const {
    const bool nothing = m_packets == 0 && (m_place == 0 || IsPlaylist());
    return nothing && !m_openedAgain && !m_work.web.Failed() && !m_work.ended;
}

bool FilmReader::OpenAgain() {
    m_openedAgain = true;
    FilmReader fresh(m_work, m_below);
    if (!fresh.Open()) return false;
    std::swap(m_format, fresh.m_format);
    std::swap(m_file, fresh.m_file);
    std::swap(m_streams, fresh.m_streams);
    m_end = 0;
    return true;
}

bool FilmReader::ReadPacket() {
    std::unique_ptr<AVPacket, PacketDeleter> packet(av_packet_alloc());
    m_work.web.Limit(MostBytes);
    const int result = av_read_frame(m_format, packet.get());
    if (result < 0 && SeekFailed() && OpenAgain()) return true;
    if (result < 0) {
        constexpr int Most = 50;
        const bool over = result == AVERROR_EOF || m_work.web.Failed() || m_work.ended ||
                          (m_format->pb && avio_feof(m_format->pb));
        if (!over && ++m_errors < Most) return true;
        m_failure = EndReason(result);
        return false;
    }
    m_errors = 0;
    for (const auto track : {FilmWork::Pictures, FilmWork::Sound}) {
        if (packet->stream_index != m_streams[track]) continue;
        const double base = av_q2d(m_format->streams[m_streams[track]]->time_base);
        const double length = static_cast<double>(std::max<int64_t>(packet->duration, 0)) * base;
        const bool timed = packet->pts != AV_NOPTS_VALUE;
        const double time = timed ? static_cast<double>(packet->pts) * base - m_start : m_end;
        // In a playlist, let `m_end` follow if the time jumps back: each segment may have its own timestamps.
        constexpr double Back = 1;
        if (IsPlaylist() && time < m_end - Back) m_end = time;
        // If the film was opened again because of a failed seek, skip packets long before the seek's target.
        constexpr double Before = 15;
        if (m_openedAgain && time < m_place - Before) break;
        const bool gap = IsGap(time);
        m_end = std::max(m_end, time + length);
        ++m_packets;
        std::lock_guard lock(m_work.mutex);
        if (m_seekCount != m_work.seekCount) break;
        if (gap) ++m_work.gaps;
        m_work.packetBytes += static_cast<size_t>(packet->size);
        m_work.queued[track] += length;
        m_work.packets[track].push_back({std::move(packet), length});
        m_work.changed.notify_all();
        break;
    }
    return true;
}

/// Returns true if the timestamp `time` lies far after everything read before. That happens if recordings
/// were joined without adjusting their timestamps, or if `time` is damaged. In a film with only one track, it
/// may just be a long pause, so this function is stricter there.
bool FilmReader::IsGap(double time) const {
    const bool alone = !Stream(FilmWork::Pictures) || !Stream(FilmWork::Sound);
    const bool joined = m_format->iformat->flags & AVFMT_TS_DISCONT;
    return time > m_end + FilmWork::Gap && (!alone || joined || time > Duration() + FilmWork::Gap);
}

/// Returns the reason why reading has ended: None at the regular end of the film. For a truncated film,
/// FFmpeg also reports a regular end, so this function compares the time that was reached with the film's
/// duration.
Failure FilmReader::EndReason(int result) const {
    if (m_work.web.Failed()) return Failure::Load;
    const bool estimated = m_format->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
    const double duration = Duration();
    const bool tells = !std::isinf(duration) && !estimated && !IsPlaylist();
    if (tells && m_end < duration * 0.9 - 1) return Failure::Decode;
    const bool atEnd = result == AVERROR_EOF || (m_format->pb && avio_feof(m_format->pb));
    return atEnd ? Failure::None : Failure::Decode;
}

void FilmReader::AddEndMarks(bool loops) {
    for (std::deque<FilmWork::Packet>& packets : m_work.packets)
        packets.push_back({nullptr, 0, loops, m_end});
    m_work.changed.notify_all();
}

bool FilmReader::HasEnoughQueued() const {
    constexpr size_t Most = 32 << 20;
    if (m_work.packetBytes > Most) return true;
    // Number of seconds to queue of each track. Queue more from the web, where data arrives irregularly.
    const double enough = m_file ? 8 : 2;
    // Stop reading if one track has this many seconds queued, even if the other track has fewer than
    // `enough`: the other track's next packet may be far away in the file.
    constexpr double Plenty = 30;
    double least = Plenty;
    for (const auto track : {FilmWork::Pictures, FilmWork::Sound}) {
        if (m_work.queued[track] >= Plenty) return true;
        if (m_work.has[track]) least = std::min(least, m_work.queued[track]);
    }
    return least >= enough;
}

/// Reads and decodes the film in the best quality that is lower than `below`. Returns that quality if the
/// connection is too slow for it, so that the caller can continue with a lower one. Returns `std::nullopt`
/// when the film has been destroyed or has failed.
std::optional<Quality> ReadBelowQuality(FilmWork& work, Quality below) {
    FilmReader reader(work, below);
    const bool opened = reader.Open();
    std::unique_ptr<FilmDecoder> decoder;
    const std::optional<Quality> more = opened ? reader.ReducibleQuality() : std::nullopt;
    {
        std::lock_guard lock(work.mutex);
        work.has[FilmWork::Pictures] = work.has[FilmWork::Sound] = false;
        if (opened) {
            work.duration = reader.Duration();
            decoder = std::make_unique<FilmDecoder>(work, reader.Stream(FilmWork::Pictures),
                                                    reader.Stream(FilmWork::Sound), reader.Start());
            for (const auto track : {FilmWork::Pictures, FilmWork::Sound})
                work.has[track] = decoder->CanDecode(track);
        }
        if (!work.has[FilmWork::Pictures] && !work.has[FilmWork::Sound]) {
            work.known = false;
            work.failure = Failure::Load;
            return std::nullopt;
        }
        if (work.has[FilmWork::Pictures]) {
            const AVCodecParameters& pictures = *reader.Stream(FilmWork::Pictures)->codecpar;
            work.width = pictures.width;
            work.height = pictures.height;
            if (decoder->IsSideways()) std::swap(work.width, work.height);
        }
        if (std::isinf(work.duration) && !work.known) work.target = 0;
        work.hasSmaller = more.has_value();
        work.wantsSmaller = false;
        work.known = true;
    }
    std::thread decoding([&] { work.Attempt([&] { decoder->Run(); }); });
    work.Attempt([&] { reader.Run(); });
    decoding.join();
    return work.ended || work.broken ? std::nullopt : more;
}

}  // namespace

void ReadFilm(const std::shared_ptr<FilmWork>& work) {
    // Turn off FFmpeg's log: it has a line for every damaged byte, and contains addresses with secrets.
    av_log_set_level(AV_LOG_QUIET);
    // Limit each allocation of FFmpeg, since a few bytes in a file can request gigabytes.
    av_max_alloc(64 << 20);
    for (std::optional<Quality> below = Best; below;) below = ReadBelowQuality(*work, *below);
}

}  // namespace engine
