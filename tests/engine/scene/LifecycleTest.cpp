#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

class LifecycleTest : public SceneTest {
protected:
    /// Returns how many objects there are in all scenes. Each has one Transform.
    size_t CountObjects() { return app.GetScenes().FindAll<Transform>(/*withInactive=*/true).size(); }
};

TEST_F(LifecycleTest, ComponentsGetTheirCallbacksInOrderFromParentToChild) {
    SceneObject* parent = CreateInactive("parent");
    AddRecorder(*parent, "a");
    AddRecorder(*parent, "b")->SetEnabled(false);
    SceneObject* child = SceneObject::Create("child", parent);
    AddRecorder(*child, "c");
    EXPECT_THAT(TakeRecord(), ElementsAre());

    // Activation creates all components, but enables and starts only those that aren't disabled.
    parent->SetActive(true);
    EXPECT_THAT(TakeRecord(), ElementsAre("a created", "b created", "c created", "a enabled", "c enabled"));
    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre("a started", "c started"));

    // A component starts only once.
    child->SetActive(false);
    child->SetActive(true);
    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre("c disabled", "c enabled"));

    parent->Destroy();
    EXPECT_THAT(TakeRecord(),
                ElementsAre("a disabled", "c disabled", "a destroyed", "b destroyed", "c destroyed"));
}

TEST_F(LifecycleTest, EngineCallbacksRunAlthoughASubclassDoesNotCallItsBase) {
    // Only components of the engine may use these three callbacks.
    struct EnginePart : Component {
        void OnPrepare() override { Record().push_back("prepare"); }
        void OnJoin() override { Record().push_back("join"); }
        void OnLeave() override { Record().push_back("leave"); }
    };
    struct Subclass : EnginePart {
        void OnCreated() override { Record().push_back("created"); }
        void OnEnabled() override { Record().push_back("enabled"); }
        void OnDisabled() override { Record().push_back("disabled"); }
    };
    SceneObject::Create("object")->AddComponent<Subclass>()->Owner().Destroy();
    EXPECT_THAT(TakeRecord(), ElementsAre("prepare", "created", "join", "enabled", "disabled", "leave"));
}

TEST_F(LifecycleTest, AddedComponentIsCreatedAtOnceButOnlyStartsInAFrame) {
    SceneObject* object = SceneObject::Create("object");
    AddRecorder(*object, "a");
    EXPECT_THAT(TakeRecord(), ElementsAre("a created", "a enabled"));

    // The object is inactive again when the frame begins, so the component doesn't start.
    object->SetActive(false);
    object->SetActive(true);
    object->SetActive(false);
    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre("a disabled", "a enabled", "a disabled"));
}

TEST_F(LifecycleTest, ComponentCanSwitchItsObjectOffAndOnWhileItIsCreated) {
    SceneObject* object = CreateInactive("object");
    AddRecorder(*object, "first")->onCreated = [](Recorder& first) {
        first.Owner().SetActive(false);
        AddRecorder(first.Owner(), "added");
        first.Owner().SetActive(true);
    };
    AddRecorder(*object, "second");
    AddRecorder(*SceneObject::Create("child", object), "child");

    // The first component is enabled last, because its OnCreated() runs until all others are enabled.
    object->SetActive(true);
    EXPECT_THAT(TakeRecord(),
                ElementsAre("first created", "second created", "added created", "child created",
                            "second enabled", "added enabled", "child enabled", "first enabled"));
    app.RunFrame();
    EXPECT_THAT(TakeRecord(),
                ElementsAre("first started", "second started", "added started", "child started"));
}

// --- Destruction

TEST_F(LifecycleTest, ReferencesAreValidUntilTheLastOnDestroyedHasRun) {
    const Ref<SceneObject> object = SceneObject::Create("object");
    const Ref<Recorder> first = AddRecorder(*object, "first"), last = AddRecorder(*object, "last");
    bool hasRun = false;
    first->onDestroyed = [&](Recorder& self) {
        EXPECT_TRUE(last);
        EXPECT_TRUE(self.Owner().GetComponent<Recorder>() == first.Get());
        self.Owner().Destroy();  // has no effect, because the object is being destroyed already
        hasRun = true;
    };

    object->Destroy();
    EXPECT_TRUE(hasRun);
    EXPECT_FALSE(first);
    EXPECT_FALSE(last);
    EXPECT_FALSE(object);
    EXPECT_TRUE(first.WasSet());
    EXPECT_EQ(CountObjects(), 0u);

    app.RunFrame();  // frees the memory of the object
    EXPECT_FALSE(first);
}

TEST_F(LifecycleTest, OnDisabledCanDestroyTheParentObject) {
    SceneObject *parent = SceneObject::Create("parent"), *child = SceneObject::Create("child", parent);
    AddRecorder(*child, "child")->onDisabled = [&](Recorder&) { parent->Destroy(); };
    child->Destroy();
    app.RunFrame();
    EXPECT_EQ(CountObjects(), 0u);
}

TEST_F(LifecycleTest, RemovedComponentCanDestroyItsObjectInItsLastCallbacks) {
    const auto destroyObject = [](Recorder& self) { self.Owner().Destroy(); };
    Recorder *first = CreateRecorder("first"), *second = CreateRecorder("second");
    first->onDisabled = destroyObject;
    second->onDestroyed = destroyObject;
    first->Remove();
    second->Remove();
    app.RunFrame();
    EXPECT_EQ(CountObjects(), 0u);
}

/// Replaces all scenes by an empty one.
void OpenEmptyScene(Recorder&) { Scenes::Get().Open("Empty", JsonData::Object(), SceneMode::Single); }

TEST_F(LifecycleTest, OnDestroyedCanOpenAnotherScene) {
    Recorder* recorder = CreateRecorder("object");
    recorder->onDestroyed = OpenEmptyScene;
    recorder->Owner().Destroy();
    app.RunFrame();
    EXPECT_EQ(app.GetScenes().ActiveScene().Name(), "Empty");
    EXPECT_EQ(CountObjects(), 0u);
}

TEST_F(LifecycleTest, SceneThatOnDestroyedOpensDuringASceneSwitchIsClosedAgain) {
    const JsonData lamp = JsonData::Parse(R"({"children":[{"name":"lamp"}]})");
    Scenes& scenes = app.GetScenes();
    AddRecorder(scenes.Open("Old", lamp, SceneMode::Additive).Root(0), "lamp")->onDestroyed = OpenEmptyScene;

    EXPECT_EQ(scenes.Open("New", lamp, SceneMode::Single).RootCount(), 1u);
    EXPECT_EQ(scenes.ActiveScene().Name(), "New");
    EXPECT_EQ(scenes.LoadedScenes().size(), 2u);  // "New" and the PersistentScene(), which always exists
}

TEST_F(LifecycleTest, ObjectCreatedDuringDestroyAllIsDestroyedToo) {
    Recorder* recorder = CreateRecorder("old");
    recorder->Owner().SurviveSceneLoads();  // so it's destroyed last
    recorder->onDestroyed = [](Recorder&) { CreateRecorder("new"); };
    Scenes::Get().DestroyAll();
    EXPECT_THAT(TakeRecord(), testing::Contains("new destroyed"));
}

// --- Frames

TEST_F(LifecycleTest, ErrorInOnFrameIsLoggedAndOtherComponentsStillRun) {
    int calls = 0;
    const auto count = [&](Recorder&) { ++calls; };
    CreateRecorder("before")->onFrame = count;
    CreateRecorder("bad")->onFrame = [](Recorder&) { throw std::runtime_error("out of tea"); };
    CreateRecorder("after")->onFrame = count;

    app.RunFrame();
    EXPECT_EQ(calls, 2);
    EXPECT_THAT(log, ElementsAre(AllOf(HasSubstr("\"bad\""), HasSubstr("out of tea"))));

    app.RunFrame();
    EXPECT_EQ(calls, 4);
    EXPECT_EQ(log.size(), 2u);
}

TEST_F(LifecycleTest, OnFrameCanDestroyAndCreateOtherComponents) {
    int calls = 0;
    const auto count = [&](Recorder&) { ++calls; };
    Recorder *first = CreateRecorder("first"), *second = CreateRecorder("second");
    second->onFrame = count;
    first->onFrame = [&](Recorder& self) {
        second->Owner().Destroy();
        for (int i = 0; i < 100; ++i) CreateRecorder("new")->onFrame = count;
        self.Remove();
    };

    // The second component is destroyed before its turn. The new ones get their first call in the next frame.
    app.RunFrame();
    EXPECT_EQ(calls, 0);
    app.RunFrame();
    EXPECT_EQ(calls, 100);
}

TEST_F(LifecycleTest, ComponentsStartInTheOrderOfTheirCreation) {
    Recorder* first = CreateRecorder("first");
    AddRecorder(first->Owner(), "second");
    first->onStarted = [](Recorder& self) { AddRecorder(self.Owner(), "third"); };
    // The first component is now enabled last, but still starts first.
    first->SetEnabled(false);
    first->SetEnabled(true);
    TakeRecord();

    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre("first started", "third created", "third enabled", "second started",
                                          "third started"));
}

}  // namespace engine::test
