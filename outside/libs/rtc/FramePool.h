#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

/// A pool of video frames for the client. While the client keeps all of them, new frames are dropped. May be
/// used on any thread.
class FramePool {
public:
    struct Frame {
        uint64_t user = 0;
        int width = 0, height = 0;
        std::vector<char> luma, chroma;
        bool inUse = false;
    };

    /// Copies a video frame into a free Frame and returns it. Returns null if no Frame is free, or if
    /// `planes` has the wrong size. Width and height have to be even, because each chroma value is for 2 x 2
    /// pixels.
    Frame* NewFrame(uint64_t user, int width, int height, std::string_view planes);
    /// Makes a frame free for new video. Ignores pointers that aren't from this pool.
    void Release(const void* frame);
    int CountInUse() const;

private:
    static constexpr size_t MostFrames = 8;

    mutable std::mutex m_mutex;
    std::vector<std::unique_ptr<Frame>> m_frames;
};
