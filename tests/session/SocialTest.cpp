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
        SendCoreEvent(Event::EnterWorldSpaceSuccessed);
        AnswerHistoryRequests();
        library.AnswerAll(0);
        TakeWorldCalls();
    }
    void TearDown() override {
        messages->Uninit();
        friends->Uninit();
        PanelTest::TearDown();
    }

    // --- The server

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
        library.SendEvent("world_set_message_event_callback", 1, push);
    }
    void ReceiveFromWu(const std::string& text) {
        AddToHistory(Wu, text);
        SendToClient(history.size() - 1);
    }
    /// Answers requests for the message history until there are no more. Keeps all other calls for
    /// TakeOtherCalls().
    void AnswerHistoryRequests() {
        for (Lines calls = TakeWorldCalls(); !calls.empty(); calls = TakeWorldCalls()) {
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

    void Reconnect() { SendCoreEvent(Event::ReconnectSussess); }
    /// Signs in after a lost session. The connection breaks once more before the user is in a space.
    void SignInAgain() {
        for (const char* event : {Event::LoginSuccessed, Event::Reconnecting, Event::Disconnected,
                                  Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
            SendCoreEvent(event);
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

    // These two become the same line of text. The third one has only white space, so it isn't sent.
    talk->Send(" two\nlines ");
    talk->Send("two lines");
    talk->Send(" \n\u3000 ");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines (sending)", "two lines (sending)"));
    const auto firstLine = talk->GetLines()[1];

    // Before the response to the first message, one from Wu arrives.
    AddToHistory(Me, "two lines");
    ReceiveFromWu("three");
    AnswerSentMessage(Success);
    AnswerHistoryRequests();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines (sending)", "three"));
    EXPECT_EQ(talk->GetLines()[1], firstLine) << "the panel recognises a line by its object";

    AnswerSentMessage(Success, "isSensitive:true");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines (refused)", "three"));

    talk->Send("four");
    AnswerSentMessage(Proto::MessageUserAlreadyNoSpeaking);
    EXPECT_THAT(Texts(*talk),
                ElementsAre("one", "two lines", "two lines (refused)", "three", "four (banned)"));
}

// --- Scrolling

TEST_F(SocialTest, ScrollingLeavesNoGapsAndSendingReturnsToNewestMessages) {
    // A conversation of 500 messages, "0" to "499". Some of them have the same time.
    for (int i = 0; i < 500; ++i)
        AddToHistory(i % 3 == 0 ? Me : Wu, engine::ToText(i), /*pause=*/i % 4 == 0 ? 1 : 0);
    const auto talk = OpenTalkWithWu();
    EXPECT_EQ(talk->GetLines().size(), Conversation::PageSize);

    // Loads 20 pages, while new messages arrive. Checks after each page that the loaded messages have no gap:
    // their ids count up.
    const auto scroll = [&](const std::function<void()>& loadPage) {
        for (int page = 0; page < 20; ++page) {
            loadPage();
            AnswerHistoryRequests();
            const auto& lines = talk->GetLines();
            EXPECT_LE(lines.size(), Conversation::MaxLines);
            for (size_t line = 1; line < lines.size(); ++line)
                ASSERT_EQ(lines[line]->id, lines[line - 1]->id + 1);
            if (page % 5 == 0) ReceiveFromWu("new");
        }
    };
    const auto scrollUp = [&] { scroll([&] { talk->LoadOlder(); }); };
    const auto scrollDown = [&] { scroll([&] { talk->LoadNewer(); }); };

    scrollUp();
    EXPECT_EQ(talk->GetLines().front()->text, "0");
    EXPECT_FALSE(talk->IsAtNewest());
    scrollDown();
    EXPECT_TRUE(talk->IsAtNewest());
    EXPECT_EQ(talk->GetLines().back()->id, history.back().id());

    scrollUp();
    talk->Send("mine");
    AnswerHistoryRequests();
    EXPECT_TRUE(talk->IsAtNewest());
    EXPECT_EQ(talk->GetLines().back()->text, "mine");
}

// --- Reconnecting

TEST_F(SocialTest, ReconnectShowsWhichMessagesHaveArrived) {
    AddToHistory(Wu, "one");
    auto talk = OpenTalkWithWu();
    talk->MarkRead();

    // The connection breaks while the user sends two messages. The server has got the first one, but the
    // client doesn't know that. It also misses a message from Wu.
    talk->Send("arrives");
    talk->Send("fails");
    AnswerSentMessage(Failure);
    AnswerSentMessage(Failure);
    AddToHistory(Me, "arrives");
    AddToHistory(Wu, "missed");
    const size_t missed = history.size() - 1;
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives (failed)", "fails (failed)"));

    // The user opens another conversation. The failed messages must survive that.
    talk = nullptr;
    talks->Open({8, ""});

    // The server sends a new message first, and then twice the missed one: as new, and in the history.
    TakeOtherCalls();
    Reconnect();
    ReceiveFromWu("new");
    EXPECT_THAT(TakeOtherCalls(), testing::Contains("world_pull_c2c_offline_message"));
    SendToClient(missed);
    talk = OpenTalkWithWu();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "fails (failed)", "missed", "new"));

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

    for (size_t i = 0; i < 2 * Conversation::PageSize; ++i) AddToHistory(Wu, "missed");
    Reconnect();
    ReceiveFromWu("last");
    AnswerHistoryRequests();
    EXPECT_EQ(talk->GetLines().size(), Conversation::PageSize);

    for (int page = 0; page < 3; ++page) {
        talk->LoadOlder();
        AnswerHistoryRequests();
    }
    EXPECT_EQ(talk->GetLines().size(), history.size());
}

TEST_F(SocialTest, ReconnectUpdatesLastMessageOfChannel) {
    // The list of conversations shows the last message of each.
    for (const char* last : {"before", "meanwhile"}) {
        Reconnect();
        library.Answer("world_get_channel_list", Success,
                       Read<Proto::SCMsgPullChannelListRes>("channels{channelID:'world' name:'World'}"));
        library.Answer("world_get_channel_history_message", Success,
                       Read<Proto::SCMsgPushChatMessageUpd>(engine::Format(
                           "messages{{id:{0} timestamp:{0} type:EnumMessageType_Channel toChannelID:'world' "
                           "contentType:EnumMessageContentType_Text simpleText:'{1}'}}",
                           ++library.timestamp, last)));

        EXPECT_EQ(talks->List().front()->last->text, last);
    }
}

TEST_F(SocialTest, ReconnectShowsWhichVoiceMessageHasArrived) {
    const auto talk = OpenTalkWithWu();
    constexpr int SamplesPerSecond = 16'000;
    for (const double seconds : {2.0, 3.5, 4.0}) {
        talk->SendVoice(std::vector<int16_t>(size_t(seconds * SamplesPerSecond), 1000));
        library.Answer("world_send_c2c_voice_message", Failure, Proto::BizObject::QELSendChatMessageRes());
    }

    // The server has got one of them. It tells only the duration, rounded up to 4 seconds.
    AddToHistory(Me, "http://world/voices/a.wav");
    history.back().set_contenttype(Proto::EnumMessageContentType_Voice);
    history.back().set_richtext("4");
    Reconnect();
    AnswerHistoryRequests();

    // Of the two that fit, the client takes it for the later one.
    EXPECT_EQ(talk->GetLines().size(), 3);
    std::map<float, ChatLine::State> statesByDuration;
    for (const auto& line : talk->GetLines()) statesByDuration[line->seconds] = line->state;
    EXPECT_THAT(statesByDuration,
                ElementsAre(Pair(2, ChatLine::State::Failed), Pair(3.5f, ChatLine::State::Failed),
                            Pair(4, ChatLine::State::Sent)));
}

// --- Unread messages

TEST_F(SocialTest, ManyNewMessagesCauseOneToastAndAreCountedOnce) {
    // 100 messages arrive within half a second. Tags and placeholders in their text are shown as they are.
    for (int i = 0; i < 100; ++i) {
        ReceiveFromWu("<b>hello</b> {0}");
        if (i % 10 == 0) app.RunFrame(0.05);
    }
    EXPECT_THAT(WaitForToasts(), ElementsAre("Wu:<b>hello</b> {0}"));

    // The server may send an unread message again. By now, another toast would be allowed.
    Run(3);
    SendToClient(/*index=*/99);
    EXPECT_THAT(WaitForToasts(), IsEmpty());
    EXPECT_EQ(talks->UnreadCount(), 100);
    ASSERT_EQ(talks->List().size(), 1u);
    EXPECT_EQ(talks->List()[0]->name, "Wu");
}

TEST_F(SocialTest, VisibleConversationIsMarkedReadOnceAndCausesNoToast) {
    ReceiveFromWu("hello");
    const auto talk = OpenTalkWithWu();
    talks->SetShownPartner(talk->partner);
    EXPECT_EQ(talks->UnreadCount(), 1);
    TakeOtherCalls();
    talk->MarkRead();
    talk->MarkRead();
    const std::string readMark =
        "world_mark_c2c_message_as_read_by_timestamp 9 " + engine::ToText(history.back().timestamp());
    EXPECT_THAT(TakeOtherCalls(), ElementsAre(readMark));
    EXPECT_EQ(talks->UnreadCount(), 0);

    // Wait until another toast about Wu is allowed.
    WaitForToasts();
    Run(3);
    ReceiveFromWu("seen");
    EXPECT_THAT(WaitForToasts(), IsEmpty());

    // The connection may have broken before the server got the call, so the client repeats it.
    Reconnect();
    EXPECT_THAT(TakeOtherCalls(), testing::Contains(readMark));
}

TEST_F(SocialTest, FriendsAndMessagesSurviveLostSession) {
    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu'}");
    AddToHistory(Wu, "one");
    auto talk = OpenTalkWithWu();
    talk->Send("fails");
    AnswerSentMessage(Failure);
    talk->draft = "half";
    talk = nullptr;

    // AccountLeft makes the client's services delete all data of the account.
    SendCoreEvent(Event::Disconnected);
    EXPECT_TRUE(contacts->FindFriend(9));
    World::AccountLeft.Raise();

    SignInAgain();
    EXPECT_TRUE(contacts->FindFriend(9)) << "the next list of friends hasn't arrived yet";
    talk = OpenTalkWithWu();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "fails (failed)"));
    EXPECT_EQ(talk->draft, "half");
}

// --- Friends

using Relation = Contacts::Relation;

TEST_F(SocialTest, FriendPolicyIsReadFromServerUnlessUserHasChangedItOffline) {
    // The client hadn't got the setting before the connection broke.
    library.values["world_get_current_friend_private_setting"] = "refuse";
    Reconnect();
    EXPECT_EQ(contacts->GetFriendPolicy(), Contacts::FriendPolicy::Nobody);

    SendCoreEvent(Event::Disconnected);
    contacts->SetFriendPolicy(Contacts::FriendPolicy::Everybody);
    TakeOtherCalls();
    SignInAgain();
    constexpr auto AllowEverybody = "world_set_friend_private_no_verify";
    EXPECT_THAT(TakeOtherCalls(), testing::Contains(AllowEverybody));

    // During the next interruption, the user may change the setting on another device.
    SendCoreEvent(Event::Reconnecting);
    SendCoreEvent(Event::Disconnected);
    SignInAgain();
    EXPECT_THAT(TakeOtherCalls(), testing::Not(testing::Contains(AllowEverybody)));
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

    // Wu gets the request, but refuses it.
    contacts->SendRequest(9, "Wu");
    library.Answer("world_send_friend_request", Success);
    EXPECT_EQ(contacts->RelationTo(9), Relation::RequestSent);
    constexpr int32_t RequestAnswered = 1;
    library.SendEvent("world_set_friend_event_callback", RequestAnswered,
                      Read<Proto::SCMsgFriendApplyResponseUpd>("nApplyRoleID:9 bAccept:false"));
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);

    EXPECT_THAT(WaitForToasts(),
                ElementsAre("friend_fails", "<b>Wu</b>-closed", "friend_full", "Wu-refuses"));
}

TEST_F(SocialTest, RequestToPlayerWhoHasAskedAcceptsTheirs) {
    // The latest request is the first in the list.
    SendFriendRequests(
        "arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}"
        "arrApplys{nRoleID:8 strUserName:'Li' nUnixStamp:2}");
    EXPECT_EQ(contacts->Requests().front()->UserName, "Li");

    TakeWorldCalls();
    contacts->SendRequest(9, "Wu");
    constexpr auto AcceptWu = "world_answer_friend_request 9 1";
    EXPECT_THAT(TakeWorldCalls(), ElementsAre(AcceptWu));

    // Now Wu is a friend, so only Li's request is left.
    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}");
    EXPECT_EQ(contacts->RelationTo(9), Relation::Friend);
    EXPECT_EQ(contacts->DisplayName(9), "Boss");
    EXPECT_EQ(contacts->Requests().size(), 1u);
}

TEST_F(SocialTest, FriendsAreListedOnlineFirstUnlessSpaceHidesThem) {
    // Both friends are offline, so they're sorted by name.
    SendFriends("arrFriends{nRoleID:7 strUserName:'Al'} arrFriends{nRoleID:9 strUserName:'Wu'}");
    EXPECT_EQ(contacts->Friends().front()->UserName, "Al");

    constexpr int32_t PresenceChanged = 5;
    library.SendEvent("world_set_friend_event_callback", PresenceChanged,
                      Read<Proto::SCMsgRoleOnOrOffLineUpd>("arr_online_roleid:9"));
    EXPECT_EQ(contacts->Friends().front()->UserName, "Wu");

    // The user visits a space that hides friends, and then one that doesn't.
    auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    space = std::make_shared<MetaCore::SpaceConfig>();
    space->friend_.show = false;
    SendCoreEvent(Event::EnterWorldSpaceSuccessed);
    EXPECT_THAT(contacts->Friends(), IsEmpty());
    space = nullptr;
    SendCoreEvent(Event::EnterWorldSpaceSuccessed);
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
