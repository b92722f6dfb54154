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

#define COUNT(...) +1

// Scripts of other developers use these texts and numbers, so they must not change.

TEST(Vocabulary, Names) {
    EXPECT_EQ(MESSAGE_TYPED_TOPICS(COUNT) MESSAGE_TOPICS(COUNT, COUNT), 116);
    EXPECT_EQ(MESSAGE_CORE_EVENTS(COUNT, COUNT), 95);
    EXPECT_EQ(MESSAGE_RPC_NAMES(COUNT, COUNT), 11);
    EXPECT_STREQ(Message::Type::SyncObject.name, "NewSyncObject");
    EXPECT_STREQ(Message::Type::CloseMapPage, Message::Type::OnCloseMapPage);
    EXPECT_STREQ(Message::CoreEventType::PlayerAdd, "NewPlayerAdd");
    EXPECT_STREQ(Message::CoreEventType::ChannelMessageUpd, "ChannelMessageUpd_");
    EXPECT_STREQ(Message::CoreEventType::ReconnectSussess, "ReconnectSussess");
}

TEST(Vocabulary, EventsAndErrorCodes) {
    EXPECT_EQ(boost::mp11::mp_size<boost::describe::describe_enumerators<NetworkEvent>>::value, 49u);
    EXPECT_EQ(static_cast<int>(NetworkEvent::TaskListQELBase), 48);
    EXPECT_EQ(static_cast<int>(NetworkEvent::PlayerAdd), 34);
    EXPECT_EQ(NETWORK_ERROR_CODES(COUNT), 138);
    EXPECT_EQ(ToString(NetworkErrorCode(1087)), "VoiceUserBan");
    EXPECT_EQ(ToString(NetworkErrorCode(1300)), "1300");
}

using CoreTest = engine::test::SceneTest;

TEST_F(CoreTest, CoreEventsReachTheirTopicInsideTheCall) {
    engine::test::Lines heard;
    const auto note = [&](const engine::Message& message) {
        const auto event = message.payload.GetShared<Message::CoreEvent>();
        heard.push_back(message.topic + " " + event->type + " " + *event->data.Get<std::string>());
    };
    app.bus.Subscribe(
        "NewCoreEvent", [](const engine::Message&) { throw std::runtime_error("no"); }, true);
    app.bus.Subscribe("NewCoreEvent", note, true);
    app.bus.Subscribe("NewInternalCoreEvent", note, true);

    GlobalData::SendCoreEvent(Message::CoreEventType::Logout, "", false);
    EXPECT_THAT(heard, ElementsAre("NewInternalCoreEvent Logout "));
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterSpace, "x", true);
    EXPECT_THAT(heard, ElementsAre("NewInternalCoreEvent Logout ", "NewCoreEvent EnterSpace x"));
}

TEST_F(CoreTest, TheSessionsRecord) {
    GlobalData data;
    data.accountInfo->isLogin = true;
    EXPECT_FALSE(data.IsLogin());
    data.SetIsLogin(true);
    EXPECT_TRUE(data.isNetworkLogin && data.IsLogin());
    data.accountInfo->isLogin = false;
    EXPECT_FALSE(data.IsLogin());

    const auto world = data.GetCurWorld();
    data.curWorldId = 7;
    EXPECT_EQ(data.GetCurWorld(), world);
    EXPECT_EQ(world->id, 7u);

    EXPECT_EQ(data.GetCurrentTime(), app.clock.UtcMilliseconds());
}

TEST_F(CoreTest, AHostThatOverridesNothing) {
    const auto host = engine::SceneObject::Create("Boot")->AddComponent<IMetaLogic>();
    bool goOn = false;
    const auto hook = host->StartTask(host->OnComponentsInit([&] { goOn = true; }));
    EXPECT_TRUE(hook.Running());
    app.RunFrame();
    EXPECT_FALSE(hook.Running());
    EXPECT_FALSE(goOn);
    EXPECT_TRUE(host->OnNetworkEvent(NetworkEvent::LoginSuccess, {}));
}

TEST(Adaptors, ByTheInterfaceThatTheyServe) {
    struct Pictures : Adaptor::IAdaptor {};
    struct Sounds : Adaptor::IAdaptor {};
    Adaptor::AdaptorMgr& adaptors = Adaptor::AdaptorMgr::Inst();
    EXPECT_EQ(&adaptors, &Adaptor::AdaptorMgr::Instance());
    const auto second = std::make_shared<Pictures>();

    adaptors.Register(typeid(Pictures), std::make_shared<Pictures>());
    adaptors.Register(typeid(Pictures), second);
    adaptors.Register(typeid(Sounds), second);
    EXPECT_EQ(adaptors.Get<Pictures>(), second);
    EXPECT_EQ(adaptors.Get<Sounds>(), nullptr);
    adaptors.UnRegister(typeid(Pictures));
    EXPECT_EQ(adaptors.Get<Pictures>(), nullptr);
}

TEST_F(CoreTest, ASpacesConfigurationChangesOnlyWhatItNames) {
    SpaceConfig config;
    config.Init(JsonData::Parse("{}"));
    EXPECT_TRUE(config.emoji.show && config.mainUIArea.left.show && config.micphone.enable);
    EXPECT_FALSE(config.mainUIArea.miniMap.show || config.radio.enable || config.spaceMap.enable);

    config.Init(JsonData::Parse(R"({"mainUIArea":{"miniMap":{"show":true},"left":{}},"trans":{"enable":true},
        "friend":{"show":false},"clickAvatar":{"enable":false},"photo":"broken",
        "loading":{"loadingType":"Normal","manualClose":true},"avatar":{"animationController":"dance"}})"));
    config.Init(JsonData::Parse(
        R"({"miniMap":{"show":false},"emoji":{"show":false},"loading":{"loadingType":"Sudden"}})"));

    EXPECT_TRUE(config.mainUIArea.miniMap.show && config.mainUIArea.left.show && config.photo.show);
    EXPECT_FALSE(config.trans.enable || config.friend_.show || config.clickAvatar.enable ||
                 config.emoji.show);
    EXPECT_EQ(config.loading.loadingType, SpaceConfig::LoadingType::Normal);
    EXPECT_TRUE(config.loading.manualClose);
    EXPECT_EQ(config.avatar.animationController, "dance");
    EXPECT_THAT(log, ElementsAre("The configuration of a space has the unknown loading type Sudden"));
}

}  // namespace
