#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "engine/base/Event.h"
#include "engine/net/WebSocket.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

/// One line to the service that understands sound while it is spoken. Made with std::make_shared.
///
/// The socket has a thread of its own, so nothing here waits for the network. Whoever lets go of the client
/// has called Stop() or Cancel() before.
class AsrRealtimeClient : public std::enable_shared_from_this<AsrRealtimeClient> {
public:
    static constexpr int32_t DefaultLmid = 19660;

    /// All that was understood so far: each finished sentence, and what is newest of the next one; `endOfAsr`
    /// comes once, whatever went wrong.
    engine::Event<const std::string& /*text*/, bool /*endOfSentence*/, bool /*endOfAsr*/> OnResult;
    /// Why nothing was understood, just before the end. Silence is no error.
    engine::Event<const std::string&> OnError;

    int32_t LmId() const { return _lmid.value_or(DefaultLmid); }
    void SetLmId(int32_t value) { _lmid = value; }

    void Start();
    /// Sound that comes before the line is open waits for it.
    void SendAudio(std::span<const uint8_t> data);
    /// What was said is still understood.
    void Stop();
    void Cancel();

private:
    enum class Phase { Idle, Connecting, Streaming, Over };

    static engine::Task<> Connect(std::shared_ptr<AsrRealtimeClient> self);
    engine::Task<> ReceiveLoop();
    void TakeMessage(const std::string& text);
    void End(const char* type, double patience);
    static engine::Task<> SendAndFinish(std::shared_ptr<AsrRealtimeClient> self, const char* type,
                                        double patience);
    void SendFrames();

    engine::WebSocket _client;
    std::optional<int32_t> _lmid;
    Phase m_phase = Phase::Idle;
    bool m_ending = false;
    std::string _buffer;
    /// The sentences that are finished, and the one that isn't.
    std::string _previousResult, _currentResult;
    std::string m_error;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
