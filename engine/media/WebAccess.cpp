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

    /// Requests the file's bytes from the offset `place` on. Returns false if that fails; then nothing more
    /// can be read.
    bool Request(int64_t place) {
        Disconnect();
        if (Connect(place)) return true;
        Disconnect();
        return false;
    }
    bool Seekable() const { return m_seekable && m_size; }
    /// Turns on decryption. Returns false if the key or the initialization vector is invalid.
    bool EnableDecryption(const WebPart& part) {
        unsigned char key[Block], vector[Block];
        size_t keySize = 0, vectorSize = 0;
        m_cipher.reset(EVP_CIPHER_CTX_new());
        return OPENSSL_hexstr2buf_ex(key, Block, &keySize, part.key.c_str(), '\0') &&
               OPENSSL_hexstr2buf_ex(vector, Block, &vectorSize, part.vector.c_str(), '\0') &&
               keySize == Block && vectorSize == Block &&
               EVP_DecryptInit_ex(m_cipher.get(), EVP_aes_128_cbc(), nullptr, key, vector);
    }

    int Read(uint8_t* buffer, int size) {
        if (!m_cipher) return ReadBytes(buffer, size);
        // Leave room for an additional block: the cipher may hold back a block and return it together with
        // the next ones.
        if (size <= Block) return AVERROR(EINVAL);
        int count = 0;
        while (count == 0) {
            uint8_t bytes[4096];
            const int read = ReadBytes(bytes, std::min<int>(sizeof bytes, size - Block));
            if (read == AVERROR_EOF)
                return EVP_DecryptFinal_ex(m_cipher.get(), buffer, &count) && count > 0 ? count : AVERROR_EOF;
            if (read < 0) return read;
            if (!EVP_DecryptUpdate(m_cipher.get(), buffer, &count, bytes, read)) return AVERROR(EIO);
        }
        return count;
    }
    int64_t Seek(int64_t offset, int whence) {
        if (whence == AVSEEK_SIZE) return m_size.value_or(AVERROR(ENOSYS));
        if (whence != SEEK_SET || !m_seekable || offset < 0) return AVERROR(EINVAL);
        // If the offset is only a little further on, read and discard the bytes before it. They are already
        // on their way, so that is faster than a new request.
        constexpr int64_t Near = 256 * 1024;
        uint8_t skipped[4096];
        while (offset > m_place && offset - m_place <= Near) {
            const int count =
                ReadBytes(skipped, static_cast<int>(std::min<int64_t>(sizeof skipped, offset - m_place)));
            if (count < 0) return count;
        }
        if (offset == m_place) return offset;
        // Don't send a request for a range beyond the end of the file.
        if (m_size && offset >= *m_size) return m_place = offset;
        return Request(offset) ? offset : AVERROR(EIO);
    }

private:
    static constexpr int Block = 16;

    int ReadBytes(uint8_t* buffer, int size) {
        if (m_size && m_place >= *m_size) return AVERROR_EOF;
        if (!m_stream) return AVERROR(EIO);
        if (m_access.IsLimitReached()) {
            Fail(std::runtime_error("the limit for reading was reached before its next video frame"));
            return AVERROR(EIO);
        }
        const auto asked = std::chrono::steady_clock::now();
        try {
            const size_t count = m_stream->Read(reinterpret_cast<char*>(buffer), static_cast<size_t>(size));
            m_place += static_cast<int64_t>(count);
            if (m_access.m_left) *m_access.m_left -= static_cast<int64_t>(count);
            return count == 0 ? AVERROR_EOF : static_cast<int>(count);
        } catch (const std::exception& error) {
            // Reconnect if the connection had delivered data before it broke. Also reconnect if it is old:
            // while a film is paused, the server may close its connection, even before any data has arrived.
            constexpr auto While = std::chrono::seconds(5);
            const auto now = std::chrono::steady_clock::now();
            const bool broke = m_place > m_begin && now - asked < m_access.m_timeout;
            const bool old = now - m_opened > While + m_access.m_timeout;
            if ((broke || old) && Seekable() && Request(m_place)) return ReadBytes(buffer, size);
            Fail(error);
            return AVERROR(EIO);
        }
    }
    bool Connect(int64_t place) {
        m_stream = std::make_unique<HttpStream>(m_access.m_timeout, m_access.m_check);
        {
            std::lock_guard lock(m_access.m_mutex);
            if (m_access.m_ended || m_access.IsLimitReached()) return false;
            m_access.m_streams.push_back(m_stream.get());
        }
        m_opened = std::chrono::steady_clock::now();
        try {
            HttpCall call{.url = m_address};
            call.SetRange(static_cast<uint64_t>(place));
            m_stream->Open(std::move(call));
        } catch (const std::exception& error) {
            return Fail(error);
        }
        m_seekable = m_stream->Status() == 206;
        if (m_stream->Offset() != static_cast<uint64_t>(place)) return false;
        if (const auto rest = m_stream->Length()) m_size = place + static_cast<int64_t>(*rest);
        m_begin = m_place = place;
        return true;
    }
    void Disconnect() {
        if (!m_stream) return;
        {
            std::lock_guard lock(m_access.m_mutex);
            std::erase(m_access.m_streams, m_stream.get());
        }
        m_stream = nullptr;
    }
    bool Fail(const std::exception& error) {
        if (!m_access.m_failed.exchange(true)) LogWarning("Can't read a film: {0}", error.what());
        return false;
    }

    WebAccess& m_access;
    const std::string m_address;
    std::unique_ptr<HttpStream> m_stream;
    std::chrono::steady_clock::time_point m_opened;
    /// `m_begin`: offset in the file at which the current connection started. `m_place`: offset of the next
    /// byte to read.
    int64_t m_begin = 0, m_place = 0;
    std::optional<int64_t> m_size;
    bool m_seekable = false;
    std::unique_ptr<EVP_CIPHER_CTX, CipherDeleter> m_cipher;
};

bool WebAccess::IsWeb(std::string_view address) {
    const auto url = Url::Parse(address);
    return url && (url->scheme == "http" || url->scheme == "https");
}

AVIOContext* WebAccess::Open(const std::string& address, const WebPart& part) {
    if (!IsWeb(address)) return nullptr;
    auto file = std::make_unique<File>(*this, address);
    if (!part.key.empty() && !file->EnableDecryption(part)) return nullptr;
    if (!file->Request(part.start)) return nullptr;
    constexpr int Piece = 64 * 1024;
    AVIOContext* context = avio_alloc_context(
        static_cast<uint8_t*>(av_malloc(Piece)), Piece, 0, file.get(),
        [](void* self, uint8_t* buffer, int size) { return static_cast<File*>(self)->Read(buffer, size); },
        nullptr,
        [](void* self, int64_t offset, int whence) {
            return static_cast<File*>(self)->Seek(offset, whence);
        });
    // Don't let FFmpeg seek in a file with an offset or a key: that is a segment of a playlist, which is only
    // read from start to end.
    const bool whole = part.start == 0 && part.key.empty();
    context->seekable = whole && file->Seekable() ? AVIO_SEEKABLE_NORMAL : 0;
    file.release();
    return context;
}

void WebAccess::Close(AVIOContext* file) {
    if (!file) return;
    delete static_cast<File*>(file->opaque);
    av_freep(&file->buffer);
    avio_context_free(&file);
}

void WebAccess::Limit(std::optional<int64_t> bytes, std::optional<std::chrono::seconds> time) {
    m_left = bytes;
    m_until.reset();
    if (time) m_until = std::chrono::steady_clock::now() + *time;
}

bool WebAccess::IsLimitReached() const {
    return (m_left && *m_left <= 0) || (m_until && std::chrono::steady_clock::now() > *m_until);
}

void WebAccess::Abort() {
    std::lock_guard lock(m_mutex);
    m_ended = true;
    for (HttpStream* stream : m_streams) stream->Abort();
}

}  // namespace engine
