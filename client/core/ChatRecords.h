#pragma once

#include "client/core/SessionRecords.h"
#include "client/world/records/ChatRecords.h"

namespace Telvo::Zuzi::QEL::MetaCore {

// Private and channel chat, in requests and events on the message bus.

using Defines::ChannelActionType;
using Defines::MessageContentType;
using Defines::MessageFromType;
using Defines::MessageType;

struct ChatMessageInfo {
    uint64_t id = 0;
    MessageType type{};
    MessageFromType fromType{};
    /// The sender's account.
    uint64_t fromId = 0;
    uint64_t fromRoleId = 0;
    Text fromRoleName;
    /// Who a custom sender is.
    Text fromCustom;
    // The receiver of a private message.
    uint64_t toUserId = 0;
    uint64_t toUserRoleId = 0;
    Text toUserRoleName;
    // That of a channel message.
    Text toChannelId;
    MessageContentType contentType{};
    Text simpleText;
    Text richText;
    int64_t timestamp = 0;
    bool read = false;

    /// Ten lines with the message's text among them: not for the everyday log.
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ChatMessageInfo, (),
                      (id, type, fromType, fromId, fromRoleId, fromRoleName, fromCustom, toUserId,
                       toUserRoleId, toUserRoleName, toChannelId, contentType, simpleText, richText,
                       timestamp, read))

/// One private conversation.
struct ChatRecord {
    int32_t Id = 0;
    /// Whom it is with.
    Text toId;
    std::shared_ptr<ChatMessageInfo> lastMsg;
    int32_t unReadMsgCount = 0;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ChatRecord, (), (Id, toId, lastMsg, unReadMsgCount))

// --- Results of the chat server

struct BasicChatMessage {
    /// What the server attaches for the session module; opaque here.
    Text extendedData;
};
BOOST_DESCRIBE_STRUCT(BasicChatMessage, (), (extendedData))

struct ChatMessageList : BasicChatMessage {
    List<ChatMessageInfo> messages;
};
BOOST_DESCRIBE_STRUCT(ChatMessageList, (BasicChatMessage), (messages))

struct SendChatMessageRes : BasicChatMessage {
    /// The server refused the content.
    bool isSensitive = false;
};
BOOST_DESCRIBE_STRUCT(SendChatMessageRes, (BasicChatMessage), (isSensitive))

struct ReadChatMessageRes : BasicChatMessage {};
BOOST_DESCRIBE_STRUCT(ReadChatMessageRes, (BasicChatMessage), ())

/// The token is a secret.
struct CreatMessageServerTokenRes : BasicChatMessage {
    Text token;
    Text address;
};
BOOST_DESCRIBE_STRUCT(CreatMessageServerTokenRes, (BasicChatMessage), (token, address))

struct LoginMessageServerRes : BasicChatMessage {
    uint64_t userId = 0;
    uint64_t userRoleId = 0;
};
BOOST_DESCRIBE_STRUCT(LoginMessageServerRes, (BasicChatMessage), (userId, userRoleId))

/// Where a message's content went and how it is encrypted.
struct PushChatMessageContentRes : BasicChatMessage {
    Text url;
    Text algorithm;
    Text secret;

    /// Without the secret.
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(PushChatMessageContentRes, (BasicChatMessage), (url, algorithm, secret))

struct ChannelBaseInfo : BasicChatMessage {
    Text channelId;
    Text name;
    Text channelType;
    Text specificType;
    uint32_t topNumber = 0;
};
BOOST_DESCRIBE_STRUCT(ChannelBaseInfo, (BasicChatMessage),
                      (channelId, name, channelType, specificType, topNumber))

struct PushLeaveEnterChannelInfo : BasicChatMessage {
    std::shared_ptr<ChannelBaseInfo> channel;
    ChannelActionType action{};
    uint64_t timeStamp = 0;
};
BOOST_DESCRIBE_STRUCT(PushLeaveEnterChannelInfo, (BasicChatMessage), (channel, action, timeStamp))

struct PullChannelListReq : BasicChatMessage {
    Text channelType;
};
BOOST_DESCRIBE_STRUCT(PullChannelListReq, (BasicChatMessage), (channelType))

struct PullChannelListRes : BasicChatMessage {
    List<ChannelBaseInfo> channels;
};
BOOST_DESCRIBE_STRUCT(PullChannelListRes, (BasicChatMessage), (channels))

struct LeaveChannelRes : BasicChatMessage {
    Text channelId;
};
BOOST_DESCRIBE_STRUCT(LeaveChannelRes, (BasicChatMessage), (channelId))

// --- Rows of a chat database on the device, which a session module may keep: ids as text, enums as numbers

struct ChatMessageInfoDB {
    int32_t autoId = 0;
    Text id;
    int32_t type = 0;
    int32_t fromType = 0;
    Text fromId;
    Text fromRoleId;
    Text fromRoleName;
    Text fromCustom;
    Text toUserId;
    Text toUserRoleId;
    Text toUserRoleName;
    Text toChannelId;
    int32_t contentType = 0;
    Text simpleText;
    Text richText;
    int64_t timestamp = 0;
    bool read = false;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ChatMessageInfoDB, (),
                      (autoId, id, type, fromType, fromId, fromRoleId, fromRoleName, fromCustom, toUserId,
                       toUserRoleId, toUserRoleName, toChannelId, contentType, simpleText, richText,
                       timestamp, read))

struct ChatRecordDB {
    int32_t Id = 0;
    Text toId;
    Text lastMsgId;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ChatRecordDB, (), (Id, toId, lastMsgId))

struct ChannelInfoDB {
    int32_t Id = 0;
    Text channelId;
    Text name;
    Text channelType;
    Text specificType;
    Text lastMsgId;
    Text topNumber;
};
BOOST_DESCRIBE_STRUCT(ChannelInfoDB, (),
                      (Id, channelId, name, channelType, specificType, lastMsgId, topNumber))

}  // namespace Telvo::Zuzi::QEL::MetaCore
