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

/// Returns an animation texture with 20 frames of one bone. The bone stands still, except that it's a metre
/// to the right in frame 3 and a metre up in frame 9.
std::string MakeAnimationTexture() {
    std::string bytes(16 * 16 * 8, '\0');
    auto* halves = reinterpret_cast<uint16_t*>(bytes.data());
    for (size_t frame = 0; frame < 20; ++frame) {
        for (size_t row = 0; row < 3; ++row) halves[(frame * 3 + row) * 4 + row] = ToHalfFloat(1);
    }
    halves[3 * 12 + 3] = ToHalfFloat(1);
    halves[9 * 12 + 7] = ToHalfFloat(1);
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
    /// Runs a frame in which animations go on by one frame, since theirs take 0.1 seconds.
    void RunAnimationFrame() { RunLongFrame(0.11); }
};

}  // namespace

// The files with the animations contain these hashes.
TEST(GPUAnimationHash, HashOfNameIsTheSameAsInFiles) {
    EXPECT_EQ(GPUAnimationHash("idle"), 1266176052);
    EXPECT_EQ(GPUAnimationHash("sit_down_2"), -1357347890);
}

TEST_F(Skinning, ClipIsRepeatedOrStopsAtItsLastFrame) {
    ECS_GPUAnimator& figure = AddFigure("clips");  // plays "idle", which has the frames 0 to 4
    EXPECT_TRUE(figure.IsPlaying());

    // Unknown clips change nothing. There are only clips 0 and 1.
    EXPECT_FALSE(figure.Play("dance"));
    EXPECT_FALSE(figure.Play(2));
    for (int i = 0; i < 4; ++i) RunAnimationFrame();
    EXPECT_EQ(figure.FrameIndex(), 4);
    RunLongFrame(0.05);  // less than a frame of the animation
    EXPECT_EQ(figure.FrameIndex(), 4);

    // Playing the same clip again doesn't restart it. After its last frame, it begins again. The time scale
    // has no effect.
    EXPECT_TRUE(figure.Play("idle"));
    app.clock.SetTimeScale(0);
    RunAnimationFrame();
    EXPECT_EQ(figure.FrameIndex(), 0);

    // This clip has the frames 7 to 9, and is played once. Then the counter is one past the end. That frame
    // could belong to another clip, so it isn't shown.
    EXPECT_TRUE(figure.Play("sit_down_2"));
    for (int i = 0; i < 5; ++i) RunAnimationFrame();
    EXPECT_FALSE(figure.IsPlaying());
    EXPECT_EQ(figure.FrameIndex(), 10);
    EXPECT_EQ(figure.ShownFrame(), 9);
}

TEST_F(Skinning, TwoPartsWithSameMaterialShowDifferentFrames) {
    ECS_GPUAvatar& avatar = *AddFigure("poses").GetComponent<ECS_GPUAvatar>();
    auto square = MakeSquareOnBone();
    auto material = Plain(Red);
    ECS_GPUSkinMesh& first = AddPart(square, material);
    ECS_GPUSkinMesh& second = AddPart(square, material);
    avatar.Attach(first);
    avatar.Attach(second);
    for (ECS_GPUSkinMesh* part : {&first, &second}) part->Transform().SetPosition({0, 0, 2});
    avatar.ReplaceAvatarShader();
    material->SetColour("_Emission", Red);

    // In frame 3, the bone is a metre to the right, and in frame 9 a metre up. At this distance, a metre is
    // half of the way to the picture's edge.
    first.SetFrameIndex(3);
    second.SetFrameIndex(9);
    const auto expectBothParts = [] {
        EXPECT_EQ(Seen(0, 0), 'k');  // black: nobody is at the bone's usual place
        EXPECT_NE(Seen(0.5f, 0), 'k');
        EXPECT_NE(Seen(0, 0.5f), 'k');
    };
    expectBothParts();
    const std::string drawnTogether = engine::render::TakeScreenshot()->EncodePng();

    // The picture is the same if each part is drawn on its own.
    engine::render::SetInstancing(false);
    expectBothParts();
    const std::string drawnOneByOne = engine::render::TakeScreenshot()->EncodePng();
    engine::render::SetInstancing(true);
    EXPECT_EQ(drawnTogether, drawnOneByOne);
}

TEST_F(Skinning, ClipOfPartReplacesFrameOfFigure) {
    ECS_GPUAvatar& avatar = *AddFigure("clips").GetComponent<ECS_GPUAvatar>();
    ECS_GPUSkinMesh& part = AddPart(MakeSquareOnBone(), Plain(Red));
    part.Owner().SetActive(false);
    // The part has clips of its own: frames 0 to 8, and frame 9, in which the bone is a metre up.
    const auto player = part.Owner().AddComponent<AniMapPlayer>();
    player->SetClips({"still", "up"}, {1, 1}, {9, 1}, {0, 0});
    player->defaultAnimationIdx = -1;
    avatar.Attach(part);
    part.Transform().SetPosition({0, 0, 2});
    part.Owner().SetActive(true);
    avatar.ReplaceAvatarShader();
    part.GetComponent<engine::Renderer>()->SharedMaterial()->SetColour("_Emission", Red);

    // Until a clip is played, the figure's frame counts. In frame 3, the bone is a metre to the right.
    part.SetFrameIndex(3);
    EXPECT_NE(Seen(0.5f, 0), 'k');

    player->PlayAnimation(1, false);
    EXPECT_NE(Seen(0, 0.5f), 'k');
    part.SetFrameIndex(4);
    EXPECT_NE(Seen(0, 0.5f), 'k');
}

TEST_F(Skinning, PartFollowsBoneOfSceneEvenIfAddedLater) {
    // The bone is a metre to the right. The last four numbers of "bindPose" move the mesh a metre up.
    const engine::Template data(engine::JsonData::Parse(R"({"name":"Figure","active":false,"components":[
        {"type":"TelvoVR.Core.GPUAnimation.GPUAnimationSampler","fields":{"bindBones":[{"ref":"bone"}],
         "bindPose":[[1,0,0,0, 0,1,0,0, 0,0,1,0, 0,1,0,1]]}}],
        "children":[{"name":"Bone","id":"bone","position":[1,0,0]}]})"),
                                "");
    SceneObject* figure = engine::Instantiate(data.Root());
    auto material = Plain(Red, "Telvo/GPUAnimation/Sampler");
    material->SetColour("_Emission", Red);
    figure->SetActive(true);
    RunLongFrame(0.01);

    Put(MakeSquareOnBone(), material)->Owner().SetParent(figure);
    RunLongFrame(0.01);
    EXPECT_EQ(Seen(0, 0), 'k');
    EXPECT_NE(Seen(0.5f, 0.5f), 'k');  // a metre to the right and a metre up
}

TEST_F(Skinning, MissingOrDamagedAnimationsAreRefused) {
    engine::Logger::Shared().SetEnabled(false);
    // A texture of 16 x 16 pixels needs more than 9 bytes.
    EXPECT_FALSE(ECS_GPUAnimatorManager::CreateTexture2D(16, std::string(9, 'x')));
    // No set of animations has this hash.
    EXPECT_THROW(ECS_GPUAnimatorManager::Instance()->GetAnimationTexture(7), std::runtime_error);
    // A figure without animations isn't registered.
    SceneObject::Create("Nobody")->AddComponent<ECS_GPUAnimator>();
    EXPECT_TRUE(ECS_GPUAnimatorManager::Instance()->Animators().empty());
    engine::Logger::Shared().SetEnabled(true);
}

TEST_F(Skinning, ReleasedRowOfBoneScalesIsUsedAgain) {
    ECS_GPUAnimatorManager& manager = *ECS_GPUAnimatorManager::Instance();
    // Row 0 is for all figures without scales of their own.
    EXPECT_EQ(manager.WriteBoneScale({engine::Colour::White()}), 1);
    EXPECT_EQ(manager.WriteBoneScale({}), 2);
    manager.ReleaseBoneScale(1);
    EXPECT_EQ(manager.GetFreeBoneIndex(), 1);
}

// The levels of detail 1, 2 and 3 begin at 10, 20 and 30 metres. Level 0 is the finest.
TEST_F(Skinning, LevelOfDetailFollowsDistanceWhileFigureIsInView) {
    ECS_LodGroupSystem::Instance()->Init(camera, &camera->Transform());
    const auto addFigureAt = [&](float distance) {
        ECS_GPUAvatar* figure = AddFigure("far").GetComponent<ECS_GPUAvatar>().Get();
        figure->Transform().SetPosition({0, 0, distance});
        return figure;
    };
    ECS_GPUAvatar* near = addFigureAt(5);
    ECS_GPUAvatar* middle = addFigureAt(15);
    ECS_GPUAvatar* far = addFigureAt(45);
    RunLongFrame(0.01);
    EXPECT_EQ(near->LodLevel(), 0);
    EXPECT_EQ(middle->LodLevel(), 1);
    EXPECT_EQ(far->LodLevel(), 3);

    // The others must get the right levels when one figure is removed. The last one is behind the camera now,
    // so it keeps its level.
    near->Owner().Destroy();
    middle->Transform().SetPosition({0, 0, 25});
    far->Transform().SetPosition({0, 0, -5});
    RunLongFrame(0.01);
    EXPECT_EQ(middle->LodLevel(), 2);
    EXPECT_EQ(far->LodLevel(), 3);
}
