#pragma once

#include "client/voice/chat/Session.h"

namespace Telvo::Zuzi::QEL::AIChat {

namespace Core {

/// Client of the service that recognises speech in whole recordings.
class AsrStandardHandler {
public:
    /// Recognises speech in `data`. If there is no text, returns an error instead of an empty text.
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
