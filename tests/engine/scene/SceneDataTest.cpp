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

class SceneDataTest : public SceneTest {
protected:
    SceneDataTest() {
        ComponentType::Register<Recorder>();
        ComponentType::Register<Lamp>();
    }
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

TEST_F(SceneDataTest, BuildsObjectsWithFieldsReferencesAndBindings) {
    app.GetScenes().Open("Street", street, SceneMode::Single);
    EXPECT_THAT(TakeRecord(), ElementsAre("r created", "rig created", "r enabled", "rig enabled"));

    const auto first = app.GetScenes().Find("Lamps")->GetComponent<Lamp>();
    ASSERT_TRUE(first->next);
    EXPECT_EQ(first->brightness, 5);
    EXPECT_EQ(first->next->Owner().Name(), "Second");
    EXPECT_EQ(first->steps.at(0).place, &first->Owner());
    first->Switch(3);
    EXPECT_EQ(first->next->brightness, 3);

    // Each error in the data is logged in one line, with the file, the object and the field.
    ASSERT_EQ(log.size(), 4u);
    EXPECT_THAT(log[0], HasSubstr("engine.test.Ghost"));
    EXPECT_THAT(log[1], HasSubstr("Street: \"Second\" engine.test.Lamp.brightness"));
    EXPECT_THAT(log[2], HasSubstr("engine.test.Lamp.colour"));
    EXPECT_THAT(log[3], HasSubstr("no operation Nothing"));
}

TEST_F(SceneDataTest, ASingleLoadKeepsOnlyWhatSurvives) {
    app.GetScenes().Open("Street", street, SceneMode::Single);
    app.GetScenes().Open("More", street, SceneMode::Additive);
    EXPECT_EQ(app.GetScenes().ActiveScene().Name(), "Street");
    EXPECT_EQ(app.GetScenes().FindAll<Recorder>().size(), 4u);
    SceneObject* guest = SceneObject::Create("guest");
    SceneObject::Create("seat", guest)->SurviveSceneLoads();

    app.GetScenes().Open("Empty", JsonData::Object(), SceneMode::Single);
    EXPECT_EQ(app.GetScenes().FindAll<Recorder>().size(), 2u);
    EXPECT_TRUE(guest->SurvivesSceneLoads());
    EXPECT_EQ(app.GetScenes().Find("Lamps"), nullptr);
}

TEST_F(SceneDataTest, CopiesOfATemplateShowWhatCodeChangedInIt) {
    const Template lamps(street.At("children").At(0), "Lamps.prefab");
    EXPECT_THAT(TakeRecord(), ElementsAre());
    EXPECT_FALSE(lamps.Root().ActiveInHierarchy());
    EXPECT_EQ(app.GetScenes().FindFirst<Lamp>(true), nullptr);
    lamps.Root().GetComponent<Lamp>()->brightness = 8;
    int calls = 0;
    lamps.Root().GetComponent<Lamp>()->OnSwitched += [&](float) { ++calls; };

    SceneObject* copy = Instantiate(lamps.Root());
    EXPECT_THAT(TakeRecord(), ElementsAre("r created", "r enabled"));
    const auto lamp = copy->GetComponent<Lamp>();
    EXPECT_EQ(copy->Name(), "Lamps");
    EXPECT_EQ(copy->Layer(), 8);
    EXPECT_EQ(copy->Transform().LocalEuler().y, 90);
    EXPECT_EQ(lamp->brightness, 8);
    EXPECT_EQ(&lamp->next->Owner(), &copy->Child(0)) << "inner references point into the copy";
    EXPECT_EQ(lamp->steps.at(0).place, copy);
    lamp->Switch(2);
    EXPECT_EQ(lamp->next->brightness, 2) << "bindings from the data are settings";
    EXPECT_EQ(calls, 0) << "callbacks added at run time aren't";

    log.clear();
    copy->AddComponent<OilLamp>();
    for (int i = 0; i < 2; ++i) Instantiate(*copy);
    EXPECT_THAT(log, ElementsAre("The component type engine.test.OilLamp isn't registered, so copies of an "
                                 "object lose its settings"));
}

}  // namespace engine::test
