#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "engine/base/Event.h"
#include "engine/net/WebSocket.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

/// A connection to the service that recognises speech while the user is speaking. Create it with
/// std::make_shared.
///
/// No function blocks, because the WebSocket has its own thread. Call Stop() or Cancel() before you release
/// the client.
class AsrRealtimeClient : public std::enable_shared_from_this<AsrRealtimeClient> {
public:
    static constexpr int32_t DefaultLmid = 19660;

    /// Raised with the whole text so far: all finished sentences, and the latest version of the current one.
    /// `endOfAsr` is true in the last call, which comes even after an error.
    engine::Event<const std::string& /*text*/, bool /*endOfSentence*/, bool /*endOfAsr*/> OnResult;
    /// Raised just before the last OnResult if an error has occurred and no text was recognised. Silence
    /// isn't an error.
    engine::Event<const std::string&> OnError;

    int32_t LmId() const { return _lmid.value_or(DefaultLmid); }
    void SetLmId(int32_t value) { _lmid = value; }

    void Start();
    /// Sends sound. Until the connection is open, the sound is buffered. Ignores sound after Stop() and
    /// Cancel().
    void SendAudio(std::span<const uint8_t> data);
    /// Tells the service that no more sound will follow. The results for the sound so far still arrive.
    void Stop();
    void Cancel();

private:
    enum class Phase { Idle, Connecting, Streaming, Over };

    static engine::Task<> Connect(std::shared_ptr<AsrRealtimeClient> self);
    engine::Task<> OpenConnection();
    engine::Task<> StreamSound();
    void ReportEnd();
    engine::Task<> ReceiveLoop();
    void HandleMessage(const std::string& text);
    void End(const char* type, double timeout);
    static engine::Task<> SendAndFinish(std::shared_ptr<AsrRealtimeClient> self, const char* type,
                                        double timeout);
    void SendFrames();

    engine::WebSocket _client;
    std::optional<int32_t> _lmid;
    Phase m_phase = Phase::Idle;
    /// Whether Stop() or Cancel() was called.
    bool m_isEndRequested = false;
    /// Sound that wasn't sent yet.
    std::string _buffer;
    /// `_previousResult`: all finished sentences. `_currentResult`: the sentence that isn't finished yet.
    std::string _previousResult, _currentResult;
    std::string m_error;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
