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

/// The base of a module's classes that others make by name and that are no components.
class ScriptObject {
public:
    virtual ~ScriptObject() = default;
};

/// What a module says of a class or a member, for whoever looks for it: values of types that both know.
class ScriptMarks {
public:
    void Add(std::any mark) { m_marks.push_back(std::move(mark)); }

    /// None when there is none of that type.
    template <typename T>
    const T* Find() const {
        for (const std::any& mark : m_marks) {
            if (const T* found = std::any_cast<T>(&mark)) return found;
        }
        return nullptr;
    }

private:
    std::vector<std::any> m_marks;
};

/// A class of a script module, as others see it who know only its name.
class ScriptType {
public:
    /// A public field, or a property: a function without arguments beside another with "Set" before its name.
    struct Member {
        std::string name;
        bool property = false;
        ScriptMarks marks;
        /// Both are none for what has no JSON form.
        JsonData (*read)(const void* instance) = nullptr;
        void (*write)(void* instance, const JsonData& value) = nullptr;
    };

    /// The full name, "Hotfix.DllMain".
    const std::string& Name() const { return m_name; }
    const ScriptMarks& Marks() const { return m_marks; }

    /// For SceneObject::AddComponent(); none when the class is no component.
    const ComponentType* Component() const { return m_component; }
    /// A new object; none for a component and for a class of static operations.
    std::shared_ptr<ScriptObject> Make() const { return m_make ? m_make() : nullptr; }

    /// Calls a static operation, which takes up to two whole numbers. False when there is none of that name;
    /// throws an InvalidArgumentError when it takes another number of arguments.
    bool CallStatic(std::string_view operation, std::initializer_list<int> arguments = {}) const;

    /// Properties first, then fields.
    const std::vector<Member>& Members() const { return m_members; }
    const Member* FindMember(std::string_view name) const;

    // --- Of an instance of this very class. They throw an InvalidArgumentError for an unknown name.

    template <typename T>
    JsonData Get(const T& instance, std::string_view member) const {
        return Read(Whole(instance), member);
    }
    template <typename T>
    void Set(T& instance, std::string_view member, const JsonData& value) const {
        Write(Whole(instance), member, value);
    }
    /// An operation with one argument or none.
    template <typename T>
    void Call(T& instance, std::string_view operation, const JsonData& argument = {}) const {
        Run(Whole(instance), operation, argument);
    }

    // --- For modules

    template <typename T>
    static ScriptType Of();
    ScriptType& Mark(std::any mark);
    ScriptType& Mark(std::string_view member, std::any mark);

private:
    struct Operation {
        std::string name;
        void (*call)(void* instance, const JsonData& argument);
    };
    struct StaticOperation {
        std::string name;
        size_t arguments;
        std::function<void(const int* arguments)> call;
    };
    template <typename T>
    struct Reader;

    template <typename T>
    static void* Whole(T& instance) {
        return const_cast<void*>(dynamic_cast<const void*>(&instance));
    }
    JsonData Read(const void* instance, std::string_view member) const;
    void Write(void* instance, std::string_view member, const JsonData& value) const;
    void Run(void* instance, std::string_view operation, const JsonData& argument) const;

    std::string m_name;
    ScriptMarks m_marks;
    const ComponentType* m_component = nullptr;
    std::shared_ptr<ScriptObject> (*m_make)() = nullptr;
    std::vector<Member> m_members;
    std::vector<Operation> m_operations;
    std::vector<StaticOperation> m_statics;
};

}  // namespace engine
