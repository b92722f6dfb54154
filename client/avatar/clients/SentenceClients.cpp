#include "client/avatar/clients/SentenceClients.h"

#include <cmath>

#include "client/avatar/clients/AboutGender.h"
#include "client/backend/Deployment.h"
#include "engine/base/Crypto.h"
#include "engine/base/Random.h"
#include "engine/scene/Application.h"

namespace LOM::Moxel {

using engine::JsonData;
using Telvo::Zuzi::QEL::Deployment;

namespace {

constexpr const char* NoSuccess = "result isn`t success.";

void SetJsonBody(engine::HttpCall& call, const JsonData& body) {
    call.headers.Set("Content-Type", "application/json");
    call.body = body.Write();
}

}  // namespace

SentenceClient::SentenceClient(std::string url)
    : SentenceToAvatar(url.empty()
                           ? Deployment::Read().sentenceTestServer + "/ostrel/api/v2/pta/one_word2avatar"
                           : std::move(url)) {}

JsonData SentenceClient::MakeForm(const std::string& content) const {
    // The service expects `password` and `database`, too, but always with the same values.
    JsonData form;
    form["username"] = m_currentUsername ? JsonData(*m_currentUsername) : JsonData();
    form["password"] = "";
    form["query"] = content;
    form["database"] = "QK202111";
    return form;
}

// Writes the fields in `form` into the request's body, with the signature that the service requires.
void SentenceClient::SetRequestBody(const JsonData& form, engine::HttpCall& call) {
    const std::string query = form.Write();
    const int64_t timestamp =
        std::llrint(static_cast<double>(engine::Application::Get().clock.UtcMilliseconds()) / 1000);
    const std::string signedText = query + engine::ToText(timestamp) + Deployment::Read().sentenceSalt;

    JsonData body;
    body["query"] = query;
    body["timestamp"] = timestamp;
    body["sign"] = engine::ToHex(engine::Md5(signedText));
    engine::LogInfo("欧斯楚一句话服务器上传数据：{0}", Hidden);
    SetJsonBody(call, body);
}

// Finds the generated avatar in `reply`, the service's response. Parse() then stores the avatar.
void SentenceClient::ParseDownload(const JsonData& reply) {
    if (reply.GetValue("err_msg", "") != "success") return SetError(NoSuccess);
    // The result is a text that contains JSON.
    const std::string text = reply.GetValue("result", "");
    if (text.empty()) return SetError("result is null.");
    engine::LogInfo("语言生成形象的结果数据：{0}", Hidden);
    const JsonData result = JsonData::Parse(text);
    const JsonData* data = result.GetValue("data");
    if (!data) return SetError("result data is empty, ERROR.");
    Parse(*data);
}

namespace Vela {

SentenceClient::SentenceClient(std::string url)
    : SentenceToAvatar(url.empty() ? Deployment::Read().velaTestServer + "/MOXEL" : std::move(url)) {}

void SentenceClient::SetGender(int32_t gender) {
    m_gender = AboutGender::GenderTag.at(gender);
    // Also add the gender to the request that SetContent() has already prepared.
    m_dataFormFields["setGender"] = m_gender;
}

JsonData SentenceClient::MakeForm(const std::string& content) const {
    JsonData form;
    form["username"] = m_currentUsername.value_or("");
    form["query"] = content;
    // `m_gender` may be that of the last avatar, so a new avatar doesn't get it. To choose a new avatar's
    // gender, callers call SetGender() after SetContent().
    if (!IsNewRole) form["setGender"] = m_gender;
    return form;
}

void SentenceClient::SetRequestBody(const JsonData& form, engine::HttpCall& call) {
    engine::OrderedMap<std::string, std::string> fields;
    for (const auto& [name, value] : form.Members()) fields.Set(name, value.AsText());
    call.SetForm(fields);
}

// Finds the generated avatar in `reply`, the service's response. Parse() then stores the avatar.
void SentenceClient::ParseDownload(const JsonData& reply) {
    if (reply.GetValue("message", "") != "success") return SetError(NoSuccess);
    const JsonData* data = reply.GetValue("data");
    if (!data) return SetError("result is empty, ERROR.");
    Parse(*data);
}

}  // namespace Vela

namespace Tarn {

SentenceClient::SentenceClient(std::string url)
    : Moxel::SentenceClient(url.empty() ? Deployment::Read().tarnTestServer : std::move(url)) {
    // MultistyleNetworkPTA sends the same fields to the photo service, with a signature in `cmdid` and the
    // time in `clientip`. Here, both are only placeholders.
    m_envelope["logid"] = engine::Random::Range(1000000, 100000000);
    m_envelope["appid"] = "ocumel_job_name";
    m_envelope["format"] = "json";
    m_envelope["from"] = "ocumel";
    m_envelope["cmdid"] = "123";
    m_envelope["clientip"] = "0.0.0.0";
}

// Writes the fields in `form` into the request's body as Base64, beside the fields of `m_envelope`, which are
// the same in every request.
void SentenceClient::SetRequestBody(const JsonData& form, engine::HttpCall& call) {
    JsonData body = m_envelope;
    body["data"] = engine::ToBase64(form.Write());
    engine::LogInfo("欧斯楚一句话服务器上传数据：{0}", Hidden);
    SetJsonBody(call, body);
}

}  // namespace Tarn

}  // namespace LOM::Moxel
