#include "engine/render/gpu/XWindow.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "engine/base/Log.h"
#include "engine/base/Text.h"

namespace engine {

namespace {

bool g_displayGone = false;

/// Returns the X11 display of a window, and sets `id` to the window's X11 ID. Returns null for other window
/// systems.
Display* DisplayOf(SDL_Window* window, Window& id) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return nullptr;
    id = info.info.x11.window;
    return info.info.x11.display;
}

/// Makes the client quit, as if the user had closed the window. The result has no meaning: handlers for X11
/// errors must return an int, which X11 ignores.
int PushQuitEvent() {
    SDL_Event quit{.type = SDL_QUIT};
    return SDL_PushEvent(&quit);
}

}  // namespace

std::unique_ptr<XWindow> XWindow::FromSdlWindow(SDL_Window* window) {
    Window id = 0;
    Display* const display = DisplayOf(window, id);
    XWindowAttributes attributes;
    if (!display || !XGetWindowAttributes(display, id, &attributes)) return nullptr;

    // With ten bits per colour, declare the other two bits as alpha: SDL doesn't know such a format without
    // alpha.
    const Visual& visual = *attributes.visual;
    const uint32_t alphaMask = attributes.depth == 30 ? 0xC0000000u : 0;
    const int bitsPerPixel = attributes.depth > 16 ? 32 : 16;
    const uint32_t sdlFormat = SDL_MasksToPixelFormatEnum(
        bitsPerPixel, static_cast<uint32_t>(visual.red_mask), static_cast<uint32_t>(visual.green_mask),
        static_cast<uint32_t>(visual.blue_mask), alphaMask);

    xcb_connection_t* const connection = xcb_connect(DisplayString(display), nullptr);
    if (sdlFormat == SDL_PIXELFORMAT_UNKNOWN || xcb_connection_has_error(connection)) {
        xcb_disconnect(connection);
        return nullptr;
    }
    return std::unique_ptr<XWindow>(new XWindow(connection, static_cast<uint32_t>(id),
                                                static_cast<uint8_t>(attributes.depth), sdlFormat));
}

XWindow::XWindow(xcb_connection_t* connection, uint32_t window, uint8_t depth, uint32_t sdlFormat)
    : m_connection(connection),
      m_window(window),
      m_graphicsContext(xcb_generate_id(connection)),
      m_depth(depth),
      m_sdlFormat(sdlFormat) {
    xcb_create_gc(m_connection, m_graphicsContext, m_window, 0, nullptr);
}

XWindow::~XWindow() { xcb_disconnect(m_connection); }

void XWindow::ShowPixels(const std::byte* pixels, int width, int height) {
    // Convert the pixels if the window has another format. SDL's name for that of `pixels` is RGB888.
    int rowBytes = width * 4;
    if (m_sdlFormat != SDL_PIXELFORMAT_RGB888) {
        // Each row must begin at a multiple of four bytes.
        rowBytes = (width * static_cast<int>(SDL_BYTESPERPIXEL(m_sdlFormat)) + 3) / 4 * 4;
        m_converted.resize(static_cast<size_t>(rowBytes) * static_cast<size_t>(height));
        SDL_ConvertPixels(width, height, SDL_PIXELFORMAT_RGB888, pixels, width * 4, m_sdlFormat,
                          m_converted.data(), rowBytes);
        pixels = m_converted.data();
    }

    // Send large frames in several requests, because the display limits the length of a request. The limit is
    // in words of four bytes, and includes the header.
    const auto mostWords = static_cast<int>(std::min(xcb_get_maximum_request_length(m_connection), 1u << 24));
    constexpr int WordsForHeader = 16;
    const int mostRows = std::max((mostWords - WordsForHeader) / (rowBytes / 4), 1);
    for (int y = 0; y < height; y += mostRows) {
        const int rows = std::min(mostRows, height - y), bytes = rows * rowBytes;
        xcb_put_image(m_connection, XCB_IMAGE_FORMAT_Z_PIXMAP, m_window, m_graphicsContext,
                      static_cast<uint16_t>(width), static_cast<uint16_t>(rows), 0, static_cast<int16_t>(y),
                      0, m_depth, static_cast<uint32_t>(bytes), reinterpret_cast<const uint8_t*>(pixels));
        pixels += bytes;
    }

    // Wait until the display has handled the pixels. It handles requests in their order, so send one that has
    // a reply, and wait for the reply.
    std::free(xcb_get_input_focus_reply(m_connection, xcb_get_input_focus(m_connection), nullptr));
}

bool XWindow::IsDisplayGone() { return g_displayGone; }

void XWindow::SetErrorHandlers(SDL_Window* window) {
    // Static, because X11's handlers are plain functions, which can't capture anything.
    static Window id = 0;
    Display* const display = DisplayOf(window, id);
    if (!display) return;

    XSetIOErrorHandler([](Display*) {
        g_displayGone = true;
        std::fputs("The connection to the X server is lost, so the client quits\n", stderr);
        return PushQuitEvent();
    });
    // X11 calls this exit handler after the I/O error handler above. The default one would end the process.
    XSetIOErrorExitHandler(
        display, [](Display*, void*) {}, nullptr);

    // The default handler ends the process at every error. Some errors are harmless: a program that has asked
    // for copied text may be gone before it gets the reply.
    XSetErrorHandler([](Display*, XErrorEvent* error) {
        LogWarning(Format("The X server rejected the request {0} with the error {1}",
                          int{error->request_code}, int{error->error_code}));
        const bool isWindowGone = error->error_code == BadWindow && error->resourceid == id;
        return isWindowGone ? PushQuitEvent() : 0;
    });
}

}  // namespace engine
