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

/// Figures with the shipped bodies, clothes and animations. Before each test, the tables are loaded, but
/// there is no figure yet.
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

    struct Appearance {
        bool isWoman;
        /// Empty for the default clothes.
        std::string equipment = {};
        /// The body's shape and colours. Empty for the usual ones.
        std::string surfaceEx = {};
    };
    /// Creates a figure that isn't dressed yet.
    static Figure& AddFigure(const Appearance& appearance) {
        const auto figure = SceneObject::Create("Somebody")->AddComponent<Figure>();
        figure->woman = appearance.isWoman;
        figure->equipment = appearance.equipment;
        figure->surfaceEx = appearance.surfaceEx;
        return *figure;
    }
    /// Creates a figure and waits until it's dressed. No animation has moved it yet.
    Figure& AddDressedFigure(const Appearance& appearance) {
        Figure& figure = AddFigure(appearance);
        EXPECT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));
        return figure;
    }
    /// Lets the figure walk, stand and jump like an avatar.
    static Core::NetworkAvatar& AddAvatar(const Figure& figure) {
        auto& avatar = *figure.Owner().AddComponent<Core::NetworkAvatar>();
        // Static avatars are part of the scene, and may be hidden at its start.
        avatar.IsStatic = false;
        figure.Owner().AddComponent<WalkAnimator>()->SetAvatar(avatar, *figure.Animator());
        return avatar;
    }
    /// Dresses a woman in this outfit, and returns the vertex counts of her meshes. They tell which clothes
    /// she wears.
    ///
    /// An outfit is JSON with an entry for each part of the body, such as 30 for the hair and 102 for the
    /// top. An entry has the ids of the worn item, of the player's copy of it, and of the base item
    /// underneath.
    std::vector<size_t> MeshSizesIn(const std::string& outfit) {
        std::vector<size_t> sizes;
        for (const auto* renderer : AddDressedFigure({.isWoman = true, .equipment = Pack(outfit)})
                                        .Body()
                                        ->GetComponentsBelow<engine::SkinnedMeshRenderer>())
            sizes.push_back(renderer->Mesh()->VertexCount());
        return sizes;
    }
    static std::string Pack(const std::string& outfit) {
        return "newstandard:" + engine::ToBase64(engine::GZip(outfit));
    }

    engine::Application app;
};

// --- Clothes

TEST_F(FigureTest, InvalidOutfitIsReplacedByDefaultClothes) {
    const std::vector<size_t> defaultClothes = MeshSizesIn("{}");
    EXPECT_EQ(defaultClothes.size(), 3u);
    const std::string longHair = R"({"30":"2003002,0,,"})";
    EXPECT_NE(MeshSizesIn(longHair), defaultClothes);

    const std::string hugeOutfit = R"({"102":")" + std::string(64 << 20, ' ') + R"("})";
    const std::pair<const char*, std::string> cases[] = {
        {"no JSON", "no JSON"},
        {"64 MB of spaces", hugeOutfit},
        {"unknown item and unknown part", R"({"102":"999,0,,","x":"2010202,0,,"})"},
    };
    for (const auto& [problem, outfit] : cases) EXPECT_EQ(MeshSizesIn(outfit), defaultClothes) << problem;
}

TEST_F(FigureTest, BaseItemIsWornIfModelOfItemIsMissing) {
    const std::string onlyBase = R"({"30":",,2003003,"})",
                      longHairOverBase = R"({"30":"2003002,0,2003003,"})";
    const std::vector<size_t> baseHair = MeshSizesIn(onlyBase);

    // The model of the long hair, "f_long", refers to a file that doesn't exist.
    auto& models = AvatarClothingPropsManager::Instance().saveModelDict;
    const auto original = models.At("f_long");
    auto broken = std::make_shared<Telvo::Zuzi::QEL::Config::Define::Avatar::ModelInfoSave>(*original);
    broken->addressablePath = "Models/Avatar/gone.glb";
    models.Set("f_long", broken);

    EXPECT_EQ(MeshSizesIn(longHairOverBase), baseHair);
    models.Set("f_long", original);
}

TEST_F(FigureTest, FigureWaitsForTablesOfClothes) {
    auto& clothes = AvatarClothingPropsManager::Instance();
    const auto models = std::exchange(clothes.saveModelDict, {});
    const auto items = std::exchange(clothes.quickstaticIDInfoDict, {});
    const std::string longHair = R"({"30":"2003002,0,,"})";
    Figure& figure = AddFigure({.isWoman = true, .equipment = Pack(longHair)});
    EXPECT_FALSE(app.RunUntil([&] { return figure.IsDressed(); }, /*frames=*/200));

    // With the table of models, the figure gets the default clothes.
    clothes.saveModelDict = models;
    ASSERT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));

    // With the server's list of items, it gets its own hair.
    const auto headSize = [&] {
        const auto& head = *figure.Bones().BoneDic.at("head_mesh");
        return head.GetComponent<engine::SkinnedMeshRenderer>()->Mesh()->VertexCount();
    };
    const size_t defaultSize = headSize();
    clothes.quickstaticIDInfoDict = items;
    EXPECT_TRUE(app.RunUntil([&] { return headSize() != defaultSize; }));
}

// --- Headset users

/// A headset user who stands with the right hand up.
class HeadsetFigureTest : public FigureTest {
protected:
    Figure& AddHeadsetUser(const Appearance& appearance) {
        Figure& figure = AddDressedFigure(appearance);
        const auto avatar = figure.Owner().AddComponent<Core::NetworkAvatar>();
        const auto anchor = [&](Vector3 position) {
            SceneObject* object = SceneObject::Create("Anchor", &figure.Owner());
            object->Transform().SetLocalPosition(position);
            return &object->Transform();
        };
        avatar->HeadAnchor = anchor({0, 1.6f, 0});
        avatar->LeftHandAnchor = anchor({-0.27f, 0.8f, 0.05f});
        avatar->RightHandAnchor = anchor(RaisedHand);
        figure.Owner().AddComponent<Core::BodyIK>()->root = &figure.Body()->Transform();
        return figure;
    }
    void Run(double seconds) {
        for (double time = 0; time < seconds; time += 1 / 30.0) app.RunFrame(1 / 30.0);
    }

    static constexpr Vector3 RaisedHand{0.25f, 1.85f, 0.1f};
};

TEST_F(HeadsetFigureTest, FiguresHandFollowsUsersHand) {
    for (const bool isWoman : {true, false}) {
        const Figure& figure = AddHeadsetUser({.isWoman = isWoman});
        Run(1);
        const Vector3 hand = figure.Bones().BoneDic.at("right_hand")->Position();
        EXPECT_LT(engine::Distance(hand, RaisedHand), 0.15f) << (isWoman ? "woman" : "man");
    }
}

TEST_F(HeadsetFigureTest, GuestInTheatreSitsEvenWhileClapping) {
    // Create the NetworkSetting before the avatar, because it removes existing avatars when it starts.
    const auto world = Core::NetworkSetting::Instance();
    const Figure& figure = AddHeadsetUser({.isWoman = true});
    const auto avatar = figure.Owner().GetComponent<Core::NetworkAvatar>();
    const auto heightOfHips = [&] { return figure.Bones().BoneDic.at("hips")->Position().y; };
    EXPECT_GT(heightOfHips(), 0.7f);

    // A theatre has two seats, side by side. The guest has the first one, and the local player the second.
    const auto guest = std::make_shared<Core::NetworkPlayer>(8);
    guest->Avatar = avatar.Get();
    guest->nSitNO = 1;
    world->AddPlayer(guest);
    const auto me = Core::GlobalData::Instance().Me = std::make_shared<Core::NetworkPlayer>(7, "", true);
    me->playerInfo->SitNO = 2;
    const auto pool = SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    pool->seats = engine::Asset<engine::TextFile>::Make("0,0,0,0,0,0,1\n1,0,0,0,0,0,1\n");
    pool->atlasNum = 0;
    const auto friendMark = figure.Owner().AddComponent<FriendMark>();
    pool->Owner().AddComponent<Usher>();

    Run(1);
    EXPECT_LT(heightOfHips(), 0.6f);
    EXPECT_FALSE(friendMark->Enabled()) << "beside a sitting figure, the mark would be on the next seat";

    avatar->ReceiveInteractionUpd("#clap");
    Run(1);
    EXPECT_EQ(figure.CurAnimationName(), "clap");
    EXPECT_LT(heightOfHips(), 0.6f);
    Core::GlobalData::Instance().Me = nullptr;
}

// --- Eyes

/// The local player stands in front of the figure that the test creates, 45 degrees to its side.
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

    /// Watches the figure for 600 frames, which are 20 seconds, and counts what it does.
    void Watch(const Figure& figure) {
        const auto& bones = figure.Bones().BoneDic;
        const auto& face = *bones.at("face_mesh")->GetComponent<engine::SkinnedMeshRenderer>();
        constexpr auto Lid = static_cast<size_t>(LOM::Ivra::BlendShapeName::EyeBlinkLeft);
        for (int frame = 0; frame < 600; ++frame) {
            app.RunFrame(1 / 30.0);
            mostClosedLid = std::max(mostClosedLid, face.BlendShapeWeight(Lid));
            framesWithOpenEyes += face.BlendShapeWeight(Lid) == 0;
            const Vector3 ahead = bones.at("head")->Forward();
            const float angle = std::atan2(ahead.x, ahead.z) * engine::RadiansToDegrees;
            framesFacingUser += std::abs(angle - 45) < 3;
            widestAngle = std::max(widestAngle, std::abs(angle));
        }
    }

    engine::Maybe<engine::Camera> eye = SceneObject::Create("Camera")->AddComponent<engine::Camera>();
    /// How far the eyelid has closed at most, in per cent, and how far the head has turned, in degrees.
    float mostClosedLid = 0, widestAngle = 0;
    int framesWithOpenEyes = 0, framesFacingUser = 0;
};

TEST_F(GazeTest, FigureBlinksAndOftenLooksAtNearbyUser) {
    // The user stands 45 degrees to the side. Watch the figure for 600 frames.
    Watch(AddDressedFigure({.isWoman = true}));
    EXPECT_GT(mostClosedLid, 50);
    EXPECT_GT(framesWithOpenEyes, 500);

    // It turns its head to the user often, but not all the time, and never much further.
    EXPECT_GT(framesFacingUser, 60);
    EXPECT_LT(framesFacingUser, 540);
    EXPECT_LT(widestAngle, 50);
}

TEST_F(GazeTest, AssistantInCloseUpBlinksAndNeverTurnsToUser) {
    // The main camera is too far away to see her eyes, but the assistant's panel shows her face. It may open
    // before she's dressed.
    eye->Transform().SetPosition({0, 0, 30});
    SceneObject* assistant = SceneObject::Create("Assistant");
    assistant->AddComponent<Telvo::VR::Vask::NetworkObject>();
    Figure& figure = *SceneObject::Create("Figure", assistant)->AddComponent<Figure>();
    figure.woman = true;
    assistant->AddComponent<AssistantCharacter>()->RenderFaceTo(
        engine::Asset<engine::RenderTexture>::Make(16, 16));
    ASSERT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));

    // Watch her for 600 frames.
    Watch(figure);
    EXPECT_GT(mostClosedLid, 50);
    EXPECT_GT(framesWithOpenEyes, 500);
    EXPECT_EQ(framesFacingUser, 0);
}

// --- Animations

TEST_F(FigureTest, StandingFigureLooksAroundAgainAfterInterruption) {
    const Figure& figure = AddDressedFigure({.isWoman = true});
    engine::Animator& body = *figure.Animator();
    AddAvatar(figure);
    const auto runUntilItLooksAround = [&] {
        constexpr int FramesOf30Seconds = 300;
        for (int frame = 0; frame < FramesOf30Seconds; ++frame) {
            if (body.Current().Is("idle2")) return true;
            app.RunFrame(0.1);
        }
        return false;
    };
    EXPECT_TRUE(runUntilItLooksAround());

    // Other code plays "idle". Wait 8 seconds, because looking around would have taken 7.
    body.CrossFade("idle", 0.2f);
    for (int frame = 0; frame < 80; ++frame) app.RunFrame(0.1);
    EXPECT_TRUE(runUntilItLooksAround());
}

TEST_F(FigureTest, SecondJumpRestartsAnimation) {
    const Figure& figure = AddDressedFigure({.isWoman = true});
    const engine::Animator& body = *figure.Animator();
    auto& avatar = AddAvatar(figure);

    // After a second, the animation of the first jump is almost over.
    avatar.StartJump();
    for (int frame = 0; frame < 10; ++frame) app.RunFrame(0.1);
    EXPECT_GT(body.Current().progress, 0.9f);

    // The figure lands and jumps again within the same frame.
    avatar.StopJump();
    avatar.StartJump();
    app.RunFrame(0.1);
    EXPECT_TRUE(body.Current().Is("jump"));
    EXPECT_LT(body.Current().progress, 0.5f);
}

// --- Shapes and colours

TEST_F(FigureTest, ExtremeShapeIsLimited) {
    // The text of a shape has values that are multiplied by 10000. This one moves, turns and scales four
    // bones by 90, and raises the whole body by 77 m.
    const auto entry = [](const std::string& bone) {
        const std::string far = R"_("(900000,900000,900000)")_";
        return R"({"controlname":")" + bone + R"(","position":)" + far + R"(,"rotation":)" + far +
               R"(,"scale":)" + far + "}";
    };
    const std::string extremeShape = R"({"0":)" + entry("head") + R"(,"1":)" + entry("Body") + R"(,"2":)" +
                                     entry("face_mesh") + R"(,"3":)" + entry("left_hand") + "}#77#";
    const Figure& usual = AddDressedFigure({.isWoman = true});
    const Figure& extreme = AddDressedFigure({.isWoman = true, .surfaceEx = extremeShape});

    for (const auto& [name, bone] : extreme.Bones().BoneDic) {
        const engine::Transform& usualBone = *usual.Bones().BoneDic.at(name);
        EXPECT_LT(Distance(bone->Position(), usualBone.Position()), 0.5f) << name;
        const Vector3 size = bone->LocalScale();
        for (const float axis : {size.x, size.y, size.z}) EXPECT_NEAR(axis, 1, 0.1f) << name;
    }
}

TEST_F(FigureTest, ShapeWithTooManyBonesIsIgnored) {
    // Returns the size of a figure's head. Its shape contains this many times the same bone: the head, which
    // is scaled by 1.05. The text has all values multiplied by 10000.
    const auto headSizeWith = [&](int bones) {
        std::string list;
        for (int i = 0; i < bones; ++i) {
            list += (i ? ",\"" : "\"") + std::to_string(i) +
                    R"_(":{"controlname":"head","position":"","rotation":"","scale":"(10500,10500,10500)"})_";
        }
        const Figure& figure = AddDressedFigure({.isWoman = true, .surfaceEx = "{" + list + "}#0#"});
        return figure.Bones().BoneDic.at("head")->LocalScale().x;
    };
    EXPECT_NEAR(headSizeWith(100), 1.05f, 0.001f);
    EXPECT_EQ(headSizeWith(300), 1) << "the limit is 256 bones";
    EXPECT_EQ(headSizeWith(10'000), 1) << "the limit is 64 KB of text";
}

TEST_F(FigureTest, ColoursSetBeforeClothesAreLoadedAreKept) {
    constexpr engine::Colour Magenta{1, 0, 1, 1};
    Colours colours;
    const auto person =
        LookGenerator({BUILD_FOLDER "/content/assets"}).MakePerson(/*number=*/1, /*isWoman=*/true);
    for (const auto& [material, colour] : person.colours) colours[material] = Magenta;
    Figure& figure = AddFigure({.isWoman = true});
    figure.SetColours(colours);

    ASSERT_TRUE(app.RunUntil([&] { return figure.IsDressed(); }));

    const auto& face = *figure.Bones().BoneDic.at("face_mesh")->GetComponent<engine::SkinnedMeshRenderer>();
    EXPECT_THAT(face.GetPropertyBlock().GetVectors("_Dyes"), testing::Contains(engine::Vector4(1, 0, 1, 1)));
}

// --- Generated looks. The server's LookGenerator makes up people's looks, and the client's Figure shows
// them.

TEST_F(FigureTest, GeneratedLooksDifferAndHaveColoursOfFittingRoom) {
    LookGenerator generator({BUILD_FOLDER "/content/assets"});
    const std::string fittingRoom =
        engine::ToLower(engine::files::Read(BUILD_FOLDER "/content/assets/mobile/UI/FittingRoom.prefab"));
    std::set<std::pair<std::string, std::map<std::string, std::string>>> clothesAndColours;
    for (uint64_t i = 0; i < 300; ++i) {
        const outside::looks::Person person = generator.MakePerson(i, i % 2 == 0);
        const bool isNew = clothesAndColours.emplace(person.Equipment(), person.colours).second;
        EXPECT_TRUE(isNew) << "person " << i;
        for (const auto& [material, colour] : person.colours) {
            const bool isClothes = material.starts_with("Wear_");
            const bool isOffered = fittingRoom.find(colour) != fittingRoom.npos;
            EXPECT_TRUE(isOffered || !isClothes) << "the fitting room doesn't offer " << colour;
        }
    }
}

TEST_F(FigureTest, GeneratedShapeAndColoursAreShownUnchanged) {
    LookGenerator generator({BUILD_FOLDER "/content/assets"});
    for (uint64_t i = 0; i < 10; ++i) {
        const outside::looks::Person person = generator.MakePerson(i, i % 2 == 0);
        const Figure& figure = AddDressedFigure(
            {.isWoman = person.isWoman, .equipment = person.Equipment(), .surfaceEx = person.Surface()});
        for (const auto& [name, bone] : person.bones) {
            const engine::Transform& shown = *figure.Bones().BoneDic.at(name);
            const Vector3 size(static_cast<float>(bone.size[0]), static_cast<float>(bone.size[1]),
                               static_cast<float>(bone.size[2]));
            EXPECT_LT(Distance(shown.LocalScale(), size), 0.001f) << i << " " << name;
        }
        EXPECT_EQ(ColoursOf(person.Surface()).size(), person.colours.size());
    }
}

}  // namespace Hotfix
