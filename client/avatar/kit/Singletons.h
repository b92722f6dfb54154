#pragma once

#include <memory>
#include <type_traits>

#include "engine/scene/SceneObject.h"

// The singleton classes of the namespace LOM::Ivra. Don't confuse them with those in
// client/framework/Singleton.h.

namespace LOM::Ivra {

template <typename T>
class Singleton {};

/// Base class for singletons, which are created on first use and never destroyed. Main thread only.
///
///     class Palette : public InnerClassSingleton<Palette> {
///         friend InnerClassSingleton;
///         Palette() = default;
///     };
template <typename T>
class InnerClassSingleton : public Singleton<T> {
public:
    static T& GetInstance() {
        static_assert(!std::is_default_constructible_v<T>, "Singleton cannot have Public Constructor()!");
        static T& instance = *new T;
        return instance;
    }
};

/// Base class for components of which only one may exist. A second one removes itself, but not its object.
template <typename T>
class MonoSingleton : public engine::Component {
public:
    /// Returns the component, or null if there is none.
    static engine::Maybe<T> Instance() { return static_cast<T*>(s_instance.Get()); }

    void OnCreated() override {
        if (s_instance)
            Remove();  // only this component, not its object
        else
            s_instance = this;
    }

    BOOST_DESCRIBE_CLASS(MonoSingleton, (engine::Component), (), (), ())

private:
    inline static engine::Ref<MonoSingleton> s_instance;
};

}  // namespace LOM::Ivra
