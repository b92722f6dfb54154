#include "outside/server/LocalServer.h"

#include "outside/server/Certificate.h"
#include "outside/server/Connection.h"
#include "outside/server/File.h"
#include "outside/server/Site.h"
#include "outside/server/Text.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>

#include <future>
#include <map>
#include <random>
#include <stdexcept>
#include <thread>

namespace outside {

using namespace std::chrono_literals;

namespace {

/// Returns a random number with this many digits, as text. The first digit isn't 0.
std::string RandomNumber(int digits) {
    uint64_t least = 1;
    for (int i = 1; i < digits; ++i) least *= 10;
    const uint64_t random = std::stoull(RandomKey(8), nullptr, 16);
    return std::to_string(least + random % (9 * least));
}

/// Generates all keys and ids that are empty, in the forms that ServerOptions describes. RandomKey() returns
/// two digits for each byte.
void GenerateMissingKeys(ServerOptions& options) {
    if (options.accessKey.empty()) options.accessKey = RandomKey(16);
    if (options.secretKey.empty()) options.secretKey = RandomKey(32);
    if (options.controlKey.empty()) options.controlKey = RandomKey(32);
    if (options.accountKey.empty()) options.accountKey = RandomKey(16);
    if (options.photoSalt.empty()) options.photoSalt = RandomKey(16);
    if (options.sentenceSalt.empty()) options.sentenceSalt = RandomKey(16);
    if (options.analyticsKey.empty()) options.analyticsKey = RandomNumber(6);
    if (options.statisticsKey.empty()) options.statisticsKey = RandomKey(5);
    if (options.voiceAppId.empty()) options.voiceAppId = RandomNumber(8);
    if (options.unitServiceId.empty()) options.unitServiceId = "S" + RandomNumber(5);
    if (options.smartChatSkillId.empty()) options.smartChatSkillId = RandomNumber(3);
    if (options.lipSyncAppId.empty()) options.lipSyncAppId = RandomNumber(15);
    if (options.lipSyncAppKey.empty()) options.lipSyncAppKey = RandomKey(10);
}

}  // namespace

/// The server's thread, the sockets on which it listens, and the threads for slow work.
class LocalServer::Impl {
public:
    explicit Impl(ServerOptions given);
    ~Impl();

    void Start();
    void Run(const std::function<void()>& action);
    void After(std::chrono::milliseconds delay, std::function<void()> action);
    void QueueWork(const std::string& thread, std::function<void()> work, std::function<void()> then);

    ServerOptions options;
    Site site;
    /// Number of unfinished calls of QueueWork() for each thread.
    std::map<std::string, size_t> pendingWork;
    /// Fulfilled when the server has ended by itself.
    std::promise<void> ended;
    std::shared_future<void> whenEnded = ended.get_future().share();

private:
    void Listen(tcp::acceptor& acceptor, uint16_t& port);
    net::awaitable<void> Accept(tcp::acceptor& acceptor, bool secure);
    net::awaitable<void> ServeConnection(tcp::socket socket, bool secure);
    net::awaitable<void> EndWhenQuiet();
    void CatchAndLog(const std::function<void()>& action);

    bool m_isAuthorityFileTemporary = false;
    net::ssl::context m_tls{net::ssl::context::tls_server};
    /// Runs everything on the server's thread. `m_work` keeps it running while there is nothing to do.
    net::io_context m_context{1};
    net::executor_work_guard<net::io_context::executor_type> m_work{m_context.get_executor()};
    tcp::acceptor m_plain{m_context};
    tcp::acceptor m_secure{m_context};
    std::thread m_serverThread;
    /// Threads for slow work, by name. They are the last member, so that they end first: until then, they may
    /// post results to `m_context`.
    std::map<std::string, net::thread_pool> m_workers;
};

LocalServer::Impl::Impl(ServerOptions given) : options(std::move(given)) {
    GenerateMissingKeys(options);
    if (options.authority.empty()) options.authority = MakeAuthority();
    if (!options.log) options.log = [](const std::string&) {};

    m_isAuthorityFileTemporary = options.authorityFile.empty();
    if (m_isAuthorityFileTemporary) {
        options.authorityFile = std::filesystem::temp_directory_path() / ("ostrel-" + RandomKey(8) + ".pem");
    }
    // Clients read this file to trust the certificates that the authority issues.
    WriteFile(options.authorityFile, PublicPart(options.authority));

    const std::string certificateAndKey = IssueCertificate(options.authority, options.certificateHosts);
    m_tls.use_certificate_chain(net::buffer(certificateAndKey));
    m_tls.use_private_key(net::buffer(certificateAndKey), net::ssl::context::pem);

    site.rememberedRequests = options.rememberedRequests;
    site.log = options.log;
    m_serverThread = std::thread([this] { m_context.run(); });
}

LocalServer::Impl::~Impl() {
    m_context.stop();
    m_serverThread.join();
    std::error_code ignored;
    if (m_isAuthorityFileTemporary) std::filesystem::remove(options.authorityFile, ignored);
}

void LocalServer::Impl::Start() {
    Listen(m_plain, options.port);
    Listen(m_secure, options.securePort);
    net::co_spawn(m_context, Accept(m_plain, /*secure=*/false), net::detached);
    net::co_spawn(m_context, Accept(m_secure, /*secure=*/true), net::detached);

    site.quietSince = std::chrono::steady_clock::now();  // `options.linger` counts from here
    site.log("listens on port " + std::to_string(options.port) + ", with TLS on port " +
             std::to_string(options.securePort));
    if (options.linger > 0ms) net::co_spawn(m_context, EndWhenQuiet(), net::detached);
}

/// Listens on `port`. If `port` is 0, chooses a free one and stores it there. Chooses free ports below the
/// range that the system uses for outgoing connections. Otherwise, such a connection might occupy the port
/// when the server is started again.
void LocalServer::Impl::Listen(tcp::acceptor& acceptor, uint16_t& port) {
    constexpr uint16_t FirstPort = 12'000, LastPort = 32'000;
    std::random_device random;
    const bool takesAnyPort = port == 0;
    for (int triesLeft = 50; triesLeft > 0; --triesLeft) {
        if (takesAnyPort) port = std::uniform_int_distribution<uint16_t>(FirstPort, LastPort)(random);

        const tcp::endpoint endpoint(net::ip::address_v4::loopback(), port);
        boost::system::error_code error;
        acceptor.open(endpoint.protocol());
        acceptor.set_option(tcp::acceptor::reuse_address(true));
        acceptor.bind(endpoint, error);
        if (!error) acceptor.listen(net::socket_base::max_listen_connections, error);
        if (!error) return;

        acceptor.close();
        const bool canTryAnotherPort = takesAnyPort && triesLeft > 1;
        if (!canTryAnotherPort) throw boost::system::system_error(error, "port " + std::to_string(port));
    }
}

/// Serves each client that connects. Ends when `acceptor` is closed.
net::awaitable<void> LocalServer::Impl::Accept(tcp::acceptor& acceptor, bool secure) {
    while (acceptor.is_open()) {
        auto [error, socket] = co_await acceptor.async_accept(net::as_tuple(net::use_awaitable));
        if (!error) {
            net::co_spawn(m_context, ServeConnection(std::move(socket), secure), net::detached);
        } else if (acceptor.is_open()) {
            // Pause before the next try: the error may last, and would keep this thread busy.
            site.log("can't accept a connection: " + error.message());
            co_await net::steady_timer(m_context, 100ms).async_wait(net::use_awaitable);
        }
    }
}

net::awaitable<void> LocalServer::Impl::ServeConnection(tcp::socket socket, bool secure) {
    socket.set_option(tcp::no_delay(true));
    Connection connection(secure ? TcpStream(std::move(socket), m_tls) : TcpStream(std::move(socket)), site);
    co_await connection.Run();
}

/// Waits until no client has needed the server for the time `options.linger`. Then stops listening, and lets
/// WaitForEnd() return.
net::awaitable<void> LocalServer::Impl::EndWhenQuiet() {
    net::steady_timer timer(m_context);
    for (;;) {
        const auto now = std::chrono::steady_clock::now();
        // A client that is running may connect again, even if it has no connection now.
        const bool isNeeded = site.connections || (options.hasClients && options.hasClients());
        const auto lastNeeded = isNeeded ? now : site.quietSince;
        const auto end = lastNeeded + options.linger;
        if (end <= now) break;

        timer.expires_at(end);
        co_await timer.async_wait(net::use_awaitable);
    }

    site.log("stops: no client is connected any more");
    m_plain.close();
    m_secure.close();
    ended.set_value();
}

void LocalServer::Impl::Run(const std::function<void()>& action) {
    // On the server's own thread, run the action right here: that thread can't wait for itself.
    const bool isServerThread = std::this_thread::get_id() == m_serverThread.get_id();
    if (isServerThread) {
        action();
        return;
    }

    auto task = std::make_shared<std::packaged_task<void()>>(action);
    net::post(m_context, [task] { (*task)(); });
    // Wait for the end of the action. If it has thrown, get() throws the same exception here.
    task->get_future().get();
}

void LocalServer::Impl::After(std::chrono::milliseconds delay, std::function<void()> action) {
    Run([&] {
        auto timer = std::make_shared<net::steady_timer>(m_context, delay);
        // The callback holds the timer, which would be cancelled if it was destroyed.
        auto onTimeout = [this, timer, action = std::move(action)](beast::error_code) {
            CatchAndLog(action);
        };
        timer->async_wait(std::move(onTimeout));
    });
}

/// Runs `work` on the thread with this name, after earlier work there. Then runs `then` on the server's
/// thread, even if `work` has thrown an exception.
void LocalServer::Impl::QueueWork(const std::string& thread, std::function<void()> work,
                                  std::function<void()> then) {
    // A pool with one thread runs its work in order. It is created for the first work with this name.
    constexpr size_t ThreadCount = 1;
    net::thread_pool& worker = m_workers.try_emplace(thread, ThreadCount).first->second;
    ++pendingWork[thread];  // routes refuse requests when too much work is pending

    auto runOnWorker = [this, thread, work = std::move(work), then = std::move(then)]() mutable {
        try {
            work();
        } catch (const std::exception& error) {
            const std::string line = "work on the thread \"" + thread + "\" has failed: " + error.what();
            net::post(m_context, [this, line] { site.log(line); });
        }

        // Return to the server's thread.
        net::post(m_context, [this, thread, then = std::move(then)] {
            --pendingWork[thread];
            CatchAndLog(then);
        });
    };
    net::post(worker, std::move(runOnWorker));
}

/// Runs an action for which no caller waits. If it throws, logs that, and the server goes on.
void LocalServer::Impl::CatchAndLog(const std::function<void()>& action) {
    try {
        action();
    } catch (const std::exception&) {
        site.log("a delayed action, or one after work on another thread, has failed");
    }
}

LocalServer::LocalServer(ServerOptions options) : m_impl(std::make_unique<Impl>(std::move(options))) {}
LocalServer::~LocalServer() = default;

void LocalServer::Start() {
    m_impl->Run([this] { m_impl->Start(); });
}
void LocalServer::WaitForEnd() { m_impl->whenEnded.wait(); }

std::string LocalServer::Url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(m_impl->options.port) + path;
}
std::string LocalServer::SecureUrl(const std::string& path) const {
    return "https://127.0.0.1:" + std::to_string(m_impl->options.securePort) + path;
}
std::string LocalServer::InsertServerAddress(std::string text) const {
    constexpr std::string_view Placeholder = "{server}";
    size_t at = text.find(Placeholder);
    while (at != text.npos) {
        text.replace(at, Placeholder.size(), Url(""));
        at = text.find(Placeholder, at);
    }
    return text;
}
std::filesystem::path LocalServer::AuthorityFile() const { return m_impl->options.authorityFile; }
const ServerOptions& LocalServer::Options() const { return m_impl->options; }

void LocalServer::Route(const std::string& method, const std::string& path, Handler handler) {
    Run([&] { m_impl->site.routes[method + " " + path] = std::move(handler); });
}

void LocalServer::ServeFolder(const std::string& path, const std::filesystem::path& folder) {
    Route("GET", path + "/*", [path, folder](const Request& request, Reply reply) {
        const std::string name = request.path.substr(path.size() + 1);
        std::filesystem::path file = folder;
        for (const std::string& part : Split(name, '/')) {
            // Refuse names that lead out of the folder. The system ignores what follows a null character, so
            // ".." with one behind it would do that, too.
            const bool mayLeaveFolder = part == ".." || part.find('\0') != std::string::npos;
            if (mayLeaveFolder) {
                reply.Status(404).Send("no such file\n");
                return;
            }
            file /= part;
        }
        reply.SendFile(file);
    });
}

void LocalServer::OnSocket(const std::string& path, SocketHandler handler) {
    Run([&] { m_impl->site.sockets[path] = std::move(handler); });
}

void LocalServer::AddFault(const std::string& path, const Fault& fault) {
    Run([&] { m_impl->site.faults[path].push_back(fault); });
}

void LocalServer::ClearFaults() {
    Run([&] { m_impl->site.faults.Clear(); });
}

std::vector<Request> LocalServer::Requests() const {
    std::vector<Request> requests;
    Run([&] { requests.assign(m_impl->site.requests.begin(), m_impl->site.requests.end()); });
    return requests;
}

std::vector<Request> LocalServer::WaitForRequests(size_t count) const {
    const auto deadline = std::chrono::steady_clock::now() + 10s;
    for (;;) {
        std::vector<Request> requests = Requests();
        if (requests.size() >= count) return requests;
        if (std::chrono::steady_clock::now() > deadline) {
            throw std::runtime_error("only " + std::to_string(requests.size()) + " requests have arrived");
        }
        std::this_thread::sleep_for(2ms);
    }
}

size_t LocalServer::OpenConnectionCount() const {
    size_t count = 0;
    Run([&] { count = m_impl->site.connections; });
    return count;
}

std::shared_ptr<void> LocalServer::CountConnection() {
    Run([&] { ++m_impl->site.connections; });

    const auto onRelease = [this](void*) {
        Run([&] {
            --m_impl->site.connections;
            m_impl->site.quietSince = std::chrono::steady_clock::now();
        });
    };
    // This pointer owns no object. It only calls `onRelease` when its last copy is released.
    return std::shared_ptr<void>(nullptr, onRelease);
}

void LocalServer::Run(const std::function<void()>& action) const { m_impl->Run(action); }

void LocalServer::After(std::chrono::milliseconds delay, std::function<void()> action) const {
    m_impl->After(delay, std::move(action));
}

void LocalServer::QueueWork(const std::string& thread, std::function<void()> work,
                            std::function<void()> then) const {
    m_impl->QueueWork(thread, std::move(work), std::move(then));
}
size_t LocalServer::PendingWork(const std::string& thread) const { return m_impl->pendingWork[thread]; }

}  // namespace outside
