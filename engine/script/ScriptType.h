#pragma once

#include <any>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonData.h"

namespace engine {

class Component;
class ComponentType;

/// The base class for module classes that other code creates by name. Components don't need it.
class ScriptObject {
public:
    virtual ~ScriptObject() = default;
};

/// The annotations that a module attaches to one of its classes or to a member. For example, they tell the
/// client which fields are parameters of a script. Annotations can be of any type; Find() looks for one of
/// a given type.
class ScriptAnnotations {
public:
    void Add(std::any annotation) { m_annotations.push_back(std::move(annotation)); }

    /// Returns the first annotation of type T, or null if there is none.
    template <typename T>
    const T* Find() const {
        for (const std::any& annotation : m_annotations) {
            if (const T* found = std::any_cast<T>(&annotation)) return found;
        }
        return nullptr;
    }

private:
    std::vector<std::any> m_annotations;
};

/// A class of a script module, for code that knows only the class's name.
class ScriptType {
public:
    /// A public field or a property. A property is a pair of functions such as Heat() and SetHeat(), which
    /// get and set a value.
    struct Member {
        std::string name;
        bool property = false;
        ScriptAnnotations annotations;
        /// `read` and `write` are null if the member's type can't be converted from and to JSON.
        JsonData (*read)(const void* instance) = nullptr;
        void (*write)(void* instance, const JsonData& value) = nullptr;
    };

    /// Returns the full name, such as "Hotfix.DllMain".
    const std::string& Name() const { return m_name; }
    const ScriptAnnotations& Annotations() const { return m_annotations; }

    /// Returns the type to pass to SceneObject::AddComponent(), or null if the class isn't a component.
    const ComponentType* AsComponentType() const { return m_component; }
    /// Creates an object of a class derived from ScriptObject. Returns null for components and other classes.
    std::shared_ptr<ScriptObject> CreateObject() const { return m_make ? m_make() : nullptr; }

    /// Calls a static function, which can have up to two int parameters. Returns false if the class has no
    /// such function: modules may leave out some, such as DllUnLoaded(). Throws an InvalidArgumentError if
    /// the number of arguments is wrong.
    bool CallStatic(std::string_view operation, std::initializer_list<int> arguments = {}) const;

    /// Returns the properties, followed by the fields.
    const std::vector<Member>& Members() const { return m_members; }
    const Member* FindMember(std::string_view name) const;

    // --- Access to an instance, which must be of exactly this class, not of a derived one. The functions
    // throw an InvalidArgumentError for an unknown name.

    template <typename T>
    JsonData Get(const T& instance, std::string_view member) const {
        return Read(MostDerived(instance), member);
    }
    template <typename T>
    void Set(T& instance, std::string_view member, const JsonData& value) const {
        Write(MostDerived(instance), member, value);
    }
    /// Calls a function of the instance, with one argument or none.
    template <typename T>
    void Call(T& instance, std::string_view operation, const JsonData& argument = {}) const {
        Run(MostDerived(instance), operation, argument);
    }

    // --- For modules

    template <typename T>
    static ScriptType Of();
    ScriptType& Annotate(std::any annotation);
    ScriptType& Annotate(std::string_view member, std::any annotation);

private:
    /// A public member function, which has one parameter or none.
    struct Operation {
        std::string name;
        void (*call)(void* instance, const JsonData& argument);
    };
    struct StaticOperation {
        std::string name;
        size_t argumentCount;
        std::function<void(const int* arguments)> call;
    };
    // The steps of Of(): they add what class T describes.
    template <typename T>
    void AddProperties();
    template <typename T, typename Getter, typename Setter>
    static Member MakeProperty();
    template <typename T>
    void AddFields();
    template <typename T>
    void AddOperations();
    template <typename T>
    void AddStaticOperations();

    /// Returns the address of the whole object, because `instance` may be a reference to a base class.
    template <typename T>
    static void* MostDerived(T& instance) {
        return const_cast<void*>(dynamic_cast<const void*>(&instance));
    }
    JsonData Read(const void* instance, std::string_view member) const;
    void Write(void* instance, std::string_view member, const JsonData& value) const;
    void Run(void* instance, std::string_view operation, const JsonData& argument) const;

    std::string m_name;
    ScriptAnnotations m_annotations;
    const ComponentType* m_component = nullptr;
    /// Creates an object. Null if the class isn't derived from ScriptObject or has no default constructor.
    std::shared_ptr<ScriptObject> (*m_make)() = nullptr;
    std::vector<Member> m_members;
    std::vector<Operation> m_operations;
    std::vector<StaticOperation> m_staticOperations;
};

}  // namespace engine
