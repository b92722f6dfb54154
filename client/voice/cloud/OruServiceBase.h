#pragma once

#include "client/voice/cloud/OruHttpRequest.h"
#include "engine/scene/Task.h"

namespace LOM::Moxel {

/// Servers and keys for a cloud service. Never log the keys.
struct OruAccount {
    /// `tokenServer`: the server that issues tokens. `server`: the server of the service itself. Both look
    /// like "https://host".
    std::string tokenServer, server;
    std::string ApiKey, SecretKey;
};

/// Base class for clients of cloud services. It fetches a token for the requests when it needs one. If the
/// token server doesn't issue a suitable token, the client signs its requests instead.
///
/// The tasks throw no exceptions. When a task has ended, the result is in the members of the client. Run only
/// one request at a time.
class OruServiceBase {
public:
    explicit OruServiceBase(OruAccount account);
    virtual ~OruServiceBase() = default;
    OruServiceBase(const OruServiceBase&) = delete;

    /// Whether to log the address of each request.
    bool DebugLog = false;
    /// Timeout of a request, in seconds (not milliseconds). The default is almost 17 hours.
    int32_t Timeout = 60000;
    /// The latest response that was valid JSON.
    engine::JsonData Result;

protected:
    virtual engine::Task<> DoAuthorization() { return Authorise(false); }
    virtual engine::HttpCall GenerateWebRequest(OruHttpRequest& request);
    /// Sends a request and stores the response in `Result`. If it isn't JSON, keeps the previous one.
    virtual engine::Task<> PostAction(OruHttpRequest request);

    /// Fetches a token if there is no valid one. `speech`: whether the request goes to a speech service,
    /// which needs a token. Requests to other services can also be signed. If `speech` is true, accepts a
    /// token with any scope, and logs an error if the response has no token.
    engine::Task<> Authorise(bool speech);
    /// Sends a request with the token or a signature. Returns the response, or the error if there is none.
    engine::Task<engine::HttpAnswer> SendRequet(OruHttpRequest request);

    const OruAccount m_account;
    std::string Token;
    /// Whether requests use the token instead of a signature.
    bool IsDev = false;

private:
    bool NeetAuth() const;
    void StoreToken(const engine::JsonData& response, bool speech);
    engine::Task<engine::JsonData> OpenApiFetchToken(bool speech);

    /// Whether a token was requested, even if the server hasn't issued a suitable one.
    bool HasDoneAuthoried = false;
    /// Time when the token expires, in milliseconds since 1970 UTC.
    int64_t ExpireAt;
};

/// Base class for clients of the speech services, which expect the token in the body of the request.
class Base : public OruServiceBase {
public:
    explicit Base(OruAccount account) : OruServiceBase(std::move(account)) { IsDev = true; }

protected:
    engine::Task<> DoAuthorization() override { return Authorise(true); }
    engine::HttpCall GenerateWebRequest(OruHttpRequest& request) override;
    /// Returns an id of the user for the speech services: 47 characters that are made from the token.
    std::string Cuid() const;
};

}  // namespace LOM::Moxel
