#include "engine/render/frame/CameraFrame.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Log.h"
#include "engine/render/CameraListener.h"
#include "engine/render/Light.h"
#include "engine/render/SmallPicture.h"
#include "engine/render/Volume.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/frame/LivePipeline.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"
#include "engine/render/gpu/Screen.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

namespace {

// Frames can be nested, because a render pass or an ImageHook may make another camera draw. `g_frameDepth` is
// the number of frames that are being drawn, and Frames() has one frame for each level.
size_t g_frameDepth = 0;
std::vector<std::unique_ptr<CameraFrame>>& Frames() {
    static std::vector<std::unique_ptr<CameraFrame>>& frames = *new std::vector<std::unique_ptr<CameraFrame>>;
    return frames;
}

// See CameraFrame::KeepPicture().
bool g_keepsPicture = false;
Asset<RenderTexture>& KeptPicture() {
    static Asset<RenderTexture>& kept = *new Asset<RenderTexture>;
    return kept;
}

const Material& BuiltInSky() {
    static const Material& sky = *new Material(Shader::Find("Sky"), "Sky");
    return sky;
}

View ViewOf(const Camera& camera) {
    // The camera doesn't show the layers in `shadowMask`, but their objects still cast shadows.
    return {.view = camera.WorldToCamera(),
            .projection = camera.Projection(),
            .position = camera.Transform().Position(),
            .nearPlane = camera.nearPlane,
            .farPlane = camera.farPlane,
            .layers = camera.cullingMask & ~camera.shadowMask,
            .casters = camera.cullingMask | camera.shadowMask};
}

Rectangle WholeOf(const RenderTexture& target) {
    return {0, 0, static_cast<float>(target.Width()), static_cast<float>(target.Height())};
}

/// Makes the frame from UnusedFrame() the current one until the end of the scope.
struct CurrentFrameScope {
    CurrentFrameScope() { ++g_frameDepth; }
    ~CurrentFrameScope() {
        --g_frameDepth;
        // If this frame was drawn in the middle of another one, that one continues now. Upload its view
        // again, because shaders still have the view of this frame.
        if (const CameraFrame* outer = CameraFrame::Current()) outer->UploadView();
    }
};

}  // namespace

CameraFrame* CameraFrame::Current() { return g_frameDepth == 0 ? nullptr : Frames()[g_frameDepth - 1].get(); }

CameraFrame& CameraFrame::UnusedFrame() {
    const bool isNewDepth = Frames().size() <= g_frameDepth;
    if (isNewDepth) Frames().push_back(std::make_unique<CameraFrame>());
    return *Frames()[g_frameDepth];
}

void CameraFrame::KeepPicture(bool keep) { g_keepsPicture = keep; }
Asset<RenderTexture> CameraFrame::TakeKeptPicture() { return std::exchange(KeptPicture(), nullptr); }

void CameraFrame::Run(Camera& camera) {
    const bool hasGpuContext = gl.DrawElements != nullptr;
    if (!hasGpuContext) return;

    // Listeners may still move the camera, so ViewOf() is called after this.
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnBeforeCulling);
    const Asset<RenderTexture> target = camera.target ? camera.target : Screen();
    if (!target) return;

    CameraFrame& frame = UnusedFrame();
    const CurrentFrameScope scope;
    frame.Draw(camera, ViewOf(camera), target, camera.PixelRectangle());
}

/// Draws the surroundings of the camera into all six faces of `cube`.
void CameraFrame::DrawCubeFaces(Camera& camera, const CubeTexture& cube) {
    const bool hasGpuContext = gl.DrawElements != nullptr;
    if (!hasGpuContext) return;

    struct Face {
        Vector3 forward, up;
    };
    // The directions of the faces, in OpenGL's order. As OpenGL requires, faces are drawn as seen from inside
    // the cube, with the top row first.
    constexpr Face Faces[] = {{{1, 0, 0}, {0, 1, 0}},  {{-1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, -1}},
                              {{0, -1, 0}, {0, 0, 1}}, {{0, 0, 1}, {0, 1, 0}},  {{0, 0, -1}, {0, 1, 0}}};

    CameraFrame& frame = UnusedFrame();
    const CurrentFrameScope scope;
    const int size = cube.Width();
    const Asset<RenderTexture> picture =
        RenderTexture::GetTemporary({.width = size, .height = size, .depthBits = 32});

    for (int face = 0; face < 6; ++face) {
        View view = ViewOf(camera);
        const Quaternion rotation = Quaternion::LookRotation(Faces[face].forward, Faces[face].up);
        view.view = Matrix::Compose(view.position, rotation, Vector3::One()).Inverse();
        // Each face covers 90 degrees in both directions. The negative height puts the top row first.
        view.projection.m[0] = 1;
        view.projection.m[5] = -1;
        view.upsideDown = true;
        view.exact = true;  // at full size, whatever the settings say
        frame.Draw(camera, view, picture, WholeOf(*picture));

        const GpuTexture& from = GpuTexture::Prepare(picture.Get());
        const uint32_t to = GpuTexture::Prepare(&cube).name;
        CopyLayer({.name = from.name, .target = from.target},
                  {.name = to, .target = GL_TEXTURE_CUBE_MAP, .layer = face}, size, size);
    }
    RenderTexture::ReleaseTemporary(picture);
}

/// Draws what is visible in `view` to the rectangle `area` of the target, in pixels. `camera` has the
/// settings.
void CameraFrame::Draw(Camera& camera, const View& view, const Asset<RenderTexture>& target,
                       const Rectangle& area) {
    if (area.width < 1 || area.height < 1) return;
    m_camera = &camera;
    m_view = view;
    // Render passes read the combined settings of the scene's volumes.
    VolumeBase::CombineSettings();
    const TemporaryTextures::Scope scope(m_temporaries);
    const Asset<RenderTexture> previousTarget = RenderTexture::Active();

    MakeTargets(target, area);
    QueuePasses();
    VisibilityListener::NotifyBeforeDrawn(camera, view);
    FindVisible();
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnBeforeDrawing);
    RunStages();
    VisibilityListener::NotifySceneDrawn(camera);
    Lifecycle::NotifyListeners(camera.Owner(), &CameraListener::OnAfterDrawing);
    CleanUp();
    const Asset<RenderTexture> picture = RunImageHooks();
    DeliverPicture(picture, target, area);

    RenderTexture::SetActive(previousTarget);
}

/// Copies the finished frame to the rectangle `area` of the target, or keeps it for TakeKeptPicture().
/// `picture`: the result of the last image hook, or `m_colour` if there are no hooks.
void CameraFrame::DeliverPicture(const Asset<RenderTexture>& picture, const Asset<RenderTexture>& target,
                                 const Rectangle& area) {
    // If the settings ask for multisampling, but it's too expensive for this device, smooth the edges in the
    // final copy instead.
    const bool needsSmoothing = m_data.target.samples > 1 && Limits().samples == 1;
    const bool isScaled = m_data.renderScale != 1;
    const bool isForScreen = target == Screen();

    // After KeepPicture(true), the caller of TakeKeptPicture() makes the final copy, when it adds the UI.
    // That only works for frames that cover the whole screen in its resolution and still need smoothing.
    const bool isKept =
        g_keepsPicture && needsSmoothing && !isScaled && isForScreen && area == WholeOf(*target);
    if (isKept) {
        g_keepsPicture = false;
        if (picture != m_colour) RenderTexture::ReleaseTemporary(m_colour);
        KeptPicture() = picture;
    } else {
        // Send the previous frame to the window first, if that hasn't happened yet, because its texture is
        // overwritten now.
        if (isForScreen) FinishShowingScreen();
        const Material& copy = needsSmoothing ? AntiAliasingMaterial(isScaled) : BlitMaterial();
        DrawFullScreen(picture.Get(), *target, copy, /*pass=*/0, &area);
        if (picture != m_colour) RenderTexture::ReleaseTemporary(picture);
        RenderTexture::ReleaseTemporary(m_colour);
    }
    m_colour = nullptr;
}

/// Chooses the frame's size and format, and creates the texture into which it's drawn. Later, that is copied
/// to `area` of the target.
void CameraFrame::MakeTargets(const Asset<RenderTexture>& target, const Rectangle& area) {
    const PipelineSettings& settings = LivePipeline();
    // Exact views, such as those for cube textures, are drawn at full size and without multisampling.
    const float scale = m_view.exact ? 1 : settings.renderScale;
    const auto scaled = [&](float size) { return std::max(1, static_cast<int>(std::lround(size * scale))); };
    m_data.camera = m_camera;
    m_data.renderScale = scale;
    m_data.target = {.width = scaled(area.width),
                     .height = scaled(area.height),
                     .format = m_camera->hdr ? TextureFormat::RgbaHalf : TextureFormat::Rgba8,
                     .depthBits = 32,
                     .samples = m_view.exact ? 1 : std::max(1, settings.samples)};
    const auto cameraSettings = m_camera->GetComponent<CameraPipelineData>();
    m_data.postProcessing = cameraSettings && cameraSettings->postProcessing;
    m_view.width = m_data.target.width;
    m_view.height = m_data.target.height;

    // Temporary textures are cleared already. If the camera shows the sky, DrawSky() fills the background.
    m_colour = RenderTexture::GetTemporary(m_data.target);
    if (m_camera->clear == CameraClear::Colour) {
        ClearTarget(*m_colour, /*colour=*/true, /*depth=*/false, m_camera->background);
    } else if (m_camera->clear != CameraClear::Sky && area == WholeOf(*target)) {
        // The camera draws over what its target already shows, so begin with a copy of that. This is only
        // done for cameras that draw to their whole target.
        DrawFullScreen(target.Get(), *m_colour, BlitMaterial());
    }
}

/// Collects the render features' passes for this frame, and sorts them by `event`.
void CameraFrame::QueuePasses() {
    std::vector<RenderPass*>& passes = m_queue.m_passes;
    passes.clear();
    for (const std::unique_ptr<RenderFeature>& feature : LivePipeline().features) {
        if (feature->active)
            CatchAndLog("Render feature", [&] { feature->AddRenderPasses(m_queue, m_data); });
    }

    // An insertion sort keeps the order of passes with equal events. There are few passes, and
    // std::stable_sort would allocate memory.
    for (size_t i = 1; i < passes.size(); ++i) {
        for (size_t k = i; k > 0 && passes[k]->event < passes[k - 1]->event; --k)
            std::swap(passes[k], passes[k - 1]);
    }

    if (passes.empty()) return;
    // Passes can read depths from this texture. CopyDepth() fills it.
    m_temporaries.Request(
        "_CameraDepthTexture",
        {.width = m_data.target.width, .height = m_data.target.height, .format = TextureFormat::Depth},
        TextureFilter::Point);
}

/// Finds the objects and lights that the frame needs, and draws the shadow map.
void CameraFrame::FindVisible() {
    DrawWorld::Get().UpdateRenderers();
    m_lighting.ChooseLights(m_view.position);
    // If there are no shadows, use variants of the shaders that don't read the shadow map. Don't change this
    // in nested frames: that would delete the prepared passes with which the outer frame draws.
    const bool isNested = g_frameDepth > 1;
    if (!isNested) {
        const Light* sun = m_lighting.sun;
        PreparedMaterial::sceneHasNoShadows = !sun || !sun->shadows || sun->shadowStrength <= 0;
    }

    // Find what the camera sees, and what casts shadows. The shadow map has a part for near and one for far
    // shadows. On slow devices, the far part is reused for some frames, and only the near one is drawn.
    m_frameData.Clear();
    const PipelineSettings& settings = LivePipeline();
    // A SmallPicture makes its camera cheaper, by leaving out the shadows.
    const float shadowDistance = m_camera->GetComponent<SmallPicture>() ? 0 : settings.shadowDistance;
    const size_t shadowPartsToDraw =
        m_shadow.PlaceSunViews(m_view, m_lighting, shadowDistance, settings.shadowSize);
    const View* views[] = {&m_view, &m_shadow.PartView(ShadowMap::NearPart),
                           &m_shadow.PartView(ShadowMap::FarPart)};
    m_visible.Find({views, 1 + shadowPartsToDraw}, m_lighting, m_frameData);
    m_frameData.Upload();

    if (shadowPartsToDraw > 0) m_shadow.Draw(shadowPartsToDraw, m_visible, m_frameData);

    m_viewData = MakeViewData(m_view, m_lighting);
    m_shadow.FillViewData(m_viewData);
    UploadView();
}

void CameraFrame::UploadView() const {
    m_shadow.SetGlobalTexture();
    UploadViewData(m_viewData);
}

/// Draws the opaque objects, the sky and the transparent objects, and runs the render passes in between.
void CameraFrame::RunStages() {
    const std::vector<RenderPass*>& passes = m_queue.m_passes;
    // Use deferred shading unless a pass draws before the opaque objects. The light is calculated for all
    // pixels where something was drawn, so it would overwrite what that pass has drawn.
    const bool hasEarlyPass = !passes.empty() && passes.front()->event < frameevent::Opaque;
    if (Limits().deferredShading && !hasEarlyPass) DrawGBuffer();

    // Draw the built-in stages. The passes run in between, sorted by their events.
    constexpr Stage Stages[] = {{frameevent::Opaque, &CameraFrame::DrawOpaque},
                                {frameevent::Sky, &CameraFrame::DrawSky},
                                {frameevent::Transparent, &CameraFrame::DrawTransparent}};
    size_t next = 0;
    const auto runPassesBefore = [&](int event) {
        for (; next < passes.size() && passes[next]->event < event; ++next) RunPass(*passes[next]);
    };
    for (const Stage& stage : Stages) {
        runPassesBefore(stage.event);
        BindTarget(*m_colour, /*depth=*/true);
        (this->*stage.draw)();
    }
    runPassesBefore(INT32_MAX);
}

/// Runs a render pass, which draws into the target that it chooses in Configure().
void CameraFrame::RunPass(RenderPass& pass) {
    CatchAndLog("Render pass", [&] {
        // Configure() may choose a target and a colour to clear it with. By default, the pass draws over what
        // the camera has drawn.
        pass.m_target = {};
        pass.m_clearsTarget = false;
        CommandBuffer& commands = CommandBuffer::TakeFromPool("Configure");
        pass.Configure(commands, m_data.target);
        commands.SetTarget(pass.m_target ? pass.m_target : TargetHandle(TargetHandle::Place::Camera));
        if (pass.m_clearsTarget) commands.Clear(/*depth=*/true, /*colour=*/true, pass.m_clearColour);
        commands.Execute();
        CommandBuffer::ReturnToPool(commands);

        DrawContext context;
        pass.Execute(context, m_data);
    });
}

bool DrawContext::DrawRenderers(const DrawFilter& filter) {
    CameraFrame* frame = CameraFrame::Current();
    return frame && frame->DrawFiltered(filter);
}

bool CameraFrame::DrawFiltered(const DrawFilter& filter) {
    if (!RenderTexture::Active()) return false;

    // Find the objects in the filter's layers that the camera sees.
    if (!m_filtered) m_filtered = std::make_unique<std::pair<FrameData, VisibleSet>>();
    auto& [data, visible] = *m_filtered;
    View view = m_view;
    view.layers &= filter.layers;
    const View* views[] = {&view};
    data.Clear();
    visible.Find(views, m_lighting, data, filter.renderers);
    if (visible.Items().empty()) return false;
    data.Upload();

    // The filter's material replaces those of the objects. It has one pass for plain and one for skinned
    // meshes.
    std::array<PreparedMaterial::Pass*, 2> replacements{};
    if (filter.material) {
        PreparedMaterial& prepared = PreparedMaterial::Prepare(*filter.material, NextFrameNumber());
        const auto pass = static_cast<size_t>(filter.pass);
        replacements = {PreparePass(prepared, pass, /*skinned=*/false),
                        PreparePass(prepared, pass, /*skinned=*/true)};
    }

    BindTarget(*RenderTexture::Active(), /*depth=*/true);
    visible.CameraList().DrawFiltered(visible.Items(), filter, filter.material ? &replacements : nullptr,
                                      data, m_view.upsideDown);
    return true;
}

/// Lets the render passes clean up, and releases the temporary textures that they have left.
void CameraFrame::CleanUp() {
    if (m_queue.m_passes.empty()) return;
    CommandBuffer& commands = CommandBuffer::TakeFromPool("FrameCleanup");
    for (RenderPass* pass : m_queue.m_passes)
        CatchAndLog("Render pass", [&] { pass->FrameCleanup(commands); });
    commands.Execute();
    CommandBuffer::ReturnToPool(commands);
    m_temporaries.ReleaseAll();
}

/// Runs the camera's image hooks, one after the other. Returns the last one's result, or `m_colour` if there
/// are no hooks.
Asset<RenderTexture> CameraFrame::RunImageHooks() {
    Asset<RenderTexture> picture = m_colour;
    const std::vector<Component*>& components = m_camera->Owner().Components();
    for (size_t i = 0; i < components.size(); ++i) {
        auto* hook = dynamic_cast<ImageHook*>(components[i]);
        if (!hook || !components[i]->ActiveAndEnabled()) continue;

        TextureDescription description = m_data.target;
        description.samples = 1;
        const Asset<RenderTexture> result = RenderTexture::GetTemporary(description);
        CatchAndLog("Image hook", [&] { hook->OnImage(picture, result); });

        // Release the previous hook's result. DeliverPicture() releases `m_colour`.
        if (picture != m_colour) RenderTexture::ReleaseTemporary(picture);
        picture = result;
    }
    return picture;
}

// --- The built-in stages

/// Draws the opaque objects that use deferred shading. DrawOpaque() calculates their light.
void CameraFrame::DrawGBuffer() {
    m_gBuffer = RenderTexture::GetTemporary(
        {.width = m_data.target.width, .height = m_data.target.height, .format = TextureFormat::Numbers});
    // The G-buffer has no depth buffer of its own, and the next stages need the depths.
    BindTarget(*m_gBuffer, *m_colour);
    m_visible.CameraList().DrawQueues(m_visible.Items(), /*lowest=*/0, LastOpaqueQueue, m_frameData,
                                      m_view.upsideDown, DrawList::Kind::Deferred);
    // Send the previous frame to the window now. That waits until the driver has finished all commands, but
    // costs no extra time: the next step calculates the light, and needs the finished G-buffer anyway.
    FinishShowingScreen();
}

void CameraFrame::DrawOpaque() {
    // With deferred shading, most objects are in the G-buffer already. Calculate their light, and then draw
    // only the others. Without it, draw all.
    std::optional<DrawList::Kind> kind;
    if (m_gBuffer) {
        DrawBackground(DeferredLightMaterial(), m_gBuffer.Get());
        // Let the driver begin to calculate the light while this thread prepares the next draw calls.
        gl.Flush();
        RenderTexture::ReleaseTemporary(m_gBuffer);
        m_gBuffer = nullptr;
        kind = DrawList::Kind::Forward;
    }
    m_visible.CameraList().DrawQueues(m_visible.Items(), /*lowest=*/0, LastOpaqueQueue, m_frameData,
                                      m_view.upsideDown, kind);

    if (!m_queue.m_passes.empty()) CopyDepth();
}

void CameraFrame::DrawSky() {
    if (m_camera->clear != CameraClear::Sky) return;

    // If there is neither a Sky nor anything to draw, a UI page covers the scene. Clear the frame to black
    // then: the built-in sky is the most expensive thing to draw.
    const std::vector<Sky*>& skies = DrawWorld::Get().skies;
    if (skies.empty() && m_visible.Items().empty()) {
        ClearTarget(*m_colour, /*colour=*/true, /*depth=*/false, Colour::Black());
        return;
    }

    const Material* skyMaterial = skies.empty() ? nullptr : skies.front()->material.Get();
    DrawBackground(skyMaterial ? *skyMaterial : BuiltInSky());
}

void CameraFrame::DrawTransparent() {
    m_visible.CameraList().DrawQueues(m_visible.Items(), LastOpaqueQueue + 1, /*highest=*/INT32_MAX,
                                      m_frameData, m_view.upsideDown);
}

/// Copies the depth buffer, for passes that read depths while they draw into the camera's target.
void CameraFrame::CopyDepth() {
    // QueuePasses() has requested this texture, but a pass may have released it already.
    const Asset<RenderTexture>* copy = m_temporaries.Find("_CameraDepthTexture");
    if (!copy) return;

    const int width = m_data.target.width, height = m_data.target.height;
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, GpuTexture::PrepareTarget(*m_colour).framebuffer);
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, GpuTexture::PrepareTarget(**copy).framebuffer);
    gl.BlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    // Bind what was bound before. These calls bypass `gpuState`, which still remembers it.
    gl.BindFramebuffer(GL_FRAMEBUFFER, gpuState.Framebuffer());
}

}  // namespace engine
