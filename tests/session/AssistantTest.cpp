#include "session/assistant/Assistant.h"

#include "client/core/Utils.h"
#include "client/entrance/MetaLogic.h"
#include "client/voice/record/AudioRecordManager.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/Label.h"
#include "session/Menu.h"
#include "tests/session/FakeAnswers.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using namespace AIChat::Protocol;
using testing::ElementsAre;

/// The assistant in a space, on a desktop. Before each test, her panel is closed and no microphone is
/// connected. The texts of the client are mostly untranslated here, so their keys appear instead, such as
/// "nollo_greets".
class AssistantTest : public PanelTest {
protected:
    static constexpr const char* Panel = "UI/AssistantPanel.prefab";

    AssistantTest() : PanelTest("desktop") {
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::APPFramework::Assembly::Of<FakeChatFetcher>("Telvo.Zuzi.QEL.AIChat"));
        service = std::dynamic_pointer_cast<FakeChatService>(
            Telvo::APPFramework::ServiceManager::Get<IAIChatService>());
        SceneObject::Create("Logic")->AddComponent<MetaEntrance::MetaLogic>();
        assistant = SceneObject::Create("Module")->AddComponent<Assistant>();
        MetaCore::GlobalData::Instance().curSpaceId = 102;
        CloseLoadingScreen();
        RunFrames();
    }
    void TearDown() override {
        // The keyboard outlives the test. If the key stayed down, the next test couldn't press it.
        ReleaseTalkKey();
        engine::Microphone::SetDevices({});
        MetaCore::GlobalData::Instance().curSpaceId = 0;
        PanelTest::TearDown();
    }

    /// Runs a few frames, so that texts and speech catch up with what has happened.
    void RunFrames() {
        for (int i = 0; i < 5; ++i) app.RunFrame(0.01);
    }

    // --- The panel

    SceneObject* FindInPanel(const std::string& path) {
        const auto panel = UI::UIManager::Instance()->GetPanel(Panel);
        return panel ? panel->Owner().Find(path).Get() : nullptr;
    }
    void WaitForPanel() {
        ASSERT_TRUE(app.RunUntil([&] { return FindInPanel("Card") != nullptr; }));
        RunFrames();
    }
    void OpenPanel() {
        assistant->Open();
        WaitForPanel();
    }
    /// Returns the texts of the conversation in the panel: questions, answers and notices.
    Lines ShownLines() {
        Lines lines;
        const SceneObject& list = *FindInPanel("Card/Talk/List");
        for (size_t i = 0; i < list.ChildCount(); ++i)
            lines.push_back(list.Child(i).GetComponentBelow<engine::ui::Label>()->Text());
        return lines;
    }
    Lines LastThreeLines() {
        const Lines lines = ShownLines();
        return {lines.end() - 3, lines.end()};
    }

    // --- Speech

    /// Returns what the assistant has said aloud since the last call.
    Lines TakeSpokenTexts() { return std::exchange(service->spokenTexts, {}); }
    void PressTalkKey() { SetTalkKey(true); }
    void ReleaseTalkKey() { SetTalkKey(false); }
    void TapTalkKey() {
        PressTalkKey();
        ReleaseTalkKey();
        RunFrames();
    }
    /// Lets the speech service recognise what the user has said so far.
    void RecogniseWords(const std::string& words) const {
        service->recogniser->result.Raise({AsrResult{words, false, false}, {}});
    }
    /// Lets the speech service recognise everything that the user has said. That ends the recognition.
    void FinishRecognition(const std::string& words) const {
        service->recogniser->result.Raise({AsrResult{words, true, true}, {}});
    }
    bool IsTalkButtonLit() { return FindInPanel("Card/Row/Talk/On")->Active(); }

    // --- The mouse, and the menu

    engine::Vector2 CentreOf(const char* part) {
        const SceneObject& object = *FindInPanel(part);
        const engine::Rectangle& shape = engine::RectangleTransform::Of(object)->Rect();
        const engine::Vector3 centre =
            object.Transform().PointToWorld({shape.x + shape.width / 2, shape.y + shape.height / 2, 0});
        return {centre.x, centre.y};
    }
    void Click(engine::Vector2 position) {
        engine::Input& mouse = engine::Input::Get();
        mouse.MoveMouse(position);
        app.RunFrame(0.01);
        mouse.PressButton();
        app.RunFrame(0.01);
        mouse.ReleaseButton();
        RunFrames();
    }
    /// Opens the menu's list in addition to the assistant's panel, which must be open.
    engine::Ref<SceneObject> OpenMenu() {
        engine::ComponentType::Register<SettingsPart>();
        engine::Ref<SceneObject> menu;
        MetaCore::Utils::LoadPrefab("mobile/UI/SettingsPart.prefab", [&](const auto& load) {
            menu = load->Result();
            menu->SetParent(FindInPanel("Card")->Parent()->Parent(), false);
        });
        EXPECT_TRUE(app.RunUntil([&] { return bool(menu); }));
        RunFrames();
        return menu;
    }

    std::shared_ptr<FakeChatService> service;
    Assistant* assistant;

private:
    void SetTalkKey(bool isDown) {
        engine::Input::Get().SetKey(engine::ui::KeyCode('u'), isDown);
        app.RunFrame(0.01);
    }
};

TEST_F(AssistantTest, AnswerIsSpokenBySentenceUntilPanelCloses) {
    OpenPanel();
    EXPECT_THAT(TakeSpokenTexts(), ElementsAre("nollo_greets"));
    assistant->Ask("Where is the lake?");
    EXPECT_EQ(service->chat->context, R"({"space":102})") << "the service must know where the user is";

    // So far, only the first sentence is complete.
    service->chat->onReceived("It's outside. 走过");
    RunFrames();
    EXPECT_THAT(TakeSpokenTexts(), ElementsAre("It's outside."));

    // A Chinese sentence is complete without a space behind it.
    service->chat->onReceived("It's outside. 走过小桥。就");
    RunFrames();
    EXPECT_THAT(TakeSpokenTexts(), ElementsAre("走过小桥。"));

    // The rest arrives while the panel is closed. When it opens again, there's only the greeting.
    assistant->Close();
    service->chat->onReceived("It's outside. 走过小桥。就到了。");
    OpenPanel();
    EXPECT_THAT(TakeSpokenTexts(), ElementsAre("nollo_greets_english"));
}

TEST_F(AssistantTest, FailedSpeechIsExplainedOnceBelowAnswer) {
    OpenPanel();
    service->isVoiceBroken = true;

    assistant->Ask("Where is the lake?");
    service->chat->onReceived("It's outside. Cross");
    RunFrames();
    service->chat->onReceived("It's outside. Cross the bridge. Go on");
    RunFrames();

    EXPECT_THAT(LastThreeLines(), ElementsAre("Where is the lake?", "It's outside. Cross the bridge. Go on",
                                              "nollo_voiceless_english"));
}

TEST_F(AssistantTest, NewQuestionReplacesUnansweredOne) {
    OpenPanel();

    assistant->Ask("Draw a lake");
    assistant->Ask("Hello");
    RunFrames();

    // Only the second question still has the "…" that stands for a coming answer.
    EXPECT_THAT(LastThreeLines(), ElementsAre("Draw a lake", "Hello", "…"));
}

TEST_F(AssistantTest, SpeechStopsDuringPauseAndCall) {
    OpenPanel();
    TakeSpokenTexts();
    assistant->Ask("Where is the lake?");
    // The answer gets 40 more sentences, which take longer to speak than this test.
    std::string answer;
    const auto continueAnswer = [&] {
        for (int i = 0; i < 40; ++i) answer += "It's there. ";
        service->chat->onReceived(answer);
        app.RunFrame(0.01);
    };
    const auto speaker = assistant->GetComponent<Speaker>();
    continueAnswer();
    EXPECT_TRUE(speaker->IsBusy());
    EXPECT_FALSE(TakeSpokenTexts().empty());

    app.SetPaused(true);
    RunFrames();
    EXPECT_FALSE(speaker->IsBusy());
    app.SetPaused(false);
    continueAnswer();
    EXPECT_TRUE(speaker->IsBusy());

    BeginCall();
    RunFrames();
    EXPECT_FALSE(speaker->IsBusy());
    continueAnswer();
    RunFrames();
    EXPECT_FALSE(speaker->IsBusy());
}

TEST_F(AssistantTest, UnknownAnswerIsAdmittedInLanguageOfQuestion) {
    // The test has no English texts, so the key appears. The Chinese text is built into the client.
    constexpr auto English = "nollo_cannot_answer_english",
                   Chinese = "这个我不知道。这里有什么、怎么玩，都可以问我";
    const struct {
        const char *question, *reply;
    } cases[] = {
        {"123", Chinese},  // no letters: the conversation begins in Chinese
        {"What’s love?", English},
        {"?", English},  // no letters: the conversation stays in English
        {"爱是什么？", Chinese},
    };
    OpenPanel();
    for (const auto& [question, reply] : cases) {
        assistant->Ask(question);
        const SmartChatResult noAnswer;
        service->chat->result.Raise({noAnswer, {}});
        RunFrames();
        EXPECT_EQ(ShownLines().back(), reply) << question;
    }
}

TEST_F(AssistantTest, HeldTalkKeyRecordsQuestionUnlessWindowIsOpen) {
    ConnectMicrophone();
    SceneObject* window = OpenWindow();
    PressTalkKey();
    EXPECT_FALSE(assistant->IsOpen());
    ReleaseTalkKey();
    UI::UIManager::Instance()->Close(window);

    // The panel opens without the spoken greeting, which the microphone would record.
    PressTalkKey();
    WaitForPanel();
    EXPECT_TRUE(IsTalkButtonLit());
    EXPECT_THAT(TakeSpokenTexts(), testing::IsEmpty());

    // Presses of less than 0.3 seconds wouldn't count as speech.
    app.RunFrame(0.3);
    RecogniseWords("Where is");
    ReleaseTalkKey();
    FinishRecognition("Where is the lake?");
    EXPECT_FALSE(IsTalkButtonLit());

    // The question is the last line but one. Behind it is the "…" of the coming answer.
    EXPECT_EQ(ShownLines().end()[-2], "Where is the lake?");
}

TEST_F(AssistantTest, TalkKeyWithoutResultIsExplained) {
    ConnectMicrophone();
    OpenPanel();

    // The speech service reports an error, and then an empty text.
    PressTalkKey();
    service->recogniser->result.Raise({{}, AIError{"", "no line"}});
    FinishRecognition("");
    EXPECT_EQ(ShownLines().back(), "nollo_silent");
    EXPECT_FALSE(IsTalkButtonLit());
    ReleaseTalkKey();

    // The user says nothing.
    PressTalkKey();
    FinishRecognition("");
    EXPECT_EQ(ShownLines().back(), "nollo_not_heard");
    EXPECT_FALSE(IsTalkButtonLit());
    ReleaseTalkKey();

    // During a call, the assistant doesn't listen.
    BeginCall();
    PressTalkKey();
    EXPECT_EQ(ShownLines().back(), "nollo_in_call");
    EXPECT_FALSE(IsTalkButtonLit());
}

TEST_F(AssistantTest, ShortPressOfTalkKeyGreetsFirstAndThenExplainsKey) {
    // The user has opened the panel with a spoken question, so the greeting hasn't been spoken yet.
    ConnectMicrophone();
    PressTalkKey();
    WaitForPanel();
    FinishRecognition("Where is the lake?");
    ReleaseTalkKey();
    TakeSpokenTexts();

    TapTalkKey();
    EXPECT_THAT(TakeSpokenTexts(), ElementsAre("nollo_greets_english"));

    TapTalkKey();
    EXPECT_EQ(ShownLines().back(), "nollo_hold_to_talk_english");
    EXPECT_THAT(TakeSpokenTexts(), testing::IsEmpty());
}

TEST_F(AssistantTest, ListeningEndsWhenUserEntersAnotherSpace) {
    ConnectMicrophone();
    OpenPanel();
    PressTalkKey();
    EXPECT_TRUE(IsTalkButtonLit());

    // The user releases the key while the loading screen covers the space.
    SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
    ReleaseTalkKey();
    CloseLoadingScreen();

    EXPECT_FALSE(IsTalkButtonLit());
}

TEST_F(AssistantTest, TalkButtonIsDisabledWithoutMicrophone) {
    ConnectMicrophone();
    OpenPanel();

    const auto talkButton = FindInPanel("Card/Row/Talk")->GetComponent<engine::ui::Button>();
    EXPECT_TRUE(talkButton->Interactable());

    // The user unplugs the microphone while the panel is open, and then presses the talk key.
    engine::Microphone::SetDevices({});
    PressTalkKey();
    EXPECT_EQ(ShownLines().back(), "nollo_no_microphone");
    EXPECT_FALSE(talkButton->Interactable());
}

TEST_F(AssistantTest, PanelMovesAsideForMenuAndClosesAlone) {
    OpenPanel();
    const engine::Vector2 usualPlace = CentreOf("Card");
    const engine::Vector2 screen = engine::ui::ScreenSize();

    // The menu is on the right, so the panel moves to the left.
    const engine::Ref<SceneObject> menu = OpenMenu();
    EXPECT_LT(CentreOf("Card").x, screen.x / 2);

    Click(CentreOf("Card/Close"));
    EXPECT_FALSE(assistant->IsOpen());
    EXPECT_TRUE(menu);

    // A click beside the menu closes it.
    Click(screen / 2);
    EXPECT_FALSE(menu);
    OpenPanel();
    EXPECT_EQ(CentreOf("Card"), usualPlace);
}

TEST_F(AssistantTest, PanelCanBeOpenedAfterItWasClosedWhileLoading) {
    assistant->Open();
    UI::UIManager::Instance()->ClosePanelAndDestroy(Panel);
    // The panel has reserved the microphone, and must release it.
    EXPECT_TRUE(app.RunUntil([&] {
        return !trace.empty() && trace.back().ends_with("StopRecord type=RecordTypeAssistantUI flags=0");
    }));

    OpenPanel();
    EXPECT_THAT(TakeSpokenTexts(), ElementsAre("nollo_greets"));
}

}  // namespace Hotfix
