#pragma once

#include <memory>
#include <type_traits>

#include "engine/scene/SceneObject.h"

// The figure kit's own bases; the application framework has others of the same names.

namespace LOM::Ivra {

template <typename T>
class Singleton {};

/// The one object of a kind, made on first use and kept until the process ends. Main thread only.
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

/// The one component of a kind: a second one takes itself away again. Its object stays.
template <typename T>
class MonoSingleton : public engine::Component {
public:
    /// None once it was destroyed.
    static engine::Maybe<T> Instance() { return static_cast<T*>(s_instance.Get()); }

    void OnCreated() override {
        if (s_instance)
            Remove();
        else
            s_instance = this;
    }

    BOOST_DESCRIBE_CLASS(MonoSingleton, (engine::Component), (), (), ())

private:
    inline static engine::Ref<MonoSingleton> s_instance;
};

}  // namespace LOM::Ivra
