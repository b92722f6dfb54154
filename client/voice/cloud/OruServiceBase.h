#pragma once

#include "client/voice/cloud/OruHttpRequest.h"
#include "engine/scene/Task.h"

namespace LOM::Moxel {

/// What a caller brings to use the cloud's services. No key may reach the log.
struct OruAccount {
    /// Where tokens are given out, and where the service itself is: "https://host".
    std::string tokenServer, server;
    std::string ApiKey, SecretKey;
};

/// A client of one of the cloud's services: it fetches a token when it needs one, and signs its requests
/// where the service gives it none.
///
/// Nothing is thrown: the outcome stands in the client's members once a task has ended. One request at a
/// time.
class OruServiceBase {
public:
    explicit OruServiceBase(OruAccount account);
    virtual ~OruServiceBase() = default;
    OruServiceBase(const OruServiceBase&) = delete;

    /// Writes the address of each request to the log.
    bool DebugLog = false;
    /// Of a request, in seconds.
    int32_t Timeout = 60000;
    /// The last answer that could be read.
    engine::JsonData Result;

protected:
    virtual engine::Task<> DoAuthorization() { return Authorise(false); }
    virtual engine::HttpCall GenerateWebRequest(OruHttpRequest& request);
    virtual engine::Task<> PostAction(OruHttpRequest request);

    /// `speech` takes a token of any scope, and tells when there is none.
    engine::Task<> Authorise(bool speech);
    engine::Task<engine::HttpAnswer> SendRequet(OruHttpRequest request);

    const OruAccount m_account;
    std::string Token;
    /// Asks with the token instead of a signature.
    bool IsDev = false;

private:
    bool NeetAuth() const;
    engine::Task<engine::JsonData> OpenApiFetchToken(bool speech);

    bool HasDoneAuthoried = false;
    /// In milliseconds of UTC.
    int64_t ExpireAt;
};

/// The base of the speech services, which want the token in the body.
class Base : public OruServiceBase {
public:
    explicit Base(OruAccount account) : OruServiceBase(std::move(account)) { IsDev = true; }

protected:
    engine::Task<> DoAuthorization() override { return Authorise(true); }
    engine::HttpCall GenerateWebRequest(OruHttpRequest& request) override;
    /// Who speaks, for the service: 47 characters.
    std::string Cuid() const;
};

}  // namespace LOM::Moxel
