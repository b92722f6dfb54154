#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "engine/render/Pipeline.h"
#include "engine/render/frame/ShadowMap.h"
#include "engine/render/frame/Temporaries.h"

namespace engine {

/// One camera's frame from the features' passes to the finished picture; Draw() reads like its list of
/// stages.
class [[gnu::visibility("hidden")]] CameraFrame {
public:
    /// Draws what the camera sees to its target or the screen.
    static void Run(Camera & camera);
    static void RunCube(Camera & camera, const CubeTexture& cube);
    /// The frame that is being drawn; none between frames.
    static CameraFrame* Current();

    /// Has the next frame that fills the screen leave its picture as it is, for its edges to be smoothed
    /// later. Who takes it gives it back with RenderTexture::ReleaseTemporary().
    static void LeavePicture(bool leave);
    static Asset<RenderTexture> TakePicture();

    const Asset<RenderTexture>& Colour() const { return m_colour; }
    /// Hands the shaders this frame's view and light.
    void GiveView() const;
    /// See DrawContext::DrawRenderers().
    bool DrawAgain(const DrawFilter& filter);

private:
    struct Stage {
        int event;
        void (CameraFrame::*draw)();
    };

    void Draw(Camera & camera, const View& view, const Asset<RenderTexture>& target, const Rectangle& part);
    void QueuePasses();
    void MakeTargets(const Asset<RenderTexture>& target, const Rectangle& part);
    void FindVisible();
    void RunStages();
    void RunPass(RenderPass & pass);
    void CleanUp();
    Asset<RenderTexture> RunImageHooks();

    void DrawSurfaces();
    void DrawOpaque();
    void DrawSky();
    void DrawTransparent();
    void KeepDepth();
    static CameraFrame& Free();

    Camera* m_camera = nullptr;
    View m_view;
    ViewData m_viewData;
    RenderingData m_data;
    PassQueue m_queue;
    Temporaries m_temporaries;
    Asset<RenderTexture> m_colour;
    /// What solid things are made of, while their light waits.
    Asset<RenderTexture> m_surfaces;
    FrameData m_frameData;
    Lighting m_lighting;
    ShadowMap m_shadow;
    Visible m_visible;
    /// What passes draw once more.
    std::unique_ptr<std::pair<FrameData, Visible>> m_again;
};

}  // namespace engine
