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

uint16_t Half(float number) {
    const uint32_t bits = std::bit_cast<uint32_t>(number);
    const int exponent = static_cast<int>(bits >> 23 & 255) - 112;
    return static_cast<uint16_t>(bits >> 16 & 0x8000) |
           static_cast<uint16_t>(exponent <= 0 ? 0 : exponent << 10 | (bits >> 13 & 1023));
}

/// Returns an animation texture with 20 frames of one bone. The bone stands still, except that it's a metre
/// to the right in frame 3 and a metre up in frame 9.
std::string Texels() {
    std::string bytes(16 * 16 * 8, '\0');
    auto* halves = reinterpret_cast<uint16_t*>(bytes.data());
    for (size_t frame = 0; frame < 20; ++frame) {
        for (size_t row = 0; row < 3; ++row) halves[(frame * 3 + row) * 4 + row] = Half(1);
    }
    halves[3 * 12 + 3] = Half(1);
    halves[9 * 12 + 7] = Half(1);
    return bytes;
}

Asset<ECS_GPUAnimation_Data> Clips(const std::string& set) {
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
    data->textureAsset = Texels();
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
    ECS_GPUAnimator& MakeAnimator(const std::string& set) {
        SceneObject* object = SceneObject::Create("Person");
        object->SetActive(false);
        const auto animator = object->AddComponent<ECS_GPUAnimator>();
        animator->animationData = Clips(set);
        object->AddComponent<ECS_GPUAvatar>();
        object->SetActive(true);
        return *animator;
    }
    ECS_GPUSkinMesh& MakePart(const Asset<engine::Mesh>& mesh, const Asset<engine::Material>& material) {
        engine::MeshRenderer* renderer = Put(mesh, material);
        return *renderer->Owner().AddComponent<ECS_GPUSkinMesh>();
    }
    void Pass(double seconds) {
        app.clock.AddTime(seconds);
        app.RunFrame();
    }
};

}  // namespace

TEST(GPUAnimationHash, IsTheOneOfTheBaker) {
    EXPECT_EQ(GPUAnimationHash("idle"), 1266176052);
    EXPECT_EQ(GPUAnimationHash("sit_down_2"), -1357347890);
}

TEST_F(Skinning, ClipsRunEndAndTakeTheirCounterAlong) {
    ECS_GPUAnimator& person = MakeAnimator("clips");
    EXPECT_TRUE(person.IsPlaying()) << "idle";
    EXPECT_FALSE(person.Play("dance"));
    EXPECT_FALSE(person.Play(2));
    for (int i = 0; i < 4; ++i) Pass(0.11);
    EXPECT_EQ(person.FrameIndex(), 4);
    Pass(0.05);
    EXPECT_EQ(person.FrameIndex(), 4);
    EXPECT_TRUE(person.Play("idle"));
    app.clock.SetTimeScale(0);
    Pass(0.11);
    EXPECT_EQ(person.FrameIndex(), 0) << "round again, whatever the time scale";
    EXPECT_TRUE(person.Play("sit_down_2"));
    for (int i = 0; i < 5; ++i) Pass(0.11);
    EXPECT_FALSE(person.IsPlaying());
    EXPECT_EQ(person.FrameIndex(), 10);
    EXPECT_EQ(person.ShownFrame(), 9) << "the next clip's first frame isn't shown";
}

TEST_F(Skinning, PartsWithOneMaterialShowTwoPosesInOnePicture) {
    ECS_GPUAvatar& avatar = *MakeAnimator("poses").GetComponent<ECS_GPUAvatar>();
    auto quad = Quad(0.2f);
    quad->SetBoneInfluences(std::vector<engine::BoneInfluence>(4, {{0}, {1}}));
    auto material = Plain(Red);
    ECS_GPUSkinMesh& one = MakePart(quad, material);
    ECS_GPUSkinMesh& other = MakePart(quad, material);
    avatar.Attach(one);
    avatar.Attach(other);
    for (ECS_GPUSkinMesh* part : {&one, &other}) part->Transform().SetPosition({0, 0, 2});
    avatar.ReplaceAvatarShader();
    material->SetColour("_Emission", Red);
    one.SetFrameIndex(3);
    other.SetFrameIndex(9);
    std::string joined, apart;
    const auto look = [&] {
        return std::string{Seen(0, 0) == 'k' ? 'k' : 'x', Seen(0.5f, 0) == 'k' ? 'k' : 'x',
                           Seen(0, 0.5f) == 'k' ? 'k' : 'x'} +
               engine::render::TakeScreenshot()->EncodePng();
    };
    joined = look();
    engine::render::SetInstancing(false);
    apart = look();
    engine::render::SetInstancing(true);
    EXPECT_EQ(joined.substr(0, 3), "kxx");
    EXPECT_EQ(joined, apart);
}

TEST_F(Skinning, APlayersClipGoesBeforeTheAnimatorsFrame) {
    ECS_GPUAvatar& avatar = *MakeAnimator("clips").GetComponent<ECS_GPUAvatar>();
    auto quad = Quad(0.2f);
    quad->SetBoneInfluences(std::vector<engine::BoneInfluence>(4, {{0}, {1}}));
    ECS_GPUSkinMesh& part = MakePart(quad, Plain(Red));
    part.Owner().SetActive(false);
    const auto player = part.Owner().AddComponent<AniMapPlayer>();
    player->SetClips({"still", "up"}, {1, 1}, {9, 1}, {0, 0});
    player->defaultAnimationIdx = -1;
    avatar.Attach(part);
    part.Transform().SetPosition({0, 0, 2});
    part.Owner().SetActive(true);
    avatar.ReplaceAvatarShader();
    part.GetComponent<engine::Renderer>()->SharedMaterial()->SetColour("_Emission", Red);
    part.SetFrameIndex(3);
    EXPECT_NE(Seen(0.5f, 0), 'k') << "as the animator says";
    player->PlayAnimation(1, false);
    EXPECT_NE(Seen(0, 0.5f), 'k');
    part.SetFrameIndex(4);
    EXPECT_NE(Seen(0, 0.5f), 'k') << "the animator goes on unseen";
}

TEST_F(Skinning, BonesOfTheSceneMoveAMesh) {
    const engine::Template data(engine::JsonData::Parse(R"({"name":"Figure","active":false,"components":[
        {"type":"TelvoVR.Core.GPUAnimation.GPUAnimationSampler","fields":{"bindBones":[{"ref":"bone"}],
         "bindPose":[[1,0,0,0, 0,1,0,0, 0,0,1,0, 0,1,0,1]]}}],
        "children":[{"name":"Bone","id":"bone","position":[1,0,0]}]})"), "");
    SceneObject* figure = engine::Instantiate(data.Root());
    auto quad = Quad(0.2f);
    quad->SetBoneInfluences(std::vector<engine::BoneInfluence>(4, {{0}, {1}}));
    auto material = Plain(Red, "Telvo/GPUAnimation/Sampler");
    material->SetColour("_Emission", Red);
    figure->SetActive(true);
    Pass(0.01);
    // Parts may be added after the figure has become active.
    Put(quad, material)->Owner().SetParent(figure);
    Pass(0.01);
    EXPECT_EQ(Seen(0, 0), 'k');
    EXPECT_NE(Seen(0.5f, 0.5f), 'k') << "a metre to the right by its bone, and one up by its rest";
}

TEST_F(Skinning, WhatIsDamagedIsLeftOut) {
    engine::Logger::Shared().SetEnabled(false);
    EXPECT_FALSE(ECS_GPUAnimatorManager::CreateTexture2D(16, std::string(9, 'x')));
    EXPECT_THROW(ECS_GPUAnimatorManager::Instance()->GetAnimationTexture(7), std::runtime_error);
    SceneObject::Create("Nobody")->AddComponent<ECS_GPUAnimator>();
    EXPECT_TRUE(ECS_GPUAnimatorManager::Instance()->Animators().empty());
    engine::Logger::Shared().SetEnabled(true);

    ECS_GPUAnimatorManager& sizes = *ECS_GPUAnimatorManager::Instance();
    EXPECT_EQ(sizes.WriteBoneScale({engine::Colour::White()}), 1);
    EXPECT_EQ(sizes.WriteBoneScale({}), 2);
    sizes.ReleaseBoneScale(1);
    EXPECT_EQ(sizes.GetFreeBoneIndex(), 1);
}

TEST_F(Skinning, FiguresGetCoarserWithTheDistance) {
    ECS_LodGroupSystem::Instance()->Init(camera, &camera->Transform());
    std::vector<ECS_GPUAvatar*> people;
    for (const float distance : {5.0f, 15.0f, 45.0f}) {
        people.push_back(MakeAnimator("far").GetComponent<ECS_GPUAvatar>().Get());
        people.back()->Transform().SetPosition({0, 0, distance});
    }
    const auto levels = [&] {
        Pass(0.01);
        std::string text;
        for (ECS_GPUAvatar* person : people) text += std::to_string(person->LodLevel());
        return text;
    };
    EXPECT_EQ(levels(), "013");
    people[0]->Owner().Destroy();
    people.erase(people.begin());
    people[0]->Transform().SetPosition({0, 0, 25});
    people[1]->Transform().SetPosition({0, 0, -5});
    EXPECT_EQ(levels(), "23") << "who is out of view keeps the level";
}
