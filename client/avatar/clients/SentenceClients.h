#pragma once

#include "client/avatar/clients/SentenceToAvatar.h"

// How the single services want to be asked. An empty address means the service's own test server.

namespace LOM::Moxel {

/// The product's service, which wants a signature.
class SentenceClient : public SentenceToAvatar {
protected:
    explicit SentenceClient(std::string url);

    engine::JsonData MakeForm(const std::string& content) const override;
    void Pack(const engine::JsonData& form, engine::HttpCall& call) override;
    void ParseDownload(const engine::JsonData& reply) override;
};

namespace Vela {

/// Takes a plain form.
class SentenceClient : public SentenceToAvatar {
public:
    /// 0 female, 1 male. Counts for the present content and for changes.
    void SetGender(int32_t gender);

protected:
    explicit SentenceClient(std::string url);

    engine::JsonData MakeForm(const std::string& content) const override;
    void Pack(const engine::JsonData& form, engine::HttpCall& call) override;
    void ParseDownload(const engine::JsonData& reply) override;

private:
    std::string m_gender;
};

}  // namespace Vela

namespace Tarn {

/// Takes the product's form in an envelope.
class SentenceClient : public Moxel::SentenceClient {
public:
    void SetGender(int32_t) {}

protected:
    explicit SentenceClient(std::string url);

    void Pack(const engine::JsonData& form, engine::HttpCall& call) override;

private:
    engine::JsonData m_envelope;
};

}  // namespace Tarn

}  // namespace LOM::Moxel
