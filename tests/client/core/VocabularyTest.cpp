#include "client/core/AdaptorMgr.h"
#include "client/core/GlobalData.h"
#include "client/core/IMetaLogic.h"
#include "client/core/Message.h"
#include "client/core/SpaceConfig.h"
#include "tests/engine/scene/Recorder.h"

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::JsonData;
using testing::ElementsAre;
using testing::IsEmpty;

/// Counts the entries of a list macro, such as MESSAGE_CORE_EVENTS.
#define COUNT(...) +1

// --- Names and numbers that scripts of other developers use, so they must not change

TEST(Vocabulary, NoMessageNameIsMissing) {
    EXPECT_EQ(MESSAGE_TYPED_TOPICS(COUNT) MESSAGE_TOPICS(COUNT, COUNT), 116);
    EXPECT_EQ(MESSAGE_CORE_EVENTS(COUNT, COUNT), 95);
    EXPECT_EQ(MESSAGE_RPC_NAMES(COUNT, COUNT), 11);
}

TEST(Vocabulary, MessagesKeepTheirTexts) {
    EXPECT_STREQ(Message::Type::SyncObject.name, "NewSyncObject");
    EXPECT_STREQ(Message::Type::CloseMapPage, Message::Type::OnCloseMapPage);
    EXPECT_STREQ(Message::CoreEventType::PlayerAdd, "NewPlayerAdd");
    EXPECT_STREQ(Message::CoreEventType::ChannelMessageUpd, "ChannelMessageUpd_");
    // The misspelling is part of the name.
    EXPECT_STREQ(Message::CoreEventType::ReconnectSussess, "ReconnectSussess");
}

TEST(Vocabulary, NetworkEventsKeepTheirNumbers) {
    EXPECT_EQ(boost::mp11::mp_size<boost::describe::describe_enumerators<NetworkEvent>>::value, 49u);
    EXPECT_EQ(static_cast<int>(NetworkEvent::TaskListQELBase), 48);
    EXPECT_EQ(static_cast<int>(NetworkEvent::PlayerAdd), 34);
}

TEST(Vocabulary, ErrorCodeIsWrittenAsNameOrAsNumberIfUnknown) {
    EXPECT_EQ(NETWORK_ERROR_CODES(COUNT), 138);
    EXPECT_EQ(ToString(NetworkErrorCode(1087)), "VoiceUserBan");
    EXPECT_EQ(ToString(NetworkErrorCode(1300)), "1300");
}

// --- Core events, and the records of the session

/// Fixture with an application. `log` gets its warnings and errors.
using CoreTest = engine::test::SceneTest;

TEST_F(CoreTest, CoreEventIsPostedAtOnceUnderItsTopic) {
    engine::test::Lines heard;
    const auto note = [&](const engine::Message& message) {
        const auto event = message.payload.GetShared<Message::CoreEvent>();
        heard.push_back(message.topic + " " + event->type + " " + *event->data.Get<std::string>());
    };
    // The first listener throws. The others must hear the event all the same.
    app.bus.Subscribe(
        "NewCoreEvent", [](const engine::Message&) { throw std::runtime_error("no"); }, true);
    app.bus.Subscribe("NewCoreEvent", note, true);
    app.bus.Subscribe("NewInternalCoreEvent", note, true);

    GlobalData::SendCoreEvent(Message::CoreEventType::Logout, "", /*global=*/false);
    EXPECT_THAT(heard, ElementsAre("NewInternalCoreEvent Logout "));

    GlobalData::SendCoreEvent(Message::CoreEventType::EnterSpace, "x", /*global=*/true);
    EXPECT_THAT(heard, ElementsAre("NewInternalCoreEvent Logout ", "NewCoreEvent EnterSpace x"));
}

TEST_F(CoreTest, UserIsSignedInOnlyWithAccountAndNetwork) {
    GlobalData data;

    data.accountInfo->isLogin = true;
    EXPECT_FALSE(data.IsLogin());

    data.SetIsLogin(true);
    EXPECT_TRUE(data.isNetworkLogin);
    EXPECT_TRUE(data.IsLogin());

    data.accountInfo->isLogin = false;
    EXPECT_FALSE(data.IsLogin());
}

TEST_F(CoreTest, CurrentWorldIsOneRecordWhoseIdIsUpdated) {
    GlobalData data;
    const auto world = data.GetCurWorld();

    data.curWorldId = 7;

    EXPECT_EQ(data.GetCurWorld(), world);
    EXPECT_EQ(world->id, 7u);
}

TEST_F(CoreTest, CurrentTimeIsThatOfTheClock) {
    EXPECT_EQ(GlobalData().GetCurrentTime(), app.clock.UtcMilliseconds());
}

TEST_F(CoreTest, DefaultHostEndsItsStartupStepWithoutContinuing) {
    // IMetaLogic is the base class of hosts. This one overrides nothing.
    const auto host = engine::SceneObject::Create("Boot")->AddComponent<IMetaLogic>();

    bool hasContinued = false;
    const auto step = host->StartTask(host->OnComponentsInit([&] { hasContinued = true; }));
    EXPECT_TRUE(step.Running());
    app.RunFrame();
    EXPECT_FALSE(step.Running());
    EXPECT_FALSE(hasContinued);
}

TEST_F(CoreTest, DefaultHostLetsNetworkEventsPass) {
    const auto host = engine::SceneObject::Create("Boot")->AddComponent<IMetaLogic>();
    EXPECT_TRUE(host->OnNetworkEvent(NetworkEvent::LoginSuccess, {}));
}

// --- Adaptors

TEST(Adaptors, LastAdaptorOfAnInterfaceIsFoundUntilItIsUnregistered) {
    struct Pictures : Adaptor::IAdaptor {};
    struct Sounds : Adaptor::IAdaptor {};
    Adaptor::AdaptorMgr& adaptors = Adaptor::AdaptorMgr::Inst();
    EXPECT_EQ(&adaptors, &Adaptor::AdaptorMgr::Instance());

    // The second adaptor replaces the first one.
    const auto second = std::make_shared<Pictures>();
    adaptors.Register(typeid(Pictures), std::make_shared<Pictures>());
    adaptors.Register(typeid(Pictures), second);
    EXPECT_EQ(adaptors.Get<Pictures>(), second);

    // An adaptor that doesn't implement its interface isn't found.
    adaptors.Register(typeid(Sounds), second);
    EXPECT_EQ(adaptors.Get<Sounds>(), nullptr);

    adaptors.UnRegister(typeid(Pictures));
    EXPECT_EQ(adaptors.Get<Pictures>(), nullptr);
}

// --- The configuration of a space

TEST_F(CoreTest, EmptySpaceConfigurationHasDefaults) {
    SpaceConfig config;

    config.Init(JsonData::Parse("{}"));

    EXPECT_TRUE(config.emoji.show);
    EXPECT_TRUE(config.mainUIArea.left.show);
    EXPECT_TRUE(config.micphone.enable);
    EXPECT_FALSE(config.mainUIArea.miniMap.show);
    EXPECT_FALSE(config.radio.enable);
    EXPECT_FALSE(config.spaceMap.enable);
}

TEST_F(CoreTest, SpaceConfigurationChangesOnlyValidSettingsThatItNames) {
    SpaceConfig config;
    config.Init(JsonData::Parse("{}"));
    config.Init(JsonData::Parse(R"({"mainUIArea":{"miniMap":{"show":true},"left":{}},"trans":{"enable":true},
        "friend":{"show":false},"clickAvatar":{"enable":false},"photo":"broken",
        "loading":{"loadingType":"Normal","manualClose":true},"avatar":{"animationController":"dance"}})"));

    // "miniMap" counts only inside "mainUIArea", and there is no loading type "Sudden".
    config.Init(JsonData::Parse(
        R"({"miniMap":{"show":false},"emoji":{"show":false},"loading":{"loadingType":"Sudden"}})"));

    EXPECT_TRUE(config.mainUIArea.miniMap.show);
    EXPECT_FALSE(config.friend_.show);
    EXPECT_FALSE(config.clickAvatar.enable);
    EXPECT_FALSE(config.emoji.show);
    // These two have no valid value in the configuration.
    EXPECT_TRUE(config.mainUIArea.left.show);
    EXPECT_TRUE(config.photo.show);
    // The client doesn't read this setting.
    EXPECT_FALSE(config.trans.enable);
    EXPECT_EQ(config.loading.loadingType, SpaceConfig::LoadingType::Normal);
    EXPECT_TRUE(config.loading.manualClose);
    EXPECT_EQ(config.avatar.animationController, "dance");
    EXPECT_THAT(log, ElementsAre("The configuration of a space has the unknown loading type Sudden"));
}

}  // namespace
