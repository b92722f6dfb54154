#include "client/facade/Assembly.h"
#include "client/facade/ClientManager.h"
#include "client/facade/GlobalData.h"
#include "client/facade/Interface.h"
#include "client/facade/NetworkSetting.h"
#include "client/facade/PlayerBinderFactory.h"
#include "client/facade/PlayerControls.h"
#include "client/facade/scripts/DeveloperTool.h"
#include "tests/client/core/objects/ObjectTest.h"

namespace Telvo::VR::Vask {

namespace Core = Zuzi::QEL::MetaCore;

using engine::SceneObject;

// Scripts of a space have classes of their own, in front of the client's classes with the same names.
using ScriptObject = NetworkObject;
using ClientObject = Core::NetworkObject;
using ScriptSetting = NetworkSetting;
using ClientSetting = Core::NetworkSetting;
using ScriptPlayer = NetworkPlayer;
using ClientPlayer = Core::NetworkPlayer;

/// Fixture in which the client's events are passed on to scripts. There's no local player.
class Facade : public Core::ObjectTest {
protected:
    Facade() {
        RegisterFacadeTypes();
        ClientManager::AddCompatibilityListener();
        AddScriptListener([this](const ClientManager::CoreEvent& event) {
            receivedTypes.push_back(event.type);
            lastData = event.data;
        });
    }
    ~Facade() override { ClientManager::RemoveCompatibilityListener(); }

    static void AddScriptListener(const std::function<void(const ClientManager::CoreEvent&)>& listener) {
        constexpr bool Immediately = true;
        engine::MessageBus::Get().Subscribe(
            ToString(Internal::Message::Type::InternalCoreEvent),
            [listener](const engine::Message& message) {
                listener(*message.payload.GetShared<ClientManager::CoreEvent>());
            },
            Immediately);
    }
    static void SendClientEvent(const std::string& type, const engine::Payload& data = {}) {
        Core::GlobalData::SendCoreEvent(type, data, /*global=*/false);
    }
    static void SendEnterSpace() { Core::GlobalData::SendCoreEvent("EnterSpace", {}, /*global=*/true); }
    /// Creates an object for scripts. The client doesn't know an object until it's activated for the first
    /// time.
    static ScriptObject& CreateInactiveObject(uint64_t staticId = 0) {
        SceneObject* object = SceneObject::Create("Thing");
        object->SetActive(false);
        const auto scriptObject = object->AddComponent<ScriptObject>();
        scriptObject->StaticId = staticId;
        return *scriptObject;
    }

    /// Creates a setting with these templates, and runs the frame in which it registers them at the client.
    void AddSettingAndRunFrame(const std::vector<engine::Asset<engine::Template>>& templates = {}) {
        SceneObject* object = SceneObject::Create("Setting");
        object->SetActive(false);
        object->AddComponent<ScriptSetting>()->ObjectPrefabs = templates;
        object->SetActive(true);
        app.RunFrame();
    }

    static constexpr int32_t DefaultSkin = 0;

    /// Types of the events that scripts have received, and the data of the last one.
    std::vector<std::string> receivedTypes;
    engine::Payload lastData;
};

// --- Events of the client

// Scripts use these numbers in place of the names.
TEST(FacadeNames, MessageTypesHaveKnownNumbers) {
    EXPECT_STREQ(ToString(static_cast<Internal::Message::Type>(71)), "OnBigWorldFirstTimeLoadFinished");
    EXPECT_EQ(static_cast<int>(Internal::Message::Type::AskForDealDownloadFailEnd), 93);
    EXPECT_EQ(static_cast<int>(Internal::Message::CoreEventType::PlayerAdd), 70);
    EXPECT_EQ(static_cast<int>(Internal::Message::CoreEventType::TaskListQELBase), 85);
}

TEST_F(Facade, ScriptsGetTheirOwnObjectForNewPlayer) {
    const auto clientPlayer = std::make_shared<ClientPlayer>(7);
    SendClientEvent("NewPlayerAdd", clientPlayer);
    EXPECT_THAT(receivedTypes, testing::ElementsAre("PlayerAdd"));
    const auto scriptPlayer = lastData.GetShared<ScriptPlayer>();
    ASSERT_TRUE(scriptPlayer);
    EXPECT_EQ(scriptPlayer->newNetworkPlayer, clientPlayer);
    EXPECT_EQ(scriptPlayer->NetworkId, 7u);
    EXPECT_FALSE(scriptPlayer->Avatar);
}

TEST_F(Facade, OtherEventsReachScriptsUnchangedUntilListenerIsRemoved) {
    const auto data = std::make_shared<std::string>("Ann");
    SendClientEvent("LoginSuccessed", data);
    EXPECT_EQ(lastData.GetShared<std::string>(), data);
    ClientManager::RemoveCompatibilityListener();
    SendClientEvent("Logout");
    EXPECT_THAT(receivedTypes, testing::ElementsAre("LoginSuccessed"));
}

TEST_F(Facade, SecondListenerGetsBothEventsIfFirstOneSendsAnother) {
    AddScriptListener([](const ClientManager::CoreEvent& event) {
        if (event.type == "Outer") SendClientEvent("Inner");
    });
    std::vector<std::string> receivedBySecond;
    AddScriptListener([&](const ClientManager::CoreEvent& event) { receivedBySecond.push_back(event.type); });
    SendClientEvent("Outer");
    EXPECT_THAT(receivedBySecond, testing::ElementsAre("Inner", "Outer"));
}

// --- Settings, which list the templates of a space's objects

/// Returns a template for an object with one component of this class for scripts.
engine::Asset<engine::Template> MakeTemplate(const std::string& component, int staticId) {
    const std::string json = R"({"name":"Thing","components":[{"type":"Telvo.VR.Vask.)" + component +
                             R"(","fields":{"StaticId":)" + std::to_string(staticId) + "}}]}";
    return engine::Asset<engine::Template>::Make(engine::JsonData::Parse(json), "");
}

TEST_F(Facade, SettingRegistersOnlyTemplatesOfNetworkedObjects) {
    const auto lamp = MakeTemplate("NetworkObject", /*staticId=*/41);
    const auto door = MakeTemplate("NetworkTransferNPC", /*staticId=*/43);
    const auto notNetworked =
        engine::Asset<engine::Template>::Make(engine::JsonData::Parse(R"({"name":"Stone"})"), "");
    AddSettingAndRunFrame({nullptr, notNetworked, lamp, door});
    const auto& registered = ClientSetting::Instance()->ObjectPrefabsDict;
    EXPECT_EQ(registered.size(), 2u);
    EXPECT_TRUE(registered.contains({41, DefaultSkin}));

    // An object from a template has a client object of the same kind.
    const auto clientObjects = engine::Instantiate(door->Root())->GetComponents<ClientObject>();
    ASSERT_EQ(clientObjects.size(), 1u);
    EXPECT_TRUE(dynamic_cast<Core::NetworkTransferNPC*>(clientObjects[0]));
}

TEST_F(Facade, SettingAddsClientObjectToInactiveObject) {
    const SceneObject& lamp = CreateInactiveObject(/*staticId=*/42).Owner();
    AddSettingAndRunFrame();
    EXPECT_FALSE(lamp.Active());
    const auto clientObject = lamp.GetComponent<ClientObject>();
    ASSERT_TRUE(clientObject);
    EXPECT_EQ(clientObject->StaticId, 42u);
}

TEST_F(Facade, GetAllPlayerFillsTheSameListWithNewObjects) {
    AddSettingAndRunFrame();
    const auto& players = ScriptSetting::Instance()->GetAllPlayer();
    EXPECT_TRUE(players.empty());

    ClientSetting::Instance()->AddPlayer(std::make_shared<ClientPlayer>(7));
    const auto player = ScriptSetting::Instance()->GetAllPlayer().at(0);
    EXPECT_NE(ScriptSetting::Instance()->GetAllPlayer().at(0), player);
    EXPECT_EQ(players.at(0)->NetworkId, 7u);
}

TEST_F(Facade, NewSpaceHasPlayersOfClientAndPoolOfInactiveObjects) {
    ClientSetting::Instance()->AddPlayer(std::make_shared<ClientPlayer>(7));
    app.RunFrame();
    SceneObject* activeObject = SceneObject::Create("Lamp");
    activeObject->AddComponent<ScriptObject>();
    CreateInactiveObject(/*staticId=*/43);
    SendEnterSpace();
    app.RunFrame();
    EXPECT_EQ(ScriptSetting::Instance()->GetAllPlayer().size(), 1u);
    EXPECT_TRUE(ClientSetting::Instance()->ObjectPool.contains({43, DefaultSkin}));
    EXPECT_TRUE(activeObject->Active());
}

// --- Single objects

TEST_F(Facade, ClientKnowsObjectFromItsFirstInteractionOn) {
    // Before that, the object can't move or get an owner.
    ScriptObject& object = CreateInactiveObject();
    object.SetPosition({1, 2, 3});
    object.TweenMove(/*minSecs=*/1, /*maxDistance=*/1);
    EXPECT_EQ(object.Position(), engine::Vector3());
    Core::NetworkErrorCode result{};
    object.SetOwner([&](Core::NetworkErrorCode code, const Core::Text&) { result = code; });
    EXPECT_EQ(result, Core::NetworkErrorCode::LocalError);
    EXPECT_FALSE(object.Twin());  // the client's object

    object.SendInteractionRequest("#hello");
    EXPECT_TRUE(object.Twin());
    EXPECT_THAT(TakePosted(), testing::ElementsAre(testing::HasSubstr("#hello")));
}

TEST_F(Facade, LinkingAgainPassesOnNewHookAndKeepsWhatTheClientHasSet) {
    const auto scriptObject = SceneObject::Create("Thing")->AddComponent<ScriptObject>();
    ClientObject& clientObject = *scriptObject->Twin();
    clientObject.Inited = true;
    clientObject.OnApplyScale = [](engine::Vector3) {};
    int moves = 0;
    scriptObject->OnApplyTransform = [&](engine::Vector3, engine::Quaternion) { ++moves; };
    clientObject.SetPosition({1, 2, 3});
    EXPECT_EQ(moves, 0);

    scriptObject->InitNewNetworkObject();
    EXPECT_TRUE(clientObject.Inited);
    EXPECT_TRUE(clientObject.OnApplyScale);
    clientObject.SetPosition({3, 2, 1});
    EXPECT_EQ(moves, 1);
}

// --- Other classes for scripts

TEST_F(Facade, PlayerControlsDoNothingWithoutPlayer) {
    SceneObject* object = SceneObject::Create("Thing");
    const auto camera = object->AddComponent<PlayerThirdCamera>();
    camera->SetDistance(3);
    EXPECT_EQ(camera->Distance(), 0);
    const auto joystick = object->AddComponent<PlayerJoystickController>();
    joystick->SetMoveAll();
    EXPECT_FALSE(joystick->NetAvatar());
    EXPECT_EQ(object->AddComponent<RtcClient>()->GetVoiceRange(), 0);
}

TEST_F(Facade, DeveloperToolsHaveTheirOwnChooseScene) {
    const engine::Component* ofClient = Zuzi::QEL::MetaEntrance::ChooseScene::Instance().Get();
    const engine::Component* ofTools = DeveloperTool::ChooseScene::Instance().Get();
    EXPECT_NE(ofTools, ofClient);
    EXPECT_EQ(ofTools, DeveloperTool::ChooseScene::Instance().Get());
}

TEST_F(Facade, OtherPlayerGetsTheComponentByWhichScriptsFindIt) {
    SceneObject* player = SceneObject::Create("Player");
    PlayerBinderFactory::AddOtherPlayerBinder(player, EnumPlatformType::VR);
    EXPECT_TRUE(player->GetComponent<::OtherPlayerBinder>());
}

TEST_F(Facade, ComponentsThatScenesContainAreRegistered) {
    for (const char* type : {"UIDragHandler", "UIPointerMoveHandle", "PlayerSetting"})
        EXPECT_TRUE(engine::ComponentType::Find(std::string("Telvo.VR.Vask.") + type)) << type;
}

TEST_F(Facade, EventsOfClientsAvatarReachScripts) {
    const auto avatar = SceneObject::Create("Ann")->AddComponent<NetworkAvatar>();
    std::vector<std::string> received;
    avatar->OnStartMove += [&] { received.push_back("start"); };
    avatar->OnStartMoveSpeed += [&](float speed) { received.push_back("speed " + engine::ToText(speed)); };
    avatar->OnStopMove += [&] { received.push_back("stop"); };
    avatar->OnBindSelf += [&] { received.push_back("bind"); };

    Core::NetworkAvatar& clientAvatar = *avatar->newNetworkAvatar;
    clientAvatar.OnStartMove.Raise();
    clientAvatar.OnStartMoveSpeed.Raise(3);
    clientAvatar.OnStopMove.Raise();
    clientAvatar.OnBindSelf.Raise();
    EXPECT_THAT(received, testing::ElementsAre("start", "speed 3", "stop", "bind"));
}

TEST_F(Facade, ClickOutsideWindowReachesScripts) {
    SceneObject* window = SceneObject::Create("Window");
    int clicks = 0;
    window->AddComponent<VaskBaseUI>()->onOutsideClick += [&] { ++clicks; };
    window->GetComponent<Zuzi::QEL::UI::Protocol::BaseUI>()->OutSideClick();
    EXPECT_EQ(clicks, 1);
}

TEST_F(Facade, ClickCallsFunctionOfClickHandler) {
    SceneObject* button = SceneObject::Create("Button");
    int clicks = 0;
    button->AddComponent<UIClickHandler>()->onClick = [&](engine::ui::PointerData&) { ++clicks; };

    engine::ui::PointerData data;
    engine::ui::Send<engine::ui::ClickHandler>(button, data);
    EXPECT_EQ(clicks, 1);
}

}  // namespace Telvo::VR::Vask
