#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

using LifecycleTest = SceneTest;

TEST_F(LifecycleTest, ComponentsGetTheirCallbacksInOrderFromParentToChild) {
    SceneObject* parent = CreateInactive("parent");
    Add(*parent, "a");
    Add(*parent, "b")->SetEnabled(false);
    SceneObject* child = SceneObject::Create("child", parent);
    Add(*child, "c");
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
    // A component of the engine, which uses the callbacks that are reserved for the engine.
    struct Part : Component {
        void OnPrepare() override { Record().push_back("prepare"); }
        void OnJoin() override { Record().push_back("join"); }
        void OnLeave() override { Record().push_back("leave"); }
    };
    struct Special : Part {
        void OnCreated() override { Record().push_back("created"); }
        void OnEnabled() override { Record().push_back("enabled"); }
        void OnDisabled() override { Record().push_back("disabled"); }
    };
    SceneObject::Create("object")->AddComponent<Special>()->Owner().Destroy();
    EXPECT_THAT(TakeRecord(), ElementsAre("prepare", "created", "join", "enabled", "disabled", "leave"));
}

TEST_F(LifecycleTest, AddedComponentIsCreatedAtOnceButOnlyStartsInAFrame) {
    SceneObject* object = SceneObject::Create("object");
    object->AddComponent<Recorder>();
    EXPECT_THAT(TakeRecord(), ElementsAre(" created", " enabled"));  // the recorder has no name yet

    // The object isn't active in any frame, so its component never starts.
    object->SetActive(false);
    object->SetActive(true);
    object->SetActive(false);
    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre(" disabled", " enabled", " disabled"));
}

TEST_F(LifecycleTest, ComponentCanDeactivateItsObjectWhileItIsCreated) {
    // Some components switch their object off in OnCreated(), to set up another component before it's
    // enabled. This must also work while a template is being instantiated.
    SceneObject* source = CreateInactive("source");
    Add(*source, "host");
    Add(*source, "sibling");
    Add(*SceneObject::Create("child", source), "child");
    source->GetComponent<Recorder>()->onCreated = [](Recorder& host) {
        host.Owner().SetActive(false);
        Add(host.Owner(), "guest");
        host.Owner().SetActive(true);
    };

    source->SetActive(true);
    EXPECT_THAT(TakeRecord(),
                ElementsAre("host created", "sibling created", "guest created", "child created",
                            "sibling enabled", "guest enabled", "child enabled", "host enabled"));
    app.RunFrame();
    EXPECT_THAT(TakeRecord(),
                ElementsAre("host started", "sibling started", "guest started", "child started"));
}

// --- Destruction

TEST_F(LifecycleTest, ReferencesAreValidUntilTheLastOnDestroyedHasRun) {
    SceneObject* object = SceneObject::Create("object");
    const Ref<Recorder> first = Add(*object, "first"), last = Add(*object, "last");
    const Ref<SceneObject> owner = object;
    bool hasRun = false;
    first->onDestroyed = [&](Recorder& self) {
        EXPECT_TRUE(last);
        EXPECT_TRUE(self.Owner().GetComponent<Recorder>() == first.Get());
        self.Owner().Destroy();  // does nothing, because the object is being destroyed already
        hasRun = true;
    };

    object->Destroy();
    EXPECT_TRUE(hasRun);
    EXPECT_FALSE(first);
    EXPECT_FALSE(last);
    EXPECT_FALSE(owner);
    EXPECT_TRUE(first.WasSet());
    EXPECT_EQ(app.GetScenes().FindFirst<Recorder>(true), nullptr);

    // The frame frees the memory of destroyed objects.
    app.RunFrame();
    EXPECT_FALSE(first);
}

TEST_F(LifecycleTest, OnDisabledCanDestroyTheParentObject) {
    SceneObject *window = SceneObject::Create("window"), *button = SceneObject::Create("button", window);
    Add(*button, "button")->onDisabled = [&](Recorder&) { window->Destroy(); };
    button->Destroy();
    app.RunFrame();
    EXPECT_EQ(app.GetScenes().FindFirst<Transform>(true), nullptr);
}

TEST_F(LifecycleTest, RemovedComponentCanDestroyItsObjectInItsLastCallbacks) {
    for (const auto callback : {&Recorder::onDisabled, &Recorder::onDestroyed}) {
        const auto removed = Add(*SceneObject::Create("object"), "removed");
        removed->*callback = [](Recorder& self) { self.Owner().Destroy(); };
        removed->Remove();
    }
    app.RunFrame();
    EXPECT_EQ(app.GetScenes().FindFirst<Transform>(true), nullptr);
}

/// Opens an empty scene in place of all others.
void OpenNextScene(Recorder&) { Scenes::Get().Open("Next", JsonData::Object(), SceneMode::Single); }

TEST_F(LifecycleTest, OnDestroyedCanOpenAnotherScene) {
    SceneObject* root = SceneObject::Create("root");
    Add(*root, "root")->onDestroyed = OpenNextScene;
    root->Destroy();
    app.RunFrame();
    EXPECT_EQ(app.GetScenes().ActiveScene().Name(), "Next");
    EXPECT_EQ(app.GetScenes().FindFirst<Transform>(true), nullptr);
}

TEST_F(LifecycleTest, SceneOpenedWhileAnotherOneIsLoadingIsReplacedByIt) {
    const JsonData lamp = JsonData::Parse(R"({"children":[{"name":"lamp"}]})");
    Scenes& scenes = app.GetScenes();
    Add(scenes.Open("More", lamp, SceneMode::Additive).Root(0), "lamp")->onDestroyed = OpenNextScene;

    // Opening "Last" destroys the lamp, which opens "Next".
    EXPECT_EQ(scenes.Open("Last", lamp, SceneMode::Single).RootCount(), 1u);
    // Only "Last" is left, and the scene for objects that survive scene loads.
    EXPECT_EQ(scenes.LoadedScenes().size(), 2u);
}

TEST_F(LifecycleTest, ObjectCreatedDuringDestroyAllIsDestroyedToo) {
    SceneObject* kept = SceneObject::Create("kept");
    kept->SurviveSceneLoads();
    Add(*kept, "kept")->onDestroyed = [](Recorder&) { Add(*SceneObject::Create("last"), "last"); };
    TakeRecord();
    Scenes::Get().DestroyAll();
    EXPECT_THAT(TakeRecord(), testing::Contains("last destroyed"));
}

// --- Frames

TEST_F(LifecycleTest, ErrorInOnFrameIsLoggedAndOtherComponentsStillRun) {
    int frames = 0;
    for (const char* name : {"good", "bad", "better"}) {
        Recorder* recorder = Add(*SceneObject::Create(name), name);
        recorder->onFrame = [&frames, bad = std::string(name) == "bad"](Recorder&) {
            if (bad) throw std::runtime_error("out of tea");
            ++frames;
        };
    }

    // Two components count two frames each. The third one fails in both.
    app.RunFrame();
    app.RunFrame();
    EXPECT_EQ(frames, 4);
    ASSERT_EQ(log.size(), 2u);
    EXPECT_THAT(log[0], HasSubstr("\"bad\""));
    EXPECT_THAT(log[0], HasSubstr("out of tea"));
}

TEST_F(LifecycleTest, OnFrameCanDestroyAndCreateOtherComponents) {
    int calls = 0;
    Recorder* recorder = Add(*SceneObject::Create("a"), "a");
    const Ref<Recorder> other = Add(*SceneObject::Create("b"), "b");
    other->onFrame = [&](Recorder&) { ++calls; };
    recorder->onFrame = [&](Recorder& self) {
        if (other) other->Owner().Destroy();
        for (int i = 0; i < 100; ++i)
            Add(*SceneObject::Create("new"), "new")->onFrame = [&](Recorder&) { ++calls; };
        self.Remove();
    };

    // The other component is destroyed before its turn. The new ones get their first call in the next frame.
    app.RunFrame();
    EXPECT_EQ(calls, 0);
    app.RunFrame();
    EXPECT_EQ(calls, 100);
}

TEST_F(LifecycleTest, ComponentsStartInTheOrderOfTheirCreation) {
    // The first component is enabled last, but still starts first.
    Recorder* first = Add(*SceneObject::Create("object"), "first");
    Add(first->Owner(), "second");
    first->SetEnabled(false);
    first->SetEnabled(true);
    TakeRecord();

    // A component that is added meanwhile starts in the same frame. It gets its name after it was enabled.
    first->onStarted = [](Recorder& self) { Add(self.Owner(), "late"); };
    app.RunFrame();
    EXPECT_THAT(TakeRecord(),
                ElementsAre("first started", " created", " enabled", "second started", "late started"));
}

}  // namespace engine::test
