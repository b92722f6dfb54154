#pragma once

#include "client/voice/chat/Session.h"
#include "client/voice/chat/TtsHandler.h"

namespace Telvo::Zuzi::QEL::AIChat {

class TtsSession : public Session<Protocol::ITtsSession> {
public:
    TtsSession();

    void Start() override;
    void Tts(const std::string& text, Protocol::TtsPronouncer pronouncer, int32_t speed, int32_t pitch,
             int32_t volume, Protocol::TtsFormat format, bool streaming) override;
    void CancelTts() override { CancelRequest(); }

    /// Splits the text at Chinese punctuation marks, and removes them. If `streaming` is false, returns the
    /// whole text.
    static std::vector<std::string> SplitText(const std::string& text, bool streaming);

private:
    engine::Task<> DoTts(std::vector<std::string> pieces, Core::TtsRequest options);

    std::optional<Core::TtsHandler> _handler;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
