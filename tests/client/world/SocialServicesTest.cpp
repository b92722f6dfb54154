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

/// Returns the texts with commas between them, or "none" if there are none.
std::string Join(const Lines& texts) {
    std::string line;
    for (const auto& text : texts) line += (line.empty() ? "" : ",") + text;
    return line.empty() ? "none" : line;
}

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
    Lines roles;
    for (const auto& record : *list) roles.push_back(engine::ToText(record->RoleId));
    return Join(roles);
}
std::string FriendRoles(const FriendList& list) { return Roles(list.Friends); }
std::string RequestRoles(const FriendRequestList& list) { return Roles(list.Applys); }
std::string HistoryRoles(const FriendRequestsHistoryResponse& list) {
    return Roles(list.RequestHistoryInfos);
}

template <typename Cache>
std::string Keys(const Cache& cache) {
    Lines keys;
    for (const auto& [key, value] : cache) keys.push_back(engine::ToText(key));
    return Join(keys);
}

/// Fixture with a FriendService that has been initialised, and has no friends or requests yet.
class FriendServiceTest : public WorldTest {
protected:
    FriendServiceTest() {
        service->Init();
        library.TakeCalls();
    }
    void TearDown() override {
        library.AnswerAll(Failure);
        service->Uninit();
        WorldTest::TearDown();
    }
    /// Sends the service an event from the server.
    void Push(int32_t type, const FakeLibrary::Bytes& bytes = {}) {
        library.SendEvent("world_set_friend_event_callback", type, bytes);
    }
    /// Returns the players' ids in the three caches: friends, received requests and sent requests.
    Lines Caches() {
        return {"friends " + Keys(service->CachedFriendsDic()),
                "received " + Keys(service->CachedFriendRequestsDic()), "sent " + SentRequests()};
    }
    std::string SentRequests() { return Keys(service->CachedSendoutRequestsDic()); }

    std::shared_ptr<FriendService> service = std::make_shared<FriendService>();
};

TEST_F(FriendServiceTest, ListIsRequestedOnlyUntilItHasEntries) {
    service->GetFriendList(NoteResponse("friends", FriendRoles));
    library.Answer("world_get_friend_list", Failure);
    service->GetFriendList(NoteResponse("friends", FriendRoles));
    library.Answer("world_get_friend_list", Success);
    service->GetFriendList(NoteResponse("friends", FriendRoles));
    library.Answer("world_get_friend_list", Success, Friends({7, 5}));
    EXPECT_EQ(TakeHeard(),
              (Lines{"friends failed: no list", "friends succeeded: no list", "friends succeeded: 7,5"}));
    library.TakeCalls();

    // Now the friends come from the cache, without a call to the library.
    service->GetFriendList(NoteResponse("friends", FriendRoles));
    EXPECT_EQ(TakeHeard(), Lines{"friends succeeded: 7,5"});
    EXPECT_EQ(library.TakeCalls(), Lines{});

    // The list of received friend requests is cached, too.
    service->GetReceivedFriendRequests(NoteResponse("requests", RequestRoles));
    library.Answer("world_get_received_friend_requests", Success, Requests({8}));
    service->GetReceivedFriendRequests(NoteResponse("requests", RequestRoles));
    EXPECT_EQ(TakeHeard(), (Lines{"requests succeeded: 8", "requests succeeded: 8"}));
}

TEST_F(FriendServiceTest, FriendsRecordShowsTheirNewPresenceAndName) {
    std::shared_ptr<FriendInfo> wu;
    service->GetFriendList([&](int32_t, const auto& list) { wu = list->Friends->front(); });
    library.Answer("world_get_friend_list", Success, Friends({5}));

    // Wu comes online, together with a stranger.
    constexpr uint64_t Stranger = 99;
    Proto::SCMsgRoleOnOrOffLineUpd presence;
    presence.add_arr_online_roleid(5);
    presence.add_arr_online_roleid(Stranger);
    Push(PresenceChanged, presence);
    EXPECT_TRUE(wu->IsOnline);

    // An event that has Wu in both lists, online and offline, means offline.
    presence.add_arr_offline_roleid(5);
    Push(PresenceChanged, presence);
    EXPECT_FALSE(wu->IsOnline);

    Proto::SCMsgChgRoleNameNotifyUpd names;
    names.add_arr_infos()->set_roleid(5);
    names.mutable_arr_infos(0)->set_new_role_name("Wu Wei");
    Push(NameChanged, names);
    EXPECT_EQ(wu->UserName, "Wu Wei");
}

TEST_F(FriendServiceTest, RequestsEndWhenPlayerBecomesFriend) {
    // Players 5 and 6 have asked the user, and the user asks players 5 and 7.
    Push(RequestsChanged, Requests({5, 6}));
    service->SendFriendRequest(5, "Wu", nullptr);
    service->SendFriendRequest(7, "Li", nullptr);
    EXPECT_EQ(Caches(), (Lines{"friends none", "received 5,6", "sent 5,7"}));

    Push(FriendsChanged, Friends({5}));
    EXPECT_EQ(Caches(), (Lines{"friends 5", "received 6", "sent 7"}));

    // The next account must not see any of these players.
    AccountLeft.Raise();
    EXPECT_EQ(Caches(), (Lines{"friends none", "received none", "sent none"}));
}

TEST_F(FriendServiceTest, DamagedAndUnknownEventsAreOnlyLogged) {
    const auto listener = service->FriendListChangedEvent().Subscribe(
        [&](const auto& list) { heard.push_back(FriendRoles(*list)); });
    Push(RequestsChanged, Requests({6}));
    Push(FriendsChanged, Friends({5}));
    EXPECT_EQ(TakeHeard(), Lines{"5"});

    Push(FriendsChanged, DamagedMessage);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][Friend.FriendEventAssistantCallback]Error:2 bytes can't be "
                                  "parsed as SCMsgFriendListRes"});
    constexpr int32_t UnknownEvent = 6;
    Push(UnknownEvent, "unknown");
    EXPECT_THAT(trace.back(),
                testing::MatchesRegex(R"(FriendEventAssistantCallback\(type=6, data=[0-9]+, len=7\))"));
    EXPECT_EQ(TakeHeard(), Lines{});
    EXPECT_EQ(Caches(), (Lines{"friends 5", "received 6", "sent none"}));

    // An empty list is valid: the user has no friends any more.
    Push(FriendsChanged);
    EXPECT_EQ(TakeHeard(), Lines{"no list"});
    EXPECT_EQ(Caches(), (Lines{"friends none", "received 6", "sent none"}));
}

TEST_F(FriendServiceTest, FailedFriendRequestStaysUnlessPlayerAcceptsNone) {
    service->SendFriendRequest(5, "Wu", NoteResponse("request"));
    library.Answer("world_send_friend_request", Failure);
    EXPECT_EQ(SentRequests(), "5");

    // The user asks again. The first record stays.
    service->SendFriendRequest(5, "Other", NoteResponse("request"));
    EXPECT_EQ((*service->CachedSendoutRequestsDic().Find(5))->UserName, "Wu");

    // Player 5 accepts no friend requests.
    library.Answer("world_send_friend_request", Proto::RoleConfigFriendDisableAdd);
    EXPECT_EQ(SentRequests(), "none");
    EXPECT_EQ(TakeHeard(), (Lines{"request failed", "request failed with 1245"}));
}

TEST_F(FriendServiceTest, LatestOfSeveralRequestsToOnePlayerCounts) {
    using enum Proto::EnumApplyStatus;
    // The user has sent player 5 several friend requests, each with its time and its answer. ApplyTodo means
    // that there's no answer yet.
    const struct {
        const char* latest;
        std::vector<std::pair<uint64_t, Proto::EnumApplyStatus>> requests;
        const char* unanswered;
    } cases[] = {
        {"accepted, in the middle", {{100, ApplyTodo}, {200, ApplyAccept}, {150, ApplyTodo}}, "none"},
        {"unanswered", {{100, ApplyRefuse}, {200, ApplyTodo}}, "5"},
        {"the first one of the same time", {{200, ApplyTodo}, {200, ApplyRefuse}}, "5"},
    };
    for (const auto& [latest, requests, unanswered] : cases) {
        Proto::SCMsgFriendApplyHistoryListRes history;
        for (const auto& [time, answer] : requests) {
            auto* request = history.add_msglist();
            request->set_nroleid(5);
            request->set_nunixstamp(time);
            request->set_msgstatus(answer);
        }
        service->GetSendOutFriendRequestsHistory(NoteResponse("history", HistoryRoles));
        library.Answer("world_get_send_out_friend_requests_history", Success, history);
        EXPECT_EQ(SentRequests(), unanswered) << latest;
    }

    // A failed request for the history changes nothing.
    TakeHeard();
    service->GetSendOutFriendRequestsHistory(NoteResponse("history", HistoryRoles));
    library.Answer("world_get_send_out_friend_requests_history", Failure);
    EXPECT_EQ(TakeHeard(), Lines{"history failed: no list"});
    EXPECT_EQ(SentRequests(), "5");
}

TEST_F(FriendServiceTest, SecondInitDoesntRepeatEvents) {
    // The fixture has already called Init() once.
    service->Init();
    const auto listener =
        service->FriendRequestAnsweredEvent().Subscribe([&](const auto&) { heard.push_back("answered"); });
    Push(RequestAnswered);
    EXPECT_EQ(TakeHeard(), Lines{"answered"}) << "the listener must be called once";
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
    if (!list.Channels) return "no list";
    Lines ids;
    for (const auto& channel : *list.Channels) ids.push_back(channel->ChannelId);
    return Join(ids);
}
std::string Texts(const ChatMessageList& list) {
    if (!list.Messages) return "no list";
    Lines texts;
    for (const auto& message : *list.Messages) texts.push_back(message->SimpleText);
    return Join(texts);
}
std::string Sent(const SendChatMessageResponse& sent) {
    return engine::Format("sensitive {0}, voice '{1}', data '{2}'", sent.IsSensitive, sent.VoiceUrl,
                          sent.ExtendedData);
}

/// Fixture with a MessageService that has been initialised, and knows no channels yet.
class MessageServiceTest : public WorldTest {
protected:
    MessageServiceTest() { service->Init(); }
    void TearDown() override {
        library.AnswerAll(Failure);
        service->Uninit();
        WorldTest::TearDown();
    }
    /// Sends the service an event from the server.
    void Push(int32_t type, const FakeLibrary::Bytes& bytes) {
        library.SendEvent("world_set_message_event_callback", type, bytes);
    }

    std::shared_ptr<MessageService> service = std::make_shared<MessageService>();
};

TEST_F(MessageServiceTest, ChannelsAreFoundByNameUntilUserLeavesThem) {
    service->GetChannelList(NoteResponse("channels", ChannelIds));
    library.Answer("world_get_channel_list", Success,
                   Channels<Proto::SCMsgPullChannelListRes>({{"1", "Plaza"}, {"2", "Plaza"}}));
    service->GetSystemChannelList(NoteResponse("system channels", ChannelIds));
    library.Answer("world_get_system_channel_list", Success,
                   Channels<Proto::SCMsgPullSystemChannelListRes>({{"3", "News"}}));
    EXPECT_EQ(TakeHeard(), (Lines{"channels succeeded: 1,2", "system channels succeeded: 3"}));

    // Of two channels with the same name, the first one is found. System channels aren't found.
    EXPECT_EQ(service->GetChannelIdFromName("Plaza"), "1");
    EXPECT_EQ(service->GetChannelNameFromId("1"), "Plaza");
    EXPECT_EQ(service->GetChannelIdFromName("News"), "");

    std::shared_ptr<ChannelBaseInfo> entered;
    const auto listener =
        service->EnterChannelEvent().Subscribe([&](const auto& channel) { entered = channel; });
    Proto::ChannelBaseInfo hall;
    hall.set_channelid("4");
    hall.set_name("Hall");
    Push(ChannelEntered, hall);
    EXPECT_EQ(*service->CachedChannelsDic().Find("Hall"), entered);
    Push(ChannelLeft, hall);
    EXPECT_EQ(service->GetChannelIdFromName("Hall"), "");

    // A damaged event is only logged.
    Push(ChannelEntered, DamagedMessage);
    EXPECT_EQ(
        TakeErrors(),
        Lines{"[QELBase][Message.MessageEventCallback]Error:2 bytes can't be parsed as ChannelBaseInfo"});
    EXPECT_EQ(service->CachedChannelsDic().Count(), 1u);

    AccountLeft.Raise();
    EXPECT_TRUE(service->CachedChannelsDic().Empty());
}

TEST_F(MessageServiceTest, FailedHistoryHasMessagesOnlyInPrivateChats) {
    Proto::SCMsgPushChatMessageUpd messages;
    messages.add_messages()->set_simpletext("hello");

    // Requests the history of a private chat and that of a channel. Both requests get the same response.
    const auto requestHistories = [&](int32_t status, const FakeLibrary::Bytes& bytes) {
        constexpr int32_t Size = 20;
        constexpr int64_t Before = 99;
        service->GetC2CHistoryMessage(5, Size, Before, NoteResponse("private", Texts));
        library.Answer("world_get_c2c_history_message", status, bytes);
        service->GetChannelHistoryMessage("1", Size, Before, NoteResponse("channel", Texts));
        library.Answer("world_get_channel_history_message", status, bytes);
        return TakeHeard();
    };

    EXPECT_EQ(requestHistories(Failure, messages),
              (Lines{"private failed: hello", "channel failed: no list"}));
    EXPECT_EQ(requestHistories(Failure, {}), (Lines{"private failed: no data", "channel failed: no list"}));

    EXPECT_EQ(requestHistories(Success, messages),
              (Lines{"private succeeded: hello", "channel succeeded: hello"}));
    EXPECT_EQ(requestHistories(Success, {}),
              (Lines{"private succeeded: no data", "channel succeeded: no data"}));
}

TEST_F(MessageServiceTest, ResponseToSentMessageHasVoiceUrlOnlyForPlainText) {
    Proto::BizObject::QELSendChatMessageRes response;
    response.set_issensitive(true);
    response.set_voiceurl("url");
    response.set_extendeddata("more");

    service->SendC2CTextMessage(5, "hi", NoteResponse("plain", Sent));
    library.Answer("world_send_c2c_text_message", Success, response);
    EXPECT_EQ(TakeHeard(), Lines{"plain succeeded: sensitive True, voice 'url', data 'more'"});
    service->SendC2CTRichTextMessage(5, "hi", NoteResponse("rich", Sent));
    library.Answer("world_send_c2c_rich_text_message", Success, response);
    EXPECT_EQ(TakeHeard(), Lines{"rich succeeded: sensitive True, voice '', data 'more'"});

    // The server may also send no data.
    service->SendC2CTextMessage(5, "hi", NoteResponse("plain", Sent));
    library.Answer("world_send_c2c_text_message", Success);
    EXPECT_EQ(TakeHeard(), Lines{"plain succeeded: sensitive False, voice '', data ''"});
}

TEST_F(MessageServiceTest, SynchronousGettersReturnEmptyRecordIfLibraryHasNoValue) {
    EXPECT_EQ(service->GetUnreadC2CMessageCountSync()->Count, 0);
    Proto::BizObject::QELUnReadChatMessageCount count;
    count.set_count(3);
    library.values["world_get_unread_c2c_message_count_sync"] = count.SerializeAsString();
    EXPECT_EQ(service->GetUnreadC2CMessageCountSync()->Count, 3);

    // A damaged value counts as none.
    library.values["world_get_channel_history_message_sync"] = DamagedMessage;
    library.TakeCalls();
    EXPECT_EQ(Texts(*service->GetChannelHistoryMessageSync("1", /*size=*/20, /*anchorTimestamp=*/99)),
              "no list");
    EXPECT_EQ(library.TakeCalls(), Lines{"world_get_channel_history_message_sync '1' 20 99"});
}

TEST_F(MessageServiceTest, ArgumentsReachLibraryInOrder) {
    library.TakeCalls();
    service->MarkC2CMessageAsReadByIds(5, {7, 8, 9});
    service->SendC2CVoiceMessage(5, "/a.wav", /*duration=*/12, nullptr);
    EXPECT_EQ(library.TakeCalls(), (Lines{"world_mark_c2c_message_as_read_by_ids 5 [7,8,9]",
                                          "world_send_c2c_voice_message 5 '/a.wav' 12"}));
}

TEST_F(MessageServiceTest, MissingArgumentsAreRefused) {
    EXPECT_THROW(service->GetChannelIdFromName(std::nullopt), engine::ArgumentMissingError);
    EXPECT_THROW(service->MarkC2CMessageAsReadByIds(5, {}), engine::InvalidArgumentError);
}

TEST(ChatRecords, ToStringListsFieldsOfConversationAndLastMessage) {
    ChatRecord conversation{.Id = 1, .ToId = "5", .UnReadMsgCount = 2};
    EXPECT_EQ(conversation.ToString(), "[ChatRecord: Id=1, toID=5,  lastMsgId=, unReadMsgCount=2]");

    // Braces in a message are no placeholders.
    conversation.LastMsg = std::make_shared<ChatMessageInfo>(
        ChatMessageInfo{.Id = 7, .ContentType = MessageContentType::Voic, .SimpleText = "{0}", .Read = true});
    EXPECT_EQ(
        conversation.LastMsg->ToString(),
        "Id = 7\r\nfromId = 0\r\nfromRoleName = \r\ntoUserId = 0\r\ntoUserRoleId = 0\r\ntoUserRoleName = \r\n"
        "contentType = Voic\r\nsimpleText = {0}\r\ntimestamp = 0\r\nread = True\r\n");

    // A content type without a name is written as a number.
    conversation.LastMsg->ContentType = MessageContentType(9);
    EXPECT_THAT(conversation.ToString(), testing::HasSubstr("contentType = 9\r\n"));
}

// ---- Calls

std::string RoomAndToken(const PhoneCallInfo& info) {
    return engine::Format("room '{0}', token '{1}'", info.RoomName, info.Token);
}

TEST_F(WorldTest, CallRequestsReturnRoomOnlyOnSuccess) {
    PhoneService service;
    service.Init();
    library.TakeCalls();
    Proto::SCMsgPhoneCallRes room;
    room.set_roomname("R");
    room.set_chattoken("T");

    service.Call(5, NoteResponse("call", RoomAndToken));
    library.Answer("world_phone_call", Success, room);
    service.Call(5, NoteResponse("call without data", RoomAndToken));
    library.Answer("world_phone_call", Success);
    service.Answer(6, /*accept=*/false, PhoneAnswerStatus::Refuse, NoteResponse("answer", RoomAndToken));
    library.Answer("world_phone_answer", Failure, room);
    EXPECT_EQ(TakeHeard(),
              (Lines{"call succeeded: room 'R', token 'T'", "call without data succeeded: room '', token ''",
                     "answer failed: room '', token ''"}));

    // The 2 stands for Refuse.
    EXPECT_EQ(library.TakeCalls(),
              (Lines{"world_phone_call 5", "world_phone_call 5", "world_phone_answer 6 0 2"}));
    service.Uninit();
}

TEST_F(WorldTest, CallEventsReachTheirListeners) {
    PhoneService service;
    service.Init();
    const auto answered = service.PhoneAnsweredEvent().Subscribe([&](const auto& upd) {
        EXPECT_EQ(upd->AnswerStatus, PhoneAnswerStatus::Timeout);
        heard.push_back(engine::Format("{0} answers", upd->DestId));
    });
    const auto hangUp = service.PhoneHangUpEvent().Subscribe([&](const auto& upd) {
        heard.push_back(engine::Format("{0} hangs up in room {1}", upd->HangUpId, upd->RoomName));
    });
    const auto abort = service.PhoneAbortEvent().Subscribe([&](const auto& upd) {
        heard.push_back(engine::Format("{0} aborts in room {1}", upd->AbortId, upd->RoomName));
    });
    const auto push = [&](int32_t type, const FakeLibrary::Bytes& bytes) {
        library.SendEvent("world_set_phone_event_callback", type, bytes);
    };

    Proto::SCMsgPhoneAnswerUpd answer;
    answer.set_enumanswer(Proto::EnumPhoneAnswer_TimeoutRefuse);
    answer.mutable_msgdstobjid()->set_nid(5);
    push(CallAnswered, answer);
    Proto::SCMsgPhoneHungUpUpd hungUp;
    hungUp.mutable_msghungupobjid()->set_nid(6);
    hungUp.set_roomname("H");
    push(CallHungUp, hungUp);
    Proto::SCMsgPhoneAbortUpd aborted;
    aborted.mutable_msgabortupobjid()->set_nid(7);
    aborted.set_roomname("A");
    push(CallAborted, aborted);
    EXPECT_EQ(TakeHeard(), (Lines{"5 answers", "6 hangs up in room H", "7 aborts in room A"}));

    // Listeners don't get events of unknown types, nor answers without the other user's id.
    constexpr int32_t UnknownEvent = 4;
    push(UnknownEvent, "unknown");
    EXPECT_EQ(TakeErrors(), Lines{});
    answer.clear_msgdstobjid();
    push(CallAnswered, answer);
    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][Phone.PhoneEventAssistantCallback]Error:a call event doesn't "
                                  "contain the other user's id"});
    EXPECT_EQ(TakeHeard(), Lines{});
    service.Uninit();
}

}  // namespace
