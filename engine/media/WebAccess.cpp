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

/// One file; jumps are requests for another range.
class WebAccess::File {
public:
    File(WebAccess& access, std::string address) : m_access(access), m_address(std::move(address)) {}
    ~File() { Drop(); }

    /// Without success nothing more can be read.
    bool Request(int64_t place) {
        Drop();
        if (Ask(place)) return true;
        Drop();
        return false;
    }
    bool Seekable() const { return m_seekable && m_size; }
    /// False when that is no key.
    bool Decrypt(const WebPart& part) {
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
        // The cipher may hold back a block, and give it on top of the next ones.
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
        // What is a little further on is on its way already.
        constexpr int64_t Near = 256 * 1024;
        uint8_t skipped[4096];
        while (offset > m_place && offset - m_place <= Near) {
            const int count =
                ReadBytes(skipped, static_cast<int>(std::min<int64_t>(sizeof skipped, offset - m_place)));
            if (count < 0) return count;
        }
        if (offset == m_place) return offset;
        // Nothing can be asked for behind the end.
        if (m_size && offset >= *m_size) return m_place = offset;
        return Request(offset) ? offset : AVERROR(EIO);
    }

private:
    static constexpr int Block = 16;

    int ReadBytes(uint8_t* buffer, int size) {
        if (m_size && m_place >= *m_size) return AVERROR_EOF;
        if (!m_stream) return AVERROR(EIO);
        if (m_access.Exhausted()) {
            Fail(std::runtime_error("There is too much before its next picture"));
            return AVERROR(EIO);
        }
        const auto asked = std::chrono::steady_clock::now();
        try {
            const size_t count = m_stream->Read(reinterpret_cast<char*>(buffer), static_cast<size_t>(size));
            m_place += static_cast<int64_t>(count);
            if (m_access.m_left) *m_access.m_left -= static_cast<int64_t>(count);
            return count == 0 ? AVERROR_EOF : static_cast<int>(count);
        } catch (const std::exception& error) {
            // Lines break. And servers end the connections of films that were paused, which may have held for
            // a while and brought nothing.
            constexpr auto While = std::chrono::seconds(5);
            const auto now = std::chrono::steady_clock::now();
            const bool broke = m_place > m_begin && now - asked < m_access.m_patience;
            const bool old = now - m_opened > While + m_access.m_patience;
            if ((broke || old) && Seekable() && Request(m_place)) return ReadBytes(buffer, size);
            Fail(error);
            return AVERROR(EIO);
        }
    }
    bool Ask(int64_t place) {
        m_stream = std::make_unique<HttpStream>(m_access.m_patience, m_access.m_check);
        {
            std::lock_guard lock(m_access.m_mutex);
            if (m_access.m_ended || m_access.Exhausted()) return false;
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
    void Drop() {
        if (!m_stream) return;
        {
            std::lock_guard lock(m_access.m_mutex);
            std::erase(m_access.m_streams, m_stream.get());
        }
        m_stream = nullptr;
    }
    bool Fail(const std::exception& error) {
        if (!m_access.m_failed.exchange(true)) LogWarning("A film can't be read: {0}", error.what());
        return false;
    }

    WebAccess& m_access;
    const std::string m_address;
    std::unique_ptr<HttpStream> m_stream;
    std::chrono::steady_clock::time_point m_opened;
    /// Where the connection began, and where the next byte lies.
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
    if (!part.key.empty() && !file->Decrypt(part)) return nullptr;
    if (!file->Request(part.start)) return nullptr;
    constexpr int Piece = 64 * 1024;
    AVIOContext* context = avio_alloc_context(
        static_cast<uint8_t*>(av_malloc(Piece)), Piece, 0, file.get(),
        [](void* self, uint8_t* buffer, int size) { return static_cast<File*>(self)->Read(buffer, size); },
        nullptr,
        [](void* self, int64_t offset, int whence) {
            return static_cast<File*>(self)->Seek(offset, whence);
        });
    // Parts are read from one end to the other.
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

bool WebAccess::Exhausted() const {
    return (m_left && *m_left <= 0) || (m_until && std::chrono::steady_clock::now() > *m_until);
}

void WebAccess::End() {
    std::lock_guard lock(m_mutex);
    m_ended = true;
    for (HttpStream* stream : m_streams) stream->Abort();
}

}  // namespace engine
