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

/// Returns the registry, which is never destroyed: components and modules refer to its types.
Registry& Types() {
    static Registry& registry = *new Registry;
    return registry;
}

}  // namespace

/// Returns the type with this name. Adds it if the name is new, or if the module (a loaded library) that
/// contains the class has been loaded again.
ComponentType& ComponentType::FindOrAdd(const std::string& name, std::type_index index, Component* (*make)(),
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
    // Of() has also added types that aren't registered. Scene data can't use those.
    const bool isRegistered = found != Types().types.end() && found->second->m_registered;
    return isRegistered ? found->second.get() : nullptr;
}

/// Copies the settings of one component to another. Both must be exactly of this type.
void ComponentType::CopySettings(const Component& from, Component& to, const CopyMap& map) const {
    // `m_copy` is null for types that aren't registered or have no BOOST_DESCRIBE_CLASS.
    if (m_copy)
        m_copy(from, to, map);
    else if (!m_registered && !m_lostSettingsChecked)
        LogLostSettings(from);
}

/// Logs an error if this type, which isn't registered, has settings: copies of its components lose them.
/// Called for the first copy only.
void ComponentType::LogLostSettings(const Component& from) const {
    std::lock_guard lock(Types().mutex);
    Mutable(*this).m_lostSettingsChecked = true;

    // The settings are the type's own, or come from a registered base class.
    const auto isBaseWithSettings = [&](const auto& entry) {
        const ComponentType& type = *entry.second;
        return !type.m_fields.empty() && type.m_isInstance(from);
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
