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

/// The punctuation marks at which a text is split.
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

/// The first piece can be played while the others are still being converted.
std::vector<std::string> TtsSession::SplitText(const std::string& text, bool streaming) {
    if (!streaming) return {text};

    // Replace all delimiters by the first one, because Split() takes only one.
    const std::string_view separator = Delimiters[0];
    std::string separated = text;
    for (const std::string_view delimiter : Delimiters)
        separated = engine::ReplaceAll(separated, delimiter, separator);
    std::vector<std::string> pieces = engine::Split(separated, separator);
    std::erase(pieces, "");
    return pieces;
}

/// Converts the pieces to speech, one after the other, and reports the result of each.
engine::Task<> TtsSession::DoTts(std::vector<std::string> pieces, Core::TtsRequest options) {
    // Report an end even if there is nothing to say.
    if (pieces.empty()) Report({.Data = Protocol::TtsResult{.Data = {}, .Index = -1}, .Error = {}});

    for (size_t i = 0; i < pieces.size(); ++i) {
        const bool isLast = i + 1 == pieces.size();
        const int32_t number = static_cast<int32_t>(i) + 1;
        // A negative number marks the last piece.
        Protocol::TtsResult result{.Data = {}, .Index = isLast ? -number : number};

        // If a piece fails, report it without sound and go on with the next one.
        const std::string piece(TrimAll(pieces[i]));
        auto speech = co_await _handler->Tts(piece, options);
        if (speech.Data) result.Data = std::move(*speech.Data);
        Report({.Data = std::move(result), .Error = {}});

        // Wait for the next frame before the next piece. If a listener has stopped the session, this task
        // ends here.
        if (!isLast) co_await engine::NextFrame();
    }
}

}  // namespace Telvo::Zuzi::QEL::AIChat
