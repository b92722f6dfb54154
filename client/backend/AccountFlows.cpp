#include "client/backend/HttpProtocol.h"
#include "client/backend/NetUtils.h"
#include "client/backend/RestApiManager.h"
#include "client/backend/RestRecords.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Device.h"
#include "engine/device/Preferences.h"

namespace Telvo::Zuzi::QEL::RestApi {

using APPFramework::Utility::LoggerUtils;
using engine::HttpHeaders;
using engine::JsonData;
using engine::Preferences;
using Protocol::HttpProtocol;
using Protocol::Text;

/// A kind of account request: its address, and how to send it.
struct Endpoint {
    const char* method;
    std::string (*url)();
    bool isSigned = true;
    /// Whether to send the signed-in account and its token.
    bool withLogin = false;
    /// In seconds; 0 means no timeout.
    int timeout = 0;
};

namespace {

constexpr Endpoint AnonymousLogin{.method = "POST", .url = HttpProtocol::VR_SERVER_ANONYMOUS_LOGIN_URL};
constexpr Endpoint AccountLogin{.method = "POST", .url = HttpProtocol::VR_SERVER_LOGIN_URL};
constexpr Endpoint PhoneCode{.method = "POST", .url = HttpProtocol::SMSCODE_GET, .timeout = 15};
constexpr Endpoint PhoneLogin{.method = "POST", .url = HttpProtocol::SMSCODE_VERIFY, .timeout = 15};
constexpr Endpoint TenantQuery{.method = "GET", .url = HttpProtocol::TENANT_URL, .withLogin = true};
constexpr Endpoint AccountDeletion{
    .method = "POST", .url = HttpProtocol::ACCOUNT_CANCEL, .withLogin = true, .timeout = 15};
constexpr Endpoint SandboxProxies{
    .method = "GET", .url = HttpProtocol::PROXY_DEVELOPER_URL, .isSigned = false, .withLogin = true};

/// Name of the preference for the id of a temporary account: one that the user has signed in to anonymously
/// or by phone. The next sign-in with an account or a phone number sends this id, so that the server can
/// merge the temporary account with the new one. Empty after a sign-in with an account.
constexpr const char* TemporaryAccountKey = "anonymousAccountId";

struct Answer {
    const HttpHeaders& headers;
    const Text& text;
};

/// Thrown if the server has understood a request but responds with an error code.
struct Refusal : std::runtime_error {
    explicit Refusal(int32_t code) : std::runtime_error("The server refused the request"), code(code) {}
    int32_t code;
};

enum class Attempt {
    First,
    /// The second and last attempt, after the server has refused the signature of the first.
    Retry
};

/// Returns whether to repeat a request that has failed. The server refuses a signature with a wrong time, but
/// its response also tells the right time. If that has changed ServerClockOffset(), a second attempt can
/// succeed. `clockOffset`: value of ServerClockOffset() when the request was sent.
bool ShouldRetry(const Endpoint& endpoint, Attempt attempt, int64_t status, std::time_t clockOffset) {
    constexpr int64_t Forbidden = 403;
    const bool isSignatureRefused = status == Forbidden && endpoint.isSigned;
    const bool isClockCorrected = NetUtils::ServerClockOffset() != clockOffset;
    return isSignatureRefused && isClockCorrected && attempt == Attempt::First;
}

/// Reports a request that has failed without an error code from the server.
void ReportFailure(const Protocol::Refused& onFailed, int64_t status, const Text& error) {
    if (onFailed) onFailed(status, Protocol::RequestFailed, error);
}

/// Converts a response with `read`. If that throws, calls `onFailed` and returns std::nullopt. For a Refusal,
/// `onFailed` gets the server's error code.
template <typename Result, typename Read>
std::optional<Result> ReadOrFail(const Read& read, const Answer& answer, int64_t status,
                                 const Protocol::Refused& onFailed) {
    try {
        return read(answer);
    } catch (const Refusal& refusal) {
        if (onFailed) onFailed(status, refusal.code, answer.text);
    } catch (const std::exception& error) {
        ReportFailure(onFailed, status, error.what());
    }
    return std::nullopt;
}

/// Sends a request, converts the response with `read` and passes the result to `onResult`. If the request or
/// `read` fails, calls `onFailed` once instead. Doesn't catch exceptions from `onResult`.
template <typename Read, typename Result>
void SendRequest(RestApiManager& api, const Endpoint& endpoint, const Text& body, HttpHeaders headers,
                 Read read, std::function<void(const Result&)> onResult, Protocol::Refused onFailed,
                 Attempt attempt = Attempt::First) {
    const std::string url = endpoint.url();
    try {
        if (endpoint.isSigned) headers.Set("X-Qor-Signature", api.GetSignature(url, endpoint.method));
    } catch (const std::invalid_argument& error) {
        // An empty address can't be signed. It's empty if the chosen environment isn't known.
        constexpr int64_t NoResponse = 0;
        ReportFailure(onFailed, NoResponse, error.what());
        return;
    }

    const auto onResponse = [=](int64_t status, const HttpHeaders& responseHeaders, const Text& text) {
        const auto result = ReadOrFail<Result>(read, Answer{responseHeaders, text}, status, onFailed);
        if (result && onResult) onResult(*result);
    };
    // The running request keeps `api` alive.
    const auto onError = [=, &api, clockOffset = NetUtils::ServerClockOffset()](int64_t status,
                                                                                const Text& error) {
        if (ShouldRetry(endpoint, attempt, status, clockOffset)) {
            SendRequest(api, endpoint, body, headers, read, onResult, onFailed, Attempt::Retry);
            return;
        }
        ReportFailure(onFailed, status, error);
    };
    engine::Task<> request = api._http(url, endpoint.method, body, std::move(headers), onResponse, onError,
                                       endpoint.timeout, endpoint.withLogin);
    APPFramework::Utility::App::Instance()->StartTask(std::move(request));
}

Text ReadText(const Answer& answer) { return answer.text; }

template <typename Record>
Record ReadRecord(const Answer& answer) {
    return engine::FromJson<Record>(JsonData::Parse(answer.text));
}

/// Returns the value of the cookie `name`, or std::nullopt if there is none. `header` may contain several
/// cookies, joined with ",". If several of them have that name, the last one counts.
std::optional<Text> CookieValue(const Text& header, std::string_view name) {
    std::optional<Text> value;
    for (const Text& piece : engine::Split(engine::ReplaceAll(header, ",", ";"), ";")) {
        const size_t equals = piece.find('=');
        if (equals == piece.npos) continue;
        const bool isWanted = engine::Trim(piece.substr(0, equals)) == name;
        if (isWanted) value = engine::Trim(std::string_view(piece).substr(equals + 1));
    }
    return value;
}

}  // namespace

// --- Signing in

void RestApiManager::LoginTelvoTessera(const Text& accountCookie, Protocol::SignedIn onSuccessed,
                                       Protocol::Refused onFailed, bool anonymous) {
    const Text temporaryAccount = Preferences::Get().GetText(TemporaryAccountKey);
    const bool hasTemporaryAccount = !temporaryAccount.empty();
    JsonData body;
    // The protocol fixes these two values.
    body["systemId"] = "sys-vr-mvp";
    body["accountType"] = 1;

    if (anonymous) {
        body["anonymousId"] = engine::Device::Get().UniqueId();
        // 1 if this device has no temporary account yet. The server expects a number, not a boolean.
        body["update"] = hasTemporaryAccount ? 0 : 1;
        SignIn(AnonymousLogin, body.Write(), {}, std::move(onSuccessed), std::move(onFailed));
        return;
    }

    // The server merges the temporary account with the one that signs in now.
    if (hasTemporaryAccount) body["anonymousAccountId"] = temporaryAccount;
    HttpHeaders headers;
    headers.Set("Cookie", accountCookie);
    SignIn(AccountLogin, body.Write(), std::move(headers), std::move(onSuccessed), std::move(onFailed));
}

/// Despite its name, only requests a verification code.
void RestApiManager::SMSCodeLogin(const Text& phoneNum, Protocol::Answered onSuccessed,
                                  Protocol::Refused onFailed) {
    JsonData body;
    body["phone_number"] = phoneNum;
    SendRequest(*this, PhoneCode, body.Write(), {}, ReadText, std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::VerifySMSCodeLogin(const Text& phoneNum, const Text& smsCode,
                                        Protocol::SignedIn onSuccessed, Protocol::Refused onFailed) {
    const Text temporaryAccount = Preferences::Get().GetText(TemporaryAccountKey);
    JsonData body;
    body["phone_number"] = phoneNum;
    body["verification_code"] = smsCode;
    // The server merges the temporary account with the one that signs in now.
    if (!temporaryAccount.empty()) body["anonymous_accountId"] = temporaryAccount;
    SignIn(PhoneLogin, body.Write(), {}, std::move(onSuccessed), std::move(onFailed));
}

/// One sign-in, which takes two requests: the first gets the account and its token, the second the account's
/// tenant. Create it with std::make_shared: running requests keep it alive.
///
/// A later sign-in or a sign-out replaces a sign-in that is still running, which then fails.
class RestApiManager::SignInProcess : public std::enable_shared_from_this<SignInProcess> {
public:
    /// `endpoint` must be one of the constants above, not a copy: its address tells the kind of sign-in. The
    /// account counts as temporary unless it belongs to the account service.
    SignInProcess(std::shared_ptr<RestApiManager> api, const Endpoint& endpoint,
                  Protocol::SignedIn onSuccessed, Protocol::Refused onFailed)
        : m_api(std::move(api)),
          m_countAtStart(++m_api->m_signInOutCount),
          m_isByPhone(&endpoint == &PhoneLogin),
          m_isTemporary(&endpoint != &AccountLogin),
          m_onSuccessed(std::move(onSuccessed)),
          m_onFailed(std::move(onFailed)) {}

    /// Requests the account and its token, and after that the account's tenant.
    void Start(const Endpoint& endpoint, const Text& body, HttpHeaders headers) {
        const auto self = shared_from_this();
        const auto read = [self](const Answer& answer) { return self->ReadAndStoreLogin(answer); };
        // Not `auto`, because SendRequest() takes the type of its result, Login, from here.
        const std::function<void(const Login&)> onLogin = [self](const Login& login) {
            self->RequestTenant(login);
        };
        const auto onLoginFailed = [self](int64_t status, int32_t code, const Text& message) {
            // If the server has refused the sign-in, ReadAndStoreLogin() has logged that already.
            if (code == Protocol::RequestFailed) self->LogIfByPhone("very sms code failed");
            if (self->m_onFailed) self->m_onFailed(status, code, message);
        };
        SendRequest(*m_api, endpoint, body, std::move(headers), read, onLogin, onLoginFailed);
    }

private:
    struct Login {
        Text accountId, token;
    };
    static constexpr const char* ReplacedError = "The sign-in was replaced by another one, or by a sign-out";

    /// Returns whether there has been another sign-in or a sign-out since this sign-in began.
    bool WasReplaced() const { return m_api->m_signInOutCount != m_countAtStart; }
    void LogIfByPhone(const Text& line) const {
        if (m_isByPhone) LoggerUtils::Log(line);
    }

    /// Stores the account and its token. Throws if the server has refused the sign-in, or if this sign-in has
    /// been replaced.
    Login ReadAndStoreLogin(const Answer& answer) const {
        if (WasReplaced()) throw std::runtime_error(ReplacedError);

        const auto response = ReadRecord<Protocol::VRLoginResponse>(answer);
        LogIfByPhone("verify sms code success");
        if (response.error_code != 0) {
            LogIfByPhone("verify sms code response.error_code != 0");
            throw Refusal(response.error_code);
        }

        m_api->StoreLogin(answer.headers);
        LogIfByPhone("accountId: " + m_api->accountId);
        // Remember a temporary account, so that the next sign-in can merge it. If that fails, only log the
        // error: the user is signed in anyway.
        engine::CatchAndLog("Sign-in", [this] {
            Preferences::Get().SetText(TemporaryAccountKey, m_isTemporary ? m_api->accountId : "");
        });
        return {m_api->accountId, m_api->token};
    }

    /// Fetches the account's tenant. All later requests send its id, so the sign-in fails without it.
    void RequestTenant(const Login& login) {
        const auto onTenant = [self = shared_from_this(), login](const Text&) { self->OnTenant(login); };
        const auto onTenantFailed = [self = shared_from_this()](int64_t status, int32_t code,
                                                                const Text& message) {
            self->OnTenantFailed(status, code, message);
        };
        m_api->GetTenant(onTenant, onTenantFailed);
    }
    /// Reports that the sign-in is complete.
    void OnTenant(const Login& login) const {
        // Another sign-in or a sign-out may have happened during the request.
        if (WasReplaced()) {
            constexpr int64_t NoResponse = 0;
            OnTenantFailed(NoResponse, Protocol::RequestFailed, ReplacedError);
            return;
        }
        LogIfByPhone("GetTenant Success");
        if (m_onSuccessed) m_onSuccessed(login.accountId, login.token);
    }
    void OnTenantFailed(int64_t status, int32_t code, const Text& message) const {
        LogIfByPhone("GetTenant Failed");
        if (m_onFailed) m_onFailed(status, code, message);
    }

    const std::shared_ptr<RestApiManager> m_api;
    /// Value of RestApiManager::m_signInOutCount when this sign-in began.
    const int m_countAtStart;
    const bool m_isByPhone;
    /// Whether the account is temporary, so that the next sign-in can merge it.
    const bool m_isTemporary;
    const Protocol::SignedIn m_onSuccessed;
    const Protocol::Refused m_onFailed;
};

/// Signs in, stores the account and its token, and fetches the tenant. Then calls one of the callbacks.
void RestApiManager::SignIn(const Endpoint& endpoint, const Text& body, HttpHeaders headers,
                            Protocol::SignedIn onSuccessed, Protocol::Refused onFailed) {
    const auto process = std::make_shared<SignInProcess>(shared_from_this(), endpoint, std::move(onSuccessed),
                                                         std::move(onFailed));
    process->Start(endpoint, body, std::move(headers));
}

/// Stores the account and its token, which the response to a sign-in contains as cookies.
void RestApiManager::StoreLogin(const HttpHeaders& headers) {
    const Text* cookies = headers.Find("Set-Cookie");
    if (!cookies) throw std::runtime_error("The response to the sign-in has no \"Set-Cookie\"");
    const auto newAccount = CookieValue(*cookies, "vr-account-id");
    const auto newToken = CookieValue(*cookies, "X-telvovr-auth-token");

    // Clear the token if the account has changed: the old token isn't valid for the new account.
    if (newAccount && *newAccount != accountId) token.clear();
    if (newAccount) SetAccountId(*newAccount);
    if (newToken) token = *newToken;
}

// --- Other account requests

void RestApiManager::GetTenant(Protocol::Answered onSuccessed, Protocol::Refused onFailed) {
    const auto readAndStore = [self = shared_from_this()](const Answer& answer) -> Text {
        const auto response = ReadRecord<Protocol::TenantResponse>(answer);
        if (response.code != 0) throw Refusal(response.code);
        if (!response.data) throw std::runtime_error("The response has no tenant");
        self->tenantId = response.data->tenant_id;
        return self->tenantId;
    };
    SendRequest(*this, TenantQuery, "", {}, readAndStore, std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::AccountCancel(Protocol::Answered onSuccessed, Protocol::Refused onFailed) {
    SendRequest(*this, AccountDeletion, "", {}, ReadText, std::move(onSuccessed), std::move(onFailed));
}

/// Despite its name, only fetches addresses.
void RestApiManager::LoginDevelop(std::function<void(const Protocol::DevelopResponse&)> onSuccessed,
                                  Protocol::Refused onFailed) {
    SendRequest(*this, SandboxProxies, "", {}, ReadRecord<Protocol::DevelopResponse>, std::move(onSuccessed),
                std::move(onFailed));
}

}  // namespace Telvo::Zuzi::QEL::RestApi
