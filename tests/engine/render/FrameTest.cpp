#include <array>
#include <cmath>

#include "Allocations.h"
#include "Stage.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/Shapes.h"
#include "engine/render/frame/ViewData.h"

using namespace engine;

namespace {

std::vector<std::string> g_log;

/// Logs its calls in `g_log`, and calls `work` when it's executed.
class Recorded : public RenderPass {
public:
    std::string name;
    std::function<void()> work;

    void Configure(CommandBuffer&, const TextureDescription& camera) override {
        g_log.push_back("configure " + name);
        EXPECT_EQ(camera.width, 64);
    }
    void Execute(DrawContext&, const RenderingData&) override {
        g_log.push_back("execute " + name);
        if (work) work();
    }
    void FrameCleanup(CommandBuffer&) override { g_log.push_back("cleanup " + name); }
};

/// Queues two render passes that log their calls, for example "A1" at the event `first` and "A2" at the event
/// `second`. Cameras without post-processing get none.
class Recorder : public RenderFeature {
public:
    int first = frameevent::AfterSky, second = frameevent::AfterOpaque;
    std::string label;
    Asset<Shader> shader;
    Colour colour;

    void Create() override { g_log.push_back("create " + label); }
    void Release() override { g_log.push_back("end " + label); }
    void AddRenderPasses(PassQueue& queue, const RenderingData& data) override {
        EXPECT_TRUE(queue.ColourTarget());
        if (!data.postProcessing) return;
        m_a.name = label + "1";
        m_b.name = label + "2";
        m_a.event = first;
        m_b.event = second;
        queue.Add(m_a);
        queue.Add(m_b);
    }
    BOOST_DESCRIBE_CLASS(Recorder, (RenderFeature), (first, second, label, shader, colour), (), ())

private:
    Recorded m_a, m_b;
};

/// Queues one render pass, which calls the function that the test has stored in `pass.work`.
class Custom : public RenderFeature {
public:
    Recorded pass;
    void AddRenderPasses(PassQueue& queue, const RenderingData&) override { queue.Add(pass); }
};

/// Returns settings with one render pass, which calls `work` at an event of the frame.
Asset<PipelineSettings> WithPass(int event, std::function<void()> work) {
    auto settings = Asset<PipelineSettings>::Make();
    auto feature = std::make_unique<Custom>();
    feature->pass.event = event;
    feature->pass.work = std::move(work);
    settings->features.push_back(std::move(feature));
    return settings;
}

}  // namespace

/// The log is empty before each test.
class Frame : public Stage {
protected:
    Frame() { g_log.clear(); }
};

TEST_F(Frame, PassesRunInOrderOfTheirEventsWhileTheirSettingsAreInUse) {
    // The features A, X and B. X is inactive. B's first pass runs before everything else.
    RenderFeature::Register<Recorder>();
    const std::string type = TypeName<Recorder>();
    const auto settings = PipelineSettings::Load(
        R"({"name":"Low","renderScale":1,"features":[
            {"type":")" +
        type + R"(","fields":{"label":"A","shader":"Unlit","colour":[1,0,0,1]}},
            {"type":"Not.Known"},
            {"type":")" +
        type + R"(","active":false,"fields":{"label":"X"}},
            {"type":")" +
        type + R"(","fields":{"label":"B","first":0}}]})");
    const auto& first = static_cast<const Recorder&>(*settings->features.at(0));
    EXPECT_EQ(first.shader, Shader::Find("Unlit"));
    EXPECT_EQ(first.colour, Red);

    // New settings take effect in the next frame. The features queue no passes yet, because no camera has
    // post-processing.
    EXPECT_FALSE(PipelineSettings::HasCustom());
    PipelineSettings::SetCurrent(settings);
    EXPECT_TRUE(PipelineSettings::HasCustom());
    EXPECT_TRUE(g_log.empty());
    Seen();
    EXPECT_EQ(g_log, (std::vector<std::string>{"create A", "create X", "create B"}));

    // B1 runs at event 0, A2 and B2 at AfterOpaque as they were queued, A1 at AfterSky.
    g_log.clear();
    CameraPipelineData::GetOrAdd(*camera).postProcessing = true;
    Seen();
    EXPECT_EQ(g_log, (std::vector<std::string>{"configure B1", "execute B1", "configure A2", "execute A2",
                                               "configure B2", "execute B2", "configure A1", "execute A1",
                                               "cleanup B1", "cleanup A2", "cleanup B2", "cleanup A1"}));

    // Without the settings, their features are released.
    g_log.clear();
    PipelineSettings::SetCurrent(nullptr);
    Seen();
    EXPECT_EQ(g_log, (std::vector<std::string>{"end A", "end X", "end B"}));
}

TEST_F(Frame, PassSeesWhatIsDrawnBeforeItsEvent) {
    // A green transparent square in front of a red opaque one
    Put(Quad(2), Plain(Red));
    const auto glass = Plain(Green);
    glass->SetRenderQueue(3000);
    Put(Quad(0.5f), glass, {0, 0, 1});

    // Settings files have the events as numbers, so these must stay the same.
    const std::pair<int, char> cases[] = {{0, 'k'},     // Start
                                          {250, 'k'},   // BeforeOpaque
                                          {300, 'r'},   // AfterOpaque
                                          {450, 'r'},   // BeforeTransparent
                                          {500, 'g'}};  // AfterTransparent
    for (const auto& [event, letter] : cases) {
        char seen = '?';
        PipelineSettings::SetCurrent(WithPass(event, [&] {
            // Copy the picture as it is at this event, and read the pixel in the middle.
            CommandBuffer commands("Look");
            commands.RequestTemporary("_Look", {.width = 64, .height = 64});
            commands.DrawTexture(TargetHandle::Place::Camera, "_Look");
            commands.Execute();
            const auto read = Asset<Texture>::Make(1, 1);
            read->ReadPixels({32, 32, 1, 1});
            seen = Letter(read->GetPixel(0, 0));

            // Let the rest of the frame draw into the camera's picture again.
            commands.Reset();
            commands.SetTarget(TargetHandle::Place::Camera);
            commands.Execute();
        }));
        EXPECT_EQ(Seen(), 'g') << "the finished frame";
        EXPECT_EQ(seen, letter) << "at event " << event;
    }
}

TEST_F(Frame, TextureNamesAreLookedUpWhenEachCommandRuns) {
    PipelineSettings::SetCurrent(WithPass(frameevent::AfterPostProcessing, [] {
        // _One is red, _Two is blue.
        const TextureDescription small{.width = 8, .height = 8};
        CommandBuffer& commands = CommandBuffer::TakeFromPool("Test");
        EXPECT_EQ(commands.Count(), 0u);
        commands.ReleaseTemporary("_NeverHeld");  // does nothing
        commands.RequestTemporary("_One", small);
        commands.SetTarget("_One", false);
        commands.Clear(true, true, Red);
        commands.RequestTemporary("_Two", small);
        commands.SetTarget("_Two");
        commands.Clear(true, true, Blue);

        // This material draws the global texture _SecondTex.
        static const auto material = Asset<Material>::Make(Shader::Parse(R"(
@shader Test/Second
@pass Second
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _SecondTex;
in vec2 uv;
out vec4 result;
void main() { result = texture(_SecondTex, uv); }
)",
                                                                         "Second.shader"));

        // The global texture changes between two draws. Each draw must use the one that was set right before
        // it: _Three gets red, and the camera's picture gets blue.
        commands.RequestTemporary("_Three", small);
        commands.SetGlobalTexture("_SecondTex", "_One");
        commands.DrawTexture("_Two", "_Three", material);
        commands.SetGlobalTexture("_SecondTex", "_Two");
        commands.DrawTexture("_One", TargetHandle::Place::Camera, material);

        // Copy the red of _Three to _Four, and leave _Four as the target that ReadPixels() reads from.
        commands.RequestTemporary("_Four", small);
        commands.CopyTexture("_Three", "_Four");
        commands.BeginDebugGroup("Outer");
        commands.BeginDebugGroup("Inner");
        commands.SetTarget("_Four");
        commands.EndDebugGroup("Inner");
        commands.EndDebugGroup("Outer");
        commands.Execute();
        CommandBuffer::ReturnToPool(commands);

        const auto read = Asset<Texture>::Make(1, 1);
        read->ReadPixels({4, 4, 1, 1});
        EXPECT_EQ(Letter(read->GetPixel(0, 0)), 'r');
    }));
    EXPECT_EQ(Seen(), 'b');

    // Temporary textures that weren't released are gone after the frame.
    EXPECT_FALSE(ShaderGlobals().GetTexture("_Four"));
}

TEST_F(Frame, PassCanReadTheDepthOfDrawnObjects) {
    Put(Quad(0.5f), Plain(Red), {0, 0, 1});
    PipelineSettings::SetCurrent(WithPass(frameevent::AfterSky, [] {
        // Draws green where an object has been drawn, and blue where there is none.
        static const auto depth = Asset<Material>::Make(Shader::Parse(R"(
@shader Test/Depth
@pass Depth
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _CameraDepthTexture;
in vec2 uv;
out vec4 result;
void main() { result = texture(_CameraDepthTexture, uv).r < 1.0 ? vec4(0, 1, 0, 1) : vec4(0, 0, 1, 1); }
)",
                                                                      "Depth.shader"));
        CommandBuffer commands;
        commands.DrawTexture(nullptr, TargetHandle::Place::Camera, depth);
        commands.Execute();
    }));

    EXPECT_EQ(Seen(), 'g');
    EXPECT_EQ(Seen(0.9f), 'b');
}

TEST_F(Frame, TextureIsCopiedIntoOneMipLevelOfAnother) {
    // The levels of the pyramid are 8, 4, 2 and 1 pixels wide. So a texture of 4 pixels fits into level 1.
    const auto pyramid = Asset<RenderTexture>::Make(
        TextureDescription{.width = 8, .height = 8, .format = TextureFormat::RHalf, .mips = 4});
    const auto small = Asset<RenderTexture>::Make(
        TextureDescription{.width = 4, .height = 4, .format = TextureFormat::RHalf});

    // Make the pyramid black and the small texture red, then copy the red into level 1.
    CommandBuffer commands;
    commands.SetTarget(pyramid);
    commands.Clear(false, true, Colour::Black());
    commands.SetTarget(small);
    commands.Clear(false, true, Red);
    commands.CopyTexture(small, pyramid, 1);
    commands.Execute();
    RenderTexture::SetActive(nullptr);

    // This material draws the level that _Level selects.
    const auto material = Asset<Material>::Make(Shader::Parse(R"(
@shader Test/Level
@value _MainTex texture black main
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
uniform sampler2D _MainTex;
uniform float _Level;
out vec4 result;
void main() { result = vec4(textureLod(_MainTex, vec2(0.5), _Level).r, 0.0, 0.0, 1.0); }
)",
                                                              "Level.shader"));
    material->SetMainTexture(pyramid);
    Put(Quad(), material);

    EXPECT_EQ(Seen(), 'k') << "level 0 is still black";
    material->SetFloat("_Level", 1);
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(Frame, QueuedFunctionRunsOnceAfterTheFrameUnlessItsHandleIsGone) {
    auto player = std::make_shared<int>(5), gone = std::make_shared<int>(6);
    // The event's number and the value behind its handle, for each call
    std::vector<std::pair<int, int>> calls;
    const auto record = [&](int event, void* handle) {
        calls.emplace_back(event, *static_cast<int*>(handle));
    };
    render::QueueEvent(record, 1, player);
    render::QueueEvent(record, 2, gone);
    render::QueueEvent(record, 3, player);
    gone = nullptr;
    EXPECT_TRUE(calls.empty());

    app.RunFrame();
    EXPECT_EQ(calls, (std::vector<std::pair<int, int>>{{1, 5}, {3, 5}}));

    app.RunFrame();
    EXPECT_EQ(calls.size(), 2u) << "no function runs twice";
}

TEST_F(Frame, InstancingDoesntChangeThePicture) {
    // 300 squares that share one mesh and three materials. Some are mirrored, and some have values of their
    // own.
    const Asset<Mesh> mesh = Quad(0.3f);
    const Asset<Material> materials[] = {Plain(Red, "Standard"), Plain(Green, "Standard"),
                                         Plain({0, 0, 1, 0.5f}, "Transparent")};
    PropertyBlock block;
    block.SetColour("_Color", Colour::White());
    for (int i = 0; i < 300; ++i) {
        const auto column = static_cast<float>(i % 20), row = static_cast<float>(i / 20);
        MeshRenderer* thing =
            Put(mesh, materials[i % 5 % 3], {column * 0.4f - 4, row * 0.2f - 1.5f, 2 + row + column * 0.01f});
        if (i % 7 == 0) thing->Transform().SetLocalScale({-1, 1, 1});
        if (i % 50 == 0) thing->SetPropertyBlock(block);
    }

    // A floor, the sun and a lamp
    MeshRenderer* floor = Put(Quad(20), Plain(Colour::White(), "Standard"), {0, -2, 10});
    floor->Transform().SetEuler({90, 0, 0});
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({50, 30, 0});
    const auto lamp = SceneObject::Create("Lamp")->AddComponent<Light>();
    lamp->Transform().SetPosition({1, 0, 5});
    lamp->range = 3;

    // From each of three directions, take a screenshot with instancing and one without.
    std::vector<std::string> pictures;
    for (const float turn : {0.0f, 25.0f, 50.0f}) {
        camera->Transform().SetEuler({0, turn, 0});
        pictures.push_back(render::TakeScreenshot()->EncodePng());
        render::SetInstancing(false);
        EXPECT_EQ(render::TakeScreenshot()->EncodePng(), pictures.back()) << "camera turned by " << turn;
        render::SetInstancing(true);
    }
    EXPECT_NE(pictures[0], pictures[1]) << "the directions show different things";
}

TEST_F(Frame, DeferredShadingLooksLikeForwardShading) {
    auto settings = Asset<PipelineSettings>::Make();
    settings->samples = 1;
    PipelineSettings::SetCurrent(settings);

    // A row of balls with different materials, each with a transparent ball above it
    const struct {
        const char* name;
        float value;
        const char* shader = "Standard";
        Colour glow;
    } looks[] = {{"_Roughness", 0.2f}, {"_Metallic", 1},           {"_Soft", 1},
                 {"_Cull", 0},         {"_Roughness", 1, "Unlit"}, {"_Roughness", 1, "Standard", Green}};
    float x = -2.5f;
    for (const auto& look : looks) {
        const Asset<Material> material = Plain({0.8f, 0.4f, 0.2f, 1}, look.shader);
        material->SetFloat(look.name, look.value);
        material->SetColour("_Emission", look.glow);
        Put(shapes::Ball(), material, {x, 0, 3});
        Put(shapes::Ball(), Plain({0, 0, 1, 0.5f}, "Ostrel/Transparent"), {x, 0.6f, 2.5f});
        x += 1;
    }

    // A floor, the sun and a lamp
    Put(Quad(20), Plain(Colour::White(), "Standard"), {0, -1, 10})->Transform().SetEuler({90, 0, 0});
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({50, 30, 0});
    SceneObject::Create("Lamp")->AddComponent<Light>()->range = 4;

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
    EXPECT_GT(lit, 1000) << "of 64 x 64 pixels";
    // Rounding differs between the two ways. Without any difference, the switch had no effect.
    EXPECT_GT(different, 0);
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

    // Walk along the row in steps of 5 cm. `shares` has the brightness of every lamp, from 0 (off) to 1.
    std::array<float, Lamps> before{};
    for (float x = 0; x < Apart * Lamps; x += 0.05f) {
        Lighting lighting;
        lighting.ChooseLights({x, 1.6f, 0});
        std::array<float, Lamps> shares{};
        for (size_t i = 0; i < lighting.lampCount; ++i)
            shares[static_cast<size_t>(std::lround(lighting.places[i].x / Apart))] = lighting.shares[i];

        for (size_t i = 0; i < Lamps && x > 0; ++i)
            ASSERT_NEAR(shares[i], before[i], 0.1f) << "lamp " << i << ", viewer at " << x;
        ASSERT_EQ(lighting.shares[0], 1) << "the most important lamp is fully lit";
        before = shares;
    }
}

TEST_F(Frame, FramesWithoutNewObjectsAllocateNoMemory) {
    // Fifty objects, one of them with its own colour, under a sun
    const Asset<Mesh> mesh = Quad(0.1f);
    std::vector<MeshRenderer*> things;
    for (int i = 0; i < 50; ++i)
        things.push_back(Put(mesh, Plain(Red, "Standard"), {0, 0, 2 + static_cast<float>(i)}));
    PropertyBlock block;
    block.SetColour("_Color", Green);
    things[3]->SetPropertyBlock(block);
    SceneObject::Create("Sun")->AddComponent<Light>()->kind = LightKind::Directional;

    // A render pass that copies the picture
    render::DrawEveryFrame(true);
    PipelineSettings::SetCurrent(WithPass(frameevent::AfterOpaque, [] {
        CommandBuffer& commands = CommandBuffer::TakeFromPool("");
        commands.RequestTemporary("_Copy", {.width = 64, .height = 64});
        commands.DrawTexture(TargetHandle::Place::Camera, "_Copy");
        commands.Execute();
        CommandBuffer::ReturnToPool(commands);
        g_log.clear();
    }));

    const auto runTenFrames = [&] {
        for (int i = 0; i < 10; ++i) {
            things[0]->Transform().SetPosition({0, 0.01f * static_cast<float>(i), 2});
            app.RunFrame();
        }
    };
    // The first frames may allocate what later ones use again.
    runTenFrames();
    const size_t before = Allocations();
    runTenFrames();
    EXPECT_EQ(Allocations() - before, 0u);
}
