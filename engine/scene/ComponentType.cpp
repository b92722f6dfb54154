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
    /// Types of modules that have been loaded again since.
    std::vector<std::unique_ptr<ComponentType>> replaced;
};

Registry& Types() {
    static Registry& registry = *new Registry;
    return registry;
}

}  // namespace

ComponentType& ComponentType::Declare(const std::string& name, std::type_index index, Component* (*make)(),
                                      uint32_t callbacks, bool hasSettings) {
    std::lock_guard lock(Types().mutex);
    std::unique_ptr<ComponentType>& type = Types().types[name];
    // A module that is loaded again declares its types again. Keep the old ones, too, since there may still
    // be components of these types.
    const bool isFromOldModule = type && type->m_make != make;
    if (isFromOldModule) Types().replaced.push_back(std::move(type));

    // `type` is null if the name is new, or if the old type has just been moved away.
    if (!type) {
        type.reset(new ComponentType(name, index));
        type->m_make = make;
        type->m_callbacks = callbacks;
        type->m_hasSettings = hasSettings;
    }
    return *type;
}

const ComponentType* ComponentType::Find(std::string_view name) {
    std::lock_guard lock(Types().mutex);
    const auto found = Types().types.find(name);
    const bool isRegistered = found != Types().types.end() && found->second->m_registered;
    return isRegistered ? found->second.get() : nullptr;
}

void ComponentType::CopySettings(const Component& from, Component& to, const CopyMap& map) const {
    if (m_copy)
        m_copy(from, to, map);
    else if (!m_registered && !m_lossLogged)
        LogLostSettings(from);
}

/// Logs an error if a type that isn't registered has settings, because copies of its components lose them.
/// The settings can also come from a registered base class. Called once for each type.
void ComponentType::LogLostSettings(const Component& from) const {
    std::lock_guard lock(Types().mutex);
    Mutable(*this).m_lossLogged = true;

    const auto isBaseWithSettings = [&](const auto& entry) {
        const ComponentType& type = *entry.second;
        return !type.m_fields.empty() && type.m_is(from);
    };
    const bool losesSettings = m_hasSettings || std::ranges::any_of(Types().types, isBaseWithSettings);
    if (losesSettings)
        LogError("The component type {0} isn't registered, so copies of an object lose its settings", m_name);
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
