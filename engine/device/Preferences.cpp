#include "engine/device/Preferences.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Folders.h"
#include "engine/device/JsonFile.h"

namespace engine {

namespace {

constexpr const char* What = "preferences";

std::string File() { return folders::Private() + "/preferences.json"; }

}  // namespace

Preferences& Preferences::Get() {
    static Preferences& preferences = *new Preferences;
    return preferences;
}

/// Reads the current user's file if it hasn't been read yet. Call this before each access, because the
/// setting "user" may have changed. `m_mutex` must be locked.
void Preferences::Open() {
    const std::string path = File();
    if (path == m_path) return;
    m_changes.clear();
    m_values = ReadJsonFile(path, What);
    m_path = path;
}

const JsonData* Preferences::Find(const std::string& key, JsonData::Kind kind) {
    Open();
    const JsonData* value = m_values.GetValue(key);
    return value && value->GetKind() == kind ? value : nullptr;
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
    Open();
    return m_values.Has(key);
}

void Preferences::Change(const std::string& key, std::optional<JsonData> value) {
    std::lock_guard lock(m_mutex);
    Open();
    m_changes[key] = std::move(value);
    const auto change = [this](JsonData& values) {
        const JsonData before = values;
        for (const auto& [changed, wanted] : m_changes) {
            if (wanted)
                values[changed] = *wanted;
            else
                values.Remove(changed);
        }
        return !(values == before);
    };
    try {
        m_values = ChangeJsonFile(m_path, What, change);
        m_changes.clear();
    } catch (const FileError& error) {
        LogError("Can't save the {0}: {1}", What, error.what());
        change(m_values);
    }
}

}  // namespace engine
