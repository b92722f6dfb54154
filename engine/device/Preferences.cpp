#include "engine/device/Preferences.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Folders.h"
#include "engine/device/JsonFile.h"

namespace engine {

namespace {

constexpr const char* What = "preferences";

std::string File() { return folders::Private() + "/preferences.json"; }

/// Sets or removes the values in `changes`. Returns whether that has changed `values`.
bool ApplyChanges(const std::map<std::string, std::optional<JsonData>>& changes, JsonData& values) {
    const JsonData before = values;
    for (const auto& [key, value] : changes) {
        if (value)
            values[key] = *value;
        else
            values.Remove(key);
    }
    return !(values == before);
}

}  // namespace

Preferences& Preferences::Get() {
    static Preferences& preferences = *new Preferences;
    return preferences;
}

/// Reads the current user's file if it hasn't been read yet. Call this before each access, because the
/// setting "user" may have changed. `m_mutex` must be locked.
void Preferences::EnsureLoaded() {
    const std::string path = File();
    const bool isLoaded = path == m_path;
    if (isLoaded) return;

    m_changes.clear();
    m_values = ReadJsonFile(path, What);
    m_path = path;
}

const JsonData* Preferences::Find(const std::string& key, JsonData::Kind kind) {
    EnsureLoaded();
    const JsonData* value = m_values.GetValue(key);
    const bool isOfKind = value && value->GetKind() == kind;
    return isOfKind ? value : nullptr;
}

std::string Preferences::GetText(const std::string& key, const std::string& fallback) {
    std::lock_guard lock(m_mutex);
    const JsonData* value = Find(key, JsonData::Kind::String);
    return value ? value->AsText() : fallback;
}

int32_t Preferences::GetInt(const std::string& key, int32_t fallback) {
    std::lock_guard lock(m_mutex);
    const JsonData* value = Find(key, JsonData::Kind::Int);
    return value ? value->AsInt() : fallback;
}

float Preferences::GetFloat(const std::string& key, float fallback) {
    std::lock_guard lock(m_mutex);
    const JsonData* value = Find(key, JsonData::Kind::Double);
    return value ? static_cast<float>(value->AsDouble()) : fallback;
}

bool Preferences::Has(const std::string& key) {
    std::lock_guard lock(m_mutex);
    EnsureLoaded();
    return m_values.Has(key);
}

void Preferences::Change(const std::string& key, std::optional<JsonData> value) {
    std::lock_guard lock(m_mutex);
    EnsureLoaded();
    m_changes[key] = std::move(value);

    // Write all changes that aren't in the file yet, not only this one.
    const auto applyChanges = [this](JsonData& values) { return ApplyChanges(m_changes, values); };
    try {
        m_values = ChangeJsonFile(m_path, What, applyChanges);
        m_changes.clear();
    } catch (const FileError& error) {
        LogError("Can't save the {0}: {1}", What, error.what());
        // The changes still apply until the client ends.
        ApplyChanges(m_changes, m_values);
    }
}

}  // namespace engine
