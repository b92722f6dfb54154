#include "engine/scene/ComponentType.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>

#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"

namespace engine {

namespace {

struct Registry {
    std::mutex mutex;
    std::map<std::string, std::unique_ptr<ComponentType>, std::less<>> types;
    std::vector<std::unique_ptr<ComponentType>> replaced;
};

Registry& Types() {
    static Registry& registry = *new Registry;
    return registry;
}

}  // namespace

ComponentType& ComponentType::Declare(const std::string& name, std::type_index index, Component* (*make)(),
                                      uint32_t callbacks) {
    std::lock_guard lock(Types().mutex);
    std::unique_ptr<ComponentType>& type = Types().types[name];
    // A module that is loaded again brings its classes anew, while objects of the old ones live on.
    if (type && type->m_make != make) Types().replaced.push_back(std::move(type));
    if (!type) {
        type.reset(new ComponentType(name, index));
        type->m_make = make;
        type->m_callbacks = callbacks;
    }
    return *type;
}

const ComponentType* ComponentType::Find(std::string_view name) {
    std::lock_guard lock(Types().mutex);
    const auto found = Types().types.find(name);
    return found == Types().types.end() || !found->second->m_registered ? nullptr : found->second.get();
}

const ComponentType::Field* ComponentType::FindField(std::string_view name) const {
    for (const Field& field : m_fields) {
        if (field.name == name) return &field;
    }
    return nullptr;
}

bool ComponentType::HasOperation(std::string_view name) const {
    return std::any_of(m_operations.begin(), m_operations.end(),
                       [&](const Operation& operation) { return operation.name == name; });
}

bool ComponentType::Call(Component& target, std::string_view operation, const JsonData& argument) {
    for (const Operation& candidate : target.Type().m_operations) {
        if (candidate.name != operation) continue;
        candidate.call(target, argument);
        return true;
    }
    LogError("{0} on \"{1}\" has no operation {2}", target.Type().Name(), target.Owner().Name(), operation);
    return false;
}

}  // namespace engine
