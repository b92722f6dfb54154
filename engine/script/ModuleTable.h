#pragma once

#include <any>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/scene/FieldValues.h"
#include "engine/script/ScriptType.h"

// Include this file in script modules. A script module is a shared library that the client loads at run time.
// Module.cmake builds it. A complete module:
//
//     class Main {
//     public:
//         static void Start(int platform);
//         BOOST_DESCRIBE_CLASS(Main, (), (Start), (), ())
//     };
//
//     SCRIPT_MODULE("Tea", table) {
//         table.Add<Main>();
//         table.Add<Kettle>().Annotate("heat", Saved{});     // a component
//     }
//
// Clients load a module only if it was compiled with the same headers as the client; see InterfaceMark.cmake.

namespace engine {

/// The classes and services of a module. Filled once, when the module is loaded.
class ModuleTable {
public:
    explicit ModuleTable(std::string name) : name(std::move(name)) {}

    /// Adds a class with its described fields, functions and static functions. If it's a component, also
    /// registers its type, so that scene data can name it.
    template <typename T>
    ScriptType& Add() {
        types.push_back(std::make_unique<ScriptType>(ScriptType::Of<T>()));
        return *types.back();
    }

    const std::string name;
    std::vector<std::unique_ptr<ScriptType>> types;
    /// The module's service fetchers, in the order of registration. Through a fetcher, other code gets one of
    /// the module's services. The engine doesn't know the fetchers' type; the client's service registry does.
    std::vector<std::any> fetchers;
};

// --- How a class becomes a ScriptType

namespace detail {

template <typename T>
concept HasJsonForm = JsonReadable<T> && JsonWritable<T>;

/// Whether a member function is a getter: it has no parameters, and its result can be converted to JSON.
template <typename F>
struct IsGetterType : std::false_type {};
template <typename C, typename R>
struct IsGetterType<R (C::*)()> : std::bool_constant<HasJsonForm<std::remove_cvref_t<R>>> {};
template <typename C, typename R>
struct IsGetterType<R (C::*)() const> : std::bool_constant<HasJsonForm<std::remove_cvref_t<R>>> {};
template <typename F>
constexpr bool IsGetter = IsGetterType<F>::value;

template <typename R, typename... Args>
constexpr size_t CountArguments(R (*)(Args...)) {
    static_assert(sizeof...(Args) <= 2 && (std::is_same_v<Args, int> && ...),
                  "Static operations take up to two int");
    return sizeof...(Args);
}

/// The public member functions that a class and its base classes describe.
template <typename T>
using PublicFunctions =
    boost::describe::describe_members<T, boost::describe::mod_public | boost::describe::mod_function |
                                             boost::describe::mod_inherited>;

}  // namespace detail

/// Describes the class T. Code that knows only its name can create T if it's a component or a ScriptObject.
template <typename T>
ScriptType ScriptType::Of() {
    ScriptType type;
    type.m_name = TypeName<T>();
    if constexpr (std::is_base_of_v<engine::Component, T>) {
        type.m_component = &ComponentType::Register<T>();
    } else if constexpr (std::is_base_of_v<ScriptObject, T> && std::is_default_constructible_v<T>) {
        type.m_make = []() -> std::shared_ptr<ScriptObject> { return std::make_shared<T>(); };
    }

    type.AddProperties<T>();
    type.AddFields<T>();
    type.AddOperations<T>();
    type.AddStaticOperations<T>();
    return type;
}

/// Adds a property for each getter, such as Heat(), that has a setter of the matching name, such as
/// SetHeat().
template <typename T>
void ScriptType::AddProperties() {
    using boost::mp11::mp_for_each;
    using Functions = detail::PublicFunctions<T>;

    mp_for_each<Functions>([&](auto getter) {
        using Getter = decltype(getter);
        if constexpr (detail::IsGetter<std::remove_const_t<decltype(Getter::pointer)>>) {
            mp_for_each<Functions>([&](auto setter) {
                using Setter = decltype(setter);
                const bool isMatching = std::string_view(Setter::name) == std::string("Set") + Getter::name;
                if (isMatching) m_members.push_back(MakeProperty<T, Getter, Setter>());
            });
        }
    });
}

/// Returns the property that a getter and a setter form. Both types come from Boost.Describe.
template <typename T, typename Getter, typename Setter>
ScriptType::Member ScriptType::MakeProperty() {
    Member member{.name = Getter::name, .property = true};
    member.read = [](const void* instance) {
        // A getter needn't be const, so remove the const from the instance.
        T& self = *static_cast<T*>(const_cast<void*>(instance));
        return ToJson((self.*Getter::pointer)());
    };
    member.write = [](void* instance, const JsonData& value) {
        fields::Call(*static_cast<T*>(instance), Setter::pointer, value);
    };
    return member;
}

/// Adds all public data members. Those without a JSON form can't be read or written, only annotated.
template <typename T>
void ScriptType::AddFields() {
    using namespace boost::describe;

    boost::mp11::mp_for_each<describe_members<T, mod_public | mod_inherited>>([&](auto field) {
        using Field = decltype(field);
        using Value = std::remove_cvref_t<decltype(std::declval<T&>().*Field::pointer)>;

        Member member{.name = Field::name};
        if constexpr (detail::HasJsonForm<Value>) {
            member.read = [](const void* instance) {
                return ToJson(static_cast<const T*>(instance)->*Field::pointer);
            };
            member.write = [](void* instance, const JsonData& value) {
                ReadJson(value, static_cast<T*>(instance)->*Field::pointer);
            };
        }
        m_members.push_back(std::move(member));
    });
}

/// Adds all public member functions, so that other code can call them by name.
template <typename T>
void ScriptType::AddOperations() {
    boost::mp11::mp_for_each<detail::PublicFunctions<T>>([&](auto function) {
        using Function = decltype(function);
        const auto call = [](void* instance, const JsonData& argument) {
            fields::Call(*static_cast<T*>(instance), Function::pointer, argument);
        };
        m_operations.push_back({Function::name, call});
    });
}

/// Adds all public static functions. The client calls some of them to start the module, such as Main(), and
/// passes up to two numbers.
template <typename T>
void ScriptType::AddStaticOperations() {
    using namespace boost::describe;

    boost::mp11::mp_for_each<describe_members<T, mod_public | mod_function | mod_static>>([&](auto function) {
        using Function = decltype(function);
        constexpr size_t argumentCount = detail::CountArguments(Function::pointer);
        const auto call = [](const int* arguments) {
            if constexpr (argumentCount == 0)
                Function::pointer();
            else if constexpr (argumentCount == 1)
                Function::pointer(arguments[0]);
            else
                Function::pointer(arguments[0], arguments[1]);
        };
        m_staticOperations.push_back({Function::name, argumentCount, call});
    });
}

}  // namespace engine

// Defines the function that the client calls when it has loaded the module. The code block after the macro
// becomes the body of FillScriptModule(), which fills `table`.
#define SCRIPT_MODULE(name, table)                            \
    static void FillScriptModule(engine::ModuleTable& table); \
    extern "C" engine::ModuleTable* ScriptModule() {          \
        auto* made = new engine::ModuleTable(name);           \
        FillScriptModule(*made);                              \
        return made;                                          \
    }                                                         \
    static void FillScriptModule(engine::ModuleTable& table)
