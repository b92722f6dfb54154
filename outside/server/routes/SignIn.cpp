#include "outside/server/Certificate.h"
#include "outside/server/Codes.h"
#include "outside/server/File.h"
#include "outside/server/Json.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"

#include <algorithm>
#include <map>
#include <set>

namespace outside {

namespace {

/// What a sign-in can be refused with.
struct Refusal {
    int code;
    std::string reason;
};

/// Who signs in with this request; the same text is the same account for ever. Throws a Refusal.
using Identify = std::function<std::string(const Request& request, const Json& body)>;

/// There is no network of phones here: the code for a number is its last six digits.
std::string PhoneCode(const std::string& phone) {
    return phone.substr(phone.size() - std::min<size_t>(phone.size(), 6));
}

std::string ByDevice(const Request&, const Json& body) {
    std::string device = body.at("anonymousId");
    if (device.empty()) throw Refusal{1001, "which device?"};
    return "device " + device;
}

/// The account service would be asked here whose cookie it is. Its pages give it another name than its SDK.
std::string ByCookie(const Request& request, const Json&) {
    std::string cookie = request.Cookie("KAVRO");
    if (cookie.empty()) cookie = request.Cookie("ENKAVRO");
    if (cookie.empty()) throw Refusal{1002, "the account service's cookie is missing"};
    return "account " + cookie;
}

std::string ByPhone(const Request&, const Json& body) {
    std::string phone = body.at("phone_number"), code = body.at("verification_code");
    if (phone.empty() || code != PhoneCode(phone)) throw Refusal{30002, "the code is wrong"};
    return "phone " + phone;
}

/// Whose account is which.
class Owners {
public:
    explicit Owners(std::filesystem::path file) : m_file(std::move(file)) {
        const Json kept = Json::parse(ReadFile(m_file), nullptr, false);
        if (!kept.is_object()) return;
        for (const auto& [who, account] : kept.items()) {
            if (account.is_string() && m_taken.insert(account).second) m_accounts[who] = account;
        }
    }

    /// That of a text from Identify; a free one at its first sign-in.
    std::string AccountOf(const std::string& who) {
        // The text may hold a secret.
        const std::string key = Sha256(who);
        if (const auto known = m_accounts.find(key); known != m_accounts.end()) return known->second;
        // Two texts may lead to one number, and whoever tries long enough finds them.
        std::string account;
        size_t number = std::hash<std::string>()(who) % 900'000'000;
        do {
            account = std::to_string(100'000'000 + number++ % 900'000'000);
        } while (!m_taken.insert(account).second);
        m_accounts[key] = account;
        if (!m_file.empty()) WriteFile(m_file, Json(m_accounts).dump(2) + "\n");
        return account;
    }

private:
    std::filesystem::path m_file;
    /// By the text's digest.
    std::map<std::string, std::string> m_accounts;
    std::set<std::string> m_taken;
};

LocalServer::Handler SignIn(const LocalServer& server, const std::shared_ptr<Owners>& owners,
                            Identify identify) {
    return OnlySigned(server, [&server, owners, identify](const Request& request, Reply reply) {
        try {
            std::string account = owners->AccountOf(identify(request, ParseJson(request.body)));
            std::string token = RandomKey(24);
            server.Options().accounts->Set(account, token);
            reply.Header("Set-Cookie", "vr-account-id=" + account + "; Path=/");
            reply.Header("Set-Cookie", "X-telvovr-auth-token=" + token + "; Path=/; HttpOnly");
            Send(reply, {{"error_code", 0}, {"error_msg", ""}});
        } catch (const Refusal& refusal) {
            Send(reply, {{"error_code", refusal.code}, {"error_msg", refusal.reason}});
        }
    });
}

/// A call of somebody who is signed in.
LocalServer::Handler OwnAccount(const LocalServer& server,
                                std::function<Json(const std::string& account)> act) {
    return [&server, act](const Request& request, Reply reply) {
        std::string account = server.Options().accounts->Find(request);
        if (account.empty()) return (void)reply.Status(401).Send("nobody is signed in\n");
        Send(reply, act(account));
    };
}

}  // namespace

/// Signing in, as a device, with an account or with a phone, and what belongs to it. The world lets in whom
/// these routes have let in.
void AddSignIn(LocalServer& server) {
    const auto owners = std::make_shared<Owners>(server.Options().owners);
    const std::string sign = "/vr/account/platform/auth/v1/";
    server.Route("POST", sign + "anonymous/login", SignIn(server, owners, ByDevice));
    server.Route("POST", sign + "pass/login", SignIn(server, owners, ByCookie));
    server.Route("POST", sign + "verification_code/verify", SignIn(server, owners, ByPhone));
    server.Route("POST", sign + "verification_code/get", OnlySigned(server, [](const Request&, Reply reply) {
                     Send(reply, {{"error_code", 0}, {"error_msg", ""}});
                 }));

    const std::string own = "/ostrel/api/v2/";
    server.Route(
        "GET", own + "vr/client/tenant/query",
        OnlySigned(server, OwnAccount(server, [](const std::string&) {
                       return Json{{"code", 0}, {"message", ""}, {"data", {{"tenant_id", "ostrel"}}}};
                   })));
    // Whether the account that a client remembers is still good.
    server.Route("GET", own + "vr/client/user/info", OwnAccount(server, [](const std::string&) {
                     return Json{{"error_code", "suc0000"}};
                 }));
    server.Route("POST", own + "client/user/cancel",
                 OnlySigned(server, OwnAccount(server, [&server](const std::string& account) {
                                server.Options().accounts->Remove(account);
                                return Json{{"code", 0}, {"message", ""}};
                            })));
}

}  // namespace outside
