#pragma once

#include "client/core/SessionRecords.h"
#include "client/world/records/ChatRecords.h"

namespace Telvo::Zuzi::QEL::MetaCore {

// Records of private and channel chat, used in requests and events on the message bus.

using Defines::ChannelActionType;
using Defines::MessageContentType;
using Defines::MessageFromType;
using Defines::MessageType;

struct ChatMessageInfo {
    uint64_t id = 0;
    MessageType type{};
    MessageFromType fromType{};
    /// The sender's account id.
    uint64_t fromId = 0;
    uint64_t fromRoleId = 0;
    Text fromRoleName;
    /// Identifies the sender if `fromType` is Custom.
    Text fromCustom;
    // The next three describe the receiver of a private message.
    uint64_t toUserId = 0;
    uint64_t toUserRoleId = 0;
    Text toUserRoleName;
    // For channel messages: id of the channel.
    Text toChannelId;
    MessageContentType contentType{};
    Text simpleText;
    Text richText;
    int64_t timestamp = 0;
    bool read = false;

    /// Returns ten lines of text for debugging. They contain the message itself, so keep them out of regular
    /// logs.
    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ChatMessageInfo, (),
                      (id, type, fromType, fromId, fromRoleId, fromRoleName, fromCustom, toUserId,
                       toUserRoleId, toUserRoleName, toChannelId, contentType, simpleText, richText,
                       timestamp, read))

/// A private conversation with another user.
struct ChatRecord {
    int32_t Id = 0;
    /// Id of the other participant's character, not of their account.
    Text toId;
    std::shared_ptr<ChatMessageInfo> lastMsg;
    int32_t unReadMsgCount = 0;

    std::string ToString() const;
};
BOOST_DESCRIBE_STRUCT(ChatRecord, (), (Id, toId, lastMsg, unReadMsgCount))

// --- Responses of the chat server

struct BasicChatMessage {
    /// Data from the server for downloaded modules. The client itself doesn't interpret it.
    Text extendedData;
};
BOOST_DESCRIBE_STRUCT(BasicChatMessage, (), (extendedData))

struct ChatMessageList : BasicChatMessage {
    List<ChatMessageInfo> messages;
};
BOOST_DESCRIBE_STRUCT(ChatMessageList, (BasicChatMessage), (messages))

struct SendChatMessageRes : BasicChatMessage {
    /// Whether the server refused the message because of its content.
    bool isSensitive = false;
};
BOOST_DESCRIBE_STRUCT(SendChatMessageRes, (BasicChatMessage), (isSensitive))

struct ReadChatMessageRes : BasicChatMessage {};
BOOST_DESCRIBE_STRUCT(ReadChatMessageRes, (BasicChatMessage), ())

/// Address of the chat server and the token for logging in there. The token is secret.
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

/// Where the content of a message was uploaded to, and how it is encrypted.
struct PushChatMessageContentRes : BasicChatMessage {
    Text url;
    Text algorithm;
    Text secret;

    /// Leaves out `secret`, so the text may be logged.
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

// --- Rows of a local chat database, for downloaded modules that keep one. Ids are texts, enums are numbers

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
