#include "engine/device/SecretService.h"

#include <libsecret/secret.h>

#include <cstdlib>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

namespace engine {

namespace {

// The attributes by which the service finds a value. The 0 and the null pointers are reserved fields.
const SecretSchema Schema = {
    "ostrel",
    SECRET_SCHEMA_NONE,
    {{"folder", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"key", SECRET_SCHEMA_ATTRIBUTE_STRING}},
    0,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr};

/// Logs and clears the error of a call, and returns true. Returns false if the call has succeeded. `what`:
/// what the call should have done with a value, such as "read".
bool LogFailure(const char* what, GError*& error) {
    if (!error) return false;
    LogError("The secret service can't {0} a value: {1}", what, error->message);
    g_clear_error(&error);
    return true;
}

/// Returns whether a D-Bus session bus is running. Without this check, libsecret would try to start one.
bool HasSessionBus() {
    if (std::getenv("DBUS_SESSION_BUS_ADDRESS")) return true;
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    return folder && files::Exists(std::string(folder) + "/bus");
}

}  // namespace

std::unique_ptr<ProtectedStore> SecretServiceStore::Open() {
    if (!HasSessionBus()) return nullptr;
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_NONE, nullptr, nullptr);
    if (!service) return nullptr;

    SecretCollection* collection = secret_collection_for_alias_sync(service, SECRET_COLLECTION_DEFAULT,
                                                                    SECRET_COLLECTION_NONE, nullptr, nullptr);
    const bool isUnlocked = collection && !secret_collection_get_locked(collection);
    if (collection) g_object_unref(collection);
    g_object_unref(service);
    return isUnlocked ? std::make_unique<SecretServiceStore>() : nullptr;
}

std::optional<std::string> SecretServiceStore::Read(const std::string& key) {
    GError* error = nullptr;
    gchar* value = secret_password_lookup_sync(&Schema, nullptr, &error, "folder", folders::Private().c_str(),
                                               "key", key.c_str(), nullptr);
    if (LogFailure("read", error) || !value) return std::nullopt;

    std::string text = value;
    secret_password_free(value);
    return text;
}

void SecretServiceStore::Write(const std::string& key, const std::string& value) {
    GError* error = nullptr;
    secret_password_store_sync(&Schema, SECRET_COLLECTION_DEFAULT, ("Ostrel: " + key).c_str(), value.c_str(),
                               nullptr, &error, "folder", folders::Private().c_str(), "key", key.c_str(),
                               nullptr);
    if (LogFailure("write", error))
        throw FileError(FileError::Other, "The secret service can't store the value");
}

void SecretServiceStore::Remove(const std::string& key) {
    GError* error = nullptr;
    secret_password_clear_sync(&Schema, nullptr, &error, "folder", folders::Private().c_str(), "key",
                               key.c_str(), nullptr);
    LogFailure("remove", error);
}

}  // namespace engine
