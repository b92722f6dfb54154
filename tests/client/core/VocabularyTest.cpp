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

/// Counts the entries of a list macro, such as MESSAGE_CORE_EVENTS.
#define COUNT(...) +1

// --- Names and numbers that scripts of other developers use, so they must not change

TEST(Vocabulary, NoNameIsMissing) {
    // Each macro is a list of names. COUNT replaces each name by "+1".
    EXPECT_EQ(MESSAGE_TYPED_TOPICS(COUNT) MESSAGE_TOPICS(COUNT, COUNT), 116);
    EXPECT_EQ(MESSAGE_CORE_EVENTS(COUNT, COUNT), 95);
    EXPECT_EQ(MESSAGE_RPC_NAMES(COUNT, COUNT), 11);
    EXPECT_EQ(NETWORK_ERROR_CODES(COUNT), 138);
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
    EXPECT_EQ(static_cast<int>(NetworkEvent::PlayerAdd), 34);
    EXPECT_EQ(static_cast<int>(NetworkEvent::TaskListQELBase), 48);

    constexpr size_t Count = boost::mp11::mp_size<boost::describe::describe_enumerators<NetworkEvent>>::value;
    EXPECT_EQ(Count, 49u);
}

TEST(Vocabulary, ErrorCodeIsWrittenAsNameOrAsNumberIfUnknown) {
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
    const auto throwError = [](const engine::Message&) { throw std::runtime_error("no"); };
    app.bus.Subscribe("NewCoreEvent", throwError, /*immediate=*/true);
    app.bus.Subscribe("NewCoreEvent", note, /*immediate=*/true);
    app.bus.Subscribe("NewInternalCoreEvent", note, /*immediate=*/true);

    GlobalData::SendCoreEvent(Message::CoreEventType::Logout, "", /*global=*/false);
    EXPECT_THAT(heard, ElementsAre("NewInternalCoreEvent Logout "));

    heard.clear();
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterSpace, "Plaza", /*global=*/true);
    EXPECT_THAT(heard, ElementsAre("NewCoreEvent EnterSpace Plaza"));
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

// IMetaLogic is the base class of hosts: an application derives from it to take part in the startup.

TEST_F(CoreTest, HostThatOverridesNothingDoesNotContinueTheStartup) {
    const auto host = engine::SceneObject::Create("Host")->AddComponent<IMetaLogic>();

    bool hasContinued = false;
    const auto step = host->StartTask(host->OnComponentsInit([&] { hasContinued = true; }));
    EXPECT_TRUE(step.Running());
    app.RunFrame();

    EXPECT_FALSE(step.Running());
    EXPECT_FALSE(hasContinued);
}

TEST_F(CoreTest, HostThatOverridesNothingLetsNetworkEventsPass) {
    const auto host = engine::SceneObject::Create("Host")->AddComponent<IMetaLogic>();

    const bool passes = host->OnNetworkEvent(NetworkEvent::LoginSuccess, {});

    EXPECT_TRUE(passes);
}

// --- Adaptors

TEST(Adaptors, LastAdaptorOfAnInterfaceIsFoundUntilItIsUnregistered) {
    struct Pictures : Adaptor::IAdaptor {};
    struct Sounds : Adaptor::IAdaptor {};
    Adaptor::AdaptorMgr& adaptors = Adaptor::AdaptorMgr::Inst();
    EXPECT_EQ(&adaptors, &Adaptor::AdaptorMgr::Instance());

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
    config.Init(JsonData::Parse(R"({
        "friend":{"show":false},
        "clickAvatar":{"enable":false},
        "mainUIArea":{"miniMap":{"show":true}},
        "loading":{"loadingType":"Normal","manualClose":true},
        "avatar":{"animationController":"dance"}})"));

    config.Init(JsonData::Parse(R"({
        "emoji":{"show":false},
        "photo":"broken",
        "mainUIArea":{"left":{}},
        "miniMap":{"show":false},
        "trans":{"enable":true},
        "loading":{"loadingType":"Sudden"}})"));

    // The second configuration leaves these out.
    EXPECT_FALSE(config.friend_.show);
    EXPECT_FALSE(config.clickAvatar.enable);
    EXPECT_TRUE(config.loading.manualClose);
    EXPECT_EQ(config.avatar.animationController, "dance");

    EXPECT_FALSE(config.emoji.show);
    // The others are invalid.
    EXPECT_TRUE(config.photo.show);
    EXPECT_TRUE(config.mainUIArea.left.show);
    EXPECT_TRUE(config.mainUIArea.miniMap.show);  // would have to be inside "mainUIArea"
    EXPECT_FALSE(config.trans.enable);            // can't be configured
    EXPECT_EQ(config.loading.loadingType, SpaceConfig::LoadingType::Normal);
    EXPECT_THAT(log, ElementsAre("The configuration of a space has the unknown loading type Sudden"));
}

}  // namespace
