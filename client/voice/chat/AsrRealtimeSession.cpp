#include "client/voice/chat/AsrRealtimeSession.h"

#include <algorithm>

#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::AIChat {

namespace {

constexpr SessionWords RealtimeWords = {.session = "AsrRealtimeSession"};

}  // namespace

AsrRealtimeSession::AsrRealtimeSession() : Session(RealtimeWords) {}

AsrRealtimeSession::~AsrRealtimeSession() {
    // Cancel() needs the application object, which may already be destroyed when the process ends.
    if (_isStarted && !_isStopped && engine::Application::Exists()) _client->Cancel();
}

/// Connects to the service. A session can only be started once.
void AsrRealtimeSession::Start() {
    if (!CanStart()) return;
    _isStarted = true;

    _client = std::make_shared<Core::AsrRealtimeClient>();
    const auto self = std::static_pointer_cast<AsrRealtimeSession>(shared_from_this());
    const auto onError = [this](const std::string& message) {
        ReportError({.Code = {}, .Message = message});
    };
    _client->OnResult += {self, &AsrRealtimeSession::AsrClientResult};
    _client->OnError += {self, onError};
    // Without an id of its own, the session uses the client's default language model.
    if (_customLmid > 0) _client->SetLmId(_customLmid);
    _client->Start();
}

void AsrRealtimeSession::Stop() {
    if (!StopSession()) return;
    // A stopped session reports nothing, not even the last result, which the client raises after Cancel().
    _client->OnResult.Clear();
    _client->OnError.Clear();
    _client->Cancel();
}

void AsrRealtimeSession::WriteAudioData(std::span<const uint8_t> data, int32_t len) {
    if (!CheckRunning("WriteAudioData")) return;
    const auto wantedSize = static_cast<size_t>(std::max(len, 0));
    _client->SendAudio(data.first(std::min(data.size(), wantedSize)));
}

void AsrRealtimeSession::FinishAudio() {
    Log("AsrRealtimeSession FinishAudio");
    if (CheckRunning("FinishAudio")) _client->Stop();
}

void AsrRealtimeSession::AsrClientResult(const std::string& result, bool endOfSentence, bool endOfAsr) {
    Report({Protocol::AsrResult{result, endOfSentence, endOfAsr}, {}});
}

}  // namespace Telvo::Zuzi::QEL::AIChat
