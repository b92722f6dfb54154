#include "engine/render/Drawing.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Folders.h"
#include "engine/render/CameraListener.h"
#include "engine/render/LevelGroup.h"
#include "engine/render/Light.h"
#include "engine/render/LineRenderer.h"
#include "engine/render/Renderer.h"
#include "engine/render/SmallPicture.h"
#include "engine/render/StereoView.h"
#include "engine/render/frame/CameraFrame.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/frame/LivePipeline.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"
#include "engine/render/gpu/Screen.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

namespace {

Asset<RenderTexture>& ScreenTexture() {
    static Asset<RenderTexture>& screen = *new Asset<RenderTexture>;
    return screen;
}

}  // namespace

const Asset<RenderTexture>& Screen() { return ScreenTexture(); }

namespace render {

namespace {

struct QueuedEvent {
    std::function<void(int, void*)> function;
    int event;
    std::weak_ptr<void> handle;
};

/// The OpenGL context. The first Start() creates it. Stop() doesn't destroy it: it exists until the process
/// ends.
std::unique_ptr<GpuContext>& Context() {
    static std::unique_ptr<GpuContext>& context = *new std::unique_ptr<GpuContext>;
    return context;
}

bool g_isRunning = false;
/// The value from DrawEveryFrame().
bool g_drawsEveryFrame = false;
/// True if MarkScreenCovered() was called since the last frame.
bool g_isScreenCovered = false;
/// The world as the camera has drawn it, without the UI. The two are combined when the frame is sent to the
/// window. Null if the screen's texture already contains both.
Asset<RenderTexture>& WorldTexture() {
    static Asset<RenderTexture>& world = *new Asset<RenderTexture>;
    return world;
}
/// Draws the UI; see SetOverlay().
std::function<void()> g_overlay;
/// Protects `g_events`. RunEvents() moves its elements to `g_runningEvents`, which only the main thread uses.
std::mutex g_eventMutex;
std::vector<QueuedEvent> g_events, g_runningEvents;

/// Gives the screen's texture the size of the window, or the size from the settings if there is no window.
void ResizeScreenTexture() {
    int width = Settings::Get().width, height = Settings::Get().height;
    if (Context()->Window()) Context()->WindowSize(width, height);
    width = std::max(width, 1);
    height = std::max(height, 1);

    Asset<RenderTexture>& screen = ScreenTexture();
    if (!screen) {
        screen = Asset<RenderTexture>::Make(TextureDescription{.width = width, .height = height}, "Screen");
        return;
    }
    const bool hasSameSize = screen->Width() == width && screen->Height() == height;
    if (hasSameSize) return;
    // The previous frame may still be on its way from this texture to the window.
    Context()->FinishShowing();
    screen->Resize({.width = width, .height = height});
}

bool DrawsScreen(const Camera& camera) { return camera.ActiveAndEnabled() && !camera.target; }

/// Returns true if a single camera draws everything that the screen shows behind the UI.
bool OneCameraFillsScreen(const std::vector<Ref<Camera>>& cameras) {
    size_t count = 0;
    for (const Ref<Camera>& camera : cameras) {
        if (!DrawsScreen(*camera)) continue;
        ++count;
        // With other values of `clear`, the screen's old content stays visible behind the objects.
        const bool drawsBackground =
            camera->clear == CameraClear::Colour || camera->clear == CameraClear::Sky;
        const auto stereo = camera->GetComponent<StereoView>();
        const bool drawsTwoViews = stereo && stereo->Enabled();
        if (count > 1 || !drawsBackground || drawsTwoViews) return false;
    }
    return count == 1;
}

/// Sorts the cameras by `depth`. Insertion sort is quick enough for a few cameras, keeps the order of equal
/// ones, and needs no memory.
void SortByDepth(std::vector<Ref<Camera>>& cameras) {
    for (size_t i = 1; i < cameras.size(); ++i) {
        for (size_t k = i; k > 0 && cameras[k]->depth < cameras[k - 1]->depth; --k)
            std::swap(cameras[k], cameras[k - 1]);
    }
}

/// Lets all enabled cameras draw, sorted by `depth`, and then by the time at which they were enabled.
/// `includeScreen`: false to skip those that draw to the screen, because nobody sees it in this frame.
/// `toWindow`: true if the frame goes to a window.
void DrawCameras(bool includeScreen, bool toWindow) {
    // Use a copy, since cameras can come and go while others draw. It's static to reuse its memory in each
    // frame.
    static std::vector<Ref<Camera>>& cameras = *new std::vector<Ref<Camera>>;
    cameras.assign(DrawWorld::Get().cameras.begin(), DrawWorld::Get().cameras.end());
    SortByDepth(cameras);

    // If a single camera fills the screen, its picture needn't be copied to the screen's texture first. Keep
    // it in a texture of its own, for WorldTexture(). CombineWorldAndUi() then adds the UI.
    const bool keepsPicture =
        includeScreen && toWindow && Context()->DrawsUiSeparately() && OneCameraFillsScreen(cameras);
    CameraFrame::KeepPicture(keepsPicture);
    for (size_t i = 0; i < cameras.size(); ++i) {
        Camera* camera = cameras[i].Get();
        if (!camera || !camera->ActiveAndEnabled()) continue;
        const bool drawsToScreen = !camera->target;
        if (drawsToScreen && !includeScreen) continue;
        // A SmallPicture lets its camera draw less often, and not at all while the screen isn't drawn.
        const auto smallPicture = camera->GetComponent<SmallPicture>();
        if (smallPicture && !smallPicture->DecideToDraw(includeScreen)) continue;

        // A StereoView draws two views instead of the camera's own.
        const auto stereo = camera->GetComponent<StereoView>();
        if (stereo && stereo->Enabled())
            stereo->Draw(*camera);
        else
            CameraFrame::Run(*camera);
    }
    // KeepPicture(true) applies until a picture has been kept. End it here in case there was none.
    CameraFrame::KeepPicture(false);
}

/// Draws the UI into the screen's texture.
void DrawOverlay() {
    if (!g_overlay) return;
    // Null stands for the screen, to which the UI's command buffers draw.
    const Asset<RenderTexture> previous = RenderTexture::Active();
    RenderTexture::SetActive(nullptr);
    CatchAndLog("Overlay", g_overlay);
    RenderTexture::SetActive(previous);
}

/// Calls the functions that QueueEvent() has stored for the end of the frame. In these, film players update
/// their textures, for example.
void RunEvents() {
    // Don't hold the lock during the calls, since functions may queue further events, for the next frame.
    {
        std::lock_guard lock(g_eventMutex);
        std::swap(g_events, g_runningEvents);
    }
    if (g_runningEvents.empty()) return;

    for (const QueuedEvent& queued : g_runningEvents) {
        // Skip the function if the object that it's for no longer exists.
        const std::shared_ptr<void> handle = queued.handle.lock();
        if (handle) CatchAndLog("Render event", [&] { queued.function(queued.event, handle.get()); });
    }
    g_runningEvents.clear();
    // The functions may have changed OpenGL's state without gpuState.
    gpuState.Invalidate();
}

/// Draws the world and the UI into one texture. Leaves it bound, so that the caller can read the pixels and
/// send them to the window.
void CombineWorldAndUi() {
    const Asset<RenderTexture> both =
        RenderTexture::GetTemporary({.width = Screen()->Width(), .height = Screen()->Height()});
    DrawWorldAndUi(WorldTexture().Get(), Screen(), *both);
    // This only returns the texture to its pool. The pixels stay until the texture is used again.
    RenderTexture::ReleaseTemporary(both);
}

/// Sends the frame to the window. The context uses either `framebuffer` or `combine`; see WindowPicture.
void ShowScreen() {
    Context()->Show({.width = Screen()->Width(),
                     .height = Screen()->Height(),
                     .framebuffer = GpuTexture::PrepareTarget(*Screen()).plainFramebuffer,
                     .combine = &CombineWorldAndUi});
    // Show() may have bound other framebuffers without gpuState.
    gpuState.Invalidate();
}

/// Decides whether the cameras draw the world to the screen in this frame, and returns true if so. Call this
/// once a frame, because it resets what MarkScreenCovered() has set.
///
/// While a UI page covers the whole screen, the cameras draw only every 0.2 seconds. They don't stop
/// completely, so that shaders, meshes and textures are ready when the page disappears.
bool DecideToDrawWorld() {
    constexpr double PauseSeconds = 0.2;
    static double lastDrawnTime = 0;
    static bool drewLastFrame = false;
    const double now = Application::Get().clock.RealTime();
    // Measure the pause from the end of the last drawn frame, not from its start: the first frame of a new
    // scene can take longer than the pause.
    if (drewLastFrame) lastDrawnTime = now;

    const bool isCovered = std::exchange(g_isScreenCovered, false);
    // The time can be earlier than before, because each Application has its own clock.
    const bool isPauseOver = now < lastDrawnTime || now - lastDrawnTime > PauseSeconds;
    drewLastFrame = !isCovered || isPauseOver;
    return drewLastFrame;
}

/// Draws a frame: first the world, as the cameras see it, then the UI. `includeScreen`: false to draw only
/// the cameras that draw into textures. `toWindow`: true to send the frame to the window.
///
/// Usually, both are drawn into the screen's texture. If the frame goes to the window, the world can also
/// stay in a texture of its own, WorldTexture(). ShowScreen() then combines the two.
void DrawFrame(bool includeScreen, bool toWindow) {
    FreeDiscardedGpuObjects();
    const bool isWorldDue = DecideToDrawWorld();
    const bool drawsWorldToScreen = includeScreen && isWorldDue;
    // If no camera draws to the screen in this frame, the window shows the last WorldTexture() again.
    const bool hasNewWorld =
        drawsWorldToScreen && std::ranges::any_of(DrawWorld::Get().cameras,
                                                  [](const Camera* camera) { return DrawsScreen(*camera); });
    ApplyPipelineSettings();
    DrawWorld::Get().UpdateRenderers();
    DrawCameras(drawsWorldToScreen, toWindow);

    // Send the previous frame to the window first, because its textures are overwritten from here on.
    Context()->FinishShowing();
    // Replace the previous frame's world. WorldTexture() becomes null if the cameras have drawn to the
    // screen's texture instead, as they always do if the frame doesn't go to the window.
    if (!toWindow || hasNewWorld) {
        RenderTexture::ReleaseTemporary(WorldTexture());
        WorldTexture() = CameraFrame::TakeKeptPicture();
    }

    if (includeScreen) {
        // If the world has a texture of its own, the screen's texture contains only the UI, on a transparent
        // background.
        if (WorldTexture()) ClearTarget(*Screen(), /*colour=*/true, /*depth=*/false, Colour::Clear());
        DrawOverlay();
        if (toWindow) ShowScreen();
    }
    RunEvents();
    FreeIdleTextures();
}

/// Decides whether to leave out this frame, and returns true if so. Call this once a frame.
///
/// Application::BoostFrameRate() removes the pauses between frames, to speed up work such as loading. Drawing
/// all these frames would slow the work down again. So no more frames per second are drawn than usual, and
/// none before the previous one has reached the window.
bool DecideToSkipFrame() {
    const double usualSecondsPerFrame = 1.0 / std::max(Settings::Get().fps, 1);
    static double lastDrawnTime = 0;
    const double now = Application::Get().clock.RealTime();
    // The time can be earlier than before, because each Application has its own clock.
    const bool isTooEarly = now >= lastDrawnTime && now - lastDrawnTime < usualSecondsPerFrame;
    if (Application::Get().IsFrameRateBoosted() && (Context()->IsFramePending() || isTooEarly)) return true;

    lastDrawnTime = now;
    return false;
}

/// Draws the screen and all textures that cameras draw into. Leaves out the screen while no window is
/// visible, unless DrawEveryFrame() is on.
void DrawNextFrame() {
    if (!g_isRunning) return;
    VisibilityListener::UpdateVisibility();
    const bool isWindowVisible = Context()->IsWindowVisible();
    const bool maySkipFrame = isWindowVisible && !g_drawsEveryFrame;
    if (maySkipFrame && DecideToSkipFrame()) {
        // MarkScreenCovered() applies only to the frame in which it's called, even if that isn't drawn.
        g_isScreenCovered = false;
        return;
    }

    const bool includeScreen = isWindowVisible || g_drawsEveryFrame;
    DrawFrame(includeScreen, /*toWindow=*/isWindowVisible);
    // Drivers may hold back commands until a frame is shown. Nothing is shown here, so flush them.
    if (!isWindowVisible) gl.Flush();
}

std::unique_ptr<GpuContext> OpenContext() {
    const Settings& settings = Settings::Get();
    if (settings.headless) return GpuContext::WithoutDisplay();
    return GpuContext::WithWindow(settings.width, settings.height, "Ostrel",
                                  folders::Content() + "/ui/Icon.png");
}

}  // namespace

void RegisterRenderTypes() {
    ComponentType::Register<MeshRenderer>();
    ComponentType::Register<SkinnedMeshRenderer>();
    ComponentType::Register<LineRenderer>();
    ComponentType::Register<LevelGroup>();
    ComponentType::Register<Light>();
    ComponentType::Register<Sky>();
    ComponentType::Register<Camera>();
    ComponentType::Register<StereoView>();
    ComponentType::Register<CameraPipelineData>();
    ComponentType::Register<SmallPicture>();
}

void Start(Application& application) {
    RegisterRenderTypes();
    if (!Context()) Context() = OpenContext();
    // Forget the OpenGL state from before an earlier Stop().
    gpuState.Invalidate();
    // Set what shaders read for meshes without colours or normals.
    gl.VertexAttrib4f(static_cast<GLuint>(VertexAttribute::Colour), 1, 1, 1, 1);
    gl.VertexAttrib4f(static_cast<GLuint>(VertexAttribute::Normal), 0, 1, 0, 0);

    g_isRunning = true;
    ResizeScreenTexture();
    // Adapt the screen's texture to the window at the start of each frame. The UI layout depends on its size.
    application.AddStep(FrameMoment::Devices, [] {
        if (g_isRunning) ResizeScreenTexture();
    });
    application.AddStep(FrameMoment::Drawing, &DrawNextFrame);
}

void Stop() {
    if (!g_isRunning) return;
    // Objects needn't report their movements any more.
    DrawWorld::Get().StopTracking();
    // The last frame may still be on its way from the screen's texture to the window.
    Context()->FinishShowing();
    g_isRunning = false;
    g_drawsEveryFrame = false;
    ScreenTexture() = nullptr;
}

bool Running() { return g_isRunning; }

void SetOverlay(std::function<void()> draw) { g_overlay = std::move(draw); }

void DrawEveryFrame(bool every) { g_drawsEveryFrame = every; }

void MarkScreenCovered() { g_isScreenCovered = true; }

Asset<Texture> TakeScreenshot() {
    // While drawing is stopped, return a transparent picture.
    if (!g_isRunning) {
        const Vector2 size = ScreenSize();
        return Asset<Texture>::Make(static_cast<int>(size.x), static_cast<int>(size.y));
    }
    // Draw a frame first if the screen's texture contains only the UI, or if it's out of date because no
    // window is visible.
    if (WorldTexture() || (!Context()->IsWindowVisible() && !g_drawsEveryFrame))
        DrawFrame(/*includeScreen=*/true, /*toWindow=*/false);
    return RenderTexture::Read(Screen());
}

void SaveScreenshot(const std::string& path) {
    const Asset<Texture> picture = TakeScreenshot();

    // Make all pixels opaque. Blending leaves some transparent, which shows in a file, but not in a window.
    std::vector<std::byte> pixels(picture->Bytes().begin(), picture->Bytes().end());
    for (size_t alpha = 3; alpha < pixels.size(); alpha += 4) pixels[alpha] = std::byte{255};
    picture->SetBytes(pixels);

    const std::string png = picture->EncodePng();
    std::ofstream file(path, std::ios::binary);
    if (!file.write(png.data(), static_cast<std::streamsize>(png.size())).flush())
        throw std::runtime_error(
            Format("Can't write the screenshot to {0}: {1}", path, std::strerror(errno)));
}

Vector2 ScreenSize() {
    if (Screen()) return {static_cast<float>(Screen()->Width()), static_cast<float>(Screen()->Height())};
    return {static_cast<float>(Settings::Get().width), static_cast<float>(Settings::Get().height)};
}

SDL_Window* Window() { return Context() ? Context()->Window() : nullptr; }

void QueueEvent(std::function<void(int event, void* handle)> function, int event,
                std::weak_ptr<void> handle) {
    std::lock_guard lock(g_eventMutex);
    g_events.push_back({std::move(function), event, std::move(handle)});
}

}  // namespace render

void FinishShowingScreen() {
    if (render::Context()) render::Context()->FinishShowing();
}

}  // namespace engine
