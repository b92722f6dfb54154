#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// The one plain object of a kind, made on first use from any thread and kept until the process ends.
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

/// Where a scene singleton lives or will live.
struct SingletonPlace {
    engine::Ref<engine::Component> instance;
    engine::Ref<engine::SceneObject> object;

    /// The one that is known, else one of the loaded scenes, else a new one.
    template <typename T>
    engine::Maybe<T> Get(bool survives) {
        if (!instance) Fetch<T>(survives);
        return Existing<T>();
    }
    template <typename T>
    engine::Maybe<T> Existing() const {
        return static_cast<T*>(instance.Get());
    }

private:
    template <typename T>
    void Fetch(bool survives) {
        instance =
            Search([](engine::Component& component) { return dynamic_cast<T*>(&component) != nullptr; });
        if (instance) {
            object = &instance->Owner();
            return;
        }
        engine::SceneObject& place = Prepare(engine::TypeName<T>(), survives);
        // The new component may ask for its own instance while it is created.
        const auto found = place.GetComponent<T>();
        instance = found ? found : place.AddComponent<T>();
    }
    /// An active component of the kind in the loaded scenes, else an inactive one, else none.
    static engine::Component* Search(bool (*isOne)(engine::Component&));
    /// The object for a new one: that of the last one while it still exists.
    engine::SceneObject& Prepare(const std::string& typeName, bool survives);
};

}  // namespace detail

template <typename T, bool Survives>
class SceneSingleton : public engine::Component {
public:
    static engine::Maybe<T> Instance() { return s_place.template Get<T>(Survives); }
    /// None before anybody needed it, and when it is gone: for those that take their leave.
    static engine::Maybe<T> Existing() { return s_place.template Existing<T>(); }
    /// A plain question whether it is set: an instance whose object was destroyed counts until it was
    /// forgotten.
    static bool IsInstanceValid() { return s_place.instance.WasSet(); }

    /// Forgets the singleton, when this is the one; destroys nothing.
    void Destroy() {
        if (s_place.instance == this) s_place.instance = nullptr;
        if (s_place.object == &Owner()) s_place.object = nullptr;
    }

    void OnDestroyed() override { Destroy(); }

    BOOST_DESCRIBE_CLASS(SceneSingleton, (engine::Component), (), (), ())

private:
    inline static detail::SingletonPlace s_place;
};

/// The one component of a kind: the active one of the loaded scenes, or one on an object of its own, named
/// "(singleton) " and the type, that is made on first access and goes with its scene. Main thread only.
///
/// A class that handles its own destruction calls Destroy() there.
template <typename T>
class Singleton2 : public SceneSingleton<T, false> {
    using Base = SceneSingleton<T, false>;
    BOOST_DESCRIBE_CLASS(Singleton2, (Base), (), (), ())
};

/// The same, but the object that it makes survives scene loads; one that is found stays as it is.
template <typename T>
class SingletonDontDestroy : public SceneSingleton<T, true> {
    using Base = SceneSingleton<T, true>;
    BOOST_DESCRIBE_CLASS(SingletonDontDestroy, (Base), (), (), ())
};

}  // namespace Telvo::VR
