#include "client/protocol/world_biz_object.pb.h"
#include "client/world/FriendService.h"
#include "client/world/MessageService.h"
#include "client/world/PhoneService.h"
#include "engine/base/Errors.h"
#include "tests/client/world/WorldTest.h"

using namespace Telvo::Zuzi::QEL::World;
using namespace Telvo::Zuzi::QEL::World::Protocol;
namespace Proto = QELBase::Proto;

namespace {

// The numbers of the library's events.
enum FriendEvent { RequestAnswered = 1, RequestsChanged, FriendsChanged, NameChanged, PresenceChanged };
enum ChannelEvent { ChannelEntered = 2, ChannelLeft };
enum CallEvent { CallAnswered = 1, CallHungUp, CallAborted };

// ---- Friends

Proto::SCMsgFriendListRes Friends(const std::vector<uint64_t>& roles) {
    Proto::SCMsgFriendListRes message;
    for (const uint64_t role : roles) {
        auto* one = message.mutable_msglist()->add_arrfriends();
        one->set_nroleid(role);
        one->set_strusername("role" + engine::ToText(role));
    }
    return message;
}

Proto::SCMsgFriendApplyListRes Requests(const std::vector<uint64_t>& roles) {
    Proto::SCMsgFriendApplyListRes message;
    for (const uint64_t role : roles) message.mutable_msglist()->add_arrapplys()->set_nroleid(role);
    return message;
}

template <typename Record>
std::string Roles(const std::optional<std::vector<std::shared_ptr<Record>>>& list) {
    if (!list) return "no list";
    std::string roles;
    for (const auto& record : *list) roles += engine::ToText(record->RoleId) + ",";
    return roles;
}
std::string FriendRoles(const FriendList& list) { return Roles(list.Friends); }
std::string RequestRoles(const FriendRequestList& list) { return Roles(list.Applys); }
std::string HistoryRoles(const FriendRequestsHistoryResponse& list) {
    return Roles(list.RequestHistoryInfos);
}

template <typename Cache>
std::string Keys(const Cache& cache) {
    std::string keys;
    for (const auto& [key, value] : cache) keys += engine::ToText(key) + ",";
    return keys;
}

/// Fixture with a FriendService that has been initialised, and has no friends or requests yet.
class FriendServiceTest : public WorldTest {
protected:
    FriendServiceTest() {
        service->Init();
        library.TakeCalls();
    }
    void TearDown() override {
        service->Uninit();
        WorldTest::TearDown();
    }
    /// Sends the service an event from the server.
    void Push(int32_t type, const FakeLibrary::Bytes& bytes = {}) {
        library.Event("world_set_friend_event_callback", type, bytes);
    }
    /// Returns the ids in the three caches: friends, received requests and sent requests.
    Lines Caches() {
        return {Keys(service->CachedFriendsDic()), Keys(service->CachedFriendRequestsDic()), SentRequests()};
    }
    std::string SentRequests() { return Keys(service->CachedSendoutRequestsDic()); }

    std::shared_ptr<FriendService> service = std::make_shared<FriendService>();
};

TEST_F(FriendServiceTest, ListIsRequestedOnlyUntilItHasRecords) {
    // Neither a failure nor an answer without a list fills the cache.
    service->GetFriendList(Note("friends", FriendRoles));
    library.Answer("world_get_friend_list", 3);
    service->GetFriendList(Note("friends", FriendRoles));
    library.Answer("world_get_friend_list", 0);
    service->GetFriendList(Note("friends", FriendRoles));
    library.Answer("world_get_friend_list", 0, Friends({7, 5}));
    EXPECT_EQ(TakeHeard(), (Lines{"friends 3 no list", "friends 0 no list", "friends 0 7,5,"}));
    library.TakeCalls();

    // From now on, the friends come from the cache, without a call to the library.
    service->GetFriendList(Note("friends", FriendRoles));
    EXPECT_EQ(TakeHeard(), Lines{"friends 0 7,5,"});
    EXPECT_EQ(library.TakeCalls(), Lines{});

    // So do the received friend requests.
    service->GetReceivedFriendRequests(Note("requests", RequestRoles));
    library.Answer("world_get_received_friend_requests", 0, Requests({8}));
    service->GetReceivedFriendRequests(Note("requests", RequestRoles));
    EXPECT_EQ(TakeHeard(), (Lines{"requests 0 8,", "requests 0 8,"}));
}

TEST_F(FriendServiceTest, FriendEventsUpdateRecordThatCallerHolds) {
    std::shared_ptr<FriendInfo> five;
    service->GetFriendList([&](int32_t, const auto& list) { five = list->Friends->front(); });
    library.Answer("world_get_friend_list", 0, Friends({5}));

    // Friend 5 comes online, together with somebody who is no friend. An id in both lists is offline.
    Proto::SCMsgRoleOnOrOffLineUpd presence;
    presence.add_arr_online_roleid(5);
    presence.add_arr_online_roleid(99);
    Push(PresenceChanged, presence);
    EXPECT_TRUE(five->IsOnline);
    presence.add_arr_offline_roleid(5);
    Push(PresenceChanged, presence);
    EXPECT_FALSE(five->IsOnline);

    Proto::SCMsgChgRoleNameNotifyUpd names;
    names.add_arr_infos()->set_roleid(5);
    names.mutable_arr_infos(0)->set_new_role_name("Wu");
    Push(NameChanged, names);
    EXPECT_EQ(five->UserName, "Wu");
}

TEST_F(FriendServiceTest, FriendListEventUpdatesCachesUntilAccountLeaves) {
    const auto listener = service->FriendListChangedEvent().Subscribe(
        [&](const auto& list) { heard.push_back("friends " + FriendRoles(*list)); });

    Push(RequestsChanged, Requests({5, 6}));
    service->SendFriendRequest(5, "Wu", nullptr);
    service->SendFriendRequest(7, "Li", nullptr);
    EXPECT_EQ(Caches(), (Lines{"", "5,6,", "5,7,"}));

    // Whoever becomes a friend leaves both lists of requests.
    Push(FriendsChanged, Friends({5}));
    EXPECT_EQ(Caches(), (Lines{"5,", "6,", "7,"}));

    // A damaged list changes nothing.
    Push(FriendsChanged, "\x0a\x7f");
    EXPECT_EQ(Caches(), (Lines{"5,", "6,", "7,"}));
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][Friend.FriendEventAssistantCallback]Error:2 bytes can't be "
                                  "parsed as SCMsgFriendListRes"});

    // An empty list removes all friends. An event of unknown type is only logged.
    Push(FriendsChanged);
    Push(6, "unknown");
    EXPECT_EQ(Caches(), (Lines{"", "6,", "7,"}));
    EXPECT_EQ(TakeHeard(), (Lines{"friends 5,", "friends no list"}));
    EXPECT_THAT(trace.back(),
                testing::MatchesRegex(R"(FriendEventAssistantCallback\(type=6, data=[0-9]+, len=7\))"));

    // The next account must not see any of these friends and requests.
    Push(FriendsChanged, Friends({5}));
    AccountLeft.Raise();
    EXPECT_EQ(Caches(), (Lines{"", "", ""}));
    // The fixture expects that no request stays open.
    library.Answer("world_send_friend_request", 3);
    library.Answer("world_send_friend_request", 3);
}

TEST_F(FriendServiceTest, FailedFriendRequestStaysUnlessPlayerAcceptsNone) {
    service->SendFriendRequest(5, "Wu", Note("send"));
    service->SendFriendRequest(5, "Other", Note("send"));
    EXPECT_EQ((*service->CachedSendoutRequestsDic().Find(5))->UserName, "Wu");

    // After any other error, the request stays in the cache.
    library.Answer("world_send_friend_request", 1001);
    EXPECT_EQ(SentRequests(), "5,");
    library.Answer("world_send_friend_request", Proto::RoleConfigFriendDisableAdd);
    EXPECT_EQ(SentRequests(), "");
    // 1245 is RoleConfigFriendDisableAdd.
    EXPECT_EQ(TakeHeard(), (Lines{"send 1001", "send 1245"}));
}

TEST_F(FriendServiceTest, LatestHistoryEntryDecidesWhetherRequestWaits) {
    // Each request to role 5 has a time and a status. `waiting` has the roles whose answer is still missing.
    const struct {
        std::vector<std::pair<uint64_t, Proto::EnumApplyStatus>> requests;
        const char* waiting;
    } cases[] = {
        // The latest entry doesn't have to be the last one.
        {{{100, Proto::ApplyTodo}, {200, Proto::ApplyAccept}, {150, Proto::ApplyTodo}}, ""},
        {{{100, Proto::ApplyRefuse}, {200, Proto::ApplyTodo}}, "5,"},
        // Of two entries with the same time, the first one counts.
        {{{200, Proto::ApplyTodo}, {200, Proto::ApplyRefuse}}, "5,"},
    };
    for (const auto& [requests, waiting] : cases) {
        Proto::SCMsgFriendApplyHistoryListRes history;
        for (const auto& [stamp, status] : requests) {
            auto* request = history.add_msglist();
            request->set_nroleid(5);
            request->set_nunixstamp(stamp);
            request->set_msgstatus(status);
        }
        service->GetSendOutFriendRequestsHistory(Note("history", HistoryRoles));
        library.Answer("world_get_send_out_friend_requests_history", 0, history);
        EXPECT_EQ(SentRequests(), waiting);
    }

    // A failed request for the history changes nothing.
    TakeHeard();
    service->GetSendOutFriendRequestsHistory(Note("history", HistoryRoles));
    library.Answer("world_get_send_out_friend_requests_history", 3);
    EXPECT_EQ(TakeHeard(), Lines{"history 3 no list"});
    EXPECT_EQ(SentRequests(), "5,");
}

TEST_F(FriendServiceTest, SecondInitDoesntRepeatEvents) {
    // The fixture has already called Init() once.
    service->Init();
    const auto listener =
        service->FriendRequestAnsweredEvent().Subscribe([&](const auto&) { heard.push_back("answered"); });
    Push(RequestAnswered);
    EXPECT_EQ(TakeHeard(), Lines{"answered"});
}

// ---- Chat

template <typename Message>
Message Channels(const std::vector<std::pair<const char*, const char*>>& channels) {
    Message message;
    for (const auto& [id, name] : channels) {
        auto* channel = message.add_channels();
        channel->set_channelid(id);
        channel->set_name(name);
    }
    return message;
}

std::string ChannelIds(const ChannelList& list) {
    std::string ids;
    for (const auto& channel : list.Channels.value_or(std::vector<std::shared_ptr<ChannelBaseInfo>>())) {
        ids += channel->ChannelId + ",";
    }
    return ids;
}
std::string Texts(const ChatMessageList& list) {
    std::string texts = list.Messages ? "" : "no list";
    for (const auto& message : list.Messages.value_or(std::vector<std::shared_ptr<ChatMessageInfo>>())) {
        texts += message->SimpleText + ",";
    }
    return texts;
}
std::string Sent(const SendChatMessageResponse& sent) {
    return engine::Format("{0} '{1}' '{2}'", sent.IsSensitive, sent.VoiceUrl, sent.ExtendedData);
}

class MessageServiceTest : public WorldTest {
protected:
    MessageServiceTest() { service->Init(); }
    void TearDown() override {
        service->Uninit();
        WorldTest::TearDown();
    }
    /// Sends the service an event from the server.
    void Push(int32_t type, const FakeLibrary::Bytes& bytes) {
        library.Event("world_set_message_event_callback", type, bytes);
    }

    std::shared_ptr<MessageService> service = std::make_shared<MessageService>();
};

TEST_F(MessageServiceTest, ChannelsAreKnownFromListAndEnterUntilLeave) {
    service->GetChannelList(Note("channels", ChannelIds));
    library.Answer("world_get_channel_list", 0,
                   Channels<Proto::SCMsgPullChannelListRes>({{"1", "Plaza"}, {"2", "Plaza"}}));
    service->GetSystemChannelList(Note("system", ChannelIds));
    library.Answer("world_get_system_channel_list", 0,
                   Channels<Proto::SCMsgPullSystemChannelListRes>({{"3", "News"}}));
    EXPECT_EQ(TakeHeard(), (Lines{"channels 0 1,2,", "system 0 3,"}));

    // Of two channels with the same name, the first one counts. System channels aren't stored.
    EXPECT_EQ(service->GetChannelIdFromName("Plaza"), "1");
    EXPECT_EQ(service->GetChannelNameFromId("1"), "Plaza");
    EXPECT_EQ(service->GetChannelIdFromName("News"), "");
    EXPECT_THROW(service->GetChannelIdFromName(std::nullopt), engine::ArgumentMissingError);

    std::shared_ptr<ChannelBaseInfo> entered;
    const auto enter =
        service->EnterChannelEvent().Subscribe([&](const auto& channel) { entered = channel; });
    Proto::ChannelBaseInfo hall;
    hall.set_channelid("4");
    hall.set_name("Hall");

    // The user enters the hall. A damaged event has no effect.
    Push(ChannelEntered, hall);
    EXPECT_EQ(*service->CachedChannelsDic().Find("Hall"), entered);
    Push(ChannelEntered, "\x0a\x7f");
    EXPECT_EQ(
        TakeErrors(),
        Lines{"[QELBase][Message.MessageEventCallback]Error:2 bytes can't be parsed as ChannelBaseInfo"});

    Push(ChannelLeft, hall);
    EXPECT_EQ(service->GetChannelIdFromName("Hall"), "");
    EXPECT_EQ(service->CachedChannelsDic().Count(), 1u);

    AccountLeft.Raise();
    EXPECT_TRUE(service->CachedChannelsDic().Empty());
}

TEST_F(MessageServiceTest, FailedHistoryHasMessagesOnlyInPrivateChats) {
    Proto::SCMsgPushChatMessageUpd messages;
    messages.add_messages()->set_simpletext("hello");

    // Requests both histories, and answers both requests in the same way.
    const auto requestHistories = [&](int32_t status, const FakeLibrary::Bytes& bytes) {
        service->GetC2CHistoryMessage(5, 20, 99, Note("private", Texts));
        library.Answer("world_get_c2c_history_message", status, bytes);
        service->GetChannelHistoryMessage("1", 20, 99, Note("channel", Texts));
        library.Answer("world_get_channel_history_message", status, bytes);
        return TakeHeard();
    };

    EXPECT_EQ(requestHistories(0, messages), (Lines{"private 0 hello,", "channel 0 hello,"}));
    EXPECT_EQ(requestHistories(0, {}), (Lines{"private 0 none", "channel 0 none"}));
    EXPECT_EQ(requestHistories(3, {}), (Lines{"private 3 none", "channel 3 no list"}));
    EXPECT_EQ(requestHistories(3, messages), (Lines{"private 3 hello,", "channel 3 no list"}));
}

TEST_F(MessageServiceTest, AnswerToSentMessageHasVoiceUrlOnlyForPlainText) {
    Proto::BizObject::QELSendChatMessageRes sent;
    sent.set_issensitive(true);
    sent.set_voiceurl("url");
    sent.set_extendeddata("more");

    service->SendC2CTextMessage(5, "hi", Note("text", Sent));
    library.Answer("world_send_c2c_text_message", 0, sent);
    service->SendC2CTRichTextMessage(5, "hi", Note("rich", Sent));
    library.Answer("world_send_c2c_rich_text_message", 0, sent);
    // An answer without a record has default values.
    service->SendC2CTextMessage(5, "hi", Note("text", Sent));
    library.Answer("world_send_c2c_text_message", 0);
    EXPECT_EQ(TakeHeard(),
              (Lines{"text 0 True 'url' 'more'", "rich 0 True '' 'more'", "text 0 False '' ''"}));
}

TEST_F(MessageServiceTest, SynchronousGettersReturnValuesOfLibrary) {
    // Without a value, the library's getter fails.
    EXPECT_EQ(service->GetUnreadC2CMessageCountSync()->Count, 0);
    Proto::BizObject::QELUnReadChatMessageCount count;
    count.set_count(3);
    library.values["world_get_unread_c2c_message_count_sync"] = count.SerializeAsString();
    EXPECT_EQ(service->GetUnreadC2CMessageCountSync()->Count, 3);

    // These bytes can't be parsed.
    library.values["world_get_channel_history_message_sync"] = "\x0a\x7f";
    library.TakeCalls();
    EXPECT_EQ(Texts(*service->GetChannelHistoryMessageSync("1", 20, 99)), "no list");
    EXPECT_EQ(library.TakeCalls(), Lines{"world_get_channel_history_message_sync '1' 20 99"});
}

TEST_F(MessageServiceTest, ArgumentsReachLibraryInOrder) {
    library.TakeCalls();
    service->MarkC2CMessageAsReadByIds(5, {7, 8, 9});
    service->SendC2CVoiceMessage(5, "/a.wav", 12, nullptr);
    // "[7 3" is an array of three ids, the first of which is 7.
    EXPECT_EQ(library.TakeCalls(), (Lines{"world_mark_c2c_message_as_read_by_ids 5 [7 3",
                                          "world_send_c2c_voice_message 5 '/a.wav' 12"}));
    library.Answer("world_send_c2c_voice_message", 0);

    EXPECT_THROW(service->MarkC2CMessageAsReadByIds(5, {}), engine::InvalidArgumentError);
}

TEST(ChatRecords, ToStringListsFieldsOfRecordAndLastMessage) {
    ChatRecord record{.Id = 1, .ToId = "5", .UnReadMsgCount = 2};
    EXPECT_EQ(record.ToString(), "[ChatRecord: Id=1, toID=5,  lastMsgId=, unReadMsgCount=2]");

    record.LastMsg = std::make_shared<ChatMessageInfo>(
        ChatMessageInfo{.Id = 7, .ContentType = MessageContentType::Voic, .SimpleText = "{0}", .Read = true});
    EXPECT_EQ(
        record.LastMsg->ToString(),
        "Id = 7\r\nfromId = 0\r\nfromRoleName = \r\ntoUserId = 0\r\ntoUserRoleId = 0\r\ntoUserRoleName = \r\n"
        "contentType = Voic\r\nsimpleText = {0}\r\ntimestamp = 0\r\nread = True\r\n");

    // A content type without a name is written as a number.
    record.LastMsg->ContentType = MessageContentType(9);
    EXPECT_THAT(record.ToString(), testing::HasSubstr("contentType = 9\r\n"));
}

// ---- Calls

std::string Way(const PhoneCallInfo& info) { return info.RoomName + "/" + info.Token; }

TEST_F(WorldTest, CallRequestsReturnRoomOnlyOnSuccess) {
    PhoneService service;
    service.Init();
    library.TakeCalls();
    Proto::SCMsgPhoneCallRes room;
    room.set_roomname("R");
    room.set_chattoken("T");

    service.Call(5, Note("call", Way));
    library.Answer("world_phone_call", 0, room);
    service.Answer(6, false, PhoneAnswerStatus::Refuse, Note("answer", Way));
    library.Answer("world_phone_answer", 1129, room);
    service.Call(5, Note("call", Way));
    library.Answer("world_phone_call", 0);

    // 2 is the number of Refuse. "R/T" are the room's name and token.
    EXPECT_EQ(library.TakeCalls(),
              (Lines{"world_phone_call 5", "world_phone_answer 6 0 2", "world_phone_call 5"}));
    EXPECT_EQ(TakeHeard(), (Lines{"call 0 R/T", "answer 1129 /", "call 0 /"}));
    service.Uninit();
}

TEST_F(WorldTest, CallEventsReachTheirListeners) {
    PhoneService service;
    service.Init();
    const auto answered = service.PhoneAnsweredEvent().Subscribe([&](const auto& upd) {
        heard.push_back(engine::Format("answered {0} {1}", upd->DestId, upd->AnswerStatus));
    });
    const auto hangUp = service.PhoneHangUpEvent().Subscribe([&](const auto& upd) {
        heard.push_back(engine::Format("hang up {0} {1}", upd->HangUpId, upd->RoomName));
    });
    const auto abort = service.PhoneAbortEvent().Subscribe([&](const auto& upd) {
        heard.push_back(engine::Format("abort {0} {1}", upd->AbortId, upd->RoomName));
    });
    const auto push = [&](int32_t type, const FakeLibrary::Bytes& bytes) {
        library.Event("world_set_phone_event_callback", type, bytes);
    };

    // An answer without the id of the other user is an error.
    Proto::SCMsgPhoneAnswerUpd answer;
    answer.set_enumanswer(Proto::EnumPhoneAnswer_TimeoutRefuse);
    push(CallAnswered, answer);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][Phone.PhoneEventAssistantCallback]Error:a call event doesn't "
                                  "contain the other user's id"});

    // Valid events reach their listeners, and events of unknown type are ignored.
    answer.mutable_msgdstobjid()->set_nid(5);
    push(CallAnswered, answer);
    Proto::SCMsgPhoneHungUpUpd hungUp;
    hungUp.mutable_msghungupobjid()->set_nid(5);
    hungUp.set_roomname("R");
    push(CallHungUp, hungUp);
    Proto::SCMsgPhoneAbortUpd aborted;
    aborted.mutable_msgabortupobjid()->set_nid(5);
    aborted.set_roomname("R");
    push(CallAborted, aborted);
    push(4, "unknown");
    // 3 is the number of Timeout.
    EXPECT_EQ(TakeHeard(), (Lines{"answered 5 3", "hang up 5 R", "abort 5 R"}));
    service.Uninit();
}

}  // namespace
