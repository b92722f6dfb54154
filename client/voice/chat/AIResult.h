#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

// Results of the AI chat service's sessions.

namespace Telvo::Zuzi::QEL::AIChat::Protocol {

struct AIError {
    /// The service's error code. Empty if the error didn't come from the service.
    std::string Code;
    std::string Message;
};

/// The result of a request. Either `Data` or `Error` is set.
template <typename T>
struct AIResult {
    std::optional<T> Data;
    std::optional<AIError> Error;
};

struct AsrResult {
    /// The whole text that has been recognised so far.
    std::string Result;
    bool EndOfSentence = false;
    /// Whether this is the last result.
    bool EndOfAsr = false;
};

struct SmartChatTextResult {
    std::string Answer;
};
struct SmartChatImageResult {
    std::string Url, TaskId;
};
/// The assistant's answer. Either `TextResult` or `ImageResult` is set.
struct SmartChatResult {
    std::optional<SmartChatTextResult> TextResult;
    std::optional<SmartChatImageResult> ImageResult;
    std::string SessionID;
    /// JSON with the place to which the user wants to be guided: {"type":"NAV","destination":"gate 3"}.
    std::optional<std::string> Intent;
};

struct TtsResult {
    /// The sound in the requested format. Empty if this piece of the text couldn't be converted.
    std::string Data;
    /// Number of this piece of the text, counted from 1. The last piece has a negative number, for example -3
    /// if there are three pieces.
    int32_t Index = 0;
};

struct UnitChatResult {
    std::string Text, SessionId, Type, Intent;
    std::map<std::string, std::string> Slots;
};

enum class TtsFormat : int32_t { MP3 = 3, PCM_16K = 4, PCM_8K = 5, WAV = 6 };

/// The voices of the speech synthesis service. The values are the service's own numbers.
enum class TtsPronouncer : int32_t {
    Voice0 = 0,
    Voice1 = 1,
    Voice3 = 3,
    Voice4 = 4,
    Voice5 = 5,
    Voice103 = 103,
    Voice106 = 106,
    Voice110 = 110,
    Voice111 = 111,
    Voice5003 = 5003,
    Voice5118 = 5118
};

}  // namespace Telvo::Zuzi::QEL::AIChat::Protocol
