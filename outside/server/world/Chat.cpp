// Handlers of the requests with which clients send chat messages and read earlier ones.

#include <algorithm>

#include "outside/server/Clock.h"
#include "outside/server/Limits.h"
#include "outside/server/Text.h"
#include "outside/server/world/Messenger.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace biz = ::QELBase::Proto::BizObject;

namespace {

enum MessageEvent { NewMessages = 1, ChannelEntered = 2, ChannelLeft = 3 };

/// In characters.
constexpr size_t LongestMessage = 500;
/// In seconds.
constexpr int LongestVoice = 60;
/// Number of messages that a client gets at once, at most. `LargestPage`: of earlier messages. `LargestPull`:
/// of unread ones.
constexpr size_t LargestPage = 500, LargestPull = 100;

/// Returns the number, or 0 if it's negative.
uint64_t NonNegative(const nlohmann::json& value) { return std::max(value.get<int64_t>(), int64_t{0}); }

/// Returns how many messages to send if a client asks for `value` messages.
size_t PageSize(const nlohmann::json& value) { return std::min(NonNegative(value), uint64_t{LargestPage}); }

/// Returns a message with the channels for which `isWanted` returns true.
template <typename List, typename Predicate>
List FilterChannels(Predicate&& isWanted) {
    List list;
    for (const proto::ChannelBaseInfo& channel : Messenger::Channels()) {
        if (isWanted(channel)) *list.add_channels() = channel;
    }
    return list;
}

/// Sends `event`, which is ChannelEntered or ChannelLeft, for each channel that is in `channels`, but not in
/// `others`.
void SendChannelEvents(Visit& visit, MessageEvent event, const std::set<std::string>& channels,
                       const std::set<std::string>& others) {
    for (const proto::ChannelBaseInfo& channel : Messenger::Channels()) {
        const bool hasChanged =
            channels.contains(channel.channelid()) && !others.contains(channel.channelid());
        if (hasChanged) visit.SendSocialEvent("message", event, channel);
    }
}

}  // namespace

const Visit::Handlers Visit::ChatHandlers = {
    {"world_send_c2c_text_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         if (const Role* other = visit.FindOtherRoleOrRefuse(arguments.at(0), answer))
             visit.SendChatMessage(Messenger::NewPrivateMessage(own, *other), arguments.at(1), answer);
     }},
    {"world_send_c2c_rich_text_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const Role* other = visit.FindOtherRoleOrRefuse(arguments.at(0), answer);
         if (!other) return;
         proto::ChatMessage message = Messenger::NewPrivateMessage(own, *other);
         message.set_contenttype(proto::EnumMessageContentType_RTF);
         visit.SendChatMessage(std::move(message), arguments.at(1), answer);
     }},
    {"world_send_c2c_voice_message", &Visit::SendVoiceMessage},
    {"world_mark_c2c_message_as_read_by_ids", &Visit::MarkRead},
    {"world_mark_c2c_message_as_read_by_timestamp", &Visit::MarkRead},
    {"world_get_unread_c2c_message_count",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         biz::QELUnReadChatMessageCount count;
         count.set_count(static_cast<int>(visit.m_messenger.messages.CountUnread(own.id)));
         answer.SendMessage(count);
     }},
    {"world_get_c2c_record_list",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         biz::QELChatRecordList list;
         for (const Messages::Talk& talk : visit.m_messenger.messages.TalksOf(own.id)) {
             biz::QELChatRecord& record = *list.add_recordlist();
             // Each record is a private conversation. Its id is its number in this list, from 1.
             record.set_id(list.recordlist_size());
             record.set_toid(std::to_string(talk.partner));
             *record.mutable_lastmsg() = visit.m_messenger.Describe(talk.last);
             record.set_unreadmsgcount(static_cast<int>(talk.unread));
         }
         answer.SendMessage(list);
     }},
    // Arguments: the other player's role id, the number of messages, and the time before which they were
    // sent.
    {"world_get_c2c_history_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const Messages::Page page = visit.m_messenger.messages.PrivateMessages(
             own.id, arguments.at(0), PageSize(arguments.at(1)), NonNegative(arguments.at(2)));
         answer.SendMessage(visit.m_messenger.Describe(page));
     }},
    {"world_pull_c2c_offline_message",
     [](Visit& visit, Role& own, const Json&, const Answer&) {
         const Messages::Page page = visit.m_messenger.messages.UnreadMessages(own.id, LargestPull);
         if (!page.empty()) visit.SendMessages(visit.m_messenger.Describe(page));
     }},
    {"world_get_channel_list",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         const auto isEntered = [&visit](const proto::ChannelBaseInfo& channel) {
             return visit.IsInChannel(channel.channelid());
         };
         answer.SendMessage(FilterChannels<proto::SCMsgPullChannelListRes>(isEntered));
     }},
    {"world_get_system_channel_list",
     [](Visit&, const Json&, const Answer& answer) {
         const auto isSystemChannel = [](const proto::ChannelBaseInfo& channel) {
             return channel.channeltype() == "world";
         };
         answer.SendMessage(FilterChannels<proto::SCMsgPullSystemChannelListRes>(isSystemChannel));
     }},
    {"world_send_channel_text_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         if (!visit.CheckChannel(arguments.at(0), answer)) return;
         if (UtcMilliseconds() < visit.m_rooms.MutedUntil(own.id))
             return answer.SendStatus(proto::MessageUserAlreadyNoSpeaking);
         visit.SendChatMessage(Messenger::NewChannelMessage(own, arguments.at(0)), arguments.at(1), answer);
     }},
    // Arguments: the channel, the number of messages, and the time before which they were sent.
    {"world_get_channel_history_message",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         if (!visit.CheckChannel(arguments.at(0), answer)) return;
         const Messages::Page page = visit.m_messenger.messages.ChannelMessages(
             arguments.at(0), PageSize(arguments.at(1)), NonNegative(arguments.at(2)));
         answer.SendMessage(visit.m_messenger.Describe(page));
     }},
    {"world_leave_channel",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         if (!visit.CheckChannel(arguments.at(0), answer)) return;
         // The client gets the response first, and then the event ChannelLeft from SetChannels().
         answer.SendStatus(proto::Success);
         std::set<std::string> remaining = visit.m_channels;
         remaining.erase(arguments.at(0));
         visit.SetChannels(std::move(remaining));
     }},
};

void Visit::SendMessages(const proto::SCMsgPushChatMessageUpd& messages) {
    SendSocialEvent("message", NewMessages, messages);
}

// --- Sending

/// Returns whether the user may write another message now. If they write too fast, refuses the request and
/// returns false.
bool Visit::CheckRateLimit(const Answer& answer) const {
    using std::chrono::seconds;
    const auto now = std::chrono::steady_clock::now();
    // Each message moves `writesUntil` one second ahead, but not more than `MessageBurst` seconds into the
    // future. So a user who has been quiet can send that many messages at once, and then one per second.
    const auto writesUntil = std::max(m_role->writesUntil, now) + seconds(1);
    const bool isTooFast = writesUntil > now + seconds(limits::MessageBurst);
    if (isTooFast) {
        answer.SendStatus(proto::MessageFrequencyWarning);
        return false;
    }
    m_role->writesUntil = writesUntil;
    return true;
}

/// Sends `message` with this text. Refuses the request instead if the user writes too fast, or if the text is
/// empty, too long, or contains prohibited words.
void Visit::SendChatMessage(proto::ChatMessage message, const Json& text, const Answer& answer) {
    if (!CheckRateLimit(answer)) return;
    const std::string line = ToSingleLine(TextOf(text));
    if (CountCharacters(line) > LongestMessage) return answer.SendStatus(proto::MessageNotSupport);
    if (VisibleLetters(line).empty()) return answer.SendStatus(proto::MessageChatEmpty);

    const bool isProhibited = m_messenger.HasProhibitedWords(line);
    biz::QELSendChatMessageRes response;
    response.set_issensitive(isProhibited);
    if (isProhibited) return answer.SendMessage(response);

    if (message.contenttype() == proto::EnumMessageContentType_RTF)
        message.set_richtext(line);
    else
        message.set_simpletext(line);
    const auto onSaved = [&] { answer.SendMessage(response); };
    m_messenger.Send(std::move(message), onSaved);
}

/// Arguments: receiver's role id, path of the recording on the user's device, its length in seconds, and the
/// recording itself.
void Visit::SendVoiceMessage(Role& own, const Json& arguments, const Answer& answer) {
    const Role* receiver = FindOtherRoleOrRefuse(arguments.at(0), answer);
    if (!receiver || !CheckRateLimit(answer)) return;

    const int seconds = arguments.at(2);
    const bool isLengthAllowed = seconds >= 1 && seconds <= LongestVoice;
    std::optional<std::string> file;
    if (isLengthAllowed) file = m_messenger.SaveVoice(arguments.at(3));
    if (!file) return answer.SendStatus(proto::VoiceTypeNotSupport);

    proto::ChatMessage message = Messenger::NewPrivateMessage(own, *receiver);
    // In voice messages, the first text is the recording, and the second one is its length.
    message.set_contenttype(proto::EnumMessageContentType_Voice);
    message.set_simpletext(*file);
    message.set_richtext(std::to_string(seconds));
    biz::QELSendChatMessageRes response;
    response.set_voiceurl(m_messenger.VoiceUrl(*file));
    response.set_localpath(TextOf(arguments.at(1)));
    const auto onSaved = [&] { answer.SendMessage(response); };
    m_messenger.Send(std::move(message), onSaved);
}

// --- Private messages

/// Marks private messages as read. Arguments: the id of the role that wrote them, and either the ids of the
/// messages or the time up to which they have been read.
void Visit::MarkRead(Role& own, const Json& arguments, const Answer& answer) {
    const Json& which = arguments.at(1);
    std::set<uint64_t> ids;
    uint64_t readUntil = 0;
    if (which.is_array())
        ids = which.get<std::set<uint64_t>>();
    else
        readUntil = NonNegative(which);
    m_messenger.messages.MarkRead(own.id, arguments.at(0), [&](const proto::ChatMessage& message) {
        return message.timestamp() <= readUntil || ids.contains(message.id());
    });
    answer.SendStatus(proto::Success);
}

// --- Channels

/// Makes the client enter these channels and leave all others.
void Visit::SetChannels(std::set<std::string> channels) {
    const std::set<std::string> before = std::exchange(m_channels, std::move(channels));
    SendChannelEvents(*this, ChannelLeft, before, m_channels);
    SendChannelEvents(*this, ChannelEntered, m_channels, before);
}

/// Adds to `own`, the client's player, how often the user has been muted, and until when. Muted users can't
/// write in channels or speak to players nearby.
void Visit::FillMuteInfo(object::MsgPlayer& own) const {
    object::MsgGameMapObject& mapObject = *own.mutable_msgchar()->mutable_msgmapobj();
    object::MsgVarPool& variables = *mapObject.mutable_msgobject()->mutable_varpool();
    const uint64_t endSeconds = m_rooms.MutedUntil(m_role->id) / 1000;
    SetNumber(variables, "user.forbidchat.cur_cnt", m_role->timesMuted);
    SetNumber(variables, "user.forbidchat.unforbid_time", static_cast<int64_t>(endSeconds));
}

/// Returns whether the client is in this channel. If it isn't, refuses the request.
bool Visit::CheckChannel(const Json& id, const Answer& answer) const {
    const bool isIn = IsInChannel(TextOf(id));
    if (!isIn) answer.SendStatus(proto::MessageUserNotInChannel);
    return isIn;
}

}  // namespace outside::world
