#include "client/ui/tags/HeadTopManager.h"

#include <gmock/gmock.h>

#include "client/core/assets/PoolManager.h"
#include "client/player/camera/TransparentControl.h"
#include "client/player/rig/Player.h"
#include "client/ui/tags/NameTag.h"
#include "engine/assets/Content.h"
#include "engine/base/Settings.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using engine::SceneObject;
using engine::Vector3;
using MetaCore::TransparentControl;
using testing::ElementsAre;
using enum HeadTopShowType;

/// Fixture with a camera at the origin that looks along the z axis, and with a HeadTopManager, which places
/// tags above people. It has the same children as in its template.
class HeadTopTest : public testing::Test {
protected:
    HeadTopTest() {
        engine::Settings::Get() = {};
        engine::Settings::Get().headless = true;
        const std::string folder = TEST_DATA;
        engine::Settings::Get().content = folder.substr(0, folder.rfind("/tests/")) + "/content";
        app.emplace();
        app->clock.SetManual();
        engine::ui::Start(*app);
        camera = SceneObject::Create("Camera")->AddComponent<engine::Camera>();
        camera->Owner().SetTag("MainCamera");

        SceneObject* root = SceneObject::Create("HeadTop");
        SceneObject* canvas = SceneObject::Create("Namecanvas", root, true);
        canvas->AddComponent<engine::ui::Canvas>();
        SceneObject::Create("NameRoot", canvas, true);
        manager = root->AddComponent<HeadTopManager>();
    }

    static SceneObject& CreateAt(const char* name, Vector3 position) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        return *object;
    }
    void ShowTag(SceneObject& anchor, SceneObject& tag, HeadTopShowType type = Name) {
        manager->Show(&anchor.Transform(), &tag, type);
    }

    std::optional<engine::Application> app;
    engine::Ref<engine::Camera> camera;
    engine::Ref<HeadTopManager> manager;
};

TEST_F(HeadTopTest, TagIsShownWhileItsAnchorIsNearAndInView) {
    manager->SetInitValue(/*MaxShowDistance=*/20, /*MaxDistanceScale=*/{2, 2, 2});
    SceneObject &anchor = CreateAt("anchor", {0, 0, 10}), &tag = CreateAt("tag", {});
    ShowTag(anchor, tag);
    EXPECT_EQ(tag.Transform().LocalScale(), (Vector3{2, 2, 2}));

    static constexpr struct {
        Vector3 position;
        bool isShown;
    } Cases[] = {
        {{0, 0, 19.9f}, true},
        {{0, 0, 20.1f}, false},
        {{0, 0, -10}, false},  // behind the camera
        // At a distance of 10, the camera sees everything up to a height of 5.77.
        {{0, 5.7f, 10}, true},
        {{0, 5.9f, 10}, false},
        {{1, 1, 5}, true},
    };
    for (const auto& [position, isShown] : Cases) {
        anchor.Transform().SetPosition(position);
        app->RunFrame();
        EXPECT_EQ(tag.ActiveInHierarchy(), isShown) << position.x << " " << position.y << " " << position.z;
        if (!isShown) continue;
        // The tag is at its anchor and turned to the camera.
        EXPECT_LT(Distance(tag.Transform().Position(), position), 1e-4f);
        EXPECT_GT(Dot(tag.Transform().Forward(), position.Normalised()), 0.9999f);
    }
}

/// Moves its object to the right by 1 at the end of each frame, as the cameras do.
struct MovesRight : engine::Component {
    void OnAfterFrame() override { Transform().SetPosition(Transform().Position() + Vector3::Right()); }
    BOOST_DESCRIBE_CLASS(MovesRight, (engine::Component), (), (), ())
};

TEST_F(HeadTopTest, TagKeepsUpWithMovingCameraAndAnchor) {
    SceneObject &anchor = CreateAt("anchor", {0, 0, 10}), &tag = CreateAt("tag", {});
    ShowTag(anchor, tag);
    camera->Owner().AddComponent<MovesRight>();
    anchor.AddComponent<MovesRight>();

    for (int i = 0; i < 3; ++i) app->RunFrame();
    EXPECT_EQ(tag.Transform().Position(), (Vector3{3, 0, 10}));
    EXPECT_EQ(tag.Transform().Forward(), Vector3::Forward());
}

TEST_F(HeadTopTest, FriendMarkIsToTheRightOfTheHeadFromBothSides) {
    // The mark is anchored at the friend's feet.
    SceneObject &feet = CreateAt("feet", {0, 0, 14}), &mark = CreateAt("mark", {});
    ShowTag(feet, mark, Firend);
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {0.63f, 1.51f, 14}), 1e-4f);

    camera->Transform().SetPositionAndRotation({0, 0, 28}, engine::Quaternion::Euler({0, 180, 0}));
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {-0.63f, 1.51f, 14}), 1e-4f);
}

TEST_F(HeadTopTest, FriendMarkIsVisibleUpToADistanceOf15) {
    SceneObject &feet = CreateAt("feet", {}), &mark = CreateAt("mark", {});
    ShowTag(feet, mark, Firend);
    camera->Transform().SetPosition({0, 1.6f, 0});
    // From 1 m away, the camera sees the head, but not the feet.
    for (const auto& [distance, isVisible] : {std::pair{1.0f, true}, {14.5f, true}, {15.5f, false}}) {
        feet.Transform().SetPosition({0, 0, distance});
        app->RunFrame();
        EXPECT_EQ(mark.Active(), isVisible) << distance;
    }
}

TEST_F(HeadTopTest, FriendMarkStaysAtItsAnchorUntilItIsClosedAsAName) {
    SceneObject &feet = CreateAt("feet", {0, 0, 14}), &other = CreateAt("other", {0, 0, 5}),
                &mark = CreateAt("mark", {});
    ShowTag(feet, mark, Firend);
    ShowTag(other, mark, Name);
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {0.63f, 1.51f, 14}), 1e-4f);

    manager->Close(&mark, Firend);
    EXPECT_EQ(manager->NameDic.Count(), 1u);
    manager->Close(&mark, Name);
    EXPECT_EQ(manager->NameDic.Count(), 0u);
}

TEST_F(HeadTopTest, TagOfDestroyedAnchorIsForgottenAndCanBeShownAgain) {
    SceneObject &anchor = CreateAt("anchor", {0, 0, 5}), &destroyedAnchor = CreateAt("anchor 2", {0, 0, 5});
    SceneObject &tag = CreateAt("tag", {}), &destroyedTag = CreateAt("tag 2", {});
    ShowTag(destroyedAnchor, tag);
    ShowTag(anchor, destroyedTag);
    app->RunFrame();

    destroyedAnchor.Destroy();
    destroyedTag.Destroy();
    app->RunFrame();
    EXPECT_TRUE(manager->NameDic.Empty());
    EXPECT_TRUE(tag.ActiveInHierarchy());  // forgotten, but not hidden

    // Tags are closed even without a camera.
    ShowTag(anchor, tag);
    EXPECT_EQ(manager->NameDic.Count(), 1u);
    camera->Owner().Destroy();
    app->RunFrame();
    manager->CloseAll();
    EXPECT_FALSE(tag.Active());
    EXPECT_TRUE(manager->NameDic.Empty());
}

TEST_F(HeadTopTest, EffectReturnsToItsPoolAfterFiveSecondsUnlessItsAnchorIsDestroyed) {
    SceneObject::Create("Pools")->AddComponent<MetaCore::PoolManager>();
    const auto pools = MetaCore::PoolManager::Instance();
    SceneObject &anchor = CreateAt("anchor", {0, 0, 5}), &destroyedAnchor = CreateAt("anchor 2", {}),
                &prefab = CreateAt("prefab", {});
    SceneObject* effect = MetaCore::PoolManager::SpawnObject(prefab);
    const engine::Ref<SceneObject> destroyedEffect = MetaCore::PoolManager::SpawnObject(prefab);
    ShowTag(anchor, *effect, Effect);
    ShowTag(destroyedAnchor, *destroyedEffect, Effect);
    EXPECT_EQ(effect->Transform().Position(), (Vector3{0, 0.4f, 5}));  // 0.4 m above its anchor
    EXPECT_EQ(pools->GetUsedCount(prefab), 2);

    manager->Close(effect, Effect);
    EXPECT_FALSE(effect->Active());
    destroyedAnchor.Destroy();
    app->RunFrame(4.9);
    EXPECT_FALSE(destroyedEffect);
    EXPECT_EQ(pools->GetUsedCount(prefab), 1);
    for (int i = 0; i < 3; ++i) app->RunFrame(0.1);
    EXPECT_EQ(pools->GetUsedCount(prefab), 0);
    EXPECT_EQ(effect->Parent(), nullptr);
}

/// Fixture for names. Their letters are 10 wide, and a name may be 100 wide. Names are visible up to a
/// distance of 100.
class NameTagTest : public HeadTopTest {
protected:
    NameTagTest() { manager->SetInitValue(/*MaxShowDistance=*/100, /*MaxDistanceScale=*/Vector3::One()); }

    static engine::Ref<NameTag> MakeTag() {
        SceneObject* object = SceneObject::Create("Tag", nullptr, true);
        SceneObject* content = SceneObject::Create("Content", object, true);
        content->AddComponent<engine::ui::Canvas>()->SetMode(engine::ui::CanvasMode::World);
        const engine::Ref<NameTag> tag = object->AddComponent<NameTag>();
        tag->content = engine::RectangleTransform::Of(*content);
        tag->content->SetSize({200, 50});
        const auto add = [&]<typename T>(engine::Ref<T>& part) {
            SceneObject* owner = SceneObject::Create("Part", content, true);
            engine::RectangleTransform::Of(*owner)->SetAnchors({0, 0}, {1, 1});
            engine::RectangleTransform::Of(*owner)->SetSizeDelta({});
            part = owner->AddComponent<T>();
        };
        add(tag->nameLabel);
        add(tag->letterLabel);
        add(tag->portrait);
        tag->nameLabel->SetMarkup(false);
        tag->nameLabel->SetFamily(&engine::ui::FontFamily::BoxGlyphs());
        tag->nameLabel->SetFontSize(20);
        tag->maxNameWidth = 100;
        return tag;
    }
    engine::Ref<NameTag> ShowName(const std::string& name, SceneObject& anchor) {
        const engine::Ref<NameTag> tag = MakeTag();
        tag->Show(name);
        ShowTag(anchor, tag->Owner());
        return tag;
    }
    /// Returns 1 if the name is visible, and 0 if it's hidden.
    static float AlphaOf(const NameTag& name) {
        return name.content->GetComponent<engine::ui::CanvasGroup>()->Alpha();
    }
    /// Returns the height of the letters in pixels, for a screen that is 720 pixels high.
    float LetterHeightOnScreen(const NameTag& name) const {
        const float verticalScale = name.nameLabel->Transform().WorldMatrix().m[5];
        const Vector3 height{0, name.nameLabel->FontSize() * verticalScale, 0};
        const Vector3 low = camera->WorldToScreenPoint(name.content->Position()),
                      high = camera->WorldToScreenPoint(name.content->Position() + height);
        return (high.y - low.y) * 720 / static_cast<float>(camera->PixelHeight());
    }
    /// Runs half a second. That's enough for a name to fade in or out, which takes 0.2 s.
    void WaitForFading() {
        for (int i = 0; i < 10; ++i) app->RunFrame(0.05);
    }
};

TEST_F(NameTagTest, NameIsShortenedToOneLineThatFits) {
    static constexpr struct {
        const char *name, *shown, *firstLetter;
    } Cases[] = {{"anna", "anna", "A"},
                 {"林小满", "林小满", "林"},
                 {"", "", ""},
                 // Markup is shown as it is.
                 {"<b>x</b>", "<b>x</b>", "<"},
                 // Line breaks become spaces, and invisible characters are left out.
                 {"a\nb\u202e", "a b", "A"},
                 // Ten letters fit. There's no space in front of the "…".
                 {"abcdefghijkl", "abcdefghi…", "A"},
                 {"abcdefgh ijk", "abcdefgh…", "A"}};
    const engine::Ref<NameTag> tag = MakeTag();
    for (const auto& [name, shown, firstLetter] : Cases) {
        tag->Show(name);
        EXPECT_EQ(tag->nameLabel->Text(), shown);
        EXPECT_EQ(tag->letterLabel->Text(), firstLetter);
    }
}

TEST_F(NameTagTest, NameHasReadableSizeAndIsNearItsAnchorAtAnyDistance) {
    SceneObject& anchor = CreateAt("anchor", {});
    const auto name = ShowName("anna", anchor);
    for (const float distance : {0.5f, 2.0f, 5.0f, 20.0f, 80.0f}) {
        SCOPED_TRACE(distance);
        anchor.Transform().SetPosition({0, 0, distance});
        app->RunFrame();
        EXPECT_GE(LetterHeightOnScreen(*name), 14);
        EXPECT_LE(LetterHeightOnScreen(*name), 32);
        EXPECT_LT(Distance(name->content->Position(), anchor.Transform().Position()), 1.1f);
    }
}

TEST_F(NameTagTest, NameIsHiddenWhileANearerOneCoversIt) {
    SceneObject &anna = CreateAt("Anna", {0, 0, 10}), &bob = CreateAt("Bob", {});
    const auto annasName = ShowName("anna", anna), bobsName = ShowName("bob", bob);

    static constexpr struct {
        Vector3 bob;
        float alphaOfAnna;
    } Cases[] = {
        // In front of Anna.
        {{0, 0, 8}, 0},
        {{0.1f, 0, 5}, 0},
        // Beside her, above her, and behind the camera.
        {{4, 0, 8}, 1},
        {{0, 2, 8}, 1},
        {{0, 0, -5}, 1},
    };
    for (const auto& [position, alphaOfAnna] : Cases) {
        bob.Transform().SetPosition(position);
        WaitForFading();
        EXPECT_EQ(AlphaOf(*annasName), alphaOfAnna) << position.x << " " << position.y << " " << position.z;
        EXPECT_EQ(AlphaOf(*bobsName), 1);
    }
}

TEST_F(NameTagTest, NameThatWouldCoverTheOwnAvatarIsHiddenAndCoversNoOther) {
    SceneObject &anna = CreateAt("Anna", {0, 0, 10}), &bob = CreateAt("Bob", {0, 0, 5});
    const auto annasName = ShowName("anna", anna), bobsName = ShowName("bob", bob);
    engine::Transform& ownAvatar = APPFramework::InputSDK::Player::Instance()->Transform();

    ownAvatar.SetPosition({0, -1, 4});  // in front of Bob
    WaitForFading();
    EXPECT_EQ(AlphaOf(*bobsName), 1);
    EXPECT_EQ(AlphaOf(*annasName), 0);

    ownAvatar.SetPosition({0, -1, 7});  // behind Bob
    WaitForFading();
    EXPECT_EQ(AlphaOf(*bobsName), 0);
    EXPECT_EQ(AlphaOf(*annasName), 1);
}

TEST_F(NameTagTest, NameAndMarkAreHiddenWhilePersonIsTransparent) {
    engine::assets::Start(*app);
    engine::physics::Start(*app);
    const auto fader = APPFramework::InputSDK::Player::Instance()->Owner().AddComponent<TransparentControl>();
    SceneObject &anna = CreateAt("Anna", {0, 0, 5}), &bob = CreateAt("Bob", {2, 0, 8}),
                &annasMark = CreateAt("mark", {});
    const auto annasName = ShowName("anna", *SceneObject::Create("Head", &anna));
    ShowTag(anna, annasMark, Firend);
    const auto bobsName = ShowName("bob", bob);

    // People become transparent while they are in the way between the camera and the player.
    engine::RayHit hitOnAnna;
    hitOnAnna.collider = anna.AddComponent<engine::BoxCollider>().Get();
    for (const bool isAnnaInTheWay : {false, true, false}) {
        fader->UpdateTransparentObject();
        if (isAnnaInTheWay) fader->UpdateRayCastHit(hitOnAnna);
        WaitForFading();
        EXPECT_EQ(AlphaOf(*annasName), isAnnaInTheWay ? 0 : 1);
        EXPECT_EQ(annasMark.Active(), !isAnnaInTheWay);
        EXPECT_EQ(AlphaOf(*bobsName), 1);
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
