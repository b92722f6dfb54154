#include "engine/render/gpu/Context.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <SDL2/SDL.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <stdexcept>
#include <vector>

#include "engine/base/Log.h"
#include "engine/base/WorkPool.h"
#include "engine/device/Files.h"
#include "engine/render/Pixels.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"
#include "engine/render/gpu/Presenter.h"

namespace engine {

namespace {

GpuLimits g_limits;
GpuContext::ErrorHandler g_errorHandler;

struct Discarded {
    GpuObject kind;
    uint32_t name;
};
std::mutex g_discardedMutex;
std::vector<Discarded> g_discarded;

/// Reports errors of the driver, except those of shader compilers, which are in the shader's log.
void GL_APIENTRY OnMessage(GLenum source, GLenum, GLuint, GLenum, GLsizei length, const GLchar* text,
                           const void*) {
    if (source == GL_DEBUG_SOURCE_SHADER_COMPILER) return;
    const std::string message(text, length < 0 ? std::strlen(text) : static_cast<size_t>(length));
    if (g_errorHandler)
        g_errorHandler(message);
    else
        LogError("Error from the graphics driver: {0}", message);
}

/// Returns a limit or another number of the driver.
int GetInteger(GLenum name) {
    GLint value = 0;
    gl.GetIntegerv(name, &value);
    return value;
}

/// An OpenGL context without a window system, which can only draw into textures.
class DisplaylessContext final : public GpuContext {
public:
    DisplaylessContext() {
        const auto getDisplay =
            reinterpret_cast<PFNEGLGETPLATFORMDISPLAYPROC>(eglGetProcAddress("eglGetPlatformDisplay"));
        if (!getDisplay) throw std::runtime_error("EGL 1.5 is missing");
        m_display = getDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);

        if (!MakeContext()) {
            // The graphics card may be too old. Try software rendering, as WindowContext does.
            eglTerminate(m_display);
            setenv("LIBGL_ALWAYS_SOFTWARE", "1", /*overwrite=*/0);
            if (!MakeContext()) throw std::runtime_error("The graphics driver doesn't support OpenGL ES 3.2");
            LogWarning("The graphics card doesn't support OpenGL ES 3.2, so the client renders in software");
        }

        InitOpenGl([](const char* name) { return reinterpret_cast<void*>(eglGetProcAddress(name)); });
        // Report errors during the faulty call, so that tests can tell which one it was. WindowContext
        // doesn't do this, because the driver then couldn't work on another thread.
        gl.Enable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
    }

private:
    /// Creates the context and makes it the current one. Returns false if the driver doesn't support OpenGL
    /// ES 3.2.
    bool MakeContext() {
        if (m_display == EGL_NO_DISPLAY || !eglInitialize(m_display, nullptr, nullptr))
            throw std::runtime_error(
                "EGL can't draw without a display: EGL_MESA_platform_surfaceless is missing");
        eglBindAPI(EGL_OPENGL_ES_API);

        // The context draws into textures only, so it needs no type of surface.
        const EGLint requirements[] = {EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_SURFACE_TYPE, 0,
                                       EGL_NONE};
        EGLConfig config = nullptr;
        EGLint count = 0;
        eglChooseConfig(m_display, requirements, &config, 1, &count);

        // Drivers may report errors only in a debug context; see OnMessage().
        const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION,
                                  3,
                                  EGL_CONTEXT_MINOR_VERSION,
                                  2,
                                  EGL_CONTEXT_OPENGL_DEBUG,
                                  EGL_TRUE,
                                  EGL_NONE};
        if (count > 0) m_context = eglCreateContext(m_display, config, EGL_NO_CONTEXT, version);
        return m_context != EGL_NO_CONTEXT &&
               eglMakeCurrent(m_display, EGL_NO_SURFACE, EGL_NO_SURFACE, m_context);
    }

    EGLDisplay m_display = EGL_NO_DISPLAY;
    EGLContext m_context = EGL_NO_CONTEXT;
};

/// Sets the window's icon. If the file can't be read, logs that and keeps the system's icon.
void SetIcon(SDL_Window* window, const std::string& file) {
    CatchAndLog(file, [&] {
        const DecodedPicture icon = DecodePicture(files::Read(file));
        const int stride = icon.width * 4;
        std::vector<std::byte> pixels(icon.pixels.size());
        // Decoded pictures begin with the bottom row, but SDL expects the top row first.
        CopyUpright(icon.pixels.data(), icon.width, icon.height, static_cast<size_t>(stride),
                    {.flipped = true}, pixels.data());
        constexpr int BitsPerPixel = 32;
        SDL_Surface* const surface = SDL_CreateRGBSurfaceWithFormatFrom(
            pixels.data(), icon.width, icon.height, BitsPerPixel, stride, SDL_PIXELFORMAT_RGBA32);
        SDL_SetWindowIcon(window, surface);
        SDL_FreeSurface(surface);
    });
}

class WindowContext final : public GpuContext {
public:
    WindowContext(int width, int height, const std::string& title, const std::string& icon) {
        InitVideo();
        MakeWindowOrFallBack(width, height, title);
        SetIcon(m_window, icon);
        SDL_GL_SetSwapInterval(1);  // wait for the screen's refresh
        XWindow::SetErrorHandlers(m_window);
        InitOpenGl(&SDL_GL_GetProcAddress);

        const std::string renderer = reinterpret_cast<const char*>(gl.GetString(GL_RENDERER));
        const bool isSoftware = renderer.starts_with("llvmpipe") || renderer.starts_with("softpipe");
        if (!isSoftware) return;
        // A Presenter sends frames to an X11 window while the driver draws the next one.
        if (auto window = XWindow::FromSdlWindow(m_window))
            m_presenter = std::make_unique<Presenter>(std::move(window));
        AdaptToSoftwareRendering();
    }

    SDL_Window* Window() const override { return m_window; }
    bool IsWindowVisible() const override {
        // Don't draw after the display is gone, because drivers would then end the process or hang.
        return !XWindow::IsDisplayGone() &&
               !(SDL_GetWindowFlags(m_window) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_HIDDEN));
    }
    void WindowSize(int& width, int& height) const override {
        SDL_GL_GetDrawableSize(m_window, &width, &height);
    }
    void Show(const WindowPicture& picture) override {
        if (m_presenter) {
            m_presenter->Show(picture);
            return;
        }
        constexpr GLuint WindowFramebuffer = 0;
        gl.BindFramebuffer(GL_READ_FRAMEBUFFER, picture.framebuffer);
        gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, WindowFramebuffer);
        gl.BlitFramebuffer(0, 0, picture.width, picture.height, 0, 0, picture.width, picture.height,
                           GL_COLOR_BUFFER_BIT, GL_NEAREST);
        SDL_GL_SwapWindow(m_window);
    }
    bool DrawsUiSeparately() const override { return m_presenter != nullptr; }
    void FinishShowing() override {
        if (m_presenter) m_presenter->FinishShowing();
    }
    bool IsFramePending() override { return m_presenter && m_presenter->IsFramePending(); }

private:
    /// Starts SDL's video system. Throws if there is no display.
    static void InitVideo() {
        SDL_SetHint(SDL_HINT_OPENGL_ES_DRIVER, "1");
        SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");
        // Don't try Wayland if XDG_RUNTIME_DIR isn't set: its library would print an error to the terminal.
        if (!std::getenv("XDG_RUNTIME_DIR")) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,kmsdrm,offscreen");
        if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0)
            throw std::runtime_error(std::string("No display for a window: ") + SDL_GetError());

        // If there is no display, SDL creates an invisible window instead of failing.
        const std::string driver = SDL_GetCurrentVideoDriver();
        if (driver == "offscreen" || driver == "dummy")
            throw std::runtime_error("There is no display for a window; --headless runs without one");
    }

    /// Creates the window, with software rendering if the graphics card is too old. Throws if that fails too.
    void MakeWindowOrFallBack(int width, int height, const std::string& title) {
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 2);
        const std::string reason = MakeWindow(width, height, title);
        if (m_context) return;

        // The graphics card may be too old. Try software rendering, if the driver has that.
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", /*overwrite=*/0);
        MakeWindow(width, height, title);
        if (!m_context) throw std::runtime_error("Can't create a window with OpenGL ES 3.2: " + reason);
        LogWarning("The graphics card doesn't support OpenGL ES 3.2, so the client renders in software: {0}",
                   reason);
    }

    /// Creates the window and its OpenGL context, and returns an empty text. If that fails, creates neither
    /// and returns the reason.
    std::string MakeWindow(int width, int height, const std::string& title) {
        m_window =
            SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                             SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
        // Without a minimum size, users could shrink the window until they can't find it any more.
        if (m_window) SDL_SetWindowMinimumSize(m_window, 160, 90);
        if (m_window) m_context = SDL_GL_CreateContext(m_window);
        if (m_context) return "";

        // Copy the reason before the next call to SDL replaces it.
        const std::string reason = SDL_GetError();
        if (m_window) SDL_DestroyWindow(m_window);
        return reason;
    }

    SDL_Window* m_window = nullptr;
    SDL_GLContext m_context = nullptr;
    std::unique_ptr<Presenter> m_presenter;
};

}  // namespace

std::unique_ptr<GpuContext> GpuContext::WithWindow(int width, int height, const std::string& title,
                                                   const std::string& icon) {
    return std::make_unique<WindowContext>(width, height, title, icon);
}

std::unique_ptr<GpuContext> GpuContext::WithoutDisplay() { return std::make_unique<DisplaylessContext>(); }

void GpuContext::SetErrorHandler(ErrorHandler handler) { g_errorHandler = std::move(handler); }

void GpuContext::InitOpenGl(void* (*find)(const char* name)) {
    gl.Load(find);

    gl.Enable(GL_DEBUG_OUTPUT);
    // Turn off all messages except errors, or the driver would waste time on texts that nobody reads.
    gl.DebugMessageControl(GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, 0, nullptr, GL_FALSE);
    gl.DebugMessageControl(GL_DONT_CARE, GL_DEBUG_TYPE_ERROR, GL_DONT_CARE, 0, nullptr, GL_TRUE);
    gl.DebugMessageCallback(&OnMessage, nullptr);

    // FrameData counts in units of 16 bytes, the size of a Vector4.
    g_limits.uniformAlignment = std::max(16, GetInteger(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT));
    g_limits.samples = GetInteger(GL_MAX_SAMPLES);
    for (int i = 0; i < GetInteger(GL_NUM_EXTENSIONS); ++i) {
        const auto* extension =
            reinterpret_cast<const char*>(gl.GetStringi(GL_EXTENSIONS, static_cast<GLuint>(i)));
        if (std::strcmp(extension, "GL_EXT_texture_filter_anisotropic") == 0) g_limits.anisotropy = 8;
    }
    if (GetInteger(GL_MAX_VERTEX_ATTRIBS) < 16 || GetInteger(GL_MAX_UNIFORM_BLOCK_SIZE) < 16384)
        throw std::runtime_error(
            "The graphics driver has fewer vertex attributes or uniforms than OpenGL ES 3.2 requires");
}

const GpuLimits& Limits() { return g_limits; }

#ifdef __GLIBC__
/// Makes the heap grow before it's needed. The first frames of a scene take hundreds of megabytes, and the
/// system provides new memory page by page when it's first touched. That would take longer than drawing the
/// frames, so another thread touches the pages in advance.
///
/// The blocks are allocated on the main thread, because the driver allocates from that thread's heap.
static void PrefaultHeap() {
    // Smaller than the M_MMAP_THRESHOLD that AdaptToSoftwareRendering() sets, so that the blocks come from
    // the heap.
    constexpr size_t Block = 30 << 20, Count = 11, Page = 4096;
    // Do nothing if there is little free memory.
    const auto freeMemory = static_cast<size_t>(std::max(sysconf(_SC_AVPHYS_PAGES), 0L)) * Page;
    if (freeMemory < 3 * Block * Count) return;

    std::vector<std::byte*> blocks(Count);
    for (std::byte*& block : blocks) block = static_cast<std::byte*>(std::malloc(Block));
    WorkPool::Shared().Run([blocks] {
        for (std::byte* block : blocks) {
            if (!block) continue;
            std::byte* const firstPage = block + Page - reinterpret_cast<uintptr_t>(block) % Page;
            madvise(firstPage, Block - Page, MADV_HUGEPAGE);
            // Write one byte to each page. Without `volatile`, the compiler could leave this out.
            for (size_t offset = 0; offset < Block - Page; offset += Page)
                *const_cast<volatile std::byte*>(firstPage + offset) = std::byte();
            std::free(block);
        }
    });
}
#endif

void SetDeferredShading(bool on) { g_limits.deferredShading = on; }

void AdaptToSoftwareRendering() {
    g_limits.samples = 1;
    // Don't use anisotropic filtering: a software renderer would take minutes for paving that is seen at a
    // flat angle.
    g_limits.anisotropy = 1;
    // A software renderer only begins to draw when the commands are flushed. Flush them often, so that it
    // draws while the next draw calls are being prepared.
    g_limits.trianglesPerFlush = 50'000;
    // A software renderer finishes all drawing with a texture before the texture can change.
    g_limits.waitsForTextures = true;
    // Calculate the light only once for each pixel.
    SetDeferredShading(true);
    // Draw the shadows of distant objects at least in every third frame, and reuse them in between.
    g_limits.farShadowFrames = 3;
#ifdef __GLIBC__
    // Each frame allocates and frees many megabytes. Keep the freed memory in the process: getting it back
    // from the system page by page would take half of each frame's time.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 512 << 20);
    PrefaultHeap();
#endif
}

void DiscardGpuObject(GpuObject kind, uint32_t name) {
    if (name == 0) return;
    std::lock_guard lock(g_discardedMutex);
    g_discarded.push_back({kind, name});
}

/// Frees the objects that were passed to DiscardGpuObject().
void FreeDiscardedGpuObjects() {
    std::lock_guard lock(g_discardedMutex);
    if (g_discarded.empty()) return;
    for (const auto& [kind, name] : g_discarded) {
        switch (kind) {
            case GpuObject::Buffer:
                gl.DeleteBuffers(1, &name);
                break;
            case GpuObject::Texture:
                gl.DeleteTextures(1, &name);
                break;
            case GpuObject::Framebuffer:
                gl.DeleteFramebuffers(1, &name);
                break;
            case GpuObject::Renderbuffer:
                gl.DeleteRenderbuffers(1, &name);
                break;
            case GpuObject::VertexArray:
                gl.DeleteVertexArrays(1, &name);
                break;
            case GpuObject::Program:
                gl.DeleteProgram(name);
                break;
        }
    }
    g_discarded.clear();
    // New objects may get the names of the freed ones, and `gpuState` would think that they're bound already.
    gpuState.Invalidate();
}

}  // namespace engine
