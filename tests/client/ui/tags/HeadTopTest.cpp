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
/// name tags above people. It has the same children as in its template. Names are visible up to a distance of
/// 20, and are shown at twice their size.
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
        manager->SetInitValue(20, Vector3::One() * 2);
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
    SceneObject &anchor = CreateAt("anchor", {0, 0, 10}), &tag = CreateAt("tag", {});
    ShowTag(anchor, tag);
    EXPECT_EQ(tag.Transform().LocalScale(), Vector3::One() * 2);

    static constexpr struct {
        Vector3 position;
        bool shown;
    } Cases[] = {
        // The greatest distance is 20.
        {{0, 0, 19.9f}, true},
        {{0, 0, 20.1f}, false},
        // Behind the camera.
        {{0, 0, -10}, false},
        // At a distance of 10, the view of the camera is 5.77 high above its middle.
        {{0, 5.7f, 10}, true},
        {{0, 5.9f, 10}, false},
        {{1, 1, 5}, true},
    };
    for (const auto& [place, shown] : Cases) {
        anchor.Transform().SetPosition(place);
        app->RunFrame();
        EXPECT_EQ(tag.ActiveInHierarchy(), shown) << place.x << " " << place.y << " " << place.z;
        if (!shown) continue;
        // The tag is at its anchor and turned to the camera.
        EXPECT_LT(Distance(tag.Transform().Position(), place), 1e-4f);
        EXPECT_GT(Dot(tag.Transform().Forward(), place.Normalised()), 0.9999f);
    }
}

/// Moves its object to the right by 1 in each frame, after all frame callbacks, as the cameras do.
struct MovesLateInFrame : engine::Component {
    void OnAfterFrame() override { Transform().SetPosition(Transform().Position() + Vector3{1, 0, 0}); }
    BOOST_DESCRIBE_CLASS(MovesLateInFrame, (engine::Component), (), (), ())
};

TEST_F(HeadTopTest, TagKeepsUpWithMovingCameraAndAnchor) {
    SceneObject &anchor = CreateAt("anchor", {0, 0, 10}), &tag = CreateAt("tag", {});
    ShowTag(anchor, tag);
    camera->Owner().AddComponent<MovesLateInFrame>();
    anchor.AddComponent<MovesLateInFrame>();

    // Both are at x = 3 now. A tag that lags a frame behind would be at 2, and turned to the side.
    for (int i = 0; i < 3; ++i) app->RunFrame();
    EXPECT_EQ(tag.Transform().Position(), (Vector3{3, 0, 10}));
    EXPECT_EQ(tag.Transform().Forward(), Vector3::Forward());
}

TEST_F(HeadTopTest, FriendMarkStandsBesideTheHeadUntilClosedAsAName) {
    SceneObject &feet = CreateAt("anchor", {0, 0, 14}), &mark = CreateAt("mark", {}),
                &other = CreateAt("other", {0, 0, 5});
    ShowTag(feet, mark, Firend);
    // This has no effect, since the mark is already shown.
    ShowTag(other, mark, Name);
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {0.63f, 1.51f, 14}), 1e-4f);

    // Seen from the other side, the mark is still to the right of the head.
    camera->Transform().SetPositionAndRotation({0, 0, 28}, engine::Quaternion::Euler({0, 180, 0}));
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {-0.63f, 1.51f, 14}), 1e-4f);

    // From 1 m away, the camera sees the head, but not the feet, where the mark's anchor is.
    camera->Transform().SetPosition({0, 1.6f, 15});
    app->RunFrame();
    EXPECT_TRUE(mark.Active());

    // A friend's mark is visible up to a distance of 15.
    camera->Transform().SetPositionAndRotation({}, {});
    feet.Transform().SetPosition({0, 0, 15.5f});
    app->RunFrame();
    EXPECT_FALSE(mark.Active());

    // Only Close() with the type Name removes it.
    manager->Close(&mark, Firend);
    EXPECT_EQ(manager->NameDic.Count(), 1u);
    manager->Close(&mark, Name);
    EXPECT_EQ(manager->NameDic.Count(), 0u);
}

TEST_F(HeadTopTest, TagOfDestroyedAnchorIsForgottenAndCanBeShownAgain) {
    SceneObject &lostAnchor = CreateAt("gone", {0, 0, 5}), &tag = CreateAt("tag", {});
    SceneObject &anchor = CreateAt("anchor", {0, 0, 5}), &lostTag = CreateAt("gone tag", {});
    ShowTag(lostAnchor, tag);
    ShowTag(anchor, lostTag);
    app->RunFrame();

    lostAnchor.Destroy();
    lostTag.Destroy();
    app->RunFrame();
    EXPECT_TRUE(manager->NameDic.Empty());
    // The manager doesn't hide a tag that it forgets.
    EXPECT_TRUE(tag.ActiveInHierarchy());

    // Shown again at another anchor, the tag can be closed, even without a camera.
    ShowTag(anchor, tag);
    camera->Owner().Destroy();
    app->RunFrame();
    manager->CloseAll();
    EXPECT_FALSE(tag.Active());
    EXPECT_TRUE(manager->NameDic.Empty());
}

TEST_F(HeadTopTest, EffectReturnsToItsPoolAfterFiveSeconds) {
    SceneObject::Create("Pools")->AddComponent<MetaCore::PoolManager>();
    SceneObject &anchor = CreateAt("anchor", {0, 0, 5}), &lostAnchor = CreateAt("left", {}),
                &source = CreateAt("source", {});
    SceneObject *effect = MetaCore::PoolManager::SpawnObject(source),
                *lostEffect = MetaCore::PoolManager::SpawnObject(source);
    ShowTag(anchor, *effect, Effect);
    ShowTag(lostAnchor, *lostEffect, Effect);
    EXPECT_EQ(effect->Transform().Position(), (Vector3{0, 0.4f, 5}));

    // Closing only hides an effect. The other one is destroyed together with its anchor.
    manager->Close(effect, Effect);
    EXPECT_FALSE(effect->Active());
    lostAnchor.Destroy();
    app->RunFrame(4.9);
    EXPECT_EQ(MetaCore::PoolManager::Instance()->GetUsedCount(source), 1);

    for (int i = 0; i < 3; ++i) app->RunFrame(0.1);
    EXPECT_EQ(MetaCore::PoolManager::Instance()->GetUsedCount(source), 0);
    EXPECT_EQ(effect->Parent(), nullptr);
}

/// Fixture with a name tag that isn't shown yet. Its letters are 10 wide, and a name may be 100 wide.
class NameTagTest : public HeadTopTest {
protected:
    NameTagTest() : tag(MakeTag()) {}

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
    static float AlphaOf(const NameTag& shown) {
        return shown.content->GetComponent<engine::ui::CanvasGroup>()->Alpha();
    }
    /// Runs half a second. That's enough for a name to fade in or out, which takes 0.2 s.
    void WaitForFading() {
        for (int i = 0; i < 10; ++i) app->RunFrame(0.05);
    }

    engine::Ref<NameTag> tag;
};

TEST_F(NameTagTest, NameIsShortenedToOneLineThatFits) {
    // `letter`: shown in place of a missing portrait.
    static constexpr struct {
        const char *name, *shown, *letter;
    } Cases[] = {{"anna", "anna", "A"},
                 // Markup is shown as it is.
                 {"<b>x</b>", "<b>x</b>", "<"},
                 {"林小满", "林小满", "林"},
                 // Line breaks become spaces, and invisible characters are left out.
                 {"a\nb\u202e", "a b", "A"},
                 {"", "", ""},
                 // Ten letters fit. There's no space in front of the "…".
                 {"abcdefghijkl", "abcdefghi…", "A"},
                 {"abcdefgh ijk", "abcdefgh…", "A"}};
    for (const auto& [name, shown, letter] : Cases) {
        tag->Show(name);
        EXPECT_EQ(tag->nameLabel->Text(), shown);
        EXPECT_EQ(tag->letterLabel->Text(), letter);
    }
}

TEST_F(NameTagTest, NameHasReadableSizeAtAnyDistance) {
    tag->Show("anna");
    SceneObject& anchor = CreateAt("anchor", {});
    manager->SetInitValue(100, Vector3::One());
    ShowTag(anchor, tag->Owner());

    for (const float distance : {0.5f, 2.0f, 5.0f, 20.0f, 80.0f}) {
        anchor.Transform().SetPosition({0, 0, distance});
        app->RunFrame();

        // The height of the letters on a screen that is 720 pixels high.
        const float height = tag->nameLabel->FontSize() * tag->nameLabel->Transform().WorldMatrix().m[5];
        const Vector3 position = tag->content->Position();
        const Vector3 low = camera->WorldToScreenPoint(position),
                      high = camera->WorldToScreenPoint(position + Vector3{0, height, 0});
        const float pixels = (high.y - low.y) * 720 / static_cast<float>(camera->PixelHeight());
        EXPECT_GE(pixels, 14) << distance;
        EXPECT_LE(pixels, 32) << distance;

        // The name is up to 1 m in front of its anchor. Farther away from it, it could come through walls.
        EXPECT_LT(Distance(position, anchor.Transform().Position()), 1.1f) << distance;
    }
}

TEST_F(NameTagTest, NameIsHiddenBehindNearerNameOrInFrontOfOwnAvatar) {
    manager->SetInitValue(100, Vector3::One());
    tag->Show("anna");
    SceneObject& anchor = CreateAt("anchor", {0, 0, 10});
    ShowTag(anchor, tag->Owner());
    const auto other = MakeTag();
    other->Show("bob");
    SceneObject& otherAnchor = CreateAt("nearer", {});
    ShowTag(otherAnchor, other->Owner());

    // Anna's name, at a distance of 10, is hidden while Bob's is in front of it. It's visible while Bob's is
    // beside or above it, or behind the camera.
    static constexpr struct {
        Vector3 position;
        float alpha;
    } Cases[] = {{{0, 0, 8}, 0}, {{4, 0, 8}, 1}, {{0.1f, 0, 5}, 0}, {{0, 2, 8}, 1}, {{0, 0, -5}, 1}};
    for (const auto& [place, expected] : Cases) {
        otherAnchor.Transform().SetPosition(place);
        WaitForFading();
        EXPECT_EQ(AlphaOf(*tag), expected) << place.x << " " << place.y << " " << place.z;
        EXPECT_EQ(AlphaOf(*other), 1);
    }

    // A name is also hidden if it would cover the local player's avatar. Bob's name, at a distance of 5, is
    // first behind the avatar and then in front of it. While it's hidden, it doesn't hide Anna's.
    otherAnchor.Transform().SetPosition({0, 0, 5});
    for (const float avatar : {4, 7}) {
        APPFramework::InputSDK::Player::Instance()->Transform().SetPosition({0, -1, avatar});
        WaitForFading();
        EXPECT_EQ(AlphaOf(*other), avatar < 5 ? 1 : 0);
        EXPECT_EQ(AlphaOf(*tag), avatar < 5 ? 0 : 1);
    }
}

TEST_F(NameTagTest, NameAndMarkAreHiddenWhilePersonIsTransparent) {
    engine::assets::Start(*app);
    engine::physics::Start(*app);
    const auto fader = APPFramework::InputSDK::Player::Instance()->Owner().AddComponent<TransparentControl>();
    tag->Show("anna");
    SceneObject &anna = CreateAt("anna", {0, 0, 5}), &bob = CreateAt("bob", {2, 0, 8}),
                &mark = CreateAt("mark", {});
    ShowTag(*SceneObject::Create("NameAnchor", &anna), tag->Owner());
    ShowTag(anna, mark, Firend);
    const auto other = MakeTag();
    other->Show("bob");
    ShowTag(bob, other->Owner());

    // Anna becomes transparent while she blocks the camera's view. Bob never does.
    engine::RayHit hit;
    hit.collider = anna.AddComponent<engine::BoxCollider>().Get();
    for (const bool isInTheWay : {false, true, false}) {
        fader->UpdateTransparentObject();
        if (isInTheWay) fader->UpdateRayCastHit(hit);
        WaitForFading();
        EXPECT_EQ(AlphaOf(*tag), isInTheWay ? 0 : 1);
        EXPECT_EQ(mark.Active(), !isInTheWay);
        EXPECT_EQ(AlphaOf(*other), 1);
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
