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

/// Everything has a default that suits a test: free ports, fresh keys, a fresh authority.
struct ServerOptions {
    /// 0 takes a free one.
    uint16_t port = 0;
    uint16_t securePort = 0;
    /// That of CloudControl, which is made beside the server.
    uint16_t cloudPort = 0;

    /// The pair that signs calls, and the key that guards the control routes. Empty ones are made.
    std::string accessKey;
    std::string secretKey;
    std::string controlKey;
    /// The client's own at the account service, which its SDK wants to see. An empty one is made.
    std::string accountKey;
    /// The client's own at the collector of usage reports: six digits. An empty one is made.
    std::string analyticsKey;
    /// The client's own at the SDK that counts starts: ten hexadecimal digits. An empty one is made.
    std::string statisticsKey;
    /// The client's own at the speech service: eight digits. An empty one is made.
    std::string voiceAppId;
    /// What signs requests to the makers of avatars, from a photo and from a sentence: 32 hexadecimal digits
    /// each. Empty ones are made.
    std::string photoSalt, sentenceSalt;
    /// The client's own at the dialogue service ("S" and five digits), and the assistant's skill at the chat
    /// service (three digits). Empty ones are made.
    std::string unitServiceId, smartChatSkillId;
    /// The client's own at the lip-sync service: 15 digits, and 20 lower-case letters and digits. Empty ones
    /// are made.
    std::string lipSyncAppId, lipSyncAppKey;

    /// The authority behind the TLS certificate: its certificate and private key as PEM. Empty: a new one.
    std::string authority;
    /// Where its certificate is written. Empty: a temporary file that goes with the server.
    std::filesystem::path authorityFile;
    /// Hosts for which the TLS certificate is good.
    std::vector<std::string> certificateHosts = {"localhost", "127.0.0.1"};

    /// What the routes serve below /content. Empty: nothing.
    std::filesystem::path contentFolder;
    /// The files that a person may edit while the server runs (see LiveFile.h). Empty: those in answers/.
    std::filesystem::path answers;

    /// Where it is kept which portraits users have set; pictures that they sent are in a folder beside it.
    /// Empty: they go with the server.
    std::filesystem::path portraits;
    /// Where the users' roles are kept, with their names and looks. Empty: they go with the server.
    std::filesystem::path roles;
    /// Where it is kept what people have written; voice messages are in a folder beside it. Empty: that goes
    /// with the server.
    std::filesystem::path messages;
    /// Where it is kept whose account is which. Empty: that goes with the server.
    std::filesystem::path owners;

    /// Who may enter the world.
    std::shared_ptr<Accounts> accounts = std::make_shared<Accounts>();
    /// How many people walk the square by themselves.
    int residents = 12;
    /// How many are ahead of everybody who enters the world, and how long each of them takes.
    uint32_t queue = 2;
    std::chrono::milliseconds queuePace{0};

    /// The server ends by itself after so long without an open connection. 0: never.
    std::chrono::milliseconds linger{0};
    /// Whether there are some that may connect again: then it doesn't end.
    std::function<bool()> hasClients;
    /// How many requests Requests() remembers; older ones are dropped.
    size_t remembered = 10000;
    /// Gets one line for each request and failure, on the server's thread. No line holds a secret.
    std::function<void(const std::string& line)> log;
};

/// Stands in for everything the client talks to over the network: HTTP/1.1, TLS and WebSocket on
/// loopback, with faults on demand.
///
/// One thread runs all handlers, so they share data without locks; they must not block, and what they refer
/// to must outlive the server. Every function here may be called from any thread. A new server knows no path;
/// AddRoutes (routes/Routes.h) gives it those of `ostrel-server`.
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
    /// Ends every connection.
    ~LocalServer();

    /// Answers from here on. Throws std::runtime_error when a port is taken.
    void Start();
    /// Blocks until the server has ended by itself (see ServerOptions::linger).
    void Wait();

    /// "http://127.0.0.1:PORT" and "https://127.0.0.1:PORT" with the path behind; valid after Start.
    std::string Url(const std::string& path) const;
    std::string SecureUrl(const std::string& path) const;
    /// Puts the server's address in place of each "{server}": files can't know its port.
    std::string WithAddress(std::string text) const;
    /// The certificate (PEM) that a client must trust for SecureUrl.
    std::filesystem::path AuthorityFile() const;
    /// With everything filled in that was left to the server; the ports after Start.
    const ServerOptions& Options() const;

    /// A path that ends in "*" takes all that begin like it; the longest one that fits wins. The same path
    /// again replaces. GET answers HEAD too.
    void Route(const std::string& method, const std::string& path, Handler handler);
    /// The files of a folder, below a path such as "/files".
    void Serve(const std::string& path, const std::filesystem::path& folder);
    void OnSocket(const std::string& path, SocketHandler handler);

    /// Paths as for Route. Faults of one path are met in the order added, each until its times are used up.
    void AddFault(const std::string& path, const Fault& fault);
    void ClearFaults();

    /// All requests in the order in which they arrived, those that met a fault included.
    std::vector<Request> Requests() const;
    /// The same, once there are so many; throws std::runtime_error when that takes 10 seconds.
    std::vector<Request> WaitForRequests(size_t count) const;
    size_t OpenConnections() const;
    /// For who is served another way than above: counts as an open connection until it is let go, which must
    /// be before the server's end.
    std::shared_ptr<void> CountConnection();

    /// Runs the action on the server's thread and returns when it has run.
    void Run(const std::function<void()>& action) const;
    /// Runs the action on the server's thread after the delay, unless the server ends before.
    void After(std::chrono::milliseconds delay, std::function<void()> action) const;
    /// For what takes long: works it out on another thread, and gives `then` the result on the server's; none
    /// when the work has thrown, and the log says why. Works for the same thread go one after the other; it
    /// starts with the first one. The server's end waits for those in hand and drops the rest. On the
    /// server's thread.
    ///
    ///     const auto send = [reply](const std::optional<Speech>& said) { ... };
    ///     server.Work("speaking", [text] { return Say(text); }, send);
    template <typename Make, typename Then>
    void Work(const std::string& thread, Make work, Then then) const {
        const auto result = std::make_shared<std::optional<std::invoke_result_t<Make&>>>();
        WorkOn(
            thread, [result, work = std::move(work)] { result->emplace(work()); },
            [result, then = std::move(then)] { then(*result); });
    }

    /// How many works for the same thread haven't come to their end. On the server's thread.
    size_t Waiting(const std::string& thread) const;

private:
    void WorkOn(const std::string& thread, std::function<void()> work, std::function<void()> then) const;

    class Trunk;
    std::unique_ptr<Trunk> m_trunk;
};

}  // namespace outside
