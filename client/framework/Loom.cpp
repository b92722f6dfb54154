#include "client/framework/Loom.h"

#include "engine/scene/Application.h"

namespace Telvo::VR {

engine::Ref<Loom> Loom::_current;

engine::Maybe<Loom> Loom::Current() {
    Initialize();
    return _current.Get();
}

void Loom::Initialize() {
    if (_current) return;
    const bool isRunning = engine::Application::Exists() && engine::Application::Get().IsRunning();
    if (!isRunning) return;

    // The new component stores itself in `_current`, see OnCreated().
    engine::SceneObject* object = engine::SceneObject::Create("Loom");
    object->AddComponent<Loom>();
    object->SurviveSceneLoads();
}

void Loom::QueueOnMainThread(std::function<void()> action, float time) {
    engine::MainThreadQueue::Get().Queue(std::move(action), time);
}

}  // namespace Telvo::VR
