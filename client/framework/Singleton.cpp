#include "client/framework/Singleton.h"

#include "engine/scene/Scenes.h"

namespace Telvo::VR::detail {

engine::Component* SingletonPlace::Search(bool (*isInstance)(engine::Component&)) {
    engine::Component* firstOnActive = nullptr;
    engine::Component* firstOnInactive = nullptr;
    const auto searchObject = [&](engine::SceneObject& object) {
        engine::Component*& first = object.ActiveInHierarchy() ? firstOnActive : firstOnInactive;
        if (first) return;
        for (engine::Component* component : object.Components()) {
            if (isInstance(*component)) {
                first = component;
                return;
            }
        }
    };
    engine::Scenes::Get().Walk(/*withInactive=*/true, searchObject);
    return firstOnActive ? firstOnActive : firstOnInactive;
}

engine::SceneObject& SingletonPlace::GetOrCreateObject(const std::string& typeName, bool survives) {
    const std::string name = "(singleton) " + typeName;
    // `object` is where the last instance was found. Use it again if it still exists.
    if (object) {
        object->SetName(name);
        return *object;
    }

    engine::SceneObject& created = *engine::SceneObject::Create(name);
    if (survives) created.SurviveSceneLoads();
    return created;
}

}  // namespace Telvo::VR::detail
