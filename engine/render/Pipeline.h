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

/// Where passes stand in a camera's frame. Any number between is fine; equal numbers run in the order queued.
/// Opaque, Sky and Transparent are the engine's own stages.
namespace frameevent {
constexpr int Start = 0, BeforeOpaque = 250, Opaque = 275, AfterOpaque = 300, Sky = 375, AfterSky = 400,
              BeforeTransparent = 450, Transparent = 475, AfterTransparent = 500, BeforePostProcessing = 550,
              AfterPostProcessing = 600, End = 1000;
}

/// What a pass learns about the camera whose frame it is in.
struct RenderingData {
    engine::Camera* camera = nullptr;
    /// Of the camera's colour target.
    TextureDescription target;
    float renderScale = 1;
    bool postProcessing = false;
};

/// Which of the things that the camera sees a pass draws once more, and how.
struct DrawFilter {
    /// Bits by layer number.
    uint32_t layers = UINT32_MAX;
    int lowestQueue = 0, highestQueue = INT32_MAX;
    /// A thing counts when its shader has a pass of one of these names; none means all things.
    std::vector<std::string> passes;
    /// None means all.
    std::vector<Ref<Renderer>> only;
    /// In place of their own materials, whose property blocks still hold.
    Asset<Material> material;
    int pass = 0;
    /// Solid things too, which the camera draws front to back.
    bool backToFront = false;
};

/// Carries out command buffers inside a pass, and draws things.
class DrawContext {
public:
    void Execute(const CommandBuffer& commands) { commands.Execute(); }
    /// Into the active target. False when there is nothing to draw.
    bool DrawRenderers(const DrawFilter& filter);
};

/// A step that others put into a camera's frame. Lives as long as its feature; queued anew for every frame.
class RenderPass {
public:
    virtual ~RenderPass() = default;

    int event = frameevent::AfterOpaque;

    /// Just before the pass runs; its commands are carried out at once. Call SetTarget() here.
    virtual void Configure(CommandBuffer& /*commands*/, const TextureDescription& /*camera*/) {}
    virtual void Execute(DrawContext& context, const RenderingData& data) = 0;
    /// At the end of the camera's frame, after all passes.
    virtual void FrameCleanup(CommandBuffer& /*commands*/) {}

protected:
    /// The pass draws here instead of into the camera's target.
    void SetTarget(TargetHandle target) { m_target = std::move(target); }
    void SetClear(Colour colour) { m_clear = colour, m_clears = true; }

private:
    friend class CameraFrame;
    TargetHandle m_target;
    Colour m_clear;
    bool m_clears = false;
};

/// Takes the passes of one camera's frame.
class PassQueue {
public:
    void Add(RenderPass& pass) { m_passes.push_back(&pass); }
    /// The camera's colour and depth, good within this frame.
    TargetHandle ColourTarget() const { return TargetHandle::Place::Camera; }
    TargetHandle DepthTarget() const { return PropertyName("_CameraDepthTexture"); }

private:
    friend class CameraFrame;
    std::vector<RenderPass*> m_passes;
};

/// Something that is added to the picture of every camera: makes passes once and queues them for the cameras
/// that it is for.
///
/// Members that the class describes are read from the pipeline settings. Register the type once.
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

    /// Once, when the settings that hold the feature become the live ones.
    virtual void Create() {}
    /// When other settings take over: lets go of the passes and materials that Create() made.
    virtual void End() {}
    /// For every camera and frame.
    virtual void AddRenderPasses(PassQueue& queue, const RenderingData& data) = 0;

    /// Lets settings name the type by its full name. Include FeatureTypes.h where you call it.
    template <typename T>
    static void Register();

    BOOST_DESCRIBE_CLASS(RenderFeature, (), (name, active), (), ())
};

/// How the engine draws: a scale, quality figures and an ordered list of features.
///
///     {"renderScale":1,"samples":4,"shadowDistance":60,"shadowSize":2048,
///      "features":[{"type":"Telvo.World.Mist","name":"Mist","fields":{"shader":"Ostrel/Mist","event":400}}]}
///
/// In a feature's fields a shader stands by its name and a material by its key.
class PipelineSettings {
public:
    PipelineSettings();
    ~PipelineSettings();

    /// Throws a JsonError for damage; a feature of an unknown type is logged and left out.
    static Asset<PipelineSettings> Load(std::string_view json);

    /// From the next frame on. The old ones' features are ended; none means the built-in settings.
    static void SetCurrent(Asset<PipelineSettings> settings);
    static const Asset<PipelineSettings>& Current();
    /// True once settings other than the built-in ones are live or about to be.
    static bool Configured();

    std::string name;
    float renderScale = 1;
    int samples = 4;
    float shadowDistance = 60;
    int shadowSize = 2048;
    std::vector<std::unique_ptr<RenderFeature>> features;
};

}  // namespace engine
