#pragma once

#include "engine/device/ProtectedStore.h"

namespace engine {

/// Keeps values in the desktop's secret service, apart for each user of folders::Private().
class SecretServiceStore final : public ProtectedStore {
public:
    /// None when no service runs, or when it is locked: nobody may be there to answer its question.
    static std::unique_ptr<ProtectedStore> Open();

    std::optional<std::string> Read(const std::string& key) override;
    void Write(const std::string& key, const std::string& value) override;
    void Remove(const std::string& key) override;
};

}  // namespace engine
