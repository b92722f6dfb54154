#include <algorithm>
#include <chrono>
#include <map>

#include "outside/server/Certificate.h"
#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/OnlyOwnPages.h"
#include "outside/server/routes/Routes.h"

namespace outside {

namespace {

using Clock = std::chrono::steady_clock;

/// A client that shows a code, and waits until the user confirms the sign-in on another device.
struct PendingSignIn {
    /// Secret that only the client's page knows. The code itself can be read by anybody nearby.
    std::string pageKey;
    Clock::time_point end;
    /// Time at which the client's page last asked for `state`.
    Clock::time_point lastRequest{};
    /// What the client's page shows: "waiting", "opened", "refused" or "done".
    std::string state = "waiting";
    /// Cookie of the account that has confirmed the sign-in.
    std::string cookie;
};

/// Signs in a client by a code.
///
/// The client's page shows a web address with the code. The user opens the address in a browser on another
/// device, and is asked there whether to sign in. If the user agrees, the client's page gets the cookie of
/// that browser's account. The page has to send its key for this, and the cookie is handed out only once.
class CodeSignIn {
public:
    explicit CodeSignIn(const LocalServer& server) : m_server(server) {}

    /// Creates a code. If there are too many codes, first drops the one whose page has been silent for the
    /// longest time.
    void Begin(const Json&, const Request&, const Reply& reply) {
        constexpr size_t MostCodes = 1000;
        std::erase_if(m_pending, [](const auto& entry) { return entry.second.end < Clock::now(); });
        if (m_pending.size() >= MostCodes) {
            // If several pages have never asked for the state, drop the oldest code among theirs.
            const auto lastContact = [](const auto& entry) {
                return std::pair(entry.second.lastRequest, entry.second.end);
            };
            m_pending.erase(std::ranges::min_element(m_pending, {}, lastContact));
        }

        const std::string code = RandomKey(6);
        const PendingSignIn pending{.pageKey = RandomKey(16), .end = Clock::now() + CodeLifetime};
        m_pending[code] = pending;
        Send(reply, {{"code", code},
                     {"key", pending.pageKey},
                     {"address", m_server.Url("/q/" + code)},
                     {"seconds", CodeLifetime.count()}});
    }

    /// Tells the client's page whether the user has confirmed or refused the sign-in. If it's confirmed, the
    /// page also gets the cookie of the user's account, with which the client signs in.
    void SendCurrentState(const Json& body, const Request&, const Reply& reply) {
        const auto found = Find(body);
        if (found == m_pending.end() || body.at("key") != found->second.pageKey)
            return SendState(reply, "over");
        found->second.lastRequest = Clock::now();

        // The user's decision is handed out only once.
        const PendingSignIn pending = found->second;
        const bool isDecided = pending.state == "refused" || pending.state == "done";
        if (isDecided) m_pending.erase(found);

        if (pending.state == "done")
            reply.Header("Set-Cookie", "ENKAVRO=" + pending.cookie + "; Path=/; HttpOnly; SameSite=Lax");
        SendState(reply, pending.state);
    }

    /// Notes that the user has opened the code's address on the other device, but hasn't decided yet.
    void MarkOpened(const Json& body, const Request&, const Reply& reply) {
        const auto found = Find(body);
        if (found == m_pending.end()) return SendState(reply, "over");
        std::string& state = found->second.state;
        if (state == "waiting") state = "opened";
        SendState(reply, state);
    }

    /// Confirms or refuses the sign-in, as the user has decided in the browser on the other device. The
    /// client is signed in to that browser's account, which the cookie proves. Other sites can't confirm a
    /// sign-in, because browsers don't send the cookie with their requests.
    void HandleDecision(const Json& body, const Request& request, const Reply& reply) {
        const auto found = Find(body);
        const std::string cookie = request.Cookie("KAVRO");
        // The user can decide only once, and only after opening the code's address.
        if (found == m_pending.end() || found->second.state != "opened" || cookie.empty())
            return SendState(reply, "over");
        found->second.cookie = cookie;
        found->second.state = body.at("yes").get<bool>() ? "done" : "refused";
        SendState(reply, found->second.state);
    }

private:
    /// Time after which a code becomes invalid.
    static constexpr std::chrono::seconds CodeLifetime{180};

    static void SendState(const Reply& reply, const std::string& state) { Send(reply, {{"state", state}}); }

    /// Finds the sign-in with the code in `body`. Returns `m_pending.end()` if the code is unknown or no
    /// longer valid.
    std::map<std::string, PendingSignIn>::iterator Find(const Json& body) {
        const auto found = m_pending.find(body.at("code").get<std::string>());
        const bool isOutdated = found != m_pending.end() && found->second.end < Clock::now();
        return isOutdated ? m_pending.end() : found;
    }

    const LocalServer& m_server;
    /// The sign-ins that aren't finished yet, by code.
    std::map<std::string, PendingSignIn> m_pending;
};

}  // namespace

/// Adds the routes for signing in by a code that the user scans with another device.
void AddWebSignIn(LocalServer& server) {
    const auto signIn = std::make_shared<CodeSignIn>(server);
    using Method = void (CodeSignIn::*)(const Json&, const Request&, const Reply&);
    const auto addRoute = [&](const char* path, Method method) {
        server.Route("POST", path, OnlyOwnPages(std::bind_front(method, signIn)));
    };
    // The client's page uses the first two routes, the browser on the other device the last two.
    addRoute("/app/login/begin", &CodeSignIn::Begin);
    addRoute("/app/login/wait", &CodeSignIn::SendCurrentState);
    addRoute("/app/login/look", &CodeSignIn::MarkOpened);
    addRoute("/app/login/answer", &CodeSignIn::HandleDecision);

    // The address of each code shows a page on which the user confirms the sign-in.
    const std::filesystem::path page = AnswersFolder(server.Options()) / "web/confirm.html";
    const auto sendConfirmPage = [page](const Request& request, Reply reply) {
        // The cookie identifies the browser's account. Set it at each visit, so that it's valid for another
        // year.
        std::string cookie = request.Cookie("KAVRO");
        if (cookie.empty()) cookie = RandomKey(32);
        reply.Header("Set-Cookie", "KAVRO=" + cookie + "; Path=/; Max-Age=31536000; HttpOnly; SameSite=Lax");
        reply.Send(ReadFile(page), "text/html; charset=utf-8");
    };
    server.Route("GET", "/q/*", sendConfirmPage);
}

}  // namespace outside
