#include "outside/server/Certificate.h"
#include "outside/server/Encoding.h"
#include "outside/server/File.h"
#include "outside/server/Json.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"

#include <algorithm>
#include <map>
#include <set>

namespace outside {

namespace {

/// The error that the client gets if its sign-in is refused.
struct Refusal {
    int code;
    std::string reason;
};

/// Returns a text that identifies the user who sends this sign-in request, for example "phone 123". The same
/// text always leads to the same account. Throws a Refusal if the sign-in is invalid.
using Identify = std::function<std::string(const Request& request, const Json& body)>;

/// Returns the verification code for a phone number. It's always the last six digits, because this server
/// can't send text messages.
std::string PhoneCode(const std::string& phone) {
    return phone.substr(phone.size() - std::min<size_t>(phone.size(), 6));
}

std::string IdentifyByDevice(const Request&, const Json& body) {
    std::string device = body.at("anonymousId");
    if (device.empty()) throw Refusal{1001, "the device id is missing"};
    return "device " + device;
}

/// Identifies the user by the cookie of the account service. Accepts any cookie, since there is no account
/// service to ask. The service's SDK and its web pages use different names for the cookie.
std::string IdentifyByCookie(const Request& request, const Json&) {
    std::string cookie = request.Cookie("KAVRO");
    if (cookie.empty()) cookie = request.Cookie("ENKAVRO");
    if (cookie.empty()) throw Refusal{1002, "the account service's cookie is missing"};
    return "account " + cookie;
}

std::string IdentifyByPhone(const Request&, const Json& body) {
    std::string phone = body.at("phone_number"), code = body.at("verification_code");
    if (phone.empty() || code != PhoneCode(phone)) throw Refusal{30002, "the code is wrong"};
    return "phone " + phone;
}

/// Knows which account belongs to which user, and saves this to `file`. If `file` is empty, saves nothing.
class AccountRegistry {
public:
    /// Loads the accounts that earlier runs have saved.
    explicit AccountRegistry(std::filesystem::path file) : m_file(std::move(file)) {
        const Json saved = Json::parse(ReadFile(m_file), /*callback=*/nullptr, /*allow_exceptions=*/false);
        if (!saved.is_object()) return;
        for (const auto& [digest, account] : saved.items()) {
            if (!account.is_string()) continue;
            // Two users never share an account, even if the file says so.
            const bool isFree = m_taken.insert(account).second;
            if (isFree) m_accounts[digest] = account;
        }
    }

    /// Returns a user's account number. Assigns a free one at the first sign-in. `user`: the text that
    /// identifies the user (see Identify).
    std::string FindOrCreate(const std::string& user) {
        // Store only a digest, since the text may contain a secret, such as a cookie.
        const std::string digest = Sha256(user);
        if (const auto known = m_accounts.find(digest); known != m_accounts.end()) return known->second;

        // Account numbers have nine digits.
        constexpr size_t Smallest = 100'000'000, Count = 900'000'000;
        size_t number = std::hash<std::string>()(user) % Count;
        std::string account = std::to_string(Smallest + number);
        // An attacker could search for a text with the same hash to get into another user's account. So if
        // the number is in use, take the next free one.
        while (m_taken.contains(account)) {
            ++number;
            account = std::to_string(Smallest + number % Count);
        }
        m_taken.insert(account);

        m_accounts[digest] = account;
        if (!m_file.empty()) WriteFile(m_file, Json(m_accounts).dump(2) + "\n");
        return account;
    }

private:
    std::filesystem::path m_file;
    /// Account numbers, by the SHA-256 digest of the text that identifies the user.
    std::map<std::string, std::string> m_accounts;
    /// All account numbers in `m_accounts`.
    std::set<std::string> m_taken;
};

/// Returns the handler for one way of signing in. The response sets two cookies: the account and a new token,
/// with which the client proves that it's signed in. The account's earlier token becomes invalid.
LocalServer::Handler SignInHandler(const LocalServer& server,
                                   const std::shared_ptr<AccountRegistry>& registry, Identify identify) {
    return RequireSignature(server, [&server, registry, identify](const Request& request, Reply reply) {
        try {
            std::string account = registry->FindOrCreate(identify(request, ParseJson(request.body)));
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

/// Returns a handler that calls `act` with the account of the signed-in user and sends the result. If nobody
/// is signed in, the response has status 401.
LocalServer::Handler WithAccount(const LocalServer& server,
                                 std::function<Json(const std::string& account)> act) {
    return [&server, act](const Request& request, Reply reply) {
        std::string account = server.Options().accounts->Find(request);
        if (account.empty())
            reply.Status(401).Send("nobody is signed in\n");
        else
            Send(reply, act(account));
    };
}

}  // namespace

/// Adds the routes for signing in with a device, an account-service cookie or a phone number, and those for
/// the signed-in account. The world server only lets in accounts that have signed in here.
void AddSignIn(LocalServer& server) {
    const auto registry = std::make_shared<AccountRegistry>(server.Options().accountsFile);
    const std::string signIn = "/vr/account/platform/auth/v1/";
    server.Route("POST", signIn + "anonymous/login", SignInHandler(server, registry, IdentifyByDevice));
    server.Route("POST", signIn + "pass/login", SignInHandler(server, registry, IdentifyByCookie));
    server.Route("POST", signIn + "verification_code/verify",
                 SignInHandler(server, registry, IdentifyByPhone));

    // Clients ask here for a text message with the code. There is nothing to send (see PhoneCode()).
    const auto onCodeRequest = [](const Request&, Reply reply) {
        Send(reply, {{"error_code", 0}, {"error_msg", ""}});
    };
    server.Route("POST", signIn + "verification_code/get", RequireSignature(server, onCodeRequest));

    const std::string api = "/ostrel/api/v2/";
    // Clients send the id of their account's tenant with all later requests. There is only one tenant.
    const auto getTenant = [](const std::string&) {
        return Json{{"code", 0}, {"message", ""}, {"data", {{"tenant_id", "ostrel"}}}};
    };
    server.Route("GET", api + "vr/client/tenant/query",
                 RequireSignature(server, WithAccount(server, getTenant)));

    // Clients ask here whether the account that they remember is still valid.
    const auto confirmAccount = [](const std::string&) { return Json{{"error_code", "suc0000"}}; };
    server.Route("GET", api + "vr/client/user/info", WithAccount(server, confirmAccount));

    // Users close their account here. The server only signs them out, and they get the same account again at
    // the next sign-in.
    const auto closeAccount = [&server](const std::string& account) {
        server.Options().accounts->Remove(account);
        return Json{{"code", 0}, {"message", ""}};
    };
    server.Route("POST", api + "client/user/cancel",
                 RequireSignature(server, WithAccount(server, closeAccount)));
}

}  // namespace outside
