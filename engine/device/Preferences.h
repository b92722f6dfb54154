#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "engine/base/JsonData.h"

namespace engine {

/// Small values that outlast the application, by key. Once a writing call returns, a killed process loses
/// nothing. What can't be kept, on a full disk, is reported and counts all the same until the application
/// ends; the next change that can be kept takes it along.
///
///     const bool agreed = Preferences::Get().GetInt("protocol") == 1;
///
/// A value of another kind reads like an absent one. From any thread. A damaged file is reported, kept beside
/// the new one, and everything starts empty.
class Preferences {
public:
    /// Those of the present user; see folders::Private().
    static Preferences& Get();

    std::string GetText(const std::string& key, const std::string& fallback = "");
    int32_t GetInt(const std::string& key, int32_t fallback = 0);
    float GetFloat(const std::string& key, float fallback = 0);
    bool Has(const std::string& key);

    void SetText(const std::string& key, const std::string& value) { Change(key, value); }
    void SetInt(const std::string& key, int32_t value) { Change(key, value); }
    void SetFloat(const std::string& key, float value) { Change(key, value); }
    void Remove(const std::string& key) { Change(key, std::nullopt); }

private:
    Preferences() = default;

    /// The value under the key when it has this kind.
    const JsonData* Find(const std::string& key, JsonData::Kind kind);
    /// None removes it.
    void Change(const std::string& key, std::optional<JsonData> value);
    void Open();

    std::mutex m_mutex;
    std::string m_path;
    JsonData m_values;
    /// What the file doesn't have yet.
    std::map<std::string, std::optional<JsonData>> m_changes;
};

}  // namespace engine
