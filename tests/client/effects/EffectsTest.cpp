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

    // With another name, it isn't the third-person camera.
    camera->Owner().SetName("Camera");
    EXPECT_EQ(TakePicture(), plain);

    camera->Owner().SetName("ThirdCamera");
    ProcessingManager::Instance().OpenProcessing = false;
    EXPECT_EQ(TakePicture(), plain);
}

TEST_F(Effects, BrightSquareGlowsBeyondItsEdgeWithEveryTextureFormat) {
    AddWhiteSquareAndWall();
    ProcessingManager::Instance().OpenProcessing = true;
    const Colour before = PixelAt(0.2f, 0);  // beside the square
    // If the graphics card can't draw into the usual format, the glow is packed into 8-bit colours.
    for (const bool packed : {false, true}) {
        Texture::OverruleCanDrawInto(TextureFormat::R11G11B10, !packed);
        // The glow has up to 16 levels, so 40 must work like 16.
        for (const int levels : {1, 2, 16, 40}) {
            auto [bloom] = UseOnly<AlphaBloomFeature>();
            bloom.setting.skipIterations = levels;
            EXPECT_GT(PixelAt(0.2f, 0).g, before.g + 0.005f) << levels << " levels, packed: " << packed;
            EXPECT_EQ(bloom.Material()->HasKeyword("_USE_RGBM"), packed);
        }
    }
    Texture::OverruleCanDrawInto(TextureFormat::R11G11B10, true);
}

TEST_F(Effects, BloomPassesItsSettingsToShader) {
    AddWhiteSquareAndWall();
    ProcessingManager::Instance().OpenProcessing = true;
    auto [bloom] = UseOnly<AlphaBloomFeature>();
    bloom.setting.tint = Colour::Black();
    bloom.setting.intensity = 3;
    Seen();  // renders a frame

    // These values follow from the defaults in AlphaBloomSetting.
    const Vector4 values = bloom.Material()->GetVector("_Params");
    EXPECT_NEAR(values.x, 0.68f, 1e-4f);   // scatter 0.7, mapped to the range from 0.05 to 0.95
    EXPECT_EQ(values.y, 5);                // clamp
    EXPECT_NEAR(values.z, 0.787f, 1e-3f);  // threshold: 0.9 in sRGB, as linear light

    // The intensity and the tint. Black has no hue, so it counts as white.
    EXPECT_EQ(bloom.Material()->GetVector("_Bloom_Params"), (Vector4{3, 1, 1, 1}));

    // A scatter below 0 counts as 0, and one above 1 as 1.
    for (const auto& [scatter, shaderValue] : {std::pair(-1.0f, 0.05f), std::pair(2.0f, 0.95f)}) {
        bloom.setting.scatter = scatter;
        Seen();
        EXPECT_NEAR(bloom.Material()->GetVector("_Params").x, shaderValue, 1e-5f);
    }
}

TEST_F(Effects, FogHidesDistantWallButNotNearSquare) {
    Put(Quad(0.2f), Plain(Red), {0, 0, 1});
    Put(Quad(200), Plain(Red), {0, 0, 100});
    ProcessingManager::Instance().OpenProcessing = true;
    // The fog begins behind the square, and is complete before the wall.
    auto [fog] = UseOnly<FogFeature>();
    fog.setting.FogColor = Green;
    fog.setting.SunFogColor = Green;
    fog.setting.FogIntensity = 1;
    fog.setting.FarStart = 2;
    fog.setting.FarEnd = 90;
    fog.setting.HeightFarStart = 5;
    EXPECT_EQ(Seen(0), 'r');     // the square
    EXPECT_EQ(Seen(0.8f), 'g');  // the wall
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
    const Colour square = PixelAt(0, 0), wall = PixelAt(0.8f, 0);
    EXPECT_GT(square.r, wall.r);  // what is near is lighter
    EXPECT_EQ(wall.r, wall.g);    // grey, although the wall is red

    // Now the depth goes to a texture, which only CopyFeature shows.
    depth.setting.CoverCamera = false;
    EXPECT_EQ(TakePicture(), plain);
    copy.active = true;
    EXPECT_EQ(TakePicture(), depthPicture);
    // The texture only exists until the end of the frame.
    EXPECT_FALSE(ShaderGlobals().GetTexture("_DepthTexture"));
}

TEST_F(Effects, OnlyNamedCameraIsBlurred) {
    AddWhiteSquareAndWall();
    const auto plain = TakePicture();
    const auto takeBlurredPicture = [&](float size, const char* cameraName) {
        auto [blur] = UseOnly<GaussianBlurRenderPassFeature>();
        blur.gaussianBlurShader = Shader::Find("Ostrel/GaussianBlur");
        blur.BGCameraName = cameraName;
        blur._blurSize = size;
        blur._rate = 5;  // blurs a copy of the frame that is 2^5 pixels high
        return TakePicture();
    };
    EXPECT_EQ(takeBlurredPicture(0, "ThirdCamera"), plain);  // a size of 0 turns the blur off
    EXPECT_EQ(takeBlurredPicture(0.5f, "Another"), plain);
    EXPECT_NE(takeBlurredPicture(0.5f, "ThirdCamera"), plain);

    // The white square is darker in its middle now, and shines beyond its edge.
    EXPECT_LT(PixelAt(0, 0).g, 0.95f);
    EXPECT_GT(PixelAt(0.15f, 0).g, 0.05f);
}

TEST_F(Effects, OnlyObjectOnChosenLayerHasOutline) {
    // Two blue squares. In the frame, they reach from -0.65 to -0.35 and from 0.35 to 0.65. The right one is
    // on layer 4.
    AddWhiteSquareAndWall();
    Put(Quad(0.3f), Plain(Blue), {-1, 0, 2});
    Put(Quad(0.3f), Plain(Blue), {1, 0, 2})->Owner().SetLayer(4);
    const auto plain = TakePicture();

    // The feature does nothing until the scene says which objects get an outline.
    auto [outline] = UseOnly<TargetLayerOutline>();
    outline._mat = Asset<Material>::Make(Shader::Find("Ostrel/Outline"));
    EXPECT_EQ(TakePicture(), plain);

    const auto volume = SceneObject::Create("Volume")->AddComponent<Volume<OutlineVolume>>();
    volume->settings.isActive = {true, true};
    volume->settings.width = {2, true};
    volume->settings.color = {Green, true};
    volume->settings.layer = {1 << 4, true};
    EXPECT_EQ(Seen(0.5f), 'b');         // the middle of the right square
    EXPECT_EQ(Seen(0.5f, 0.2f), 'g');   // just above the right square
    EXPECT_NE(Seen(-0.5f, 0.2f), 'g');  // just above the left square

    // A red wall, 1.5 metres before the squares, hides the outline. Up to one metre, it would be visible.
    Put(Quad(5), Plain(Red), {0, 0, 0.5f});
    EXPECT_EQ(Seen(0.5f, 0.2f), 'r');
    volume->SetEnabled(false);
    EXPECT_EQ(Seen(0.5f, 0.2f), 'r');
}

TEST_F(Effects, HighlighterFlashesOrGlowsSteadily) {
    const auto lamp = SceneObject::Create("Lamp")->AddComponent<Highlighter>();
    // Returns the strength of the glow, from 0 to 1.
    const auto readGlow = [&] { return lamp->GlowMaterial()->FloatOrDefault("_AplpaPrecent"); };

    // A flash of two seconds: the glow after each half second
    lamp->FlashOn(2);
    for (const float expected : {0.5f, 1.0f, 0.5f, 0.0f, 0.5f}) {
        for (int i = 0; i < 2; ++i) app.RunFrame(0.25);
        EXPECT_NEAR(readGlow(), expected, 1e-4f);
    }

    // After it, and without a duration, the glow is steady and has its full strength.
    lamp->FlashOff();
    EXPECT_EQ(readGlow(), 1);
    lamp->FlashOn(0);
    app.RunFrame();
    EXPECT_EQ(readGlow(), 1);

    // The colour also changes while the glow is off.
    lamp->SetHighlighterColor(Red);
    lamp->Off();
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
    // Returns the colours at four points, from left to right: beside the hidden half, on it, on the visible
    // half, and beside that. Their letters are r (the wall), b (the square), k (the black background) and g
    // (the glow).
    const auto readFourPoints = [] {
        return std::string{Seen(-0.3f), Seen(-0.15f), Seen(0.15f), Seen(0.3f)};
    };
    EXPECT_EQ(readFourPoints(), "rrbk");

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
        EXPECT_EQ(readFourPoints(), expected) << "mode " << static_cast<int>(mode);
    }

    glow->Off();
    EXPECT_EQ(TakePicture(), withoutGlow);
}

// --- Occlusion culling

// It compares boxes with the depth of the previous frame. That depth is stored at several sizes, which form a
// pyramid.

TEST(Pyramid, WidthIsLargestPowerOfTwoThatFitsIntoFrame) {
    using Culling = HizHardwareOcclusionCulling;
    for (const auto& [frameWidth, width, levels] : {std::tuple(1023, 512, 9), std::tuple(1024, 1024, 10),
                                                    std::tuple(2047, 1024, 10), std::tuple(2048, 2048, 11)}) {
        const Culling::PyramidSize size = Culling::GetDepthRTWidthFromScreen(frameWidth, 500);
        EXPECT_EQ(std::pair(size.width, size.mips), std::pair(width, levels)) << "frame width " << frameWidth;
    }
}

TEST(Frustum, CornersFollowFromFieldOfViewAndAspect) {
    // With 90 degrees, the view is twice as high as its distance. With this aspect, it's twice as wide as
    // high.
    std::array<Vector3, 8> corners;
    HizUtility::GetFrustumCorner({.right = Vector3::Right(),
                                  .up = Vector3::Up(),
                                  .forward = Vector3::Forward(),
                                  .fov = 90,
                                  .nearClipPlane = 1,
                                  .farClipPlane = 10,
                                  .aspect = 2},
                                 corners);
    EXPECT_EQ(corners[0], (Vector3{-2, -1, 1}));   // near, lower left
    EXPECT_EQ(corners[7], (Vector3{20, 10, 10}));  // far, upper right
}

namespace {

/// Each test starts with 65 boxes, five metres ahead. Boxes 0 to 29 are behind a wall, and boxes 30 to 64
/// beside it. Two frames have been rendered, so that the hidden boxes are known.
class HiddenBoxes : public Effects {
protected:
    HiddenBoxes() {
        UseOnly<HizCullingFeature, HizDepthFeature>();
        wall = Put(Quad(1), Plain(Red), {-1, 0, 2});
        for (uint32_t i = 0; i < 65; ++i) {
            const float x =
                i < 30 ? -2.0f - 0.05f * static_cast<float>(i) : 0.5f + 0.05f * static_cast<float>(i - 30);
            boxes->m_clusters.push_back({{0.1f, 0.1f, 0.1f}, {x, 0, 5}});
            all.push_back(i);
            if (i >= 30) besideWall.push_back(i);
        }
        boxes->m_clustersCount = 65;
        ForgetDepthOfEarlierTests();
        culling.SetHizData(boxes);
        // There's no depth yet in the first frame, so nothing can be hidden.
        EXPECT_EQ(RenderAndListVisible(1), all);
        EXPECT_EQ(RenderAndListVisible(1), besideWall);
    }
    /// Renders some frames. Returns the numbers of the boxes that are visible in the last one.
    std::vector<uint32_t> RenderAndListVisible(int frames) {
        for (int i = 0; i < frames; ++i) Seen();
        std::vector<uint32_t> numbers(culling.Result().begin(),
                                      culling.Result().begin() + culling.VisiableCount());
        std::ranges::sort(numbers);
        return numbers;
    }

    HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    MeshRenderer* wall;
    const std::shared_ptr<HiZdata> boxes = std::make_shared<HiZdata>();
    std::vector<uint32_t> all, besideWall;
};

}  // namespace

TEST_F(HiddenBoxes, BoxesAreHiddenOnlyWhileWallCoversThem) {
    // In the first frame after the camera has moved, the depth of the previous one doesn't fit the new view.
    camera->Transform().SetPosition({0, 0.01f, 0});
    EXPECT_EQ(RenderAndListVisible(1), all);
    EXPECT_EQ(RenderAndListVisible(1), besideWall);

    wall->SetEnabled(false);
    EXPECT_EQ(RenderAndListVisible(2), all);
    wall->SetEnabled(true);
    EXPECT_EQ(RenderAndListVisible(2), besideWall);
}

TEST_F(HiddenBoxes, VisibleBoxesFollowDataAndWhichOfThemAreLoaded) {
    // The last box isn't loaded. The list has more elements than there are boxes.
    boxes->loaded.assign(100, 1);
    boxes->loaded[64] = 0;
    besideWall.pop_back();
    EXPECT_EQ(RenderAndListVisible(2), besideWall);

    // In new data, all boxes are loaded, and there are 235 more. These are behind the camera, except the last
    // one.
    const auto more = std::make_shared<HiZdata>(*boxes);
    more->loaded.clear();
    more->m_clusters.resize(300, {{0.1f, 0.1f, 0.1f}, {0, 0, -5}});
    more->m_clusters[299].position = {1, 0, 3};
    more->m_clustersCount = 300;
    culling.SetHizData(more);
    besideWall.push_back(64);
    besideWall.push_back(299);
    EXPECT_EQ(RenderAndListVisible(2), besideWall);

    // Turn culling off for a frame, then use the first data again.
    culling.SetHizData(nullptr);
    EXPECT_FALSE(culling.IsEnable());
    Seen();
    culling.SetHizData(boxes);
    EXPECT_EQ(RenderAndListVisible(2).size(), 34u);  // the 35 boxes beside the wall, without the unloaded one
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

TEST_F(Effects, BoxBehindWallIsHiddenWithPyramidFromComputeShader) {
    HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    Put(Quad(1), Plain(Red), {-1, 0, 2});
    // The first box is behind the wall, and the second one beside it.
    const auto boxes = std::make_shared<HiZdata>();
    boxes->m_clusters = {{{0.1f, 0.1f, 0.1f}, {-2.5f, 0, 5}}, {{0.1f, 0.1f, 0.1f}, {2, 0, 5}}};
    boxes->m_clustersCount = 2;
    ForgetDepthOfEarlierTests();
    culling.SetHizData(boxes);
    UseOnly<HizCullingFeature, ComputedDepth>();

    // There's no depth yet in the first frame, so nothing can be hidden.
    Seen();
    EXPECT_EQ(culling.VisiableCount(), 2);
    Seen();
    EXPECT_EQ(culling.VisiableCount(), 1);
    EXPECT_EQ(culling.Result()[0], 1u);
}

TEST_F(Effects, ShiftedHueTurnsRedIntoGreenAndKeepsTransparentGrey) {
    const auto quads = SceneObject::Create("Quads")->AddComponent<RenderQuads>();
    quads->computeShader = Shader::Find("ColourShift");
    const auto sheet = Asset<Texture>::Make(2, 1);
    sheet->SetPixel(0, 0, Red);
    sheet->SetPixel(1, 0, {0.5f, 0.5f, 0.5f, 0});
    const auto target =
        Asset<RenderTexture>::Make(TextureDescription{.width = 2, .height = 1, .randomWrite = true});
    // A third of the colour circle, and the same saturation.
    const auto shifted = quads->GetGoodTexture(sheet, target, 1 / 3.0f, 0);
    EXPECT_EQ(shifted->name, "GetGoodTexture");

    // Read the pixels back from the graphics card.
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

TEST(JsonExtension, ValuesOfOtherKindsAreConvertedIfPossible) {
    using Telvo::RenderPipeline::JsonExtension;
    const JsonData data = JsonData::Parse(R"({"text":"12","word":"a","two":2,"half":2.7})");
    // The last argument is the default for missing members.
    EXPECT_EQ(JsonExtension::GetValue(&data, "text", 7), 12);
    EXPECT_EQ(JsonExtension::GetValue(&data, "word", 7), 0);  // it isn't missing, but no number
    EXPECT_EQ(JsonExtension::GetValue(&data, "none", 7), 7);
    EXPECT_EQ(JsonExtension::GetValue(nullptr, "none"), nullptr);

    EXPECT_FALSE(JsonExtension::ToBool(data.At("two")));  // of all numbers, only 1 is true
    EXPECT_EQ(JsonExtension::ToInt(data.At("half")), 2);
    EXPECT_EQ(JsonExtension::GetInt(&data, "text"), 0);  // unlike GetValue(), it converts no texts
}
