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

template <typename F>
struct Signature : std::false_type {};
template <typename C, typename R>
struct Signature<R (C::*)()> : std::bool_constant<HasJsonForm<std::remove_cvref_t<R>>> {};
template <typename C, typename R>
struct Signature<R (C::*)() const> : std::bool_constant<HasJsonForm<std::remove_cvref_t<R>>> {};
template <typename F>
constexpr bool IsReader = Signature<F>::value;

template <typename R, typename... Args>
constexpr size_t CountArguments(R (*)(Args...)) {
    static_assert(sizeof...(Args) <= 2 && (std::is_same_v<Args, int> && ...),
                  "Static operations take up to two int");
    return sizeof...(Args);
}

}  // namespace detail

template <typename T>
ScriptType ScriptType::Of() {
    using namespace boost::describe;
    using boost::mp11::mp_for_each;
    using Functions = describe_members<T, mod_public | mod_function | mod_inherited>;

    ScriptType type;
    type.m_name = TypeName<T>();
    if constexpr (std::is_base_of_v<engine::Component, T>) {
        type.m_component = &ComponentType::Register<T>();
    } else if constexpr (std::is_base_of_v<ScriptObject, T> && std::is_default_constructible_v<T>) {
        type.m_make = []() -> std::shared_ptr<ScriptObject> { return std::make_shared<T>(); };
    }

    mp_for_each<Functions>([&](auto reader) {
        using Reader = decltype(reader);
        if constexpr (detail::IsReader<std::remove_const_t<decltype(Reader::pointer)>>) {
            mp_for_each<Functions>([&](auto writer) {
                using Writer = decltype(writer);
                if (std::string_view(Writer::name) != std::string("Set") + Reader::name) return;
                type.m_members.push_back({Reader::name,
                                          true,
                                          {},
                                          [](const void* instance) {
                                              T& self = *static_cast<T*>(const_cast<void*>(instance));
                                              return ToJson((self.*Reader::pointer)());
                                          },
                                          [](void* instance, const JsonData& value) {
                                              fields::Call(*static_cast<T*>(instance), Writer::pointer,
                                                           value);
                                          }});
            });
        }
    });
    mp_for_each<describe_members<T, mod_public | mod_inherited>>([&](auto field) {
        using Field = decltype(field);
        using Value = std::remove_cvref_t<decltype(std::declval<T&>().*Field::pointer)>;
        Member member{Field::name};
        if constexpr (detail::HasJsonForm<Value>) {
            member.read = [](const void* instance) {
                return ToJson(static_cast<const T*>(instance)->*Field::pointer);
            };
            member.write = [](void* instance, const JsonData& value) {
                ReadJson(value, static_cast<T*>(instance)->*Field::pointer);
            };
        }
        type.m_members.push_back(std::move(member));
    });
    mp_for_each<Functions>([&](auto function) {
        using Function = decltype(function);
        type.m_operations.push_back({Function::name, [](void* instance, const JsonData& argument) {
                                         fields::Call(*static_cast<T*>(instance), Function::pointer,
                                                      argument);
                                     }});
    });
    mp_for_each<describe_members<T, mod_public | mod_function | mod_static>>([&](auto function) {
        using Function = decltype(function);
        constexpr size_t count = detail::CountArguments(Function::pointer);
        type.m_statics.push_back({Function::name, count, [](const int* arguments) {
                                      if constexpr (count == 0)
                                          Function::pointer();
                                      else if constexpr (count == 1)
                                          Function::pointer(arguments[0]);
                                      else
                                          Function::pointer(arguments[0], arguments[1]);
                                  }});
    });
    return type;
}

}  // namespace engine

#define SCRIPT_MODULE(name, table)                            \
    static void FillScriptModule(engine::ModuleTable& table); \
    extern "C" engine::ModuleTable* ScriptModule() {          \
        auto* made = new engine::ModuleTable(name);           \
        FillScriptModule(*made);                              \
        return made;                                          \
    }                                                         \
    static void FillScriptModule(engine::ModuleTable& table)
