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

void Presenter::Show(const WindowPicture& picture) {
    m_picture = picture;
    m_drawn = gl.FenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    // Without this, the driver wouldn't begin to draw.
    gl.Flush();
}

void Presenter::FinishShowing() {
    if (!m_drawn) return;
    gl.DeleteSync(static_cast<GLsync>(m_drawn));
    m_drawn = nullptr;
    // Skip this frame if the previous one is still being sent, which means that the display is slow.
    if (IsSending()) return;

    m_width = m_picture.width;
    m_height = m_picture.height;
    m_pixels.resize(static_cast<size_t>(m_width) * static_cast<size_t>(m_height) * 4);
    // Draw the world and the UI into the framebuffer that is read next.
    m_picture.combine();
    gl.ReadPixels(0, 0, m_width, m_height, GL_RGBA, GL_UNSIGNED_BYTE, m_pixels.data());

    // Wake up the thread, which sends the pixels.
    {
        std::lock_guard lock(m_mutex);
        m_hasFrame = true;
    }
    m_changed.notify_all();
}

bool Presenter::IsFramePending() {
    // Ask the driver without waiting.
    const bool isDrawn =
        m_drawn && gl.ClientWaitSync(static_cast<GLsync>(m_drawn), 0, /*timeout=*/0) != GL_TIMEOUT_EXPIRED;
    if (isDrawn) FinishShowing();
    return m_drawn || IsSending();
}

bool Presenter::IsSending() {
    std::lock_guard lock(m_mutex);
    return m_hasFrame;
}

void Presenter::Run() {
    std::unique_lock lock(m_mutex);
    while (true) {
        m_changed.wait(lock, [this] { return m_isStopping || m_hasFrame; });
        if (m_isStopping) break;
        // Unlock the mutex meanwhile, because the main thread calls IsSending().
        lock.unlock();
        m_window->ShowPixels(m_pixels.data(), m_width, m_height);
        lock.lock();
        m_hasFrame = false;
    }
}

}  // namespace engine
