#include "engine/device/Preferences.h"

#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/KeptValues.h"

namespace engine {

namespace {

constexpr const char* What = "preferences";

std::string File() { return folders::Private() + "/preferences.json"; }

}  // namespace

Preferences& Preferences::Get() {
    static Preferences& preferences = *new Preferences;
    return preferences;
}

/// Called with the lock held, before each access: the settings may name another user since the last one.
void Preferences::Open() {
    const std::string path = File();
    if (path == m_path) return;
    m_values = ReadKeptValues(path, What);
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
    Change([&](JsonData& values) {
        values[key] = std::move(value);
        return true;
    });
}

void Preferences::Remove(const std::string& key) {
    Change([&](JsonData& values) { return values.Remove(key); });
}

void Preferences::Change(const std::function<bool(JsonData& values)>& change) {
    std::lock_guard lock(m_mutex);
    m_path = File();
    m_values = ChangeKeptValues(m_path, What, change);
}

}  // namespace engine
