#pragma once

#include <cstdint>
#include <string>

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Voice calls between two roles, the characters in the world.

enum class PhoneAnswerStatus : int32_t { None = 0, Accept = 1, Refuse = 2, Timeout = 3, Oncalling = 4 };

/// Name and access token of a call's voice room. The token is a secret.
struct PhoneCallInfo {
    std::string RoomName;
    std::string Token;
};

/// An incoming call. `SrcId` is the id of the caller's character.
struct PhoneCallUpd {
    uint64_t SrcId = 0;
};

/// The answer to a voice call. `DestId` is the id of the character who was called.
struct PhoneAnswerUpd {
    uint64_t DestId = 0;
    PhoneAnswerStatus AnswerStatus{};
};

struct PhoneHangUpUpd {
    uint64_t HangUpId = 0;
    std::string RoomName;
};

/// Data of IPhoneService::PhoneAbortEvent(): the caller has hung up before the call was answered.
struct PhoneAbortUpd {
    uint64_t AbortId = 0;
    std::string RoomName;
};

/// An entry in a list of calls. Only downloaded modules use this record.
struct PhoneInfo {
    uint64_t Id = 0;
    uint64_t UserId = 0;
    std::string SrcRoleName;
    std::string SrcHeadIcon;
    std::string RoomName;
    PhoneAnswerStatus status{};
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
