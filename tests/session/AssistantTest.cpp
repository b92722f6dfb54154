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

class AssistantTest : public PanelTest {
protected:
    static constexpr const char* Panel = "UI/AssistantPanel.prefab";

    AssistantTest() : PanelTest("desktop") {
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::APPFramework::Assembly::Of<FakeChatFetcher>("Telvo.Zuzi.QEL.AIChat"));
        service = std::dynamic_pointer_cast<FakeChatService>(
            Telvo::APPFramework::ServiceManager::Get<IAIChatService>());
        SceneObject::Create("Logic")->AddComponent<MetaEntrance::MetaLogic>();
        her = SceneObject::Create("Module")->AddComponent<Assistant>();
        MetaCore::GlobalData::Instance().curSpaceId = 102;
        app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
        Step();
    }
    void TearDown() override {
        engine::Microphone::SetDevices({});
        MetaCore::GlobalData::Instance().curSpaceId = 0;
        PanelTest::TearDown();
    }

    void Step() {
        for (int i = 0; i < 5; ++i) app.RunFrame(0.01);
    }
    SceneObject* Part(const std::string& path) {
        const auto panel = UI::UIManager::Instance()->GetPanel(Panel);
        return panel ? panel->Owner().Find(path).Get() : nullptr;
    }
    void Open() {
        her->Open();
        ASSERT_TRUE(app.RunUntil([&] { return Part("Card") != nullptr; }));
        Step();
    }
    Lines Said() { return std::exchange(service->said, {}); }
    /// Returns the texts of the lines in the panel. The client's own texts aren't translated here, so their
    /// keys appear instead.
    Lines Talk() {
        Lines lines;
        const SceneObject& list = *Part("Card/Talk/List");
        for (size_t i = 0; i < list.ChildCount(); ++i)
            lines.push_back(list.Child(i).GetComponentBelow<engine::ui::Label>()->Text());
        return lines;
    }
    Lines LastThree() {
        const Lines talk = Talk();
        return {talk.end() - 3, talk.end()};
    }
    void Hold(bool key) {
        engine::Input::Get().SetKey(engine::ui::KeyCode('u'), key);
        app.RunFrame(0.01);
    }
    bool Lit() { return Part("Card/Row/Talk/On")->Active(); }

    std::shared_ptr<FakeChatService> service;
    Assistant* her;
};

TEST_F(AssistantTest, AnAnswerIsReadWhileItGrows) {
    Open();
    const Lines greeting = Said();
    EXPECT_THAT(greeting, ElementsAre("nollo_greets"));
    her->Ask("喷泉在哪里？");
    EXPECT_EQ(service->chat->where, R"({"space":102})");
    service->chat->onReceived("喷泉在那边。穿过");
    Step();
    EXPECT_THAT(Said(), ElementsAre("喷泉在那边。"));
    her->Close();
    service->chat->onReceived("喷泉在那边。穿过集市就到了。");
    Open();
    EXPECT_EQ(Said(), greeting) << "whole, and nothing else";

    service->mute = true;
    her->Ask("湖在哪里？");
    service->chat->onReceived("湖在外面。走");
    Step();
    service->chat->onReceived("湖在外面。走过小桥。就到了");
    Step();
    EXPECT_THAT(LastThree(), ElementsAre("湖在哪里？", "湖在外面。走过小桥。就到了", "nollo_voiceless"));
    her->Ask("画一张喷泉");
    her->Ask("你好");
    Step();
    EXPECT_THAT(LastThree(), ElementsAre("画一张喷泉", "你好", "…")) << "nobody waits for the picture";
}

TEST_F(AssistantTest, SheGivesWayToACallAndToAPause) {
    Open();
    her->Ask("喷泉在哪里？");
    std::string answer;
    for (int i = 0; i < 40; ++i) answer += "在那边。";
    service->chat->onReceived(answer);
    app.RunFrame(0.01);
    EXPECT_FALSE(Said().empty());
    const auto speaker = her->GetComponent<Speaker>();
    EXPECT_TRUE(speaker->IsBusy());
    app.SetPaused(true);
    Step();
    EXPECT_FALSE(speaker->IsBusy());

    app.SetPaused(false);
    answer += answer;
    service->chat->onReceived(answer);
    app.RunFrame(0.01);
    EXPECT_TRUE(speaker->IsBusy());
    voice->phoneInfo = {"Call", "C"};
    AnswerCall("Accept");
    Step();
    EXPECT_FALSE(speaker->IsBusy());
    service->chat->onReceived(answer + answer);
    Step();
    EXPECT_FALSE(speaker->IsBusy()) << "nor with what comes of the answer meanwhile";
}

TEST_F(AssistantTest, WhatSheCannotAnswerIsSaidAsItWasAsked) {
    Open();
    constexpr auto English = "nollo_cannot_answer_english",
                   Chinese = "这个我不知道。这里有什么、怎么玩，都可以问我";
    for (const auto& [question, answer] :
         {std::pair{"666", Chinese}, {"What’s love?", English}, {"?", English}, {"爱是什么？", Chinese}}) {
        her->Ask(question);
        service->chat->result.Raise({SmartChatResult{}, {}});
        Step();
        EXPECT_EQ(Talk().back(), answer);
    }
}

TEST_F(AssistantTest, SheListensWhileAKeyIsHeld) {
    engine::Microphone::SetDevices({std::make_shared<FakeMicrophone>()});
    SceneObject* window = SceneObject::Create("Window", nullptr, true);
    window->AddComponent<UI::BaseUI>()->uiMode = UI::Protocol::UIMode::Window;
    UI::UIManager::Instance()->Open(window);
    Hold(true);
    EXPECT_FALSE(her->IsOpen()) << "a window covers her";
    Hold(false);
    UI::UIManager::Instance()->Close(window);

    Hold(true);
    ASSERT_TRUE(app.RunUntil([&] { return Part("Card") != nullptr; }));
    Step();
    EXPECT_TRUE(Lit());
    EXPECT_THAT(Said(), testing::IsEmpty()) << "she would hear herself";
    app.RunFrame(0.3);
    service->recogniser->result.Raise({AsrResult{"喷泉", false, false}, {}});
    Hold(false);
    service->recogniser->result.Raise({AsrResult{"喷泉呢", true, true}, {}});
    EXPECT_FALSE(Lit());
    EXPECT_EQ(Talk().end()[-2], "喷泉呢");
    // First the speech service fails, then the user says nothing.
    for (const bool broken : {true, false}) {
        Hold(true);
        if (broken) service->recogniser->result.Raise({{}, AIError{"", "no line"}});
        service->recogniser->result.Raise({AsrResult{"", true, true}, {}});
        EXPECT_THAT(Talk().back(), testing::StrEq(broken ? "nollo_silent" : "nollo_not_heard"));
        EXPECT_FALSE(Lit());
        Hold(false);
    }

    // If the button is released too early, the assistant greets the user the first time, and explains the
    // button the second time.
    for (const char* answer : {"", "nollo_hold_to_talk"}) {
        Said();
        Hold(true);
        Hold(false);
        Step();
        EXPECT_THAT(Talk().back(), testing::HasSubstr(answer));
        EXPECT_EQ(Said().empty(), *answer != 0);
    }

    voice->phoneInfo = {"Call", "C"};
    AnswerCall("Accept");
    Hold(true);
    EXPECT_FALSE(Lit()) << "who is called would hear it";
    EXPECT_EQ(Talk().back(), "nollo_in_call");
    Hold(false);

    engine::Microphone::SetDevices({});
    Hold(true);
    EXPECT_FALSE(Part("Card/Row/Talk")->GetComponent<engine::ui::Button>()->Interactable());
}

TEST_F(AssistantTest, BesideTheMenuAClickClosesOneThingOnly) {
    engine::ComponentType::Register<SettingsPart>();
    Open();
    const auto place = [this](const char* part) {
        const SceneObject& object = *Part(part);
        const engine::Rectangle& shape = engine::RectangleTransform::Of(object)->Rect();
        const engine::Vector3 middle =
            object.Transform().PointToWorld({shape.x + shape.width / 2, shape.y + shape.height / 2, 0});
        return engine::Vector2{middle.x, middle.y};
    };
    const auto click = [this](engine::Vector2 where) {
        engine::Input& mouse = engine::Input::Get();
        mouse.MoveMouse(where);
        app.RunFrame(0.01);
        mouse.PressButton();
        app.RunFrame(0.01);
        mouse.ReleaseButton();
        Step();
    };
    const engine::Vector2 usual = place("Card");
    engine::Ref<SceneObject> menu;
    MetaCore::Utils::LoadPrefab("mobile/UI/SettingsPart.prefab", [&](const auto& load) {
        menu = load->Result();
        menu->SetParent(Part("Card")->Parent()->Parent(), false);
    });
    ASSERT_TRUE(app.RunUntil([&] { return bool(menu); }));
    Step();
    const engine::Vector2 screen = engine::ui::ScreenSize();
    EXPECT_LT(place("Card").x, screen.x / 2) << "the user stands between";
    click(place("Card/Close"));
    EXPECT_FALSE(her->IsOpen());
    EXPECT_TRUE(menu);
    click(screen / 2);
    EXPECT_FALSE(menu);
    Open();
    EXPECT_EQ(place("Card"), usual);
}

TEST_F(AssistantTest, APanelThatCannotBeHadLocksNobodyOut) {
    her->Open();
    UI::UIManager::Instance()->ClosePanelAndDestroy(Panel);
    EXPECT_TRUE(app.RunUntil([&] {
        return !trace.empty() && trace.back().ends_with("StopRecord type=RecordTypeAssistantUI flags=0");
    })) << "the people around hear the user again";
    Open();
    EXPECT_FALSE(Said().empty());
}

}  // namespace Hotfix
