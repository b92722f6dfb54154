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

/// The connection stays for the whole process; Start() and Stop() only begin and end its use.
std::unique_ptr<GpuContext>& Context() {
    static std::unique_ptr<GpuContext>& context = *new std::unique_ptr<GpuContext>;
    return context;
}

bool g_running = false;
bool g_everyFrame = false, g_covered = false;
/// The world behind the UI, while the two come together only on the way to the window.
Asset<RenderTexture>& World() {
    static Asset<RenderTexture>& world = *new Asset<RenderTexture>;
    return world;
}
std::function<void()> g_overlay;
std::mutex g_eventMutex;
std::vector<QueuedEvent> g_events, g_runningEvents;

void FitScreen() {
    int width = Settings::Get().width, height = Settings::Get().height;
    if (Context()->Window()) Context()->WindowSize(width, height);
    width = std::max(width, 1);
    height = std::max(height, 1);
    Asset<RenderTexture>& screen = ScreenTexture();
    if (!screen)
        screen = Asset<RenderTexture>::Make(TextureDescription{.width = width, .height = height}, "Screen");
    else if (screen->Width() != width || screen->Height() != height) {
        Context()->PassOn();
        screen->Resize({.width = width, .height = height});
    }
}

bool DrawsScreen(const Camera& camera) { return camera.ActiveAndEnabled() && !camera.target; }

/// Whether one camera draws all of the world that the screen shows.
bool HasOneWorld(const std::vector<Ref<Camera>>& cameras) {
    size_t count = 0;
    for (const Ref<Camera>& camera : cameras) {
        if (!DrawsScreen(*camera)) continue;
        const bool covers = camera->clear == CameraClear::Colour || camera->clear == CameraClear::Sky;
        const auto eyes = camera->GetComponent<StereoView>();
        if (++count > 1 || !covers || (eyes && eyes->Enabled())) return false;
    }
    return count == 1;
}

/// In the order of depth; equal ones as they were enabled. Cameras may come and go while others draw.
void DrawCameras(bool screenToo, bool shows) {
    static std::vector<Ref<Camera>>& cameras = *new std::vector<Ref<Camera>>;
    cameras.assign(DrawWorld::Get().cameras.begin(), DrawWorld::Get().cameras.end());
    for (size_t i = 1; i < cameras.size(); ++i) {
        for (size_t k = i; k > 0 && cameras[k]->depth < cameras[k - 1]->depth; --k)
            std::swap(cameras[k], cameras[k - 1]);
    }
    CameraFrame::LeavePicture(screenToo && shows && Context()->JoinsPictures() && HasOneWorld(cameras));
    for (size_t i = 0; i < cameras.size(); ++i) {
        Camera* camera = cameras[i].Get();
        if (!camera || !camera->ActiveAndEnabled() || (!screenToo && !camera->target)) continue;
        const auto small = camera->GetComponent<SmallPicture>();
        if (small && !small->TakesTurn(screenToo)) continue;
        const auto eyes = camera->GetComponent<StereoView>();
        if (eyes && eyes->Enabled())
            eyes->Draw(*camera);
        else
            CameraFrame::Run(*camera);
    }
    CameraFrame::LeavePicture(false);
}

void DrawOverlay() {
    if (!g_overlay) return;
    const Asset<RenderTexture> active = RenderTexture::Active();
    RenderTexture::SetActive(nullptr);
    Guarded("Overlay", g_overlay);
    RenderTexture::SetActive(active);
}

void RunEvents() {
    {
        std::lock_guard lock(g_eventMutex);
        std::swap(g_events, g_runningEvents);
    }
    if (g_runningEvents.empty()) return;
    for (const QueuedEvent& queued : g_runningEvents) {
        const std::shared_ptr<void> handle = queued.handle.lock();
        if (handle) Guarded("Render event", [&] { queued.function(queued.event, handle.get()); });
    }
    g_runningEvents.clear();
    gpuState.Forget();
}

void JoinScreen() {
    const Asset<RenderTexture> both =
        RenderTexture::GetTemporary({.width = Screen()->Width(), .height = Screen()->Height()});
    DrawJoined(World().Get(), Screen(), *both);
    RenderTexture::ReleaseTemporary(both);
}

void ShowScreen() {
    Context()->Show({.width = Screen()->Width(),
                     .height = Screen()->Height(),
                     .framebuffer = GpuTexture::UseTarget(*Screen()).plainFramebuffer,
                     .join = &JoinScreen});
    gpuState.Forget();
}

/// Behind a page the world is drawn now and then, so that all is ready when that goes.
bool ShowsWorld() {
    constexpr double Pause = 0.2;
    static double last = 0;
    static bool shown = false;
    const double now = Application::Get().clock.RealTime();
    // From its end: the first picture of a new scene takes long.
    if (shown) last = now;
    shown = !std::exchange(g_covered, false) || now < last || now - last > Pause;
    return shown;
}

/// For a window the world may stay apart from the screen's texture.
void DrawFrame(bool screenToo, bool shows) {
    FreeDiscardedGpuObjects();
    // Asked in every frame, since it forgets what the last one said. Without a camera the last picture stays.
    const bool worldToo = ShowsWorld() && screenToo;
    const bool newWorld = worldToo && std::ranges::any_of(DrawWorld::Get().cameras, [](const Camera* camera) {
                              return DrawsScreen(*camera);
                          });
    SwitchPipeline();
    DrawWorld::Get().Refresh();
    DrawCameras(worldToo, shows);
    // From here on the last picture's parts change.
    Context()->PassOn();
    if (!shows || newWorld) {
        RenderTexture::ReleaseTemporary(World());
        World() = CameraFrame::TakePicture();
    }
    if (screenToo) {
        if (World()) ClearTarget(*Screen(), true, false, {0, 0, 0, 0});
        DrawOverlay();
        if (shows) ShowScreen();
    }
    RunEvents();
    TidyTemporaries();
}

/// Who hurries waits for no picture: the next one is drawn once the last is in the window, at the usual rate.
bool GoesWithoutPicture() {
    const double pause = 1.0 / std::max(Settings::Get().fps, 1);
    static double last = 0;
    const double now = Application::Get().clock.RealTime();
    if (Application::Get().Hurries() && (Context()->Busy() || (now >= last && now - last < pause)))
        return true;
    last = now;
    return false;
}

void Step() {
    if (!g_running) return;
    SightListener::Look();
    const bool seen = Context()->HasViewers();
    if (seen && !g_everyFrame && GoesWithoutPicture()) {
        g_covered = false;
        return;
    }
    DrawFrame(seen || g_everyFrame, seen);
    // Else a driver keeps all that was asked of it until a picture is shown.
    if (!seen) gl.Flush();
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
    const Settings& settings = Settings::Get();
    if (!Context())
        Context() = settings.headless ? GpuContext::WithoutDisplay()
                                      : GpuContext::WithWindow(settings.width, settings.height, "Ostrel",
                                                               folders::Content() + "/ui/Icon.png");
    gpuState.Forget();
    // What shaders read of meshes without colours and normals.
    gl.VertexAttrib4f(static_cast<GLuint>(VertexAttribute::Colour), 1, 1, 1, 1);
    gl.VertexAttrib4f(static_cast<GLuint>(VertexAttribute::Normal), 0, 1, 0, 0);
    g_running = true;
    FitScreen();
    // Before the layout, which asks for its size.
    application.AddStep(FrameMoment::Devices, [] {
        if (g_running) FitScreen();
    });
    application.AddStep(FrameMoment::Drawing, &Step);
}

void Stop() {
    if (!g_running) return;
    DrawWorld::Get().Rest();
    Context()->PassOn();
    g_running = false;
    g_everyFrame = false;
    ScreenTexture() = nullptr;
}

bool Running() { return g_running; }

void SetOverlay(std::function<void()> draw) { g_overlay = std::move(draw); }

void DrawEveryFrame(bool every) { g_everyFrame = every; }

void CoverFrame() { g_covered = true; }

Asset<Texture> TakePicture() {
    if (!g_running) {
        const Vector2 size = ScreenSize();
        return Asset<Texture>::Make(static_cast<int>(size.x), static_cast<int>(size.y));
    }
    // The screen's texture may lack the world.
    if (World() || (!Context()->HasViewers() && !g_everyFrame)) DrawFrame(true, false);
    return RenderTexture::Read(Screen());
}

void SavePicture(const std::string& path) {
    const Asset<Texture> picture = TakePicture();
    // Blending leaves holes in the screen's alpha, which no window shows.
    std::vector<std::byte> pixels(picture->Bytes().begin(), picture->Bytes().end());
    for (size_t alpha = 3; alpha < pixels.size(); alpha += 4) pixels[alpha] = std::byte{255};
    picture->SetBytes(pixels);
    const std::string png = picture->EncodePng();
    std::ofstream file(path, std::ios::binary);
    if (!file.write(png.data(), static_cast<std::streamsize>(png.size())).flush())
        throw std::runtime_error(
            Format("The picture can't be written to {0}: {1}", path, std::strerror(errno)));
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

void PassScreenOn() {
    if (render::Context()) render::Context()->PassOn();
}

}  // namespace engine
