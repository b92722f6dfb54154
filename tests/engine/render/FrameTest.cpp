#include <array>
#include <cmath>

#include "Allocations.h"
#include "Stage.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/Shapes.h"
#include "engine/render/frame/ViewData.h"

using namespace engine;
using testing::ElementsAre;

namespace {

std::vector<std::string> g_log;
std::vector<std::string> TakeLog() { return std::exchange(g_log, {}); }

/// Queues one render pass for cameras with post-processing. Logs when the feature begins and ends, and what
/// its pass does: "fog begins", "configure fog", "run fog", "clean up fog", "fog ends".
class LoggedFeature : public RenderFeature {
public:
    struct Pass : RenderPass {
        std::string label;

        void Configure(CommandBuffer&, const TextureDescription& camera) override {
            g_log.push_back("configure " + label);
            EXPECT_EQ(camera.width, 64);
        }
        void Execute(DrawContext&, const RenderingData&) override { g_log.push_back("run " + label); }
        void FrameCleanup(CommandBuffer&) override { g_log.push_back("clean up " + label); }
    };

    std::string label;
    int event = frameevent::AfterOpaque;
    Asset<Shader> shader;
    Colour colour;

    void Create() override { g_log.push_back(label + " begins"); }
    void Release() override { g_log.push_back(label + " ends"); }
    void AddRenderPasses(PassQueue& queue, const RenderingData& data) override {
        EXPECT_TRUE(queue.ColourTarget());
        if (!data.postProcessing) return;
        m_pass.label = label;
        m_pass.event = event;
        queue.Add(m_pass);
    }
    BOOST_DESCRIBE_CLASS(LoggedFeature, (RenderFeature), (label, event, shader, colour), (), ())

private:
    Pass m_pass;
};

LoggedFeature& AddLoggedFeature(PipelineSettings& settings, const char* label, int event) {
    auto feature = std::make_unique<LoggedFeature>();
    feature->label = label;
    feature->event = event;
    settings.features.push_back(std::move(feature));
    return static_cast<LoggedFeature&>(*settings.features.back());
}

/// Queues one render pass, which calls a function of the test.
class WorkFeature : public RenderFeature {
public:
    struct Pass : RenderPass {
        std::function<void()> work;
        void Execute(DrawContext&, const RenderingData&) override { work(); }
    } pass;
    void AddRenderPasses(PassQueue& queue, const RenderingData&) override { queue.Add(pass); }
};

/// Lets a render pass call `work` at this event of each frame.
void RunInFrames(int event, std::function<void()> work) {
    auto settings = Asset<PipelineSettings>::Make();
    auto feature = std::make_unique<WorkFeature>();
    feature->pass.event = event;
    feature->pass.work = std::move(work);
    settings->features.push_back(std::move(feature));
    PipelineSettings::SetCurrent(settings);
}

/// Returns a material that fills a texture or the screen. The code sets `result`; `uv` goes from 0 to 1.
Asset<Material> FillingMaterial(const std::string& code) {
    return Asset<Material>::Make(Shader::Parse(R"(
@shader Test/Fill
@pass Fill
@vertex
@include FullScreen.glsl
@fragment
in vec2 uv;
out vec4 result;
)" + code,
                                               "Fill.shader"));
}

}  // namespace

TEST(PipelineSettings, FeaturesAreLoadedWithTheirFieldsIfTheirTypeIsKnown) {
    RenderFeature::Register<LoggedFeature>();
    const auto settings = PipelineSettings::Load(R"({"features":[{"type":"Not.Known"},{"type":")" +
                                                 TypeName<LoggedFeature>() + R"(","active":false,
        "fields":{"label":"fog","event":0,"shader":"Unlit","colour":[1,0,0,1]}}]})");

    ASSERT_EQ(settings->features.size(), 1u);
    const auto& fog = static_cast<const LoggedFeature&>(*settings->features[0]);
    EXPECT_FALSE(fog.active);
    EXPECT_EQ(fog.label, "fog");
    EXPECT_EQ(fog.event, 0);
    EXPECT_EQ(fog.shader, Shader::Find("Unlit"));
    EXPECT_EQ(fog.colour, Red);
}

/// The log is empty before each test.
class Frame : public Stage {
protected:
    Frame() { g_log.clear(); }
    /// Adds a white floor at this height, the sun, and a lamp beside the camera.
    static void AddLitFloor(float height) {
        MeshRenderer* floor = Put(Quad(20), Plain(Colour::White(), "Standard"), {0, height, 10});
        floor->Transform().SetEuler({90, 0, 0});
        const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
        sun->kind = LightKind::Directional;
        sun->Transform().SetEuler({50, 30, 0});
        SceneObject::Create("Lamp")->AddComponent<Light>()->range = 4;
    }
};

TEST_F(Frame, FeaturesRunTheirPassesInTheOrderOfTheirEvents) {
    auto settings = Asset<PipelineSettings>::Make();
    AddLoggedFeature(*settings, "sky", frameevent::AfterSky);
    AddLoggedFeature(*settings, "opaque 1", frameevent::AfterOpaque);
    AddLoggedFeature(*settings, "inactive", frameevent::Start).active = false;
    AddLoggedFeature(*settings, "start", frameevent::Start);
    AddLoggedFeature(*settings, "opaque 2", frameevent::AfterOpaque);

    // The features begin with the next frame. They have no passes for a camera without post-processing.
    EXPECT_FALSE(PipelineSettings::HasCustom());
    PipelineSettings::SetCurrent(settings);
    EXPECT_TRUE(PipelineSettings::HasCustom());
    EXPECT_THAT(TakeLog(), ElementsAre());
    DrawScene();
    EXPECT_THAT(TakeLog(), ElementsAre("sky begins", "opaque 1 begins", "inactive begins", "start begins",
                                       "opaque 2 begins"));

    CameraPipelineData::GetOrAdd(*camera).postProcessing = true;
    DrawScene();
    EXPECT_THAT(TakeLog(),
                ElementsAre("configure start", "run start", "configure opaque 1", "run opaque 1",
                            "configure opaque 2", "run opaque 2", "configure sky", "run sky",
                            "clean up start", "clean up opaque 1", "clean up opaque 2", "clean up sky"));

    PipelineSettings::SetCurrent(nullptr);
    DrawScene();
    EXPECT_THAT(TakeLog(),
                ElementsAre("sky ends", "opaque 1 ends", "inactive ends", "start ends", "opaque 2 ends"));
}

TEST_F(Frame, PassSeesWhatIsDrawnBeforeItsEvent) {
    // A green transparent square in front of a red opaque one
    Put(Quad(2), Plain(Red));
    const auto glass = Plain(Green);
    glass->SetRenderQueue(3000);
    Put(Quad(0.5f), glass, {0, 0, 1});

    // These numbers are also in settings files.
    const struct {
        const char* event;
        int number;
        const char* seen;
    } cases[] = {{"start", 0, "black"},
                 {"before opaque objects", 250, "black"},
                 {"after opaque objects", 300, "red"},
                 {"before transparent objects", 450, "red"},
                 {"after transparent objects", 500, "green"}};
    for (const auto& each : cases) {
        std::string seen;
        RunInFrames(each.number, [&] {
            // Copy the picture, and read the pixel in its middle.
            CommandBuffer commands;
            commands.RequestTemporary("_Copy", {.width = 64, .height = 64});
            commands.DrawTexture(TargetHandle::Place::Camera, "_Copy");
            commands.Execute();
            const auto middle = Asset<Texture>::Make(1, 1);
            middle->ReadPixels({32, 32, 1, 1});
            seen = ColourName(middle->GetPixel(0, 0));
        });
        EXPECT_EQ(DrawnColour(), "green") << "the finished frame, with a pass at " << each.event;
        EXPECT_EQ(seen, each.seen) << each.event;
    }
}

TEST_F(Frame, DrawCommandUsesTheGlobalTextureThatWasSetBeforeIt) {
    const auto showGlobalTexture = FillingMaterial(R"(
uniform sampler2D _Shown;
void main() { result = texture(_Shown, uv); }
)");
    RunInFrames(frameevent::AfterPostProcessing, [&] {
        CommandBuffer commands;
        commands.ReleaseTemporary("_Unknown");  // does nothing
        const TextureDescription small{.width = 8, .height = 8};
        commands.BeginDebugGroup("Fill two textures");
        for (const auto& [name, colour] : {std::pair("_Red", Red), std::pair("_Blue", Blue)}) {
            commands.BeginDebugGroup(name);
            commands.RequestTemporary(name, small);
            commands.SetTarget(name, /*keep=*/false);
            commands.Clear(/*depth=*/true, /*colour=*/true, colour);
            commands.EndDebugGroup(name);
        }
        commands.EndDebugGroup("Fill two textures");

        // Draw red into a texture, and blue into the camera's picture.
        commands.RequestTemporary("_Picture", small);
        commands.SetGlobalTexture("_Shown", "_Red");
        commands.DrawTexture(nullptr, "_Picture", showGlobalTexture);
        commands.SetGlobalTexture("_Shown", "_Blue");
        commands.DrawTexture(nullptr, TargetHandle::Place::Camera, showGlobalTexture);

        commands.RequestTemporary("_Copy", small);
        commands.CopyTexture("_Picture", "_Copy");
        commands.SetTarget("_Copy");
        commands.Execute();
        const auto pixel = Asset<Texture>::Make(1, 1);
        pixel->ReadPixels({4, 4, 1, 1});
        EXPECT_EQ(ColourName(pixel->GetPixel(0, 0)), "red");
    });
    EXPECT_EQ(DrawnColour(), "blue");
    EXPECT_FALSE(ShaderGlobals().GetTexture("_Copy")) << "temporary textures end with the frame";
}

TEST_F(Frame, PassCanReadTheDepthOfDrawnObjects) {
    Put(Quad(0.5f), Plain(Red), {0, 0, 1});
    const auto greenWhereObjectsAre = FillingMaterial(R"(
uniform sampler2D _CameraDepthTexture;
void main() { result = texture(_CameraDepthTexture, uv).r < 1.0 ? vec4(0, 1, 0, 1) : vec4(0, 0, 1, 1); }
)");
    RunInFrames(frameevent::AfterSky, [&] {
        CommandBuffer commands;
        commands.DrawTexture(nullptr, TargetHandle::Place::Camera, greenWhereObjectsAre);
        commands.Execute();
    });

    EXPECT_EQ(DrawnColour(), "green");
    EXPECT_EQ(DrawnColour(0.9f), "blue");
}

TEST_F(Frame, TextureIsCopiedIntoOneMipLevelOfAnother) {
    // Mip level 0 has 8 x 8 pixels, level 1 has 4 x 4.
    constexpr TextureFormat OnlyRed = TextureFormat::RHalf;
    const auto large =
        Asset<RenderTexture>::Make(TextureDescription{.width = 8, .height = 8, .format = OnlyRed, .mips = 4});
    const auto small =
        Asset<RenderTexture>::Make(TextureDescription{.width = 4, .height = 4, .format = OnlyRed});

    CommandBuffer commands;
    commands.SetTarget(large);
    commands.Clear(/*depth=*/false, /*colour=*/true, Colour::Black());
    commands.SetTarget(small);
    commands.Clear(/*depth=*/false, /*colour=*/true, Red);
    commands.CopyTexture(small, large, /*destinationMip=*/1);
    commands.Execute();
    RenderTexture::SetActive(nullptr);

    const auto showLevel = Asset<Material>::Make(PixelShader("@value _MainTex texture black main", R"(
uniform sampler2D _MainTex;
uniform float _Level;
void main() { result = vec4(textureLod(_MainTex, vec2(0.5), _Level).r, 0.0, 0.0, 1.0); }
)"));
    showLevel->SetMainTexture(large);
    Put(Quad(), showLevel);
    EXPECT_EQ(DrawnColour(), "black");
    showLevel->SetFloat("_Level", 1);
    EXPECT_EQ(DrawnColour(), "red");
}

TEST_F(Frame, QueuedFunctionRunsOnceAfterTheFrameUnlessItsHandleHasExpired) {
    auto kept = std::make_shared<std::string>("kept"), expired = std::make_shared<std::string>("expired");
    std::vector<std::string> calls;
    const auto record = [&](int event, void* handle) {
        calls.push_back(std::to_string(event) + " " + *static_cast<std::string*>(handle));
    };
    render::QueueEvent(record, 1, kept);
    render::QueueEvent(record, 2, expired);
    render::QueueEvent(record, 3, kept);
    expired = nullptr;
    EXPECT_THAT(calls, ElementsAre());

    app.RunFrame();
    EXPECT_THAT(calls, ElementsAre("1 kept", "3 kept"));
    app.RunFrame();
    EXPECT_THAT(calls, ElementsAre("1 kept", "3 kept"));
}

TEST_F(Frame, InstancingDoesntChangeThePicture) {
    // Instancing draws objects with equal mesh and material in one call. Some of these squares are mirrored,
    // and some are white.
    const Asset<Mesh> mesh = Quad(0.3f);
    const Asset<Material> materials[] = {Plain(Red, "Standard"), Plain(Green, "Standard"),
                                         Plain({0, 0, 1, 0.5f}, "Transparent")};
    PropertyBlock white;
    white.SetColour("_Color", Colour::White());
    for (int i = 0; i < 300; ++i) {
        const auto column = static_cast<float>(i % 20), row = static_cast<float>(i / 20);
        MeshRenderer* square =
            Put(mesh, materials[i % 5 % 3], {column * 0.4f - 4, row * 0.2f - 1.5f, 2 + row + column * 0.01f});
        if (i % 7 == 0) square->Transform().SetLocalScale({-1, 1, 1});
        if (i % 50 == 0) square->SetPropertyBlock(white);
    }
    AddLitFloor(/*height=*/-2);

    std::vector<std::string> pictures;
    for (const float turn : {0.0f, 25.0f, 50.0f}) {
        camera->Transform().SetEuler({0, turn, 0});
        pictures.push_back(render::TakeScreenshot()->EncodePng());
        render::SetInstancing(false);
        EXPECT_EQ(render::TakeScreenshot()->EncodePng(), pictures.back()) << "camera turned by " << turn;
        render::SetInstancing(true);
    }
    EXPECT_NE(pictures[0], pictures[1]) << "the camera sees something else after a turn";
}

TEST_F(Frame, DeferredShadingLooksLikeForwardShading) {
    auto settings = Asset<PipelineSettings>::Make();
    settings->samples = 1;  // deferred shading doesn't smooth edges
    PipelineSettings::SetCurrent(settings);

    // A row of balls with different materials, each with a transparent ball above it
    float x = -2.5f;
    const auto addBall = [&](const char* shader) {
        const Asset<Material> material = Plain({0.8f, 0.4f, 0.2f, 1}, shader);
        Put(shapes::Ball(), material, {x, 0, 3});
        Put(shapes::Ball(), Plain({0, 0, 1, 0.5f}, "Ostrel/Transparent"), {x, 0.6f, 2.5f});
        x += 1;
        return material;
    };
    addBall("Standard")->SetFloat("_Roughness", 0.2f);
    addBall("Standard")->SetFloat("_Metallic", 1);
    addBall("Standard")->SetFloat("_Soft", 1);
    addBall("Standard")->SetFloat("_Cull", 0);
    addBall("Standard")->SetColour("_Emission", Green);
    addBall("Unlit");
    AddLitFloor(/*height=*/-1);

    const Asset<Texture> forward = render::TakeScreenshot();
    SetDeferredShading(true);
    const Asset<Texture> deferred = render::TakeScreenshot();
    SetDeferredShading(false);

    int lit = 0, different = 0;
    for (int i = 0; i < 64 * 64; ++i) {
        const Colour a = forward->GetPixel(i % 64, i / 64), b = deferred->GetPixel(i % 64, i / 64);
        lit += a.r > 0 ? 1 : 0;
        different += a.r != b.r ? 1 : 0;
        EXPECT_NEAR(a.r, b.r, 0.02f) << "at " << i % 64 << ", " << i / 64;
        EXPECT_NEAR(a.g, b.g, 0.02f) << "at " << i % 64 << ", " << i / 64;
        EXPECT_NEAR(a.b, b.b, 0.02f) << "at " << i % 64 << ", " << i / 64;
    }
    EXPECT_GT(lit, 1000) << "most of the picture is black";
    EXPECT_GT(different, 0) << "not even rounding differs, so deferred shading was off";
}

TEST_F(Frame, LampsFadeInAndOutAsTheViewerPassesThem) {
    // A row of 40 lamps. At most 16 of them can be lit at a time.
    constexpr size_t Lamps = 40;
    constexpr float Apart = 4;
    for (size_t i = 0; i < Lamps; ++i) {
        const auto lamp = SceneObject::Create("Lamp")->AddComponent<Light>();
        lamp->Transform().SetPosition({Apart * static_cast<float>(i), 0, 0});
        lamp->range = 6;
    }
    DrawWorld::Get().UpdateRenderers();

    // Walk along the row in steps of 5 cm. From one step to the next, no lamp's brightness jumps.
    std::array<float, Lamps> before{};
    for (float x = 0; x < Apart * Lamps; x += 0.05f) {
        Lighting lighting;
        lighting.ChooseLights({x, 1.6f, 0});
        ASSERT_EQ(lighting.shares[0], 1) << "the most important lamp is fully lit";

        std::array<float, Lamps> brightness{};
        for (size_t i = 0; i < lighting.lampCount; ++i) {
            const auto lamp = static_cast<size_t>(std::lround(lighting.places[i].x / Apart));
            brightness[lamp] = lighting.shares[i];
        }
        for (size_t i = 0; i < Lamps && x > 0; ++i)
            ASSERT_NEAR(brightness[i], before[i], 0.1f) << "lamp " << i << ", viewer at " << x;
        before = brightness;
    }
}

TEST_F(Frame, FramesWithoutNewObjectsAllocateNoMemory) {
    const Asset<Mesh> mesh = Quad(0.1f);
    std::vector<MeshRenderer*> squares;
    for (int i = 0; i < 50; ++i)
        squares.push_back(Put(mesh, Plain(Red, "Standard"), {0, 0, 2 + static_cast<float>(i)}));
    PropertyBlock green;
    green.SetColour("_Color", Green);
    squares[3]->SetPropertyBlock(green);
    SceneObject::Create("Sun")->AddComponent<Light>()->kind = LightKind::Directional;

    render::DrawEveryFrame(true);
    RunInFrames(frameevent::AfterOpaque, [] {
        CommandBuffer& commands = CommandBuffer::TakeFromPool("");
        EXPECT_EQ(commands.Count(), 0u);
        commands.RequestTemporary("_Copy", {.width = 64, .height = 64});
        commands.DrawTexture(TargetHandle::Place::Camera, "_Copy");
        commands.Execute();
        CommandBuffer::ReturnToPool(commands);
    });

    const auto runTenFrames = [&] {
        for (int i = 0; i < 10; ++i) {
            squares[0]->Transform().SetPosition({0, 0.01f * static_cast<float>(i), 2});
            app.RunFrame();
        }
    };
    runTenFrames();  // may allocate what later frames use again
    const size_t before = Allocations();
    runTenFrames();
    EXPECT_EQ(Allocations() - before, 0u);
}
