#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

using LifecycleTest = SceneTest;

TEST_F(LifecycleTest, CallbacksComeInTheirOrder) {
    SceneObject* parent = CreateInactive("parent");
    Add(*parent, "a");
    Add(*parent, "b")->SetEnabled(false);
    SceneObject* child = SceneObject::Create("child", parent);
    Add(*child, "c");
    EXPECT_THAT(TakeRecord(), ElementsAre());

    parent->SetActive(true);
    EXPECT_THAT(TakeRecord(), ElementsAre("a created", "b created", "c created", "a enabled", "c enabled"));
    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre("a started", "c started"));

    child->SetActive(false);
    child->SetActive(true);
    app.RunFrame();
    EXPECT_THAT(TakeRecord(), ElementsAre("c disabled", "c enabled"));

    parent->Destroy();
    EXPECT_THAT(TakeRecord(),
                ElementsAre("a disabled", "c disabled", "a destroyed", "b destroyed", "c destroyed"));
}

TEST_F(LifecycleTest, WhatAnEngineComponentDoesNeedsNoCallOfABase) {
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

TEST_F(LifecycleTest, AddingToAnActiveObjectCreatesInsideTheCall) {
    SceneObject* object = SceneObject::Create("object");
    object->AddComponent<Recorder>();
    EXPECT_THAT(TakeRecord(), ElementsAre(" created", " enabled"));
    object->SetActive(false);
    object->SetActive(true);
    object->SetActive(false);
    app.RunFrame();
    // The object has never been active in a frame, so OnStarted() isn't called.
    EXPECT_THAT(TakeRecord(), ElementsAre(" disabled", " enabled", " disabled"));
}

TEST_F(LifecycleTest, AComponentMaySwitchItsObjectOffWhileItIsCreated) {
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

TEST_F(LifecycleTest, ReferencesReadUntilTheLastCallbackHasRun) {
    SceneObject* object = SceneObject::Create("object");
    const Ref<Recorder> first = Add(*object, "first"), last = Add(*object, "last");
    const Ref<SceneObject> owner = object;
    bool lastSeen = false, nested = false;
    first->onDestroyed = [&](Recorder& self) {
        lastSeen = last && self.Owner().GetComponent<Recorder>() == first.Get();
        self.Owner().Destroy();
        nested = true;
    };
    object->Destroy();
    EXPECT_TRUE(lastSeen && nested);
    EXPECT_FALSE(first);
    EXPECT_FALSE(last);
    EXPECT_FALSE(owner);
    EXPECT_TRUE(first.WasSet());
    EXPECT_EQ(app.GetScenes().FindFirst<Recorder>(true), nullptr);
    app.RunFrame();
    EXPECT_FALSE(first);
}

TEST_F(LifecycleTest, CallbacksOfADestructionMayDestroyMore) {
    SceneObject *window = SceneObject::Create("window"), *button = SceneObject::Create("button", window);
    Add(*button, "button")->onDisabled = [&](Recorder&) { window->Destroy(); };
    button->Destroy();
    for (const auto callback : {&Recorder::onDisabled, &Recorder::onDestroyed}) {
        const auto removed = Add(*SceneObject::Create("object"), "removed");
        removed->*callback = [](Recorder& self) { self.Owner().Destroy(); };
        removed->Remove();
    }
    const auto next = [](Recorder&) { Scenes::Get().Open("Next", JsonData::Object(), SceneMode::Single); };
    SceneObject* root = SceneObject::Create("root");
    Add(*root, "root")->onDestroyed = next;
    root->Destroy();
    app.RunFrame();
    Scenes& scenes = app.GetScenes();
    EXPECT_EQ(scenes.ActiveScene().Name(), "Next");
    EXPECT_EQ(scenes.FindFirst<Transform>(true), nullptr);
    const JsonData lamp = JsonData::Parse(R"({"children":[{"name":"lamp"}]})");
    Add(scenes.Open("More", lamp, SceneMode::Additive).Root(0), "lamp")->onDestroyed = next;
    EXPECT_EQ(scenes.Open("Last", lamp, SceneMode::Single).RootCount(), 1u);
    EXPECT_EQ(scenes.LoadedScenes().size(), 2u);
}

TEST_F(LifecycleTest, AnErrorEndsOnlyItsOwnCallback) {
    int frames = 0;
    for (const char* name : {"good", "bad", "better"}) {
        Recorder* recorder = Add(*SceneObject::Create(name), name);
        recorder->onFrame = [&frames, bad = std::string(name) == "bad"](Recorder&) {
            if (bad) throw std::runtime_error("out of tea");
            ++frames;
        };
    }
    app.RunFrame();
    app.RunFrame();
    EXPECT_EQ(frames, 4);
    ASSERT_EQ(log.size(), 2u);
    EXPECT_THAT(log[0], HasSubstr("\"bad\""));
    EXPECT_THAT(log[0], HasSubstr("out of tea"));
}

TEST_F(LifecycleTest, WhatIsMadeWhileAllEndsEndsToo) {
    SceneObject* kept = SceneObject::Create("kept");
    kept->SurviveSceneLoads();
    Add(*kept, "kept")->onDestroyed = [](Recorder&) { Add(*SceneObject::Create("last"), "last"); };
    TakeRecord();
    Scenes::Get().DestroyAll();
    EXPECT_THAT(TakeRecord(), testing::Contains("last destroyed"));
}

TEST_F(LifecycleTest, StepsMayChangeTheListThatRunsThem) {
    int steps = 0;
    Recorder* recorder = Add(*SceneObject::Create("a"), "a");
    const Ref<Recorder> other = Add(*SceneObject::Create("b"), "b");
    other->onFrame = [&](Recorder&) { ++steps; };
    recorder->onFrame = [&](Recorder& self) {
        if (other) other->Owner().Destroy();
        for (int i = 0; i < 100; ++i)
            Add(*SceneObject::Create("new"), "new")->onFrame = [&](Recorder&) { ++steps; };
        self.Remove();
    };
    app.RunFrame();
    EXPECT_EQ(steps, 0);
    app.RunFrame();
    EXPECT_EQ(steps, 100);
}

TEST_F(LifecycleTest, AStartMayComeInTheOrderOfCreation) {
    Recorder* first = Add(*SceneObject::Create("object"), "first");
    Add(first->Owner(), "second");
    first->SetEnabled(false);
    first->SetEnabled(true);
    first->GetComponent<Recorder>()->onStarted = [](Recorder& self) { Add(self.Owner(), "late"); };
    TakeRecord();
    app.RunFrame();
    EXPECT_THAT(TakeRecord(),
                ElementsAre("first started", " created", " enabled", "second started", "late started"));
}

}  // namespace engine::test
