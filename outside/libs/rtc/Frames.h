#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

/// Pictures on their way to the host. They are used again and again: whoever keeps them all gets no more
/// until one comes back. From any thread.
class Frames {
public:
    struct Frame {
        uint64_t user = 0;
        int width = 0, height = 0;
        std::vector<char> luma, chroma;
        bool out = false;
    };

    /// None when the host has all of them, or for a picture of another size than it says. Colours come for
    /// two by two pixels, so that both sides are even.
    Frame* Fill(uint64_t user, int width, int height, std::string_view planes);
    /// Harmless for anything else.
    void Release(const void* frame);
    int Out() const;

private:
    static constexpr size_t Most = 8;

    mutable std::mutex m_mutex;
    std::vector<std::unique_ptr<Frame>> m_frames;
};
