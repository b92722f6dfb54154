#pragma once

#include <cstdint>
#include <string>

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Voice calls between two roles.

enum class PhoneAnswerStatus : int32_t { None = 0, Accept = 1, Refuse = 2, Timeout = 3, Oncalling = 4 };

/// The way into a call's voice room. The token is a secret.
struct PhoneCallInfo {
    std::string RoomName;
    std::string Token;
};

/// A call came in.
struct PhoneCallUpd {
    uint64_t SrcId = 0;
};

struct PhoneAnswerUpd {
    /// Who was called.
    uint64_t DestId = 0;
    PhoneAnswerStatus AnswerStatus{};
};

struct PhoneHangUpUpd {
    uint64_t HangUpId = 0;
    std::string RoomName;
};

/// The caller gave up before there was an answer.
struct PhoneAbortUpd {
    uint64_t AbortId = 0;
    std::string RoomName;
};

/// A call in a list, for the session module.
struct PhoneInfo {
    uint64_t Id = 0;
    uint64_t UserId = 0;
    std::string SrcRoleName;
    std::string SrcHeadIcon;
    std::string RoomName;
    PhoneAnswerStatus status{};
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
