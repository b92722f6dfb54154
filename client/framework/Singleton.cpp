#include "client/framework/Singleton.h"

#include "engine/scene/Scenes.h"

namespace Telvo::VR::detail {

/// Returns the first component in the loaded scenes for which `isInstance` returns true, or null. Prefers
/// components on active objects.
engine::Component* SingletonPlace::Search(bool (*isInstance)(engine::Component&)) {
    engine::Component* firstOnActive = nullptr;
    engine::Component* firstOnInactive = nullptr;
    const auto searchObject = [&](engine::SceneObject& object) {
        // Remember only the first match on an active object, and the first one on an inactive object.
        engine::Component*& firstMatch = object.ActiveInHierarchy() ? firstOnActive : firstOnInactive;
        if (firstMatch) return;
        for (engine::Component* component : object.Components()) {
            if (isInstance(*component)) {
                firstMatch = component;
                return;
            }
        }
    };
    engine::Scenes::Get().Walk(/*withInactive=*/true, searchObject);
    return firstOnActive ? firstOnActive : firstOnInactive;
}

/// Returns the object to which the new instance will be added, and names it after the singleton's class.
/// `survives`: whether a new object survives scene loads.
engine::SceneObject& SingletonPlace::GetOrCreateObject(const std::string& typeName, bool survives) {
    const std::string name = "(singleton) " + typeName;
    // If the object of the last instance still exists, use it again.
    if (lastOwner) {
        lastOwner->SetName(name);
        return *lastOwner;
    }

    engine::SceneObject& created = *engine::SceneObject::Create(name);
    if (survives) created.SurviveSceneLoads();
    return created;
}

}  // namespace Telvo::VR::detail
