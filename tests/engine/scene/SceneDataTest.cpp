#include "engine/scene/FieldValues.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

struct Link {
    Ref<SceneObject> object;
};
BOOST_DESCRIBE_STRUCT(Link, (), (object))

class Lamp : public Component {
public:
    float brightness = 1;
    Ref<Lamp> next;
    std::vector<Link> links;
    Event<float> OnSwitched;

    void Switch(float value) {
        brightness = value;
        OnSwitched.Raise(value);
    }

    BOOST_DESCRIBE_CLASS(Lamp, (Component), (brightness, next, links, OnSwitched, Switch), (), ())
};

class OilLamp : public Lamp {};

/// Before each test, the component types Recorder and Lamp are registered, but OilLamp isn't.
class SceneDataTest : public SceneTest {
protected:
    SceneDataTest() {
        ComponentType::Register<Recorder>();
        ComponentType::Register<Lamp>();
    }
    /// Opens a scene with the name "Street".
    void OpenStreet(const char* data) { scenes.Open("Street", JsonData::Parse(data), SceneMode::Single); }

    Scenes& scenes = app.GetScenes();
};

// --- Scenes

TEST_F(SceneDataTest, AllComponentsAreCreatedBeforeTheFirstIsEnabled) {
    OpenStreet(R"({"children":[
        {"components":[{"type":"engine.test.Recorder","fields":{"name":"first"}}]},
        {"survives":true,"components":[{"type":"engine.test.Recorder","fields":{"name":"survivor"}}]}]})");
    EXPECT_THAT(TakeRecord(),
                ElementsAre("first created", "survivor created", "first enabled", "survivor enabled"));
}

TEST_F(SceneDataTest, ObjectsFieldsAndEventsAreSetUpAsInTheData) {
    OpenStreet(R"({"children":[
        {"name":"First","id":"first","layer":"Ground","euler":[0,90,0],"components":[
            {"type":"engine.test.Lamp",
             "fields":{"brightness":5,"next":{"ref":"second lamp"},"links":[{"object":{"ref":"first"}}]},
             "events":{"OnSwitched":[{"ref":"second lamp","call":"Switch"}]}}]},
        {"name":"Second","components":[{"type":"engine.test.Lamp","id":"second lamp"}]}]})");
    SceneObject* first = scenes.Find("First");
    EXPECT_EQ(first->Layer(), 8);  // the number of the layer "Ground"
    EXPECT_EQ(first->Transform().LocalEuler().y, 90);

    const auto lamp = first->GetComponent<Lamp>();
    EXPECT_EQ(lamp->brightness, 5);
    EXPECT_EQ(lamp->links.at(0).object, first);
    ASSERT_TRUE(lamp->next);
    EXPECT_EQ(lamp->next->Owner().Name(), "Second");

    lamp->Switch(3);
    EXPECT_EQ(lamp->next->brightness, 3);
}

TEST_F(SceneDataTest, EachErrorInTheDataIsLoggedWithItsPlace) {
    OpenStreet(R"({"children":[{"name":"Corner","components":[
        {"type":"engine.test.Lamp","id":"lamp","fields":{"brightness":"dim","colour":1},
         "events":{"OnSwitched":[{"ref":"lamp","call":"Nothing"}]}},
        {"type":"engine.test.Ghost"}]}]})");
    scenes.FindFirst<Lamp>()->Switch(3);  // raises OnSwitched, which calls "Nothing"
    EXPECT_THAT(log, ElementsAre(HasSubstr("engine.test.Ghost"),
                                 HasSubstr("Street: \"Corner\" engine.test.Lamp.brightness"),
                                 HasSubstr("engine.test.Lamp.colour"), HasSubstr("no operation Nothing")));
}

TEST_F(SceneDataTest, AdditiveSceneKeepsAllObjectsAndSingleSceneOnlySurvivingOnes) {
    const auto listObjects = [&] {
        Lines names;
        scenes.Walk(/*withInactive=*/true, [&](SceneObject& object) { names.push_back(object.Name()); });
        return names;
    };
    constexpr const char* Data = R"({"children":[{"name":"lamp"},{"name":"survivor","survives":true}]})";
    OpenStreet(Data);
    scenes.Open("Additive", JsonData::Parse(Data), SceneMode::Additive);
    EXPECT_EQ(scenes.ActiveScene().Name(), "Street");
    EXPECT_THAT(listObjects(), UnorderedElementsAre("lamp", "survivor", "lamp", "survivor"));

    SceneObject* parent = SceneObject::Create("parent");
    SceneObject::Create("child", parent)->SurviveSceneLoads();  // so its parent survives, too
    EXPECT_TRUE(parent->SurvivesSceneLoads());
    scenes.Open("Single", JsonData::Object(), SceneMode::Single);
    EXPECT_THAT(listObjects(), UnorderedElementsAre("survivor", "survivor", "parent", "child"));
}

// --- Templates

/// Before each test, there is a template of an object with a lamp and a child. The child has another lamp and
/// the recorder "r". The first lamp refers to the second one and to its own object, and switches the second
/// one when it's switched.
class LampTemplateTest : public SceneDataTest {
protected:
    const Template lamps{JsonData::Parse(R"({"id":"object","components":[{"type":"engine.test.Lamp",
            "fields":{"next":{"ref":"second"},"links":[{"object":{"ref":"object"}}]},
            "events":{"OnSwitched":[{"ref":"second","call":"Switch"}]}}],
        "children":[{"components":[{"type":"engine.test.Lamp","id":"second"},
            {"type":"engine.test.Recorder","fields":{"name":"r"}}]}]})"),
                         "Lamps.prefab"};
    Lamp& templateLamp = *lamps.Root().GetComponent<Lamp>();
};

TEST_F(LampTemplateTest, ComponentsGetNoCallbacksAndAreInNoSceneUntilTheyAreCopied) {
    // The template has the recorder "r".
    EXPECT_THAT(TakeRecord(), ElementsAre());
    EXPECT_FALSE(lamps.Root().ActiveInHierarchy());
    EXPECT_EQ(scenes.FindFirst<Lamp>(/*withInactive=*/true), nullptr);

    Instantiate(lamps.Root());
    EXPECT_THAT(TakeRecord(), ElementsAre("r created", "r enabled"));
}

TEST_F(LampTemplateTest, CopyHasTheCurrentSettingsOfTheTemplate) {
    SceneObject& original = lamps.Root();
    original.SetName("Sun");
    original.SetLayer(3);
    original.Transform().SetLocalEuler({0, 90, 0});
    templateLamp.brightness = 8;

    const SceneObject* copy = Instantiate(original);
    EXPECT_EQ(copy->Name(), "Sun");
    EXPECT_EQ(copy->Layer(), 3);
    EXPECT_EQ(copy->Transform().LocalEuler().y, 90);
    EXPECT_EQ(copy->GetComponent<Lamp>()->brightness, 8);
}

TEST_F(LampTemplateTest, ReferencesWithinTheTemplatePointIntoTheCopy) {
    // In the template, the lamp refers to its child's lamp, and to its own object.
    SceneObject* copy = Instantiate(lamps.Root());
    const auto lamp = copy->GetComponent<Lamp>();
    EXPECT_EQ(&lamp->next->Owner(), &copy->Child(0));
    EXPECT_EQ(lamp->links.at(0).object, copy);
}

TEST_F(LampTemplateTest, CopyHasEventBindingsFromTheDataButNoHandlersAddedByCode) {
    int calls = 0;
    templateLamp.OnSwitched += [&](float) { ++calls; };

    // The data binds the event OnSwitched to Switch() of the next lamp.
    const auto lamp = Instantiate(lamps.Root())->GetComponent<Lamp>();
    lamp->Switch(2);
    EXPECT_EQ(lamp->next->brightness, 2);
    EXPECT_EQ(calls, 0);
}

TEST_F(SceneDataTest, CopyingAnUnregisteredComponentIsLoggedOnce) {
    SceneObject* object = SceneObject::Create("object");
    object->AddComponent<OilLamp>();  // this type isn't registered
    for (int copies = 0; copies < 2; ++copies) Instantiate(*object);
    EXPECT_THAT(log, ElementsAre("The component type engine.test.OilLamp isn't registered, so copies of an "
                                 "object lose its settings"));
}

}  // namespace engine::test
