#include "engine/render/gpu/Presenter.h"

#include <utility>

#include "engine/render/gpu/Functions.h"

namespace engine {

Presenter::Presenter(std::unique_ptr<XWindow> window)
    : m_window(std::move(window)), m_thread([this] { Run(); }) {}

Presenter::~Presenter() {
    {
        std::lock_guard lock(m_mutex);
        m_isStopping = true;
    }
    m_changed.notify_all();
    m_thread.join();
}

/// Only remembers the frame. FinishShowing() sends it to the window when the driver has drawn it.
void Presenter::Show(const WindowPicture& picture) {
    m_picture = picture;
    // The driver signals this fence when it has finished all commands so far.
    m_drawnFence = gl.FenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    // Without this, the driver wouldn't begin to draw.
    gl.Flush();
}

/// Copies the frame from Show() and lets a thread send it to the window. Blocks until the driver has drawn
/// it.
void Presenter::FinishShowing() {
    if (!m_drawnFence) return;
    // Only IsFramePending() needs the fence: ReadPixels() waits for the driver by itself.
    gl.DeleteSync(static_cast<GLsync>(m_drawnFence));
    m_drawnFence = nullptr;
    // Skip this frame if the previous one is still being sent, which means that the display is slow.
    if (IsSending()) return;

    m_width = m_picture.width;
    m_height = m_picture.height;
    m_pixels.resize(static_cast<size_t>(m_width) * static_cast<size_t>(m_height) * 4);
    // combine() draws the world and the UI into one framebuffer, and leaves it bound for ReadPixels().
    m_picture.combine();
    gl.ReadPixels(0, 0, m_width, m_height, GL_RGBA, GL_UNSIGNED_BYTE, m_pixels.data());

    // Wake up the thread, which sends the pixels.
    {
        std::lock_guard lock(m_mutex);
        m_hasFrame = true;
    }
    m_changed.notify_all();
}

/// Returns true until the frame from Show() has reached the window. Sends it there once the driver has drawn
/// it.
bool Presenter::IsFramePending() {
    // Ask the driver whether it has drawn the frame, without waiting for that.
    const bool isDrawn = m_drawnFence && gl.ClientWaitSync(static_cast<GLsync>(m_drawnFence), 0,
                                                           /*timeout=*/0) != GL_TIMEOUT_EXPIRED;
    if (isDrawn) FinishShowing();
    return m_drawnFence || IsSending();
}

bool Presenter::IsSending() {
    std::lock_guard lock(m_mutex);
    return m_hasFrame;
}

/// Sends frames to the window on the Presenter's own thread, until `m_isStopping` is true.
void Presenter::Run() {
    std::unique_lock lock(m_mutex);
    while (true) {
        m_changed.wait(lock, [this] { return m_isStopping || m_hasFrame; });
        if (m_isStopping) break;
        // Unlock the mutex while the frame is sent, or IsSending() would block the main thread.
        lock.unlock();
        m_window->ShowPixels(m_pixels.data(), m_width, m_height);
        lock.lock();
        m_hasFrame = false;
    }
}

}  // namespace engine
