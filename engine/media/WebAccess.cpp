#include "engine/media/WebAccess.h"

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
#include <libavutil/mem.h>
}

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <stdexcept>

#include "engine/base/Log.h"
#include "engine/net/HttpStream.h"
#include "engine/net/Url.h"

namespace engine {

struct CipherDeleter {
    void operator()(EVP_CIPHER_CTX* cipher) const { EVP_CIPHER_CTX_free(cipher); }
};

/// An open file on the web. Seeking sends a new request, for another range of bytes.
class WebAccess::File {
public:
    File(WebAccess& access, std::string address) : m_access(access), m_address(std::move(address)) {}
    ~File() { Disconnect(); }

    /// Requests the file's bytes from `offset` on. Returns false if that fails; then nothing more can be
    /// read.
    bool Request(int64_t offset) {
        Disconnect();
        const bool isConnected = Connect(offset);
        if (!isConnected) Disconnect();
        return isConnected;
    }
    bool Seekable() const { return m_seekable && m_size; }
    /// Turns on decryption. Returns false if the key or the initialization vector is invalid.
    bool EnableDecryption(const PlaylistSegment& segment) {
        unsigned char key[BlockSize], vector[BlockSize];
        if (!ParseBlock(segment.key, key) || !ParseBlock(segment.vector, vector)) return false;
        m_cipher.reset(EVP_CIPHER_CTX_new());
        return EVP_DecryptInit_ex(m_cipher.get(), EVP_aes_128_cbc(), nullptr, key, vector);
    }

    // Read() and Seek() are called by FFmpeg, and return what it expects: a negative number is an error.

    /// Returns the number of bytes read.
    int Read(uint8_t* buffer, int size) {
        return m_cipher ? ReadDecrypted(buffer, size) : ReadBytes(buffer, size);
    }
    /// Returns the new offset or, for AVSEEK_SIZE, the file's size.
    int64_t Seek(int64_t offset, int whence) {
        const bool asksForSize = whence == AVSEEK_SIZE;
        if (asksForSize) return m_size.value_or(AVERROR(ENOSYS));
        if (whence != SEEK_SET || !m_seekable || offset < 0) return AVERROR(EINVAL);

        // If the offset is only a little further on, read and discard the bytes before it. They are already
        // on their way, so that is faster than a new request.
        constexpr int64_t NearBytes = 256 * 1024;
        uint8_t skipped[4096];
        while (offset > m_offset && offset - m_offset <= NearBytes) {
            const int size = static_cast<int>(std::min<int64_t>(sizeof skipped, offset - m_offset));
            const int count = ReadBytes(skipped, size);
            if (count < 0) return count;
        }
        if (offset == m_offset) return offset;

        // Don't send a request for a range beyond the end of the file.
        const bool isAtEnd = m_size && offset >= *m_size;
        if (isAtEnd) {
            m_offset = offset;
            return offset;
        }
        return Request(offset) ? offset : AVERROR(EIO);
    }

private:
    using Time = std::chrono::steady_clock::time_point;
    /// Number of bytes that the cipher encrypts together.
    static constexpr int BlockSize = 16;

    /// Converts hexadecimal digits to bytes. Returns false if they don't make up a whole block.
    static bool ParseBlock(const std::string& digits, unsigned char (&bytes)[BlockSize]) {
        size_t size = 0;
        return OPENSSL_hexstr2buf_ex(bytes, BlockSize, &size, digits.c_str(), '\0') && size == BlockSize;
    }

    /// Reads bytes of an encrypted segment and decrypts them.
    int ReadDecrypted(uint8_t* buffer, int size) {
        // Leave room for an additional block: the cipher may hold back a block and return it together with
        // the next ones.
        if (size <= BlockSize) return AVERROR(EINVAL);
        int count = 0;
        // The cipher returns nothing until it has a whole block, so read on until then.
        while (count == 0) {
            uint8_t encrypted[4096];
            const int read = ReadBytes(encrypted, std::min<int>(sizeof encrypted, size - BlockSize));
            if (read == AVERROR_EOF) {
                // The cipher still holds back the file's last block.
                const bool hasLastBlock = EVP_DecryptFinal_ex(m_cipher.get(), buffer, &count) && count > 0;
                return hasLastBlock ? count : AVERROR_EOF;
            }
            if (read < 0) return read;
            if (!EVP_DecryptUpdate(m_cipher.get(), buffer, &count, encrypted, read)) return AVERROR(EIO);
        }
        return count;
    }
    /// Reads bytes as the server sends them, without decryption. If the connection breaks, continues with a
    /// new one if that may help.
    int ReadBytes(uint8_t* buffer, int size) {
        if (m_size && m_offset >= *m_size) return AVERROR_EOF;
        if (!m_stream) return AVERROR(EIO);
        // FilmReader sets such a limit for opening a film and for each packet of it.
        if (m_access.IsLimitReached()) {
            ReportFailure(
                std::runtime_error("the limit for reading was reached before its next video frame"));
            return AVERROR(EIO);
        }

        const Time began = std::chrono::steady_clock::now();
        try {
            const size_t count = m_stream->Read(reinterpret_cast<char*>(buffer), static_cast<size_t>(size));
            m_offset += static_cast<int64_t>(count);
            if (m_access.m_bytesLeft) *m_access.m_bytesLeft -= static_cast<int64_t>(count);
            return count == 0 ? AVERROR_EOF : static_cast<int>(count);
        } catch (const std::exception& error) {
            const bool isConnectedAgain = ShouldReconnect(began) && Request(m_offset);
            if (isConnectedAgain) return ReadBytes(buffer, size);
            ReportFailure(error);
            return AVERROR(EIO);
        }
    }
    /// Returns true if a new connection may help after reading has failed. `began`: when reading began.
    bool ShouldReconnect(Time began) const {
        const Time now = std::chrono::steady_clock::now();
        // The connection had delivered data, and then broke before the timeout.
        const bool hasBroken = m_offset > m_connectionOffset && now - began < m_access.m_timeout;
        // While a film is paused, the server may close its connection, even before any data has arrived. Add
        // the timeout, since this read may have waited for so long on a connection that was new.
        constexpr std::chrono::seconds MinAge(5);
        const bool isOld = now - m_connectTime > MinAge + m_access.m_timeout;
        return (hasBroken || isOld) && Seekable();
    }

    /// Requests the bytes from `offset` on. Blocks until the server responds. Returns false if that fails.
    bool Connect(int64_t offset) {
        m_stream = std::make_unique<HttpStream>(m_access.m_timeout, m_access.m_check);
        {
            std::lock_guard lock(m_access.m_mutex);
            if (m_access.m_aborted || m_access.IsLimitReached()) return false;
            // Abort() aborts all streams in this list.
            m_access.m_streams.push_back(m_stream.get());
        }
        m_connectTime = std::chrono::steady_clock::now();
        try {
            HttpCall call{.url = m_address};
            call.SetRange(static_cast<uint64_t>(offset));
            m_stream->Open(std::move(call));
        } catch (const std::exception& error) {
            ReportFailure(error);
            return false;
        }

        constexpr int PartialContent = 206;
        m_seekable = m_stream->Status() == PartialContent;
        const bool hasIgnoredRange = m_stream->Offset() != static_cast<uint64_t>(offset);
        if (hasIgnoredRange) return false;
        if (const auto rest = m_stream->Length()) m_size = offset + static_cast<int64_t>(*rest);
        m_connectionOffset = m_offset = offset;
        return true;
    }
    void Disconnect() {
        if (!m_stream) return;
        {
            // From now on, Abort() must not use the stream.
            std::lock_guard lock(m_access.m_mutex);
            std::erase(m_access.m_streams, m_stream.get());
        }
        m_stream = nullptr;
    }
    /// Makes WebAccess::Failed() return true. Logs only the first failure, since FFmpeg may retry many times.
    void ReportFailure(const std::exception& error) {
        const bool hadFailed = m_access.m_failed.exchange(true);
        if (!hadFailed) LogWarning("Can't read a film: {0}", error.what());
    }

    WebAccess& m_access;
    const std::string m_address;
    std::unique_ptr<HttpStream> m_stream;
    Time m_connectTime;
    /// `m_connectionOffset`: offset in the file at which the current connection started. `m_offset`: offset
    /// of the next byte to read.
    int64_t m_connectionOffset = 0, m_offset = 0;
    std::optional<int64_t> m_size;
    bool m_seekable = false;
    std::unique_ptr<EVP_CIPHER_CTX, CipherDeleter> m_cipher;
};

bool WebAccess::IsWeb(std::string_view address) {
    const auto url = Url::Parse(address);
    return url && (url->scheme == "http" || url->scheme == "https");
}

AVIOContext* WebAccess::Open(const std::string& address, const PlaylistSegment& segment) {
    if (!IsWeb(address)) return nullptr;
    auto file = std::make_unique<File>(*this, address);
    if (!segment.key.empty() && !file->EnableDecryption(segment)) return nullptr;
    if (!file->Request(segment.start)) return nullptr;

    constexpr int BufferSize = 64 * 1024;
    auto* buffer = static_cast<uint8_t*>(av_malloc(BufferSize));
    const auto read = [](void* self, uint8_t* target, int size) {
        return static_cast<File*>(self)->Read(target, size);
    };
    const auto seek = [](void* self, int64_t offset, int whence) {
        return static_cast<File*>(self)->Seek(offset, whence);
    };
    AVIOContext* context = avio_alloc_context(buffer, BufferSize, /*write_flag=*/0, file.get(), read,
                                              /*write_packet=*/nullptr, seek);
    // Don't let FFmpeg seek in a file with an offset or a key: that is a segment of a playlist, which is only
    // read from start to end.
    const bool isWholeFile = segment.start == 0 && segment.key.empty();
    context->seekable = isWholeFile && file->Seekable() ? AVIO_SEEKABLE_NORMAL : 0;
    // From now on, the file belongs to `context`. Close() deletes both.
    file.release();
    return context;
}

void WebAccess::Close(AVIOContext* file) {
    if (!file) return;
    delete static_cast<File*>(file->opaque);
    av_freep(&file->buffer);
    avio_context_free(&file);
}

void WebAccess::LimitReading(std::optional<int64_t> bytes, std::optional<std::chrono::seconds> time) {
    m_bytesLeft = bytes;
    m_deadline.reset();
    if (time) m_deadline = std::chrono::steady_clock::now() + *time;
}

bool WebAccess::IsLimitReached() const {
    return (m_bytesLeft && *m_bytesLeft <= 0) ||
           (m_deadline && std::chrono::steady_clock::now() > *m_deadline);
}

void WebAccess::Abort() {
    std::lock_guard lock(m_mutex);
    m_aborted = true;
    for (HttpStream* stream : m_streams) stream->Abort();
}

}  // namespace engine
