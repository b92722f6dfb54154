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

/// A component of which only one may exist.
class SingleComponent : public MonoSingleton<SingleComponent> {
    BOOST_DESCRIBE_CLASS(SingleComponent, (MonoSingleton<SingleComponent>), (), (), ())
};

/// An application with the user interface.
class KitTest : public engine::test::SceneTest {
protected:
    KitTest() { engine::ui::Start(app); }
};

TEST_F(KitTest, SecondSingleComponentIsRemovedWhileFirstExists) {
    SceneObject *first = SceneObject::Create("First"), *second = SceneObject::Create("Second");
    first->AddComponent<SingleComponent>();
    second->AddComponent<SingleComponent>();
    EXPECT_FALSE(second->GetComponent<SingleComponent>());
    EXPECT_EQ(&SingleComponent::Instance()->Owner(), first);

    first->Destroy();
    second->AddComponent<SingleComponent>();
    EXPECT_EQ(&SingleComponent::Instance()->Owner(), second);
}

TEST_F(KitTest, ObjectFollowsItsTarget) {
    SceneObject *leader = SceneObject::Create("Leader"), *follower = SceneObject::Create("Follower");
    follower->AddComponent<Follow>()->SetTarget(&leader->Transform());
    leader->Transform().SetLocalPosition({1, 2, 3});
    app.RunFrame(0.01);
    EXPECT_EQ(follower->Transform().LocalPosition(), engine::Vector3(1, 2, 3));
}

// --- Timers

class TimerTest : public KitTest {
protected:
    void RunFrame(double seconds) {
        app.RunFrame(seconds);
        // The timers run by themselves only in the application of the first test.
        updates.RunCallBack();
    }

    UpdateManager& updates = UpdateManager::GetInstance();
    int rings = 0;
};

TEST_F(TimerTest, TimerRingsOnceEvenIfItsCallbackThrows) {
    const auto ringAndThrow = [&] {
        ++rings;
        throw std::runtime_error("on purpose");
    };
    updates.AddTimerEndEvents(/*delay=*/1, UpdateManager::Callback([&] { ++rings; }));
    updates.AddTimerEndEvents(/*delay=*/1, UpdateManager::Callback(ringAndThrow));
    RunFrame(0.9);
    EXPECT_EQ(rings, 0);
    RunFrame(0.2);
    EXPECT_EQ(rings, 2);
    RunFrame(5);
    EXPECT_EQ(rings, 2);
}

TEST_F(TimerTest, RepeatingTimerRingsUntilRemoved) {
    const auto timer =
        updates.AddTimerUpdateEvents(/*interval=*/1, UpdateManager::Callback([&] { ++rings; }));
    RunFrame(1.1);
    EXPECT_EQ(rings, 1);
    RunFrame(0.9);
    EXPECT_EQ(rings, 1);
    RunFrame(0.2);
    EXPECT_EQ(rings, 2);

    updates.RemoveCallBack(timer);
    updates.RemoveCallBack(timer);  // does nothing
    RunFrame(5);
    EXPECT_EQ(rings, 2);
}

// --- Events

TEST_F(KitTest, HandlerHearsEventsOfItsObjectAndTypeUntilRemoved) {
    EventManager& events = EventManager::GetInstance();
    SceneObject *door = SceneObject::Create("Door"), *window = SceneObject::Create("Window"),
                *visitor = SceneObject::Create("Visitor");
    std::vector<int> heard;
    const EventManager::Handler<int> addToHeard = [&](SceneObject* sender, const int& number) {
        EXPECT_EQ(sender, visitor);
        heard.push_back(number);
    };
    events.AddEvent<int>(*door, addToHeard);
    events.TriggerEvent(*door, visitor, 1);
    events.TriggerEvent(*window, visitor, 2);
    events.TriggerEvent(*door, visitor, std::string("three"));
    events.RemoveEvent<int>(*door, addToHeard);
    events.TriggerEvent(*door, visitor, 4);
    EXPECT_THAT(heard, ElementsAre(1));
}

TEST_F(KitTest, ListenerHearsEventsOfItsTypeUntilRemoved) {
    OrbixEventManager& events = OrbixEventManager::GetInstance();
    std::vector<int> heard;
    const OrbixEventManager::Listener<int> addToHeard = [&](const int& number) { heard.push_back(number); };
    events.AddEvent<int>(addToHeard);
    events.TriggerEvent(1);
    events.TriggerEvent(std::string("two"));
    events.RemoveEvent<int>(addToHeard);
    events.TriggerEvent(3);
    EXPECT_THAT(heard, ElementsAre(1));
}

// --- Blend shapes

/// Fixture with two meshes of a head, and with the component that sets their blend shapes. The face has all
/// shapes except EyeLookDownLeft, the beard only the first 30.
class BlendShapeTest : public KitTest {
protected:
    /// Adds a mesh. Shapes are found by their index, but an empty name stands for a missing shape.
    const engine::SkinnedMeshRenderer& AddMesh(size_t shapeCount) {
        const auto mesh = Asset<engine::Mesh>::Make("Mesh");
        const engine::Vector3 point{1, 0, 0};
        mesh->SetVertices({&point, 1});
        for (size_t i = 0; i < shapeCount; ++i)
            mesh->AddBlendShape(i == EyeLookDownLeft ? "" : "any name", {&point, 1});
        const auto renderer = SceneObject::Create("Mesh", head)->AddComponent<engine::SkinnedMeshRenderer>();
        renderer->SetMesh(mesh);
        return *renderer;
    }

    /// The indices of shapes, the same in all meshes.
    static constexpr size_t EyeLookDownLeft = 10, JawOpen = 24, MouthDimpleRight = 28, MouthSmileLeft = 43;

    SceneObject* head = SceneObject::Create("Head");
    const engine::SkinnedMeshRenderer &face = AddMesh(52), &beard = AddMesh(30);
    BlendShapeModel& shapes = *head->AddComponent<BlendShapeModel>();
};

TEST_F(BlendShapeTest, WeightIsSetOnAllMeshesFromFirstFrameOn) {
    shapes.SetBlendShapeValue("jawOpen", 50);
    EXPECT_EQ(face.BlendShapeWeight(JawOpen), 0);

    app.RunFrame(0.01);
    shapes.SetBlendShapeValue("jawOpen", 50);
    EXPECT_EQ(face.BlendShapeWeight(JawOpen), 50);
    EXPECT_EQ(beard.BlendShapeWeight(JawOpen), 50);
}

TEST_F(BlendShapeTest, ShapeThatNoMeshHasThrows) {
    app.RunFrame(0.01);
    EXPECT_THROW(shapes.SetBlendShapeValue("eyeLookDownLeft", 1), std::out_of_range);
    EXPECT_THROW(shapes.SetBlendShapeValue("unknown", 1), std::out_of_range);
    EXPECT_THROW(shapes.SetBlendShapeValue(/*index=*/51, 1), std::out_of_range);
}

TEST_F(BlendShapeTest, SmileRaisesMouthUntilReset) {
    app.RunFrame(0.01);
    shapes.Smile();
    EXPECT_EQ(face.BlendShapeWeight(MouthSmileLeft), 20);
    EXPECT_EQ(face.BlendShapeWeight(MouthDimpleRight), 35);
    EXPECT_EQ(beard.BlendShapeWeight(MouthDimpleRight), 35);

    shapes.ResetBlendShape();
    for (size_t i = 0; i < 51; ++i) EXPECT_EQ(face.BlendShapeWeight(i), 0) << i;
}

// --- List of toggles

/// A list of toggles that counts the items it has created, and notes changes such as "0 on" and "0 off" for
/// the first item.
class ToggleList : public ToggleItemManager<ToggleList, ToggleItem> {
public:
    ToggleList() {
        m_prefab = Asset<engine::Template>::Make(
            engine::JsonData::Parse(
                R"({"name":"Item","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Toggle"}]})"),
            "test");
    }

    Lines changes;
    int created = 0;

    engine::Maybe<engine::ui::Toggle> CreateItem(SceneObject& obj, int32_t index) override {
        const auto toggle = ToggleItemManager::CreateItem(obj, index);
        m_allItemObj[static_cast<size_t>(index)] = std::make_unique<ToggleItem>(
            toggle, index, ToggleItem::Action([this, index](bool isOn) {
                changes.push_back(engine::ToText(index) + (isOn ? " on" : " off"));
            }));
        ++created;
        return toggle;
    }
    engine::ui::Toggle& At(size_t index) { return *m_allItem[index]->GetComponent<engine::ui::Toggle>(); }
    using ToggleItemManager::m_allItemObj;
};

/// Fixture with an empty list in a panel.
class ToggleListTest : public KitTest {
protected:
    ToggleListTest() {
        panel->AddComponent<engine::ui::ToggleGroup>();
        list.SetParent(engine::RectangleTransform::Of(*panel), /*action=*/{});
    }

    SceneObject* panel = SceneObject::Create("Panel", nullptr, /*rectangle=*/true);
    engine::ui::GridLayout& grid = *panel->AddComponent<engine::ui::GridLayout>();
    ToggleList list;
};

TEST_F(ToggleListTest, HiddenItemsAreReusedWhenListGrowsAgain) {
    for (const int32_t length : {5, 3, 4}) list.ShowItem(length);
    EXPECT_EQ(list.created, 5);
    EXPECT_TRUE(list.At(3).Owner().Active());
    EXPECT_FALSE(list.At(4).Owner().Active());
}

TEST_F(ToggleListTest, ItemsAreCreatedAgainInNewPanel) {
    list.ShowItem(3);
    panel->Destroy();
    SceneObject* newPanel = SceneObject::Create("New panel", nullptr, /*rectangle=*/true);
    list.SetParent(engine::RectangleTransform::Of(*newPanel), /*action=*/{});
    list.ShowItem(2);
    EXPECT_EQ(newPanel->ChildCount(), 2u);
}

TEST_F(ToggleListTest, PanelIsResizedToFitItsRows) {
    grid.constraint = engine::ui::GridConstraint::FixedColumnCount;
    grid.constraintCount = 4;
    grid.cellSize = {100, 100};
    grid.spacing = {10, 10};
    grid.padding.top = grid.padding.bottom = 5;

    list.ShowItem(4);
    EXPECT_EQ(engine::RectangleTransform::Of(*panel)->Size().y, 110);  // one row: 5 + 100 + 5
    list.ShowItem(9);
    EXPECT_EQ(engine::RectangleTransform::Of(*panel)->Size().y, 330);  // three rows, and two gaps of 10
}

TEST_F(ToggleListTest, ChosenItemCannotBeClickedUntilAnotherIsChosen) {
    list.ShowItem(3);
    list.At(0).SetIsOn(true);
    EXPECT_FALSE(list.At(0).Interactable());
    list.At(1).SetIsOn(true);
    EXPECT_TRUE(list.At(0).Interactable());
    EXPECT_THAT(list.changes, testing::UnorderedElementsAre("0 on", "0 off", "1 on"));

    // Choose the last item without a notification.
    list.changes.clear();
    list.m_allItemObj[2]->SetIsOnWithoutNotify(true);
    EXPECT_TRUE(list.At(1).Interactable());
    EXPECT_THAT(list.changes, ElementsAre());
}

}  // namespace LOM::Ivra
