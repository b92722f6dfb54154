#include "client/backend/Assembly.h"
#include "client/core/GlobalData.h"
#include "client/entrance/Login.h"
#include "client/entrance/MetaLogic.h"
#include "client/framework/Assembly.h"
#include "client/protocol/world_biz_object.pb.h"
#include "client/ui/Utils.h"
#include "client/ui/tips/Tips.h"
#include "client/ui/tips/TipsQueManager.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "engine/device/Preferences.h"
#include "engine/ui/widgets/InputField.h"
#include "session/Guide.h"
#include "session/Menu.h"
#include "session/TextField.h"
#include "session/User.h"
#include "session/assistant/Assistant.h"
#include "session/social/SocialPanel.h"
#include "session/talk/Calls.h"
#include "session/talk/VoiceBar.h"
#include "tests/session/FakeAnswers.h"

namespace Hotfix {

namespace Proto = QELBase::Proto;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

/// Two users sign in to the same running client, one after the other. All data of the first user contains
/// "secret". Before each test, nobody has signed in.
class SignOutTest : public PanelTest {
protected:
    SignOutTest() : PanelTest("desktop") {
        const auto know = []<typename... T>() { (engine::ComponentType::Register<T>(), ...); };
        know.operator()<Face, FriendPage, FriendsPage, MessageColumn, MessageLine, PersonRow, SocialPanel,
                        TalkPage, TalkRow, TalksPage>();
        using Telvo::APPFramework::ServiceManager;
        ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
        ServiceManager::RegisterServiceByAssembly(Telvo::APPFramework::FrameworkServices());
        ServiceManager::RegisterServiceByAssembly(
            Telvo::APPFramework::Assembly::Of<FakeChatFetcher>("Telvo.Zuzi.QEL.AIChat"));
        friends->Init();
        messages->Init();
        SceneObject::Create("Logic")->AddComponent<MetaEntrance::MetaLogic>();
        boot->AddComponent<User>();
    }
    void TearDown() override {
        UI::TipsQueManager::Instance().ClearQueue();
        messages->Uninit();
        friends->Uninit();
        PanelTest::TearDown();
    }

    void SignIn(const std::string& account, uint64_t role) {
        MetaCore::GlobalData::Instance().vr_account_id = account;
        // Mark the guide as seen, so that it doesn't open.
        engine::Preferences::Get().SetInt("guide_seen_" + account, 1);
        session->Login(account, "token", false, "");
        SendCoreEvent(MetaCore::Message::CoreEventType::LoginSuccessed);
        session->GetRoleList(nullptr);
        const std::string player = PlayerFields(role, account);
        library.Answer("world_get_role_list", 0, Read<Proto::SCRoleListRes>("arrPlayerList{" + player + "}"));
        library.SendWorldEvent(
            World::Protocol::Defines::WorldEventType::ENTER_WORLD_SUCCESS,
            Read<Proto::SCEnterWordSpaceUpd>("msgWorld{msgObject{instanceID{nID:1}}} "
                                             "msgWorldSpace{msgObject{instanceID{nID:2} varPool{}}} "
                                             "msgPlayer{msgPlayer{" +
                                             player + " msgPackItems{} msgTask{} msgTaskActivity{}}}"));
        SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        CloseLoadingScreen();
        Run(0.5);
    }
    SocialPanel& OpenTalk() {
        SocialPanel::OpenTalk(9, "Wu");
        EXPECT_TRUE(app.RunUntil([] { return bool(SocialPanel::Find()); }));
        Run(0.5);
        return *SocialPanel::Find();
    }
    SceneObject& OpenAssistant() {
        UserPart<Assistant>().Open();
        EXPECT_TRUE(app.RunUntil(
            [] { return bool(UI::UIManager::Instance()->GetPanel("UI/AssistantPanel.prefab")); }));
        Run(0.5);
        return SidePanel::FindOpen()->Owner();
    }
    /// Writes secrets in the message to Wu, in the search for friends, in the assistant's panel and in
    /// toasts.
    void WriteSecrets() {
        SocialPanel& panel = OpenTalk();
        SetTextIn(*panel.talk->field, "secret draft");
        app.RunFrame(0.01);
        panel.Back();
        panel.friendsTab->SetIsOn(true);
        SetTextIn(*panel.friends->wanted, "secret search");
        app.RunFrame(0.01);
        SceneObject& assistant = OpenAssistant();
        UserPart<Assistant>().Ask("A secret?");
        SetTextIn(*assistant.Find("Row/Field"), "secret question");
        // Several toasts wait for their turn.
        for (int i = 0; i < 5; ++i) UI::Utils::ShowTips("secret " + engine::ToText(i));
        ASSERT_TRUE(app.RunUntil([] { return bool(engine::Scenes::Get().FindFirst<UI::Tips>()); }));
    }
    /// Returns all texts in the scene, visible or not.
    static Lines AllTexts() {
        Lines texts;
        for (const auto* text : engine::Scenes::Get().FindAll<engine::ui::TextGraphic>(true))
            texts.push_back(text->Text());
        for (const auto* field : engine::Scenes::Get().FindAll<engine::ui::InputField>(true))
            texts.push_back(field->Text());
        return texts;
    }

    static Proto::SCMsgFriendListRes FriendList() {
        return Read<Proto::SCMsgFriendListRes>(
            "msgList{arrFriends{nRoleID:9 strUserName:'Wu' strNote:'secret friend'}}");
    }
    static Proto::BizObject::QELChatRecordList TalkList() {
        return Read<Proto::BizObject::QELChatRecordList>(
            "recordList{unReadMsgCount:1 lastMsg{id:1 timestamp:1 type:EnumMessageType_Private "
            "contentType:EnumMessageContentType_Text fromRoleID:9 fromRoleName:'Wu' toUserRoleID:5 "
            "simpleText:'secret words'}}");
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IFriendService>();
    std::shared_ptr<World::Protocol::IMessageService> messages =
        Telvo::APPFramework::ServiceManager::Get<World::Protocol::IMessageService>();
};

TEST_F(SignOutTest, NextUserSeesNothingOfPreviousUser) {
    const auto containsSecret = Contains(HasSubstr("secret"));
    SignIn("Ann", 5);
    WriteSecrets();
    EXPECT_THAT(AllTexts(), containsSecret);
    UserPart<Assistant>().EnableWakeWord(true);
    UserPart<Guide>().Open();

    // Ann signs out. Her friends and messages, which the client had requested before, arrive only now.
    MetaEntrance::Login::OnLogout();
    library.Answer("world_get_friend_list", Success, FriendList());
    library.Answer("world_get_c2c_record_list", Success, TalkList());
    library.AnswerAll(Success);
    for (int i = 0; i < 60; ++i) {
        app.RunFrame(0.05);
        EXPECT_THAT(AllTexts(), Not(containsSecret));
    }
    EXPECT_FALSE(UI::UIManager::Instance()->GetPanel("UI/StatusBar.prefab"));

    SignIn("Bo", 6);
    EXPECT_FALSE(Assistant::IsWakeWordEnabled());
    OpenAssistant();
    EXPECT_THAT(AllTexts(), Not(containsSecret));

    // The list of conversations only says that there are none when the server has answered.
    SocialPanel& panel = OpenTalk();
    panel.Back();
    EXPECT_EQ(panel.talks->empty->Text(), "");
    library.Answer("world_get_c2c_record_list", Success, "");
    Run(0.5);
    EXPECT_EQ(panel.talks->empty->Text(), "talk_none");

    panel.friendsTab->SetIsOn(true);
    Run(0.5);
    EXPECT_THAT(AllTexts(), Not(containsSecret));
    EXPECT_EQ(UserPart<Talks>().UnreadCount(), 0);
}

TEST_F(SignOutTest, RingingCallIsRefusedAtSignOut) {
    SignIn("Ann", 5);
    library.SendEvent("world_set_phone_event_callback", 0,
                      Read<Rtc::Proto::SCMsgPhoneCallUpd>("msgSrcObjID{nID:9}"));
    EXPECT_EQ(UserPart<Calls>().CurrentState(), Calls::State::Ringing);
    TakeWorldCalls();

    MetaEntrance::Login::OnLogout();

    // Player 9 has called. The 0 means that the call isn't accepted, and the 2 that it's refused.
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_answer 9 0 2"));
}

}  // namespace Hotfix
