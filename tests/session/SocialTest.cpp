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

/// The local player's id is 5. The friend Wu has the id 9. `said` contains their messages, as the server has
/// them.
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
        Enter(1, 2);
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

    static Proto::ChatMessage Message(uint64_t id, uint64_t time, bool isOwn, const std::string& text) {
        return Read<Proto::ChatMessage>(engine::Format(
            "id:{0} timestamp:{1} type:EnumMessageType_Private contentType:EnumMessageContentType_Text "
            "fromRoleID:{2} fromRoleName:'{3}' toUserRoleID:{4} toUserRoleName:'{5}' simpleText:'{6}'",
            id, time, isOwn ? 5 : 9, isOwn ? "Me" : "Wu", isOwn ? 9 : 5, isOwn ? "Wu" : "Me", text));
    }
    /// Adds a message to the server's history, but doesn't send it to the client.
    void AddToHistory(bool isOwn, const std::string& text, uint64_t pause = 10) {
        said.push_back(Message(said.size() + 1, library.timestamp += pause, isOwn, text));
    }
    void Push(size_t index) {
        Proto::SCMsgPushChatMessageUpd push;
        *push.add_messages() = said[index];
        library.Event("world_set_message_event_callback", 1, push);
    }
    void Receive(const std::string& text) {
        AddToHistory(false, text);
        Push(said.size() - 1);
    }
    /// Answers requests for the message history until there are no more. Keeps all other requests for
    /// Asked().
    void AnswerHistoryRequests() {
        for (Lines calls = TakeCalls(); !calls.empty(); calls = TakeCalls()) {
            for (const std::string& call : calls) {
                std::istringstream words(call);
                std::string name;
                uint64_t role = 0, size = 0, anchor = 0;
                words >> name >> role >> size >> anchor;
                if (name != "world_get_c2c_history_message") {
                    m_others.push_back(call);
                    continue;
                }
                Proto::SCMsgPushChatMessageUpd page;
                size_t end = said.size();
                while (anchor != 0 && end > 0 && said[end - 1].timestamp() >= anchor) --end;
                for (size_t i = end - std::min<size_t>(size, end); i < end; ++i)
                    *page.add_messages() = said[i];
                library.Answer(name, 0, page);
            }
        }
    }
    Lines Asked() {
        AnswerHistoryRequests();
        return std::exchange(m_others, {});
    }
    void Answer(int32_t status, const std::string& fields = "") {
        library.Answer("world_send_c2c_text_message", status,
                       Read<Proto::BizObject::QELSendChatMessageRes>(fields));
    }

    // --- The user

    std::shared_ptr<Conversation> OpenTalk() {
        const auto talk = talks->Open({9, ""});
        AnswerHistoryRequests();
        return talk;
    }
    /// Returns the text of each message, followed by its state: "!" if it's being sent, "!!" if that has
    /// failed, "!!!" if the server has refused it, "!!!!" if the user is banned. A "?" means that it has no
    /// id yet.
    static Lines Texts(const Conversation& talk) {
        Lines texts;
        for (const auto& line : talk.GetLines())
            texts.push_back(line->text + std::string(size_t(line->state), '!') + (line->id ? "" : "?"));
        return texts;
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IFriendService>();
    std::shared_ptr<World::Protocol::IMessageService> messages =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IMessageService>();
    Contacts* contacts = nullptr;
    Talks* talks = nullptr;
    std::vector<Proto::ChatMessage> said;

private:
    Lines m_others;
};

TEST_F(SocialTest, WhatOneSendsStaysTheSameLineUntilTheWorldTellsIt) {
    AddToHistory(false, "one");
    const auto talk = OpenTalk();
    talk->Send(" two\nlines ");
    talk->Send("two lines");
    talk->Send(" \n\u3000 ");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines!?", "two lines!?"));
    const auto first = talk->GetLines()[1];
    AddToHistory(true, "two lines");
    // A message from the friend arrives before the server has responded to the first message "two lines".
    Receive("three");
    Answer(0);
    AnswerHistoryRequests();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines!?", "three"));
    EXPECT_EQ(talk->GetLines()[1], first);

    Answer(0, "isSensitive:true");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines!!!?", "three"));
}

TEST_F(SocialTest, PagesFollowEachOtherWithoutGapsAndDoubles) {
    // Some messages have the same time.
    for (int i = 0; i < 500; ++i) AddToHistory(i % 3 == 0, engine::ToText(i), i % 4 == 0 ? 1 : 0);
    const auto talk = OpenTalk();
    const auto isRun = [&] {
        const auto& lines = talk->GetLines();
        for (size_t i = 1; i < lines.size(); ++i)
            if (lines[i]->id != lines[i - 1]->id + 1) return false;
        return lines.size() <= Conversation::MaxLines;
    };
    const auto scroll = [&](void (Conversation::*load)()) {
        for (int i = 0; i < 20; ++i) {
            ((*talk).*load)();
            AnswerHistoryRequests();
            EXPECT_TRUE(isRun());
            // If the user is reading older messages, new ones are loaded only when the user scrolls down to
            // them.
            if (i % 5 == 0) Receive("new");
        }
    };
    EXPECT_EQ(talk->GetLines().size(), Conversation::PageSize);
    scroll(&Conversation::LoadOlder);
    EXPECT_EQ(talk->GetLines().front()->text, "0");
    EXPECT_FALSE(talk->IsAtNewest());
    scroll(&Conversation::LoadNewer);
    EXPECT_TRUE(talk->IsAtNewest());
    EXPECT_EQ(talk->GetLines().back()->id, said.back().id());

    // Sending a message takes the user back to the newest messages.
    scroll(&Conversation::LoadOlder);
    talk->Send("mine");
    talk->draft = "half";
    AnswerHistoryRequests();
    EXPECT_TRUE(talk->IsAtNewest());
    EXPECT_EQ(talk->GetLines().back()->text, "mine");
    Answer(3);
}

TEST_F(SocialTest, ABrokenLineLosesNothing) {
    AddToHistory(false, "one");
    auto talk = OpenTalk();
    talk->MarkRead();
    talk->Send("arrives");
    talk->Send("fails");
    Answer(3);
    Answer(3);
    AddToHistory(true, "arrives");
    AddToHistory(false, "missed");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives!!?", "fails!!?"));
    // The failed message stays, even if the user opens another conversation.
    talk = nullptr;
    talks->Open({8, ""});
    Asked();
    Tell(Event::ReconnectSussess);
    // The server may send a message twice, and a new message before the missed ones.
    Receive("new");
    EXPECT_THAT(Asked(), testing::IsSupersetOf({"world_pull_c2c_offline_message"}));
    Push(2);
    talk = OpenTalk();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "fails!!?", "missed", "new"));
    talk->SendAgain(talk->GetLines()[2]);
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "missed", "new", "fails!?"));
    AddToHistory(true, "fails");
    Answer(0);
    AnswerHistoryRequests();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "missed", "new", "fails"));

    // If the user has missed more than a page of messages, scrolling loads the rest.
    for (int i = 0; i < 100; ++i) AddToHistory(false, engine::ToText(i));
    Tell(Event::ReconnectSussess);
    Receive("last");
    AnswerHistoryRequests();
    EXPECT_EQ(talk->GetLines().size(), Conversation::PageSize);
    for (int i = 0; i < 3; ++i) {
        talk->LoadOlder();
        AnswerHistoryRequests();
    }
    EXPECT_EQ(talk->GetLines().size(), said.size());
}

TEST_F(SocialTest, ABrokenLineLeavesNoOldLineBesideAChannel) {
    for (const char* last : {"before", "meanwhile"}) {
        Tell(Event::ReconnectSussess);
        library.Answer("world_get_channel_list", 0,
                       Read<Proto::SCMsgPullChannelListRes>("channels{channelID:'world' name:'World'}"));
        AddToHistory(false, last);
        said.back().set_type(Proto::EnumMessageType_Channel);
        said.back().set_tochannelid("world");
        Proto::SCMsgPushChatMessageUpd newest;
        *newest.add_messages() = said.back();
        library.Answer("world_get_channel_history_message", 0, newest);
        EXPECT_EQ(talks->List().front()->last->text, last);
    }
}

TEST_F(SocialTest, AVoiceMessageThatHasArrivedDoesntWaitToBeSentAgain) {
    const auto talk = OpenTalk();
    for (const size_t samples : {30'000, 60'000, 64'000}) {
        talk->SendVoice(std::vector<int16_t>(samples, 1000));
        library.Answer("world_send_c2c_voice_message", 3, Proto::BizObject::QELSendChatMessageRes());
    }
    AddToHistory(true, "http://world/voices/a.wav");
    said.back().set_contenttype(Proto::EnumMessageContentType_Voice);
    said.back().set_richtext("4");
    Tell(Event::ReconnectSussess);
    AnswerHistoryRequests();
    std::map<float, ChatLine::State> states;
    for (const auto& line : talk->GetLines()) states[line->seconds] = line->state;
    EXPECT_EQ(talk->GetLines().size(), 3);
    EXPECT_THAT(states, ElementsAre(Pair(1.875f, ChatLine::State::Failed),
                                    Pair(3.75f, ChatLine::State::Failed), Pair(4, ChatLine::State::Sent)))
        << "of two that are as long, the later one";
}

TEST_F(SocialTest, NewsAreToldOnceAndCountedUntilTheyAreRead) {
    for (int i = 0; i < 100; ++i) {
        Receive("<color=#FF0000>hello</color> {0}");
        if (i % 10 == 0) app.RunFrame(0.05);
    }
    EXPECT_THAT(Toasts(), ElementsAre("Wu:<color=#FF0000>hello</color> {0}"));
    Run(3);
    // After a reconnect, the server sends unread messages again.
    Push(99);
    EXPECT_THAT(Toasts(), IsEmpty());
    EXPECT_EQ(talks->UnreadCount(), 100);
    ASSERT_EQ(talks->List().size(), 1u);
    EXPECT_EQ(talks->List()[0]->name, "Wu");

    const auto talk = OpenTalk();
    talks->SetVisibleTalk(talk->partner);
    const std::string mark =
        "world_mark_c2c_message_as_read_by_timestamp 9 " + engine::ToText(said.back().timestamp());
    Asked();
    talk->MarkRead();
    talk->MarkRead();
    EXPECT_THAT(Asked(), ElementsAre(mark));
    EXPECT_EQ(talks->UnreadCount(), 0);
    Receive("seen");
    EXPECT_THAT(Toasts(), IsEmpty());
    // The request to mark messages as read may have been lost, so the client repeats it after a reconnect.
    Tell(Event::ReconnectSussess);
    EXPECT_THAT(Asked(), testing::Contains(mark));
}

TEST_F(SocialTest, ALostSessionTakesNothingFromTheUser) {
    library.Event("world_set_friend_event_callback", 3,
                  Read<Proto::SCMsgFriendListRes>("msgList{arrFriends{nRoleID:9 strUserName:'Wu'}}"));
    AddToHistory(false, "one");
    auto talk = OpenTalk();
    talk->Send("fails");
    Answer(3);
    talk->draft = "half";
    talk = nullptr;
    Tell(Event::Disconnected);
    EXPECT_TRUE(contacts->FindFriend(9));
    World::AccountLeft.Raise();
    contacts->SetFriendPolicy(Contacts::FriendPolicy::Nobody);
    Asked();
    // The connection breaks again while the client is signing in.
    for (const char* event : {Event::LoginSuccessed, Event::Reconnecting, Event::Disconnected,
                              Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
        Tell(event);
    EXPECT_TRUE(contacts->FindFriend(9)) << "the next list is still on its way";
    EXPECT_THAT(Asked(), testing::Contains("world_set_friend_private_refuse"));
    talk = OpenTalk();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "fails!!?"));
    EXPECT_EQ(talk->draft, "half");

    // The client has sent the setting for friend requests. During the next interruption, the user may change
    // it on another device, so the client mustn't send it again.
    for (const char* event :
         {Event::Reconnecting, Event::Disconnected, Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
        Tell(event);
    EXPECT_THAT(Asked(), testing::Not(testing::Contains("world_set_friend_private_refuse")));

    // If the user is banned, the message says so and can't be sent again.
    talk->Send("banned");
    Answer(Proto::MessageUserAlreadyNoSpeaking);
    EXPECT_EQ(talk->GetLines().back()->state, ChatLine::State::Banned);
}

TEST_F(SocialTest, FriendsComeByAQuestionAndAnAnswer) {
    const auto push = [&](int32_t type, const auto& message) {
        library.Event("world_set_friend_event_callback", type, message);
    };
    const auto requests = [&](const std::string& list) {
        push(2, Read<Proto::SCMsgFriendApplyListRes>("msgList{" + list + "}"));
    };
    using Relation = Contacts::Relation;

    // The connection may break before the client has got the user's setting for friend requests. Then the
    // client reads it after the reconnect.
    library.values["world_get_current_friend_private_setting"] = "refuse";
    Tell(Event::ReconnectSussess);
    EXPECT_EQ(contacts->GetFriendPolicy(), Contacts::FriendPolicy::Nobody);

    // The user can repeat a failed friend request at once, although the friend service still remembers the
    // failed one.
    contacts->SendRequest(9, "Wu");
    EXPECT_EQ(contacts->RelationTo(9), Relation::RequestSent);
    library.Answer("world_send_friend_request", 3);
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);
    contacts->SendRequest(9, "<b>Wu</b>");
    library.Answer("world_send_friend_request", Proto::RoleConfigFriendDisableAdd);
    contacts->SendRequest(9, "Wu");
    library.Answer("world_send_friend_request", Proto::FriendDestListLimit);
    contacts->SendRequest(9, "Wu");
    library.Answer("world_send_friend_request", 0);
    EXPECT_EQ(contacts->RelationTo(9), Relation::RequestSent);
    push(1, Read<Proto::SCMsgFriendApplyResponseUpd>("nApplyRoleID:9"));
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);
    EXPECT_THAT(Toasts(), ElementsAre("friend_fails", "<b>Wu</b>-closed", "friend_full", "Wu-refuses"));

    // Sending a friend request to a player who has already sent one accepts that request.
    requests(
        "arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}arrApplys{nRoleID:8 strUserName:'Li' "
        "nUnixStamp:2}");
    EXPECT_EQ(contacts->Requests().front()->UserName, "Li");
    TakeCalls();
    contacts->SendRequest(9, "Wu");
    EXPECT_THAT(TakeCalls(), ElementsAre("world_answer_friend_request 9 1"));
    push(3, Read<Proto::SCMsgFriendListRes>("msgList{arrFriends{nRoleID:7 strUserName:'Al'}"
                                            "arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}}"));
    EXPECT_EQ(contacts->RelationTo(9), Relation::Friend);
    EXPECT_EQ(contacts->DisplayName(9), "Boss");
    EXPECT_EQ(contacts->Requests().size(), 1u);
    EXPECT_EQ(contacts->Friends().front()->RoleId, 7u);
    push(5, Read<Proto::SCMsgRoleOnOrOffLineUpd>("arr_online_roleid:9"));
    EXPECT_EQ(contacts->Friends().front()->RoleId, 9u) << "who is there comes first";

    // Some spaces don't show friends.
    auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    space = std::make_shared<MetaCore::SpaceConfig>();
    space->friend_.show = false;
    Tell(Event::EnterWorldSpaceSuccessed);
    EXPECT_THAT(contacts->Friends(), IsEmpty());
    space = nullptr;
    Tell(Event::EnterWorldSpaceSuccessed);
    EXPECT_EQ(contacts->Friends().size(), 2u);
}

TEST(Plain, ToastsShowOneLineOfIt) {
    const std::pair<const char*, const char*> cases[] = {
        {" a\r\nb\t", "a  b"}, {"<b>a</b>", "<b>a</b>"},
        {"1234567890", "12345678…"}, {"一二三四五", "一二三四…"},  {"\u202Ea\u2069b", "ab"},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(ToastText(text, 8), shown) << text;
}

}  // namespace Hotfix
