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

/// Returns the X11 display of a window, and sets `number` to the window's X11 ID. Returns null for other
/// window systems.
Display* DisplayOf(SDL_Window* window, Window& number) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return nullptr;
    number = info.info.x11.window;
    return info.info.x11.display;
}

int PushQuitEvent() {
    SDL_Event quit{.type = SDL_QUIT};
    return SDL_PushEvent(&quit);
}

}  // namespace

std::unique_ptr<XWindow> XWindow::FromSdlWindow(SDL_Window* window) {
    Window number = 0;
    Display* const display = DisplayOf(window, number);
    XWindowAttributes found;
    if (!display || !XGetWindowAttributes(display, number, &found)) return nullptr;
    const Visual& colours = *found.visual;
    // With ten bits per colour, declare the other two bits as alpha: SDL doesn't know such a format without
    // alpha.
    const uint32_t format = SDL_MasksToPixelFormatEnum(
        found.depth > 16 ? 32 : 16, static_cast<uint32_t>(colours.red_mask),
        static_cast<uint32_t>(colours.green_mask), static_cast<uint32_t>(colours.blue_mask),
        found.depth == 30 ? 0xC0000000u : 0);
    xcb_connection_t* const connection = xcb_connect(DisplayString(display), nullptr);
    if (format == SDL_PIXELFORMAT_UNKNOWN || xcb_connection_has_error(connection)) {
        xcb_disconnect(connection);
        return nullptr;
    }
    return std::unique_ptr<XWindow>(
        new XWindow(connection, static_cast<uint32_t>(number), static_cast<uint8_t>(found.depth), format));
}

XWindow::XWindow(xcb_connection_t* connection, uint32_t window, uint8_t depth, uint32_t format)
    : m_connection(connection),
      m_window(window),
      m_context(xcb_generate_id(connection)),
      m_depth(depth),
      m_format(format) {
    xcb_create_gc(m_connection, m_context, m_window, 0, nullptr);
}

XWindow::~XWindow() { xcb_disconnect(m_connection); }

void XWindow::ShowPixels(const std::byte* pixels, int width, int height) {
    int pitch = width * 4;
    if (m_format != SDL_PIXELFORMAT_RGB888) {
        // Each row must begin at a multiple of four bytes.
        pitch = (width * static_cast<int>(SDL_BYTESPERPIXEL(m_format)) + 3) / 4 * 4;
        m_converted.resize(static_cast<size_t>(pitch) * static_cast<size_t>(height));
        SDL_ConvertPixels(width, height, SDL_PIXELFORMAT_RGB888, pixels, width * 4, m_format,
                          m_converted.data(), pitch);
        pixels = m_converted.data();
    }
    // Send large frames in several requests, because the display limits the length of a request. The limit is
    // in words of four bytes, and includes the header.
    const auto words = static_cast<int>(std::min(xcb_get_maximum_request_length(m_connection), 1u << 24));
    const int most = std::max((words - 16) / (pitch / 4), 1);
    for (int y = 0; y < height; y += most) {
        const int rows = std::min(most, height - y), bytes = rows * pitch;
        xcb_put_image(m_connection, XCB_IMAGE_FORMAT_Z_PIXMAP, m_window, m_context,
                      static_cast<uint16_t>(width), static_cast<uint16_t>(rows), 0, static_cast<int16_t>(y),
                      0, m_depth, static_cast<uint32_t>(bytes), reinterpret_cast<const uint8_t*>(pixels));
        pixels += bytes;
    }
    // Wait until the display has handled the pixels: send a request that has a reply, which only arrives
    // after that.
    std::free(xcb_get_input_focus_reply(m_connection, xcb_get_input_focus(m_connection), nullptr));
}

bool XWindow::IsDisplayGone() { return g_displayGone; }

void XWindow::SetErrorHandlers(SDL_Window* window) {
    static Window number = 0;
    Display* const display = DisplayOf(window, number);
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
        return error->error_code == BadWindow && error->resourceid == number ? PushQuitEvent() : 0;
    });
}

}  // namespace engine
