#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

/// Reusable byte buffers for senders on any thread, for downloaded modules. Buffers stay for the whole
/// process.
class SendBufManager {
public:
    using Buffer = std::shared_ptr<std::vector<uint8_t>>;

    static constexpr size_t DefaultSize = 524288;
    static constexpr int DefaultCapacity = 2;

    static SendBufManager& Ins();

    SendBufManager();

    /// May be longer than asked.
    Buffer GetBuf(size_t size);
    /// Ignores a buffer that isn't handed out.
    void ReleaseBuf(const Buffer& buf);
    /// Not provided: throws a NotImplementedError.
    void ReleaseAll();

    /// Buffers made because none was free or long enough.
    int ObjCount() const { return m_made; }

private:
    std::mutex m_mutex;
    std::vector<Buffer> m_fresh, m_used;
    int m_made = 0;
};
