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

/// Queues two render passes that log their calls. Cameras without post-processing get none.
class Recorder : public RenderFeature {
public:
    int first = 400, second = 300;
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

Asset<PipelineSettings> With(int event, std::function<void()> work) {
    auto settings = Asset<PipelineSettings>::Make();
    auto feature = std::make_unique<Custom>();
    feature->pass.event = event;
    feature->pass.work = std::move(work);
    settings->features.push_back(std::move(feature));
    return settings;
}

}  // namespace

class Frame : public Stage {
protected:
    Frame() { g_log.clear(); }
};

TEST_F(Frame, PassesRunByNumberAndEqualOnesAsQueued) {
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

    EXPECT_FALSE(PipelineSettings::HasCustom());
    PipelineSettings::SetCurrent(settings);
    EXPECT_TRUE(PipelineSettings::HasCustom());
    EXPECT_TRUE(g_log.empty()) << "live from the next frame on";
    Seen();
    EXPECT_EQ(g_log, (std::vector<std::string>{"create A", "create X", "create B"}))
        << "no camera has post-processing";

    g_log.clear();
    CameraPipelineData::GetOrAdd(*camera).postProcessing = true;
    Seen();
    EXPECT_EQ(g_log, (std::vector<std::string>{"configure B1", "execute B1", "configure A2", "execute A2",
                                               "configure B2", "execute B2", "configure A1", "execute A1",
                                               "cleanup B1", "cleanup A2", "cleanup B2", "cleanup A1"}));
    g_log.clear();
    PipelineSettings::SetCurrent(nullptr);
    Seen();
    EXPECT_EQ(g_log, (std::vector<std::string>{"end A", "end X", "end B"}));
}

TEST_F(Frame, StagesStandBetweenTheNumbers) {
    Put(Quad(2), Plain(Red));
    const auto glass = Plain(Green);
    glass->SetRenderQueue(3000);
    Put(Quad(0.5f), glass, {0, 0, 1});
    for (const auto& [event, letter] :
         std::vector<std::pair<int, char>>{{0, 'k'}, {250, 'k'}, {300, 'r'}, {450, 'r'}, {500, 'g'}}) {
        char seen = '?';
        PipelineSettings::SetCurrent(With(event, [&] {
            CommandBuffer commands("Look");
            commands.RequestTemporary("_Look", {.width = 64, .height = 64});
            commands.DrawTexture(TargetHandle::Place::Camera, "_Look");
            commands.Execute();
            const auto read = Asset<Texture>::Make(1, 1);
            read->ReadPixels({32, 32, 1, 1});
            seen = Letter(read->GetPixel(0, 0));
            commands.Reset();
            commands.SetTarget(TargetHandle::Place::Camera);
            commands.Execute();
        }));
        EXPECT_EQ(Seen(), 'g');
        EXPECT_EQ(seen, letter) << event;
    }
}

TEST_F(Frame, CommandsRunInOrderWithNamesLookedUpAsTheyRun) {
    PipelineSettings::SetCurrent(With(600, [] {
        const TextureDescription small{.width = 8, .height = 8};
        CommandBuffer& commands = CommandBuffer::TakeFromPool("Test");
        EXPECT_EQ(commands.Count(), 0u);
        commands.ReleaseTemporary("_NeverHeld");
        commands.RequestTemporary("_One", small);
        commands.SetTarget("_One", false);
        commands.Clear(true, true, Red);
        commands.RequestTemporary("_Two", small);
        commands.SetTarget("_Two");
        commands.Clear(true, true, Blue);
        // The command buffer changes the global texture between two draws. Each draw must use the texture
        // that was set right before it.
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
        commands.RequestTemporary("_Three", small);
        commands.SetGlobalTexture("_SecondTex", "_One");
        commands.DrawTexture("_Two", "_Three", material);
        commands.SetGlobalTexture("_SecondTex", "_Two");
        commands.DrawTexture("_One", TargetHandle::Place::Camera, material);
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
        EXPECT_EQ(Letter(read->GetPixel(0, 0)), 'r') << "one, drawn into three, copied to four";
    }));
    EXPECT_EQ(Seen(), 'b');
    EXPECT_FALSE(ShaderGlobals().GetTexture("_Four")) << "what isn't released goes at the frame's end";
}

TEST_F(Frame, PassesSeeTheDepthOfWhatIsDrawn) {
    Put(Quad(0.5f), Plain(Red), {0, 0, 1});
    PipelineSettings::SetCurrent(With(400, [] {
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

TEST_F(Frame, ATextureIsCopiedIntoASmallerSizeOfAnother) {
    const auto pyramid = Asset<RenderTexture>::Make(
        TextureDescription{.width = 8, .height = 8, .format = TextureFormat::RHalf, .mips = 4});
    const auto small = Asset<RenderTexture>::Make(
        TextureDescription{.width = 4, .height = 4, .format = TextureFormat::RHalf});
    CommandBuffer commands;
    commands.SetTarget(pyramid);
    commands.Clear(false, true, Colour::Black());
    commands.SetTarget(small);
    commands.Clear(false, true, Red);
    commands.CopyTexture(small, pyramid, 1);
    commands.Execute();
    RenderTexture::SetActive(nullptr);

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
    EXPECT_EQ(Seen(), 'k');
    material->SetFloat("_Level", 1);
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(Frame, RenderEventsRunAfterTheFrameWhileTheirHandleLives) {
    auto player = std::make_shared<int>(5), gone = std::make_shared<int>(6);
    std::vector<int> heard;
    const auto hear = [&](int event, void* handle) {
        heard.push_back(event * 10 + *static_cast<int*>(handle));
    };
    render::QueueEvent(hear, 1, player);
    render::QueueEvent(hear, 2, gone);
    render::QueueEvent(hear, 3, player);
    gone = nullptr;
    EXPECT_TRUE(heard.empty());
    app.RunFrame();
    EXPECT_EQ(heard, (std::vector<int>{15, 35}));
    app.RunFrame();
    EXPECT_EQ(heard.size(), 2u);
}

TEST_F(Frame, EqualThingsLookTheSameTogetherAndOneByOne) {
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
    MeshRenderer* floor = Put(Quad(20), Plain(Colour::White(), "Standard"), {0, -2, 10});
    floor->Transform().SetEuler({90, 0, 0});
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({50, 30, 0});
    const auto lamp = SceneObject::Create("Lamp")->AddComponent<Light>();
    lamp->Transform().SetPosition({1, 0, 5});
    lamp->range = 3;
    std::vector<std::string> pictures;
    for (const float turn : {0.0f, 25.0f, 50.0f}) {
        camera->Transform().SetEuler({0, turn, 0});
        pictures.push_back(render::TakeScreenshot()->EncodePng());
        render::SetInstancing(false);
        EXPECT_EQ(render::TakeScreenshot()->EncodePng(), pictures.back()) << turn;
        render::SetInstancing(true);
    }
    EXPECT_NE(pictures[0], pictures[1]);
}

TEST_F(Frame, LitAtOnceAndAtTheEndLookTheSame) {
    auto settings = Asset<PipelineSettings>::Make();
    settings->samples = 1;
    PipelineSettings::SetCurrent(settings);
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
    Put(Quad(20), Plain(Colour::White(), "Standard"), {0, -1, 10})->Transform().SetEuler({90, 0, 0});
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({50, 30, 0});
    SceneObject::Create("Lamp")->AddComponent<Light>()->range = 4;
    const Asset<Texture> atOnce = render::TakeScreenshot();
    SetDeferredShading(true);
    const Asset<Texture> atTheEnd = render::TakeScreenshot();
    SetDeferredShading(false);
    int seen = 0, different = 0;
    for (int i = 0; i < 64 * 64; ++i) {
        const Colour a = atOnce->GetPixel(i % 64, i / 64), b = atTheEnd->GetPixel(i % 64, i / 64);
        seen += a.r > 0 ? 1 : 0;
        different += a.r != b.r ? 1 : 0;
        EXPECT_NEAR(a.r, b.r, 0.02f) << i % 64 << " " << i / 64;
        EXPECT_NEAR(a.g, b.g, 0.02f) << i % 64 << " " << i / 64;
        EXPECT_NEAR(a.b, b.b, 0.02f) << i % 64 << " " << i / 64;
    }
    EXPECT_GT(seen, 1000);
    EXPECT_GT(different, 0) << "both were lit the same way";
}

TEST_F(Frame, NoLampGoesOnOrOffAtOnceWhileOnePassesMany) {
    constexpr size_t Lamps = 40;
    constexpr float Apart = 4;
    for (size_t i = 0; i < Lamps; ++i) {
        const auto lamp = SceneObject::Create("Lamp")->AddComponent<Light>();
        lamp->Transform().SetPosition({Apart * static_cast<float>(i), 0, 0});
        lamp->range = 6;
    }
    DrawWorld::Get().UpdateRenderers();
    std::array<float, Lamps> before{};
    for (float x = 0; x < Apart * Lamps; x += 0.05f) {
        Lighting lighting;
        lighting.ChooseLights({x, 1.6f, 0});
        std::array<float, Lamps> shares{};
        for (size_t i = 0; i < lighting.lampCount; ++i)
            shares[static_cast<size_t>(std::lround(lighting.places[i].x / Apart))] = lighting.shares[i];
        for (size_t i = 0; i < Lamps && x > 0; ++i) ASSERT_NEAR(shares[i], before[i], 0.1f) << x << " " << i;
        ASSERT_EQ(lighting.shares[0], 1);
        before = shares;
    }
}

TEST_F(Frame, ASteadyFrameAllocatesNothing) {
    const Asset<Mesh> mesh = Quad(0.1f);
    std::vector<MeshRenderer*> things;
    for (int i = 0; i < 50; ++i)
        things.push_back(Put(mesh, Plain(Red, "Standard"), {0, 0, 2 + static_cast<float>(i)}));
    PropertyBlock block;
    block.SetColour("_Color", Green);
    things[3]->SetPropertyBlock(block);
    SceneObject::Create("Sun")->AddComponent<Light>()->kind = LightKind::Directional;
    render::DrawEveryFrame(true);
    PipelineSettings::SetCurrent(With(300, [] {
        CommandBuffer& commands = CommandBuffer::TakeFromPool("");
        commands.RequestTemporary("_Copy", {.width = 64, .height = 64});
        commands.DrawTexture(TargetHandle::Place::Camera, "_Copy");
        commands.Execute();
        CommandBuffer::ReturnToPool(commands);
        g_log.clear();
    }));
    const auto run = [&] {
        for (int i = 0; i < 10; ++i) {
            things[0]->Transform().SetPosition({0, 0.01f * static_cast<float>(i), 2});
            app.RunFrame();
        }
    };
    run();
    const size_t before = Allocations();
    run();
    EXPECT_EQ(Allocations() - before, 0u);
}
