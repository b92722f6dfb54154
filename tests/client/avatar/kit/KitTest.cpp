#include "client/avatar/kit/BlendShapeModel.h"
#include "client/avatar/kit/EventManager.h"
#include "client/avatar/kit/ItemObjectManager.h"
#include "client/avatar/kit/OrbixMicrophone.h"
#include "client/avatar/kit/UpdateManager.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Ui.h"
#include "tests/engine/scene/Recorder.h"

namespace LOM::Ivra {

using engine::Asset;
using engine::SceneObject;
using engine::test::Lines;
using testing::ElementsAre;

class Mirror : public MonoSingleton<Mirror> {
    BOOST_DESCRIBE_CLASS(Mirror, (MonoSingleton<Mirror>), (), (), ())
};

/// An application with the user interface.
class KitTest : public engine::test::SceneTest {
protected:
    KitTest() { engine::ui::Start(app); }
};

TEST_F(KitTest, TimersRingOnceOrRepeatUntilRemoved) {
    UpdateManager& updates = UpdateManager::GetInstance();
    Lines heard;
    const auto runFrame = [&](double seconds) {
        app.RunFrame(seconds);
        updates.RunCallBack();
    };

    // Set two timers that ring once, of which one throws, and one that rings each second.
    updates.AddTimerEndEvents(0.5f, UpdateManager::Callback([&] { heard.emplace_back("once"); }));
    updates.AddTimerEndEvents(0.6f, UpdateManager::Callback([&] {
                                  heard.emplace_back("fails");
                                  throw std::runtime_error("on purpose");
                              }));
    const auto beat =
        updates.AddTimerUpdateEvents(1, UpdateManager::Callback([&] { heard.emplace_back("beat"); }));

    // After 1.03 seconds, each has rung once.
    for (int i = 0; i < 4; ++i) runFrame(0.2575);
    EXPECT_THAT(heard, ElementsAre("once", "fails", "beat"));

    // The repeating timer rings again a second later: not yet after 0.9 seconds, but after 1.1.
    runFrame(0.3);
    runFrame(0.3);
    runFrame(0.3);
    EXPECT_EQ(heard.size(), 3u);
    runFrame(0.2);
    EXPECT_EQ(heard.size(), 4u);

    // Once removed, it stays silent. Removing it again does no harm.
    updates.RemoveCallBack(beat);
    updates.RemoveCallBack(beat);
    for (int i = 0; i < 8; ++i) runFrame(0.3);
    EXPECT_EQ(heard.size(), 4u);
}

TEST_F(KitTest, EventOfObjectReachesItsHandlerUntilRemoved) {
    SceneObject *door = SceneObject::Create("Door"), *window = SceneObject::Create("Window");
    Lines heard;
    const EventManager::Handler<int> knock = [&](SceneObject* sender, const int& times) {
        heard.push_back(engine::Format("{0} {1}", sender->Name(), times));
    };
    EventManager& events = EventManager::GetInstance();

    events.AddEvent<int>(*door, knock);
    events.TriggerEvent(*door, window, 2);
    events.TriggerEvent(*window, door, 3);                         // another object's event
    events.TriggerEvent(*door, window, std::string("no number"));  // another type of data
    events.RemoveEvent<int>(*door, knock);
    events.TriggerEvent(*door, window, 4);
    EXPECT_THAT(heard, ElementsAre("Window 2"));
}

TEST_F(KitTest, EventForAllReachesItsListenerUntilRemoved) {
    Lines heard;
    const OrbixEventManager::Listener<int> listener = [&](const int& times) {
        heard.push_back(engine::Format("all {0}", times));
    };
    OrbixEventManager& all = OrbixEventManager::GetInstance();

    all.AddEvent<int>(listener);
    all.TriggerEvent(5);
    all.RemoveEvent<int>(listener);
    all.TriggerEvent(6);
    EXPECT_THAT(heard, ElementsAre("all 5"));
}

TEST_F(KitTest, SecondSingletonComponentIsRemovedWhileFirstExists) {
    SceneObject *first = SceneObject::Create("First"), *second = SceneObject::Create("Second");
    first->AddComponent<Mirror>();
    second->AddComponent<Mirror>();
    EXPECT_FALSE(second->GetComponent<Mirror>());
    EXPECT_EQ(&Mirror::Instance()->Owner(), first);

    first->Destroy();
    second->AddComponent<Mirror>();
    EXPECT_EQ(&Mirror::Instance()->Owner(), second);
}

TEST_F(KitTest, FollowerTakesPositionOfItsTarget) {
    SceneObject* head = SceneObject::Create("Head");
    Follow& follow = *SceneObject::Create("Shadow")->AddComponent<Follow>();
    head->Transform().SetLocalPosition({1, 2, 3});
    follow.SetTarget(&head->Transform());
    app.RunFrame(0.01);
    EXPECT_EQ(follow.Transform().LocalPosition(), engine::Vector3(1, 2, 3));
}

TEST_F(KitTest, BlendShapeIsSetOnAllMeshesThatHaveIt) {
    // The places of these shapes in the meshes of all avatars.
    constexpr size_t EyeLookDownLeft = 10, JawOpen = 24, MouthDimpleRight = 28, MouthSmileLeft = 43;

    // A shape is found by its place, so the names don't matter. But an empty name stands for a missing shape.
    std::vector<std::string> names(52, "x");
    names[EyeLookDownLeft] = "";
    SceneObject* head = SceneObject::Create("Head");
    const auto addMesh = [&](size_t shapeCount) -> const engine::SkinnedMeshRenderer& {
        const auto mesh = Asset<engine::Mesh>::Make("Face");
        const engine::Vector3 point{1, 0, 0};
        mesh->SetVertices({&point, 1});
        for (size_t i = 0; i < shapeCount; ++i) mesh->AddBlendShape(names[i], {&point, 1});
        const auto face = SceneObject::Create("Face", head)->AddComponent<engine::SkinnedMeshRenderer>();
        face->SetMesh(mesh);
        return *face;
    };
    const auto &face = addMesh(52), &beard = addMesh(30);
    BlendShapeModel& model = *head->AddComponent<BlendShapeModel>();

    // Before the first frame, a weight is ignored.
    model.SetBlendShapeValue("jawOpen", 50);
    EXPECT_EQ(face.BlendShapeWeight(JawOpen), 0);
    app.RunFrame(0.01);
    model.SetBlendShapeValue("jawOpen", 50);
    EXPECT_EQ(face.BlendShapeWeight(JawOpen), 50);
    EXPECT_EQ(beard.BlendShapeWeight(JawOpen), 50);

    EXPECT_THROW(model.SetBlendShapeValue("eyeLookDownLeft", 1), std::out_of_range);  // no mesh has it
    EXPECT_THROW(model.SetBlendShapeValue("tongueOut", 1), std::out_of_range);        // unknown name
    EXPECT_THROW(model.SetBlendShapeValue(51, 1), std::out_of_range);                 // the last one is 50

    // The beard has only the first 30 shapes, so it has dimples but no smile.
    model.Smile();
    EXPECT_EQ(face.BlendShapeWeight(MouthSmileLeft), 20);
    EXPECT_EQ(beard.BlendShapeWeight(MouthDimpleRight), 35);
    model.ResetBlendShape();
    for (size_t slot = 0; slot < 51; ++slot) EXPECT_EQ(face.BlendShapeWeight(slot), 0) << slot;
}

// --- List of toggles

/// A list of toggles that counts the items it has created, and notes each change as "INDEX ISON".
class Choices : public ToggleItemManager<Choices, ToggleItem> {
public:
    Choices() {
        m_prefab = Asset<engine::Template>::Make(
            engine::JsonData::Parse(
                R"({"name":"Choice","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Toggle"}]})"),
            "test");
    }

    Lines changes;
    int created = 0;

    engine::Maybe<engine::ui::Toggle> CreateItem(SceneObject& obj, int32_t index) override {
        const auto toggle = ToggleItemManager::CreateItem(obj, index);
        m_allItemObj[static_cast<size_t>(index)] =
            std::make_unique<ToggleItem>(toggle, index, ToggleItem::Action([this, index](bool on) {
                                             changes.push_back(engine::Format("{0} {1}", index, on));
                                         }));
        ++created;
        return toggle;
    }
    engine::ui::Toggle& At(size_t place) { return *m_allItem[place]->GetComponent<engine::ui::Toggle>(); }
    using ToggleItemManager::m_allItemObj;
};

/// Fixture with an empty list in a panel with four columns.
class ToggleListTest : public KitTest {
protected:
    ToggleListTest() {
        auto& grid = *panel->AddComponent<engine::ui::GridLayout>();
        panel->AddComponent<engine::ui::ToggleGroup>();
        grid.cellSize = {100, 100};
        grid.spacing = {10, 10};
        grid.padding.top = grid.padding.bottom = 5;
        grid.constraint = engine::ui::GridConstraint::FixedColumnCount;
        grid.constraintCount = 4;
        choices.SetParent(engine::RectangleTransform::Of(*panel), {});
    }

    SceneObject* panel = SceneObject::Create("Panel", nullptr, true);
    Choices choices;
};

TEST_F(ToggleListTest, ShorterListHidesItemsAndLongerOneReusesThem) {
    for (const int32_t length : {5, 3, 4}) choices.ShowItem(length);
    EXPECT_EQ(choices.created, 5);
    EXPECT_TRUE(choices.At(3).Owner().Active());
    EXPECT_FALSE(choices.At(4).Owner().Active());
}

TEST_F(ToggleListTest, PanelIsResizedToFitItsRows) {
    choices.ShowItem(4);
    choices.ShowItem(9);
    // Three rows of 100, two gaps of 10, and 5 at the top and at the bottom.
    EXPECT_EQ(engine::RectangleTransform::Of(*panel)->Size().y, 330);
}

TEST_F(ToggleListTest, OnlyChosenItemIsOnAndCannotBeClickedAgain) {
    choices.ShowItem(9);
    choices.At(0).SetIsOn(true);
    EXPECT_FALSE(choices.At(0).Interactable());

    choices.At(1).SetIsOn(true);
    EXPECT_TRUE(choices.At(0).Interactable());
    EXPECT_THAT(choices.changes, testing::UnorderedElementsAre("0 True", "0 False", "1 True"));

    // Choose the next item without notifying anybody: no change is noted.
    choices.m_allItemObj[2]->SetIsOnWithoutNotify(true);
    EXPECT_TRUE(choices.At(1).Interactable());
    EXPECT_EQ(choices.changes.size(), 3u);
}

TEST_F(ToggleListTest, ItemsAreCreatedAgainAfterTheirPanelIsDestroyed) {
    choices.ShowItem(9);
    panel->Destroy();
    SceneObject* next = SceneObject::Create("Next", nullptr, true);
    choices.SetParent(engine::RectangleTransform::Of(*next), {});
    choices.ShowItem(2);
    EXPECT_EQ(next->ChildCount(), 2u);
}

}  // namespace LOM::Ivra
