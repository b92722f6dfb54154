#include "engine/device/ProtectedStore.h"

#include "engine/base/JsonData.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/KeptValues.h"
#include "engine/device/SecretService.h"

namespace engine {

namespace {

std::unique_ptr<ProtectedStore>& TheStore() {
    static auto& store = *new std::unique_ptr<ProtectedStore>;
    return store;
}

std::string ProtectedFile() { return folders::Private() + "/protected.json"; }

}  // namespace

ProtectedStore& ProtectedStore::Get() {
    std::unique_ptr<ProtectedStore>& store = TheStore();
    if (!store) store = SecretServiceStore::Open();
    if (!store) store = std::make_unique<FileStore>();
    return *store;
}

void ProtectedStore::Replace(std::unique_ptr<ProtectedStore> store) { TheStore() = std::move(store); }

std::optional<std::string> MemoryStore::Read(const std::string& key) {
    const auto found = m_values.find(key);
    if (found == m_values.end()) return std::nullopt;
    return found->second;
}

std::optional<std::string> FileStore::Read(const std::string& key) {
    const JsonData values = ReadKeptValues(ProtectedFile(), "protected values");
    const JsonData* value = values.GetValue(key);
    if (!value || !value->IsString()) return std::nullopt;
    return value->AsText();
}

void FileStore::Write(const std::string& key, const std::string& value) {
    JsonData values = ReadKeptValues(ProtectedFile(), "protected values");
    values[key] = value;
    files::Write(ProtectedFile(), values.Write(), 0600);
}

void FileStore::Remove(const std::string& key) {
    JsonData values = ReadKeptValues(ProtectedFile(), "protected values");
    if (values.Remove(key)) files::Write(ProtectedFile(), values.Write(), 0600);
}

}  // namespace engine
