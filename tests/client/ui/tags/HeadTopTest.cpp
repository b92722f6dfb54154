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
/// name tags above people. It has the same children as in its template.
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

    static SceneObject& At(const char* name, Vector3 position) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        return *object;
    }
    void Show(SceneObject& anchor, SceneObject& tag, HeadTopShowType type = Name) {
        manager->Show(&anchor.Transform(), &tag, type);
    }

    std::optional<engine::Application> app;
    engine::Ref<engine::Camera> camera;
    engine::Ref<HeadTopManager> manager;
};

TEST_F(HeadTopTest, ATagIsShownWhileItsAnchorIsNearAndInView) {
    SceneObject &anchor = At("anchor", {0, 0, 10}), &tag = At("tag", {});
    Show(anchor, tag);
    EXPECT_EQ(tag.Transform().LocalScale(), Vector3::One() * 2);
    static constexpr struct {
        Vector3 position;
        bool shown;
    } Cases[] = {{{0, 0, 19.9f}, true}, {{0, 0, 20.1f}, false}, {{0, 0, -10}, false},
                 {{0, 5.7f, 10}, true}, {{0, 5.9f, 10}, false}, {{1, 1, 5}, true}};
    for (const auto& [place, shown] : Cases) {
        anchor.Transform().SetPosition(place);
        app->RunFrame();
        EXPECT_EQ(tag.ActiveInHierarchy(), shown) << place.x << " " << place.y << " " << place.z;
        if (!shown) continue;
        EXPECT_LT(Distance(tag.Transform().Position(), place), 1e-4f);
        EXPECT_GT(Dot(tag.Transform().Forward(), place.Normalised()), 0.9999f);
    }
}

/// Moves after all frame callbacks, as the cameras do.
struct Follower : engine::Component {
    void OnAfterFrame() override { Transform().SetPosition(Transform().Position() + Vector3{1, 0, 0}); }
    BOOST_DESCRIBE_CLASS(Follower, (engine::Component), (), (), ())
};

TEST_F(HeadTopTest, TagsFaceTheCameraWhereItStandsInTheSameFrame) {
    SceneObject &anchor = At("anchor", {0, 0, 10}), &tag = At("tag", {});
    Show(anchor, tag);
    camera->Owner().AddComponent<Follower>();
    anchor.AddComponent<Follower>();
    for (int i = 0; i < 3; ++i) app->RunFrame();
    EXPECT_EQ(tag.Transform().Position(), (Vector3{3, 0, 10}));
    EXPECT_EQ(tag.Transform().Forward(), Vector3::Forward());
}

TEST_F(HeadTopTest, AFriendsMarkStandsBesideTheHeadAndIsClosedAsAName) {
    SceneObject &anchor = At("anchor", {0, 0, 14}), &mark = At("mark", {}), &other = At("other", {0, 0, 5});
    Show(anchor, mark, Firend);
    Show(other, mark, Name);
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {0.63f, 1.51f, 14}), 1e-4f) << "the first anchor counts";
    camera->Transform().SetPositionAndRotation({0, 0, 28}, engine::Quaternion::Euler({0, 180, 0}));
    app->RunFrame();
    EXPECT_LT(Distance(mark.Transform().Position(), {-0.63f, 1.51f, 14}), 1e-4f) << "as it is seen";
    camera->Transform().SetPosition({0, 1.6f, 15});
    app->RunFrame();
    EXPECT_TRUE(mark.Active()) << "eye to eye, nobody sees the other one's feet";
    camera->Transform().SetPositionAndRotation({}, {});
    anchor.Transform().SetPosition({0, 0, 15.5f});
    app->RunFrame();
    EXPECT_FALSE(mark.Active());
    manager->Close(&mark, Firend);
    EXPECT_EQ(manager->NameDic.Count(), 1u);
    manager->Close(&mark, Name);
    EXPECT_EQ(manager->NameDic.Count(), 0u);
}

TEST_F(HeadTopTest, WhatIsDestroyedElsewhereIsForgotten) {
    SceneObject &gone = At("gone", {0, 0, 5}), &tag = At("tag", {});
    SceneObject &anchor = At("anchor", {0, 0, 5}), &goneTag = At("gone tag", {});
    Show(gone, tag);
    Show(anchor, goneTag);
    app->RunFrame();
    gone.Destroy();
    goneTag.Destroy();
    app->RunFrame();
    EXPECT_TRUE(manager->NameDic.Empty());
    EXPECT_TRUE(tag.ActiveInHierarchy()) << "the tag stays as it was";
    Show(anchor, tag);
    camera->Owner().Destroy();
    app->RunFrame();
    manager->CloseAll();
    EXPECT_FALSE(tag.Active());
    EXPECT_TRUE(manager->NameDic.Empty());
}

TEST_F(HeadTopTest, AnEffectGoesBackToItsPoolAfterFiveSeconds) {
    SceneObject::Create("Pools")->AddComponent<MetaCore::PoolManager>();
    SceneObject &anchor = At("anchor", {0, 0, 5}), &left = At("left", {}), &source = At("source", {});
    SceneObject* effects[] = {MetaCore::PoolManager::SpawnObject(source),
                              MetaCore::PoolManager::SpawnObject(source)};
    Show(anchor, *effects[0], Effect);
    Show(left, *effects[1], Effect);
    EXPECT_EQ(effects[0]->Transform().Position(), (Vector3{0, 0.4f, 5}));
    manager->Close(effects[0], Effect);
    EXPECT_FALSE(effects[0]->Active());
    left.Destroy();
    app->RunFrame(4.9);
    EXPECT_EQ(MetaCore::PoolManager::Instance()->GetUsedCount(source), 1);
    for (int i = 0; i < 3; ++i) app->RunFrame(0.1);
    EXPECT_EQ(MetaCore::PoolManager::Instance()->GetUsedCount(source), 0);
    EXPECT_EQ(effects[0]->Parent(), nullptr);
}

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
    engine::Ref<NameTag> tag;
};

TEST_F(NameTagTest, ANameIsOneLineThatFits) {
    static constexpr struct {
        const char *name, *shown, *letter;
    } Cases[] = {{"anna", "anna", "A"},
                 {"<b>x</b>", "<b>x</b>", "<"},
                 {"林小满", "林小满", "林"},
                 {"a\nb\u202e", "a b", "A"},
                 {"", "", ""},
                 {"abcdefghijkl", "abcdefghi…", "A"},
                 {"abcdefgh ijk", "abcdefgh…", "A"}};
    for (const auto& [name, shown, letter] : Cases) {
        tag->Show(name);
        EXPECT_EQ(tag->nameLabel->Text(), shown);
        EXPECT_EQ(tag->letterLabel->Text(), letter);
    }
}

TEST_F(NameTagTest, NamesKeepASizeThatCanBeReadFromEverywhere) {
    tag->Show("anna");
    SceneObject& anchor = At("anchor", {});
    manager->SetInitValue(100, Vector3::One());
    Show(anchor, tag->Owner());
    for (const float distance : {0.5f, 2.0f, 5.0f, 20.0f, 80.0f}) {
        anchor.Transform().SetPosition({0, 0, distance});
        app->RunFrame();
        const float height = tag->nameLabel->FontSize() * tag->nameLabel->Transform().WorldMatrix().m[5];
        const Vector3 position = tag->content->Position();
        const Vector3 low = camera->WorldToScreenPoint(position),
                      high = camera->WorldToScreenPoint(position + Vector3{0, height, 0});
        const float pixels = (high.y - low.y) * 720 / static_cast<float>(camera->PixelHeight());
        EXPECT_GE(pixels, 14) << distance;
        EXPECT_LE(pixels, 32) << distance;
        EXPECT_LT(Distance(position, anchor.Transform().Position()), 1.1f) << "it comes through walls";
    }
}

TEST_F(NameTagTest, WhereNamesLieOverEachOtherTheNearestIsRead) {
    manager->SetInitValue(100, Vector3::One());
    tag->Show("anna");
    SceneObject& anchor = At("anchor", {0, 0, 10});
    Show(anchor, tag->Owner());
    const auto other = MakeTag();
    other->Show("bob");
    SceneObject& nearer = At("nearer", {});
    Show(nearer, other->Owner());
    const auto alpha = [](const NameTag& shown) {
        return shown.content->GetComponent<engine::ui::CanvasGroup>()->Alpha();
    };
    static constexpr struct {
        Vector3 position;
        float alpha;
    } Cases[] = {{{0, 0, 8}, 0}, {{4, 0, 8}, 1}, {{0.1f, 0, 5}, 0}, {{0, 2, 8}, 1}, {{0, 0, -5}, 1}};
    for (const auto& [place, expected] : Cases) {
        nearer.Transform().SetPosition(place);
        for (int i = 0; i < 10; ++i) app->RunFrame(0.05);
        EXPECT_EQ(alpha(*tag), expected) << place.x << " " << place.y << " " << place.z;
        EXPECT_EQ(alpha(*other), 1);
    }
    // A name is also hidden if it would cover the local player's avatar.
    nearer.Transform().SetPosition({0, 0, 5});
    for (const float user : {4, 7}) {
        APPFramework::InputSDK::Player::Instance()->Transform().SetPosition({0, -1, user});
        for (int i = 0; i < 10; ++i) app->RunFrame(0.05);
        EXPECT_EQ(alpha(*other), user < 5 ? 1 : 0);
        EXPECT_EQ(alpha(*tag), user < 5 ? 0 : 1);
    }
}

TEST_F(NameTagTest, NameAndMarkGoAndComeBackWithWhoeverIsSeenThrough) {
    engine::assets::Start(*app);
    engine::physics::Start(*app);
    const auto fader = APPFramework::InputSDK::Player::Instance()->Owner().AddComponent<TransparentControl>();
    tag->Show("anna");
    SceneObject &anna = At("anna", {0, 0, 5}), &bob = At("bob", {2, 0, 8}), &mark = At("mark", {});
    Show(*SceneObject::Create("NameAnchor", &anna), tag->Owner());
    Show(anna, mark, Firend);
    const auto other = MakeTag();
    other->Show("bob");
    Show(bob, other->Owner());
    engine::RayHit hit;
    hit.collider = anna.AddComponent<engine::BoxCollider>().Get();
    for (const bool isInTheWay : {false, true, false}) {
        fader->UpdateTransparentObject();
        if (isInTheWay) fader->UpdateRayCastHit(hit);
        for (int i = 0; i < 10; ++i) app->RunFrame(0.05);
        EXPECT_EQ(tag->content->GetComponent<engine::ui::CanvasGroup>()->Alpha(), isInTheWay ? 0 : 1);
        EXPECT_EQ(mark.Active(), !isInTheWay);
        EXPECT_EQ(other->content->GetComponent<engine::ui::CanvasGroup>()->Alpha(), 1);
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
