#pragma once

#include "client/avatar/clients/SentenceToAvatar.h"

// Clients for the services that make avatars from sentences. Each service expects a different form of
// request. If the constructor's `url` is empty, a client uses the test server of its service.

namespace LOM::Moxel {

/// Client for the product's own sentence service, whose requests need a signature.
class SentenceClient : public SentenceToAvatar {
protected:
    explicit SentenceClient(std::string url);

    engine::JsonData MakeForm(const std::string& content) const override;
    void SetRequestBody(const engine::JsonData& form, engine::HttpCall& call) override;
    void ParseDownload(const engine::JsonData& reply) override;
};

namespace Vela {

/// Client for a service that expects a URL-encoded form.
class SentenceClient : public SentenceToAvatar {
public:
    /// Sets the avatar's gender: 0 for female, 1 for male. The request that SetContent() prepared last
    /// contains the gender, and so do later requests that change the avatar. Later requests for a new avatar
    /// don't.
    void SetGender(int32_t gender);

protected:
    explicit SentenceClient(std::string url);

    engine::JsonData MakeForm(const std::string& content) const override;
    void SetRequestBody(const engine::JsonData& form, engine::HttpCall& call) override;
    void ParseDownload(const engine::JsonData& reply) override;

private:
    std::string m_gender;
};

}  // namespace Vela

namespace Tarn {

/// A client that sends the same fields as Moxel::SentenceClient, but encoded as Base64 in a JSON envelope and
/// without a signature.
class SentenceClient : public Moxel::SentenceClient {
public:
    void SetGender(int32_t) {}

protected:
    explicit SentenceClient(std::string url);

    void SetRequestBody(const engine::JsonData& form, engine::HttpCall& call) override;

private:
    engine::JsonData m_envelope;
};

}  // namespace Tarn

}  // namespace LOM::Moxel
