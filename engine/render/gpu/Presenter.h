#pragma once

#include <SDL2/SDL.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "engine/render/gpu/Context.h"

namespace engine {

/// Brings finished pictures to a window on a thread of its own.
///
/// For drivers that draw on the processor: there, copying a picture takes long, and has to wait for its last
/// pixels. Meanwhile the main thread begins the next one.
class Presenter {
public:
    /// `context` belongs to the window, shares its textures with the main thread's, and is taken over.
    Presenter(SDL_Window* window, SDL_GLContext context);
    ~Presenter();

    /// What the main thread has drawn until now. Waits only while another one waits to be shown: so the
    /// textures have to stay as they are until the call after the next one, or Wait().
    void Show(const WindowPicture& picture);
    /// Until the last picture stands in the window.
    void Wait();
    /// Whether it isn't there yet.
    bool Busy();

private:
    void Run();
    void Draw(const WindowPicture& picture) const;

    SDL_Window* m_window;
    SDL_GLContext m_context;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    /// Without a texture there is nothing to show.
    WindowPicture m_next;
    /// Passed once its textures are filled.
    void* m_filled = nullptr;
    /// Whether one is being shown.
    bool m_busy = false, m_stops = false;
    std::thread m_thread;
};

}  // namespace engine
