#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

struct SDL_Window;

namespace engine {

/// A frame for the window; see GpuContext::Show().
struct WindowPicture {
    int width = 0, height = 0;
    /// The framebuffer that contains the frame. Only used if GpuContext::DrawsUiSeparately() is false.
    uint32_t framebuffer = 0;
    /// Draws the world and the UI into one framebuffer and leaves it bound. The pixels are for the window:
    /// top row first, and blue before red. Only used if GpuContext::DrawsUiSeparately() is true.
    void (*combine)() = nullptr;
};

/// The OpenGL context, either with a window or without any display. There is one for the whole process. It
/// belongs to the main thread and exists until the process ends.
class GpuContext {
public:
    /// WithWindow() and WithoutDisplay() create the context. If that fails, they throw a runtime_error that
    /// says what is missing. `icon`: path of an image file. If it can't be read, the window has the system's
    /// icon.
    static std::unique_ptr<GpuContext> WithWindow(int width, int height, const std::string& title,
                                                  const std::string& icon);
    static std::unique_ptr<GpuContext> WithoutDisplay();
    virtual ~GpuContext() = default;

    /// Returns null if the context has no window.
    virtual SDL_Window* Window() const { return nullptr; }
    /// Returns true if the user can see the window. Returns false if it's minimised, hidden or gone, or if
    /// there is no window.
    virtual bool IsWindowVisible() const { return false; }
    virtual void WindowSize(int& width, int& height) const { width = height = 0; }
    /// Returns true if the world and the UI are drawn into separate textures, which are combined when the
    /// frame is sent to the window.
    virtual bool DrawsUiSeparately() const { return false; }
    /// Shows a frame in the window. May return before the frame is visible, so call FinishShowing() before
    /// you change the textures that the frame consists of.
    virtual void Show(const WindowPicture&) {}
    /// Sends the frame that was last passed to Show() to the window, if that hasn't happened yet. Blocks
    /// until the driver has drawn this frame. Skips the frame if an earlier one is still being sent.
    virtual void FinishShowing() {}
    /// Returns true until the frame that was last passed to Show() has reached the window. Also sends the
    /// frame there, as soon as the driver has finished drawing it.
    virtual bool IsFramePending() { return false; }

    /// Receives each error that the driver reports. Without a handler, errors are logged.
    ///
    /// If there is no display, the handler is called before the faulty OpenGL call returns. For a window, it
    /// may be called later and on another thread.
    using ErrorHandler = std::function<void(const std::string& message)>;
    static void SetErrorHandler(ErrorHandler handler);

protected:
    /// Loads the OpenGL functions, and reads the driver's limits. Throws if the driver lacks something that
    /// the engine needs. `find` returns the address of an OpenGL function.
    static void InitOpenGl(void* (*find)(const char* name));
};

/// Limits of the graphics card, and how drawing adapts to software renderers.
struct GpuLimits {
    int uniformAlignment = 256;
    int samples = 4;
    /// Maximum anisotropy for filtering textures. 1 if there is no such filter.
    float anisotropy = 1;
    /// Number of triangles after which the driver is told to begin drawing them. 0 leaves that to the driver.
    uint32_t trianglesPerFlush = 0;
    /// True to use deferred shading: the light is calculated once for each pixel, after the opaque objects
    /// are drawn. Objects that use it are drawn before all others, whatever their queue is. Frames in which a
    /// render pass draws before the opaque objects don't use deferred shading.
    bool deferredShading = false;
    /// True if changing a texture has to wait for everything that is still being drawn with it.
    bool waitsForTextures = false;
    /// The shadows of distant objects are drawn at least once in this number of frames, and reused in
    /// between. 1 draws them anew in each frame.
    int farShadowFrames = 1;
};
const GpuLimits& Limits();
/// Adapts the limits to software rendering, where speed matters more than quality. Only for windows, which
/// need many frames per second.
void AdaptToSoftwareRendering();
/// Turns deferred shading on or off, without changing the other limits. For tests, which check that frames
/// look the same in both cases.
void SetDeferredShading(bool on);

enum class GpuObject : uint8_t { Buffer, Texture, Framebuffer, Renderbuffer, VertexArray, Program };
/// Frees an OpenGL object later, on the main thread. Can be called from any thread, because assets can be
/// destroyed on any thread.
void DiscardGpuObject(GpuObject kind, uint32_t name);
void FreeDiscardedGpuObjects();

}  // namespace engine
