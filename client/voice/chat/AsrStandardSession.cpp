#include "client/voice/chat/AsrStandardSession.h"

#include "client/backend/HttpProtocol.h"
#include "client/voice/chat/HttpResponse.h"
#include "engine/base/Crypto.h"

namespace Telvo::Zuzi::QEL::AIChat {

namespace Core {

using RestApi::Protocol::HttpProtocol;

namespace {

struct AsrResponseModel {
    std::string result;
};
BOOST_DESCRIBE_STRUCT(AsrResponseModel, (), (result))

}  // namespace

const std::string& AsrStandardHandler::AsrUrl() {
    if (_asrUrl.empty()) _asrUrl = HttpProtocol::ASR_URL();
    return _asrUrl;
}

engine::Task<Protocol::AIResult<std::string>> AsrStandardHandler::Asr(std::string data) {
    engine::JsonData body;
    body["format"] = "pcm";
    body["rate"] = 16000;
    body["len"] = data.size();
    body["speech"] = engine::ToBase64(data);
    Log("AsrStandardHandler Asr request body=***");
    ServiceCall call{.url = AsrUrl(), .body = body.Write(), .headers = {{"Response-Type", "sync"}}};
    const auto response = co_await FetchResponse<AsrResponseModel>(std::move(call));
    // In spite of its text, this line is about the speech recognition.
    Log("UnitChatHandler Chat response message=***");

    Protocol::AIResult<std::string> result;
    if (!response.Succeeded())
        result.Error = response.Error();
    else if (response.data.result.empty())
        result.Error.emplace();  // nothing was recognised
    else
        result.Data = response.data.result;
    co_return result;
}

}  // namespace Core

namespace {

constexpr SessionWords StandardWords = {.session = "AsrStandardSession",
                                        .request = "Asr",
                                        .cancel = "CancelAsr",
                                        .running = "asr",
                                        .idle = "chat",
                                        .start = "Started"};

}  // namespace

AsrStandardSession::AsrStandardSession() : Session(StandardWords) {}

void AsrStandardSession::Start() {
    if (!CanStart()) return;
    _isStarted = true;
    _handler.emplace();
}

void AsrStandardSession::Asr(std::span<const uint8_t> data, int32_t len) {
    if (!CanRequest()) return;
    const bool isValidLength = len >= 0 && static_cast<size_t>(len) <= data.size();
    if (!isValidLength) return ReportError({{}, "Asr failed, the data is shorter than the given length"});
    Run(DoAsr(std::string(data.begin(), data.begin() + len)));
}

/// Recognises speech in `data`, and reports the text or an error. The whole text counts as one sentence.
engine::Task<> AsrStandardSession::DoAsr(std::string data) {
    auto heard = co_await _handler->Asr(std::move(data));
    if (heard.Data)
        Report({Protocol::AsrResult{.Result = std::move(*heard.Data), .EndOfSentence = true}, {}});
    else
        Report({.Data = {}, .Error = heard.Error});
}

}  // namespace Telvo::Zuzi::QEL::AIChat
