#include "client/voice/chat/AsrRealtimeClient.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/framework/App.h"
#include "client/voice/chat/Session.h"
#include "engine/base/JsonData.h"
#include "engine/device/Device.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

using APPFramework::Utility::App;
using engine::JsonData;
using engine::SocketState;

namespace {

/// Size of an audio frame in bytes: 160 ms. The service only accepts frames of this size.
constexpr size_t FrameSize = 5120;
/// Maximum size of an incoming message, in bytes.
constexpr size_t LargestMessage = 1 << 20;
/// Seconds until the client drops the connection. `FinishTime`: after the end of the sound, to wait for the
/// last results. `CancelTime`: after a cancellation, so that the service still receives it.
constexpr double FinishTime = 5, CancelTime = 1;

/// Returns the address of the service as a WebSocket URL.
std::string AsrUrl() {
    const std::string address = RestApi::Protocol::HttpProtocol::ASR_REALTIME_URL();
    auto url = engine::Url::Parse(address);
    // OpenConnection() then reports the error.
    if (!url) return address;
    // Change only the scheme, and keep the port.
    if (url->scheme == "http") url->scheme = "ws";
    if (url->scheme == "https") url->scheme = "wss";
    return url->Text();
}

/// Returns the first message of a connection. `lmId` is the number of the language model.
std::string StartMessage(int32_t lmId) {
    JsonData start;
    start["type"] = "START";
    JsonData& data = start["data"];
    // The service prescribes this number.
    data["dev_pid"] = 15372;
    if (lmId > 0) data["lm_id"] = lmId;
    data["cuid"] = engine::Device::Get().UniqueId();
    data["format"] = "pcm";
    data["sample"] = 16000;
    return start.Write();
}

}  // namespace

// ---- Sending

void AsrRealtimeClient::Start() {
    if (m_phase != Phase::Idle) return;
    m_phase = Phase::Connecting;
    App::Instance()->StartTask(Connect(shared_from_this()));
}

void AsrRealtimeClient::SendAudio(std::span<const uint8_t> data) {
    const bool isRunning = m_phase == Phase::Connecting || m_phase == Phase::Streaming;
    if (!isRunning || m_isEndRequested) return;
    _buffer.append(data.begin(), data.end());
    SendFrames();
}

/// Sends the buffered sound, but only whole frames: the service accepts no others. The rest stays in the
/// buffer. Does nothing until the connection is open.
void AsrRealtimeClient::SendFrames() {
    if (m_phase != Phase::Streaming) return;
    size_t sent = 0;
    while (_buffer.size() - sent >= FrameSize) {
        _client.SendBinary(_buffer.substr(sent, FrameSize));
        sent += FrameSize;
    }
    _buffer.erase(0, sent);
}

void AsrRealtimeClient::Stop() { End("FINISH", FinishTime); }
void AsrRealtimeClient::Cancel() { End("CANCEL", CancelTime); }

/// Tells the service that no more sound will follow. `type`: the message for this, "FINISH" or "CANCEL".
/// `timeout`: seconds until the connection is dropped.
void AsrRealtimeClient::End(const char* type, double timeout) {
    const bool isRunning = m_phase == Phase::Connecting || m_phase == Phase::Streaming;
    if (!isRunning) return;

    // Cancel() may follow Stop(). The sound has already ended then.
    const bool wasEndRequested = std::exchange(m_isEndRequested, true);
    if (!wasEndRequested) {
        // Fill up the last frame with silence.
        const size_t frames = (_buffer.size() + FrameSize - 1) / FrameSize;
        _buffer.resize(frames * FrameSize);
        SendFrames();
    }
    App::Instance()->StartTask(SendAndFinish(shared_from_this(), type, timeout));
}

/// Sends the message that ends the recognition. Drops the connection if the service doesn't close it within
/// `timeout` seconds.
engine::Task<> AsrRealtimeClient::SendAndFinish(std::shared_ptr<AsrRealtimeClient> self, const char* type,
                                                double timeout) {
    while (self->m_phase == Phase::Connecting) co_await engine::NextFrame();
    if (self->m_phase == Phase::Over) co_return;

    JsonData message;
    message["type"] = type;
    Log(engine::Format("AsrRealtimeClient SendText text={0}", message.Write()));
    self->_client.SendText(message.Write());

    co_await engine::Seconds(timeout);
    if (self->m_phase == Phase::Over) co_return;
    // Connect() reports this error when the connection has ended.
    self->m_error = "The service doesn't respond";
    self->_client.Abort();
}

// ---- Receiving

/// Runs from the start of the connection to its end, and reports the last result.
engine::Task<> AsrRealtimeClient::Connect(std::shared_ptr<AsrRealtimeClient> self) {
    Log("AsrRealtimeClient Connect");
    co_await self->OpenConnection();
    if (self->m_error.empty())
        co_await self->StreamSound();
    else
        Log(engine::Format("AsrRealtimeClient Connect catch {0}", self->m_error));

    self->m_phase = Phase::Over;
    // After a message that is too long, the connection is still open.
    self->_client.Abort();
    self->ReportEnd();
}

/// Opens the connection. If that fails, stores the reason in `m_error`.
engine::Task<> AsrRealtimeClient::OpenConnection() {
    try {
        const std::string url = AsrUrl();
        Log("AsrRealtimeClient AsrUrl " + url);
        const std::string signature = RestApi::Protocol::RestApiManager::GetSignature(url, "GET");
        const auto opened = _client.Open(url, {{"X-Qor-Signature", signature}});
        co_await opened;
        m_error = opened->Error();
    } catch (const std::exception& refused) {
        m_error = refused.what();
    }
}

/// Sends the sound that was recorded so far, and receives text until the connection has ended.
engine::Task<> AsrRealtimeClient::StreamSound() {
    m_phase = Phase::Streaming;
    // Don't log the message: it contains the device's id.
    Log("AsrRealtimeClient SendText text=***");
    _client.SendText(StartMessage(LmId()));
    SendFrames();
    co_await ReceiveLoop();
    // Without Stop() or Cancel(), the connection should have stayed open.
    if (!m_isEndRequested && m_error.empty()) m_error = "The service has closed the connection";
}

/// Reports the last result: all finished sentences and, if there is one, the unfinished sentence in
/// `_currentResult`. Reports an error before it, unless some text was recognised.
void AsrRealtimeClient::ReportEnd() {
    const std::string text = _previousResult + _currentResult;
    if (text.empty() && !m_error.empty()) OnError.Raise(m_error);
    const bool isEndOfSentence = _currentResult.empty();
    OnResult.Raise(text, isEndOfSentence, /*endOfAsr=*/true);
}

/// Handles messages until the connection has ended, or until a message is too long.
engine::Task<> AsrRealtimeClient::ReceiveLoop() {
    Log("AsrRealtimeClient ReceiveLoop");
    std::string message;
    while (_client.State() == SocketState::Open) {
        const auto part = _client.Receive(LargestMessage);
        // Wait only if nothing has arrived yet, because each wait takes at least a frame.
        if (part->KeepWaiting()) co_await part;

        // A message can arrive in several parts.
        message += part->bytes;
        if (message.size() > LargestMessage) break;
        if (!part->last) continue;

        const std::string text = std::exchange(message, {});
        if (part->kind == engine::SocketPartKind::Text) {
            Log("AsrRealtimeClient ReceiveLoop msg ***");
            HandleMessage(text);
        }
    }
    Log("AsrRealtimeClient ReceiveLoop end");
}

/// Reports the text in a message from the service, or stores its error in `m_error`. `_previousResult`
/// contains all finished sentences, `_currentResult` the one that the user is speaking.
void AsrRealtimeClient::HandleMessage(const std::string& text) {
    try {
        const JsonData message = JsonData::Parse(text);
        if (message.GetValue("err_no", 0) != 0) {
            m_error = message.GetValue("err_msg", "The service has failed");
            return;
        }
        const std::string type = message.At("type").AsText();
        if (type == "MID_TEXT") {
            // A version of the current sentence. It replaces the previous version.
            _currentResult = message.At("result").AsText();
            OnResult.Raise(_previousResult + _currentResult, /*endOfSentence=*/false,
                           /*endOfAsr=*/false);
        } else if (type == "FIN_TEXT") {
            // The final version of the sentence.
            _previousResult += message.At("result").AsText();
            _currentResult.clear();
            OnResult.Raise(_previousResult, /*endOfSentence=*/true, /*endOfAsr=*/false);
        }
    } catch (const engine::JsonError&) {
        Log("AsrRealtimeClient ReceiveLoop catch an invalid message");
    }
}

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
