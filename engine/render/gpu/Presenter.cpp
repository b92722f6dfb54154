#include "engine/render/gpu/Presenter.h"

#include <utility>

#include "engine/render/gpu/Functions.h"

namespace engine {

Presenter::Presenter(SDL_Window* window, SDL_GLContext context)
    : m_window(window), m_context(context), m_thread([this] { Run(); }) {}

Presenter::~Presenter() {
    {
        std::lock_guard lock(m_mutex);
        m_stops = true;
    }
    m_changed.notify_all();
    m_thread.join();
}

void Presenter::Show(const WindowPicture& picture) {
    const GLsync filled = gl.FenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    // Else the other thread would wait for what the driver hasn't begun.
    gl.Flush();
    {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_next.front == 0; });
        m_next = picture;
        m_filled = filled;
    }
    m_changed.notify_all();
}

void Presenter::Wait() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_next.front == 0 && !m_busy; });
}

bool Presenter::Busy() {
    std::lock_guard lock(m_mutex);
    return m_next.front != 0 || m_busy;
}

void Presenter::Run() {
    SDL_GL_MakeCurrent(m_window, m_context);
    SDL_GL_SetSwapInterval(0);
    uint32_t framebuffer = 0, vertexArray = 0;
    gl.GenFramebuffers(1, &framebuffer);
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    gl.GenVertexArrays(1, &vertexArray);
    gl.BindVertexArray(vertexArray);
    std::unique_lock lock(m_mutex);
    while (true) {
        m_changed.wait(lock, [this] { return m_stops || m_next.front != 0; });
        if (m_stops) break;
        const WindowPicture picture = std::exchange(m_next, {});
        const auto filled = static_cast<GLsync>(m_filled);
        m_busy = true;
        lock.unlock();
        m_changed.notify_all();
        gl.ClientWaitSync(filled, 0, GL_TIMEOUT_IGNORED);
        gl.DeleteSync(filled);
        Draw(picture);
        SDL_GL_SwapWindow(m_window);
        lock.lock();
        m_busy = false;
        m_changed.notify_all();
    }
    SDL_GL_MakeCurrent(m_window, nullptr);
}

/// Fills the window, which may have another size by now.
void Presenter::Draw(const WindowPicture& picture) const {
    int width = 0, height = 0;
    SDL_GL_GetDrawableSize(m_window, &width, &height);
    if (picture.world == 0) {
        gl.FramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, picture.front, 0);
        gl.BlitFramebuffer(0, 0, picture.width, picture.height, 0, 0, width, height, GL_COLOR_BUFFER_BIT,
                           GL_NEAREST);
        gl.FramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, 0, 0);
        return;
    }
    const auto bind = [](int unit, uint32_t texture) {
        gl.ActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(unit));
        gl.BindTexture(GL_TEXTURE_2D, texture);
    };
    bind(picture.join.worldUnit, picture.world);
    bind(picture.join.frontUnit, picture.front);
    gl.UseProgram(picture.join.name);
    gl.Viewport(0, 0, width, height);
    gl.DrawArrays(GL_TRIANGLES, 0, 3);
    bind(picture.join.worldUnit, 0);
    bind(picture.join.frontUnit, 0);
}

}  // namespace engine
