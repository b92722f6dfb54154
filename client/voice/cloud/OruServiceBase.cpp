#include "client/voice/cloud/OruServiceBase.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"
#include "engine/base/Crypto.h"
#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Application.h"

namespace LOM::Moxel {

using engine::JsonData;

namespace {

int64_t UtcMilliseconds() { return engine::Application::Get().clock.UtcMilliseconds(); }

/// A token with this scope can be used instead of a signature.
constexpr const char* OruScope = "plimb_all_scope";

}  // namespace

OruServiceBase::OruServiceBase(OruAccount account)
    : m_account(std::move(account)), ExpireAt(UtcMilliseconds()) {}

bool OruServiceBase::NeetAuth() const {
    return !HasDoneAuthoried || (IsDev && UtcMilliseconds() >= ExpireAt);
}

engine::Task<> OruServiceBase::Authorise(bool speech) {
    if (!NeetAuth()) co_return;
    const JsonData response = co_await OpenApiFetchToken(speech);
    if (!response.IsNone()) StoreToken(response, speech);
    // Set this even if there is no token. Otherwise, each signed request would ask for one again.
    HasDoneAuthoried = true;
}

/// Stores when the token in `response` expires, and the token itself if the service accepts it.
void OruServiceBase::StoreToken(const JsonData& response, bool speech) {
    // Limit the number from the server, so that the calculation below can't overflow.
    constexpr int64_t Year = 365 * 24 * 3600;
    const int64_t lifetime = std::clamp<int64_t>(response.At("expires_in").ToLong(), 0, Year);
    // Stop using the token a second before it expires.
    ExpireAt = UtcMilliseconds() + (lifetime - 1) * 1000;

    const std::vector<std::string> scopes = engine::Split(response.GetValue("scope", ""), " ");
    // The speech services accept a token with any scope.
    const bool isAccepted = speech || std::ranges::find(scopes, OruScope) != scopes.end();
    if (!isAccepted) return;
    // `IsDev` makes all further requests use the token instead of a signature.
    IsDev = true;
    Token = response.At("access_token").ToString();
}

namespace {

/// Parses the token server's response. Returns null if it contains no token.
JsonData ReadTokenResponse(const std::string& text, bool speech) {
    try {
        JsonData response = JsonData::Parse(text);
        const bool hasToken = response.GetValue("access_token") && response.GetValue("expires_in");
        if (hasToken) return response;
        // Only the speech services need a token. Requests to other services can be signed instead.
        if (speech)
            engine::LogError("Failed to request token. {0}", response.GetValue("error_description", ""));
    } catch (const engine::JsonError&) {
        engine::LogError("Failed to request token. Can't parse the response");
    }
    return JsonData();
}

}  // namespace

/// Requests a token. Returns the server's response, or null if it contains no token. `speech`: whether the
/// token is for a speech service. If it is, logs a response without a token as an error.
engine::Task<JsonData> OruServiceBase::OpenApiFetchToken(bool speech) {
    const std::string query = OruHttpRequest::ParseQueryString({{"grant_type", "client_credentials"},
                                                                {"client_id", m_account.ApiKey},
                                                                {"client_secret", m_account.SecretKey}});
    const auto request = engine::HttpRequest::Send(
        {.url = m_account.tokenServer + "/oauth/2.0/token?" + query, .secureOnly = true});
    co_await request;
    if (!request->Answer().Succeeded()) {
        engine::LogWarning("{0}", request->Answer().error);
        co_return JsonData();
    }
    co_return ReadTokenResponse(request->Answer().body, speech);
}

engine::HttpCall OruServiceBase::GenerateWebRequest(OruHttpRequest& request) {
    return IsDev ? request.GenerateDevWebRequest(Token, Timeout)
                 : request.GenerateCloudRequest(m_account.ApiKey, m_account.SecretKey, Timeout);
}

engine::Task<engine::HttpAnswer> OruServiceBase::SendRequet(OruHttpRequest request) {
    if (DebugLog) Telvo::APPFramework::Utility::LoggerUtils::Log(request.Uri, "OruServiceBase");
    const auto sent = engine::HttpRequest::Send(GenerateWebRequest(request));
    co_await sent;
    if (!sent->Answer().Succeeded()) engine::LogWarning("{0}", sent->Answer().error);
    co_return sent->Answer();
}

engine::Task<> OruServiceBase::PostAction(OruHttpRequest request) {
    const engine::HttpAnswer answer = co_await SendRequet(std::move(request));
    try {
        Result = JsonData::Parse(answer.body);
    } catch (const engine::JsonError&) {
        // Don't log the response: it may contain what the user said.
        engine::LogError("Can't parse the response: ***");
    }
    if (Result.IsNone()) engine::LogError("Empty response, please check input");
}

engine::HttpCall Base::GenerateWebRequest(OruHttpRequest& request) {
    return request.GenerateSpeechRequest(Timeout);
}

std::string Base::Cuid() const {
    // The token's MD5 hash in pairs of digits, as in "0F-A2-...".
    const std::string digits = engine::ToUpper(engine::ToHex(engine::Md5(Token)));
    std::string cuid = digits.substr(0, 2);
    for (size_t i = 2; i < digits.size(); i += 2) cuid += "-" + digits.substr(i, 2);
    return cuid;
}

}  // namespace LOM::Moxel
