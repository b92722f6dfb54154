#pragma once

#include "outside/server/Accounts.h"
#include "outside/server/Fault.h"
#include "outside/server/Reply.h"
#include "outside/server/Request.h"
#include "outside/server/Socket.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

namespace outside {

/// Settings of a LocalServer. The defaults suit tests: free ports, new keys, a new certificate authority.
struct ServerOptions {
    /// Ports for HTTP and for TLS. 0 takes a free port.
    uint16_t port = 0;
    uint16_t securePort = 0;
    /// Port of CloudControl, the service that sends configurations to clients. It runs in the same process as
    /// the LocalServer. 0 takes a free port.
    uint16_t cloudPort = 0;

    /// `accessKey` and `secretKey`: the key pair with which clients sign requests. `controlKey`: protects the
    /// routes below /control. Generated if empty.
    std::string accessKey;
    std::string secretKey;
    std::string controlKey;
    /// The client's key for the account service, which that service's SDK requires. Generated if empty.
    std::string accountKey;
    /// The client's key for the server that collects usage reports: six digits. Generated if empty.
    std::string analyticsKey;
    /// The client's key for the SDK that counts starts: ten hexadecimal digits. Generated if empty.
    std::string statisticsKey;
    /// The client's id at the speech service: eight digits. Generated if empty.
    std::string voiceAppId;
    /// Secret salts for signing requests to the services that make avatars from photos and from sentences: 32
    /// hexadecimal digits each. Generated if empty.
    std::string photoSalt, sentenceSalt;
    /// `unitServiceId`: the client's id at the dialogue service, "S" and five digits. `smartChatSkillId`: id
    /// of the assistant's skill at the chat service, three digits. Generated if empty.
    std::string unitServiceId, smartChatSkillId;
    /// The client's id and key at the lip-sync service. `lipSyncAppId`: 15 digits. `lipSyncAppKey`: 20
    /// lower-case letters and digits. Generated if empty.
    std::string lipSyncAppId, lipSyncAppKey;

    /// The certificate authority that signs the server's TLS certificate: the authority's own certificate and
    /// private key as PEM. Generated if empty.
    std::string authority;
    /// File to which the server writes the certificate of `authority`. If empty, a temporary file that is
    /// deleted when the server ends.
    std::filesystem::path authorityFile;
    /// Names and IP addresses of hosts for which the TLS certificate is valid.
    std::vector<std::string> certificateHosts = {"localhost", "127.0.0.1"};

    /// Folder that the routes serve below /content. If empty, they serve nothing there.
    std::filesystem::path contentFolder;
    /// Folder with the files that can be edited while the server runs (see LiveFile.h). If empty, the server
    /// uses answers/ in the source tree.
    std::filesystem::path answersFolder;

    /// File that stores which portraits users have set. Pictures that they have uploaded are in a folder
    /// beside it. If empty, both are lost when the server ends.
    std::filesystem::path portraitsFile;
    /// File that stores the users' roles, which are their characters in the world. If empty, they are lost
    /// when the server ends.
    std::filesystem::path rolesFile;
    /// File that stores the messages that users have written. Voice messages are in a folder beside it. If
    /// empty, both are lost when the server ends.
    std::filesystem::path messagesFile;
    /// File that stores which device, account-service cookie or phone number belongs to which account. If
    /// empty, this is lost when the server ends.
    std::filesystem::path accountsFile;

    /// Accounts that may enter the world.
    std::shared_ptr<Accounts> accounts = std::make_shared<Accounts>();
    /// Number of residents (characters that the server controls) who walk around the town square. The other
    /// residents always stand in one place.
    int residents = 12;
    /// The server simulates a queue of users who want to enter the world. `queue`: number of others who are
    /// ahead of each user. `queuePace`: time that each of them takes.
    uint32_t queue = 2;
    std::chrono::milliseconds queuePace{0};

    /// Time without open connections after which the server ends by itself. 0: it never does.
    std::chrono::milliseconds linger{0};
    /// Returns whether clients are running that may connect again. The server doesn't end by itself as long
    /// as this is true. May be null.
    std::function<bool()> hasClients;
    /// Number of requests that Requests() remembers; older ones are dropped.
    size_t rememberedRequests = 10000;
    /// Called with a line for each request and failure. Runs on the server's thread, or on the thread that
    /// calls AddRoutes(). The lines contain no secrets.
    std::function<void(const std::string& line)> log;
};

/// A server on loopback that stands in for all servers the client talks to. Supports HTTP/1.1, TLS and
/// WebSocket, and can simulate faults.
///
/// One thread runs all handlers, so they share data without locks. They must not block, and objects that they
/// refer to must outlive the server. The functions of this class can be called from any thread unless their
/// comment says otherwise. A new server has no routes; AddRoutes() (routes/Routes.h) adds those of
/// `ostrel-server`.
///
///     LocalServer server;
///     server.Route("GET", "/name", [](const Request&, Reply reply) { reply.Send("Ostrel"); });
///     server.AddFault("/name", {.times = 1, .cutAfter = 3});
///     server.Start();
///     Fetch(server.Url("/name"));  // breaks after "Ost"
///     Fetch(server.Url("/name"));  // "Ostrel"
class LocalServer {
public:
    using Handler = std::function<void(const Request&, Reply)>;
    using SocketHandler = std::function<void(const Request& opening, Socket)>;

    explicit LocalServer(ServerOptions options = {});
    /// Closes all connections.
    ~LocalServer();

    /// Begins to accept connections. Throws std::runtime_error if a port is taken.
    void Start();
    /// Blocks until the server has ended by itself (see ServerOptions::linger).
    void WaitForEnd();

    /// Url() returns "http://127.0.0.1:PORT" followed by `path`, and SecureUrl() the same for "https". Call
    /// them after Start().
    std::string Url(const std::string& path) const;
    std::string SecureUrl(const std::string& path) const;
    /// Returns `text` with the server's address in place of each "{server}". Files use this placeholder
    /// because they can't know the port.
    std::string InsertServerAddress(std::string text) const;
    /// Returns the file with the certificate (PEM) that clients must trust to use SecureUrl().
    std::filesystem::path AuthorityFile() const;
    /// Returns the options, with all values that the server has generated. The ports are known after Start().
    const ServerOptions& Options() const;

    /// Sets the handler for a method and path, in place of an earlier one. A path that ends in "*" matches
    /// all paths with that prefix; an exact match wins, then the longest prefix. Handlers for GET also get
    /// HEAD requests.
    void Route(const std::string& method, const std::string& path, Handler handler);
    /// Serves the files of `folder` below `path`, such as "/files".
    void ServeFolder(const std::string& path, const std::filesystem::path& folder);
    void OnSocket(const std::string& path, SocketHandler handler);

    /// Adds a fault to a path, which may end in "*" as for Route(). Several faults of a path take effect one
    /// after the other, each until its `times` are used up.
    void AddFault(const std::string& path, const Fault& fault);
    void ClearFaults();

    /// Returns the requests in the order in which they arrived, including those that met a fault.
    std::vector<Request> Requests() const;
    /// Blocks until at least `count` requests have arrived, then returns all of them. Throws
    /// std::runtime_error after 10 seconds.
    std::vector<Request> WaitForRequests(size_t count) const;
    size_t OpenConnectionCount() const;
    /// Returns a pointer that counts as an open connection until it is released. Use this for connections
    /// that another class serves, so that they also keep the server from ending by itself. Release the
    /// pointer before the server is destroyed.
    std::shared_ptr<void> CountConnection();

    /// Runs the action on the server's thread and returns when it has run.
    void Run(const std::function<void()>& action) const;
    /// Runs the action on the server's thread after the delay, unless the server ends before.
    void After(std::chrono::milliseconds delay, std::function<void()> action) const;
    /// Runs slow work on another thread. Then calls `then` on the server's thread with the result, or with
    /// std::nullopt if `work` has thrown, which is logged. `thread` is any name: work with the same name runs
    /// on the same thread, in order. When the server is destroyed, it waits for work that is running and
    /// drops the rest. Call this on the server's thread.
    ///
    ///     const auto send = [reply](const std::optional<Speech>& said) { ... };
    ///     server.RunInBackground("speaking", [text] { return Say(text); }, send);
    template <typename Work, typename Then>
    void RunInBackground(const std::string& thread, Work work, Then then) const {
        const auto result = std::make_shared<std::optional<std::invoke_result_t<Work&>>>();
        QueueWork(
            thread, [result, work = std::move(work)] { result->emplace(work()); },
            [result, then = std::move(then)] { then(*result); });
    }

    /// Returns how many calls of RunInBackground() for this thread aren't finished yet. Call this on the
    /// server's thread.
    size_t PendingWork(const std::string& thread) const;

private:
    void QueueWork(const std::string& thread, std::function<void()> work, std::function<void()> then) const;

    class Impl;
    std::unique_ptr<Impl> m_impl;
};

}  // namespace outside
