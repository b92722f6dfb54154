#include <gmock/gmock.h>

#include <cmath>

#include "client/effects/AlphaBloomFeature.h"
#include "client/effects/Assembly.h"
#include "client/effects/FogFeature.h"
#include "client/effects/GaussianBlurRenderPassFeature.h"
#include "client/effects/Highlighter.h"
#include "client/effects/HighlighterFeature.h"
#include "client/effects/HizFeatures.h"
#include "client/effects/JsonExtension.h"
#include "client/effects/PictureFeatures.h"
#include "client/effects/ProcessingManager.h"
#include "client/effects/TargetLayerOutline.h"
#include "client/venue/Assembly.h"
#include "client/venue/quads/RenderQuads.h"
#include "engine/assets/Content.h"
#include "engine/device/Files.h"
#include "engine/render/FeatureTypes.h"
#include "engine/render/RenderKinds.h"
#include "tests/engine/render/Stage.h"

using namespace engine;
using TelvoVR::HighlightRendering::Highlighter;
using TelvoVR::HighlightRendering::HighlighterFeature;

namespace {

class Effects : public Stage {
protected:
    Effects() {
        Settings::Get().content = BUILD_FOLDER "/content";
        assets::Start(app);
        engine::render::RegisterAssetKinds();
        RegisterEffectTypes();
        RegisterVenueTypes();
        camera->Owner().SetName("ThirdCamera");
    }
    ~Effects() override {
        ProcessingManager::Instance().OpenProcessing = false;
        HizHardwareOcclusionCulling::Instance().SetHizData(nullptr);
    }

    /// Turns on only these features, and returns them.
    template <typename... Features>
    std::tuple<Features&...> Use() {
        const auto settings = Asset<PipelineSettings>::Make();
        (settings->features.push_back(std::make_unique<Features>()), ...);
        PipelineSettings::SetCurrent(settings);
        return std::tuple<Features&...>(Find<Features>(*settings)...);
    }
    template <typename Feature>
    static Feature& Find(const PipelineSettings& settings) {
        for (const auto& feature : settings.features) {
            if (auto* found = dynamic_cast<Feature*>(feature.get())) return *found;
        }
        throw std::logic_error("no such feature");
    }
    static std::vector<std::byte> Picture() {
        const Asset<Texture> picture = render::TakeScreenshot();
        return {picture->Bytes().begin(), picture->Bytes().end()};
    }
    /// Puts a white square in the middle, and a dark red wall behind it.
    static void PutLight() {
        Put(Quad(0.2f), Plain({1, 1, 1, 1}));
        Put(Quad(20), Plain({0.3f, 0, 0, 1}), {0, 0, 10});
    }
};

}  // namespace

TEST_F(Effects, ShippedSettingsChangeNothingUntilSomebodyAsks) {
    PutLight();
    const auto before = Picture();
    const auto shipped =
        PipelineSettings::Load(files::Read(BUILD_FOLDER "/content/assets/Settings/Pipeline.asset"));
    EXPECT_EQ(shipped->features.size(), 9u);
    PipelineSettings::SetCurrent(shipped);
    EXPECT_EQ(Picture(), before);
    ProcessingManager::Instance().OpenProcessing = true;
    EXPECT_NE(Picture(), before);
    camera->Owner().SetName("Camera");
    EXPECT_EQ(Picture(), before) << "only the camera behind the player";
    camera->Owner().SetName("ThirdCamera");
    ProcessingManager::Instance().OpenProcessing = false;
    EXPECT_EQ(Picture(), before);
}

TEST_F(Effects, WhatIsBrightShinesBeyondItsEdge) {
    PutLight();
    ProcessingManager::Instance().OpenProcessing = true;
    const Colour before = PixelAt(0.2f, 0);
    for (const bool packed : {false, true}) {
        Texture::OverruleCanDrawInto(TextureFormat::R11G11B10, !packed);
        for (const int levels : {1, 2, 16, 40}) {
            auto [again] = Use<AlphaBloomFeature>();
            again.setting.skipIterations = levels;
            EXPECT_GT(PixelAt(0.2f, 0).g, before.g + 0.005f) << levels << packed;
            EXPECT_EQ(again.Material()->HasKeyword("_USE_RGBM"), packed);
        }
    }
    Texture::OverruleCanDrawInto(TextureFormat::R11G11B10, true);

    auto [usual] = Use<AlphaBloomFeature>();
    usual.setting.tint = Colour::Black();
    usual.setting.intensity = 3;
    Seen();
    const Vector4 values = usual.Material()->GetVector("_Params");
    EXPECT_NEAR(values.x, 0.68f, 1e-4f);
    EXPECT_EQ(values.y, 5);
    EXPECT_NEAR(values.z, 0.787f, 1e-3f);
    EXPECT_EQ(usual.Material()->GetVector("_Bloom_Params"), (Vector4{3, 1, 1, 1}));
    for (const auto& [scatter, spread] : {std::pair(-1.0f, 0.05f), std::pair(2.0f, 0.95f)}) {
        usual.setting.scatter = scatter;
        Seen();
        EXPECT_NEAR(usual.Material()->GetVector("_Params").x, spread, 1e-5f);
    }
}

TEST_F(Effects, HazeHidesWhatIsFarAway) {
    Put(Quad(0.2f), Plain(Red), {0, 0, 1});
    Put(Quad(200), Plain(Red), {0, 0, 100});
    ProcessingManager::Instance().OpenProcessing = true;
    auto [fog] = Use<FogFeature>();
    fog.setting.FogColor = Green;
    fog.setting.SunFogColor = Green;
    fog.setting.FogIntensity = 1;
    fog.setting.FarStart = 2;
    fog.setting.FarEnd = 90;
    fog.setting.HeightFarStart = 5;
    EXPECT_EQ(Seen(0), 'r');
    EXPECT_EQ(Seen(0.8f), 'g');
}

TEST_F(Effects, DepthIsShownOrHandedToTheCopy) {
    PutLight();
    const auto before = Picture();
    auto [depth, copy] = Use<DepthFeature, CopyFeature>();
    depth.Event = copy.Event = frameevent::BeforePostProcessing;
    copy.active = false;
    EXPECT_EQ(Picture(), before) << "without post-processing";
    CameraPipelineData::GetOrAdd(*camera).postProcessing = true;
    const auto shown = Picture();
    EXPECT_NE(shown, before);
    const Colour near = PixelAt(0, 0), far = PixelAt(0.8f, 0);
    EXPECT_GT(near.r, far.r);
    EXPECT_EQ(far.r, far.g);
    depth.setting.CoverCamera = false;
    EXPECT_EQ(Picture(), before);
    copy.active = true;
    EXPECT_EQ(Picture(), shown);
    EXPECT_FALSE(ShaderGlobals().GetTexture("_DepthTexture")) << "gone with its frame";
}

TEST_F(Effects, OneCameraIsBlurred) {
    PutLight();
    const auto before = Picture();
    const auto draw = [&](float size, const char* name, float power) {
        auto [blur] = Use<GaussianBlurRenderPassFeature>();
        blur.gaussianBlurShader = Shader::Find("Ostrel/GaussianBlur");
        blur.BGCameraName = name;
        blur._blurSize = size;
        blur._rate = power;
        return Picture();
    };
    EXPECT_EQ(draw(0, "ThirdCamera", 5), before);
    EXPECT_EQ(draw(0.5f, "Another", 5), before);
    EXPECT_NE(draw(0.5f, "ThirdCamera", 5), before);
    EXPECT_LT(PixelAt(0, 0).g, 0.95f);
    EXPECT_GT(PixelAt(0.15f, 0).g, 0.05f);
}

TEST_F(Effects, OnlyTheChosenLayerGetsALine) {
    PutLight();
    Put(Quad(0.3f), Plain(Blue), {-1, 0, 2});
    MeshRenderer* chosen = Put(Quad(0.3f), Plain(Blue), {1, 0, 2});
    chosen->Owner().SetLayer(4);
    const auto before = Picture();
    auto [outline] = Use<TargetLayerOutline>();
    outline._mat = Asset<Material>::Make(Shader::Find("Ostrel/Outline"));
    EXPECT_EQ(Picture(), before);
    const auto volume = SceneObject::Create("Volume")->AddComponent<Volume<OutlineVolume>>();
    volume->settings.isActive = {true, true};
    volume->settings.width = {2, true};
    volume->settings.color = {Green, true};
    volume->settings.layer = {1 << 4, true};
    EXPECT_EQ(Seen(0.5f), 'b');
    EXPECT_EQ(Seen(0.5f, 0.2f), 'g');
    EXPECT_NE(Seen(-0.5f, 0.2f), 'g');

    // An object that is far behind another one has no outline.
    Put(Quad(5), Plain(Red), {0, 0, 0.5f});
    EXPECT_EQ(Seen(0.5f, 0.2f), 'r');
    volume->SetEnabled(false);
    EXPECT_EQ(Seen(0.5f, 0.2f), 'r');
}

TEST_F(Effects, AThingFlashes) {
    SceneObject* object = SceneObject::Create("Lamp");
    const auto lamp = object->AddComponent<Highlighter>();
    const auto level = [&] { return lamp->GlowMaterial()->FloatOrDefault("_AplpaPrecent"); };
    lamp->FlashOn(2);
    for (const float expected : {0.5f, 1.0f, 0.5f, 0.0f, 0.5f}) {
        for (int i = 0; i < 2; ++i) {
            app.clock.AddTime(0.25 - 1 / 60.0);
            app.RunFrame();
        }
        EXPECT_NEAR(level(), expected, 1e-4f);
    }
    lamp->FlashOff();
    EXPECT_EQ(level(), 1) << "a steady light has all of it";
    lamp->FlashOn(0);
    app.RunFrame();
    EXPECT_EQ(level(), 1);
    lamp->SetHighlighterColor(Red);
    lamp->Off();
    app.RunFrame();
    EXPECT_EQ(lamp->GlowMaterial()->GetColour("_GlowColor"), Red);
}

/// A wall in front of the object in the middle hides the object's left half.
TEST_F(Effects, GlowLiesWhereItsModeSays) {
    MeshRenderer* thing = Put(Quad(0.5f), Plain(Blue), {0, 0, 2});
    Put(Quad(1), Plain(Red), {-1, 0, 1});
    const auto glow = thing->Owner().AddComponent<Highlighter>();
    glow->SetHighlighterColor(Green);
    glow->SetHighlighterRange(3);
    glow->SetHighlighterPower(20);
    Use<HighlighterFeature>();
    const auto before = Picture();
    // Returns the colours at four points, from left to right: beside the hidden half, on it, on the visible
    // half, and beside that.
    const auto seen = [] { return std::string{Seen(-0.3f), Seen(-0.15f), Seen(0.15f), Seen(0.3f)}; };
    EXPECT_EQ(seen(), "rrbk");
    using Mode = Highlighter::Mode;
    for (const auto& [mode, expected] :
         std::vector<std::pair<Mode, std::string>>{{Mode::HighlightAll, "grbg"},
                                                   {Mode::HighlightVisible, "rrbg"},
                                                   {Mode::HighlightHidden, "grbk"},
                                                   {Mode::HighlightAndSilhouette, "ggbg"},
                                                   {Mode::SilhouetteOnly, "ggbk"}}) {
        glow->Off();
        glow->HighlightMode = mode;
        glow->On();
        app.RunFrame();
        EXPECT_EQ(seen(), expected) << static_cast<int>(mode);
    }
    glow->Off();
    EXPECT_EQ(Picture(), before);
}

TEST_F(Effects, ThePyramidFollowsTheCamera) {
    using Culling = HizHardwareOcclusionCulling;
    for (const auto& [width, own, mips] : {std::tuple(1023, 512, 9), std::tuple(1024, 1024, 10),
                                           std::tuple(2047, 1024, 10), std::tuple(2048, 2048, 11)}) {
        const Culling::PyramidSize size = Culling::GetDepthRTWidthFromScreen(width, 500);
        EXPECT_EQ(std::pair(size.width, size.mips), std::pair(own, mips)) << width;
    }
    std::array<Vector3, 8> corners;
    HizUtility::GetFrustumCorner({.right = Vector3::Right(),
                                  .up = Vector3::Up(),
                                  .forward = Vector3::Forward(),
                                  .fov = 90,
                                  .nearClipPlane = 1,
                                  .farClipPlane = 10,
                                  .aspect = 2},
                                 corners);
    EXPECT_EQ(corners[0], (Vector3{-2, -1, 1}));
    EXPECT_EQ(corners[7], (Vector3{20, 10, 10}));
}

TEST_F(Effects, BoxesBehindAWallLeaveTheListAFrameLater) {
    HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    Use<HizCullingFeature, HizDepthFeature>();
    MeshRenderer* wall = Put(Quad(1), Plain(Red), {-1, 0, 2});
    const auto found = [&](int frames) {
        for (int i = 0; i < frames; ++i) Seen();
        std::vector<uint32_t> numbers(culling.Result().begin(),
                                      culling.Result().begin() + culling.VisiableCount());
        std::ranges::sort(numbers);
        return numbers;
    };
    // Thirty boxes are behind the wall, and thirty-five beside it.
    const auto data = std::make_shared<HiZdata>();
    std::vector<uint32_t> all, open;
    for (uint32_t i = 0; i < 65; ++i) {
        const float x =
            i < 30 ? -2.0f - 0.05f * static_cast<float>(i) : 0.5f + 0.05f * static_cast<float>(i - 30);
        data->m_clusters.push_back({{0.1f, 0.1f, 0.1f}, {x, 0, 5}});
        all.push_back(i);
        if (i >= 30) open.push_back(i);
    }
    data->m_clustersCount = 65;
    culling.SetHizData(data);
    EXPECT_EQ(found(1), all);
    EXPECT_EQ(found(1), open);

    // In the first frame after the camera has moved, all boxes count as visible.
    camera->Transform().SetPosition({0, 0.01f, 0});
    EXPECT_EQ(found(1), all);
    EXPECT_EQ(found(1), open);
    wall->SetEnabled(false);
    EXPECT_EQ(found(2), all);
    wall->SetEnabled(true);
    data->loaded.assign(100, 1);
    data->loaded[64] = 0;
    open.pop_back();
    EXPECT_EQ(found(2), open);

    // New data with 235 more boxes. All of them are behind the camera, except the last one.
    const auto more = std::make_shared<HiZdata>(*data);
    more->loaded.clear();
    more->m_clusters.resize(300, {{0.1f, 0.1f, 0.1f}, {0, 0, -5}});
    more->m_clusters[299].position = {1, 0, 3};
    more->m_clustersCount = 300;
    culling.SetHizData(more);
    open.push_back(64);
    open.push_back(299);
    EXPECT_EQ(found(2), open);
    culling.SetHizData(nullptr);
    EXPECT_FALSE(culling.IsEnable());
    Seen();
    culling.SetHizData(data);
    EXPECT_EQ(found(2).size(), 34u);
}

namespace {

/// Makes the depth pyramid for occlusion culling with a compute shader.
class ComputedDepth : public RenderFeature {
public:
    struct Pass : RenderPass {
        void Execute(DrawContext& context, const RenderingData& data) override {
            HizHardwareOcclusionCulling::Instance().ExecuteDepthGenerate(context, event, data);
        }
    } pass;
    void AddRenderPasses(PassQueue& queue, const RenderingData&) override {
        pass.event = frameevent::AfterSky;
        queue.Add(pass);
    }
};

}  // namespace

TEST_F(Effects, AComputeShaderMakesTheSamePyramid) {
    HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    Put(Quad(1), Plain(Red), {-1, 0, 2});
    const auto data = std::make_shared<HiZdata>();
    data->m_clusters = {{{0.1f, 0.1f, 0.1f}, {-2.5f, 0, 5}}, {{0.1f, 0.1f, 0.1f}, {2, 0, 5}}};
    data->m_clustersCount = 2;
    culling.SetHizData(data);
    Use<HizCullingFeature, ComputedDepth>();
    Seen();
    EXPECT_EQ(culling.VisiableCount(), 2);
    Seen();
    EXPECT_EQ(culling.VisiableCount(), 1);
    EXPECT_EQ(culling.Result()[0], 1u);
}

TEST_F(Effects, PeopleGetOtherColours) {
    const auto quads = SceneObject::Create("Quads")->AddComponent<RenderQuads>();
    quads->computeShader = Shader::Find("ColourShift");
    const auto sheet = Asset<Texture>::Make(2, 1);
    sheet->SetPixel(0, 0, Red);
    sheet->SetPixel(1, 0, {0.5f, 0.5f, 0.5f, 0});
    const auto target =
        Asset<RenderTexture>::Make(TextureDescription{.width = 2, .height = 1, .randomWrite = true});
    const auto shifted = quads->GetGoodTexture(sheet, target, 1 / 3.0f, 0);
    EXPECT_EQ(shifted->name, "GetGoodTexture");
    const auto copy = Asset<RenderTexture>::Make(2, 1);
    DrawTexture(shifted, copy);
    RenderTexture::SetActive(copy);
    const auto read = Asset<Texture>::Make(2, 1);
    read->ReadPixels({0, 0, 2, 1});
    RenderTexture::SetActive(nullptr);
    EXPECT_EQ(Letter(read->GetPixel(0, 0)), 'g');
    EXPECT_NEAR(read->GetPixel(1, 0).r, 0.5f, 0.01f);
    EXPECT_EQ(read->GetPixel(1, 0).a, 0);
}

TEST(JsonExtension, ReadsWhatItCan) {
    using Telvo::RenderPipeline::JsonExtension;
    const JsonData data = JsonData::Parse(R"({"text":"12","word":"a","two":2,"half":2.7})");
    EXPECT_EQ(JsonExtension::GetValue(&data, "text", 7), 12);
    EXPECT_EQ(JsonExtension::GetValue(&data, "word", 7), 0);
    EXPECT_EQ(JsonExtension::GetValue(&data, "none", 7), 7);
    EXPECT_EQ(JsonExtension::GetValue(nullptr, "none"), nullptr);
    EXPECT_FALSE(JsonExtension::ToBool(data.At("two")));
    EXPECT_EQ(JsonExtension::ToInt(data.At("half")), 2);
    EXPECT_EQ(JsonExtension::GetInt(&data, "text"), 0);
}
