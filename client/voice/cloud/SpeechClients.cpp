#include "client/voice/cloud/SpeechClients.h"

#include "engine/base/Crypto.h"
#include "engine/base/Log.h"

namespace LOM::Moxel {

using engine::JsonData;

namespace {

void AddOptions(JsonData& body, const JsonData& options) {
    for (const auto& [name, value] : options.Members()) body[name] = value;
}

void SetDefault(JsonData& body, const char* name, JsonData value) {
    if (!body.Has(name)) body[name] = std::move(value);
}

}  // namespace

// ---- Recognition

OruHttpRequest ASR::DefaultRequest(const char* path) const {
    OruHttpRequest request{.Uri = m_account.server + path};
    request.BodyType = OruHttpRequest::BodyFormat::Json;
    request.Method = "POST";
    return request;
}

engine::Task<> ASR::Recognize(std::string data, std::string format, int32_t rate, JsonData options) {
    return RecognizeAt("/server_api", std::move(data), std::move(format), rate, {}, std::move(options));
}

engine::Task<> ASR::RecognizePro(std::string data, std::string format, int32_t rate, int32_t devPid,
                                 JsonData options) {
    return RecognizeAt("/pro_api", std::move(data), std::move(format), rate, devPid, std::move(options));
}

engine::Task<> ASR::RecognizeAt(const char* path, std::string data, std::string format, int32_t rate,
                                std::optional<int32_t> devPid, JsonData options) {
    co_await DoAuthorization();
    OruHttpRequest request = DefaultRequest(path);
    JsonData& body = request.Bodys;
    body["format"] = format;
    body["rate"] = rate;
    AddOptions(body, options);
    SetDefault(body, "cuid", Cuid());
    SetDefault(body, "channel", 1);
    body["len"] = data.size();
    body["speech"] = engine::ToBase64(data);
    body["token"] = Token;
    if (devPid) body["dev_pid"] = *devPid;
    co_await PostAction(std::move(request));
}

engine::Task<> ASR::Recognize(std::string url, std::string callback, std::string format, int32_t rate,
                              JsonData options) {
    co_await DoAuthorization();
    OruHttpRequest request = DefaultRequest("/server_api");
    JsonData& body = request.Bodys;
    AddOptions(body, options);
    body["url"] = url;
    body["callback"] = callback;
    body["format"] = format;
    body["rate"] = rate;
    SetDefault(body, "cuid", Cuid());
    SetDefault(body, "channel", 1);
    body["token"] = Token;
    co_await PostAction(std::move(request));
}

// ---- Synthesis

engine::Task<> TTS::Synthesis(std::string text, JsonData options) {
    co_await DoAuthorization();
    OruHttpRequest request{.Uri = m_account.server + "/text2audio"};
    request.Method = "POST";
    JsonData& body = request.Bodys;
    AddOptions(body, options);
    SetDefault(body, "cuid", Cuid());
    SetDefault(body, "lan", "zh");
    SetDefault(body, "ctp", 1);
    body["tok"] = Token;
    body["tex"] = text;
    co_await PostAction(std::move(request));
}

engine::Task<> TTS::PostAction(OruHttpRequest request) {
    constexpr int32_t NoAnswer = -1;
    const engine::HttpAnswer answer = co_await SendRequet(std::move(request));
    const std::string type = engine::ToLower(engine::Split(answer.headers["Content-Type"], ";").front());
    if (type == "application/json") {
        try {
            const JsonData json = JsonData::Parse(answer.body);
            ErrorCode = json.At("err_no").AsInt();
            ErrorMsg = json.GetValue("err_msg", "");
            Sn = json.GetValue("sn", Sn);
            Idx = json.GetValue("idx", Idx);
        } catch (const engine::JsonError&) {
            ErrorCode = NoAnswer;
            ErrorMsg = "Can't parse the response";
            engine::LogError("{0}", ErrorMsg);
        }
    } else if (!answer.Succeeded()) {
        ErrorCode = answer.status == 0 ? NoAnswer : static_cast<int32_t>(answer.status);
        ErrorMsg = answer.error;
    } else if (type.starts_with("text/")) {
        ErrorCode = NoAnswer;
        ErrorMsg = "The response is a web page instead of sound";
    } else {
        ErrorCode = 0;
        Data = answer.body;
    }
}

}  // namespace LOM::Moxel
