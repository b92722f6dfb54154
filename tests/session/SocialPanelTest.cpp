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

/// The panel with conversations and friends. Before each test, it's closed, and the user has no friends and
/// no messages. The other player in most tests is Wu, whose id is 9.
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
        EnterSpace(1, 2);
        SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        library.AnswerAll(0);
    }
    void TearDown() override {
        friends->Uninit();
        PanelTest::TearDown();
    }

    inline static const Partner Wu{.playerId = 9}, Li{.playerId = 10};

    /// Opens the panel with the conversation with Wu.
    SocialPanel& OpenTalk() {
        SocialPanel::OpenTalk(9, "Wu");
        EXPECT_TRUE(app.RunUntil([] { return bool(SocialPanel::Find()); }));
        return *SocialPanel::Find();
    }
    /// Adds a message from Wu to their conversation. Its text is the time in milliseconds.
    static void AddMessage(Conversation& talk, uint64_t time) {
        talk.Add(std::make_shared<ChatLine>(
            ChatLine{.id = time, .time = time, .from = 9, .text = engine::ToText(time)}));
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IFriendService>();
    Talks* talks;
};

// --- The messages

TEST_F(SocialPanelTest, ConversationFollowsNewMessagesUnlessUserReadsOlderOnes) {
    SocialPanel& panel = OpenTalk();
    const auto talk = talks->Open(Wu);
    engine::ui::ScrollView& view = *panel.talk->column->GetComponent<engine::ui::ScrollView>();
    // Returns the height at which a message is shown; NAN if it isn't.
    const auto heightOf = [&](const std::string& text) {
        for (const auto* label : view.Owner().GetComponentsBelow<engine::ui::Label>())
            if (label->Text() == text) return label->Rectangle().Position().y;
        return NAN;
    };

    // There are more messages than the panel has room for.
    for (uint64_t time = 100; time < 160; ++time) AddMessage(*talk, time);
    Run(1);
    const float lowestPlace = heightOf("159");
    AddMessage(*talk, 160);
    Run(1);
    EXPECT_NEAR(heightOf("160"), lowestPlace, 1);

    // The user scrolls up. Then two new messages arrive, and two old ones are loaded.
    engine::ui::PointerData finger;
    finger.scroll = {0, 10};
    view.OnScroll(finger);
    const float placeOfReadOne = heightOf("145");
    for (const uint64_t time : {161, 99, 98, 162}) AddMessage(*talk, time);
    Run(1);
    EXPECT_NEAR(heightOf("145"), placeOfReadOne, 1);
    EXPECT_LT(heightOf("162"), lowestPlace - 1) << "new messages must be below the visible part";
    EXPECT_GT(heightOf("98"), heightOf("99")) << "older messages must be above newer ones";
}

TEST_F(SocialPanelTest, FirstMessageOfDayShowsItsTime) {
    setenv("TZ", "UTC", 1);
    tzset();
    SocialPanel& panel = OpenTalk();
    const auto talk = talks->Open(Wu);
    // Midnight before the 1st of January 2024, in milliseconds.
    constexpr uint64_t Midnight = 1'704'067'200'000;
    for (const uint64_t time : {Midnight - 2, Midnight - 1, Midnight, Midnight + 1}) AddMessage(*talk, time);
    Run(1);

    std::vector<bool> haveTime;
    for (const auto* line : panel.talk->column->Owner().GetComponentsBelow<MessageLine>())
        haveTime.push_back(line->time->Owner().Active());
    EXPECT_THAT(haveTime, ElementsAre(true, false, true, false));
}

// --- Portraits

TEST_F(SocialPanelTest, PortraitIsUpdatedWhenPanelOpensAndMissingOneAfter65Seconds) {
    const auto pictures = engine::Asset<engine::ui::SpriteAtlas>::Make();
    const auto heads = MetaCore::AtlasManager::Instance();
    for (const char* name : {"old", "new"}) {
        pictures->sprites[name] = engine::ui::Sprite::Of(engine::Asset<engine::Texture>::Make(1, 1));
        heads->HeadIconNameSet.insert(name);
    }
    heads->HeadIconAtlas = pictures;
    const auto setWusPortrait = [](const std::string& icon) {
        MetaCore::UserHeadIconTools::UpdateAvartarHeadRes("9", icon);
    };
    constexpr auto Old = R"({"LocalPath":"old"})", New = R"({"LocalPath":"new"})", None = "";

    setWusPortrait(Old);
    SocialPanel& panel = OpenTalk();
    const auto shownPortrait = [&] { return panel.talk->face->picture->Sprite(); };
    EXPECT_EQ(shownPortrait(), pictures->Find("old"));

    panel.Close();
    setWusPortrait(New);
    OpenTalk();
    EXPECT_EQ(shownPortrait(), pictures->Find("new"));

    // The portrait is missing when the panel opens. So the panel keeps the last one, and asks again later.
    panel.Close();
    setWusPortrait(None);
    OpenTalk();
    setWusPortrait(Old);
    Run(64);
    EXPECT_EQ(shownPortrait(), pictures->Find("new"));

    // The client stores portraits only for a minute, so set it again.
    setWusPortrait(Old);
    Run(2);
    EXPECT_EQ(shownPortrait(), pictures->Find("old"));
}

// --- Writing

TEST_F(SocialPanelTest, TextFieldHoldsOneMessageOfGreatestLength) {
    const auto field = OpenTalk().talk->field->GetComponent<engine::ui::InputField>();
    std::string tooLong;
    for (size_t i = 0; i < 2 * Conversation::LongestMessage; ++i) tooLong += "字";
    field->SetText(tooLong);
    app.RunFrame(0.01);
    EXPECT_EQ(engine::ToCodePoints(field->Text()).size(), Conversation::LongestMessage);

    // A letter that is typed into the full text is refused. It doesn't push out the end.
    const std::string fullText = field->Text();
    field->MoveCaret(1);
    field->ProcessKey({.character = U'X'});
    app.RunFrame(0.01);
    EXPECT_EQ(field->Text(), fullText);
    EXPECT_EQ(field->CaretIndex(), 1);
}

TEST_F(SocialPanelTest, ReturnKeySendsText) {
    SocialPanel& panel = OpenTalk();
    const auto field = panel.talk->field->GetComponent<engine::ui::InputField>();
    field->SetText(" <b>hi</b> ");
    field->ProcessKey({.code = engine::ui::KeyCode::Return});
    EXPECT_EQ(field->Text(), "");

    // The message has no spaces around it, and its tags are shown as text.
    Run(0.5);
    const auto lines = panel.talk->column->Owner().GetComponentsBelow<MessageLine>();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0]->text->ShownLayout().Text(), U"<b>hi</b>");
}

TEST_F(SocialPanelTest, PanelAndUnsentTextStayAfterReconnectInSameSpace) {
    const auto field = OpenTalk().talk->field->GetComponent<engine::ui::InputField>();
    field->SetText("half a li");
    const auto reconnectInto = [&](uint64_t space) {
        SendCoreEvent(MetaCore::Message::CoreEventType::Disconnected);
        SendCoreEvent(MetaCore::Message::CoreEventType::LoginSuccessed);
        EnterSpace(1, space);
        SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        Run(0.1);
    };

    // The fixture has entered space 2.
    reconnectInto(2);
    EXPECT_TRUE(SocialPanel::Find());
    EXPECT_EQ(field->Text(), "half a li");

    // In another space, the panel is closed, but the text stays as a draft.
    reconnectInto(3);
    EXPECT_FALSE(SocialPanel::Find());
    EXPECT_EQ(field->Text(), "half a li");
}

/// The panel in a headset, where users write with a virtual keyboard.
class HeadsetSocialPanelTest : public SocialPanelTest {
protected:
    HeadsetSocialPanelTest() : SocialPanelTest("headset") {}
};

TEST_F(HeadsetSocialPanelTest, TooLongMessageLosesItsEnd) {
    const auto field = OpenTalk().talk->field->GetComponent<Telvo::VR::IME::VrInputField>();
    field->ActivateInputField();
    const auto type = [&](size_t letters) {
        for (size_t i = 0; i < letters; ++i) field->ProcessEvent({.character = U'字'});
    };
    type(Conversation::LongestMessage + 1);
    app.RunFrame(0.01);
    type(1);
    app.RunFrame(0.01);
    EXPECT_EQ(engine::ToCodePoints(field->TextValue()).size(), Conversation::LongestMessage);

    // The last letter comes in the frame in which the keyboard closes.
    type(1);
    field->DeactivateInputField();
    app.RunFrame(0.01);
    EXPECT_EQ(engine::ToCodePoints(field->TextValue()).size(), Conversation::LongestMessage);
}

/// The user types Chinese. The keyboard keeps the typed letters until the user chooses a word for them. Code
/// that needs the text before that adds the letters as they are.
class UnfinishedWordTest : public HeadsetSocialPanelTest {
protected:
    void SetUp() override {
        engine::Settings::Get().libraries = BUILD_FOLDER "/bin";
        ASSERT_TRUE(app.RunUntil([] { return Telvo::VR::IME::InputMethod::IsReady(); }));
        panel = &OpenTalk();
    }

    void TypeLetter(char32_t letter) {
        panel->talk->field->GetComponent<Telvo::VR::IME::VrInputField>()->ActivateInputField();
        app.RunFrame(0.01);
        Telvo::VR::IME::Keyboard::VRKeyboard::Instance->ProcessKeyDown(engine::ui::KeyCode::None, letter, 0);
    }
    std::string MessageText() const { return TextIn(*panel->talk->field); }

    SocialPanel* panel = nullptr;
};

TEST_F(UnfinishedWordTest, LettersStayInTheirConversation) {
    TypeLetter(U'w');
    panel->ShowTalk(Li, "");
    EXPECT_EQ(MessageText(), "");
    TypeLetter(U'l');
    panel->Back();

    panel->ShowTalk(Wu, "");
    EXPECT_EQ(MessageText(), "w");
    panel->ShowTalk(Li, "");
    EXPECT_EQ(MessageText(), "l");
}

TEST_F(UnfinishedWordTest, LettersBelongToTheirFieldAndAreSentWithIt) {
    SetTextIn(*panel->talk->field, "i");
    TypeLetter(U'k');

    // Reading another field, the note about a friend, doesn't end the word.
    CommitComposition(*panel->person->note);
    EXPECT_EQ(MessageText(), "i");

    TakeWorldCalls();
    panel->talk->Send();
    EXPECT_THAT(TakeWorldCalls(),
                Contains(testing::AllOf(testing::StartsWith("world_send_c2c_text_message 9 "),
                                        testing::HasSubstr("k"))));
    app.RunFrame(0.01);
    EXPECT_EQ(MessageText(), "");
    EXPECT_TRUE(Telvo::VR::IME::Keyboard::VRKeyboard::Instance->IsActive()) << "the keyboard must stay open";
}

TEST_F(UnfinishedWordTest, LettersAreKeptWhenUserIsBanned) {
    panel->ShowTalk({.channelId = "square"}, "");
    TypeLetter(U'b');

    // A ban of 60 seconds hides the text field in channels.
    MetaCore::NetworkManager::Instance()->unForbidTime = 60;
    app.RunFrame(0.01);
    MetaCore::NetworkManager::Instance()->unForbidTime = 0;

    EXPECT_FALSE(panel->talk->field->Active());
    EXPECT_EQ(MessageText(), "b");
}

// --- Friend requests

TEST_F(SocialPanelTest, FriendRequestIsAnnouncedByButtonAndAcceptedOnce) {
    // The button opens and closes the panel. Its red dot tells that there are news.
    SceneObject* object = SceneObject::Create("Button");
    SceneObject* redDot = SceneObject::Create("Dot", object);
    object->SetActive(false);
    const auto button = object->AddComponent<SocialButton>();
    button->ExtralDatas.push_back({&redDot->Transform(), "redDot"});
    object->SetActive(true);
    app.RunFrame(0.01);
    EXPECT_FALSE(redDot->Active());
    SendFriendRequests("arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}");
    EXPECT_TRUE(redDot->Active());

    // While a request waits, the panel opens with the list of friends, not with that of conversations.
    engine::ui::PointerData click;
    button->OnPointerClick(click);
    PersonRow* request = nullptr;
    ASSERT_TRUE(app.RunUntil([&] {
        if (const auto panel = SocialPanel::Find()) {
            const auto rows = panel->friends->Owner().GetComponentsBelow<PersonRow>();
            request = rows.empty() ? nullptr : rows.front();
        }
        return request != nullptr;
    }));
    EXPECT_FALSE(SocialPanel::Find()->talks->Owner().Active());
    EXPECT_EQ(request->name->Text(), "Wu");

    // Clicks in the first half second are ignored: they were meant for what the row showed before.
    TakeWorldCalls();
    request->yes->Press();
    EXPECT_THAT(TakeWorldCalls(), testing::IsEmpty());

    // The second click of a double click fails, because the request is gone. The user isn't told: the only
    // toast is the one about the request.
    Run(0.6);
    request->yes->Press();
    request->yes->Press();
    EXPECT_THAT(TakeWorldCalls(), Contains("world_answer_friend_request 9 1"));
    library.Answer("world_answer_friend_request", Success);
    SendFriendRequests("");
    library.Answer("world_answer_friend_request", Failure);
    EXPECT_THAT(WaitForToasts(), ElementsAre("friend_wants"));

    button->OnPointerClick(click);
    EXPECT_FALSE(SocialPanel::Find());
}

// --- Friends

TEST_F(SocialPanelTest, FriendsNoteIsShownUntilFriendshipEnds) {
    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}");
    SocialPanel& panel = OpenTalk();
    EXPECT_EQ(panel.talk->name->Text(), "Boss");

    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu Wei' strNote:'Boss'}");
    SendFriends("");
    EXPECT_EQ(panel.talk->name->Text(), "Wu Wei");
}

TEST_F(SocialPanelTest, NoteFromServerIsShownUnlessUserHasEditedIt) {
    const auto sendNote = [this](const std::string& note) {
        SendFriends("arrFriends{nRoleID:9 strUserName:'Wu' strNote:'" + note + "'}");
    };
    sendNote("old");
    SocialPanel& panel = OpenTalk();
    panel.ShowFriend(9);
    sendNote("new");
    EXPECT_EQ(TextIn(*panel.person->note), "new");

    // The user clears the field.
    SetTextIn(*panel.person->note, "");
    sendNote("newer");
    sendNote("newest");
    EXPECT_EQ(TextIn(*panel.person->note), "");
}

TEST_F(SocialPanelTest, FailedSearchIsRepeatedWhenFriendsChange) {
    SocialPanel& panel = OpenTalk();
    panel.Back();
    panel.friendsTab->SetIsOn(true);
    SetTextIn(*panel.friends->wanted, "Li");
    Run(1);
    library.Answer("world_query_user_info", Failure);
    Run(1);
    EXPECT_EQ(panel.friends->empty->Text(), "friend_fails");

    // The new friend's note matches the search, so the list isn't empty any more.
    TakeWorldCalls();
    SendFriends("arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Li'}");
    WaitForToasts();
    EXPECT_THAT(TakeWorldCalls(), Contains(testing::StartsWith("world_query_user_info")));

    // Therefore, a toast has the message when the search fails again.
    library.Answer("world_query_user_info", Failure);
    EXPECT_THAT(WaitForToasts(), ElementsAre("friend_fails"));
}

// --- Voice messages

TEST_F(SocialPanelTest, PlaybackEndsWhenAnotherConversationOpensOrCallBegins) {
    SocialPanel& panel = OpenTalk();
    const auto playVoiceMessage = [&] {
        panel.talk->column->onTapped.Raise(
            std::make_shared<ChatLine>(ChatLine{.voice = "http://127.0.0.1:9/a.wav"}));
        EXPECT_TRUE(panel.talk->column->PlayingLine());
    };

    playVoiceMessage();
    panel.ShowTalk(Li, "Li");
    EXPECT_FALSE(panel.talk->column->PlayingLine());

    playVoiceMessage();
    BeginCall();
    panel.talk->OnFrame();
    EXPECT_FALSE(panel.talk->column->PlayingLine());

    // The user may play it again during the call.
    playVoiceMessage();
    panel.talk->OnFrame();
    EXPECT_TRUE(panel.talk->column->PlayingLine());
}

TEST_F(SocialPanelTest, RecordingIsDroppedWhenCallBeginsOrAnotherConversationOpens) {
    constexpr int Rate = 16000;
    engine::Microphone::SetDevices(
        {engine::MicrophoneFromClip(engine::Asset<engine::AudioClip>::Make("Voice", Rate, 1, Rate))});
    SocialPanel& panel = OpenTalk();
    const auto button = panel.talk->microphone->GetComponent<engine::ui::PressTrigger>();

    // Records for two seconds until `interrupt` is called. Returns the number of messages that are sent when
    // the user releases the button.
    const auto record = [&](const std::function<void()>& interrupt) {
        engine::ui::PointerData finger;
        button->onDown.Raise(finger);
        for (int i = 0; i < 40; ++i) {
            engine::Microphone::Update(0.05);
            app.RunFrame(0.05);
        }
        interrupt();
        app.RunFrame(0.05);
        TakeWorldCalls();
        button->onUp.Raise(finger);
        return TakeWorldCalls().size();
    };
    // A call that only rings doesn't stop the recording.
    EXPECT_EQ(record([&] { voice->phoneInfo = {"Call", "C"}; }), 1u);
    EXPECT_EQ(record([&] { panel.ShowTalk(Li, "Li"); }), 0u);
    EXPECT_EQ(record([&] { BeginCall(); }), 0u);
    engine::Microphone::SetDevices({});
}

// --- Times

TEST(Wording, OlderMessagesShowMoreOfTheirDate) {
    setenv("TZ", "UTC", 1);
    tzset();
    MetaCore::Localization::LoadCSV("KEY=zh\ntalk_date={0}/{1}\ntalk_date_with_year={0}/{1}/{2}\n");
    constexpr uint64_t Minute = 60'000, Hour = 60 * Minute, Day = 24 * Hour;
    // 14:05 on the 2nd of March 2024.
    constexpr uint64_t Now = 1'709'388'300'000;
    const struct {
        uint64_t age;
        const char *inListOfConversations, *atMessage;
    } cases[] = {
        {0, "talk_just_now", "14:05"},
        {5 * Minute, "14:00", "14:00"},
        // The first minute of today, and the last one of yesterday.
        {14 * Hour + 5 * Minute, "00:00", "00:00"},
        {14 * Hour + 6 * Minute, "talk_yesterday", "talk_yesterday 23:59"},
        {2 * Day, "2/29", "2/29 14:05"},
        {62 * Day, "2023/12/31", "2023/12/31 14:05"},
    };
    for (const auto& [age, inListOfConversations, atMessage] : cases) {
        EXPECT_EQ(FormatMessageTime(Now - age, Now), inListOfConversations);
        EXPECT_EQ(FormatMessageTime(Now - age, Now, /*exact=*/true), atMessage);
    }

    // If the device's clock is slow, a message seems to come from the future.
    EXPECT_EQ(FormatMessageTime(Now + Minute, Now), "talk_just_now");
}

}  // namespace Hotfix
