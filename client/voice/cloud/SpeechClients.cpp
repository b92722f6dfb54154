#include "client/voice/cloud/SpeechClients.h"

#include "engine/base/Crypto.h"
#include "engine/base/Log.h"

namespace LOM::Moxel {

using engine::JsonData;

namespace {

/// Adds the caller's options to the request. They replace fields that are set already, but not those that are
/// set later.
void AddOptions(JsonData& body, const JsonData& options) {
    for (const auto& [name, value] : options.Members()) body[name] = value;
}

void SetDefault(JsonData& body, const char* name, JsonData value) {
    if (!body.Has(name)) body[name] = std::move(value);
}

}  // namespace

// ---- Recognition

/// Returns a request to the recognition service, still with an empty body.
OruHttpRequest ASR::DefaultRequest(const char* path) const {
    OruHttpRequest request{.Uri = m_account.server + path};
    request.BodyType = OruHttpRequest::BodyFormat::Json;
    request.Method = "POST";
    return request;
}

engine::Task<> ASR::Recognize(std::string data, std::string format, int32_t rate, JsonData options) {
    return RecognizeAt("/server_api", {std::move(data), std::move(format), rate}, /*devPid=*/{},
                       std::move(options));
}

engine::Task<> ASR::RecognizePro(std::string data, std::string format, int32_t rate, int32_t devPid,
                                 JsonData options) {
    return RecognizeAt("/pro_api", {std::move(data), std::move(format), rate}, devPid, std::move(options));
}

/// Sends a recording to the recognition service. `path`: where on the server. `devPid`: number of the
/// service's model, if it's to be chosen. The response is in `Result` afterwards.
engine::Task<> ASR::RecognizeAt(const char* path, Recording recording, std::optional<int32_t> devPid,
                                JsonData options) {
    co_await DoAuthorization();
    OruHttpRequest request = DefaultRequest(path);
    JsonData& body = request.Bodys;
    body["format"] = recording.format;
    body["rate"] = recording.rate;
    // The caller's options may replace the format and the rate.
    AddOptions(body, options);
    SetDefault(body, "cuid", Cuid());
    SetDefault(body, "channel", 1);
    body["len"] = recording.data.size();
    body["speech"] = engine::ToBase64(recording.data);
    body["token"] = Token;
    if (devPid) body["dev_pid"] = *devPid;
    co_await PostAction(std::move(request));
}

engine::Task<> ASR::Recognize(std::string url, std::string callback, std::string format, int32_t rate,
                              JsonData options) {
    co_await DoAuthorization();
    OruHttpRequest request = DefaultRequest("/server_api");
    JsonData& body = request.Bodys;
    // Add the options first, so that they can't replace the fields below.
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
    // The service's names for the token and the text.
    body["tok"] = Token;
    body["tex"] = text;
    co_await PostAction(std::move(request));
}

namespace {

/// Error code if there was no response, or none that can be used.
constexpr int32_t NoUsableResponse = -1;

}  // namespace

/// Sends the request. Stores the sound in `Data`, or the reason for a failure in `ErrorCode` and `ErrorMsg`.
engine::Task<> TTS::PostAction(OruHttpRequest request) {
    const engine::HttpAnswer answer = co_await SendRequet(std::move(request));
    // The content type in small letters, without parameters such as "charset".
    const std::string type = engine::ToLower(engine::Split(answer.headers["Content-Type"], ";").front());
    if (type == "application/json") {
        // The service responds with JSON instead of sound if it refuses a request.
        StoreRefusal(answer.body);
    } else if (!answer.Succeeded()) {
        const bool hasResponse = answer.status != 0;
        ErrorCode = hasResponse ? static_cast<int32_t>(answer.status) : NoUsableResponse;
        ErrorMsg = answer.error;
    } else if (type.starts_with("text/")) {
        ErrorCode = NoUsableResponse;
        ErrorMsg = "The response is a web page instead of sound";
    } else {
        ErrorCode = 0;
        Data = answer.body;
    }
}

/// Stores why the service has refused the request.
void TTS::StoreRefusal(const std::string& response) {
    try {
        const JsonData json = JsonData::Parse(response);
        ErrorCode = json.At("err_no").AsInt();
        ErrorMsg = json.GetValue("err_msg", "");
        Sn = json.GetValue("sn", Sn);
        Idx = json.GetValue("idx", Idx);
    } catch (const engine::JsonError&) {
        ErrorCode = NoUsableResponse;
        ErrorMsg = "Can't parse the response";
        engine::LogError("{0}", ErrorMsg);
    }
}

}  // namespace LOM::Moxel
