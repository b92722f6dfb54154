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

class KitTest : public engine::test::SceneTest {
protected:
    KitTest() { engine::ui::Start(app); }

    void Run(double seconds) {
        const double end = app.clock.Time() + seconds;
        while (app.clock.Time() < end - 1e-6) app.RunFrame(0.01);
    }
};

TEST_F(KitTest, TimersRingOnceOrAgainAndAgain) {
    UpdateManager& updates = UpdateManager::GetInstance();
    Lines heard;
    const auto say = [&](const char* what) {
        return UpdateManager::Callback([&heard, what] { heard.emplace_back(what); });
    };
    updates.AddTimerEndEvents(0.5f, say("once"));
    updates.AddTimerEndEvents(0.6f, UpdateManager::Callback([&] {
                                  heard.emplace_back("fails");
                                  throw std::runtime_error("on purpose");
                              }));
    const auto beat = updates.AddTimerUpdateEvents(1, say("beat"));
    // Runs a frame that lasts `seconds`. After such long frames, the repeating timer calls its callback late.
    // The next call comes a second after the late one, not a second after the time when that one was due.
    const auto late = [&](double seconds) {
        app.RunFrame(seconds);
        updates.RunCallBack();
    };
    for (int i = 0; i < 4; ++i) late(0.2575);
    EXPECT_THAT(heard, ElementsAre("once", "fails", "beat"));
    late(0.3);
    late(0.3);
    late(0.3);
    EXPECT_EQ(heard.size(), 3u);
    late(0.2);
    EXPECT_EQ(heard.size(), 4u);
    updates.RemoveCallBack(beat);
    updates.RemoveCallBack(beat);
    for (int i = 0; i < 8; ++i) late(0.3);
    EXPECT_EQ(heard.size(), 4u);
}

TEST_F(KitTest, EventsGoToThoseWhoAskedForThem) {
    SceneObject *door = SceneObject::Create("Door"), *window = SceneObject::Create("Window");
    Lines heard;
    const EventManager::Handler<int> knock = [&](SceneObject* sender, const int& times) {
        heard.push_back(engine::Format("{0} {1}", sender->Name(), times));
    };
    EventManager& events = EventManager::GetInstance();
    events.AddEvent<int>(*door, knock);
    events.TriggerEvent(*door, window, 2);
    events.TriggerEvent(*window, door, 3);
    events.TriggerEvent(*door, window, std::string("no number"));
    events.RemoveEvent<int>(*door, knock);
    events.TriggerEvent(*door, window, 4);

    OrbixEventManager& all = OrbixEventManager::GetInstance();
    const OrbixEventManager::Listener<int> listener = [&](const int& times) {
        heard.push_back(engine::Format("all {0}", times));
    };
    all.AddEvent<int>(listener);
    all.TriggerEvent(5);
    all.RemoveEvent<int>(listener);
    all.TriggerEvent(6);
    EXPECT_THAT(heard, ElementsAre("Window 2", "all 5"));
}

TEST_F(KitTest, ASecondOneOfAKindGoesAgain) {
    SceneObject *first = SceneObject::Create("First"), *second = SceneObject::Create("Second");
    first->AddComponent<Mirror>();
    second->AddComponent<Mirror>();
    EXPECT_FALSE(second->GetComponent<Mirror>());
    EXPECT_EQ(&Mirror::Instance()->Owner(), first);
    first->Destroy();
    second->AddComponent<Mirror>();
    EXPECT_EQ(&Mirror::Instance()->Owner(), second);
}

/// Adds a face with one vertex and a blend shape for each of these names.
engine::SkinnedMeshRenderer& AddFace(SceneObject& head, const std::vector<std::string>& names) {
    const auto mesh = Asset<engine::Mesh>::Make("Face");
    const engine::Vector3 point{1, 0, 0};
    mesh->SetVertices({&point, 1});
    for (const std::string& name : names) mesh->AddBlendShape(name, {&point, 1});
    const auto face = SceneObject::Create("Face", &head)->AddComponent<engine::SkinnedMeshRenderer>();
    face->SetMesh(mesh);
    return *face;
}

TEST_F(KitTest, AFacesShapesCountByTheirPlace) {
    std::vector<std::string> names(52, "x");
    names[10] = "";
    SceneObject* head = SceneObject::Create("Head");
    auto& face = AddFace(*head, names);
    names.resize(30);
    auto& beard = AddFace(*head, names);
    BlendShapeModel& model = *head->AddComponent<BlendShapeModel>();
    model.SetBlendShapeValue("jawOpen", 50);
    EXPECT_EQ(face.BlendShapeWeight(24), 0) << "it hasn't started";
    app.RunFrame(0.01);

    model.SetBlendShapeValue("jawOpen", 50);
    EXPECT_EQ(face.BlendShapeWeight(24), 50);
    EXPECT_EQ(beard.BlendShapeWeight(24), 50);
    EXPECT_THROW(model.SetBlendShapeValue("eyeLookDownLeft", 1), std::out_of_range);
    EXPECT_THROW(model.SetBlendShapeValue("tongueOut", 1), std::out_of_range);
    EXPECT_THROW(model.SetBlendShapeValue(51, 1), std::out_of_range);
    model.Smile();
    EXPECT_EQ(face.BlendShapeWeight(43), 20);
    EXPECT_EQ(beard.BlendShapeWeight(28), 35);
    model.ResetBlendShape();
    for (size_t slot = 0; slot < 51; ++slot) EXPECT_EQ(face.BlendShapeWeight(slot), 0) << slot;

    Follow& follow = *SceneObject::Create("Shadow")->AddComponent<Follow>();
    head->Transform().SetLocalPosition({1, 2, 3});
    follow.SetTarget(&head->Transform());
    app.RunFrame(0.01);
    EXPECT_EQ(follow.Transform().LocalPosition(), engine::Vector3(1, 2, 3));
}

class Choices : public ToggleItemManager<Choices, ToggleItem> {
public:
    Lines chosen;
    int made = 0;

    engine::Maybe<engine::ui::Toggle> CreateItem(SceneObject& obj, int32_t index) override {
        const auto toggle = ToggleItemManager::CreateItem(obj, index);
        m_allItemObj[static_cast<size_t>(index)] =
            std::make_unique<ToggleItem>(toggle, index, ToggleItem::Action([this, index](bool on) {
                                             chosen.push_back(engine::Format("{0} {1}", index, on));
                                         }));
        ++made;
        return toggle;
    }
    engine::ui::Toggle& At(size_t place) { return *m_allItem[place]->GetComponent<engine::ui::Toggle>(); }
    using ToggleItemManager::m_allItemObj;

private:
    friend InnerClassSingleton;
    Choices() {
        m_prefab = Asset<engine::Template>::Make(
            engine::JsonData::Parse(
                R"({"name":"Choice","components":[{"type":"engine.RectangleTransform"},{"type":"engine.ui.Toggle"}]})"),
            "test");
    }
};

TEST_F(KitTest, AListOfSwitchesKeepsItsItemsAndFitsItsPanel) {
    SceneObject* panel = SceneObject::Create("Panel", nullptr, true);
    auto& grid = *panel->AddComponent<engine::ui::GridLayout>();
    panel->AddComponent<engine::ui::ToggleGroup>();
    grid.cellSize = {100, 100};
    grid.spacing = {10, 10};
    grid.padding.top = grid.padding.bottom = 5;
    grid.constraint = engine::ui::GridConstraint::FixedColumnCount;
    grid.constraintCount = 4;
    Choices& choices = Choices::GetInstance();
    choices.SetParent(engine::RectangleTransform::Of(*panel), {});
    for (const int32_t length : {5, 3, 4}) choices.ShowItem(length);
    EXPECT_EQ(choices.made, 5);
    EXPECT_TRUE(choices.At(3).Owner().Active());
    EXPECT_FALSE(choices.At(4).Owner().Active());
    choices.ShowItem(9);
    EXPECT_EQ(engine::RectangleTransform::Of(*panel)->Size().y, 330);

    choices.At(0).SetIsOn(true);
    EXPECT_FALSE(choices.At(0).Interactable());
    choices.At(1).SetIsOn(true);
    EXPECT_TRUE(choices.At(0).Interactable());
    EXPECT_THAT(choices.chosen, testing::UnorderedElementsAre("0 True", "0 False", "1 True"));
    choices.m_allItemObj[2]->SetIsOnWithoutNotify(true);
    EXPECT_TRUE(choices.At(1).Interactable());
    EXPECT_EQ(choices.chosen.size(), 3u);

    panel->Destroy();
    SceneObject* next = SceneObject::Create("Next", nullptr, true);
    choices.SetParent(engine::RectangleTransform::Of(*next), {});
    choices.ShowItem(2);
    EXPECT_EQ(next->ChildCount(), 2u);
}

}  // namespace LOM::Ivra
