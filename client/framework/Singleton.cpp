#include "client/framework/Singleton.h"

#include "engine/scene/Scenes.h"

namespace Telvo::VR::detail {

engine::Component* SingletonPlace::Search(bool (*isOne)(engine::Component&)) {
    engine::Component* active = nullptr;
    engine::Component* inactive = nullptr;
    engine::Scenes::Get().Walk(true, [&](engine::SceneObject& object) {
        engine::Component*& place = object.ActiveInHierarchy() ? active : inactive;
        if (place) return;
        for (engine::Component* component : object.Components()) {
            if (!place && isOne(*component)) place = component;
        }
    });
    return active ? active : inactive;
}

engine::SceneObject& SingletonPlace::GetOrCreateObject(const std::string& typeName, bool survives) {
    const std::string name = "(singleton) " + typeName;
    if (!object) {
        engine::SceneObject& made = *engine::SceneObject::Create(name);
        if (survives) made.SurviveSceneLoads();
        return made;
    }
    object->SetName(name);
    return *object;
}

}  // namespace Telvo::VR::detail
