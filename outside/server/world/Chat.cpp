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

constexpr size_t LongestMessage = 500, LargestPage = 500, LargestPull = 100;
constexpr int LongestVoice = 60;

uint64_t NonNegative(const nlohmann::json& value) { return std::max(value.get<int64_t>(), int64_t{0}); }

/// Returns how many messages to send if a client asks for `value` messages.
size_t PageSize(const nlohmann::json& value) { return std::min(NonNegative(value), uint64_t{LargestPage}); }

template <typename List, typename Fits>
List FilterChannels(Fits&& fit) {
    List list;
    for (const proto::ChannelBaseInfo& channel : Messenger::Channels()) {
        if (fit(channel)) *list.add_channels() = channel;
    }
    return list;
}

}  // namespace

const Visit::Handlers Visit::ChatHandlers = {
    {"world_send_c2c_text_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         if (const Role* other = visit.FindOtherRole(arguments.at(0), answer))
             visit.SendChatMessage(Messenger::NewPrivateMessage(own, *other), arguments.at(1), answer);
     }},
    {"world_send_c2c_rich_text_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const Role* other = visit.FindOtherRole(arguments.at(0), answer);
         if (!other) return;
         proto::ChatMessage message = Messenger::NewPrivateMessage(own, *other);
         message.set_contenttype(proto::EnumMessageContentType_RTF);
         visit.SendChatMessage(std::move(message), arguments.at(1), answer);
     }},
    // Arguments: receiver's role id, path of the recording on the user's device, its length in seconds, and
    // the recording itself.
    {"world_send_c2c_voice_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const Role* other = visit.FindOtherRole(arguments.at(0), answer);
         if (!other || !visit.CheckRateLimit(answer)) return;
         const int seconds = arguments.at(2);
         const bool isLong = seconds < 1 || seconds > LongestVoice;
         const auto voice = isLong ? std::nullopt : visit.m_messenger.SaveVoice(arguments.at(3));
         if (!voice) return answer.SendStatus(proto::VoiceTypeNotSupport);
         proto::ChatMessage message = Messenger::NewPrivateMessage(own, *other);
         message.set_contenttype(proto::EnumMessageContentType_Voice);
         message.set_simpletext(*voice);
         message.set_richtext(std::to_string(seconds));
         biz::QELSendChatMessageRes sent;
         sent.set_voiceurl(visit.m_messenger.VoiceUrl(*voice));
         sent.set_localpath(TextOf(arguments.at(1)));
         visit.m_messenger.Send(std::move(message), [&] { answer.SendMessage(sent); });
     }},
    {"world_mark_c2c_message_as_read_by_ids", MarkRead},
    {"world_mark_c2c_message_as_read_by_timestamp", MarkRead},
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
             record.set_id(list.recordlist_size());
             record.set_toid(std::to_string(talk.partner));
             *record.mutable_lastmsg() = visit.m_messenger.Describe(talk.last);
             record.set_unreadmsgcount(static_cast<int>(talk.unread));
         }
         answer.SendMessage(list);
     }},
    {"world_get_c2c_history_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         answer.SendMessage(visit.m_messenger.Describe(visit.m_messenger.messages.PrivateMessages(
             own.id, arguments.at(0), PageSize(arguments.at(1)), NonNegative(arguments.at(2)))));
     }},
    {"world_pull_c2c_offline_message",
     [](Visit& visit, Role& own, const Json&, const Answer&) {
         const Messages::Page page = visit.m_messenger.messages.UnreadMessages(own.id, LargestPull);
         if (!page.empty()) visit.SendMessages(visit.m_messenger.Describe(page));
     }},
    {"world_get_channel_list",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.SendMessage(
             FilterChannels<proto::SCMsgPullChannelListRes>([&visit](const proto::ChannelBaseInfo& channel) {
                 return visit.IsInChannel(channel.channelid());
             }));
     }},
    {"world_get_system_channel_list",
     [](Visit&, const Json&, const Answer& answer) {
         answer.SendMessage(FilterChannels<proto::SCMsgPullSystemChannelListRes>(
             [](const proto::ChannelBaseInfo& channel) { return channel.channeltype() == "world"; }));
     }},
    {"world_send_channel_text_message",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         if (!visit.CheckChannel(arguments.at(0), answer)) return;
         if (UtcMilliseconds() < visit.m_rooms.SilencedUntil(own.id))
             return answer.SendStatus(proto::MessageUserAlreadyNoSpeaking);
         visit.SendChatMessage(Messenger::NewChannelMessage(own, arguments.at(0)), arguments.at(1), answer);
     }},
    {"world_get_channel_history_message",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         if (!visit.CheckChannel(arguments.at(0), answer)) return;
         answer.SendMessage(visit.m_messenger.Describe(visit.m_messenger.messages.ChannelMessages(
             arguments.at(0), PageSize(arguments.at(1)), NonNegative(arguments.at(2)))));
     }},
    {"world_leave_channel",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         if (!visit.CheckChannel(arguments.at(0), answer)) return;
         answer.SendStatus(0);
         std::set<std::string> others = visit.m_channels;
         others.erase(arguments.at(0));
         visit.EnterChannels(std::move(others));
     }},
};

void Visit::SendMessages(const proto::SCMsgPushChatMessageUpd& messages) {
    SendSocialEvent("message", NewMessages, messages);
}

// --- Sending

bool Visit::CheckRateLimit(const Answer& answer) const {
    using std::chrono::seconds;
    const auto now = std::chrono::steady_clock::now();
    const auto until = std::max(m_role->writesUntil, now) + seconds(1);
    const bool hasTime = until <= now + seconds(limits::MessageBurst);
    if (hasTime)
        m_role->writesUntil = until;
    else
        answer.SendStatus(proto::MessageFrequencyWarning);
    return hasTime;
}

void Visit::SendChatMessage(proto::ChatMessage message, const Json& text, const Answer& answer) {
    if (!CheckRateLimit(answer)) return;
    const std::string line = ToSingleLine(TextOf(text));
    if (CountCharacters(line) > LongestMessage) return answer.SendStatus(proto::MessageNotSupport);
    if (VisibleLetters(line).empty()) return answer.SendStatus(proto::MessageChatEmpty);
    biz::QELSendChatMessageRes sent;
    sent.set_issensitive(m_messenger.HasProhibitedWords(line));
    if (sent.issensitive()) return answer.SendMessage(sent);
    if (message.contenttype() == proto::EnumMessageContentType_RTF)
        message.set_richtext(line);
    else
        message.set_simpletext(line);
    m_messenger.Send(std::move(message), [&] { answer.SendMessage(sent); });
}

// --- Private messages

void Visit::MarkRead(Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
    const Json& which = arguments.at(1);
    std::set<uint64_t> ids;
    if (which.is_array()) ids = which.get<std::set<uint64_t>>();
    const uint64_t last = which.is_array() ? 0 : NonNegative(which);
    visit.m_messenger.messages.MarkRead(own.id, arguments.at(0), [&](const proto::ChatMessage& message) {
        return message.timestamp() <= last || ids.contains(message.id());
    });
    answer.SendStatus(0);
}

// --- Channels

void Visit::EnterChannels(std::set<std::string> channels) {
    const std::set<std::string> before = std::exchange(m_channels, std::move(channels));
    const auto tell = [this](MessageEvent event, const std::set<std::string>& some,
                             const std::set<std::string>& others) {
        for (const proto::ChannelBaseInfo& channel : Messenger::Channels()) {
            if (some.contains(channel.channelid()) && !others.contains(channel.channelid()))
                SendSocialEvent("message", event, channel);
        }
    };
    tell(ChannelLeft, before, m_channels);
    tell(ChannelEntered, m_channels, before);
}

void Visit::FillBanInfo(object::MsgPlayer& own) const {
    auto& variables = *own.mutable_msgchar()
                           ->mutable_msgmapobj()
                           ->mutable_msgobject()
                           ->mutable_varpool()
                           ->mutable_mapallvars();
    const auto tell = [&](const char* name, uint64_t value) {
        object::MsgVarNumber number;
        number.set_i64val(static_cast<int64_t>(value));
        variables[name].mutable_anyvar()->set_etype(object::Number);
        variables[name].mutable_anyvar()->set_byval(number.SerializeAsString());
    };
    tell("user.forbidchat.cur_cnt", m_role->timesSilenced);
    tell("user.forbidchat.unforbid_time", m_rooms.SilencedUntil(m_role->id) / 1000);
}

bool Visit::CheckChannel(const Json& id, const Answer& answer) const {
    const bool isIn = IsInChannel(TextOf(id));
    if (!isIn) answer.SendStatus(proto::MessageUserNotInChannel);
    return isIn;
}

}  // namespace outside::world
