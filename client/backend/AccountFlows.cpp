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
    bool isSigned;
    /// Whether to send the signed-in account and its token.
    bool withLogin;
    /// In seconds; 0 means no timeout.
    int timeout;
};

namespace {

constexpr Endpoint AnonymousLogin{"POST", HttpProtocol::VR_SERVER_ANONYMOUS_LOGIN_URL, true, false, 0};
constexpr Endpoint AccountLogin{"POST", HttpProtocol::VR_SERVER_LOGIN_URL, true, false, 0};
constexpr Endpoint PhoneCode{"POST", HttpProtocol::SMSCODE_GET, true, false, 15};
constexpr Endpoint PhoneLogin{"POST", HttpProtocol::SMSCODE_VERIFY, true, false, 15};
constexpr Endpoint TenantQuery{"GET", HttpProtocol::TENANT_URL, true, true, 0};
constexpr Endpoint AccountDeletion{"POST", HttpProtocol::ACCOUNT_CANCEL, true, true, 15};
constexpr Endpoint SandboxProxies{"GET", HttpProtocol::PROXY_DEVELOPER_URL, false, true, 0};

/// Name of the preference for the id of a temporary account: one that the user has signed in to anonymously
/// or by phone. The next sign-in with an account or a phone number sends this id, so that the server can
/// merge the temporary account with the new one. Empty after a sign-in with an account.
constexpr const char* TemporaryAccount = "anonymousAccountId";

struct Answer {
    const HttpHeaders& headers;
    const Text& text;
};

/// Thrown if the server has understood a request but responds with an error code.
struct Refusal : std::runtime_error {
    explicit Refusal(int32_t code) : std::runtime_error("The server refused the request"), code(code) {}
    int32_t code;
};

/// Sends a request, converts the response with `read` and passes the result to `onRead`. If the request or
/// `read` fails, calls `onFailed` once instead. Doesn't catch exceptions from `onRead`. `isFirst` is false
/// for the retry after a refused signature.
template <typename Read, typename Result>
void SendRequest(RestApiManager& api, const Endpoint& endpoint, const Text& body, HttpHeaders headers,
                 Read read, std::function<void(const Result&)> onRead, Protocol::Refused onFailed,
                 bool isFirst = true) {
    const auto fail = [onFailed](int64_t status, const Text& error) {
        if (onFailed) onFailed(status, Protocol::RequestFailed, error);
    };
    const std::string url = endpoint.url();
    try {
        if (endpoint.isSigned) headers.Set("X-Qor-Signature", api.GetSignature(url, endpoint.method));
    } catch (const std::invalid_argument& error) {
        return fail(0, error.what());
    }
    const auto onAnswer = [=](int64_t status, const HttpHeaders& headers, const Text& text) {
        std::optional<Result> result;
        try {
            result = read(Answer{headers, text});
        } catch (const Refusal& refusal) {
            if (onFailed) onFailed(status, refusal.code, text);
        } catch (const std::exception& error) {
            fail(status, error.what());
        }
        if (result && onRead) onRead(*result);
    };
    const auto onError = [=, &api, ahead = NetUtils::ServerClockOffset()](int64_t status, const Text& error) {
        // The server refuses signatures with a wrong time. Retry once if the time that we sign with has been
        // corrected since the request was sent.
        constexpr int64_t Forbidden = 403;
        if (status == Forbidden && endpoint.isSigned && isFirst && NetUtils::ServerClockOffset() != ahead)
            return SendRequest(api, endpoint, body, headers, read, onRead, onFailed, false);
        fail(status, error);
    };
    APPFramework::Utility::App::Instance()->StartTask(api._http(url, endpoint.method, body,
                                                                std::move(headers), onAnswer, onError,
                                                                endpoint.timeout, endpoint.withLogin));
}

Text ReadText(const Answer& answer) { return answer.text; }

template <typename Record>
Record ReadRecord(const Answer& answer) {
    return engine::FromJson<Record>(JsonData::Parse(answer.text));
}

/// Returns the value of the cookie `name`, or std::nullopt if there is none. `header` may contain several
/// cookies, joined with ",".
std::optional<Text> CookieValue(const Text& header, std::string_view name) {
    std::optional<Text> value;
    for (const Text& piece : engine::Split(engine::ReplaceAll(header, ",", ";"), ";")) {
        const size_t equals = piece.find('=');
        if (equals == piece.npos || engine::Trim(piece.substr(0, equals)) != name) continue;
        value = engine::Trim(std::string_view(piece).substr(equals + 1));
    }
    return value;
}

}  // namespace

// --- Signing in

void RestApiManager::LoginTelvoTessera(const Text& passCookie, Protocol::SignedIn onSuccessed,
                                       Protocol::Refused onFailed, bool anonymous) {
    const Text temporary = Preferences::Get().GetText(TemporaryAccount);
    JsonData body;
    body["systemId"] = "sys-vr-mvp";
    body["accountType"] = 1;
    HttpHeaders headers;
    if (anonymous) {
        body["anonymousId"] = engine::Device::Get().UniqueId();
        body["update"] = temporary.empty() ? 1 : 0;
    } else {
        if (!temporary.empty()) body["anonymousAccountId"] = temporary;
        headers.Set("Cookie", passCookie);
    }
    SignIn(anonymous ? AnonymousLogin : AccountLogin, body.Write(), std::move(headers),
           std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::SMSCodeLogin(const Text& phoneNum, Protocol::Answered onSuccessed,
                                  Protocol::Refused onFailed) {
    JsonData body;
    body["phone_number"] = phoneNum;
    SendRequest(*this, PhoneCode, body.Write(), {}, ReadText, std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::VerifySMSCodeLogin(const Text& phoneNum, const Text& smsCode,
                                        Protocol::SignedIn onSuccessed, Protocol::Refused onFailed) {
    const Text temporary = Preferences::Get().GetText(TemporaryAccount);
    JsonData body;
    body["phone_number"] = phoneNum;
    body["verification_code"] = smsCode;
    if (!temporary.empty()) body["anonymous_accountId"] = temporary;
    SignIn(PhoneLogin, body.Write(), {}, std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::SignIn(const Endpoint& endpoint, const Text& body, HttpHeaders headers,
                            Protocol::SignedIn onSuccessed, Protocol::Refused onFailed) {
    using Login = std::pair<Text, Text>;
    const auto self = shared_from_this();
    // Returns whether this is still the latest sign-in, with no sign-out after it. Otherwise the response is
    // ignored.
    const auto isLatest = [self, number = ++m_signIns] { return number == self->m_signIns; };
    const bool byPhone = &endpoint == &PhoneLogin, temporary = &endpoint != &AccountLogin;
    const auto logIfByPhone = [byPhone](const Text& line) {
        if (byPhone) LoggerUtils::Log(line);
    };

    const auto read = [=](const Answer& answer) -> Login {
        if (!isLatest())
            throw std::runtime_error("The sign-in was replaced by another one, or by a sign-out");
        const auto response = ReadRecord<Protocol::VRLoginResponse>(answer);
        logIfByPhone("verify sms code success");
        if (response.error_code != 0) {
            logIfByPhone("verify sms code response.error_code != 0");
            throw Refusal(response.error_code);
        }
        self->ReadLoginCookies(answer.headers);
        logIfByPhone("accountId: " + self->accountId);
        // If the account can't be stored on the device, only log the error: the user is signed in anyway.
        engine::CatchAndLog("Sign-in", [&] {
            Preferences::Get().SetText(TemporaryAccount, temporary ? self->accountId : "");
        });
        return {self->accountId, self->token};
    };
    const auto onLoginFailed = [=](int64_t status, int32_t code, const Text& message) {
        if (code == Protocol::RequestFailed) logIfByPhone("very sms code failed");
        if (onFailed) onFailed(status, code, message);
    };
    const auto onTenantFailed = [=](int64_t status, int32_t code, const Text& message) {
        logIfByPhone("GetTenant Failed");
        if (onFailed) onFailed(status, code, message);
    };
    const std::function<void(const Login&)> onLogin = [=](const Login& login) {
        const auto onTenant = [=](const Text&) {
            if (!isLatest())
                return onTenantFailed(0, Protocol::RequestFailed,
                                      "The sign-in was replaced by another one, or by a sign-out");
            logIfByPhone("GetTenant Success");
            if (onSuccessed) onSuccessed(login.first, login.second);
        };
        self->GetTenant(onTenant, onTenantFailed);
    };
    SendRequest(*this, endpoint, body, std::move(headers), read, onLogin, onLoginFailed);
}

void RestApiManager::ReadLoginCookies(const HttpHeaders& headers) {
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
    const auto read = [self = shared_from_this()](const Answer& answer) -> Text {
        const auto response = ReadRecord<Protocol::TenantResponse>(answer);
        if (response.code != 0) throw Refusal(response.code);
        if (!response.data) throw std::runtime_error("The response has no tenant");
        return self->tenantId = response.data->tenant_id;
    };
    SendRequest(*this, TenantQuery, "", {}, read, std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::AccountCancel(Protocol::Answered onSuccessed, Protocol::Refused onFailed) {
    SendRequest(*this, AccountDeletion, "", {}, ReadText, std::move(onSuccessed), std::move(onFailed));
}

void RestApiManager::LoginDevelop(std::function<void(const Protocol::DevelopResponse&)> onSuccessed,
                                  Protocol::Refused onFailed) {
    SendRequest(*this, SandboxProxies, "", {}, ReadRecord<Protocol::DevelopResponse>, std::move(onSuccessed),
                std::move(onFailed));
}

}  // namespace Telvo::Zuzi::QEL::RestApi
