#include <algorithm>
#include <limits>

#include "bench/Benchmark.h"
#include "client/core/GlobalData.h"
#include "client/facade/Assembly.h"
#include "client/facade/ClientManager.h"
#include "client/facade/scripts/XRBehaviour.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/script/ModuleTable.h"

// Compares scripts that a scene attaches by class name with scripts that are added directly. Also compares
// events that reach scripts through the facade, their interface to the client, with events that are posted
// directly.

namespace {

using namespace Telvo;
using engine::SceneObject;

/// A script that counts frames and events.
class Counter : public VR::Vask::XRBehaviour {
public:
    int frames = 0, events = 0;

    void OnFrame() override { ++frames; }
    void Hear(const engine::Message& message) {
        const auto event = message.payload.GetShared<VR::Vask::ClientManager::CoreEvent>();
        events += event->type == "LoginSuccessed";
    }

    BOOST_DESCRIBE_CLASS(Counter, (VR::Vask::XRBehaviour), (), (), ())
};

/// An assets manager that returns Counter for every class name, as if a downloaded module contained it.
class Classes : public APPFramework::Impl::InternalAssetsManager {
public:
    const engine::ScriptType* GetHotfixType(const std::string&) const override { return &m_type; }

private:
    const engine::ScriptType m_type = engine::ScriptType::Of<Counter>();
};
/// Makes `Classes` the client's assets manager.
class ClassesFetcher
    : public APPFramework::Core::CachedServiceFetcher<APPFramework::Protocol::IInternalAssetsManager> {
public:
    static APPFramework::Core::ServiceProviderAttribute Provider() { return {"InternalAssets", "Manager"}; }

protected:
    std::shared_ptr<Interface> CreateService() override { return std::make_shared<Classes>(); }
};

/// Compares frames with scripts that a scene attaches by class name and frames with scripts that are added
/// directly.
const bench::Benchmark scripts("scripts", [] {
    constexpr int Count = 10'000, Frames = 100;
    engine::Logger::Shared().SetFilter(engine::Severity::Error);
    engine::Application app;
    app.clock.SetManual();
    VR::Vask::RegisterFacadeTypes();
    APPFramework::ServiceManager::ClearService();
    APPFramework::ServiceManager::RegisterService(std::make_shared<ClassesFetcher>());

    /// Objects with the same kind of scripts, and the best time of `Frames` frames while only they are
    /// active.
    struct Group {
        SceneObject* root;
        double best = std::numeric_limits<double>::max();
    };
    Group named{SceneObject::Create("named")}, added{SceneObject::Create("added")};
    for (int i = 0; i < Count; ++i) {
        // The script is created when the object becomes active, so set the name of its class before.
        SceneObject* object = SceneObject::Create("object", named.root);
        object->SetActive(false);
        object->AddComponent<VR::Vask::XRBehaviourOrbix>()->scriptClassName = "Hotfix.Counter";
        object->SetActive(true);
        // Create the objects of both groups alternately, so that they are equally scattered in memory.
        // Otherwise, the first group would fill the gaps that earlier benchmarks have left.
        SceneObject::Create("object", added.root)->AddComponent<Counter>();
    }
    added.root->SetActive(false);
    named.root->SetActive(false);
    for (int round = 0; round < 40; ++round) {
        for (Group* group : {&named, &added}) {
            group->root->SetActive(true);
            app.RunFrame();  // not measured: runs what scripts do only once
            group->best = std::min(group->best, bench::SecondsFor([&] {
                                       for (int i = 0; i < Frames; ++i) app.RunFrame();
                                   }));
            group->root->SetActive(false);
        }
    }
    if (named.root->GetComponentsBelow<Counter>(/*withInactive=*/true).size() != Count)
        throw std::logic_error("Some scripts are missing");
    bench::Report("scripts-by-name", named.best / added.best, 1.2);
    APPFramework::ServiceManager::ClearService();
});

/// Compares events that reach scripts through the facade with events that are posted directly.
const bench::Benchmark events("script-events", [] {
    constexpr int Scripts = 100, Posts = 1000;
    namespace Core = Zuzi::QEL::MetaCore;
    engine::Application app;
    const std::string topic = ToString(VR::Vask::Internal::Message::Type::InternalCoreEvent);
    for (int i = 0; i < Scripts; ++i) {
        Counter* script = SceneObject::Create("object")->AddComponent<Counter>();
        app.bus.Subscribe(topic, {script, &Counter::Hear}, engine::Immediately);
    }
    VR::Vask::ClientManager::AddCompatibilityListener();
    const auto record = std::make_shared<VR::Vask::ClientManager::CoreEvent>();
    record->type = "LoginSuccessed";
    bench::Compare(
        "core-event-to-scripts", 1.5,
        [] {
            for (int i = 0; i < Posts; ++i) Core::GlobalData::SendCoreEvent("LoginSuccessed", {}, false);
        },
        [&] {
            for (int i = 0; i < Posts; ++i) app.bus.Post(topic, record);
        });
    VR::Vask::ClientManager::RemoveCompatibilityListener();
});

}  // namespace
