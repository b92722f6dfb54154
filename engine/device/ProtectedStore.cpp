#include "engine/device/ProtectedStore.h"

#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/JsonFile.h"
#include "engine/device/SecretService.h"

namespace engine {

namespace {

std::unique_ptr<ProtectedStore>& TheStore() {
    static auto& store = *new std::unique_ptr<ProtectedStore>;
    return store;
}

/// What the log calls the values.
constexpr const char* StoreName = "protected values";

std::string ProtectedFile() { return folders::Private() + "/protected.json"; }

}  // namespace

ProtectedStore& ProtectedStore::Get() {
    std::unique_ptr<ProtectedStore>& store = TheStore();
    if (store) return *store;

    // Use the desktop's secret service if it's running and unlocked, or else a file. LockableStore also
    // copies to the service what an earlier start has written to that file.
    if (std::unique_ptr<ProtectedStore> service = SecretServiceStore::Open())
        store = std::make_unique<LockableStore>(std::move(service));
    else
        store = std::make_unique<FileStore>();
    return *store;
}

void ProtectedStore::Replace(std::unique_ptr<ProtectedStore> store) { TheStore() = std::move(store); }

std::optional<std::string> MemoryStore::Read(const std::string& key) {
    const auto found = m_values.find(key);
    if (found == m_values.end()) return std::nullopt;
    return found->second;
}

std::optional<std::string> FileStore::Read(const std::string& key) {
    const JsonData values = ReadJsonFile(ProtectedFile(), StoreName);
    const JsonData* value = values.GetValue(key);
    // Remove() leaves a null in the file.
    if (!value || !value->IsString()) return std::nullopt;
    return value->AsText();
}

void FileStore::Write(const std::string& key, const std::string& value) {
    const auto setValue = [&](JsonData& values) {
        values[key] = value;
        return true;  // writes the file
    };
    ChangeJsonFile(ProtectedFile(), StoreName, setValue);
}

void FileStore::Remove(const std::string& key) {
    // Write null instead of removing the key. The desktop's secret service may have the value as well. When
    // the client can use that service again, LockableStore finds the null and removes the value there.
    const auto setNull = [&](JsonData& values) {
        values[key] = JsonData();
        return true;  // writes the file
    };
    ChangeJsonFile(ProtectedFile(), StoreName, setNull);
}

/// Applies the changes to the service that were made while it was locked. The file with these changes stays
/// until the next Write() or Remove(), because the service may be locked again at the next start.
LockableStore::LockableStore(std::shared_ptr<ProtectedStore> service) : m_service(std::move(service)) {
    // While the service was locked, FileStore has written the changes to its file.
    const auto applyFileToService = [&] {
        const JsonData values = ReadJsonFile(ProtectedFile(), StoreName);
        for (const auto& [key, value] : values.Members()) {
            // FileStore writes null for a removed value.
            if (value.IsString())
                m_service->Write(key, value.AsText());
            else
                m_service->Remove(key);
        }
    };
    CatchAndLog("Protected values", applyFileToService);
}

void LockableStore::Write(const std::string& key, const std::string& value) {
    m_service->Write(key, value);
    files::Remove(ProtectedFile());  // it's out of date now
}

void LockableStore::Remove(const std::string& key) {
    m_service->Remove(key);
    files::Remove(ProtectedFile());  // it's out of date now
}

}  // namespace engine
