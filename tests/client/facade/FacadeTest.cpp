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
                if (then) std::exchange(then, nullptr)();
            },
            true);
    }
    ~Facade() override { ClientManager::RemoveCompatibilityListener(); }

    std::vector<std::string> heard;
    engine::Payload last;
    std::function<void()> then;
};

TEST(FacadeNames, KeepTheirNumbers) {
    EXPECT_STREQ(ToString(static_cast<Internal::Message::Type>(71)), "OnBigWorldFirstTimeLoadFinished");
    EXPECT_EQ(static_cast<int>(Internal::Message::Type::AskForDealDownloadFailEnd), 93);
    EXPECT_EQ(static_cast<int>(Internal::Message::CoreEventType::PlayerAdd), 70);
    EXPECT_EQ(static_cast<int>(Internal::Message::CoreEventType::TaskListQELBase), 85);
}

TEST_F(Facade, ScriptsHearOfPlayersWithTheirOwnHandles) {
    const auto core = std::make_shared<Core::NetworkPlayer>(7);
    Core::GlobalData::SendCoreEvent(Core::Message::CoreEventType::PlayerAdd, core, false);
    const auto player = last.GetShared<NetworkPlayer>();
    ASSERT_TRUE(player);
    EXPECT_EQ(player->newNetworkPlayer, core);
    EXPECT_EQ(player->NetworkId, 7u);
    EXPECT_FALSE(player->Avatar) << "it has none yet";

    const auto record = std::make_shared<std::string>("record");
    Core::GlobalData::SendCoreEvent("LoginSuccessed", record, false);
    EXPECT_EQ(last.GetShared<std::string>(), record);
    EXPECT_THAT(heard, testing::ElementsAre("PlayerAdd", "LoginSuccessed"));

    ClientManager::RemoveCompatibilityListener();
    Core::GlobalData::SendCoreEvent("Logout", {}, false);
    EXPECT_EQ(heard.size(), 2u);
}

TEST_F(Facade, AnEventWithinAnEventHidesNeither) {
    std::vector<std::string> second;
    engine::MessageBus::Get().Subscribe(
        ToString(Internal::Message::Type::InternalCoreEvent),
        [&](const engine::Message& message) {
            second.push_back(message.payload.GetShared<ClientManager::CoreEvent>()->type);
        },
        true);
    then = [] { Core::GlobalData::SendCoreEvent("Inner", {}, false); };
    Core::GlobalData::SendCoreEvent("Outer", {}, false);
    EXPECT_THAT(second, testing::ElementsAre("Inner", "Outer"));
}

TEST_F(Facade, TemplatesAndSleepingThingsReachTheSession) {
    auto lamp = engine::Asset<engine::Template>::Make(
        engine::JsonData::Parse(
            R"({"name":"Lamp","components":[{"type":"Telvo.VR.Vask.NetworkObject","fields":{"StaticId":41}}]})"),
        "");
    auto door = engine::Asset<engine::Template>::Make(
        engine::JsonData::Parse(
            R"({"name":"Door","components":[{"type":"Telvo.VR.Vask.NetworkTransferNPC","fields":{"StaticId":43}}]})"),
        "");
    auto plain = engine::Asset<engine::Template>::Make(engine::JsonData::Parse(R"({"name":"Plain"})"), "");
    SceneObject* sleeper = SceneObject::Create("Sleeper");
    sleeper->SetActive(false);
    sleeper->AddComponent<NetworkObject>()->StaticId = 42;

    SceneObject* holder = SceneObject::Create("Setting");
    holder->SetActive(false);
    const auto setting = holder->AddComponent<NetworkSetting>();
    setting->ObjectPrefabs = {nullptr, lamp, door, plain};
    holder->SetActive(true);
    app.RunFrame();
    EXPECT_TRUE(Core::NetworkSetting::Instance()->ObjectPrefabsDict.contains({41, 0}));
    const auto twins = engine::Instantiate(door->Root())->GetComponents<Core::NetworkObject>();
    ASSERT_EQ(twins.size(), 1u);
    EXPECT_TRUE(dynamic_cast<Core::NetworkTransferNPC*>(twins[0]));
    EXPECT_FALSE(sleeper->Active());
    const auto twin = sleeper->GetComponent<Core::NetworkObject>();
    ASSERT_TRUE(twin);
    EXPECT_EQ(twin->StaticId, 42u);

    const auto& players = setting->GetAllPlayer();
    EXPECT_TRUE(players.empty());
    Core::NetworkSetting::Instance()->AddPlayer(std::make_shared<Core::NetworkPlayer>(9));
    const auto first = setting->GetAllPlayer().at(0);
    EXPECT_NE(setting->GetAllPlayer().at(0), first);
    EXPECT_EQ(players.at(0)->NetworkId, 9u);
}

TEST_F(Facade, ItWorksWithTheRegistryThatTheSessionHas) {
    Core::NetworkSetting::Instance()->AddPlayer(std::make_shared<Core::NetworkPlayer>(9));
    app.RunFrame();
    SceneObject *lamp = SceneObject::Create("Lamp"), *sleeper = SceneObject::Create("Sleeper");
    lamp->AddComponent<NetworkObject>();
    sleeper->SetActive(false);
    sleeper->AddComponent<NetworkObject>()->StaticId = 43;
    Core::GlobalData::SendCoreEvent("EnterSpace", {}, true);
    app.RunFrame();
    EXPECT_EQ(NetworkSetting::Instance()->GetAllPlayer().size(), 1u);
    EXPECT_TRUE(lamp->Active()) << "the world has put it there";
    EXPECT_TRUE(Core::NetworkSetting::Instance()->ObjectPool.contains({43, 0})) << "the world may use it";
}

TEST_F(Facade, WithoutATwinNothingHappens) {
    SceneObject* object = SceneObject::Create("Alone");
    object->SetActive(false);
    const auto thing = object->AddComponent<NetworkObject>();
    thing->SetPosition({1, 2, 3});
    thing->TweenMove(1, 1);
    Core::NetworkErrorCode code{};
    thing->SetOwner([&](Core::NetworkErrorCode answer, const Core::Text&) { code = answer; });
    EXPECT_EQ(code, Core::NetworkErrorCode::LocalError);
    thing->SendInteractionRequest("#hello");
    EXPECT_TRUE(thing->Twin());
    EXPECT_THAT(TakePosted(), testing::ElementsAre(testing::HasSubstr("#hello")));

    object->SetActive(true);
    const auto view = object->AddComponent<PlayerThirdCamera>();
    view->SetDistance(3);
    EXPECT_EQ(view->Distance(), 0);
    const auto walk = object->AddComponent<PlayerJoystickController>();
    walk->SetMoveAll();
    EXPECT_FALSE(walk->NetAvatar());
    EXPECT_EQ(object->AddComponent<RtcClient>()->GetVoiceRange(), 0);
}

TEST_F(Facade, LinkingAgainLeavesTheSessionsWorkAlone) {
    const auto thing = SceneObject::Create("Thing")->AddComponent<NetworkObject>();
    Core::NetworkObject& twin = *thing->Twin();
    twin.Inited = true;
    twin.OnApplyScale = [](engine::Vector3) {};
    int moves = 0;
    thing->OnApplyTransform = [&](engine::Vector3, engine::Quaternion) { ++moves; };
    twin.SetPosition({1, 2, 3});
    EXPECT_EQ(moves, 0);
    thing->InitNewNetworkObject();
    EXPECT_TRUE(twin.Inited);
    EXPECT_TRUE(twin.OnApplyScale);
    twin.SetPosition({3, 2, 1});
    EXPECT_EQ(moves, 1);
}

TEST_F(Facade, ScriptsHaveKindsOfTheirOwn) {
    const auto clients = Zuzi::QEL::MetaEntrance::ChooseScene::Instance();
    const auto own = DeveloperTool::ChooseScene::Instance();
    EXPECT_NE(static_cast<engine::Component*>(own.Get()), clients.Get());
    EXPECT_EQ(own, DeveloperTool::ChooseScene::Instance());
    SceneObject* player = SceneObject::Create("Player");
    PlayerBinderFactory::AddOtherPlayerBinder(player, EnumPlatformType::VR);
    EXPECT_TRUE(player->GetComponent<::OtherPlayerBinder>());
}

TEST_F(Facade, ScenesPlaceWhatScriptsListenTo) {
    for (const char* type : {"UIDragHandler", "UIPointerMoveHandle", "PlayerSetting"})
        EXPECT_TRUE(engine::ComponentType::Find(std::string("Telvo.VR.Vask.") + type)) << type;
}

TEST_F(Facade, EventsReachHandlersThatAreSetLater) {
    SceneObject* figure = SceneObject::Create("Figure");
    const auto avatar = figure->AddComponent<NetworkAvatar>();
    const auto window = figure->AddComponent<VaskBaseUI>();
    std::vector<std::string> told;
    avatar->OnStartMove += [&] { told.push_back("starts"); };
    avatar->OnStartMoveSpeed += [&](float speed) { told.push_back(engine::ToText(speed)); };
    avatar->OnStopMove += [&] { told.push_back("stops"); };
    avatar->OnBindSelf += [&] { told.push_back("own"); };
    window->onOutsideClick += [&] { told.push_back("outside"); };
    avatar->newNetworkAvatar->OnStartMove.Raise();
    avatar->newNetworkAvatar->OnStartMoveSpeed.Raise(3);
    avatar->newNetworkAvatar->OnStopMove.Raise();
    avatar->newNetworkAvatar->OnBindSelf.Raise();
    figure->GetComponent<Zuzi::QEL::UI::Protocol::BaseUI>()->OutSideClick();
    EXPECT_THAT(told, testing::ElementsAre("starts", "3", "stops", "own", "outside"));

    SceneObject* button = SceneObject::Create("Button");
    const auto handler = button->AddComponent<UIClickHandler>();
    int clicks = 0;
    handler->onClick = [&](engine::ui::PointerData&) { ++clicks; };
    engine::ui::PointerData data;
    engine::ui::Send<engine::ui::ClickHandler>(button, data);
    EXPECT_EQ(clicks, 1);
}

}  // namespace Telvo::VR::Vask
