#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

namespace engine {

/// Keeps what nobody else on the device should read, such as a sign-in token. Never logs a value.
class ProtectedStore {
public:
    virtual ~ProtectedStore() = default;

    /// The desktop's secret service where one runs, else a file that only its owner can read.
    static ProtectedStore& Get();
    /// None goes back to the device's own.
    static void Replace(std::unique_ptr<ProtectedStore> store);

    virtual std::optional<std::string> Read(const std::string& key) = 0;
    /// Throws a FileError when the value can't be kept.
    virtual void Write(const std::string& key, const std::string& value) = 0;
    virtual void Remove(const std::string& key) = 0;
};

/// Forgets everything with the process.
class MemoryStore final : public ProtectedStore {
public:
    std::optional<std::string> Read(const std::string& key) override;
    void Write(const std::string& key, const std::string& value) override { m_values[key] = value; }
    void Remove(const std::string& key) override { m_values.erase(key); }

private:
    std::map<std::string, std::string> m_values;
};

/// One file below folders::Private() for the present user.
class FileStore final : public ProtectedStore {
public:
    std::optional<std::string> Read(const std::string& key) override;
    void Write(const std::string& key, const std::string& value) override;
    void Remove(const std::string& key) override;
};

/// The desktop's secret service while it is open. What changed while it was locked is in the file, which
/// stays for the next such time until something changes here.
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
