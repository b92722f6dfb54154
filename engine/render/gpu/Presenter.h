#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/XWindow.h"

namespace engine {

/// Sends frames to an X11 window, for software renderers.
///
/// Only the main thread calls the driver, because two threads at once may crash it. A frame's pixels can only
/// be read when the driver has finished drawing. Instead of waiting for that in Show(), the main thread
/// begins the next frame, and calls FinishShowing() a little later. FinishShowing() copies the pixels from
/// the driver, and a thread of this class sends them to the window.
class Presenter {
public:
    explicit Presenter(std::unique_ptr<XWindow> window);
    ~Presenter();

    /// The next three functions implement those of GpuContext with the same names.
    void Show(const WindowPicture& picture);
    void FinishShowing();
    bool IsFramePending();

private:
    bool IsSending();
    void Run();

    std::unique_ptr<XWindow> m_window;
    /// The frame that was last passed to Show(). FinishShowing() sends it to the window.
    WindowPicture m_picture;
    /// A GLsync that is signalled when the driver has drawn the frame in `m_picture`. Null if no frame waits
    /// for FinishShowing().
    void* m_drawnFence = nullptr;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    /// True from when FinishShowing() has copied a frame to `m_pixels` until `m_thread` has sent it.
    bool m_hasFrame = false;
    /// Tells `m_thread` to end.
    bool m_isStopping = false;
    /// The pixels that are being sent. Only `m_thread` may use them while `m_hasFrame` is true.
    std::vector<std::byte> m_pixels;
    int m_width = 0, m_height = 0;
    std::thread m_thread;
};

}  // namespace engine
