#include <map>
#include <sstream>

#include "client/core/Localization.h"
#include "client/core/SpaceConfig.h"
#include "client/protocol/world_biz_object.pb.h"
#include "client/world/Translation.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "session/social/Plain.h"
#include "session/social/Talks.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
namespace Proto = QELBase::Proto;
using Event = MetaCore::Message::CoreEventType;

/// The own role is 5 and knows Wu, who is 9. The world keeps what was said between them.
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
        Serve();
        library.AnswerAll(0);
        TakeCalls();
    }
    void TearDown() override {
        messages->Uninit();
        friends->Uninit();
        PanelTest::TearDown();
    }

    // --- The world

    static Proto::ChatMessage Message(uint64_t id, uint64_t time, bool isOwn, const std::string& text) {
        return Read<Proto::ChatMessage>(engine::Format(
            "id:{0} timestamp:{1} type:EnumMessageType_Private contentType:EnumMessageContentType_Text "
            "fromRoleID:{2} fromRoleName:'{3}' toUserRoleID:{4} toUserRoleName:'{5}' simpleText:'{6}'",
            id, time, isOwn ? 5 : 9, isOwn ? "Me" : "Wu", isOwn ? 9 : 5, isOwn ? "Wu" : "Me", text));
    }
    /// It's said, and not told.
    void Keep(bool isOwn, const std::string& text, uint64_t pause = 10) {
        said.push_back(Message(said.size() + 1, library.timestamp += pause, isOwn, text));
    }
    void Push(size_t index) {
        Proto::SCMsgPushChatMessageUpd push;
        *push.add_messages() = said[index];
        library.Event("world_set_message_event_callback", 1, push);
    }
    void Hear(const std::string& text) {
        Keep(false, text);
        Push(said.size() - 1);
    }
    /// Answers what is asked for of the history, until nothing more is.
    void Serve() {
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
        Serve();
        return std::exchange(m_others, {});
    }
    void Answer(int32_t status, const std::string& fields = "") {
        library.Answer("world_send_c2c_text_message", status,
                       Read<Proto::BizObject::QELSendChatMessageRes>(fields));
    }

    // --- The user

    std::shared_ptr<Conversation> OpenTalk() {
        const auto talk = talks->Open({9, ""});
        Serve();
        return talk;
    }
    /// Each line's text, and how it goes when it isn't said.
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
    Keep(false, "one");
    const auto talk = OpenTalk();
    talk->Send(" two\nlines ");
    talk->Send("two lines");
    talk->Send(" \n\u3000 ");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines!?", "two lines!?"));
    const auto first = talk->GetLines()[1];
    Keep(true, "two lines");
    // Somebody was faster than the answer.
    Hear("three");
    Answer(0);
    Serve();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines!?", "three"));
    EXPECT_EQ(talk->GetLines()[1], first);

    Answer(0, "isSensitive:true");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "two lines", "two lines!!!?", "three"));
}

TEST_F(SocialTest, PagesFollowEachOtherWithoutGapsAndDoubles) {
    // Several have the same time.
    for (int i = 0; i < 500; ++i) Keep(i % 3 == 0, engine::ToText(i), i % 4 == 0 ? 1 : 0);
    const auto talk = OpenTalk();
    const auto isRun = [&] {
        const auto& lines = talk->GetLines();
        for (size_t i = 1; i < lines.size(); ++i)
            if (lines[i]->id != lines[i - 1]->id + 1) return false;
        return lines.size() <= Conversation::Most;
    };
    const auto scroll = [&](void (Conversation::*load)()) {
        for (int i = 0; i < 20; ++i) {
            ((*talk).*load)();
            Serve();
            EXPECT_TRUE(isRun());
            // Whoever reads further up gets there later.
            if (i % 5 == 0) Hear("new");
        }
    };
    EXPECT_EQ(talk->GetLines().size(), Conversation::Page);
    scroll(&Conversation::LoadOlder);
    EXPECT_EQ(talk->GetLines().front()->text, "0");
    EXPECT_FALSE(talk->EndsNow());
    scroll(&Conversation::LoadNewer);
    EXPECT_TRUE(talk->EndsNow());
    EXPECT_EQ(talk->GetLines().back()->id, said.back().id());

    // Who writes is at the end again.
    scroll(&Conversation::LoadOlder);
    talk->Send("mine");
    talk->draft = "half";
    Serve();
    EXPECT_TRUE(talk->EndsNow());
    EXPECT_EQ(talk->GetLines().back()->text, "mine");
    Answer(3);
}

TEST_F(SocialTest, ABrokenLineLosesNothing) {
    Keep(false, "one");
    auto talk = OpenTalk();
    talk->MarkRead();
    talk->Send("arrives");
    talk->Send("fails");
    Answer(3);
    Answer(3);
    Keep(true, "arrives");
    Keep(false, "missed");
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives!!?", "fails!!?"));
    // It waits for the user, whatever they look at meanwhile.
    talk = nullptr;
    talks->Open({8, ""});
    Asked();
    Tell(Event::ReconnectSussess);
    // It may be told once more, and something new before all else.
    Hear("new");
    EXPECT_THAT(Asked(), testing::IsSupersetOf({"world_pull_c2c_offline_message"}));
    Push(2);
    talk = OpenTalk();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "fails!!?", "missed", "new"));
    talk->SendAgain(talk->GetLines()[2]);
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "missed", "new", "fails!?"));
    Keep(true, "fails");
    Answer(0);
    Serve();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "arrives", "missed", "new", "fails"));

    // More than a page was missed: the rest comes by scrolling.
    for (int i = 0; i < 100; ++i) Keep(false, engine::ToText(i));
    Tell(Event::ReconnectSussess);
    Hear("last");
    Serve();
    EXPECT_EQ(talk->GetLines().size(), Conversation::Page);
    for (int i = 0; i < 3; ++i) {
        talk->LoadOlder();
        Serve();
    }
    EXPECT_EQ(talk->GetLines().size(), said.size());
}

TEST_F(SocialTest, ABrokenLineLeavesNoOldLineBesideAChannel) {
    for (const char* last : {"before", "meanwhile"}) {
        Tell(Event::ReconnectSussess);
        library.Answer("world_get_channel_list", 0,
                       Read<Proto::SCMsgPullChannelListRes>("channels{channelID:'world' name:'World'}"));
        Keep(false, last);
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
    Keep(true, "http://world/voices/a.wav");
    said.back().set_contenttype(Proto::EnumMessageContentType_Voice);
    said.back().set_richtext("4");
    Tell(Event::ReconnectSussess);
    Serve();
    std::map<float, Line::State> states;
    for (const auto& line : talk->GetLines()) states[line->seconds] = line->state;
    EXPECT_EQ(talk->GetLines().size(), 3);
    EXPECT_THAT(states, ElementsAre(Pair(1.875f, Line::State::Failed), Pair(3.75f, Line::State::Failed),
                                    Pair(4, Line::State::Said)))
        << "of two that are as long, the later one";
}

TEST_F(SocialTest, NewsAreToldOnceAndCountedUntilTheyAreRead) {
    for (int i = 0; i < 100; ++i) {
        Hear("<color=#FF0000>hello</color> {0}");
        if (i % 10 == 0) app.Step(0.05);
    }
    EXPECT_THAT(Toasts(), ElementsAre("Wu:<color=#FF0000>hello</color> {0}"));
    Run(3);
    // After a broken line, what is unread comes once more.
    Push(99);
    EXPECT_THAT(Toasts(), IsEmpty());
    EXPECT_EQ(talks->Unread(), 100);
    ASSERT_EQ(talks->List().size(), 1u);
    EXPECT_EQ(talks->List()[0]->name, "Wu");

    const auto talk = OpenTalk();
    talks->SetSeen(talk->partner);
    const std::string mark =
        "world_mark_c2c_message_as_read_by_timestamp 9 " + engine::ToText(said.back().timestamp());
    Asked();
    talk->MarkRead();
    talk->MarkRead();
    EXPECT_THAT(Asked(), ElementsAre(mark));
    EXPECT_EQ(talks->Unread(), 0);
    Hear("seen");
    EXPECT_THAT(Toasts(), IsEmpty());
    // Nobody knows whether a mark has arrived.
    Tell(Event::ReconnectSussess);
    EXPECT_THAT(Asked(), testing::Contains(mark));
}

TEST_F(SocialTest, ALostSessionTakesNothingFromTheUser) {
    library.Event("world_set_friend_event_callback", 3,
                  Read<Proto::SCMsgFriendListRes>("msgList{arrFriends{nRoleID:9 strUserName:'Wu'}}"));
    Keep(false, "one");
    auto talk = OpenTalk();
    talk->Send("fails");
    Answer(3);
    talk->draft = "half";
    talk = nullptr;
    Tell(Event::Disconnected);
    EXPECT_TRUE(contacts->FindFriend(9));
    World::AccountLeft.Raise();
    contacts->SetOpenness(Contacts::Openness::Nobody);
    Asked();
    // The line breaks once more on the way back.
    for (const char* event : {Event::LoginSuccessed, Event::Reconnecting, Event::Disconnected,
                              Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
        Tell(event);
    EXPECT_TRUE(contacts->FindFriend(9)) << "the next list is still on its way";
    EXPECT_THAT(Asked(), testing::Contains("world_set_friend_private_refuse"));
    talk = OpenTalk();
    EXPECT_THAT(Texts(*talk), ElementsAre("one", "fails!!?"));
    EXPECT_EQ(talk->draft, "half");

    // During the next loss another device may choose anew.
    for (const char* event :
         {Event::Reconnecting, Event::Disconnected, Event::LoginSuccessed, Event::EnterWorldSpaceSuccessed})
        Tell(event);
    EXPECT_THAT(Asked(), testing::Not(testing::Contains("world_set_friend_private_refuse")));

    // Whoever is banned reads why, and can't try again.
    talk->Send("banned");
    Answer(Proto::MessageUserAlreadyNoSpeaking);
    EXPECT_EQ(talk->GetLines().back()->state, Line::State::Banned);
}

TEST_F(SocialTest, FriendsComeByAQuestionAndAnAnswer) {
    const auto push = [&](int32_t type, const auto& message) {
        library.Event("world_set_friend_event_callback", type, message);
    };
    const auto requests = [&](const std::string& list) {
        push(2, Read<Proto::SCMsgFriendApplyListRes>("msgList{" + list + "}"));
    };
    using Relation = Contacts::Relation;

    // The line may break before the server has said who may ask the user.
    library.values["world_get_current_friend_private_setting"] = "refuse";
    Tell(Event::ReconnectSussess);
    EXPECT_EQ(contacts->GetOpenness(), Contacts::Openness::Nobody);

    // What fails can be tried again at once, whatever the service remembers.
    contacts->Ask(9, "Wu");
    EXPECT_EQ(contacts->RelationTo(9), Relation::Asked);
    library.Answer("world_send_friend_request", 3);
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);
    contacts->Ask(9, "<b>Wu</b>");
    library.Answer("world_send_friend_request", Proto::RoleConfigFriendDisableAdd);
    contacts->Ask(9, "Wu");
    library.Answer("world_send_friend_request", 0);
    EXPECT_EQ(contacts->RelationTo(9), Relation::Asked);
    push(1, Read<Proto::SCMsgFriendApplyResponseUpd>("nApplyRoleID:9"));
    EXPECT_EQ(contacts->RelationTo(9), Relation::Stranger);
    EXPECT_THAT(Toasts(), ElementsAre("friend_fails", "<b>Wu</b>-closed", "Wu-refuses"));

    // Who asks somebody that asks accepts.
    requests(
        "arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}arrApplys{nRoleID:8 strUserName:'Li' "
        "nUnixStamp:2}");
    EXPECT_EQ(contacts->Requests().front()->UserName, "Li");
    TakeCalls();
    contacts->Ask(9, "Wu");
    EXPECT_THAT(TakeCalls(), ElementsAre("world_answer_friend_request 9 1"));
    push(3, Read<Proto::SCMsgFriendListRes>("msgList{arrFriends{nRoleID:7 strUserName:'Al'}"
                                            "arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}}"));
    EXPECT_EQ(contacts->RelationTo(9), Relation::Friend);
    EXPECT_EQ(contacts->NameOf(9), "Boss");
    EXPECT_EQ(contacts->Requests().size(), 1u);
    EXPECT_EQ(contacts->Friends().front()->RoleId, 7u);
    push(5, Read<Proto::SCMsgRoleOnOrOffLineUpd>("arr_online_roleid:9"));
    EXPECT_EQ(contacts->Friends().front()->RoleId, 9u) << "who is there comes first";

    // Some spaces want none.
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
    for (const auto& [text, shown] : cases) EXPECT_EQ(ForToast(text, 8), shown) << text;
}

}  // namespace Hotfix
