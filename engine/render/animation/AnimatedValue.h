#pragma once

#include <cstring>
#include <deque>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/base/Quaternion.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// A property of scene objects that animation clips can change, handled as up to four numbers.
///
/// "position", "rotation" and "scale" are built in. Register others with their getter and setter:
///
///     AnimatedValue::Register<&CanvasGroup::Alpha, &CanvasGroup::SetAlpha>("opacity");
///
/// Several component classes may register the same name. If an object has more than one of these components,
/// the class that was registered last is used.
class AnimatedValue {
public:
    template <auto Get, auto Set>
    static void Register(std::string_view name) {
        Add(Make<Get, Set>(name));
    }
    /// Finds the value called `name` of `object`, and sets `holder` to the component that has it. Returns
    /// null if the object has no such value.
    static const AnimatedValue* Find(SceneObject& object, std::string_view name, Component*& holder);

    Vector4 (*read)(const Component&);
    /// Calls the setter only if the value differs, so that objects at rest cause no redraw.
    void (*write)(Component&, const Vector4&);
    /// True for rotations. A quaternion and its negative are the same rotation, so blending first has to
    /// negate one of two quaternions that point in opposite directions.
    bool isRotation;

private:
    std::string m_name;
    /// Returns the object's component that has this value; null if there is none.
    Component* (*m_findHolder)(SceneObject&);

    template <auto Get, auto Set>
    static AnimatedValue Make(std::string_view name);
    /// All registered values, the latest first. Animators keep pointers to the entries, so the container must
    /// never move them.
    static std::deque<AnimatedValue>& All();
    static void Add(AnimatedValue value);

    // The next two functions are only declared: Make() uses their return types to find out a setter's
    // component class and the type of its value.
    template <typename C, typename T>
    static std::type_identity<C> HolderOf(void (C::*)(T));
    template <typename C, typename T>
    static std::remove_cvref_t<T> TypeOf(void (C::*)(T));

    /// Stores a value, such as a float or a Vector3, as four numbers.
    template <typename T>
    static Vector4 Pack(const T& value) {
        static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(Vector4));
        Vector4 numbers;
        std::memcpy(static_cast<void*>(&numbers), &value, sizeof(T));
        return numbers;
    }
    /// Returns the value that the numbers stand for. Normalises quaternions, since blending changes their
    /// length.
    template <typename T>
    static T Unpack(const Vector4& numbers) {
        T value;
        std::memcpy(static_cast<void*>(&value), &numbers, sizeof(T));
        if constexpr (std::is_same_v<T, Quaternion>) value = value.Normalised();
        return value;
    }
};

/// Makes a value from the getter and setter of a component class.
template <auto Get, auto Set>
AnimatedValue AnimatedValue::Make(std::string_view name) {
    using Holder = typename decltype(HolderOf(Set))::type;
    using Type = decltype(TypeOf(Set));
    AnimatedValue value;
    value.read = [](const Component& holder) {
        return Pack<Type>((static_cast<const Holder&>(holder).*Get)());
    };
    value.write = [](Component& holder, const Vector4& numbers) {
        auto& component = static_cast<Holder&>(holder);
        const Type next = Unpack<Type>(numbers);
        const Type current = (component.*Get)();
        // Unchanged objects mustn't cause a redraw.
        const bool isUnchanged = current == next;
        if (!isUnchanged) (component.*Set)(next);
    };
    value.isRotation = std::is_same_v<Type, Quaternion>;
    value.m_name = name;
    value.m_findHolder = [](SceneObject& object) -> Component* { return object.GetComponent<Holder>(); };
    return value;
}

}  // namespace engine
