#include "engine/device/Preferences.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Folders.h"
#include "engine/device/JsonFile.h"

namespace engine {

namespace {

/// What the log calls the values.
constexpr const char* PreferencesName = "preferences";

std::string PreferencesFile() { return folders::Private() + "/preferences.json"; }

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
    const std::string path = PreferencesFile();
    const bool isLoaded = path == m_path;
    if (isLoaded) return;

    m_changes.clear();  // they belong to the previous user
    m_values = ReadJsonFile(path, PreferencesName);
    m_path = path;
}

/// Returns the value, or null if there is none or if it's of another kind. `m_mutex` must be locked.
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

/// Sets a value, or removes it if `value` is `std::nullopt`. Writes that to the file before it returns.
void Preferences::Change(const std::string& key, std::optional<JsonData> value) {
    std::lock_guard lock(m_mutex);
    EnsureLoaded();
    m_changes[key] = std::move(value);

    // Also write earlier changes that couldn't be saved, for example because the disk was full.
    const auto applyChanges = [this](JsonData& values) { return ApplyChanges(m_changes, values); };
    try {
        m_values = ChangeJsonFile(m_path, PreferencesName, applyChanges);
        m_changes.clear();
    } catch (const FileError& error) {
        LogError("Can't save the {0}: {1}", PreferencesName, error.what());
        // The changes still apply until the client ends.
        ApplyChanges(m_changes, m_values);
    }
}

}  // namespace engine
