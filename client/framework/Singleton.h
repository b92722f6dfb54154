#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// Base class for singletons that aren't components. The object is created on first use, on any thread, and
/// exists until the process ends.
template <typename T>
class Singleton {
public:
    static T& Instance() {
        std::lock_guard lock(s_lock);
        if (!s_instance) s_instance = new T;
        return *s_instance;
    }
    static bool IsInstanceValid() { return s_instance != nullptr; }

private:
    inline static T* s_instance = nullptr;
    inline static std::recursive_mutex s_lock;
};

namespace detail {

/// The current instance of a singleton that is a component.
struct SingletonPlace {
    engine::Ref<engine::Component> instance;
    /// The object on which an instance was last found. Creating an instance doesn't change this.
    engine::Ref<engine::SceneObject> lastOwner;

    /// Returns the current instance. If there is none, looks for one in the loaded scenes, and creates one if
    /// that finds nothing. `survives`: whether a new instance survives scene loads.
    template <typename T>
    engine::Maybe<T> Get(bool survives) {
        if (!instance) FindOrCreate<T>(survives);
        return ExistingInstance<T>();
    }
    template <typename T>
    engine::Maybe<T> ExistingInstance() const {
        return static_cast<T*>(instance.Get());
    }

private:
    /// Finds the instance in the loaded scenes, or creates it if there is none.
    template <typename T>
    void FindOrCreate(bool survives) {
        const auto isInstance = [](engine::Component& component) {
            return dynamic_cast<T*>(&component) != nullptr;
        };
        instance = Search(isInstance);
        if (instance) {
            lastOwner = &instance->Owner();
            return;
        }

        engine::SceneObject& owner = GetOrCreateObject(engine::TypeName<T>(), survives);
        const auto existing = owner.GetComponent<T>();
        // The new component may call its own Instance() while AddComponent() is still creating it. Search()
        // already finds it then, so no second one is created.
        instance = existing ? existing : owner.AddComponent<T>();
    }
    static engine::Component* Search(bool (*isInstance)(engine::Component&));
    engine::SceneObject& GetOrCreateObject(const std::string& typeName, bool survives);
};

}  // namespace detail

template <typename T, bool Survives>
class SceneSingleton : public engine::Component {
public:
    static engine::Maybe<T> Instance() { return s_place.template Get<T>(Survives); }
    /// Returns the current instance, but never creates one. Null before the first use and after the instance
    /// was destroyed. Use this to unsubscribe or clean up.
    static engine::Maybe<T> ExistingInstance() { return s_place.template ExistingInstance<T>(); }
    /// Returns whether an instance was set and not forgotten by Destroy(). Doesn't check whether the instance
    /// still exists.
    static bool IsInstanceValid() { return s_place.instance.WasSet(); }

    /// Makes the singleton forget this component, if it's the current instance. Doesn't destroy anything.
    void Destroy() {
        if (s_place.instance == this) s_place.instance = nullptr;
        if (s_place.lastOwner == &Owner()) s_place.lastOwner = nullptr;
    }

    void OnDestroyed() override { Destroy(); }

    BOOST_DESCRIBE_CLASS(SceneSingleton, (engine::Component), (), (), ())

private:
    inline static detail::SingletonPlace s_place;
};

/// Base class for components of which there is only one. Instance() finds the component in the loaded scenes.
/// If there is none, it creates one on a new object, which is named "(singleton) " and the type's name, and
/// is destroyed with its scene. Main thread only.
///
/// A class that overrides OnDestroyed() must call Destroy() there.
template <typename T>
class Singleton2 : public SceneSingleton<T, false> {
    using Base = SceneSingleton<T, false>;
    BOOST_DESCRIBE_CLASS(Singleton2, (Base), (), (), ())
};

/// Like Singleton2, but an object that Instance() creates survives scene loads. A component that was found in
/// a scene is still destroyed with that scene.
template <typename T>
class SingletonDontDestroy : public SceneSingleton<T, true> {
    using Base = SceneSingleton<T, true>;
    BOOST_DESCRIBE_CLASS(SingletonDontDestroy, (Base), (), (), ())
};

}  // namespace Telvo::VR
