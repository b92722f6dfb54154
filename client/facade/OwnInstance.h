#pragma once

#include "engine/scene/Scenes.h"

namespace Telvo::VR::Vask {

/// For a form of one of the client's singletons that scripts have for themselves: T::Instance() is the
/// scene's T or one made for it, and never the client's own.
template <typename T, typename ClientsKind>
class OwnInstance : public ClientsKind {
public:
    static engine::Maybe<T> Instance() {
        if (!s_instance) s_instance = engine::Scenes::Get().FindFirst<T>(true);
        if (!s_instance) {
            engine::SceneObject* object = engine::SceneObject::Create("(singleton) " + engine::TypeName<T>());
            s_instance = object->AddComponent<T>();
        }
        return s_instance.Get();
    }
    static engine::Maybe<T> Existing() { return s_instance.Get(); }
    static bool IsInstanceValid() { return s_instance.WasSet(); }

private:
    inline static engine::Ref<T> s_instance;
};

}  // namespace Telvo::VR::Vask
