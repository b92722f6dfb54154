#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/avatar/kit/BlendShapeModel.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/facade/NetworkObject.h"
#include "client/player/BodyIK.h"
#include "engine/assets/Content.h"
#include "engine/base/Crypto.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "outside/looks/LookGenerator.h"
#include "session/assistant/AssistantCharacter.h"
#include "session/figure/Figure.h"
#include "session/figure/WalkAnimator.h"
#include "session/guests/Usher.h"
#include "session/social/FriendMark.h"
#include "tests/session/FigureTables.h"

namespace Hotfix {

namespace Core = Telvo::Zuzi::QEL::MetaCore;
using engine::SceneObject;
using engine::Vector3;
using outside::looks::LookGenerator;
using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;

class FigureTest : public testing::Test {
protected:
    FigureTest() {
        engine::Settings::Get().content = BUILD_FOLDER "/content";
        engine::Logger::Shared().SetFilter(engine::Severity::Error);
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::RegisterRenderTypes();
        LoadFigureTables(app);
    }
    ~FigureTest() override {
        ForgetFigureTables();
        engine::Logger::Shared().SetFilter(engine::Severity::Log);
    }

    static Figure& Add(bool woman, const std::string& equipment, const std::string& surfaceEx) {
        const auto figure = SceneObject::Create("Somebody")->AddComponent<Figure>();
        figure->woman = woman;
        figure->equipment = equipment;
        figure->surfaceEx = surfaceEx;
        return *figure;
    }
    /// Creates a figure and waits until it's dressed. No animation has moved it yet.
    Figure& Dress(bool woman, const std::string& equipment, const std::string& surfaceEx) {
        Figure& figure = Add(woman, equipment, surfaceEx);
        EXPECT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));
        return figure;
    }
    std::vector<size_t> SizesOf(const std::string& outfit) {
        std::vector<size_t> sizes;
        for (const auto* renderer :
             Dress(true, Pack(outfit), "").Body()->GetComponentsBelow<engine::SkinnedMeshRenderer>())
            sizes.push_back(renderer->Mesh()->VertexCount());
        return sizes;
    }
    static std::string Pack(const std::string& text) {
        return "newstandard:" + engine::ToBase64(engine::GZip(text));
    }

    engine::Application app;
};

TEST_F(FigureTest, WhatCantBeWornGivesWayToTheFirstClothes) {
    const std::vector<size_t> first = SizesOf("{}");
    EXPECT_EQ(first.size(), 3u);
    const std::string huge = R"({"102":")" + std::string(64 << 20, ' ') + R"("})";
    for (const std::string& outfit :
         {std::string("no JSON"), huge, std::string(R"({"102":"999,0,,","x":"2010202,0,,"})")})
        EXPECT_EQ(SizesOf(outfit), first) << outfit.substr(0, 60);
    EXPECT_NE(SizesOf(R"({"30":"2003002,0,,"})"), first);
}

TEST_F(FigureTest, AModelThatIsMissingLeavesTheBaseItemOn) {
    const std::vector<size_t> base = SizesOf(R"({"30":",,2003003,"})");
    auto& models = AvatarClothingPropsManager::Instance().saveModelDict;
    const auto whole = models.At("f_long");
    auto lost = std::make_shared<Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave>(*whole);
    lost->addressablePath = "Models/Avatar/gone.glb";
    models.Set("f_long", lost);
    EXPECT_EQ(SizesOf(R"({"30":"2003002,0,2003003,"})"), base);
    models.Set("f_long", whole);
}

TEST_F(FigureTest, NobodyAppearsWithoutClothesAndAllGetTheirOwnOnceTheyAreKnown) {
    auto& clothes = AvatarClothingPropsManager::Instance();
    const auto models = std::exchange(clothes.saveModelDict, {});
    const auto items = std::exchange(clothes.quickstaticIDInfoDict, {});
    const std::string outfit = R"({"30":"2003002,0,,"})";
    Figure& figure = Add(true, Pack(outfit), "");
    const auto size = [&] {
        return figure.Bones()
            .BoneDic.at("head_mesh")
            ->GetComponent<engine::SkinnedMeshRenderer>()
            ->Mesh()
            ->VertexCount();
    };
    EXPECT_FALSE(app.RunUntil([&] { return figure.IsDressed(); }, 200));
    clothes.saveModelDict = models;
    ASSERT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));
    const size_t first = size();
    clothes.quickstaticIDInfoDict = items;
    EXPECT_TRUE(app.RunUntil([&] { return size() != first; }));
}

/// A headset user who stands with the right hand up.
class HeadsetFigureTest : public FigureTest {
protected:
    Figure& DressUser(bool woman) {
        Figure& figure = Dress(woman, "", "");
        const auto avatar = figure.Owner().AddComponent<Core::NetworkAvatar>();
        const auto anchor = [&](Vector3 position) {
            SceneObject* object = SceneObject::Create("Anchor", &figure.Owner());
            object->Transform().SetLocalPosition(position);
            return &object->Transform();
        };
        avatar->HeadAnchor = anchor({0, 1.6f, 0});
        avatar->LeftHandAnchor = anchor({-0.27f, 0.8f, 0.05f});
        avatar->RightHandAnchor = anchor(Up);
        figure.Owner().AddComponent<Core::BodyIK>()->root = &figure.Body()->Transform();
        return figure;
    }
    void Run(double seconds) {
        for (double time = 0; time < seconds; time += 1 / 30.0) app.RunFrame(1 / 30.0);
    }

    static constexpr Vector3 Up{0.25f, 1.85f, 0.1f};
};

TEST_F(HeadsetFigureTest, ItsHandsAreWhereTheUserHasThem) {
    for (const bool woman : {true, false}) {
        const Figure& figure = DressUser(woman);
        Run(1);
        EXPECT_LT(engine::Distance(figure.Bones().BoneDic.at("right_hand")->Position(), Up), 0.15f) << woman;
    }
}

TEST_F(HeadsetFigureTest, WhoSitsInATheatreDoesSoAlsoWhileTheyClap) {
    // Create the NetworkSetting before the avatar, because it removes existing avatars when it starts.
    const auto world = Core::NetworkSetting::Instance();
    const Figure& figure = DressUser(true);
    const auto avatar = figure.Owner().GetComponent<Core::NetworkAvatar>();
    const auto guest = std::make_shared<Core::NetworkPlayer>(8);
    guest->Avatar = avatar.Get();
    guest->nSitNO = 1;
    world->AddPlayer(guest);
    const auto me = Core::GlobalData::Instance().Me = std::make_shared<Core::NetworkPlayer>(7, "", true);
    me->playerInfo->SitNO = 2;

    const auto pool = SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    pool->seats = engine::Asset<engine::TextFile>::Make("0,0,0,0,0,0,1\n1,0,0,0,0,0,1\n");
    pool->lod1Count = 2;
    pool->atlasNum = 0;
    const auto mark = figure.Owner().AddComponent<FriendMark>();
    pool->Owner().AddComponent<Usher>();
    const auto hips = [&] { return figure.Bones().BoneDic.at("hips")->Position().y; };
    EXPECT_GT(hips(), 0.7f);
    Run(1);
    EXPECT_LT(hips(), 0.6f);
    EXPECT_FALSE(mark->Enabled()) << "it would hang between the seats";
    avatar->ReceiveInteractionUpd("#clap");
    Run(1);
    EXPECT_EQ(figure.CurAnimationName(), "clap");
    EXPECT_LT(hips(), 0.6f);
    Core::GlobalData::Instance().Me = nullptr;
}

/// The local player stands at the right, in front of the figure that the test creates.
class GazeTest : public FigureTest {
protected:
    GazeTest() {
        eye->Owner().SetTag("MainCamera");
        const auto user = SceneObject::Create("User")->AddComponent<Core::NetworkAvatar>();
        user->HeadAnchor = &SceneObject::Create("Head", &user->Owner())->Transform();
        user->HeadAnchor->SetPosition({1.5f, 1.5f, 1.5f});
        const auto me = Core::GlobalData::Instance().Me = std::make_shared<Core::NetworkPlayer>(7, "", true);
        me->Avatar = user.Get();
    }
    ~GazeTest() override { Core::GlobalData::Instance().Me = nullptr; }

    void Watch(const Figure& figure) {
        const auto& bones = figure.Bones().BoneDic;
        const auto& face = *bones.at("face_mesh")->GetComponent<engine::SkinnedMeshRenderer>();
        constexpr auto Lid = static_cast<size_t>(LOM::Ivra::BlendShapeName::EyeBlinkLeft);
        for (int frame = 0; frame < 600; ++frame) {
            app.RunFrame(1 / 30.0);
            closed = std::max(closed, face.BlendShapeWeight(Lid));
            open += face.BlendShapeWeight(Lid) == 0;
            const Vector3 ahead = bones.at("head")->Forward();
            const float side = std::atan2(ahead.x, ahead.z) * engine::RadiansToDegrees;
            meets += std::abs(side - 45) < 3;
            farthest = std::max(farthest, std::abs(side));
        }
        EXPECT_GT(closed, 50);
        EXPECT_GT(open, 500);
    }

    engine::Maybe<engine::Camera> eye = SceneObject::Create("Camera")->AddComponent<engine::Camera>();
    float closed = 0, farthest = 0;
    int open = 0, meets = 0;
};

TEST_F(GazeTest, ItMeetsTheEyesOfWhoIsNearAndBlinks) {
    Watch(Dress(true, "", ""));
    // The figure must look at the user often, but not all the time.
    EXPECT_GT(meets, 60);
    EXPECT_LT(meets, 540);
    EXPECT_LT(farthest, 50);
}

TEST_F(GazeTest, InACloseUpTheHostessBlinksAndLooksAhead) {
    eye->Transform().SetPosition({0, 0, 30});
    SceneObject* her = SceneObject::Create("Her");
    her->AddComponent<Telvo::VR::Vask::NetworkObject>();
    Figure& figure = *SceneObject::Create("Figure", her)->AddComponent<Figure>();
    figure.woman = true;
    // The panel that shows the assistant's face may open before she's dressed.
    her->AddComponent<AssistantCharacter>()->RenderFaceTo(engine::Asset<engine::RenderTexture>::Make(16, 16));
    ASSERT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));
    Watch(figure);
    EXPECT_EQ(meets, 0);
}

TEST_F(FigureTest, WhoIsInterruptedLooksAroundAgainLater) {
    const Figure& figure = Dress(true, "", "");
    engine::Animator& body = *figure.Animator();
    figure.Owner().AddComponent<WalkAnimator>()->SetAvatar(
        *figure.Owner().AddComponent<Core::NetworkAvatar>(), body);
    for (int time = 0; time < 2; ++time) {
        int frames = 0;
        while (!body.Current().Is("idle2") && ++frames < 300) app.RunFrame(0.1);
        EXPECT_LT(frames, 300) << time;
        body.CrossFade("idle", 0.2f);
        // Wait until the interrupted animation would have ended.
        for (int frame = 0; frame < 80; ++frame) app.RunFrame(0.1);
    }
}

TEST_F(FigureTest, WhoJumpsAgainTakesOffAgain) {
    const Figure& figure = Dress(true, "", "");
    const engine::Animator& body = *figure.Animator();
    auto& avatar = *figure.Owner().AddComponent<Core::NetworkAvatar>();
    avatar.IsStatic = false;
    figure.Owner().AddComponent<WalkAnimator>()->SetAvatar(avatar, *figure.Animator());
    avatar.StartJump();
    for (int frame = 0; frame < 10; ++frame) app.RunFrame(0.1);
    EXPECT_GT(body.Current().progress, 0.9f);
    avatar.StopJump();
    avatar.StartJump();
    app.RunFrame(0.1);
    EXPECT_TRUE(body.Current().Is("jump"));
    EXPECT_LT(body.Current().progress, 0.5f);
}

TEST_F(FigureTest, OthersCantMakeAFigureThatFillsTheSquare) {
    const Figure& usual = Dress(true, "", "");
    const auto entry = [](const std::string& bone) {
        const std::string far = R"_("(900000,900000,900000)")_";
        return R"({"controlname":")" + bone + R"(","position":)" + far + R"(,"rotation":)" + far +
               R"(,"scale":)" + far + "}";
    };
    const std::string text = R"({"0":)" + entry("head") + R"(,"1":)" + entry("Body") + R"(,"2":)" +
                             entry("face_mesh") + R"(,"3":)" + entry("left_hand") + "}#77#";
    const Figure& figure = Dress(true, "", text);
    for (const auto& [name, bone] : figure.Bones().BoneDic) {
        const engine::Transform& rest = *usual.Bones().BoneDic.at(name);
        EXPECT_LT(Distance(bone->Position(), rest.Position()), 0.5f) << name;
        const Vector3 size = bone->LocalScale();
        for (const float axis : {size.x, size.y, size.z}) EXPECT_NEAR(axis, 1, 0.1f) << name;
    }
}

TEST_F(FigureTest, AnEndlessTextLeavesTheBodyAsItRests) {
    std::string bones;
    const auto sizeAfter = [&](int count) {
        bones.clear();
        for (int i = 0; i < count; ++i) {
            bones +=
                (i ? ",\"" : "\"") + std::to_string(i) +
                R"_(":{"controlname":"head","position":"","rotation":"","scale":"(10500,10500,10500)"})_";
        }
        return Dress(true, "", "{" + bones + "}#0#").Bones().BoneDic.at("head")->LocalScale().x;
    };
    EXPECT_NEAR(sizeAfter(100), 1.05f, 0.001f);
    EXPECT_EQ(sizeAfter(300), 1);
    EXPECT_EQ(sizeAfter(10'000), 1);
}

TEST_F(FigureTest, ADyeThatComesBeforeTheClothesIsKeptForThem) {
    Colours colours;
    for (const auto& [material, colour] :
         LookGenerator({BUILD_FOLDER "/content/assets"}).MakePerson(1, true).colours)
        colours[material] = {1, 0, 1, 1};
    Figure& figure = Add(true, "", "");
    figure.SetColours(colours);
    ASSERT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));
    const auto& face = *figure.Bones().BoneDic.at("face_mesh")->GetComponent<engine::SkinnedMeshRenderer>();
    EXPECT_THAT(face.GetPropertyBlock().GetVectors("_Dyes"), testing::Contains(engine::Vector4(1, 0, 1, 1)));
}

/// The server's LookGenerator makes up people's looks, and the client's Figure shows them. The limits in
/// Figure must not change any of these looks.
TEST_F(FigureTest, LooksAreWornAsTheyWereMadeUp) {
    LookGenerator generator({BUILD_FOLDER "/content/assets"});
    std::set<std::pair<std::string, std::map<std::string, std::string>>> seen;
    const std::string room =
        engine::ToLower(engine::files::Read(BUILD_FOLDER "/content/assets/mobile/UI/FittingRoom.prefab"));
    for (uint64_t i = 0; i < 300; ++i) {
        const outside::looks::Person person = generator.MakePerson(i, i % 2 == 0);
        EXPECT_TRUE(seen.emplace(person.Equipment(), person.colours).second) << i;
        for (const auto& [material, colour] : person.colours) {
            const bool isOffered = !material.starts_with("Wear_") || room.find(colour) != room.npos;
            EXPECT_TRUE(isOffered) << "no friend can choose " << colour;
        }
        if (i >= 10) continue;
        const Figure& figure = Dress(person.isWoman, person.Equipment(), person.Surface());
        for (const auto& [name, bone] : person.bones) {
            const engine::Transform& worn = *figure.Bones().BoneDic.at(name);
            const Vector3 size(static_cast<float>(bone.size[0]), static_cast<float>(bone.size[1]),
                               static_cast<float>(bone.size[2]));
            EXPECT_LT(Distance(worn.LocalScale(), size), 0.001f) << i << " " << name;
        }
        EXPECT_EQ(ColoursOf(person.Surface()).size(), person.colours.size());
    }
}

}  // namespace Hotfix
