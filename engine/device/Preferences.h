#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "engine/base/JsonData.h"

namespace engine {

/// Small values, stored by key, that survive a restart of the client.
///
///     const bool agreed = Preferences::Get().GetInt("protocol") == 1;
///
/// Each change is written to a file before the call returns, so a killed process loses nothing. If the file
/// can't be written, for example because the disk is full, that's logged. The change still applies until the
/// client ends, and is written together with the next change that succeeds.
///
/// A value of another type reads as absent. A damaged file is logged and renamed, and all values are then
/// absent. All functions can be called from any thread.
class Preferences {
public:
    /// Returns the current user's preferences, which are kept in folders::Private().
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

    const JsonData* Find(const std::string& key, JsonData::Kind kind);
    void Change(const std::string& key, std::optional<JsonData> value);
    void EnsureLoaded();

    std::mutex m_mutex;
    /// Path of the file that was read last; empty before the first access.
    std::string m_path;
    JsonData m_values;
    /// Changes that aren't in the file yet. `std::nullopt` stands for a removed value.
    std::map<std::string, std::optional<JsonData>> m_changes;
};

}  // namespace engine
