#include "client/framework/Loom.h"

#include <chrono>
#include <thread>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::VR {

engine::Ref<Loom> Loom::_current;
std::atomic<int> Loom::numThreads{0};

Loom* Loom::Current() {
    Initialize();
    return _current.Get();
}

void Loom::Initialize() {
    if (_current || !engine::Application::Exists() || !engine::Application::Get().Playing()) return;
    engine::SceneObject* object = engine::SceneObject::Create("Loom");
    object->AddComponent<Loom>();
    object->SurviveSceneLoads();
}

void Loom::QueueOnMainThread(std::function<void()> action, float time) {
    if (engine::Application::Exists()) engine::MainThreadQueue::Get().Queue(std::move(action), time);
}

void Loom::RunAsync(std::function<void()> a) {
    // Counting before the test keeps racing callers within the limit.
    while (numThreads.fetch_add(1) >= maxThreads) {
        --numThreads;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    std::thread([action = std::move(a)] {
        engine::Guarded("Loom.RunAsync", action);
        --numThreads;
    }).detach();
}

}  // namespace Telvo::VR
