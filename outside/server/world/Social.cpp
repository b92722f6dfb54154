// Friends, chat and calls. The residents are good company: they accept every friend and write back. One of
// them takes calls and says back what it hears, the others are busy.

#include <algorithm>

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace biz = ::QELBase::Proto::BizObject;

namespace {

enum FriendEvent { RequestAnswered = 1, Requests = 2, Friends = 3 };
enum MessageEvent { NewMessages = 1, ChannelEntered = 2, ChannelLeft = 3 };
enum PhoneEvent { Ringing = 0, Answered = 1, HungUp = 2 };

constexpr int RefusesFriends = 1245;
/// A resident lets it ring for so long.
constexpr auto RingingTime = std::chrono::milliseconds(1800);
constexpr const char* Channel = "square";
constexpr const char* FriendSettings[] = {"verify", "no_verify", "refuse"};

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

void Visit::AddSocialHandlers(std::map<std::string, Handler>& handlers) {
    handlers.insert({
        {"world_get_received_friend_requests", &Visit::GetFriendRequests},
        {"world_get_friend_list", &Visit::GetFriends},
        {"world_get_send_out_friend_requests_history", &Visit::GetSentRequests},
        {"world_query_user_info", &Visit::FindUsers},
        {"world_set_friend_note", &Visit::SetNote},
        {"world_answer_friend_request", &Visit::AnswerFriend},
        {"world_send_friend_request", &Visit::AskFriend},
        {"world_delete_friend", &Visit::DeleteFriend},
        {"world_set_friend_private_verify", &Visit::SetFriendSetting<0>},
        {"world_set_friend_private_no_verify", &Visit::SetFriendSetting<1>},
        {"world_set_friend_private_refuse", &Visit::SetFriendSetting<2>},
        {"world_get_current_friend_private_setting", &Visit::GetFriendSetting},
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
        {"world_phone_call", &Visit::Call},
        {"world_phone_answer", &Visit::AnswerCall},
        {"world_phone_hang_up", &Visit::HangUp},
    });
}

// --- Friends

namespace {

proto::SCMsgFriendListRes FriendsOf(Town& town, const Role& role) {
    proto::SCMsgFriendListRes list;
    list.mutable_msglist();
    for (const auto& [id, note] : role.friends) {
        const Role* other = town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendInfo& info = *list.mutable_msglist()->add_arrfriends();
        info.set_nroleid(id);
        info.set_nuserid(id);
        info.set_strusername(other->name);
        info.set_strnote(note);
        info.set_bisonline(other->visit || other->account.empty());
        info.set_egender(static_cast<object::EnumGameObjectGender>(other->gender));
    }
    return list;
}

proto::SCMsgFriendApplyListRes RequestsTo(Town& town, const Role& role) {
    proto::SCMsgFriendApplyListRes list;
    list.mutable_msglist();
    for (const uint64_t id : role.asked) {
        const Role* other = town.FindRole(id);
        if (!other) continue;
        proto::MsgFriendApplyInfo& info = *list.mutable_msglist()->add_arrapplys();
        info.set_nroleid(id);
        info.set_nuserid(id);
        info.set_strusername(other->name);
        info.set_nunixstamp(Now() / 1000);
    }
    return list;
}

}  // namespace

void Visit::PushFriends(Role& role) {
    if (role.visit) role.visit->Social("friend", Friends, FriendsOf(m_town, role));
}

void Visit::PushRequests(Role& role) {
    if (role.visit) role.visit->Social("friend", Requests, RequestsTo(m_town, role));
}

void Visit::GetFriendRequests(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(RequestsTo(m_town, *m_role));
}

void Visit::GetFriends(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Message(FriendsOf(m_town, *m_role));
}

void Visit::GetSentRequests(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    proto::SCMsgFriendApplyHistoryListRes list;
    for (const uint64_t id : m_role->sent) {
        const Role* other = m_town.FindRole(id);
        proto::MsgFriendApplyHistoryInfo& info = *list.add_msglist();
        info.set_nroleid(id);
        info.set_strusername(other ? other->name : "");
        info.set_nunixstamp(Now() / 1000);
        info.set_msgstatus(m_role->friends.contains(id) ? proto::ApplyAccept : proto::ApplyTodo);
    }
    answer.Message(list);
}

void Visit::FindUsers(const Json& arguments, const Answer& answer) {
    const uint64_t wanted = arguments.at(0);
    const std::string part = TextOf(arguments.at(1));
    proto::SCMsgQueryUserRes found;
    for (const auto& [id, role] : m_town.roles) {
        if (id != wanted && (part.empty() || role.name.find(part) == std::string::npos)) continue;
        proto::MsgQueryUserInfo& info = *found.add_arrinfos();
        info.set_nroleid(id);
        info.set_nuserid(id);
        info.set_strname(role.name);
    }
    answer.Message(found);
}

void Visit::SetNote(const Json& arguments, const Answer& answer) {
    const uint64_t id = arguments.at(0);
    if (!NeedsRole(answer)) return;
    if (!m_role->friends.contains(id)) return answer.Status(NotFound);
    m_role->friends[id] = TextOf(arguments.at(1));
    proto::SCMsgFriendSetNoteRes noted;
    noted.set_nfriendroleid(id);
    noted.set_strnote(m_role->friends[id]);
    answer.Message(noted);
    PushFriends(*m_role);
}

void Visit::Befriend(Role& one, Role& other) {
    one.friends.try_emplace(other.id);
    other.friends.try_emplace(one.id);
    one.asked.erase(other.id);
    other.asked.erase(one.id);
    PushFriends(one);
    PushFriends(other);
}

void Visit::AskFriend(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || other == m_role) return answer.Status(NotFound);
    if (other->friendSetting == "refuse") return answer.Status(RefusesFriends);
    m_role->sent.insert(other->id);
    answer.Status(0);
    if (other->account.empty() || other->friendSetting == "no_verify") return Befriend(*m_role, *other);
    other->asked.insert(m_role->id);
    PushRequests(*other);
}

void Visit::AnswerFriend(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || !m_role->asked.erase(other->id)) return answer.Status(NotFound);
    const bool accepts = arguments.at(1).get<int>() != 0;
    answer.Status(0);
    if (other->visit) {
        proto::SCMsgFriendApplyResponseUpd response;
        response.set_napplyroleid(m_role->id);
        response.set_napplyuserid(m_role->id);
        response.set_baccept(accepts);
        other->visit->Social("friend", RequestAnswered, response);
    }
    if (accepts) Befriend(*m_role, *other);
    PushRequests(*m_role);
}

void Visit::DeleteFriend(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || !m_role->friends.erase(other->id)) return answer.Status(NotFound);
    other->friends.erase(m_role->id);
    answer.Status(0);
    PushFriends(*m_role);
    PushFriends(*other);
}

template <int Setting>
void Visit::SetFriendSetting(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    m_role->friendSetting = FriendSettings[Setting];
    answer.Status(0);
}

void Visit::GetFriendSetting(const Json&, const Answer& answer) {
    if (NeedsRole(answer)) answer.Text(m_role->friendSetting);
}

// --- Chat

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

// --- Calls

namespace {

std::string RoomOf(uint64_t one, uint64_t other) {
    return "call-" + std::to_string(std::min(one, other)) + "-" + std::to_string(std::max(one, other));
}

proto::SCMsgPhoneAnswerUpd AnswerOf(uint64_t role, proto::EnumPhoneAnswer how) {
    proto::SCMsgPhoneAnswerUpd answered;
    Set(*answered.mutable_msgdstobjid(), role, object::Player);
    answered.set_enumanswer(how);
    return answered;
}

}  // namespace

void Visit::Call(const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!other || other == m_role || (!other->visit && !other->account.empty()))
        return answer.Status(NotFound);
    // Who calls its caller accepts the call.
    const bool accepts = other->visit && m_partner == other->id && other->visit->m_calling;
    if (!accepts) HangUp();
    proto::SCMsgPhoneCallRes room;
    room.set_roomname(RoomOf(m_role->id, other->id));
    const bool busy = !accepts && other->visit && other->visit->m_partner != 0;
    if (!busy) room.set_chattoken(m_rooms.Admit(room.roomname(), rooms::Kind::Call, m_role->id));
    answer.Message(room);
    if (accepts) return Accept(*other->visit);
    if (busy) return Social("phone", Answered, AnswerOf(other->id, proto::EnumPhoneAnswer_OnCalling));
    m_partner = other->id;
    if (!other->visit) {
        m_server.After(RingingTime, [this, alive = m_alive, resident = other->id] {
            if (*alive && m_partner == resident) AnswerAs(resident);
        });
        return;
    }
    other->visit->m_partner = m_role->id;
    m_calling = true;
    proto::SCMsgPhoneCallUpd ringing;
    Set(*ringing.mutable_msgsrcobjid(), m_role->id, object::Player);
    other->visit->Social("phone", Ringing, ringing);
}

void Visit::AnswerAs(uint64_t resident) {
    const std::string room = RoomOf(m_role->id, resident);
    const bool accepts = resident == m_town.answersCalls;
    if (accepts) {
        m_rooms.Echo(room, resident);
    } else {
        m_rooms.Close(room);
        m_partner = 0;
    }
    Social("phone", Answered,
           AnswerOf(resident, accepts ? proto::EnumPhoneAnswer_Accept : proto::EnumPhoneAnswer_Refuse));
}

void Visit::Accept(Visit& caller) {
    caller.m_calling = false;
    for (Visit* side : {&caller, this})
        side->Social("phone", Answered, AnswerOf(m_role->id, proto::EnumPhoneAnswer_Accept));
}

void Visit::AnswerCall(const Json& arguments, const Answer& answer) {
    Role* caller = m_town.FindRole(arguments.at(0));
    if (!NeedsRole(answer)) return;
    if (!caller || !caller->visit || m_partner != caller->id) return answer.Status(NotFound);
    const bool accepts = arguments.at(1).get<int>() != 0;
    proto::SCMsgPhoneAnswerRes room;
    room.set_roomname(RoomOf(m_role->id, caller->id));
    if (accepts) room.set_chattoken(m_rooms.Admit(room.roomname(), rooms::Kind::Call, m_role->id));
    answer.Message(room);
    if (accepts) return Accept(*caller->visit);
    caller->visit->Social("phone", Answered, AnswerOf(m_role->id, proto::EnumPhoneAnswer_Refuse));
    caller->visit->m_partner = m_partner = 0;
    caller->visit->m_calling = false;
    m_rooms.Close(room.roomname());
}

void Visit::HangUp() {
    const uint64_t partner = std::exchange(m_partner, 0);
    m_calling = false;
    if (!m_role || partner == 0) return;
    const std::string room = RoomOf(m_role->id, partner);
    m_rooms.Close(room);
    const Role* other = m_town.FindRole(partner);
    if (!other || !other->visit || other->visit->m_partner != m_role->id) return;
    other->visit->m_partner = 0;
    other->visit->m_calling = false;
    proto::SCMsgPhoneHungUpUpd ended;
    Set(*ended.mutable_msghungupobjid(), m_role->id, object::Player);
    ended.set_roomname(room);
    other->visit->Social("phone", HungUp, ended);
}

}  // namespace outside::world
