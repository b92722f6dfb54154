#include "outside/libs/rtc/FramePool.h"

#include <algorithm>

// `planes`: a luma value for each pixel, and then a blue and a red chroma value for every 2 x 2 pixels.
FramePool::Frame* FramePool::NewFrame(uint64_t user, int width, int height, std::string_view planes) {
    const bool isEmpty = width <= 0 || height <= 0;
    const bool isOdd = width % 2 != 0 || height % 2 != 0;
    const size_t pixels = static_cast<size_t>(width) * static_cast<size_t>(height);
    const size_t chromaSize = pixels / 2;
    if (isEmpty || isOdd || planes.size() != pixels + chromaSize) return nullptr;

    std::lock_guard lock(m_mutex);
    auto found =
        std::find_if(m_frames.begin(), m_frames.end(), [](const auto& frame) { return !frame->inUse; });
    // The pool grows only when it's needed.
    if (found == m_frames.end()) {
        if (m_frames.size() == MostFrames) return nullptr;
        found = m_frames.insert(found, std::make_unique<Frame>());
    }

    Frame& frame = **found;
    frame.user = user;
    frame.width = width;
    frame.height = height;
    frame.luma.assign(planes.begin(), planes.begin() + static_cast<ptrdiff_t>(pixels));
    frame.chroma.assign(planes.begin() + static_cast<ptrdiff_t>(pixels), planes.end());
    frame.inUse = true;
    return &frame;
}

void FramePool::Release(const void* released) {
    std::lock_guard lock(m_mutex);
    for (const auto& frame : m_frames) {
        if (frame.get() == released) frame->inUse = false;
    }
}

int FramePool::CountInUse() const {
    std::lock_guard lock(m_mutex);
    return static_cast<int>(
        std::count_if(m_frames.begin(), m_frames.end(), [](const auto& frame) { return frame->inUse; }));
}
