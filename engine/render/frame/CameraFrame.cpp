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

// A pass or hook may have another camera draw in the middle of a frame: each level has a frame of its own.
size_t g_running = 0;
std::vector<std::unique_ptr<CameraFrame>>& Frames() {
    static std::vector<std::unique_ptr<CameraFrame>>& frames = *new std::vector<std::unique_ptr<CameraFrame>>;
    return frames;
}

bool g_leaves = false;
Asset<RenderTexture>& LeftPicture() {
    static Asset<RenderTexture>& left = *new Asset<RenderTexture>;
    return left;
}

const Material& BuiltInSky() {
    static const Material& sky = *new Material(Shader::Find("Sky"), "Sky");
    return sky;
}

View ViewOf(const Camera& camera) {
    return {.view = camera.WorldToCamera(),
            .projection = camera.Projection(),
            .position = camera.Transform().Position(),
            .nearPlane = camera.nearPlane,
            .farPlane = camera.farPlane,
            .layers = camera.cullingMask & ~camera.shadowMask,
            .casters = camera.cullingMask | camera.shadowMask};
}

/// Counts a frame as running for as long as it lives.
struct Running {
    Running() { ++g_running; }
    ~Running() {
        --g_running;
        // The frame around this one goes on with its own view.
        if (const CameraFrame* outer = CameraFrame::Current()) outer->GiveView();
    }
};

}  // namespace

CameraFrame* CameraFrame::Current() { return g_running == 0 ? nullptr : Frames()[g_running - 1].get(); }

CameraFrame& CameraFrame::Free() {
    if (Frames().size() <= g_running) Frames().push_back(std::make_unique<CameraFrame>());
    return *Frames()[g_running];
}

void CameraFrame::LeavePicture(bool leave) { g_leaves = leave; }
Asset<RenderTexture> CameraFrame::TakePicture() { return std::exchange(LeftPicture(), nullptr); }

void CameraFrame::Run(Camera& camera) {
    if (!gl.DrawElements) return;
    Lifecycle::Tell(camera.Owner(), &CameraListener::OnBeforeCulling);
    const Asset<RenderTexture> target = camera.target ? camera.target : Screen();
    if (!target) return;
    CameraFrame& frame = Free();
    const Running running;
    frame.Draw(camera, ViewOf(camera), target, camera.PixelRectangle());
}

void CameraFrame::RunCube(Camera& camera, const CubeTexture& cube) {
    if (!gl.DrawElements) return;
    struct Face {
        Vector3 forward, up;
    };
    // As cube textures are laid out: seen from inside, top row first.
    constexpr Face Faces[] = {{{1, 0, 0}, {0, 1, 0}},  {{-1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, -1}},
                              {{0, -1, 0}, {0, 0, 1}}, {{0, 0, 1}, {0, 1, 0}},  {{0, 0, -1}, {0, 1, 0}}};
    CameraFrame& frame = Free();
    const Running running;
    const int size = cube.Width();
    const Asset<RenderTexture> picture =
        RenderTexture::GetTemporary({.width = size, .height = size, .depthBits = 32});
    for (int face = 0; face < 6; ++face) {
        View view = ViewOf(camera);
        const Quaternion turn = Quaternion::LookRotation(Faces[face].forward, Faces[face].up);
        view.view = Matrix::Place(view.position, turn, Vector3::One()).Inverse();
        view.projection.m[0] = 1;
        view.projection.m[5] = -1;
        view.upsideDown = view.exact = true;
        frame.Draw(camera, view, picture, {0, 0, static_cast<float>(size), static_cast<float>(size)});
        const GpuTexture& from = GpuTexture::Use(picture.Get());
        gl.CopyImageSubData(from.name, from.target, 0, 0, 0, 0, GpuTexture::Use(&cube).name,
                            GL_TEXTURE_CUBE_MAP, 0, 0, 0, face, size, size, 1);
    }
    RenderTexture::ReleaseTemporary(picture);
}

void CameraFrame::Draw(Camera& camera, const View& view, const Asset<RenderTexture>& target,
                       const Rectangle& part) {
    if (part.width < 1 || part.height < 1) return;
    m_camera = &camera;
    m_view = view;
    VolumeBase::MixAll();
    const Temporaries::Scope scope(m_temporaries);
    const Asset<RenderTexture> active = RenderTexture::Active();
    MakeTargets(target, part);
    QueuePasses();
    SightListener::TellBeforeDrawn(camera, view);
    FindVisible();
    Lifecycle::Tell(camera.Owner(), &CameraListener::OnBeforeDrawing);
    RunStages();
    SightListener::TellSceneDrawn(camera);
    Lifecycle::Tell(camera.Owner(), &CameraListener::OnAfterDrawing);
    CleanUp();
    const Asset<RenderTexture> picture = RunImageHooks();
    // Where samples cost too much, edges are smoothed at the end.
    const bool smooth = m_data.target.samples > 1 && Limits().samples == 1;
    const Rectangle whole{0, 0, static_cast<float>(target->Width()), static_cast<float>(target->Height())};
    const bool scaled = m_data.renderScale != 1;
    if (g_leaves && smooth && !scaled && target == Screen() && part == whole) {
        g_leaves = false;
        if (picture != m_colour) RenderTexture::ReleaseTemporary(m_colour);
        LeftPicture() = picture;
    } else {
        // The last one shows what has stood there until now.
        if (target == Screen()) PassScreenOn();
        DrawFullScreen(picture.Get(), *target, smooth ? SmoothMaterial(scaled) : CopyMaterial(), 0, &part);
        if (picture != m_colour) RenderTexture::ReleaseTemporary(picture);
        RenderTexture::ReleaseTemporary(m_colour);
    }
    m_colour = nullptr;
    RenderTexture::SetActive(active);
}

void CameraFrame::MakeTargets(const Asset<RenderTexture>& target, const Rectangle& part) {
    const PipelineSettings& settings = LivePipeline();
    const float scale = m_view.exact ? 1 : settings.renderScale;
    const auto scaled = [&](float size) { return std::max(1, static_cast<int>(std::lround(size * scale))); };
    m_data.camera = m_camera;
    m_data.renderScale = scale;
    m_data.target = {.width = scaled(part.width),
                     .height = scaled(part.height),
                     .format = m_camera->hdr ? TextureFormat::RgbaHalf : TextureFormat::Rgba8,
                     .depthBits = 32,
                     .samples = m_view.exact ? 1 : std::max(1, settings.samples)};
    const auto own = m_camera->GetComponent<CameraPipelineData>();
    m_data.postProcessing = own && own->postProcessing;
    m_view.width = m_data.target.width;
    m_view.height = m_data.target.height;

    m_colour = RenderTexture::GetTemporary(m_data.target);
    if (m_camera->clear == CameraClear::Colour) {
        ClearTarget(*m_colour, true, false, m_camera->background);
    } else if (m_camera->clear != CameraClear::Sky &&
               part == Rectangle{0, 0, static_cast<float>(target->Width()),
                                 static_cast<float>(target->Height())}) {
        // Draws over what is there already.
        DrawFullScreen(target.Get(), *m_colour, CopyMaterial());
    }
}

void CameraFrame::QueuePasses() {
    m_queue.m_passes.clear();
    for (const std::unique_ptr<RenderFeature>& feature : LivePipeline().features) {
        if (feature->active) Guarded("Render feature", [&] { feature->AddRenderPasses(m_queue, m_data); });
    }
    // Equal numbers keep their order; there are few, and a stable sort of the library allocates.
    std::vector<RenderPass*>& passes = m_queue.m_passes;
    for (size_t i = 1; i < passes.size(); ++i) {
        for (size_t k = i; k > 0 && passes[k]->event < passes[k - 1]->event; --k)
            std::swap(passes[k], passes[k - 1]);
    }
    if (passes.empty()) return;
    m_temporaries.Request(
        "_CameraDepthTexture",
        {.width = m_data.target.width, .height = m_data.target.height, .format = TextureFormat::Depth},
        TextureFilter::Point);
}

void CameraFrame::FindVisible() {
    DrawWorld::Get().Refresh();
    m_lighting.Choose(m_view.position);
    // A frame within another one goes on with its programs.
    if (g_running == 1)
        MaterialDraw::shadowless =
            !m_lighting.sun || !m_lighting.sun->shadows || m_lighting.sun->shadowStrength <= 0;
    m_frameData.Begin();
    const PipelineSettings& settings = LivePipeline();
    const float distance = m_camera->GetComponent<SmallPicture>() ? 0 : settings.shadowDistance;
    const size_t shadows = m_shadow.Place(m_view, m_lighting, distance, settings.shadowSize);
    const View* views[] = {&m_view, &m_shadow.PartView(0), &m_shadow.PartView(1)};
    m_visible.Find({views, 1 + shadows}, m_lighting, m_frameData);
    m_frameData.Upload();
    if (shadows > 0) m_shadow.Draw(shadows, m_visible, m_frameData);
    m_viewData = DataOf(m_view, m_lighting);
    m_shadow.Describe(m_viewData);
    GiveView();
}

void CameraFrame::GiveView() const {
    m_shadow.Publish();
    UploadViewData(m_viewData);
}

void CameraFrame::RunStages() {
    // What a pass has drawn before would be taken for a surface.
    if (Limits().lightsPictures &&
        (m_queue.m_passes.empty() || m_queue.m_passes.front()->event >= frameevent::Opaque))
        DrawSurfaces();
    constexpr Stage Stages[] = {{frameevent::Opaque, &CameraFrame::DrawOpaque},
                                {frameevent::Sky, &CameraFrame::DrawSky},
                                {frameevent::Transparent, &CameraFrame::DrawTransparent}};
    size_t next = 0;
    const auto runPasses = [&](int before) {
        while (next < m_queue.m_passes.size() && m_queue.m_passes[next]->event < before)
            RunPass(*m_queue.m_passes[next++]);
    };
    for (const Stage& stage : Stages) {
        runPasses(stage.event);
        BindTarget(*m_colour, true);
        (this->*stage.draw)();
    }
    runPasses(INT32_MAX);
}

void CameraFrame::RunPass(RenderPass& pass) {
    Guarded("Render pass", [&] {
        CommandBuffer& commands = CommandBuffer::Take("Configure");
        pass.m_target = {};
        pass.m_clears = false;
        pass.Configure(commands, m_data.target);
        commands.SetTarget(pass.m_target ? pass.m_target : TargetHandle(TargetHandle::Place::Camera));
        if (pass.m_clears) commands.Clear(true, true, pass.m_clear);
        commands.Execute();
        CommandBuffer::GiveBack(commands);
        DrawContext context;
        pass.Execute(context, m_data);
    });
}

bool DrawContext::DrawRenderers(const DrawFilter& filter) {
    CameraFrame* frame = CameraFrame::Current();
    return frame && frame->DrawAgain(filter);
}

bool CameraFrame::DrawAgain(const DrawFilter& filter) {
    if (!RenderTexture::Active()) return false;
    if (!m_again) m_again = std::make_unique<std::pair<FrameData, Visible>>();
    auto& [data, visible] = *m_again;
    View view = m_view;
    view.layers &= filter.layers;
    const View* views[] = {&view};
    data.Begin();
    visible.Find(views, m_lighting, data, filter.only);
    if (visible.Items().empty()) return false;
    data.Upload();
    std::array<MaterialDraw::Use*, 2> over{};
    if (filter.material) {
        MaterialDraw& draw = MaterialDraw::Prepare(*filter.material, NextFrameNumber());
        for (size_t skinned = 0; skinned < 2; ++skinned)
            over[skinned] = PreparePass(draw, static_cast<size_t>(filter.pass), skinned == 1);
    }
    BindTarget(*RenderTexture::Active(), true);
    visible.List(0).DrawAgain(visible.Items(), filter, filter.material ? &over : nullptr, data,
                              m_view.upsideDown);
    return true;
}

void CameraFrame::CleanUp() {
    if (m_queue.m_passes.empty()) return;
    CommandBuffer& commands = CommandBuffer::Take("FrameCleanup");
    for (RenderPass* pass : m_queue.m_passes) Guarded("Render pass", [&] { pass->FrameCleanup(commands); });
    commands.Execute();
    CommandBuffer::GiveBack(commands);
    m_temporaries.ReleaseAll();
}

Asset<RenderTexture> CameraFrame::RunImageHooks() {
    Asset<RenderTexture> picture = m_colour;
    const std::vector<Component*>& components = m_camera->Owner().Components();
    for (size_t i = 0; i < components.size(); ++i) {
        auto* hook = dynamic_cast<ImageHook*>(components[i]);
        if (!hook || !components[i]->ActiveAndEnabled()) continue;
        TextureDescription plain = m_data.target;
        plain.samples = 1;
        const Asset<RenderTexture> next = RenderTexture::GetTemporary(plain);
        Guarded("Image hook", [&] { hook->OnImage(picture, next); });
        if (picture != m_colour) RenderTexture::ReleaseTemporary(picture);
        picture = next;
    }
    return picture;
}

// --- The built-in stages

void CameraFrame::DrawSurfaces() {
    m_surfaces = RenderTexture::GetTemporary(
        {.width = m_data.target.width, .height = m_data.target.height, .format = TextureFormat::Numbers});
    BindTarget(*m_surfaces, *m_colour);
    m_visible.List(0).DrawPicture(m_visible.Items(), 0, LastOpaqueQueue, m_frameData, m_view.upsideDown,
                                  DrawList::Kind::Surfaces);
    // Whoever reads a picture waits until the driver has done all that it was told. Before it lights these,
    // it has to anyway.
    PassScreenOn();
}

void CameraFrame::DrawOpaque() {
    std::optional<DrawList::Kind> kind;
    if (m_surfaces) {
        DrawBackground(LightMaterial(), m_surfaces.Get());
        // The driver begins with it while the rest is put together.
        gl.Flush();
        RenderTexture::ReleaseTemporary(std::exchange(m_surfaces, nullptr));
        kind = DrawList::Kind::Lit;
    }
    m_visible.List(0).DrawPicture(m_visible.Items(), 0, LastOpaqueQueue, m_frameData, m_view.upsideDown,
                                  kind);
    if (!m_queue.m_passes.empty()) KeepDepth();
}

void CameraFrame::DrawSky() {
    if (m_camera->clear != CameraClear::Sky) return;
    const std::vector<Sky*>& skies = DrawWorld::Get().skies;
    // An empty world lies behind a page that covers it, and the built-in sky is the dearest thing to draw.
    if (skies.empty() && m_visible.Items().empty()) return ClearTarget(*m_colour, true, false, {0, 0, 0, 1});
    const Material* own = skies.empty() ? nullptr : skies.front()->material.Get();
    DrawBackground(own ? *own : BuiltInSky());
}

void CameraFrame::DrawTransparent() {
    m_visible.List(0).DrawPicture(m_visible.Items(), LastOpaqueQueue + 1, INT32_MAX, m_frameData,
                                  m_view.upsideDown);
}

/// Passes read the depth while they draw into the picture, so they get a copy.
void CameraFrame::KeepDepth() {
    const Asset<RenderTexture>* copy = m_temporaries.Find("_CameraDepthTexture");
    if (!copy) return;
    const int width = m_data.target.width, height = m_data.target.height;
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, GpuTexture::UseTarget(*m_colour).framebuffer);
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, GpuTexture::UseTarget(**copy).framebuffer);
    gl.BlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    gl.BindFramebuffer(GL_FRAMEBUFFER, gpuState.Framebuffer());
}

}  // namespace engine
