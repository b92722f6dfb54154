#pragma once

#include <cstring>
#include <deque>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/base/Quaternion.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// One thing of a scene object that clips can turn, as up to four numbers.
///
/// "position", "rotation" and "scale" are there from the start. Who brings more registers them with the
/// functions that read and write them:
///
///     AnimatedValue::Register<&CanvasGroup::Alpha, &CanvasGroup::SetAlpha>("opacity");
///
/// Several components may have a value of one name; the one registered last counts where an object has both.
class AnimatedValue {
public:
    template <auto Get, auto Set>
    static void Register(std::string_view name) {
        Add(Make<Get, Set>(name));
    }
    /// None when the object has no such value; else `holder` is the component that has it.
    static const AnimatedValue* Of(SceneObject& object, std::string_view name, Component*& holder);

    Vector4 (*read)(const Component&);
    /// Touches nothing when the value is there already, so that what stands still costs no drawing.
    void (*write)(Component&, const Vector4&);
    /// Two rows of numbers with opposite signs mean the same.
    bool turns;

private:
    std::string m_name;
    Component* (*m_find)(SceneObject&);

    template <auto Get, auto Set>
    static AnimatedValue Make(std::string_view name);
    /// The latest first. Animators point at the entries.
    static std::deque<AnimatedValue>& All();
    static void Add(AnimatedValue value);

    template <typename C, typename T>
    static std::type_identity<C> HolderOf(void (C::*)(T));
    template <typename C, typename T>
    static std::remove_cvref_t<T> TypeOf(void (C::*)(T));

    template <typename T>
    static Vector4 Pack(const T& value) {
        static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(Vector4));
        Vector4 numbers;
        std::memcpy(static_cast<void*>(&numbers), &value, sizeof(T));
        return numbers;
    }
    template <typename T>
    static T Unpack(const Vector4& numbers) {
        T value;
        std::memcpy(static_cast<void*>(&value), &numbers, sizeof(T));
        if constexpr (std::is_same_v<T, Quaternion>) value = value.Normalised();
        return value;
    }
};

template <auto Get, auto Set>
AnimatedValue AnimatedValue::Make(std::string_view name) {
    using Holder = typename decltype(HolderOf(Set))::type;
    using Type = decltype(TypeOf(Set));
    AnimatedValue value;
    value.read = [](const Component& holder) {
        return Pack<Type>((static_cast<const Holder&>(holder).*Get)());
    };
    value.write = [](Component& holder, const Vector4& numbers) {
        auto& object = static_cast<Holder&>(holder);
        const Type next = Unpack<Type>(numbers);
        if (!(Type((object.*Get)()) == next)) (object.*Set)(next);
    };
    value.turns = std::is_same_v<Type, Quaternion>;
    value.m_name = name;
    value.m_find = [](SceneObject& object) -> Component* { return object.GetComponent<Holder>(); };
    return value;
}

}  // namespace engine
