#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/XWindow.h"

namespace engine {

/// Brings pictures to a window of X, for drivers that draw on the processor.
///
/// Only the main thread uses the driver: two at once may end the process. A picture can't be put together
/// before all its parts are drawn, and meanwhile the main thread begins the next one: so each is passed on a
/// little later. Its pixels are copied from the driver, and a thread of this class sends them to the window.
class Presenter {
public:
    explicit Presenter(std::unique_ptr<XWindow> window);
    ~Presenter();

    /// See GpuContext.
    void Show(const WindowPicture& picture);
    void PassOn();
    bool Busy();

private:
    bool Sends();
    void Run();

    std::unique_ptr<XWindow> m_window;
    /// The last one, until it is passed on.
    WindowPicture m_picture;
    /// A GLsync, passed once its parts are drawn.
    void* m_drawn = nullptr;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_sends = false, m_stops = false;
    /// The other thread's while it sends them.
    std::vector<std::byte> m_pixels;
    int m_width = 0, m_height = 0;
    std::thread m_thread;
};

}  // namespace engine
