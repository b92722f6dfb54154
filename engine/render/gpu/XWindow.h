#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct SDL_Window;
struct xcb_connection_t;

namespace engine {

/// A window of X as a place for pixels, over a connection of its own: so one other thread may fill it while
/// the main one reads events.
class XWindow {
public:
    /// None where windows aren't X's, or a second connection isn't to be had.
    static std::unique_ptr<XWindow> Of(SDL_Window* window);
    ~XWindow();

    /// The top row first; of each pixel's four bytes blue, green and red. Returns once they stand in the
    /// window, or its display is gone.
    void Put(const std::byte* pixels, int width, int height);

    /// From here on the end of the display or of the window is as if the user had closed it, and an error of
    /// X changes nothing; else each would end the process.
    static void QuitWithDisplay(SDL_Window* window);
    static bool IsDisplayGone();

private:
    XWindow(xcb_connection_t* connection, uint32_t window, uint8_t depth, uint32_t format);

    xcb_connection_t* m_connection;
    uint32_t m_window, m_context;
    uint8_t m_depth;
    /// How the window lays out pixels, as the library numbers it; and the last ones, where Put() gets others.
    uint32_t m_format;
    std::vector<std::byte> m_converted;
};

}  // namespace engine
