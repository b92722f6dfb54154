#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

/// Pool of reusable byte buffers, for downloaded modules that send data. Any thread can get and release
/// buffers. The pool keeps them until the process ends.
class SendBufManager {
public:
    using Buffer = std::shared_ptr<std::vector<uint8_t>>;

    static constexpr size_t DefaultSize = 524288;
    static constexpr int DefaultCapacity = 2;

    static SendBufManager& Ins();

    SendBufManager();

    /// Returns a buffer with at least `size` bytes.
    Buffer GetBuf(size_t size);
    /// Returns a buffer to the pool. Does nothing if the buffer isn't in use.
    void ReleaseBuf(const Buffer& buf);
    /// Not implemented: always throws a NotImplementedError.
    void ReleaseAll();

    /// Returns how many buffers were created because no free one was large enough.
    int ObjCount() const { return m_createdCount; }

private:
    std::mutex m_mutex;
    std::vector<Buffer> m_free, m_used;
    std::atomic<int> m_createdCount = 0;
};
