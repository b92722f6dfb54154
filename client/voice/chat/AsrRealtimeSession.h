#pragma once

#include "client/voice/chat/AsrRealtimeClient.h"
#include "client/voice/chat/Session.h"

namespace Telvo::Zuzi::QEL::AIChat {

class AsrRealtimeSession : public Session<Protocol::IAsrRealtimeSession> {
public:
    AsrRealtimeSession();
    ~AsrRealtimeSession() override;

    void SetLmId(int32_t value) override { _customLmid = value; }
    void Start() override;
    void Stop() override;
    void WriteAudioData(std::span<const uint8_t> data, int32_t len) override;
    void FinishAudio() override;

private:
    void AsrClientResult(const std::string& result, bool endOfSentence, bool endOfAsr);

    std::shared_ptr<Core::AsrRealtimeClient> _client;
    int32_t _customLmid = 0;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
