#pragma once

#include "client/voice/chat/AIResult.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

/// How to speak. The numbers are the service's own.
struct TtsRequest {
    Protocol::TtsPronouncer pronouncer;
    Protocol::TtsFormat format;
    int32_t speed, pitch, volume;
};

/// Asks the synthesis service, one piece of text at a time.
class TtsHandler {
public:
    /// Gives the sound's bytes.
    engine::Task<Protocol::AIResult<std::string>> Tts(std::string text, TtsRequest how);

    static const char* GetFormatString(Protocol::TtsFormat format);

private:
    const std::string& TtsUrl();

    std::string _ttsUrl;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
