#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

// What the sessions of the AI chat service report.

namespace Telvo::Zuzi::QEL::AIChat::Protocol {

struct AIError {
    /// The service's own; empty for any other reason.
    std::string Code;
    std::string Message;
};

/// One of the two is there.
template <typename T>
struct AIResult {
    std::optional<T> Data;
    std::optional<AIError> Error;
};

struct AsrResult {
    /// All that was understood so far.
    std::string Result;
    bool EndOfSentence = false;
    /// Nothing comes after it.
    bool EndOfAsr = false;
};

struct SmartChatTextResult {
    std::string Answer;
};
struct SmartChatImageResult {
    std::string Url, TaskId;
};
/// A text or a picture.
struct SmartChatResult {
    std::optional<SmartChatTextResult> TextResult;
    std::optional<SmartChatImageResult> ImageResult;
    std::string SessionID;
    /// Where the user wants to be led: {"type":"NAV","destination":"gate 3"}.
    std::optional<std::string> Intent;
};

struct TtsResult {
    /// Sound in the format that was asked for; empty when this piece failed.
    std::string Data;
    /// Counts the pieces from 1; negative for the last one.
    int32_t Index = 0;
};

struct UnitChatResult {
    std::string Text, SessionId, Type, Intent;
    std::map<std::string, std::string> Slots;
};

enum class TtsFormat : int32_t { MP3 = 3, PCM_16K = 4, PCM_8K = 5, WAV = 6 };

/// The synthesis service's voices, by its own numbers.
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
