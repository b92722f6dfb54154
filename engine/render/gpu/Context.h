#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

struct SDL_Window;

namespace engine {

/// What a window shows.
struct WindowPicture {
    int width = 0, height = 0;
    /// Where it stands, unless JoinsPictures().
    uint32_t framebuffer = 0;
    /// Else this puts it together, in a framebuffer that stays bound: the top row first, and blue before red.
    void (*join)() = nullptr;
};

/// The connection to the graphics card: one for the process, on the main thread, until the process ends.
///
/// Has a window, or draws without a display.
class GpuContext {
public:
    /// Both throw a runtime_error that says what is missing. The icon is a picture file; without it, the
    /// window shows the system's.
    static std::unique_ptr<GpuContext> WithWindow(int width, int height, const std::string& title,
                                                  const std::string& icon);
    static std::unique_ptr<GpuContext> WithoutDisplay();
    virtual ~GpuContext() = default;

    /// None without a display.
    virtual SDL_Window* Window() const { return nullptr; }
    /// False while the window is minimised, too.
    virtual bool HasViewers() const { return false; }
    virtual void WindowSize(int& width, int& height) const { width = height = 0; }
    /// Whether the world and what stands before it come together on the way to the window.
    virtual bool JoinsPictures() const { return false; }
    /// May return before it is shown: then what it is made of has to stay as it is until PassOn().
    virtual void Show(const WindowPicture&) {}
    /// Puts the last picture together and sends it to the window, if that hasn't happened yet. Waits for the
    /// driver.
    virtual void PassOn() {}
    /// Whether the last picture isn't in the window yet. Passes it on as soon as nobody has to wait for that.
    virtual bool Busy() { return false; }

    /// Told of each error that the driver reports; at first they are logged. Without a display, it is told
    /// before the wrong call returns; else maybe later, and on another thread.
    using ErrorHandler = std::function<void(const std::string& message)>;
    static void SetErrorHandler(ErrorHandler handler);

protected:
    /// Loads the functions, and checks what the engine needs.
    static void Begin(void* (*find)(const char* name));
};

/// Limits of the graphics card.
struct GpuLimits {
    int uniformAlignment = 256;
    int samples = 4;
    /// Looks along a slanting surface; 1 when the card has no such filter.
    float anisotropy = 1;
    /// After so many triangles the driver is told to begin with them; 0 leaves that to the driver.
    uint32_t trianglesAtOnce = 0;
    /// Light is worked out once for each pixel, when all that is solid stands in the picture. So lit things
    /// come before others, whatever their queue says. Not where a pass draws before the solid things.
    bool lightsPictures = false;
    /// Whether a texture can't be filled anew while something is still drawn with it.
    bool waitsForTextures = false;
    /// For how many frames the shadows of what is far away are good.
    int farShadowFrames = 1;
};
const GpuLimits& Limits();
/// What the processor draws by itself has to move smoothly before it is perfect. For windows, where pictures
/// follow each other.
void LimitToProcessor();
/// The part of it that decides on lightsPictures, for who wants to see that it changes nothing but the time.
void LightPictures(bool light);

enum class GpuObject : uint8_t { Buffer, Texture, Framebuffer, Renderbuffer, VertexArray, Program };
/// Frees it at the next chance on the main thread. From any thread, since assets may end anywhere.
void DiscardGpuObject(GpuObject kind, uint32_t name);
void FreeDiscardedGpuObjects();

}  // namespace engine
