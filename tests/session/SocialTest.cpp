#include <map>
#include <sstream>

#include "client/core/Localization.h"
#include "client/core/SpaceConfig.h"
#include "client/protocol/world_biz_object.pb.h"
#include "client/world/Conversion.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "session/social/PlainText.h"
#include "session/social/Talks.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
namespace Proto = QELBase::Proto;
using Event = MetaCore::Message::CoreEventType;

/// The part of the client that keeps conversations and friends, without its panel. Before each test, the user
/// is in a space, and has no friends and no messages. The user's id is 5. Most tests have a conversation with
/// Wu, whose id is 9.
class SocialTest : public PanelTest {
protected:
    SocialTest() {
        MetaCore::Localization::LoadCSV(
            "KEY=zh\ntalk_news={0}:{1}\nfriend_refused={0}-refuses\nfriend_closed={0}-closed\n");
        friends->Init();
        messages->Init();
        boot->AddComponent<Contacts>();
        contacts = boot->GetComponent<Contacts>();
        talks = boot->AddComponent<Talks>();
        ChooseRole();
        EnterSpace(1, 2);
        Tell(Event::EnterWorldSpaceSuccessed);
        AnswerHistoryRequests();
        library.AnswerAll(0);
        TakeCalls();
    }
    void TearDown() override {
        messages->Uninit();
        friends->Uninit();
        PanelTest::TearDown();
    }

    // --- The server

    /// Status codes of the server's responses. Any other code is a failure, too.
    enum Status { Success = 0, Failure = 3 };
    enum Author { Me, Wu };

    /// Adds a message to the server's history, but doesn't send it to the client. `pause` is the time since
    /// the last message, in milliseconds.
    void AddToHistory(Author author, const std::string& text, uint64_t pause = 10) {
        const bool isOwn = author == Me;
        history.push_back(Read<Proto::ChatMessage>(engine::Format(
            "id:{0} timestamp:{1} type:EnumMessageType_Private contentType:EnumMessageContentType_Text "
            "fromRoleID:{2} fromRoleName:'{3}' toUserRoleID:{4} toUserRoleName:'{5}' simpleText:'{6}'",
            history.size() + 1, library.timestamp += pause, isOwn ? 5 : 9, isOwn ? "Me" : "Wu", isOwn ? 9 : 5,
            isOwn ? "Wu" : "Me", text)));
    }
    /// Sends a message of the history to the client, as the server does with new and with missed ones.
    void SendToClient(size_t index) {
        Proto::SCMsgPushChatMessageUpd push;
        *push.add_messages() = history[index];
        library.Event("world_set_message_event_callback", 1, push);
    }
    void ReceiveFromWu(const std::string& text) {
        AddToHistory(Wu, text);
        SendToClient(history.size() - 1);
    }
    /// Answers requests for the message history until there are no more. Keeps all other calls for
    /// TakeOtherCalls().
    void AnswerHistoryRequests() {
        for (Lines calls = TakeCalls(); !calls.empty(); calls = TakeCalls()) {
            for (const std::string& call : calls) {
                std::istringstream words(call);
                std::string name;
                uint64_t role = 0, size = 0, anchor = 0;
                words >> name >> role >> size >> anchor;
                if (name != "world_get_c2c_history_message") {
                    m_otherCalls.push_back(call);
                    continue;
                }
                Proto::SCMsgPushChatMessageUpd page;
                size_t end = history.size();
                while (anchor != 0 && end > 0 && history[end - 1].timestamp() >= anchor) --end;
                for (size_t i = end - std::min<size_t>(size, end); i < end; ++i)
                    *page.add_messages() = history[i];
                library.Answer(name, Success, page);
            }
        }
    }
    /// Returns what the client has asked the server since the last call, apart from the message history.
    Lines TakeOtherCalls() {
        AnswerHistoryRequests();
        return std::exchange(m_otherCalls, {});
    }
    /// Answers the oldest message that the client has sent and that has no answer yet.
    void AnswerSentMessage(int32_t status, const std::string& fields = "") {
        library.Answer("world_send_c2c_text_message", status,
                       Read<Proto::BizObject::QELSendChatMessageRes>(fields));
    }

    // --- The user

    std::shared_ptr<Conversation> OpenTalkWithWu() {
        const auto talk = talks->Open({9, ""});
        AnswerHistoryRequests();
        return talk;
    }
    /// Returns the text of each message, followed by its state unless it has been sent: "hello (failed)".
    /// Such a message must not have an id from the server, and a sent one must have one.
    static Lines Texts(const Conversation& talk) {
        // In the order of ChatLine::State.
        constexpr const char* States[] = {"", " (sending)", " (failed)", " (refused)", " (banned)"};
        Lines texts;
        for (const auto& line : talk.GetLines()) {
            const bool isSent = line->state == ChatLine::State::Sent;
            EXPECT_EQ(line->id != 0, isSent) << line->text;
            texts.push_back(line->text + States[size_t(line->state)]);
        }
        return texts;
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IFriendService>();
    std::shared_ptr<World::Protocol::IMessageService> messages =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IMessageService>();
    Contacts* contacts = nullptr;
    Talks* talks = nullptr;
    /// The messages between the user and Wu, as the server has them.
    std::vector<Proto::ChatMessage> history;

private:
    Lines m_otherCalls;
};

// --- Sending

TEST_F(SocialTest, EachSentMessageGetsItsOwnResult) {
    AddToHistory(Wu, "one");
    const auto talk = OpenTalkWithWu();

    // Two messages become the same line of text. The third one has only whitespace, so it isn't sent.
    talk->Send(" two\nlines ");
    talk->Send("two lines");
    talk->Send(" \n\u3000 ");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines (sending)", "two lines (sending)"));
    const auto firstLine = talk->GetLines()[1];

    // The server has the first message. Before its response, a message from Wu arrives.
    AddToHistory(Me, "two lines");
    ReceiveFromWu("three");
    AnswerSentMessage(Success);
    AnswerHistoryRequests();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines (sending)", "three"));
    // The panel recognises a line by its object, so that must stay the same.
    EXPECT_EQ(talk->GetLines()[1], firstLine);

    // The server refuses the second message because of its words.
    AnswerSentMessage(Success, "isSensitive:true");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines (refused)", "three"));

    // Then the server bans the user.
    talk->Send("banned");
    AnswerSentMessage(Proto::MessageUserAlreadyNoSpeaking);
    EXPECT_EQ(talk->GetLines().back()->state, ChatLine::State::Banned);
}

// --- Scrolling

TEST_F(SocialTest, ScrollingLeavesNoGapsAndSendingReturnsToNewestMessages) {
    // A conversation of 500 messages, "0" to "499". Some of them have the same time.
    for (int i = 0; i < 500; ++i)
        AddToHistory(i % 3 == 0 ? Me : Wu, engine::ToText(i), /*pause=*/i % 4 == 0 ? 1 : 0);
    const auto talk = OpenTalkWithWu();
    EXPECT_EQ(talk->GetLines().size(), Conversation::PageSize);

    // Loads 20 pages in one direction, while new messages arrive. These are only loaded when the user scrolls
    // down to them. Checks after each page that no message is missing between the loaded ones.
    const auto scroll = [&](void (Conversation::*loadPage)()) {
        for (int i = 0; i < 20; ++i) {
            ((*talk).*loadPage)();
            AnswerHistoryRequests();

            const auto& lines = talk->GetLines();
            EXPECT_LE(lines.size(), Conversation::MaxLines);
            for (size_t line = 1; line < lines.size(); ++line)
                ASSERT_EQ(lines[line]->id, lines[line - 1]->id + 1);

            if (i % 5 == 0) ReceiveFromWu("new");
        }
    };
    scroll(&Conversation::LoadOlder);
    EXPECT_EQ(talk->GetLines().front()->text, "0");
    EXPECT_FALSE(talk->IsAtNewest());
    scroll(&Conversation::LoadNewer);
    EXPECT_TRUE(talk->IsAtNewest());
    EXPECT_EQ(talk->GetLines().back()->id, history.back().id());

    // The user scrolls up again, sends a message, and begins another one.
    scroll(&Conversation::LoadOlder);
    talk->Send("mine");
    talk->draft = "half";
    AnswerHistoryRequests();
    EXPECT_TRUE(talk->IsAtNewest());
    EXPECT_EQ(talk->GetLines().back()->text, "mine");
    AnswerSentMessage(Failure);
}

// --- Reconnecting

TEST_F(SocialTest, ReconnectShowsWhichMessagesHaveArrived) {
    // The connection breaks while the user sends two messages. The server has only got the first one, but the
    // client can't know that. It also misses a message from Wu.
    AddToHistory(Wu, "one");
    auto talk = OpenTalkWithWu();
    talk->MarkRead();
    talk->Send("arrives");
    talk->Send("fails");
    AnswerSentMessage(Failure);
    AnswerSentMessage(Failure);
    AddToHistory(Me, "arrives");
    AddToHistory(Wu, "missed");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives (failed)", "fails (failed)"));

    // The failed messages stay, even if the user opens another conversation.
    talk = nullptr;
    talks->Open({8, ""});

    // After the reconnect, the server may send a new message before the missed one, and the missed one twice.
    TakeOtherCalls();
    Tell(Event::ReconnectSussess);
    ReceiveFromWu("new");
    EXPECT_THAT(TakeOtherCalls(), testing::Contains("world_pull_c2c_offline_message"));
    const size_t missed = 2;
    SendToClient(missed);
    talk = OpenTalkWithWu();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "fails (failed)", "missed", "new"));

    // The user sends the failed message again. It moves to the end.
    talk->SendAgain(talk->GetLines()[2]);
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "missed", "new", "fails (sending)"));
    AddToHistory(Me, "fails");
    AnswerSentMessage(Success);
    AnswerHistoryRequests();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "missed", "new", "fails"));
}

TEST_F(SocialTest, ScrollingLoadsMessagesMissedDuringLongInterruption) {
    AddToHistory(Wu, "one");
    const auto talk = OpenTalkWithWu();

    // The user has missed more than a page, which has 50 messages.
    for (int i = 0; i < 100; ++i) AddToHistory(Wu, engine::ToText(i));
    Tell(Event::ReconnectSussess);
    ReceiveFromWu("last");
    AnswerHistoryRequests();
    EXPECT_EQ(talk->GetLines().size(), Conversation::PageSize);

    for (int i = 0; i < 3; ++i) {
        talk->LoadOlder();
        AnswerHistoryRequests();
    }
    EXPECT_EQ(talk->GetLines().size(), history.size());
}

TEST_F(SocialTest, ReconnectUpdatesLastMessageOfChannel) {
    // The list of conversations shows the last message of each.
    for (const char* last : {"before", "meanwhile"}) {
        Tell(Event::ReconnectSussess);
        library.Answer("world_get_channel_list", Success,
                       Read<Proto::SCMsgPullChannelListRes>("channels{channelID:'world' name:'World'}"));
        AddToHistory(Wu, last);
        history.back().set_type(Proto::EnumMessageType_Channel);
        history.back().set_tochannelid("world");
        Proto::SCMsgPushChatMessageUpd newest;
        *newest.add_messages() = history.back();
        library.Answer("world_get_channel_history_message", Success, newest);

        EXPECT_EQ(talks->List().front()->last->text, last);
    }
}

TEST_F(SocialTest, ReconnectShowsWhichVoiceMessageHasArrived) {
    // Three voice messages fail. They have 16000 samples a second, so they last 1.875, 3.75 and 4 seconds.
    const auto talk = OpenTalkWithWu();
    for (const size_t samples : {30'000, 60'000, 64'000}) {
        talk->SendVoice(std::vector<int16_t>(samples, 1000));
        library.Answer("world_send_c2c_voice_message", Failure, Proto::BizObject::QELSendChatMessageRes());
    }

    // The server has got one of them. It tells only the duration, rounded up to 4 seconds. That fits the last
    // two.
    AddToHistory(Me, "http://world/voices/a.wav");
    history.back().set_contenttype(Proto::EnumMessageContentType_Voice);
    history.back().set_richtext("4");
    Tell(Event::ReconnectSussess);
    AnswerHistoryRequests();

    // The client takes it for the later one.
    EXPECT_EQ(talk->GetLines().size(), 3);
    std::map<float, ChatLine::State> statesByDuration;
    for (const auto& line : talk->GetLines()) statesByDuration[line->seconds] = line->state;
    EXPECT_THAT(statesByDuration,
                ElementsAre(Pair(1.875f, ChatLine::State::Failed), Pair(3.75f, ChatLine::State::Failed),
                            Pair(4, ChatLine::State::Sent)));
}

// --- Unread messages

TEST_F(SocialTest, ManyNewMessagesCauseOneToastAndAreCountedOnce) {
    // 100 messages arrive within half a second.
    for (int i = 0; i < 100; ++i) {
        ReceiveFromWu("<color=#FF0000>hello</color> {0}");
        if (i % 10 == 0) app.RunFrame(0.05);
    }
    EXPECT_THAT(WaitForToasts(), ElementsAre("Wu:<color=#FF0000>hello</color> {0}"));

    // After a reconnect, the server sends unread messages again. They aren't new.
    Run(3);
    SendToClient(99);
    EXPECT_THAT(WaitForToasts(), IsEmpty());
    EXPECT_EQ(talks->UnreadCount(), 100);
    ASSERT_EQ(talks->List().size(), 1u);
    EXPECT_EQ(talks->List()[0]->name, "Wu");
}

TEST_F(SocialTest, VisibleConversationIsMarkedReadOnceAndCausesNoToast) {
    ReceiveFromWu("hello");
    // Another toast about Wu would only appear after a pause of 2 seconds.
    WaitForToasts();
    Run(3);

    const auto talk = OpenTalkWithWu();
    talks->SetVisibleTalk(talk->partner);
    EXPECT_EQ(talks->UnreadCount(), 1);
    TakeOtherCalls();
    talk->MarkRead();
    talk->MarkRead();
    const std::string readMark =
        "world_mark_c2c_message_as_read_by_timestamp 9 " + engine::ToText(history.back().timestamp());
    EXPECT_THAT(TakeOtherCalls(), ElementsAre(readMark));
    EXPECT_EQ(talks->UnreadCount(), 0);

    ReceiveFromWu("seen");
    EXPECT_THAT(WaitForToasts(), IsEmpty());

    // The call that marks messages as read may have been lost, so the client repeats it after a reconnect.
    Tell(Event::ReconnectSussess);
    EXPECT_THAT(TakeOtherCalls(), testing::Contains(readMark));
}

TEST_F(SocialTest, FriendsMessagesAndSettingsSurviveLostSession) {
    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu'}");
    AddToHistory(Wu, "one");
    auto talk = OpenTalkWithWu();
    talk->Send("fails");
    AnswerSentMessage(Failure);
    talk->draft = "half";
    talk = nullptr;

    // The session is lost. Before the user signs in again, they choose to get no more friend requests.
    Tell(Event::Disconnected);
    EXPECT_TRUE(contacts->FindFriend(9));
    World::AccountLeft.Raise();
    contacts->SetFriendPolicy(Contacts::FriendPolicy::Nobody);
    TakeOtherCalls();

    // The connection breaks once more while the client signs in. The next list of friends hasn't arrived yet.
    for (const char* event : {Event::LoginSuccessed, Event::Reconnecting, Event::Disconnected,
                              Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
        Tell(event);
    EXPECT_TRUE(contacts->FindFriend(9));
    EXPECT_THAT(TakeOtherCalls(), testing::Contains("world_set_friend_private_refuse"));
    talk = OpenTalkWithWu();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "fails (failed)"));
    EXPECT_EQ(talk->draft, "half");

    // During the next interruption, the user may change the setting on another device. So the client mustn't
    // send its own value again.
    for (const char* event :
         {Event::Reconnecting, Event::Disconnected, Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
        Tell(event);
    EXPECT_THAT(TakeOtherCalls(), testing::Not(testing::Contains("world_set_friend_private_refuse")));
}

// --- Friends

using Relation = Contacts::Relation;

TEST_F(SocialTest, FriendPolicyIsReadAfterReconnectIfItWasMissing) {
    // The connection broke before the client had got the user's setting for friend requests.
    library.values["world_get_current_friend_private_setting"] = "refuse";
    Tell(Event::ReconnectSussess);
    EXPECT_EQ(contacts->GetFriendPolicy(), Contacts::FriendPolicy::Nobody);
}

TEST_F(SocialTest, FailedFriendRequestIsExplainedAndCanBeRepeated) {
    contacts->SendRequest(9, "Wu");
    EXPECT_EQ(contacts->RelationTo(9), Relation::RequestSent);
    library.Answer("world_send_friend_request", Failure);
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);

    // Wu accepts no requests. The name is shown as it is, with its tags.
    contacts->SendRequest(9, "<b>Wu</b>");
    library.Answer("world_send_friend_request", Proto::RoleConfigFriendDisableAdd);

    // Wu has too many friends.
    contacts->SendRequest(9, "Wu");
    library.Answer("world_send_friend_request", Proto::FriendDestListLimit);

    // The request arrives, but Wu refuses it.
    contacts->SendRequest(9, "Wu");
    library.Answer("world_send_friend_request", Success);
    EXPECT_EQ(contacts->RelationTo(9), Relation::RequestSent);
    library.Event("world_set_friend_event_callback", 1,
                  Read<Proto::SCMsgFriendApplyResponseUpd>("nApplyRoleID:9"));
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);

    // One toast for each of the four requests.
    EXPECT_THAT(WaitForToasts(),
                ElementsAre("friend_fails", "<b>Wu</b>-closed", "friend_full", "Wu-refuses"));
}

TEST_F(SocialTest, RequestToPlayerWhoHasAskedAcceptsTheirs) {
    // Wu and Li want to be the user's friends. The latest request is the first in the list.
    SendFriendRequests(
        "arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}"
        "arrApplys{nRoleID:8 strUserName:'Li' nUnixStamp:2}");
    EXPECT_EQ(contacts->Requests().front()->UserName, "Li");

    // The 1 means that the request is accepted.
    TakeCalls();
    contacts->SendRequest(9, "Wu");
    EXPECT_THAT(TakeCalls(), ElementsAre("world_answer_friend_request 9 1"));

    // Wu is a friend now, so only Li's request is left.
    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}");
    EXPECT_EQ(contacts->RelationTo(9), Relation::Friend);
    EXPECT_EQ(contacts->DisplayName(9), "Boss");
    EXPECT_EQ(contacts->Requests().size(), 1u);
}

TEST_F(SocialTest, FriendsAreListedOnlineFirstUnlessSpaceHidesThem) {
    // Both friends are offline, so their names decide.
    SendFriends(
        "arrFriends{nRoleID:7 strUserName:'Al'}"
        "arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}");
    EXPECT_EQ(contacts->Friends().front()->RoleId, 7u);

    // Wu comes online.
    library.Event("world_set_friend_event_callback", 5,
                  Read<Proto::SCMsgRoleOnOrOffLineUpd>("arr_online_roleid:9"));
    EXPECT_EQ(contacts->Friends().front()->RoleId, 9u);

    // The user visits a space that hides friends, and then one that doesn't.
    auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    space = std::make_shared<MetaCore::SpaceConfig>();
    space->friend_.show = false;
    Tell(Event::EnterWorldSpaceSuccessed);
    EXPECT_THAT(contacts->Friends(), IsEmpty());
    space = nullptr;
    Tell(Event::EnterWorldSpaceSuccessed);
    EXPECT_EQ(contacts->Friends().size(), 2u);
}

TEST(ToastText, TextBecomesOneLineOfLimitedWidth) {
    const struct {
        const char *text, *shown;
    } cases[] = {
        {" a\r\nb\t", "a  b"},        // whitespace and line breaks
        {"<b>a</b>", "<b>a</b>"},     // tags are text
        {"1234567890", "12345678…"},  // more than 8 letters
        {"一二三四五", "一二三四…"},  // a Chinese character is as wide as two letters
        {"\u202Ea\u2069b", "ab"},     // invisible characters that change the direction
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(ToastText(text, /*room=*/8), shown) << text;
}

}  // namespace Hotfix
