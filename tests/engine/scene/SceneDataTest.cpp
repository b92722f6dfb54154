#include "engine/scene/FieldValues.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

struct Step {
    std::string title;
    Ref<SceneObject> place;
};
BOOST_DESCRIBE_STRUCT(Step, (), (title, place))

class Lamp : public Component {
public:
    float brightness = 1;
    Ref<Lamp> next;
    std::vector<Step> steps;
    Event<float> OnSwitched;

    void Switch(float value) {
        brightness = value;
        OnSwitched.Raise(value);
    }

    BOOST_DESCRIBE_CLASS(Lamp, (Component), (brightness, next, steps, OnSwitched, Switch), (), ())
};

class OilLamp : public Lamp {};

/// Before each test, the component types Recorder and Lamp are registered, but OilLamp isn't.
class SceneDataTest : public SceneTest {
protected:
    SceneDataTest() {
        ComponentType::Register<Recorder>();
        ComponentType::Register<Lamp>();
    }
    /// Opens the scene "Street", and returns its first lamp.
    Lamp* OpenStreet() {
        app.GetScenes().Open("Street", street, SceneMode::Single);
        return app.GetScenes().Find("Lamps")->GetComponent<Lamp>();
    }

    /// A scene with two root objects. "Lamps" has a lamp, and its child "Second" has another lamp and the
    /// recorder "r". "Rig" survives scene loads, and has the recorder "rig".
    ///
    /// The data has four errors: a component type that doesn't exist ("Ghost"), a value of a wrong type
    /// ("dim"), a field that doesn't exist ("colour"), and a binding to an operation that doesn't exist
    /// ("Nothing").
    const JsonData street = JsonData::Parse(R"({"name":"Street","children":[
        {"name":"Lamps","id":"lamps","layer":"Ground","position":[0,1,0],"euler":[0,90,0],"components":[
            {"id":"first","type":"engine.test.Lamp","fields":{"brightness":5,"next":{"ref":"second"},
                "steps":[{"title":"in","place":{"ref":"lamps"}}]},
             "events":{"OnSwitched":[{"ref":"second","call":"Switch"},{"ref":"recorder","call":"Nothing"}]}}],
         "children":[{"name":"Second","components":[
            {"id":"second","type":"engine.test.Lamp","fields":{"brightness":"dim","colour":1}},
            {"id":"recorder","type":"engine.test.Recorder","fields":{"name":"r"}},
            {"type":"engine.test.Ghost"}]}]},
        {"name":"Rig","survives":true,"components":[{"type":"engine.test.Recorder","fields":{"name":"rig"}}]}]})");
};

// --- Scenes

TEST_F(SceneDataTest, AllComponentsAreCreatedBeforeTheFirstIsEnabled) {
    OpenStreet();
    EXPECT_THAT(TakeRecord(), ElementsAre("r created", "rig created", "r enabled", "rig enabled"));
}

TEST_F(SceneDataTest, FieldsAreSetFromDataAndReferToOtherObjects) {
    const Lamp* first = OpenStreet();
    EXPECT_EQ(first->brightness, 5);
    ASSERT_TRUE(first->next);
    EXPECT_EQ(first->next->Owner().Name(), "Second");
    EXPECT_EQ(first->steps.at(0).place, &first->Owner());
}

TEST_F(SceneDataTest, EventCallsTheOperationThatIsBoundInTheData) {
    Lamp* first = OpenStreet();
    // The data binds the event OnSwitched of the first lamp to Switch() of the second one.
    first->Switch(3);
    ASSERT_TRUE(first->next);
    EXPECT_EQ(first->next->brightness, 3);
}

TEST_F(SceneDataTest, EachErrorInTheDataIsLoggedWithItsPlace) {
    // The operation that doesn't exist is noticed when the event is raised, the other errors at once.
    OpenStreet()->Switch(3);

    // Each error is logged in one line, with the file, the object and the field.
    ASSERT_EQ(log.size(), 4u);
    EXPECT_THAT(log[0], HasSubstr("engine.test.Ghost"));
    EXPECT_THAT(log[1], HasSubstr("Street: \"Second\" engine.test.Lamp.brightness"));
    EXPECT_THAT(log[2], HasSubstr("engine.test.Lamp.colour"));
    EXPECT_THAT(log[3], HasSubstr("no operation Nothing"));
}

TEST_F(SceneDataTest, AdditiveSceneKeepsAllObjectsAndSingleSceneOnlySurvivingOnes) {
    OpenStreet();
    app.GetScenes().Open("More", street, SceneMode::Additive);
    EXPECT_EQ(app.GetScenes().ActiveScene().Name(), "Street");
    // Two in each scene
    EXPECT_EQ(app.GetScenes().FindAll<Recorder>().size(), 4u);

    // A single scene replaces all objects but those that survive.
    SceneObject* guest = SceneObject::Create("guest");
    SceneObject::Create("seat", guest)->SurviveSceneLoads();  // the whole hierarchy survives with the seat

    app.GetScenes().Open("Empty", JsonData::Object(), SceneMode::Single);
    // The recorder "rig" of each of the two scenes
    EXPECT_EQ(app.GetScenes().FindAll<Recorder>().size(), 2u);
    EXPECT_TRUE(guest->SurvivesSceneLoads());
    EXPECT_EQ(app.GetScenes().Find("Lamps"), nullptr);
}

// --- Templates

/// Before each test, there is a template with the object "Lamps" from the data above.
class LampTemplateTest : public SceneDataTest {
protected:
    const Template lamps{street.At("children").At(0), "Lamps.prefab"};
    Lamp& templateLamp = *lamps.Root().GetComponent<Lamp>();
};

TEST_F(LampTemplateTest, ComponentsOfATemplateGetNoCallbacksAndAreInNoScene) {
    EXPECT_THAT(TakeRecord(), ElementsAre());
    EXPECT_FALSE(lamps.Root().ActiveInHierarchy());
    EXPECT_EQ(app.GetScenes().FindFirst<Lamp>(true), nullptr);
}

TEST_F(LampTemplateTest, CopyHasTheCurrentSettingsOfTheTemplate) {
    templateLamp.brightness = 8;  // 5 in the data

    SceneObject* copy = Instantiate(lamps.Root());
    EXPECT_THAT(TakeRecord(), ElementsAre("r created", "r enabled"));
    EXPECT_EQ(copy->Name(), "Lamps");
    EXPECT_EQ(copy->Layer(), 8);  // the layer "Ground"
    EXPECT_EQ(copy->Transform().LocalEuler().y, 90);
    EXPECT_EQ(copy->GetComponent<Lamp>()->brightness, 8);
}

TEST_F(LampTemplateTest, ReferencesWithinTheTemplatePointIntoTheCopy) {
    SceneObject* copy = Instantiate(lamps.Root());
    const auto lamp = copy->GetComponent<Lamp>();
    EXPECT_EQ(&lamp->next->Owner(), &copy->Child(0));
    EXPECT_EQ(lamp->steps.at(0).place, copy);
}

TEST_F(LampTemplateTest, CopyHasEventBindingsFromTheDataButNoHandlersAddedByCode) {
    int calls = 0;
    templateLamp.OnSwitched += [&](float) { ++calls; };

    const auto lamp = Instantiate(lamps.Root())->GetComponent<Lamp>();
    lamp->Switch(2);
    EXPECT_EQ(lamp->next->brightness, 2);
    EXPECT_EQ(calls, 0);
}

TEST_F(LampTemplateTest, CopyingAnUnregisteredComponentIsLoggedOnce) {
    SceneObject* copy = Instantiate(lamps.Root());
    log.clear();  // the errors in the data

    copy->AddComponent<OilLamp>();
    for (int i = 0; i < 2; ++i) Instantiate(*copy);
    EXPECT_THAT(log, ElementsAre("The component type engine.test.OilLamp isn't registered, so copies of an "
                                 "object lose its settings"));
}

}  // namespace engine::test
