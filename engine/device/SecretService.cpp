#include "engine/device/SecretService.h"

#include <libsecret/secret.h>

#include <cstdlib>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

namespace engine {

namespace {

// The attributes by which the service finds a value. "folder" is the private folder of the client's user, so
// that each user has separate values. The 0 and the null pointers are reserved fields.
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

/// If a call has failed, logs and clears its error and returns true. Otherwise, returns false. `action`: what
/// the call should have done with a value, such as "read".
bool LogFailure(const char* action, GError*& error) {
    if (!error) return false;
    LogError("The secret service can't {0} a value: {1}", action, error->message);
    g_clear_error(&error);
    return true;
}

/// Returns whether a D-Bus session bus is running.
bool HasSessionBus() {
    if (std::getenv("DBUS_SESSION_BUS_ADDRESS")) return true;
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    return folder && files::Exists(std::string(folder) + "/bus");
}

}  // namespace

std::unique_ptr<ProtectedStore> SecretServiceStore::Open() {
    // Without a session bus, libsecret would try to start one.
    if (!HasSessionBus()) return nullptr;
    SecretService* service =
        secret_service_get_sync(SECRET_SERVICE_NONE, /*cancellable=*/nullptr, /*error=*/nullptr);
    if (!service) return nullptr;

    SecretCollection* collection =
        secret_collection_for_alias_sync(service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE,
                                         /*cancellable=*/nullptr, /*error=*/nullptr);
    const bool isUnlocked = collection && !secret_collection_get_locked(collection);
    if (collection) g_object_unref(collection);
    g_object_unref(service);
    return isUnlocked ? std::make_unique<SecretServiceStore>() : nullptr;
}

/// Returns the value that is stored for the current user's folder; `std::nullopt` if there is none, or if the
/// service can't read it.
std::optional<std::string> SecretServiceStore::Read(const std::string& key) {
    GError* error = nullptr;
    // The last null ends the list of attributes.
    gchar* value = secret_password_lookup_sync(&Schema, /*cancellable=*/nullptr, &error, "folder",
                                               folders::Private().c_str(), "key", key.c_str(), nullptr);
    if (LogFailure("read", error) || !value) return std::nullopt;

    std::string text = value;
    secret_password_free(value);
    return text;
}

/// Stores the value for the current user's folder. Throws a FileError if the service can't do that.
void SecretServiceStore::Write(const std::string& key, const std::string& value) {
    const std::string label = "Ostrel: " + key;  // the name that the desktop's password manager shows
    GError* error = nullptr;
    secret_password_store_sync(&Schema, SECRET_COLLECTION_DEFAULT, label.c_str(), value.c_str(),
                               /*cancellable=*/nullptr, &error, "folder", folders::Private().c_str(), "key",
                               key.c_str(), nullptr);
    if (LogFailure("write", error))
        throw FileError(FileError::Other, "The secret service can't store the value");
}

/// Removes the value that is stored for the current user's folder. If that fails, only logs it.
void SecretServiceStore::Remove(const std::string& key) {
    GError* error = nullptr;
    secret_password_clear_sync(&Schema, /*cancellable=*/nullptr, &error, "folder", folders::Private().c_str(),
                               "key", key.c_str(), nullptr);
    LogFailure("remove", error);
}

}  // namespace engine
