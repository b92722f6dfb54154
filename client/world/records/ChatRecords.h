#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Records of private chat and channels. A list without entries is `std::nullopt`.

enum class MessageType : int32_t { None = 0, Channel = 1, Private = 2 };
enum class MessageFromType : int32_t { None = 0, User = 1, Custom = 2 };
enum class MessageContentType : int32_t { None = 0, Text = 1, Voic = 2, RTF = 3 };
BOOST_DESCRIBE_ENUM(MessageContentType, None, Text, Voic, RTF)
enum class ChannelActionType : int32_t { None = 0, Leave = 1, Enter = 2 };

struct BasicChatMessage {
    /// Data that the server attaches for downloaded modules. The client itself doesn't interpret it.
    std::string ExtendedData;
};

struct ChatMessageInfo {
    uint64_t Id = 0;
    MessageType Type{};
    MessageFromType FromType{};
    uint64_t FromId = 0;
    uint64_t FromRoleId = 0;
    std::string FromRoleName;
    /// Name of the sender if FromType is Custom.
    std::string FromCustom;
    // The next three fields name the receiver of a private message.
    uint64_t ToUserId = 0;
    uint64_t ToUserRoleId = 0;
    std::string ToUserRoleName;
    // Id of the channel if this is a channel message.
    std::string ToChannelId;
    MessageContentType ContentType{};
    std::string SimpleText;
    std::string RichText;
    uint64_t Timestamp = 0;
    bool Read = false;

    /// Returns a description with ten lines. It contains the message's text, so keep it out of regular logs.
    std::string ToString() const;
};

/// Newly arrived messages, or a page of the chat history.
struct ChatMessageList : BasicChatMessage {
    std::optional<std::vector<std::shared_ptr<ChatMessageInfo>>> Messages;
};

/// Summary of a private conversation.
struct ChatRecord {
    int32_t Id = 0;
    /// Id of the conversation partner's character, as text.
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

/// The server's response to a message that the user sent.
struct SendChatMessageResponse : BasicChatMessage {
    /// Whether the server refused the message because of its content.
    bool IsSensitive = false;
    // Only for voice messages: the web address of the recording, and its path on this device.
    std::string VoiceUrl;
    std::string LocalPath;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
