#pragma once

#include "outside/server/LocalServer.h"

#include <filesystem>
#include <string>

namespace outside {

/// The folder in which the server of one build keeps its files. All clients of that build share this server.
/// The files are "server.json" with its ports and keys, "server-authority.pem", "server.log", the users'
/// accounts, portraits, roles and messages, and a lock that the running server holds.
class State {
public:
    /// Creates the folder if it is missing.
    explicit State(const std::filesystem::path& folder);
    ~State();

    /// Tries to lock the folder, so that only this process runs its server. Returns false if another process
    /// holds the lock. The lock lasts until DropLock() or the end of this process; a forked child process
    /// shares it.
    bool TakeLock();
    /// Releases the lock for this process only. A child process that was forked meanwhile keeps it.
    void DropLock();

    /// Returns whether a client that ./run has started is still running. Each of these holds a shared lock on
    /// "clients.lock". Open connections can't answer this, since an idle client may have none.
    bool HasClients() const;

    /// Returns the options of the last run: its ports, keys and certificate authority. On the first run, or
    /// if server.json can't be read, they are empty, and the server generates new ones.
    ServerOptions Load() const;
    void Save(const ServerOptions& options) const;

    /// Returns the address of the server that runs for this folder, or an empty string if none responds.
    std::string FindRunningServer() const;

    std::filesystem::path LogFile() const { return m_folder / "server.log"; }
    std::filesystem::path PortraitsFile() const { return m_folder / "server-portraits.json"; }
    std::filesystem::path RolesFile() const { return m_folder / "server-roles.json"; }
    std::filesystem::path MessagesFile() const { return m_folder / "server-messages.txt"; }
    std::filesystem::path AccountsFile() const { return m_folder / "server-accounts.json"; }

private:
    std::filesystem::path m_folder;
    int m_lockFile = -1;
};

}  // namespace outside
