#pragma once

#include "outside/server/LocalServer.h"

#include <filesystem>
#include <string>

namespace outside {

/// What the server of one build keeps in a folder, so that all users of that build share it: "server.json"
/// with its ports and keys, "server-authority.pem", "server.log", the users' accounts, portraits, roles
/// and messages, and a lock that the living server holds.
class State {
public:
    /// Makes the folder if it is missing.
    explicit State(const std::filesystem::path& folder);
    ~State();

    /// True when no other process is the server of this folder. This one is it then, until it ends or goes
    /// on in a child process.
    bool TakeLock();
    /// Leaves the lock to the child process that was started with it.
    void DropLock();

    /// Whether anybody shares the lock on "clients.lock". A client holds no connection while its user reads.
    bool HasClients() const;

    /// The ports, keys and authority of the last run; on the first one, or when the file can't be read, those
    /// that the server makes.
    ServerOptions Load() const;
    void Save(const ServerOptions& options) const;

    /// The address of the folder's living server, or the empty text when none answers.
    std::string FindLiving() const;

    std::filesystem::path LogFile() const { return m_folder / "server.log"; }
    std::filesystem::path PortraitsFile() const { return m_folder / "server-portraits.json"; }
    std::filesystem::path RolesFile() const { return m_folder / "server-roles.json"; }
    std::filesystem::path MessagesFile() const { return m_folder / "server-messages.txt"; }
    std::filesystem::path OwnersFile() const { return m_folder / "server-accounts.json"; }

private:
    std::filesystem::path m_folder;
    int m_lock = -1;
};

}  // namespace outside
