#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "engine/render/Pipeline.h"
#include "engine/render/frame/ShadowMap.h"
#include "engine/render/frame/TemporaryTextures.h"

namespace engine {

/// One frame of one camera: runs the render features' passes and the built-in stages, and copies the result
/// to the camera's target. Draw() shows the order of the steps.
class [[gnu::visibility("hidden")]] CameraFrame {
public:
    /// Draws what the camera sees to its target or the screen.
    static void Run(Camera& camera);
    static void DrawCubeFaces(Camera& camera, const CubeTexture& cube);
    /// Returns the frame that is being drawn, or null between frames.
    static CameraFrame* Current();

    /// After KeepPicture(true), the next frame that covers the whole screen isn't copied to the screen's
    /// texture. Instead, TakeKeptPicture() returns it, and the caller smooths its edges while copying it.
    /// This works only for frames that have the screen's resolution and still need anti-aliasing; for others,
    /// TakeKeptPicture() returns null. Release the returned texture with RenderTexture::ReleaseTemporary().
    static void KeepPicture(bool keep);
    static Asset<RenderTexture> TakeKeptPicture();

    const Asset<RenderTexture>& ColourTarget() const { return m_colour; }
    /// Uploads this frame's view, light and shadow data for the shaders.
    void UploadView() const;
    /// Draws the objects that match the filter once more; see DrawContext::DrawRenderers().
    bool DrawFiltered(const DrawFilter& filter);

private:
    struct Stage {
        int event;
        void (CameraFrame::*draw)();
    };

    void Draw(Camera & camera, const View& view, const Asset<RenderTexture>& target, const Rectangle& area);
    void QueuePasses();
    void MakeTargets(const Asset<RenderTexture>& target, const Rectangle& area);
    void FindVisible();
    void RunStages();
    void RunPass(RenderPass& pass);
    void CleanUp();
    Asset<RenderTexture> RunImageHooks();
    void DeliverPicture(const Asset<RenderTexture>& picture, const Asset<RenderTexture>& target,
                        const Rectangle& area);

    void DrawGBuffer();
    void DrawOpaque();
    void DrawSky();
    void DrawTransparent();
    void CopyDepth();
    /// Returns the frame to use for the next camera: one that isn't being drawn.
    static CameraFrame& UnusedFrame();

    Camera* m_camera = nullptr;
    View m_view;
    ViewData m_viewData;
    RenderingData m_data;
    PassQueue m_queue;
    TemporaryTextures m_temporaries;
    Asset<RenderTexture> m_colour;
    /// The G-buffer for deferred shading, until the light has been calculated from it; otherwise null.
    Asset<RenderTexture> m_gBuffer;
    FrameData m_frameData;
    Lighting m_lighting;
    ShadowMap m_shadow;
    VisibleSet m_visible;
    /// Data for DrawFiltered(), created when it's first called.
    std::unique_ptr<std::pair<FrameData, VisibleSet>> m_filtered;
};

}  // namespace engine
