#include "engine/device/Preferences.h"

#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/KeptValues.h"

namespace engine {

Preferences& Preferences::Get() {
    static Preferences& preferences = *new Preferences;
    return preferences;
}

/// Called with the lock held, before each access: the settings may name another user since the last one.
void Preferences::Open() {
    const std::string path = folders::Private() + "/preferences.json";
    if (path == m_path) return;
    m_values = ReadKeptValues(path, "preferences");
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

void Preferences::Set(const std::string& key, JsonData value) {
    std::lock_guard lock(m_mutex);
    Open();
    JsonData values = m_values;
    values[key] = std::move(value);
    files::Write(m_path, values.Write());
    m_values = std::move(values);
}

void Preferences::Remove(const std::string& key) {
    std::lock_guard lock(m_mutex);
    Open();
    JsonData values = m_values;
    if (!values.Remove(key)) return;
    files::Write(m_path, values.Write());
    m_values = std::move(values);
}

}  // namespace engine
