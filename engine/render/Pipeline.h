#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/render/Camera.h"
#include "engine/render/CommandBuffer.h"

namespace engine {

class Renderer;

/// Points in a camera's frame at which passes can run. Values in between are allowed; passes with
/// equal values run in the order in which they were queued. Opaque, Sky and Transparent are the
/// engine's own stages.
namespace frameevent {
constexpr int Start = 0, BeforeOpaque = 250, Opaque = 275, AfterOpaque = 300, Sky = 375, AfterSky = 400,
              BeforeTransparent = 450, Transparent = 475, AfterTransparent = 500, BeforePostProcessing = 550,
              AfterPostProcessing = 600, End = 1000;
}

/// Information for a pass about the camera whose frame is being drawn.
struct RenderingData {
    engine::Camera* camera = nullptr;
    /// Size and format of the camera's colour target.
    TextureDescription target;
    float renderScale = 1;
    bool postProcessing = false;
};

/// Tells DrawContext::DrawRenderers() which objects in the camera's view to draw once more, and how.
struct DrawFilter {
    /// Layers to draw, one bit per layer number.
    uint32_t layers = UINT32_MAX;
    int lowestQueue = 0, highestQueue = INT32_MAX;
    /// Names of shader passes. Only objects whose shader has one of these passes are drawn; empty means all
    /// objects. This doesn't select the pass to draw with: that's the shader's first one, or `pass` if
    /// `material` is set.
    std::vector<std::string> passes;
    /// Renderers to draw; empty means all.
    std::vector<Ref<Renderer>> renderers;
    /// `material`: replaces the objects' own materials; null to keep them. `pass`: index of the pass of
    /// `material` to draw with. The objects' property blocks apply in both cases.
    Asset<Material> material;
    int pass = 0;
    /// True to draw opaque objects back to front, like transparent ones. By default, they're drawn front to
    /// back.
    bool backToFront = false;
};

/// Lets a pass run command buffers and draw objects.
class DrawContext {
public:
    void Execute(const CommandBuffer& commands) { commands.Execute(); }
    /// Draws the objects that match the filter into the active target. Returns false if there is no active
    /// target, or if no object of the filter's `layers` and `renderers` is in view; its queues and passes
    /// don't matter for this.
    bool DrawRenderers(const DrawFilter& filter);
};

/// A step that a render feature adds to a camera's frame. The feature keeps the pass from Create() to
/// Release(), and queues it again for every frame.
class RenderPass {
public:
    virtual ~RenderPass() = default;

    int event = frameevent::AfterOpaque;

    /// Called just before Execute(). Commands that are added here run right after this call. Call SetTarget()
    /// and SetClear() here.
    virtual void Configure(CommandBuffer& /*commands*/, const TextureDescription& /*camera*/) {}
    virtual void Execute(DrawContext& context, const RenderingData& data) = 0;
    /// Called at the end of the camera's frame, after all passes.
    virtual void FrameCleanup(CommandBuffer& /*commands*/) {}

protected:
    /// Makes the pass draw into this texture instead of the camera's target.
    void SetTarget(TargetHandle target) { m_target = std::move(target); }
    void SetClear(Colour colour) { m_clearColour = colour, m_clearsTarget = true; }

private:
    friend class CameraFrame;
    TargetHandle m_target;
    Colour m_clearColour;
    bool m_clearsTarget = false;
};

/// Collects the passes for one camera's frame.
class PassQueue {
public:
    void Add(RenderPass& pass) { m_passes.push_back(&pass); }
    /// The next two functions return handles of the camera's colour and depth textures. They're valid only in
    /// this frame.
    TargetHandle ColourTarget() const { return TargetHandle::Place::Camera; }
    TargetHandle DepthTarget() const { return PropertyName("_CameraDepthTexture"); }

private:
    friend class CameraFrame;
    std::vector<RenderPass*> m_passes;
};

/// Base class of effects that add passes to the frames of cameras, such as fog. A feature creates its passes
/// once, and queues them in each frame of the cameras that should have the effect.
///
/// Members listed in BOOST_DESCRIBE_CLASS are read from the pipeline settings. Call Register() once for each
/// class.
///
///     class Mist : public RenderFeature {
///     public:
///         Asset<Shader> shader;
///         int event = frameevent::AfterSky;
///         void Create() override;
///         void AddRenderPasses(PassQueue& queue, const RenderingData& data) override;
///         BOOST_DESCRIBE_CLASS(Mist, (RenderFeature), (shader, event), (), ())
///     };
class RenderFeature {
public:
    virtual ~RenderFeature() = default;

    std::string name;
    bool active = true;

    /// Called each time the settings that contain the feature take effect.
    virtual void Create() {}
    /// Called when other settings take effect. Must release the passes and materials that Create() has made.
    virtual void Release() {}
    /// Called for every camera in every frame, to queue the feature's passes.
    virtual void AddRenderPasses(PassQueue& queue, const RenderingData& data) = 0;

    /// Lets pipeline settings refer to the class by its full name. Include FeatureTypes.h to call this.
    template <typename T>
    static void Register();

    BOOST_DESCRIBE_CLASS(RenderFeature, (), (name, active), (), ())
};

/// Defines how the engine draws: resolution, quality and an ordered list of features.
///
///     {"renderScale":1,"samples":4,"shadowDistance":60,"shadowSize":2048,
///      "features":[{"type":"Telvo.World.Mist","name":"Mist","fields":{"shader":"Ostrel/Mist","event":400}}]}
///
/// In the fields of a feature, shaders are given by name, and materials by their asset key.
class PipelineSettings {
public:
    PipelineSettings();
    ~PipelineSettings();

    /// Reads settings from JSON text. Throws a JsonError if it's invalid. Features of an unknown type are
    /// logged and left out.
    static Asset<PipelineSettings> Load(std::string_view json);

    /// Changes the settings from the next frame on, and ends the features of the old ones. Null means the
    /// built-in settings.
    static void SetCurrent(Asset<PipelineSettings> settings);
    static const Asset<PipelineSettings>& Current();
    /// Returns true if the last call of SetCurrent() has set other settings than the built-in ones.
    static bool HasCustom();

    std::string name;
    float renderScale = 1;
    int samples = 4;
    float shadowDistance = 60;
    int shadowSize = 2048;
    std::vector<std::unique_ptr<RenderFeature>> features;
};

}  // namespace engine
