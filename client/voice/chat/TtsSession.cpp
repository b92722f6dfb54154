#include "client/voice/chat/TtsSession.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::AIChat {

namespace {

constexpr SessionWords SpeechWords = {.session = "TtsSession",
                                      .request = "Tts",
                                      .cancel = "CancelTts",
                                      .running = "tts",
                                      .idle = "tts",
                                      .notStarted = "not stopped"};

constexpr std::string_view Delimiters[] = {"。", "，", "；", "！", "？"};

/// Removes white space from both ends, including the wide spaces of Chinese texts.
std::string_view TrimAll(std::string_view text) {
    constexpr std::string_view Wide = "\u3000";
    for (;;) {
        text = engine::Trim(text);
        if (text.starts_with(Wide))
            text.remove_prefix(Wide.size());
        else if (text.ends_with(Wide))
            text.remove_suffix(Wide.size());
        else
            return text;
    }
}

}  // namespace

TtsSession::TtsSession() : Session(SpeechWords) {}

void TtsSession::Start() {
    if (!CanStart()) return;
    _isStarted = true;
    _handler.emplace();
}

void TtsSession::Tts(const std::string& text, Protocol::TtsPronouncer pronouncer, int32_t speed,
                     int32_t pitch, int32_t volume, Protocol::TtsFormat format, bool streaming) {
    if (CanRequest()) Run(DoTts(SplitText(text, streaming), {pronouncer, format, speed, pitch, volume}));
}

std::vector<std::string> TtsSession::SplitText(const std::string& text, bool streaming) {
    if (!streaming) return {text};
    std::string marked = text;
    for (const std::string_view mark : Delimiters) marked = engine::ReplaceAll(marked, mark, Delimiters[0]);
    std::vector<std::string> pieces = engine::Split(marked, Delimiters[0]);
    std::erase(pieces, "");
    return pieces;
}

engine::Task<> TtsSession::DoTts(std::vector<std::string> pieces, Core::TtsRequest how) {
    if (pieces.empty()) Report({Protocol::TtsResult{.Index = -1}, {}});
    for (size_t i = 0; i < pieces.size(); ++i) {
        const auto count = static_cast<int32_t>(i) + 1;
        Protocol::TtsResult result{.Index = i + 1 == pieces.size() ? -count : count};
        const std::string piece(TrimAll(pieces[i]));
        // If a piece fails, report it without sound and go on with the next one.
        result.Data = (co_await _handler->Tts(piece, how)).Data.value_or("");
        Report({std::move(result), {}});
        // Wait for the next frame before the next piece. If a listener has stopped the session, this task
        // ends here.
        if (i + 1 < pieces.size()) co_await engine::NextFrame();
    }
}

}  // namespace Telvo::Zuzi::QEL::AIChat
