#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>

#include "engine/base/JsonData.h"

namespace engine {

/// Small values that outlast the application, by key. Once a writing call returns, a killed process loses
/// nothing.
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

    /// These throw a FileError when the value can't be kept.
    void SetText(const std::string& key, const std::string& value) { Set(key, value); }
    void SetInt(const std::string& key, int32_t value) { Set(key, value); }
    void SetFloat(const std::string& key, float value) { Set(key, value); }
    void Remove(const std::string& key);

private:
    Preferences() = default;

    /// The value under the key when it has this kind.
    const JsonData* Find(const std::string& key, JsonData::Kind kind);
    void Set(const std::string& key, JsonData value);
    void Change(const std::function<bool(JsonData& values)>& change);
    void Open();

    std::mutex m_mutex;
    std::string m_path;
    JsonData m_values;
};

}  // namespace engine
