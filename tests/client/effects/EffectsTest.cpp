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

/// Each test starts with an empty, black scene and a camera named "ThirdCamera", as the camera behind the
/// player is called. Most effects only apply to its frame. Post-processing is off, and no effect is in use.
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

    /// Uses these effects and no others. Returns them.
    template <typename... Features>
    std::tuple<Features&...> UseOnly() {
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
    /// Occlusion culling has a single instance, which keeps the depth of its last frame. This call replaces
    /// the texture with that depth.
    static void ForgetDepthOfEarlierTests() {
        HizHardwareOcclusionCulling::Instance().CreateHiZDepthRT(64, 64);
    }
    /// Renders a frame, and returns its pixels.
    static std::vector<std::byte> TakePicture() {
        const Asset<Texture> picture = render::TakeScreenshot();
        return {picture->Bytes().begin(), picture->Bytes().end()};
    }
    /// Puts a white square in the middle, and a dark red wall behind it. In the frame, the square reaches
    /// from -0.1 to 0.1.
    static void AddWhiteSquareAndWall() {
        Put(Quad(0.2f), Plain({1, 1, 1, 1}));
        Put(Quad(20), Plain({0.3f, 0, 0, 1}), {0, 0, 10});
    }
};

}  // namespace

// --- Effects for the whole frame

TEST_F(Effects, ShippedEffectsChangeThirdPersonFrameOnlyWhileProcessingIsOpen) {
    AddWhiteSquareAndWall();
    const auto plain = TakePicture();
    const auto shipped =
        PipelineSettings::Load(files::Read(BUILD_FOLDER "/content/assets/Settings/Pipeline.asset"));
    EXPECT_EQ(shipped->features.size(), 9u);
    PipelineSettings::SetCurrent(shipped);
    EXPECT_EQ(TakePicture(), plain);

    ProcessingManager::Instance().OpenProcessing = true;
    EXPECT_NE(TakePicture(), plain);
    camera->Owner().SetName("OtherCamera");
    EXPECT_EQ(TakePicture(), plain);

    camera->Owner().SetName("ThirdCamera");
    ProcessingManager::Instance().OpenProcessing = false;
    EXPECT_EQ(TakePicture(), plain);
}

TEST_F(Effects, FogHidesDistantWallButNotNearSquare) {
    Put(Quad(0.2f), Plain(Red), {0, 0, 1});
    Put(Quad(200), Plain(Red), {0, 0, 100});
    ProcessingManager::Instance().OpenProcessing = true;
    auto [fog] = UseOnly<FogFeature>();
    fog.setting.FogColor = fog.setting.SunFogColor = Green;
    fog.setting.FogIntensity = 1;
    fog.setting.FarStart = 2;
    fog.setting.FarEnd = 90;
    const char square = DrawnLetter(0), wall = DrawnLetter(0.8f);
    EXPECT_EQ(square, 'r');
    EXPECT_EQ(wall, 'g');
}

TEST_F(Effects, DepthIsShownAsGreyDirectlyOrByCopyFeature) {
    AddWhiteSquareAndWall();
    const auto plain = TakePicture();
    auto [depth, copy] = UseOnly<DepthFeature, CopyFeature>();
    depth.Event = copy.Event = frameevent::BeforePostProcessing;
    copy.active = false;
    EXPECT_EQ(TakePicture(), plain);  // post-processing is off

    CameraPipelineData::GetOrAdd(*camera).postProcessing = true;
    const auto depthPicture = TakePicture();
    EXPECT_NE(depthPicture, plain);
    const Colour nearSquare = PixelAt(0, 0), distantWall = PixelAt(0.8f, 0);
    EXPECT_GT(nearSquare.r, distantWall.r);
    EXPECT_EQ(distantWall.r, distantWall.g);  // grey, although the wall is red

    // Now the depth goes to a texture, which only CopyFeature shows.
    depth.setting.CoverCamera = false;
    EXPECT_EQ(TakePicture(), plain);
    copy.active = true;
    EXPECT_EQ(TakePicture(), depthPicture);
    EXPECT_FALSE(ShaderGlobals().GetTexture("_DepthTexture"));  // only exists during a frame
}

TEST_F(Effects, OnlyNamedCameraIsBlurred) {
    AddWhiteSquareAndWall();
    const auto plain = TakePicture();
    const auto blurCamera = [&](const char* name, float size) {
        auto [blur] = UseOnly<GaussianBlurRenderPassFeature>();
        blur.gaussianBlurShader = Shader::Find("Ostrel/GaussianBlur");
        blur.BGCameraName = name;
        blur._blurSize = size;
        blur._rate = 5;  // blurs a copy of the frame that is 2^5 pixels high
    };
    camera->Owner().SetName("MyCamera");
    blurCamera("OtherCamera", 0.5f);
    EXPECT_EQ(TakePicture(), plain);
    blurCamera("MyCamera", 0);  // the size 0 turns the blur off
    EXPECT_EQ(TakePicture(), plain);

    // The white square gets darker, and shines beyond its edge.
    blurCamera("MyCamera", 0.5f);
    const Colour square = PixelAt(0, 0), besideSquare = PixelAt(0.15f, 0);
    EXPECT_LT(square.g, 0.95f);
    EXPECT_GT(besideSquare.g, 0.05f);
}

TEST_F(Effects, WhiteSquareGlowsBeyondItsEdgeWithEveryTextureFormat) {
    AddWhiteSquareAndWall();
    ProcessingManager::Instance().OpenProcessing = true;
    const auto getGreenBesideSquare = [] { return PixelAt(0.2f, 0).g; };
    const float greenWithoutGlow = getGreenBesideSquare();
    // If the graphics card can't draw into the usual format, the glow is packed into 8-bit colours.
    for (const bool isPacked : {false, true}) {
        Texture::OverruleCanDrawInto(TextureFormat::R11G11B10, !isPacked);
        for (const int levels : {1, 2, 16, 40}) {  // more than 16 levels count as 16
            auto [bloom] = UseOnly<AlphaBloomFeature>();
            bloom.setting.skipIterations = levels;
            EXPECT_GT(getGreenBesideSquare(), greenWithoutGlow + 0.005f)
                << levels << " levels, packed: " << isPacked;
            EXPECT_EQ(bloom.Material()->HasKeyword("_USE_RGBM"), isPacked);
        }
    }
    Texture::OverruleCanDrawInto(TextureFormat::R11G11B10, true);
}

TEST_F(Effects, BloomPassesItsSettingsToShader) {
    AddWhiteSquareAndWall();
    ProcessingManager::Instance().OpenProcessing = true;
    auto [bloom] = UseOnly<AlphaBloomFeature>();
    DrawScene();
    const Vector4 defaults = bloom.Material()->GetVector("_Params");
    EXPECT_NEAR(defaults.x, 0.68f, 1e-4f);   // spread of the glow
    EXPECT_EQ(defaults.y, 5);                // maximum brightness
    EXPECT_NEAR(defaults.z, 0.787f, 1e-3f);  // threshold: 0.9 in sRGB is 0.787 in linear light

    bloom.setting.intensity = 3;
    bloom.setting.tint = Colour::Black();  // counts as white
    // The limits of the scatter are 0 and 1. They become a spread of 0.05 and 0.95.
    for (const auto& [scatter, spread] : {std::pair(-1.0f, 0.05f), std::pair(2.0f, 0.95f)}) {
        bloom.setting.scatter = scatter;
        DrawScene();
        EXPECT_NEAR(bloom.Material()->GetVector("_Params").x, spread, 1e-5f);
    }
    const Vector4 intensityAndTint = bloom.Material()->GetVector("_Bloom_Params");
    EXPECT_EQ(intensityAndTint, (Vector4{3, 1, 1, 1}));
}

TEST_F(Effects, OnlySquareOnChosenLayerHasOutline) {
    // Two blue squares, of which the right one is on layer 4.
    AddWhiteSquareAndWall();
    Put(Quad(0.3f), Plain(Blue), {-1, 0, 2});
    Put(Quad(0.3f), Plain(Blue), {1, 0, 2})->Owner().SetLayer(4);
    const auto plain = TakePicture();
    auto [outline] = UseOnly<TargetLayerOutline>();
    outline._mat = Asset<Material>::Make(Shader::Find("Ostrel/Outline"));
    EXPECT_EQ(TakePicture(), plain);  // no layer has been chosen yet

    const auto volume = SceneObject::Create("Volume")->AddComponent<Volume<OutlineVolume>>();
    constexpr bool ReplacesDefault = true;
    volume->settings.isActive = {true, ReplacesDefault};
    volume->settings.width = {2, ReplacesDefault};
    volume->settings.color = {Green, ReplacesDefault};
    volume->settings.layer = {1u << 4, ReplacesDefault};
    EXPECT_EQ(DrawnLetter(0.5f), 'b');         // the right square
    EXPECT_EQ(DrawnLetter(0.5f, 0.2f), 'g');   // above the right square
    EXPECT_NE(DrawnLetter(-0.5f, 0.2f), 'g');  // above the left square

    // A wall in front of the squares also hides the outline.
    MeshRenderer* wall = Put(Quad(5), Plain(Red), {0, 0, 0.5f});
    EXPECT_EQ(DrawnLetter(0.5f, 0.2f), 'r');
    wall->SetEnabled(false);
    volume->SetEnabled(false);
    EXPECT_NE(DrawnLetter(0.5f, 0.2f), 'g');
}

// --- Highlighters, which make single objects glow

TEST_F(Effects, HighlighterFlashesOrGlowsSteadily) {
    const auto lamp = SceneObject::Create("Lamp")->AddComponent<Highlighter>();
    // Returns the strength of the glow, from 0 to 1.
    const auto getStrength = [&] { return lamp->GlowMaterial()->FloatOrDefault("_AplpaPrecent"); };
    lamp->FlashOn(/*time=*/2);
    for (const float strengthEachHalfSecond : {0.5f, 1.0f, 0.5f, 0.0f, 0.5f}) {
        app.RunFrame(0.5);
        EXPECT_NEAR(getStrength(), strengthEachHalfSecond, 1e-4f);
    }

    // Without a duration, the glow is steady.
    lamp->FlashOn(/*time=*/0);
    app.RunFrame();
    EXPECT_EQ(getStrength(), 1);

    // The end of a flash resets the strength for the next glow.
    lamp->FlashOn(/*time=*/2);
    app.RunFrame(0.5);
    lamp->FlashOff();
    EXPECT_EQ(getStrength(), 1);

    // The colour can change while the glow is off.
    lamp->SetHighlighterColor(Red);
    app.RunFrame();
    EXPECT_EQ(lamp->GlowMaterial()->GetColour("_GlowColor"), Red);
}

TEST_F(Effects, GlowAppearsWhereItsModeSays) {
    // A red wall hides the left half of a blue square.
    MeshRenderer* square = Put(Quad(0.5f), Plain(Blue), {0, 0, 2});
    Put(Quad(1), Plain(Red), {-1, 0, 1});
    const auto glow = square->Owner().AddComponent<Highlighter>();
    glow->SetHighlighterColor(Green);
    glow->SetHighlighterRange(3);
    glow->SetHighlighterPower(20);
    UseOnly<HighlighterFeature>();
    const auto withoutGlow = TakePicture();

    using Names = std::vector<std::string>;
    const auto listGlowingPoints = [] {
        const struct {
            const char* name;
            float x;
            char colourWithoutGlow;
        } points[] = {{"beside hidden half", -0.3f, 'r'},
                      {"on hidden half", -0.15f, 'r'},
                      {"on visible half", 0.15f, 'b'},
                      {"beside visible half", 0.3f, 'k'}};
        Names glowing;
        for (const auto& point : points) {
            const char colour = DrawnLetter(point.x);
            if (colour == 'g')
                glowing.push_back(point.name);
            else
                EXPECT_EQ(colour, point.colourWithoutGlow) << point.name;
        }
        return glowing;
    };
    EXPECT_EQ(listGlowingPoints(), Names());

    using Mode = Highlighter::Mode;
    const std::pair<Mode, Names> cases[] = {
        {Mode::HighlightAll, {"beside hidden half", "beside visible half"}},
        {Mode::HighlightVisible, {"beside visible half"}},
        {Mode::HighlightHidden, {"beside hidden half"}},
        {Mode::HighlightAndSilhouette, {"beside hidden half", "on hidden half", "beside visible half"}},
        {Mode::SilhouetteOnly, {"beside hidden half", "on hidden half"}},
    };
    for (const auto& [mode, expected] : cases) {
        glow->Off();
        glow->HighlightMode = mode;
        glow->On();
        app.RunFrame();
        EXPECT_EQ(listGlowingPoints(), expected) << "mode " << static_cast<int>(mode);
    }

    glow->Off();
    EXPECT_EQ(TakePicture(), withoutGlow);
}

// --- Occlusion culling

// It compares boxes with the depth of the previous frame. That depth is stored at several sizes, which form a
// pyramid.

TEST(Pyramid, WidthIsLargestPowerOfTwoThatFitsIntoFrame) {
    // A width of 2^N has N levels.
    using Culling = HizHardwareOcclusionCulling;
    for (const auto& [frameWidth, width, levels] : {std::tuple(1023, 512, 9), std::tuple(1024, 1024, 10),
                                                    std::tuple(2047, 1024, 10), std::tuple(2048, 2048, 11)}) {
        const Culling::PyramidSize size = Culling::GetDepthRTWidthFromScreen(frameWidth, /*height=*/500);
        EXPECT_EQ(std::pair(size.width, size.mips), std::pair(width, levels)) << "frame width " << frameWidth;
    }
}

TEST(Frustum, CornersFollowFromFieldOfViewAndAspect) {
    // At the distance 1, this camera sees an area that is 4 wide and 2 high.
    std::array<Vector3, 8> corners;
    HizUtility::GetFrustumCorner({.right = Vector3::Right(),
                                  .up = Vector3::Up(),
                                  .forward = Vector3::Forward(),
                                  .fov = 90,
                                  .nearClipPlane = 1,
                                  .farClipPlane = 10,
                                  .aspect = 2},
                                 corners);
    const Vector3 nearLowerLeft = corners[0], farUpperRight = corners[7];
    EXPECT_EQ(nearLowerLeft, Vector3(-2, -1, 1));
    EXPECT_EQ(farUpperRight, Vector3(20, 10, 10));
}

namespace {

/// Returns a box, 0.2 metres wide, at the height of the camera.
ClusterData BoxAt(float x, float z) { return {{0.1f, 0.1f, 0.1f}, {x, 0, z}}; }

/// Each test starts with 65 boxes, five metres ahead. Boxes 0 to 29 are behind a wall, and boxes 30 to 64
/// beside it. Two frames have been rendered, so that the hidden boxes are known.
class HiddenBoxes : public Effects {
protected:
    using Numbers = std::vector<uint32_t>;

    HiddenBoxes() {
        UseOnly<HizCullingFeature, HizDepthFeature>();
        wall = Put(Quad(1), Plain(Red), {-1, 0, 2});
        for (uint32_t i = 0; i < 65; ++i) {
            const bool isBehindWall = i < 30;
            const float x = isBehindWall ? -2.0f - 0.05f * static_cast<float>(i)
                                         : 0.5f + 0.05f * static_cast<float>(i - 30);
            boxes->m_clusters.push_back(BoxAt(x, 5));
            all.push_back(i);
            if (!isBehindWall) besideWall.push_back(i);
        }
        boxes->m_clustersCount = 65;
        ForgetDepthOfEarlierTests();
        culling.SetHizData(boxes);
        // There's no depth yet in the first frame, so nothing can be hidden.
        DrawScene();
        EXPECT_EQ(VisibleBoxes(), all);
        DrawScene();
        EXPECT_EQ(VisibleBoxes(), besideWall);
    }
    /// Returns the numbers of the boxes that were visible in the last frame.
    Numbers VisibleBoxes() const {
        Numbers numbers(culling.Result().begin(), culling.Result().begin() + culling.VisiableCount());
        std::ranges::sort(numbers);
        return numbers;
    }
    /// Draws two frames, because boxes are compared with the depth of the previous frame.
    static void DrawTwice() {
        DrawScene();
        DrawScene();
    }

    HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    MeshRenderer* wall;
    const std::shared_ptr<HiZdata> boxes = std::make_shared<HiZdata>();
    Numbers all, besideWall;
};

}  // namespace

TEST_F(HiddenBoxes, BoxesAreHiddenOnlyWhileWallCoversThem) {
    wall->SetEnabled(false);
    DrawTwice();
    EXPECT_EQ(VisibleBoxes(), all);
    wall->SetEnabled(true);
    DrawTwice();
    EXPECT_EQ(VisibleBoxes(), besideWall);

    // After the camera has moved, the depth of the previous frame doesn't fit the new view.
    camera->Transform().SetPosition({0, 0.01f, 0});
    DrawScene();
    EXPECT_EQ(VisibleBoxes(), all);
    DrawScene();
    EXPECT_EQ(VisibleBoxes(), besideWall);
}

TEST_F(HiddenBoxes, VisibleBoxesFollowDataAndWhichOfThemAreLoaded) {
    const uint32_t lastBox = 64;
    boxes->loaded.assign(100, 1);  // this list may be longer than that of the boxes
    boxes->loaded[lastBox] = 0;
    Numbers loadedBesideWall = besideWall;
    loadedBesideWall.pop_back();
    DrawTwice();
    EXPECT_EQ(VisibleBoxes(), loadedBesideWall);

    // In new data, all boxes count as loaded. There are also 235 more, of which only the last one is in view.
    const auto moreBoxes = std::make_shared<HiZdata>(*boxes);
    const ClusterData behindCamera = BoxAt(0, -5), inView = BoxAt(1, 3);
    moreBoxes->loaded.clear();
    moreBoxes->m_clusters.resize(299, behindCamera);
    moreBoxes->m_clusters.push_back(inView);
    moreBoxes->m_clustersCount = 300;
    culling.SetHizData(moreBoxes);
    DrawTwice();
    besideWall.push_back(299);
    EXPECT_EQ(VisibleBoxes(), besideWall);

    // Turn culling off for a frame, then use the first data again.
    culling.SetHizData(nullptr);
    EXPECT_FALSE(culling.IsEnable());
    DrawScene();
    culling.SetHizData(boxes);
    DrawTwice();
    EXPECT_EQ(VisibleBoxes(), loadedBesideWall);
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

TEST_F(HiddenBoxes, BoxIsAlsoHiddenByDepthFromComputeShader) {
    const ClusterData behindWall = BoxAt(-2.5f, 5), besideWall = BoxAt(2, 5);
    const auto twoBoxes = std::make_shared<HiZdata>();
    twoBoxes->m_clusters = {behindWall, besideWall};
    twoBoxes->m_clustersCount = 2;
    culling.SetHizData(twoBoxes);
    UseOnly<HizCullingFeature, ComputedDepth>();
    ForgetDepthOfEarlierTests();
    DrawScene();
    EXPECT_EQ(VisibleBoxes(), (Numbers{0, 1}));
    DrawScene();
    EXPECT_EQ(VisibleBoxes(), Numbers{1});
}

// --- Colours

TEST_F(Effects, ShiftedHueTurnsRedIntoGreenAndKeepsTransparentGrey) {
    const auto sheet = Asset<Texture>::Make(2, 1);
    sheet->SetPixel(0, 0, Red);
    sheet->SetPixel(1, 0, {0.5f, 0.5f, 0.5f, 0});
    const auto target =
        Asset<RenderTexture>::Make(TextureDescription{.width = 2, .height = 1, .randomWrite = true});
    const auto quads = SceneObject::Create("Quads")->AddComponent<RenderQuads>();
    quads->computeShader = Shader::Find("ColourShift");
    constexpr float ThirdOfColourCircle = 1 / 3.0f, SameSaturation = 0;
    const auto shifted = quads->GetGoodTexture(sheet, target, ThirdOfColourCircle, SameSaturation);
    EXPECT_EQ(shifted->name, "GetGoodTexture");

    // Read the pixels back from the graphics card.
    const auto copy = Asset<RenderTexture>::Make(2, 1);
    DrawTexture(shifted, copy);
    RenderTexture::SetActive(copy);
    const auto read = Asset<Texture>::Make(2, 1);
    read->ReadPixels({0, 0, 2, 1});
    RenderTexture::SetActive(nullptr);
    const Colour red = read->GetPixel(0, 0), grey = read->GetPixel(1, 0);
    EXPECT_EQ(Letter(red), 'g');
    EXPECT_NEAR(grey.r, 0.5f, 0.01f);
    EXPECT_EQ(grey.a, 0);
}

// --- JSON

TEST(JsonExtension, ValuesOfOtherKindsAreConvertedIfPossible) {
    using Telvo::RenderPipeline::JsonExtension;
    const JsonData data = JsonData::Parse(R"({"number":"12","word":"lamp"})");
    constexpr int Default = 7;
    EXPECT_EQ(JsonExtension::GetValue(&data, "number", Default), 12);
    EXPECT_EQ(JsonExtension::GetValue(&data, "word", Default), 0);
    EXPECT_EQ(JsonExtension::GetValue(&data, "missing", Default), Default);
    EXPECT_EQ(JsonExtension::GetValue(nullptr, "missing"), nullptr);
    EXPECT_EQ(JsonExtension::GetInt(&data, "number"), 0);  // unlike GetValue(), converts no text

    EXPECT_FALSE(JsonExtension::ToBool(JsonData(2)));  // of all numbers, only 1 is true
    EXPECT_EQ(JsonExtension::ToInt(JsonData(2.7)), 2);
}
