#include "client/voice/chat/TtsHandler.h"

#include "client/backend/HttpProtocol.h"
#include "client/voice/chat/HttpResponse.h"
#include "client/voice/chat/Session.h"
#include "engine/base/Crypto.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

using Protocol::TtsFormat;
using RestApi::Protocol::HttpProtocol;

namespace {

struct TtsResponseModel {
    /// The sound in Base64.
    std::string audio;
};
BOOST_DESCRIBE_STRUCT(TtsResponseModel, (), (audio))

}  // namespace

const std::string& TtsHandler::TtsUrl() {
    if (_ttsUrl.empty()) _ttsUrl = HttpProtocol::TTS_URL();
    return _ttsUrl;
}

const char* TtsHandler::GetFormatString(TtsFormat format) {
    switch (format) {
        case TtsFormat::MP3:
            return "mp3";
        case TtsFormat::PCM_16K:
            return "pcm-16k";
        case TtsFormat::PCM_8K:
            return "pcm-8k";
        case TtsFormat::WAV:
            return "wav";
    }
    return "";
}

engine::Task<Protocol::AIResult<std::string>> TtsHandler::Tts(std::string text, TtsRequest options) {
    engine::JsonData body;
    body["text"] = text;
    body["voice"] = static_cast<int32_t>(options.pronouncer);
    body["format"] = GetFormatString(options.format);
    body["speed"] = options.speed;
    body["pitch"] = options.pitch;
    body["volume"] = options.volume;
    Log("TtsHandler Tts request body=***");
    ServiceCall call{.url = TtsUrl(), .body = body.Write(), .headers = {{"Response-Type", "sync"}}};
    const auto response = co_await FetchResponse<TtsResponseModel>(std::move(call));
    Log("TtsHandler Tts response message=***");

    Protocol::AIResult<std::string> result;
    if (!response.Succeeded()) {
        result.Error = response.Error();
        co_return result;
    }
    try {
        result.Data = engine::FromBase64(response.data.audio);
    } catch (const engine::CryptoError& error) {
        result.Error = Protocol::AIError{{}, error.what()};
    }
    co_return result;
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
