#include "session/social/SocialPanel.h"

#include "client/backend/Assembly.h"
#include "client/core/Localization.h"
#include "client/core/UserHeadIconTools.h"
#include "client/core/assets/AtlasManager.h"
#include "client/ui/keyboard/input/InputMethod.h"
#include "client/world/protocol/IFriendService.h"
#include "engine/ui/widgets/InputField.h"
#include "session/TextField.h"
#include "session/assistant/Assistant.h"
#include "session/social/SocialButton.h"
#include "session/social/Talks.h"
#include "session/social/Wording.h"
#include "session/talk/Calls.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using engine::RectangleTransform;
using testing::Contains;
using testing::ElementsAre;

/// The panel with conversations and friends. The server sends no messages: tests add them to the
/// conversation.
class SocialPanelTest : public PanelTest {
protected:
    explicit SocialPanelTest(const std::string& profile = "desktop") : PanelTest(profile) {
        const auto know = []<typename... T>() { (engine::ComponentType::Register<T>(), ...); };
        know.operator()<Face, FriendPage, FriendsPage, MessageColumn, MessageLine, PersonRow, SocialButton,
                        SocialPanel, TalkPage, TalkRow, TalksPage>();
        // The panel requests portraits from the back end.
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
        friends->Init();
        boot->AddComponent<Contacts>();
        talks = boot->AddComponent<Talks>();
        boot->AddComponent<Assistant>();
        boot->AddComponent<Calls>();
        ChooseRole();
        Enter(1, 2);
        Tell(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        library.AnswerAll(0);
    }
    void TearDown() override {
        friends->Uninit();
        PanelTest::TearDown();
    }

    SocialPanel& OpenTalk() {
        SocialPanel::OpenTalk(9, "Wu");
        EXPECT_TRUE(app.RunUntil([] { return bool(SocialPanel::Find()); }));
        return *SocialPanel::Find();
    }
    static void Say(Conversation& talk, uint64_t time) {
        talk.Add(std::make_shared<ChatLine>(
            ChatLine{.id = time, .time = time, .from = 9, .text = engine::ToText(time)}));
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IFriendService>();
    Talks* talks;
};

TEST_F(SocialPanelTest, WhatIsReadStaysWhereItIsWhileMoreComes) {
    SocialPanel& panel = OpenTalk();
    const auto talk = talks->Open({9, ""});
    engine::ui::ScrollView& view = *panel.talk->column->GetComponent<engine::ui::ScrollView>();
    const auto placeOf = [&](const std::string& text) {
        for (const auto* label : view.Owner().GetComponentsBelow<engine::ui::Label>())
            if (label->Text() == text) return label->Rectangle().Position().y;
        return NAN;
    };
    for (uint64_t time = 100; time < 160; ++time) Say(*talk, time);
    Run(1);
    const float lowest = placeOf("159");
    Say(*talk, 160);
    Run(1);
    EXPECT_NEAR(placeOf("160"), lowest, 1) << "the end is followed";

    engine::ui::PointerData finger;
    finger.scroll = {0, 10};
    view.OnScroll(finger);
    const float place = placeOf("145");
    for (const uint64_t time : {161, 99, 98, 162}) Say(*talk, time);
    Run(1);
    EXPECT_NEAR(placeOf("145"), place, 1);
    EXPECT_LT(placeOf("162"), lowest - 1);
    EXPECT_GT(placeOf("98"), placeOf("99"));
}

TEST_F(SocialPanelTest, APortraitThatHasChangedOrFailedComesLater) {
    const auto atlas = engine::Asset<engine::ui::SpriteAtlas>::Make();
    const auto heads = MetaCore::AtlasManager::Instance();
    const auto choose = [](const std::string& icon) {
        MetaCore::UserHeadIconTools::UpdateAvartarHeadRes("9", icon);
    };
    for (const char* name : {"old", "new"}) {
        atlas->sprites[name] = engine::ui::Sprite::Of(engine::Asset<engine::Texture>::Make(1, 1));
        heads->HeadIconNameSet.insert(name);
    }
    heads->HeadIconAtlas = atlas;
    choose(R"({"LocalPath":"old"})");
    SocialPanel& panel = OpenTalk();
    const auto shown = [&] { return panel.talk->face->picture->Sprite(); };
    EXPECT_EQ(shown(), atlas->Find("old"));
    panel.Close();
    choose(R"({"LocalPath":"new"})");
    OpenTalk();
    EXPECT_EQ(shown(), atlas->Find("new"));

    panel.Close();
    choose("");
    OpenTalk();
    choose(R"({"LocalPath":"old"})");
    Run(64);
    EXPECT_EQ(shown(), atlas->Find("new"));
    choose(R"({"LocalPath":"old"})");
    Run(2);
    EXPECT_EQ(shown(), atlas->Find("old"));
}

TEST_F(SocialPanelTest, WhatIsSaidAfterMidnightHasATimeOfItsOwn) {
    setenv("TZ", "UTC", 1);
    tzset();
    SocialPanel& panel = OpenTalk();
    const auto talk = talks->Open({9, ""});
    constexpr uint64_t Midnight = 1'704'067'200'000;
    for (const uint64_t time : {Midnight - 2, Midnight - 1, Midnight, Midnight + 1}) Say(*talk, time);
    Run(1);
    std::vector<bool> told;
    for (const auto* line : panel.talk->column->Owner().GetComponentsBelow<MessageLine>())
        told.push_back(line->time->Owner().Active());
    EXPECT_THAT(told, ElementsAre(true, false, true, false));
}

TEST_F(SocialPanelTest, TheFieldHoldsOneMessageAndReturnSendsIt) {
    SocialPanel& panel = OpenTalk();
    const auto field = panel.talk->field->GetComponent<engine::ui::InputField>();
    std::string letters;
    for (size_t i = 0; i < Conversation::LongestMessage + 20; ++i) letters += "字";
    field->SetText(letters);
    app.RunFrame(0.01);
    EXPECT_EQ(engine::ToCodePoints(field->Text()).size(), Conversation::LongestMessage);
    const std::string full = field->Text();
    field->MoveCaret(1);
    field->ProcessKey({.character = U'X'});
    app.RunFrame(0.01);
    EXPECT_EQ(field->Text(), full) << "the end stays";
    EXPECT_EQ(field->CaretIndex(), 1);
    field->SetText(" <b>hi</b> ");
    field->ProcessKey({.code = engine::ui::KeyCode::Return});
    EXPECT_EQ(field->Text(), "");
    Run(0.5);
    const auto lines = panel.talk->column->Owner().GetComponentsBelow<MessageLine>();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0]->text->ShownLayout().Text(), U"<b>hi</b>");
}

class HeadsetSocialPanelTest : public SocialPanelTest {
protected:
    HeadsetSocialPanelTest() : SocialPanelTest("headset") {}
};

TEST_F(HeadsetSocialPanelTest, AMessageThatIsTooLongLosesOnlyItsEnd) {
    const auto field = OpenTalk().talk->field->GetComponent<Telvo::VR::IME::VrInputField>();
    field->ActivateInputField();
    for (size_t letters : {Conversation::LongestMessage + 1, size_t(1)}) {
        while (letters-- > 0) field->ProcessEvent({.character = U'字'});
        app.RunFrame(0.01);
    }
    EXPECT_EQ(engine::ToCodePoints(field->TextValue()).size(), Conversation::LongestMessage);
    // When the keyboard closes, it adds the letters of an unfinished word to the text field.
    field->ProcessEvent({.character = U'字'});
    field->DeactivateInputField();
    app.RunFrame(0.01);
    EXPECT_EQ(engine::ToCodePoints(field->TextValue()).size(), Conversation::LongestMessage);
}

TEST_F(HeadsetSocialPanelTest, LettersThatWaitForAWordStayInTheirTalk) {
    engine::Settings::Get().libraries = BUILD_FOLDER "/bin";
    ASSERT_TRUE(app.RunUntil([] { return Telvo::VR::IME::InputMethod::IsReady(); }));
    SocialPanel& panel = OpenTalk();
    const auto type = [&](char32_t letter) {
        panel.talk->field->GetComponent<Telvo::VR::IME::VrInputField>()->ActivateInputField();
        app.RunFrame(0.01);
        Telvo::VR::IME::Keyboard::VRKeyboard::Instance->ProcessKeyDown(engine::ui::KeyCode::None, letter, 0);
    };
    const auto draft = [&](uint64_t role) {
        panel.ShowTalk({role, ""}, "");
        return TextIn(*panel.talk->field);
    };
    type(U'n');
    EXPECT_EQ(draft(10), "");
    type(U'i');
    panel.Back();
    EXPECT_EQ(draft(9), "n");
    EXPECT_EQ(draft(10), "i");
    type(U'k');
    CommitComposition(*panel.person->note);
    EXPECT_EQ(TextIn(*panel.talk->field), "i") << "k waits for another field";
    panel.talk->Send();
    app.RunFrame(0.01);
    EXPECT_EQ(TextIn(*panel.talk->field), "");
    EXPECT_TRUE(Telvo::VR::IME::Keyboard::VRKeyboard::Instance->IsActive()) << "whoever writes goes on";

    panel.ShowTalk({0, "square"}, "");
    type(U'b');
    MetaCore::NetworkManager::Instance()->unForbidTime = 60;
    app.RunFrame(0.01);
    MetaCore::NetworkManager::Instance()->unForbidTime = 0;
    EXPECT_FALSE(panel.talk->field->Active());
    EXPECT_EQ(TextIn(*panel.talk->field), "b");
}

TEST_F(SocialPanelTest, WhoComesBackAfterALostLineGoesOnWriting) {
    const auto field = OpenTalk().talk->field->GetComponent<engine::ui::InputField>();
    field->SetText("half a li");
    for (const uint64_t space : {2, 3}) {
        Tell(MetaCore::Message::CoreEventType::Disconnected);
        Tell(MetaCore::Message::CoreEventType::LoginSuccessed);
        Enter(1, space);
        Tell(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        Run(0.1);
        EXPECT_EQ(bool(SocialPanel::Find()), space == 2) << "another space has other talks";
        EXPECT_EQ(field->Text(), "half a li");
    }
}

TEST_F(SocialPanelTest, ARequestIsSeenFromOutsideAndAnsweredInTheList) {
    SceneObject* button = SceneObject::Create("Button");
    SceneObject* dot = SceneObject::Create("Dot", button);
    button->SetActive(false);
    const auto social = button->AddComponent<SocialButton>();
    social->ExtralDatas.push_back({&dot->Transform(), "redDot"});
    button->SetActive(true);
    app.RunFrame(0.01);
    EXPECT_FALSE(dot->Active());
    library.Event("world_set_friend_event_callback", 2,
                  Read<QELBase::Proto::SCMsgFriendApplyListRes>(
                      "msgList{arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}}"));
    EXPECT_TRUE(dot->Active());

    engine::ui::PointerData click;
    social->OnPointerClick(click);
    PersonRow* row = nullptr;
    ASSERT_TRUE(app.RunUntil([&] {
        const auto panel = SocialPanel::Find();
        const auto rows =
            panel ? panel->friends->Owner().GetComponentsBelow<PersonRow>() : std::vector<PersonRow*>();
        row = rows.empty() ? nullptr : rows.front();
        return row != nullptr;
    })) << "it opens where somebody waits";
    EXPECT_FALSE(SocialPanel::Find()->talks->Owner().Active()) << "one page at a time";
    EXPECT_EQ(row->name->Text(), "Wu");
    TakeCalls();
    row->yes->Press();
    EXPECT_THAT(TakeCalls(), ElementsAre()) << "that was meant for whoever stood there before";
    Run(0.6);
    for (int clicks = 0; clicks < 2; ++clicks) row->yes->Press();
    EXPECT_THAT(TakeCalls(), Contains("world_answer_friend_request 9 1"));
    library.Answer("world_answer_friend_request", 0);
    library.Event("world_set_friend_event_callback", 2,
                  Read<QELBase::Proto::SCMsgFriendApplyListRes>("msgList{}"));
    library.Answer("world_answer_friend_request", 1);
    EXPECT_THAT(Toasts(), ElementsAre("friend_wants"))
        << "the second click came too late, and changed nothing";
    social->OnPointerClick(click);
    EXPECT_FALSE(SocialPanel::Find());
}

TEST_F(SocialPanelTest, ATalkHasTheNoteForAsLongAsTheyAreFriends) {
    const auto know = [this](const char* list) {
        library.Event("world_set_friend_event_callback", 3, Read<QELBase::Proto::SCMsgFriendListRes>(list));
    };
    know("msgList{arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}}");
    SocialPanel& panel = OpenTalk();
    EXPECT_EQ(panel.talk->name->Text(), "Boss");
    know("msgList{arrFriends{nRoleID:9 strUserName:'Li' strNote:'Boss'}}");
    know("msgList{}");
    EXPECT_EQ(panel.talk->name->Text(), "Li");
}

TEST_F(SocialPanelTest, ANoteThatTheWorldTellsLateIsShownUnlessSomebodyWrites) {
    const auto know = [this](const std::string& note) {
        library.Event("world_set_friend_event_callback", 3,
                      Read<QELBase::Proto::SCMsgFriendListRes>(
                          "msgList{arrFriends{nRoleID:9 strUserName:'Wu' strNote:'" + note + "'}}"));
    };
    know("old");
    SocialPanel& panel = OpenTalk();
    panel.ShowFriend(9);
    know("new");
    EXPECT_EQ(TextIn(*panel.person->note), "new");
    SetTextIn(*panel.person->note, "");
    know("newest");
    know("newest");
    EXPECT_EQ(TextIn(*panel.person->note), "");
}

TEST_F(SocialPanelTest, ASearchThatFailedBeginsAnewWithTheNextNews) {
    SocialPanel& panel = OpenTalk();
    panel.Back();
    panel.friendsTab->SetIsOn(true);
    SetTextIn(*panel.friends->wanted, "Li");
    Run(1);
    library.Answer("world_query_user_info", 3);
    Run(1);
    EXPECT_EQ(panel.friends->empty->Text(), "friend_fails") << "nobody knows whether there is a Li";
    TakeCalls();
    library.Event("world_set_friend_event_callback", 3,
                  Read<QELBase::Proto::SCMsgFriendListRes>(
                      "msgList{arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Li'}}"));
    Toasts();
    EXPECT_THAT(TakeCalls(), Contains(testing::StartsWith("world_query_user_info")));
    library.Answer("world_query_user_info", 3);
    EXPECT_THAT(Toasts(), ElementsAre("friend_fails")) << "the one friend isn't all that there is";
}

TEST_F(SocialPanelTest, AVoiceMessageEndsWithItsTalkAndWhenACallBegins) {
    SocialPanel& panel = OpenTalk();
    const auto play = [&] {
        panel.talk->column->onTapped.Raise(
            std::make_shared<ChatLine>(ChatLine{.voice = "http://127.0.0.1:9/a.wav"}));
        EXPECT_TRUE(panel.talk->column->PlayingLine());
    };
    play();
    // The user opens the conversation with another player, from that player's card.
    panel.ShowTalk({10, ""}, "Li");
    EXPECT_FALSE(panel.talk->column->PlayingLine()) << "it would begin there, with nothing to stop it";
    play();
    voice->phoneInfo = {"Call", "C"};
    AnswerCall("Accept");
    panel.talk->OnFrame();
    EXPECT_FALSE(panel.talk->column->PlayingLine()) << "who is called would hear it, too";
    play();
    panel.talk->OnFrame();
    EXPECT_TRUE(panel.talk->column->PlayingLine()) << "the user wants to hear it now";
}

TEST_F(SocialPanelTest, WhatIsSpokenWhenACallBeginsOrAnotherTalkOpensIsNotSent) {
    constexpr int Rate = 16000;
    engine::Microphone::SetDevices(
        {engine::MicrophoneFromClip(engine::Asset<engine::AudioClip>::Make("Voice", Rate, 1, Rate))});
    SocialPanel& panel = OpenTalk();
    const auto button = panel.talk->microphone->GetComponent<engine::ui::PressTrigger>();
    engine::ui::PointerData finger;
    for (const std::string meanwhile : {"", "another talk", "call"}) {
        button->onDown.Raise(finger);
        for (int i = 0; i < 40; ++i) {
            engine::Microphone::Update(0.05);
            app.RunFrame(0.05);
        }
        if (meanwhile == "another talk") panel.ShowTalk({10, ""}, "Li");
        voice->phoneInfo = {"Call", "C"};
        if (meanwhile == "call") AnswerCall("Accept");
        app.RunFrame(0.05);
        TakeCalls();
        button->onUp.Raise(finger);
        EXPECT_EQ(TakeCalls().size(), meanwhile.empty() ? 1u : 0u) << meanwhile;
    }
    engine::Microphone::SetDevices({});
}

TEST(Wording, TimesAreToldAsShortAsTheyCanBe) {
    setenv("TZ", "UTC", 1);
    tzset();
    MetaCore::Localization::LoadCSV("KEY=zh\ntalk_date={0}/{1}\ntalk_date_with_year={0}/{1}/{2}\n");
    constexpr uint64_t Minute = 60'000, Hour = 60 * Minute, Day = 24 * Hour;
    // 14:05 on the 2nd of March 2024.
    constexpr uint64_t Now = 1'709'388'300'000;
    const struct {
        uint64_t ago;
        const char *shortly, *exactly;
    } cases[] = {{0, "talk_just_now", "14:05"},
                 {5 * Minute, "14:00", "14:00"},
                 {14 * Hour + 5 * Minute, "00:00", "00:00"},
                 {14 * Hour + 6 * Minute, "talk_yesterday", "talk_yesterday 23:59"},
                 {2 * Day, "2/29", "2/29 14:05"},
                 {62 * Day, "2023/12/31", "2023/12/31 14:05"}};
    for (const auto& [ago, shortly, exactly] : cases) {
        EXPECT_EQ(FormatMessageTime(Now - ago, Now), shortly);
        EXPECT_EQ(FormatMessageTime(Now - ago, Now, true), exactly);
    }
    EXPECT_EQ(FormatMessageTime(Now + Minute, Now), "talk_just_now") << "clocks differ";
}

}  // namespace Hotfix
