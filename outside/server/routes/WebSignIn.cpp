#include <algorithm>
#include <chrono>
#include <map>

#include "outside/server/Certificate.h"
#include "outside/server/File.h"
#include "outside/server/FromPage.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

namespace outside {

namespace {

using Clock = std::chrono::steady_clock;

/// A client that waits for somebody to confirm on another device.
struct Visitor {
    /// For the page that shows the code; everybody can read the code itself.
    std::string key;
    Clock::time_point end;
    /// When the page last asked how it stands.
    Clock::time_point asked{};
    /// What the page shows.
    std::string state = "waiting";
    /// Of the account that has confirmed.
    std::string cookie;
};

/// The client's page shows a code with an address. Whoever opens that in a browser of their own is asked
/// there whether they want to sign in, and the page gets the cookie of their account: once, and only by its
/// key.
class Door {
public:
    explicit Door(const LocalServer& server) : m_server(server) {}

    /// Everybody gets a code. When there are too many, one for which no page waits gives way.
    void Begin(const Json&, const Request&, const Reply& reply) {
        constexpr size_t Most = 1000;
        std::erase_if(m_visitors, [](const auto& entry) { return entry.second.end < Clock::now(); });
        if (m_visitors.size() >= Most)
            m_visitors.erase(std::ranges::min_element(m_visitors, {}, [](const auto& entry) {
                return std::pair(entry.second.asked, entry.second.end);
            }));
        const std::string code = RandomKey(6);
        const Visitor& visitor = m_visitors[code] = {RandomKey(16), Clock::now() + Patience};
        Send(reply, {{"code", code},
                     {"key", visitor.key},
                     {"address", m_server.Url("/q/" + code)},
                     {"seconds", Patience.count()}});
    }

    void Wait(const Json& body, const Request&, const Reply& reply) {
        const auto found = Find(body);
        if (found == m_visitors.end() || body.at("key") != found->second.key) return SendState(reply, "over");
        found->second.asked = Clock::now();
        const Visitor visitor = found->second;
        if (visitor.state == "refused" || visitor.state == "done") m_visitors.erase(found);
        if (visitor.state == "done")
            reply.Header("Set-Cookie", "ENKAVRO=" + visitor.cookie + "; Path=/; HttpOnly; SameSite=Lax");
        SendState(reply, visitor.state);
    }

    /// Who looks at the question may still refuse.
    void Look(const Json& body, const Request&, const Reply& reply) {
        const auto found = Find(body);
        if (found != m_visitors.end() && found->second.state == "waiting") found->second.state = "opened";
        SendState(reply, found == m_visitors.end() ? "over" : found->second.state);
    }

    /// Each browser is an account of its own. Its cookie doesn't come along when another site asks.
    void Answer(const Json& body, const Request& request, const Reply& reply) {
        const auto found = Find(body);
        const std::string cookie = request.Cookie("KAVRO");
        if (found == m_visitors.end() || found->second.state != "opened" || cookie.empty())
            return SendState(reply, "over");
        found->second.cookie = cookie;
        found->second.state = body.at("yes").get<bool>() ? "done" : "refused";
        SendState(reply, found->second.state);
    }

private:
    static constexpr std::chrono::seconds Patience{180};

    static void SendState(const Reply& reply, const std::string& state) { Send(reply, {{"state", state}}); }

    std::map<std::string, Visitor>::iterator Find(const Json& body) {
        const auto found = m_visitors.find(body.at("code").get<std::string>());
        return found != m_visitors.end() && found->second.end < Clock::now() ? m_visitors.end() : found;
    }

    const LocalServer& m_server;
    std::map<std::string, Visitor> m_visitors;
};

}  // namespace

/// Signing in by a code that is read with another device.
void AddWebSignIn(LocalServer& server) {
    const auto door = std::make_shared<Door>(server);
    const auto add = [&](const char* path, void (Door::*act)(const Json&, const Request&, const Reply&)) {
        server.Route("POST", path, FromPage(std::bind_front(act, door)));
    };
    add("/app/login/begin", &Door::Begin);
    add("/app/login/wait", &Door::Wait);
    add("/app/login/look", &Door::Look);
    add("/app/login/answer", &Door::Answer);
    server.Route(
        "GET", "/q/*",
        [page = AnswersFolder(server.Options()) / "web/confirm.html"](const Request& request, Reply reply) {
            // Anew each time: whoever comes back within a year stays the same account.
            std::string cookie = request.Cookie("KAVRO");
            if (cookie.empty()) cookie = RandomKey(32);
            reply.Header("Set-Cookie",
                         "KAVRO=" + cookie + "; Path=/; Max-Age=31536000; HttpOnly; SameSite=Lax");
            reply.Send(ReadFile(page), "text/html; charset=utf-8");
        });
}

}  // namespace outside
