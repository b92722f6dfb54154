// Chat. The residents write back.

#include <algorithm>

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace biz = ::QELBase::Proto::BizObject;

namespace {

enum MessageEvent { NewMessages = 1, ChannelEntered = 2, ChannelLeft = 3 };

constexpr const char* Channel = "square";

proto::ChannelBaseInfo SquareChannel() {
    proto::ChannelBaseInfo channel;
    channel.set_channelid(Channel);
    channel.set_name("广场");
    channel.set_channeltype("space");
    return channel;
}

bool Between(const proto::ChatMessage& message, uint64_t one, uint64_t other) {
    return message.type() == proto::EnumMessageType_Private &&
           ((message.fromroleid() == one && message.touserroleid() == other) ||
            (message.fromroleid() == other && message.touserroleid() == one));
}

/// The last `size` messages before the anchor that fit; 0 as the anchor means now.
template <typename Fits>
proto::SCMsgPushChatMessageUpd History(const std::vector<proto::ChatMessage>& messages, int size,
                                       int64_t anchor, Fits&& fits) {
    std::vector<const proto::ChatMessage*> found;
    for (auto message = messages.rbegin();
         message != messages.rend() && static_cast<int>(found.size()) < size; ++message) {
        const bool before = anchor <= 0 || message->timestamp() < static_cast<uint64_t>(anchor);
        if (before && fits(*message)) found.push_back(&*message);
    }
    proto::SCMsgPushChatMessageUpd history;
    for (auto message = found.rbegin(); message != found.rend(); ++message)
        *history.add_messages() = **message;
    return history;
}

}  // namespace

void Visit::AddChatHandlers(std::map<std::string, Handler>& handlers) {
    handlers.insert({
        {"world_send_c2c_text_message", &Visit::SendPrivate},
        {"world_send_c2c_rich_text_message", &Visit::SendPrivate},
        {"world_send_c2c_voice_message", &Visit::SendVoice},
        {"world_mark_c2c_message_as_read_by_ids", &Visit::MarkRead},
        {"world_mark_c2c_message_as_read_by_timestamp", &Visit::MarkRead},
        {"world_get_unread_c2c_message_count", &Visit::CountUnread},
        {"world_get_c2c_record_list", &Visit::GetConversations},
        {"world_get_c2c_history_message", &Visit::GetHistory},
        {"world_pull_c2c_offline_message", &Visit::PullOffline},
        {"world_get_channel_list", &Visit::GetChannels},
        {"world_get_system_channel_list", &Visit::GetSystemChannels},
        {"world_send_channel_text_message", &Visit::SendToChannel},
        {"world_get_channel_history_message", &Visit::GetChannelHistory},
        {"world_leave_channel", &Visit::LeaveChannel},
    });
}

void Visit::Deliver(proto::ChatMessage message) {
    message.set_id(m_town.NewId());
    message.set_timestamp(Now());
    message.set_fromtype(proto::EnumMessageFromType_User);
    m_town.messages.push_back(message);
    proto::SCMsgPushChatMessageUpd push;
    *push.add_messages() = message;
    for (Visit* visit : m_town.visits) {
        const bool channel = message.type() == proto::EnumMessageType_Channel;
        if (visit->m_role && (channel || visit->m_role->id == message.touserroleid()))
            visit->Social("message", NewMessages, push);
    }
}

void Visit::SendPrivate(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other) return answer.Status(NotFound);
    proto::ChatMessage message;
    message.set_type(proto::EnumMessageType_Private);
    message.set_fromroleid(m_role->id);
    message.set_fromrolename(m_role->name);
    message.set_touserroleid(other->id);
    message.set_touserrolename(other->name);
    message.set_contenttype(proto::EnumMessageContentType_Text);
    message.set_simpletext(TextOf(arguments.at(1)));
    Deliver(message);
    answer.Message(biz::QELSendChatMessageRes());
    if (!other->account.empty()) return;

    proto::ChatMessage reply = message;
    reply.set_fromroleid(other->id);
    reply.set_fromrolename(other->name);
    reply.set_touserroleid(m_role->id);
    reply.set_touserrolename(m_role->name);
    reply.set_simpletext("你好呀，" + m_role->name + "！");
    Deliver(reply);
}

void Visit::SendVoice(const Json& arguments, const Answer& answer) {
    biz::QELSendChatMessageRes sent;
    sent.set_localpath(TextOf(arguments.at(1)));
    answer.Message(sent);
}

/// Arguments: who wrote them, and the messages' ids or the time up to which they are read.
void Visit::MarkRead(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    const Json& which = arguments.at(1);
    for (proto::ChatMessage& message : m_town.messages) {
        if (message.fromroleid() != arguments.at(0) || message.touserroleid() != m_role->id) continue;
        const bool read = which.is_array()
                              ? std::find(which.begin(), which.end(), message.id()) != which.end()
                              : message.timestamp() <= which.get<uint64_t>();
        if (read) message.set_read(true);
    }
    answer.Status(0);
}

void Visit::CountUnread(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    biz::QELUnReadChatMessageCount count;
    count.set_count(static_cast<int>(
        std::count_if(m_town.messages.begin(), m_town.messages.end(), [&](const proto::ChatMessage& message) {
            return message.touserroleid() == m_role->id && !message.read();
        })));
    answer.Message(count);
}

void Visit::GetConversations(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    std::map<uint64_t, biz::QELChatRecord> records;
    for (const proto::ChatMessage& message : m_town.messages) {
        if (message.type() != proto::EnumMessageType_Private) continue;
        const bool own = message.fromroleid() == m_role->id;
        if (!own && message.touserroleid() != m_role->id) continue;
        const uint64_t other = own ? message.touserroleid() : message.fromroleid();
        biz::QELChatRecord& record = records[other];
        record.set_id(static_cast<int>(records.size()));
        record.set_toid(std::to_string(other));
        *record.mutable_lastmsg() = message;
        if (!own && !message.read()) record.set_unreadmsgcount(record.unreadmsgcount() + 1);
    }
    biz::QELChatRecordList list;
    for (const auto& [id, record] : records) *list.add_recordlist() = record;
    answer.Message(list);
}

void Visit::GetHistory(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    const uint64_t other = arguments.at(0);
    answer.Message(
        History(m_town.messages, arguments.at(1), arguments.at(2),
                [&](const proto::ChatMessage& message) { return Between(message, m_role->id, other); }));
}

void Visit::PullOffline(const Json&, const Answer&) {
    if (!m_role) return;
    Social("message", NewMessages, History(m_town.messages, 100, 0, [&](const proto::ChatMessage& message) {
               return message.touserroleid() == m_role->id && !message.read();
           }));
}

void Visit::GetChannels(const Json&, const Answer& answer) {
    proto::SCMsgPullChannelListRes list;
    *list.add_channels() = SquareChannel();
    answer.Message(list);
}

void Visit::GetSystemChannels(const Json&, const Answer& answer) {
    proto::SCMsgPullSystemChannelListRes list;
    *list.add_channels() = SquareChannel();
    answer.Message(list);
}

void Visit::SendToChannel(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    if (arguments.at(0) != Channel) return answer.Status(NotFound);
    proto::ChatMessage message;
    message.set_type(proto::EnumMessageType_Channel);
    message.set_fromroleid(m_role->id);
    message.set_fromrolename(m_role->name);
    message.set_tochannelid(Channel);
    message.set_contenttype(proto::EnumMessageContentType_Text);
    message.set_simpletext(TextOf(arguments.at(1)));
    answer.Message(biz::QELSendChatMessageRes());
    Deliver(message);
}

void Visit::GetChannelHistory(const Json& arguments, const Answer& answer) {
    answer.Message(History(
        m_town.messages, arguments.at(1), arguments.at(2),
        [&](const proto::ChatMessage& message) { return message.tochannelid() == TextOf(arguments.at(0)); }));
}

void Visit::LeaveChannel(const Json&, const Answer& answer) {
    answer.Status(0);
    Social("message", ChannelLeft, SquareChannel());
}

}  // namespace outside::world
