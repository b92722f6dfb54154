#pragma once

#include "engine/device/ProtectedStore.h"

namespace engine {

/// Keeps values in the desktop's secret service. Each user of the client has separate values, which are
/// labelled with the path of folders::Private().
class SecretServiceStore final : public ProtectedStore {
public:
    /// Returns null if no secret service is running, or if it's locked. Doesn't try to unlock it: the system
    /// would then ask for a password, and there may be no user to answer.
    static std::unique_ptr<ProtectedStore> Open();

    std::optional<std::string> Read(const std::string& key) override;
    void Write(const std::string& key, const std::string& value) override;
    void Remove(const std::string& key) override;
};

}  // namespace engine
