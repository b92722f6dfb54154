#pragma once

#include "client/voice/chat/Session.h"

namespace Telvo::Zuzi::QEL::AIChat {

namespace Core {

/// Asks the recognition service about a whole recording.
class AsrStandardHandler {
public:
    /// Gives the text, which is never empty.
    engine::Task<Protocol::AIResult<std::string>> Asr(std::string data);

private:
    const std::string& AsrUrl();

    std::string _asrUrl;
};

}  // namespace Core

class AsrStandardSession : public Session<Protocol::IAsrStandardSession> {
public:
    AsrStandardSession();

    void Start() override;
    void Asr(std::span<const uint8_t> data, int32_t len) override;
    void CancelAsr() override { CancelRequest(); }

private:
    engine::Task<> DoAsr(std::string data);

    std::optional<Core::AsrStandardHandler> _handler;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
