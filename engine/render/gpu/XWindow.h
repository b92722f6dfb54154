#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct SDL_Window;
struct xcb_connection_t;

namespace engine {

/// An X11 window to copy pixels into. It has its own connection to the display, so that another thread can
/// copy pixels while the main thread reads events.
class XWindow {
public:
    /// Returns null if this isn't an X11 window, SDL doesn't know its pixel format, or a second connection
    /// isn't possible.
    static std::unique_ptr<XWindow> FromSdlWindow(SDL_Window* window);
    ~XWindow();

    /// Copies pixels to the window, beginning with the top row. Each pixel has four bytes: blue, green, red,
    /// and one that isn't used. Returns when the pixels are in the window, or when the display is gone.
    void ShowPixels(const std::byte* pixels, int width, int height);

    /// Sets handlers for X11 errors, which would otherwise end the process. If the display or the window is
    /// gone, the effect is the same as if the user had closed the window. Other errors are only logged.
    static void SetErrorHandlers(SDL_Window* window);
    static bool IsDisplayGone();

private:
    XWindow(xcb_connection_t* connection, uint32_t window, uint8_t depth, uint32_t sdlFormat);

    xcb_connection_t* m_connection;
    /// X11's IDs of the window and of the graphics context that copies pixels into it.
    uint32_t m_window, m_graphicsContext;
    /// Number of bits of a colour.
    uint8_t m_depth;
    /// `m_sdlFormat`: the window's pixel format, as SDL numbers it. `m_converted`: the last pixels that
    /// ShowPixels() had to convert to that format.
    uint32_t m_sdlFormat;
    std::vector<std::byte> m_converted;
};

}  // namespace engine
