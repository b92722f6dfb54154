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

/// Fixture for the classes that scripts of a space use. They stand in front of the client's own classes
/// (`Core`): each object of the scripts has a twin among the client's objects, which does the work. The
/// events of the client are passed on to scripts. There's no local player.
class Facade : public Core::ObjectTest {
protected:
    Facade() {
        RegisterFacadeTypes();
        ClientManager::AddCompatibilityListener();
        engine::MessageBus::Get().Subscribe(
            ToString(Internal::Message::Type::InternalCoreEvent),
            [this](const engine::Message& message) {
                const auto event = message.payload.GetShared<ClientManager::CoreEvent>();
                heard.push_back(event->type);
                last = event->data;
                if (onNextEvent) std::exchange(onNextEvent, nullptr)();
            },
            true);
    }
    ~Facade() override { ClientManager::RemoveCompatibilityListener(); }

    /// Types of the events that scripts have got, and the data of the last one.
    std::vector<std::string> heard;
    engine::Payload last;
    /// Called once, while the next event is delivered.
    std::function<void()> onNextEvent;
};

// --- Events of the client

// Scripts use these numbers in place of the names.
TEST(FacadeNames, MessageTypesHaveKnownNumbers) {
    EXPECT_STREQ(ToString(static_cast<Internal::Message::Type>(71)), "OnBigWorldFirstTimeLoadFinished");
    EXPECT_EQ(static_cast<int>(Internal::Message::Type::AskForDealDownloadFailEnd), 93);
    EXPECT_EQ(static_cast<int>(Internal::Message::CoreEventType::PlayerAdd), 70);
    EXPECT_EQ(static_cast<int>(Internal::Message::CoreEventType::TaskListQELBase), 85);
}

TEST_F(Facade, ArrivalOfPlayerBringsScriptsTheirOwnPlayerObject) {
    const auto corePlayer = std::make_shared<Core::NetworkPlayer>(7);
    Core::GlobalData::SendCoreEvent(Core::Message::CoreEventType::PlayerAdd, corePlayer, false);
    EXPECT_THAT(heard, testing::ElementsAre("PlayerAdd"));

    const auto player = last.GetShared<NetworkPlayer>();
    ASSERT_TRUE(player);
    EXPECT_EQ(player->newNetworkPlayer, corePlayer);
    EXPECT_EQ(player->NetworkId, 7u);
    EXPECT_FALSE(player->Avatar);  // the client's player has none either
}

TEST_F(Facade, OtherEventsArriveUnchangedUntilListenerIsRemoved) {
    const auto record = std::make_shared<std::string>("record");
    Core::GlobalData::SendCoreEvent("LoginSuccessed", record, false);
    EXPECT_EQ(last.GetShared<std::string>(), record);
    EXPECT_THAT(heard, testing::ElementsAre("LoginSuccessed"));

    ClientManager::RemoveCompatibilityListener();
    Core::GlobalData::SendCoreEvent("Logout", {}, false);
    EXPECT_EQ(heard.size(), 1u);
}

TEST_F(Facade, EventSentDuringAnotherReachesAllListeners) {
    std::vector<std::string> heardBySecond;
    engine::MessageBus::Get().Subscribe(
        ToString(Internal::Message::Type::InternalCoreEvent),
        [&](const engine::Message& message) {
            heardBySecond.push_back(message.payload.GetShared<ClientManager::CoreEvent>()->type);
        },
        true);

    // The first listener sends "Inner" while it handles "Outer". So the second one gets "Inner" first.
    onNextEvent = [] { Core::GlobalData::SendCoreEvent("Inner", {}, false); };
    Core::GlobalData::SendCoreEvent("Outer", {}, false);
    EXPECT_THAT(heardBySecond, testing::ElementsAre("Inner", "Outer"));
}

// --- Networked objects

TEST_F(Facade, TemplatesOfSettingGetTwins) {
    const auto makeTemplate = [](const char* json) {
        return engine::Asset<engine::Template>::Make(engine::JsonData::Parse(json), "");
    };
    const auto lamp = makeTemplate(
        R"({"name":"Lamp","components":[{"type":"Telvo.VR.Vask.NetworkObject","fields":{"StaticId":41}}]})");
    const auto door = makeTemplate(
        R"({"name":"Door","components":[{"type":"Telvo.VR.Vask.NetworkTransferNPC","fields":{"StaticId":43}}]})");
    const auto notNetworked = makeTemplate(R"({"name":"Plain"})");

    // A setting registers its templates in the first frame. It skips the first and the last of these.
    SceneObject* holder = SceneObject::Create("Setting");
    holder->SetActive(false);
    holder->AddComponent<NetworkSetting>()->ObjectPrefabs = {nullptr, lamp, door, notNetworked};
    holder->SetActive(true);
    app.RunFrame();
    EXPECT_TRUE(Core::NetworkSetting::Instance()->ObjectPrefabsDict.contains({41, 0}));

    // The twin of a NetworkTransferNPC is of the same kind.
    const auto twins = engine::Instantiate(door->Root())->GetComponents<Core::NetworkObject>();
    ASSERT_EQ(twins.size(), 1u);
    EXPECT_TRUE(dynamic_cast<Core::NetworkTransferNPC*>(twins[0]));
}

TEST_F(Facade, InactiveObjectGetsTwinAndStaysInactive) {
    SceneObject* sleeper = SceneObject::Create("Sleeper");
    sleeper->SetActive(false);
    sleeper->AddComponent<NetworkObject>()->StaticId = 42;

    SceneObject::Create("Setting")->AddComponent<NetworkSetting>();
    app.RunFrame();
    EXPECT_FALSE(sleeper->Active());
    const auto twin = sleeper->GetComponent<Core::NetworkObject>();
    ASSERT_TRUE(twin);
    EXPECT_EQ(twin->StaticId, 42u);
}

TEST_F(Facade, GetAllPlayerRenewsItsList) {
    const auto setting = SceneObject::Create("Setting")->AddComponent<NetworkSetting>();
    app.RunFrame();
    const auto& players = setting->GetAllPlayer();
    EXPECT_TRUE(players.empty());

    // Each call fills the same list with new objects.
    Core::NetworkSetting::Instance()->AddPlayer(std::make_shared<Core::NetworkPlayer>(9));
    const auto first = setting->GetAllPlayer().at(0);
    EXPECT_NE(setting->GetAllPlayer().at(0), first);
    EXPECT_EQ(players.at(0)->NetworkId, 9u);
}

TEST_F(Facade, EnteringSpaceUsesTheClientsExistingSetting) {
    // The client has created its own setting already, and knows a player.
    Core::NetworkSetting::Instance()->AddPlayer(std::make_shared<Core::NetworkPlayer>(9));
    app.RunFrame();
    SceneObject *lamp = SceneObject::Create("Lamp"), *sleeper = SceneObject::Create("Sleeper");
    lamp->AddComponent<NetworkObject>();
    sleeper->SetActive(false);
    sleeper->AddComponent<NetworkObject>()->StaticId = 43;

    // This event creates the scripts' setting.
    Core::GlobalData::SendCoreEvent("EnterSpace", {}, true);
    app.RunFrame();
    EXPECT_EQ(NetworkSetting::Instance()->GetAllPlayer().size(), 1u);

    // The active object stays in the scene. The inactive one is in the pool from which the client takes
    // objects.
    EXPECT_TRUE(lamp->Active());
    EXPECT_TRUE(Core::NetworkSetting::Instance()->ObjectPool.contains({43, 0}));
}

TEST_F(Facade, ObjectWithoutTwinGetsOneWithFirstInteraction) {
    // An object gets its twin when it's activated, so this one has none.
    SceneObject* object = SceneObject::Create("Alone");
    object->SetActive(false);
    const auto thing = object->AddComponent<NetworkObject>();

    // Movements do nothing, and a request for the ownership fails at once.
    thing->SetPosition({1, 2, 3});
    thing->TweenMove(1, 1);
    Core::NetworkErrorCode code{};
    thing->SetOwner([&](Core::NetworkErrorCode answer, const Core::Text&) { code = answer; });
    EXPECT_EQ(code, Core::NetworkErrorCode::LocalError);

    thing->SendInteractionRequest("#hello");
    EXPECT_TRUE(thing->Twin());
    EXPECT_THAT(TakePosted(), testing::ElementsAre(testing::HasSubstr("#hello")));
}

TEST_F(Facade, LinkingAgainKeepsWhatTheClientHasSet) {
    const auto thing = SceneObject::Create("Thing")->AddComponent<NetworkObject>();
    Core::NetworkObject& twin = *thing->Twin();
    twin.Inited = true;
    twin.OnApplyScale = [](engine::Vector3) {};

    // The twin doesn't know yet of a hook that a script sets now.
    int moves = 0;
    thing->OnApplyTransform = [&](engine::Vector3, engine::Quaternion) { ++moves; };
    twin.SetPosition({1, 2, 3});
    EXPECT_EQ(moves, 0);

    // Linking again copies that hook to the twin, and leaves the rest as it was.
    thing->InitNewNetworkObject();
    EXPECT_TRUE(twin.Inited);
    EXPECT_TRUE(twin.OnApplyScale);
    twin.SetPosition({3, 2, 1});
    EXPECT_EQ(moves, 1);
}

// --- Other classes for scripts

TEST_F(Facade, PlayerControlsDoNothingWithoutPlayer) {
    SceneObject* object = SceneObject::Create("Alone");
    const auto camera = object->AddComponent<PlayerThirdCamera>();
    camera->SetDistance(3);
    EXPECT_EQ(camera->Distance(), 0);

    const auto walk = object->AddComponent<PlayerJoystickController>();
    walk->SetMoveAll();
    EXPECT_FALSE(walk->NetAvatar());

    EXPECT_EQ(object->AddComponent<RtcClient>()->GetVoiceRange(), 0);
}

TEST_F(Facade, DeveloperToolsHaveTheirOwnChooseScene) {
    const auto clients = Zuzi::QEL::MetaEntrance::ChooseScene::Instance();
    const auto own = DeveloperTool::ChooseScene::Instance();
    EXPECT_NE(static_cast<engine::Component*>(own.Get()), clients.Get());
    EXPECT_EQ(own, DeveloperTool::ChooseScene::Instance());
}

TEST_F(Facade, OtherPlayerGetsTheScriptsBinder) {
    SceneObject* player = SceneObject::Create("Player");
    PlayerBinderFactory::AddOtherPlayerBinder(player, EnumPlatformType::VR);
    EXPECT_TRUE(player->GetComponent<::OtherPlayerBinder>());
}

TEST_F(Facade, ComponentsThatScenesContainAreRegistered) {
    for (const char* type : {"UIDragHandler", "UIPointerMoveHandle", "PlayerSetting"})
        EXPECT_TRUE(engine::ComponentType::Find(std::string("Telvo.VR.Vask.") + type)) << type;
}

// In the next two tests, scripts set their handlers after the object has been linked to its twin.

TEST_F(Facade, EventsOfTwinsReachHandlersThatAreSetLater) {
    SceneObject* figure = SceneObject::Create("Figure");
    const auto avatar = figure->AddComponent<NetworkAvatar>();
    const auto window = figure->AddComponent<VaskBaseUI>();
    std::vector<std::string> raised;
    avatar->OnStartMove += [&] { raised.push_back("starts"); };
    avatar->OnStartMoveSpeed += [&](float speed) { raised.push_back(engine::ToText(speed)); };
    avatar->OnStopMove += [&] { raised.push_back("stops"); };
    avatar->OnBindSelf += [&] { raised.push_back("own"); };
    window->onOutsideClick += [&] { raised.push_back("outside"); };

    avatar->newNetworkAvatar->OnStartMove.Raise();
    avatar->newNetworkAvatar->OnStartMoveSpeed.Raise(3);
    avatar->newNetworkAvatar->OnStopMove.Raise();
    avatar->newNetworkAvatar->OnBindSelf.Raise();
    figure->GetComponent<Zuzi::QEL::UI::Protocol::BaseUI>()->OutSideClick();
    EXPECT_THAT(raised, testing::ElementsAre("starts", "3", "stops", "own", "outside"));
}

TEST_F(Facade, ClickReachesHandlerThatIsSetLater) {
    SceneObject* button = SceneObject::Create("Button");
    const auto handler = button->AddComponent<UIClickHandler>();
    int clicks = 0;
    handler->onClick = [&](engine::ui::PointerData&) { ++clicks; };

    engine::ui::PointerData data;
    engine::ui::Send<engine::ui::ClickHandler>(button, data);
    EXPECT_EQ(clicks, 1);
}

}  // namespace Telvo::VR::Vask
