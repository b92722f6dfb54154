#include "client/venue/pool/AniMapPlayer.h"
#include "client/venue/skinning/ECS_GPUAnimatorManager.h"
#include "client/venue/skinning/ECS_GPUAvatar.h"
#include "client/venue/skinning/ECS_LodGroupSystem.h"
#include "client/venue/skinning/GPUAnimationSampler.h"
#include "engine/scene/FieldValues.h"
#include "tests/engine/render/Stage.h"

using engine::Asset;
using engine::SceneObject;

namespace {

/// Converts a number to a float of 16 bits, as animation textures contain them.
uint16_t ToHalfFloat(float number) {
    const uint32_t bits = std::bit_cast<uint32_t>(number);
    const int exponent = static_cast<int>(bits >> 23 & 255) - 112;
    return static_cast<uint16_t>(bits >> 16 & 0x8000) |
           static_cast<uint16_t>(exponent <= 0 ? 0 : exponent << 10 | (bits >> 13 & 1023));
}

/// Frames of the animation texture in which the only bone is a metre to the right, and a metre up. In all
/// other frames, it's in its usual place.
constexpr int RightFrame = 3, UpFrame = 9;

/// Returns an animation texture with 20 frames of one bone.
std::string MakeAnimationTexture() {
    std::string bytes(16 * 16 * 8, '\0');
    auto* halves = reinterpret_cast<uint16_t*>(bytes.data());
    for (size_t frame = 0; frame < 20; ++frame) {
        for (size_t row = 0; row < 3; ++row) halves[(frame * 3 + row) * 4 + row] = ToHalfFloat(1);
    }
    halves[RightFrame * 12 + 3] = ToHalfFloat(1);
    halves[UpFrame * 12 + 7] = ToHalfFloat(1);
    return bytes;
}

/// Returns a set of animations with two clips. Both have 10 frames per second:
/// - "idle": frames 0 to 4, repeated
/// - "sit_down_2": frames 7 to 9, played once
Asset<ECS_GPUAnimation_Data> MakeClips(const std::string& set) {
    auto data = Asset<ECS_GPUAnimation_Data>::Make();
    data->animationNameHash = GPUAnimationHash(set);
    data->textureSize = 16;
    data->boneLength = 1;
    data->clips = {{.clipName = "sit_down_2",
                    .totalFrame = 3,
                    .startFrame = 7,
                    .fps = 10,
                    .wrapMode = GPUWrapMode::Once},
                   {.clipName = "idle", .totalFrame = 5, .startFrame = 0, .fps = 10}};
    for (auto& clip : data->clips) clip.clipNameHash = GPUAnimationHash(clip.clipName);
    data->textureAsset = MakeAnimationTexture();
    return ECS_GPUAnimation_Data::Load(data->ToFile());
}

class Skinning : public Stage {
protected:
    Skinning() {
        engine::ComponentType::Register<ECS_GPUAnimatorManager>();
        engine::ComponentType::Register<ECS_GPUAnimator>();
        engine::ComponentType::Register<ECS_GPUAvatar>();
        engine::ComponentType::Register<ECS_GPUSkinMesh>();
        engine::ComponentType::Register<ECS_LodGroupSystem>();
        engine::ComponentType::Register<AniMapPlayer>();
        engine::ComponentType::Register<TelvoVR::Core::GPUAnimation::GPUAnimationSampler>();
    }
    /// Adds a figure that plays "idle". Figures with the same `set` share their animation texture.
    ECS_GPUAnimator& AddFigure(const std::string& set) {
        SceneObject* object = SceneObject::Create("Person");
        object->SetActive(false);
        const auto animator = object->AddComponent<ECS_GPUAnimator>();
        animator->animationData = MakeClips(set);
        object->AddComponent<ECS_GPUAvatar>();
        object->SetActive(true);
        return *animator;
    }
    /// Returns a small square that follows the only bone.
    static Asset<engine::Mesh> MakeSquareOnBone() {
        auto square = Quad(0.2f);
        square->SetBoneInfluences(std::vector<engine::BoneInfluence>(4, {{0}, {1}}));
        return square;
    }
    /// Adds a part of a figure's body.
    ECS_GPUSkinMesh& AddPart(const Asset<engine::Mesh>& mesh, const Asset<engine::Material>& material) {
        engine::MeshRenderer* renderer = Put(mesh, material);
        return *renderer->Owner().AddComponent<ECS_GPUSkinMesh>();
    }
    /// Runs a frame that takes this time and another 1/60 second.
    void RunLongFrame(double seconds) {
        app.clock.AddTime(seconds);
        app.RunFrame();
    }
    /// Lets animations go on by this many frames. Each takes 0.1 seconds.
    void RunAnimationFrames(int count) {
        for (int i = 0; i < count; ++i) RunLongFrame(0.11);
    }
    /// Returns whether a part is drawn this many metres to the right of the picture's middle, and above it.
    static bool IsDrawnAt(float right, float up) { return DrawnColour(right / 2, up / 2) != "black"; }
};

}  // namespace

TEST(GPUAnimationHash, HashOfNameIsTheSameAsInFiles) {
    EXPECT_EQ(GPUAnimationHash("idle"), 1266176052);
    EXPECT_EQ(GPUAnimationHash("sit_down_2"), -1357347890);
}

TEST_F(Skinning, ClipIsRepeatedOrStopsAtItsLastFrame) {
    // The figure plays "idle", which has the frames 0 to 4, and is repeated.
    ECS_GPUAnimator& figure = AddFigure("clips");
    RunAnimationFrames(2);

    // Unknown clips and the same clip don't interrupt it.
    EXPECT_FALSE(figure.Play("dance"));
    EXPECT_FALSE(figure.Play(2));  // there are only clips 0 and 1
    EXPECT_TRUE(figure.Play("idle"));
    EXPECT_TRUE(figure.IsPlaying());
    RunAnimationFrames(2);
    EXPECT_EQ(figure.FrameIndex(), 4);
    RunLongFrame(0.05);  // less than a frame of the animation
    EXPECT_EQ(figure.FrameIndex(), 4);

    // It goes on even if the game's time stands still.
    app.clock.SetTimeScale(0);
    RunAnimationFrames(1);
    EXPECT_EQ(figure.FrameIndex(), 0);

    // This clip has the frames 7 to 9, and is played once.
    EXPECT_TRUE(figure.Play("sit_down_2"));
    RunAnimationFrames(5);
    EXPECT_FALSE(figure.IsPlaying());
    EXPECT_EQ(figure.ShownFrame(), 9);
    EXPECT_EQ(figure.FrameIndex(), 10);  // one past the end
}

TEST_F(Skinning, TwoPartsWithSameMaterialShowDifferentFrames) {
    ECS_GPUAvatar& avatar = *AddFigure("poses").GetComponent<ECS_GPUAvatar>();
    auto square = MakeSquareOnBone();
    auto material = Plain(Red);
    ECS_GPUSkinMesh &first = AddPart(square, material), &second = AddPart(square, material);
    for (ECS_GPUSkinMesh* part : {&first, &second}) {
        avatar.Attach(*part);
        part->Transform().SetPosition({0, 0, 2});
    }
    avatar.ReplaceAvatarShader();
    material->SetColour("_Emission", Red);
    first.SetFrameIndex(RightFrame);
    second.SetFrameIndex(UpFrame);

    // Draw both parts together, then one by one. The picture must be the same.
    std::vector<std::string> pictures;
    for (const bool drawsTogether : {true, false}) {
        engine::render::SetInstancing(drawsTogether);
        EXPECT_TRUE(IsDrawnAt(1, 0));
        EXPECT_TRUE(IsDrawnAt(0, 1));
        EXPECT_FALSE(IsDrawnAt(0, 0));
        pictures.push_back(engine::render::TakeScreenshot()->EncodePng());
    }
    engine::render::SetInstancing(true);
    EXPECT_EQ(pictures[0], pictures[1]);
}

TEST_F(Skinning, ClipOfPartReplacesFrameOfFigure) {
    ECS_GPUAvatar& avatar = *AddFigure("clips").GetComponent<ECS_GPUAvatar>();
    ECS_GPUSkinMesh& part = AddPart(MakeSquareOnBone(), Plain(Red));
    part.Owner().SetActive(false);
    // The part has two clips of its own. The second one consists only of `UpFrame`.
    const auto clips = part.Owner().AddComponent<AniMapPlayer>();
    clips->SetClips({"still", "up"}, /*lengths=*/{1, 1}, /*frames=*/{UpFrame, 1}, /*wraps=*/{0, 0});
    clips->defaultAnimationIdx = -1;  // plays none of them yet
    avatar.Attach(part);
    part.Transform().SetPosition({0, 0, 2});
    part.Owner().SetActive(true);
    avatar.ReplaceAvatarShader();
    part.GetComponent<engine::Renderer>()->SharedMaterial()->SetColour("_Emission", Red);

    part.SetFrameIndex(RightFrame);
    EXPECT_TRUE(IsDrawnAt(1, 0));

    clips->PlayAnimation(/*idx=*/1, /*randomStart=*/false);
    EXPECT_TRUE(IsDrawnAt(0, 1));
    part.SetFrameIndex(RightFrame + 1);  // has no effect any more
    EXPECT_TRUE(IsDrawnAt(0, 1));
}

TEST_F(Skinning, PartFollowsBoneOfSceneEvenIfAddedLater) {
    // The bone is a metre to the right. The last four numbers of "bindPose" move the mesh a metre up.
    const engine::Template data(engine::JsonData::Parse(R"({"name":"Figure","active":false,"components":[
        {"type":"TelvoVR.Core.GPUAnimation.GPUAnimationSampler","fields":{"bindBones":[{"ref":"bone"}],
         "bindPose":[[1,0,0,0, 0,1,0,0, 0,0,1,0, 0,1,0,1]]}}],
        "children":[{"name":"Bone","id":"bone","position":[1,0,0]}]})"),
                                "");
    SceneObject* figure = engine::Instantiate(data.Root());
    figure->SetActive(true);
    RunLongFrame(0.01);

    auto material = Plain(Red, "Telvo/GPUAnimation/Sampler");
    material->SetColour("_Emission", Red);
    Put(MakeSquareOnBone(), material)->Owner().SetParent(figure);
    RunLongFrame(0.01);
    EXPECT_TRUE(IsDrawnAt(1, 1));
    EXPECT_FALSE(IsDrawnAt(0, 0));
}

TEST_F(Skinning, MissingOrDamagedAnimationsAreRefused) {
    engine::Logger::Shared().SetEnabled(false);
    const std::string tooShort(9, 'x');
    EXPECT_FALSE(ECS_GPUAnimatorManager::CreateTexture2D(/*size=*/16, tooShort));
    constexpr int32_t UnknownHash = 7;
    EXPECT_THROW(ECS_GPUAnimatorManager::Instance()->GetAnimationTexture(UnknownHash), std::runtime_error);
    SceneObject::Create("Without animations")->AddComponent<ECS_GPUAnimator>();
    EXPECT_TRUE(ECS_GPUAnimatorManager::Instance()->Animators().empty());
    engine::Logger::Shared().SetEnabled(true);
}

TEST_F(Skinning, ReleasedRowOfBoneScalesIsUsedAgain) {
    // The bone scales of each figure are in a row of a texture. Row 0 is for figures without any.
    ECS_GPUAnimatorManager& manager = *ECS_GPUAnimatorManager::Instance();
    EXPECT_EQ(manager.WriteBoneScale({engine::Colour::White()}), 1);
    EXPECT_EQ(manager.WriteBoneScale({}), 2);  // an empty list also gets a row
    manager.ReleaseBoneScale(1);
    EXPECT_EQ(manager.GetFreeBoneIndex(), 1);
}

TEST_F(Skinning, LevelOfDetailFollowsDistanceWhileFigureIsInView) {
    // The levels 1, 2 and 3 begin at 10, 20 and 30 metres from the camera.
    ECS_LodGroupSystem::Instance()->Init(camera, &camera->Transform());
    const auto addFigureAt = [&](float distance) -> ECS_GPUAvatar& {
        ECS_GPUAvatar& figure = *AddFigure("figure").GetComponent<ECS_GPUAvatar>();
        figure.Transform().SetPosition({0, 0, distance});
        return figure;
    };
    ECS_GPUAvatar &near = addFigureAt(5), &middle = addFigureAt(15), &far = addFigureAt(45);
    RunLongFrame(0.01);
    EXPECT_EQ(near.LodLevel(), 0);
    EXPECT_EQ(middle.LodLevel(), 1);
    EXPECT_EQ(far.LodLevel(), 3);

    // The others get the right levels when a figure is removed. The last one is behind the camera now, so it
    // keeps its level.
    near.Owner().Destroy();
    middle.Transform().SetPosition({0, 0, 25});
    far.Transform().SetPosition({0, 0, -5});
    RunLongFrame(0.01);
    EXPECT_EQ(middle.LodLevel(), 2);
    EXPECT_EQ(far.LodLevel(), 3);
}
