#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Private and channel chat. A list without entries is no list.

enum class MessageType : int32_t { None = 0, Channel = 1, Private = 2 };
enum class MessageFromType : int32_t { None = 0, User = 1, Custom = 2 };
enum class MessageContentType : int32_t { None = 0, Text = 1, Voic = 2, RTF = 3 };
BOOST_DESCRIBE_ENUM(MessageContentType, None, Text, Voic, RTF)
enum class ChannelActionType : int32_t { None = 0, Leave = 1, Enter = 2 };

struct BasicChatMessage {
    /// What the server attaches for the session module; opaque here.
    std::string ExtendedData;
};

struct ChatMessageInfo {
    uint64_t Id = 0;
    MessageType Type{};
    MessageFromType FromType{};
    uint64_t FromId = 0;
    uint64_t FromRoleId = 0;
    std::string FromRoleName;
    /// Who a custom sender is.
    std::string FromCustom;
    // The receiver of a private message.
    uint64_t ToUserId = 0;
    uint64_t ToUserRoleId = 0;
    std::string ToUserRoleName;
    // That of a channel message.
    std::string ToChannelId;
    MessageContentType ContentType{};
    std::string SimpleText;
    std::string RichText;
    uint64_t Timestamp = 0;
    bool Read = false;

    /// Ten lines with the message's text among them: not for the everyday log.
    std::string ToString() const;
};

/// A push, or a page of history.
struct ChatMessageList : BasicChatMessage {
    std::optional<std::vector<std::shared_ptr<ChatMessageInfo>>> Messages;
};

/// One private conversation.
struct ChatRecord {
    int32_t Id = 0;
    /// Whom it is with.
    std::string ToId;
    std::shared_ptr<ChatMessageInfo> LastMsg;
    int32_t UnReadMsgCount = 0;

    std::string ToString() const;
};

struct ChatRecordList {
    std::optional<std::vector<std::shared_ptr<ChatRecord>>> RecordList;
};

struct UnReadChatMessageCount {
    int32_t Count = 0;
};

struct ChannelBaseInfo : BasicChatMessage {
    std::string ChannelId;
    std::string Name;
    std::string ChannelType;
    std::string SpecificType;
    uint32_t TopNumber = 0;
};

struct ChannelList : BasicChatMessage {
    std::optional<std::vector<std::shared_ptr<ChannelBaseInfo>>> Channels;
};

/// The answer to a message sent.
struct SendChatMessageResponse : BasicChatMessage {
    /// The server refused the content.
    bool IsSensitive = false;
    // Where a voice message can be fetched, and its file on this device.
    std::string VoiceUrl;
    std::string LocalPath;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
