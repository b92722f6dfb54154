#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

namespace engine {

/// Keeps secrets that other users of the device must not read, such as a sign-in token. Never logs them.
class ProtectedStore {
public:
    virtual ~ProtectedStore() = default;

    /// Returns the store to use, which the first call chooses: the desktop's secret service if it's running
    /// and unlocked, or else a file that only its owner can read.
    static ProtectedStore& Get();
    /// Makes Get() return another store. Null restores the device's own store.
    static void Replace(std::unique_ptr<ProtectedStore> store);

    virtual std::optional<std::string> Read(const std::string& key) = 0;
    /// Throws a FileError if the value can't be saved.
    virtual void Write(const std::string& key, const std::string& value) = 0;
    virtual void Remove(const std::string& key) = 0;
};

/// Keeps values only in memory, so that they are lost when the process ends.
class MemoryStore final : public ProtectedStore {
public:
    std::optional<std::string> Read(const std::string& key) override;
    void Write(const std::string& key, const std::string& value) override { m_values[key] = value; }
    void Remove(const std::string& key) override { m_values.erase(key); }

private:
    std::map<std::string, std::string> m_values;
};

/// Keeps values in a file in the current user's folders::Private().
class FileStore final : public ProtectedStore {
public:
    std::optional<std::string> Read(const std::string& key) override;
    void Write(const std::string& key, const std::string& value) override;
    void Remove(const std::string& key) override;
};

/// Keeps values in the desktop's secret service, which must be unlocked.
///
/// If the service is locked when the client starts, the client uses a FileStore instead. At the next start
/// with an unlocked service, this constructor applies the file's changes to the service. The file is kept, in
/// case the service is locked again later. It's deleted as soon as a value changes in the service, because
/// it's out of date then.
class LockableStore final : public ProtectedStore {
public:
    explicit LockableStore(std::shared_ptr<ProtectedStore> service);

    std::optional<std::string> Read(const std::string& key) override { return m_service->Read(key); }
    void Write(const std::string& key, const std::string& value) override;
    void Remove(const std::string& key) override;

private:
    std::shared_ptr<ProtectedStore> m_service;
};

}  // namespace engine
