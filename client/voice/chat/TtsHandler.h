#pragma once

#include "client/voice/chat/AIResult.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::AIChat::Core {

/// Options for speech synthesis. The service defines what the numbers mean.
struct TtsRequest {
    Protocol::TtsPronouncer pronouncer;
    Protocol::TtsFormat format;
    int32_t speed, pitch, volume;
};

/// Client of the speech synthesis service. Each request converts one piece of text.
class TtsHandler {
public:
    /// Converts `text` to speech. Returns the sound as bytes in the format that `options` asks for.
    engine::Task<Protocol::AIResult<std::string>> Tts(std::string text, TtsRequest options);

    static const char* GetFormatString(Protocol::TtsFormat format);

private:
    const std::string& TtsUrl();

    std::string _ttsUrl;
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Core
