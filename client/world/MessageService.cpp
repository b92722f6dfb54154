#include "client/world/MessageService.h"

#include "client/world/native/SocialPb.h"
#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::World {

using namespace Protocol;
namespace Proto = QELBase::Proto;
using Core::MessagePb;

// ---- Conversion of messages to records

namespace {

ChatMessageInfo ToMessage(const Proto::ChatMessage& message) {
    return {.Id = message.id(),
            .Type = MessageType(message.type()),
            .FromType = MessageFromType(message.fromtype()),
            .FromId = message.fromid(),
            .FromRoleId = message.fromroleid(),
            .FromRoleName = message.fromrolename(),
            .FromCustom = message.fromcustom(),
            .ToUserId = message.touserid(),
            .ToUserRoleId = message.touserroleid(),
            .ToUserRoleName = message.touserrolename(),
            .ToChannelId = message.tochannelid(),
            .ContentType = MessageContentType(message.contenttype()),
            .SimpleText = message.simpletext(),
            .RichText = message.richtext(),
            .Timestamp = message.timestamp(),
            .Read = message.read()};
}

ChatMessageList ToMessages(const Proto::SCMsgPushChatMessageUpd& message) {
    ChatMessageList list;
    list.ExtendedData = message.extendeddata();
    list.Messages = ListOf(message.messages(), ToMessage);
    return list;
}

ChatRecord ToConversation(const Proto::BizObject::QELChatRecord& message) {
    ChatRecord record{.Id = message.id(), .ToId = message.toid(), .UnReadMsgCount = message.unreadmsgcount()};
    if (message.has_lastmsg()) {
        record.LastMsg = std::make_shared<ChatMessageInfo>(ToMessage(message.lastmsg()));
    }
    return record;
}

ChatRecordList ToConversations(const Proto::BizObject::QELChatRecordList& message) {
    return {.RecordList = ListOf(message.recordlist(), ToConversation)};
}

UnReadChatMessageCount ToCount(const Proto::BizObject::QELUnReadChatMessageCount& message) {
    return {.Count = message.count()};
}

ChannelBaseInfo ToChannel(const Proto::ChannelBaseInfo& message) {
    ChannelBaseInfo channel;
    channel.ExtendedData = message.extendeddata();
    channel.ChannelId = message.channelid();
    channel.Name = message.name();
    channel.ChannelType = message.channeltype();
    channel.SpecificType = message.specifictype();
    channel.TopNumber = message.topnumber();
    return channel;
}

template <typename Message>
ChannelList ToChannels(const Message& message) {
    ChannelList list;
    list.ExtendedData = message.extendeddata();
    list.Channels = ListOf(message.channels(), ToChannel);
    return list;
}

/// Converts the server's response to a rich text that the user has sent.
SendChatMessageResponse ToRichTextResponse(const MessagePb::SendResponse& message) {
    SendChatMessageResponse response;
    response.ExtendedData = message.extendeddata();
    response.IsSensitive = message.issensitive();
    return response;
}

/// Converts the server's response to a plain text or voice message that the user has sent.
SendChatMessageResponse ToSendResponse(const MessagePb::SendResponse& message) {
    SendChatMessageResponse response = ToRichTextResponse(message);
    response.VoiceUrl = message.voiceurl();
    response.LocalPath = message.localpath();
    return response;
}

/// Returns a handler that converts a response with a list to a record, and passes the record to `func`. If
/// the request succeeds but the response has no data, `func` gets null instead of an empty record.
template <typename Record, typename Convert>
auto ListReplyHandler(RecordHandler<Record> func, Convert convert) {
    auto convertAndAnswer = ReplyHandler(func, std::move(convert));
    // `reply` points to the response's message. It's null if there is none.
    return [func = std::move(func), convertAndAnswer = std::move(convertAndAnswer)](int32_t status,
                                                                                    const auto& reply) {
        const bool hasNoData = status == 0 && !reply;
        if (hasNoData) {
            func(status, nullptr);
        } else {
            convertAndAnswer(status, reply);
        }
    };
}

/// Calls `getter`, a native function that returns its result immediately, and converts the result to a
/// record. Returns an empty record if there's no result.
template <typename Message, typename Record, typename Getter, typename... Args>
std::shared_ptr<Record> GetRecord(Record (*convert)(const Message&), const Getter& getter,
                                  const Args&... args) {
    std::shared_ptr<Message> message;
    const bool hasResult = getter(message, args...);
    return std::make_shared<Record>(hasResult ? convert(*message) : Record());
}

}  // namespace

// ---- Events and the channel cache

void MessageService::Init() {
    MessagePb& pb = MessagePb::Instance();
    pb.Init();
    // After a second Init(), each event must still be forwarded only once.
    if (!m_pbEventSubscriptions.empty()) return;

    m_pbEventSubscriptions.push_back(ForwardEvent(pb.MessageReceivePbEvent, m_messageReceived, ToMessages));

    // ForwardEvent() isn't used here, because the cache and the listeners get the same record.
    const auto onEnterChannel = [this](std::shared_ptr<Proto::ChannelBaseInfo> message) {
        const auto channel = std::make_shared<ChannelBaseInfo>(ToChannel(*message));
        CacheChannel(channel);
        m_channelEntered.RaiseOrThrow(channel);
    };
    m_pbEventSubscriptions.push_back(pb.EnterChannelPbEvent.Subscribe(onEnterChannel));

    const auto uncacheAndConvert = [this](const auto& message) {
        cachedChannelsDic.Remove(message.name());
        return ToChannel(message);
    };
    m_pbEventSubscriptions.push_back(ForwardEvent(pb.LeaveChannelPbEvent, m_channelLeft, uncacheAndConvert));
}

void MessageService::Uninit() {
    m_pbEventSubscriptions.clear();
    MessagePb::Instance().Uninit();
}

void MessageService::CacheChannel(const std::shared_ptr<ChannelBaseInfo>& channel) {
    if (!cachedChannelsDic.Has(channel->Name)) cachedChannelsDic.Set(channel->Name, channel);
}

std::string MessageService::GetChannelIdFromName(const Text& channelName) {
    if (!channelName) throw engine::ArgumentMissingError("channelName");
    const auto* channel = cachedChannelsDic.Find(*channelName);
    return channel ? (*channel)->ChannelId : "";
}

std::string MessageService::GetChannelNameFromId(const Text& channleId) {
    for (const auto& [name, channel] : cachedChannelsDic) {
        if (channel->ChannelId == channleId) return name;
    }
    return "";
}

// ---- Private messages

void MessageService::SendC2CTextMessage(uint64_t toRoleId, const Text& content,
                                        Callback<SendChatMessageResponse> func) {
    MessagePb::SendC2CTextMessage(ReplyHandler(std::move(func), ToSendResponse), toRoleId, content);
}

void MessageService::SendC2CTRichTextMessage(uint64_t toRoleId, const Text& content,
                                             Callback<SendChatMessageResponse> func) {
    MessagePb::SendC2CRichTextMessage(ReplyHandler(std::move(func), ToRichTextResponse), toRoleId, content);
}

void MessageService::SendC2CVoiceMessage(uint64_t toRoleId, const Text& path, int32_t duration,
                                         Callback<SendChatMessageResponse> func) {
    MessagePb::SendC2CVoiceMessage(ReplyHandler(std::move(func), ToSendResponse), toRoleId, path, duration);
}

void MessageService::MarkC2CMessageAsReadByIds(uint64_t fromRoleId, const std::vector<uint64_t>& messageIds) {
    if (messageIds.empty()) throw engine::InvalidArgumentError("messageIds is empty");
    MessagePb::MarkC2CMessageAsReadByIds(fromRoleId, messageIds);
}

void MessageService::MarkC2CMessageAsReadByTimeStamp(uint64_t fromRoleId, int64_t deadline) {
    MessagePb::MarkC2CMessageAsReadByTimeStamp(fromRoleId, deadline);
}

void MessageService::GetUnreadC2CMessageCount(Callback<UnReadChatMessageCount> func) {
    MessagePb::GetUnreadC2CMessageCount(ReplyHandler(std::move(func), ToCount));
}

std::shared_ptr<UnReadChatMessageCount> MessageService::GetUnreadC2CMessageCountSync() {
    return GetRecord(ToCount, MessagePb::GetUnreadC2CMessageCountSync);
}

void MessageService::GetC2CRecordList(Callback<ChatRecordList> func) {
    MessagePb::GetC2CRecordList(ListReplyHandler(std::move(func), ToConversations));
}

std::shared_ptr<ChatRecordList> MessageService::GetC2CRecordListSync() {
    return GetRecord(ToConversations, MessagePb::GetC2CRecordListSync);
}

void MessageService::GetC2CHistoryMessage(uint64_t roleId, int32_t size, int64_t anchorTimestamp,
                                          Callback<ChatMessageList> func) {
    // Don't use ListReplyHandler() here: the response may contain messages even if the request has failed.
    const auto onResponse = [func](int32_t status, const std::shared_ptr<MessagePb::Messages>& reply) {
        std::shared_ptr<ChatMessageList> messages;
        if (reply) messages = std::make_shared<ChatMessageList>(ToMessages(*reply));
        func(status, std::move(messages));
    };
    MessagePb::GetC2CHistoryMessage(onResponse, roleId, size, anchorTimestamp);
}

std::shared_ptr<ChatMessageList> MessageService::GetC2CHistoryMessageSync(uint64_t roleId, int32_t size,
                                                                          int64_t anchorTimestamp) {
    return GetRecord(ToMessages, MessagePb::GetC2CHistoryMessageSync, roleId, size, anchorTimestamp);
}

void MessageService::PullC2COfflineMessage() { MessagePb::PullC2COfflineMessage(); }

// ---- Channels

void MessageService::SendChannelTextMessage(const Text& channelId, const Text& content,
                                            Callback<SendChatMessageResponse> func) {
    MessagePb::SendChannelTextMessage(ReplyHandler(std::move(func), ToSendResponse), channelId, content);
}

void MessageService::LeaveChannel(const Text& channelId, Function::Callback<> func) {
    MessagePb::LeaveChannel(std::move(func), channelId);
}

void MessageService::GetChannelList(Callback<ChannelList> func) {
    auto convertAndCache = [self = shared_from_this()](const auto& reply) {
        // The cache is for GetChannelIdFromName() and GetChannelNameFromId().
        ChannelList list = ToChannels(reply);
        if (list.Channels) {
            for (const auto& channel : *list.Channels) self->CacheChannel(channel);
        }
        return list;
    };
    MessagePb::GetChannelList(ListReplyHandler(std::move(func), std::move(convertAndCache)));
}

void MessageService::GetSystemChannelList(Callback<ChannelList> func) {
    MessagePb::GetSystemChannelList(
        ListReplyHandler(std::move(func), ToChannels<Proto::SCMsgPullSystemChannelListRes>));
}

void MessageService::GetChannelHistoryMessage(const Text& channelId, int32_t size, int64_t anchorTimestamp,
                                              Callback<ChatMessageList> func) {
    MessagePb::GetChannelHistoryMessage(ListReplyHandler(std::move(func), ToMessages), channelId, size,
                                        anchorTimestamp);
}

std::shared_ptr<ChatMessageList> MessageService::GetChannelHistoryMessageSync(const Text& channelId,
                                                                              int32_t size,
                                                                              int64_t anchorTimestamp) {
    return GetRecord(ToMessages, MessagePb::GetChannelHistoryMessageSync, channelId, size, anchorTimestamp);
}

}  // namespace Telvo::Zuzi::QEL::World
