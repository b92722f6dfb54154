#include "client/framework/App.h"
#include "client/framework/Assembly.h"
#include "client/framework/EventManager.h"
#include "client/framework/JsonExtension.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/Loom.h"
#include "client/framework/Utils.h"
#include "engine/base/Errors.h"
#include "engine/base/Settings.h"
#include "tests/engine/scene/Recorder.h"

#include <thread>

namespace tea {

using namespace Telvo::APPFramework;

class IPot : public Protocol::IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Tea", "Pot"}; }
};
class ICup : public Protocol::IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Tea", "Cup"}; }
};
class INameless : public Protocol::IService {};

int made = 0;

template <typename Interface>
class Fetcher : public Core::CachedServiceFetcher<Interface> {
protected:
    std::shared_ptr<Interface> CreateService() override {
        ++made;
        return std::make_shared<Interface>();
    }
};
class PotFetcher : public Fetcher<IPot> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"TEA", "pot"}; }
};
class CupFetcher : public Fetcher<ICup> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"Tea", "Cup"}; }
};
class KeylessFetcher : public Fetcher<ICup> {};
class SaucerFetcher : public Fetcher<ICup> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"Tea", "Saucer"}; }
};
class NamelessFetcher : public Fetcher<INameless> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"Tea", "Nameless"}; }
};
class PlainFetcher : public Protocol::IServiceFetcher {
public:
    static Core::ServiceProviderAttribute Provider() { return {"Tea", "Plain"}; }
};

}  // namespace tea

namespace engine::test {

using namespace Telvo;
using APPFramework::Assembly;
using APPFramework::ServiceManager;
using APPFramework::Utility::LoggerUtils;
using testing::ElementsAre;

class FrameworkTest : public SceneTest {
protected:
    FrameworkTest() {
        ServiceManager::ClearService();
        tea::made = 0;
    }
};

template <typename Call>
std::string ErrorOf(Call&& call) {
    try {
        call();
    } catch (const std::exception& error) {
        return error.what();
    }
    return "none";
}

TEST_F(FrameworkTest, AServiceIsMadeOnFirstUseAndKept) {
    ServiceManager::RegisterServiceByAssembly(Assembly::Of<tea::PotFetcher, tea::KeylessFetcher>("tea"));
    EXPECT_EQ(tea::made, 0);
    const auto pot = ServiceManager::Get<tea::IPot>();
    EXPECT_EQ(pot, ServiceManager::Get<tea::IPot>());
    EXPECT_EQ(tea::made, 1);
    std::shared_ptr<tea::ICup> cup;
    EXPECT_FALSE(ServiceManager::TryGet(cup)) << "a fetcher without a key is never registered";
    EXPECT_EQ(ErrorOf([] { ServiceManager::Get<tea::ICup>(); }), "IService tea.ICup not found.");
}

TEST_F(FrameworkTest, RegistrationRefusesWhatDoesntFit) {
    const struct {
        Assembly assembly;
        const char* error;
    } cases[] = {
        {Assembly::Of<tea::PotFetcher, tea::PotFetcher, tea::CupFetcher>("twice"),
         "IService tea.IPot is already registered, please check ServiceProviderAttribute on tea.PotFetcher"},
        {Assembly::Of<tea::SaucerFetcher>("other"),
         "IService serviceFetcher provided does not match IService.Reference."},
        {Assembly::Of<tea::NamelessFetcher>("nameless"),
         "IService tea.INameless does not specify ServiceReferenceAttribute!"},
        {Assembly::Of<tea::PlainFetcher>("plain"),
         "IServiceFetcher tea.PlainFetcher has no generic argument for IService."},
    };
    for (const auto& [assembly, error] : cases) {
        EXPECT_EQ(ErrorOf([&] { ServiceManager::RegisterServiceByAssembly(assembly); }), error);
    }
    std::shared_ptr<tea::IPot> pot;
    std::shared_ptr<tea::ICup> cup;
    EXPECT_TRUE(ServiceManager::TryGet(pot)) << "what came before the error stays";
    EXPECT_FALSE(ServiceManager::TryGet(cup));
    EXPECT_EQ(ErrorOf([] { APPFramework::Core::ServiceReferenceAttribute("", ""); }), "module");
}

class Kettle : public VR::Singleton2<Kettle> {};
class Stove : public VR::SingletonDontDestroy<Stove> {
public:
    void OnCreated() override { own = Instance() == this; }
    bool own = false;
};

TEST_F(FrameworkTest, SceneSingletonsAreFoundOrMade) {
    const auto sleeping = CreateInactive("sleeping")->AddComponent<Kettle>();
    SceneObject* awake = SceneObject::Create("awake");
    const auto active = awake->AddComponent<Kettle>();
    EXPECT_EQ(Kettle::Instance(), active);
    awake->Destroy();
    EXPECT_EQ(Kettle::Instance(), sleeping);
    sleeping->Owner().Destroy();
    EXPECT_EQ(Kettle::Instance()->Owner().Name(), "(singleton) engine.test.Kettle");
    Stove* stove = Stove::Instance();
    EXPECT_TRUE(stove->own) << "it finds itself while it is created";
    app.GetScenes().Open("next", JsonData::Object(), SceneMode::Single);
    EXPECT_FALSE(Kettle::IsInstanceValid());
    EXPECT_EQ(Stove::Instance(), stove);
}

TEST_F(FrameworkTest, WorkersReachTheMainThreadThroughLoom) {
    VR::Loom::Current();
    std::atomic<int> done{0}, told{0}, atOnce{0}, most{0};
    // Each worker logs its error at the very end. Count the errors too, so that this test's variables exist
    // until all workers have ended.
    const Logger::Sink sink = Logger::Shared().SetSink([&](Severity, std::string_view) { ++told; });
    for (int i = 0; i < 20; ++i) {
        VR::Loom::RunAsync([&] {
            most = std::max(most.load(), ++atOnce);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            --atOnce;
            VR::Loom::QueueOnMainThread([&] { ++done; });
            throw std::runtime_error("ends only this one");
        });
    }
    while (done < 20 || told < 20) app.RunFrame();
    Logger::Shared().SetSink(sink);
    EXPECT_LE(most, VR::Loom::maxThreads);
}

TEST_F(FrameworkTest, EachEventManagerCancelsOnlyItsOwn) {
    APPFramework::Impl::EventManager manager;
    APPFramework::Impl::InternalEventManager other;
    Lines heard;
    const APPFramework::Protocol::MessageHandler handler = [&](const Message& m) {
        heard.push_back(m.payload.Empty() ? "-" : *m.payload.Get<std::string>());
    };
    manager.AddListener("tea", handler, true);
    other.ClearAllMessage(true);
    manager.SendMessage("tea");
    manager.SendMessageData("tea", "late", 1.5f);
    app.RunFrame(1);
    app.RunFrame(1);
    EXPECT_THAT(heard, ElementsAre("-", "late"));
    manager.ClearAllMessage(true);
    other.SendMessage("tea");
    EXPECT_EQ(heard.size(), 2u);
}

TEST_F(FrameworkTest, LogLinesCarryTimeAndTag) {
    Lines lines;
    const auto sink =
        Logger::Shared().SetSink([&](Severity, std::string_view line) { lines.emplace_back(line); });
    LoggerUtils::Log("hello", "Vask", LoggerUtils::red);
    LoggerUtils::SetFilterLogType(Severity::Warning);
    LoggerUtils::Log("filtered");
    LoggerUtils::LogWarning("plain");
    LoggerUtils::SetLogEnabled(false);
    LoggerUtils::LogError("off");
    LoggerUtils::SetLogEnabled(true);
    LoggerUtils::SetFilterLogType(Severity::Log);
    VR::DebugWrapper::Log();
    Logger::Shared().SetSink(sink);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_THAT(lines[0],
                testing::MatchesRegex("\\[..:..:..\\] <b><color=red>\\[Vask\\]</color></b>: hello"));
    EXPECT_THAT(lines[1], testing::MatchesRegex("\\[..:..:..\\]: plain"));
    EXPECT_EQ(lines[2], "[DebugWrapper] ");
}

TEST_F(FrameworkTest, LenientParsingTellsWhatItCouldntRead) {
    using APPFramework::Utility::Utils;
    EXPECT_EQ(Utils::TryParseInt(" 42 "), 42);
    EXPECT_EQ(Utils::TryParseIntDefault("abc", 7), 7);
    EXPECT_EQ(Utils::TryParseLong({}), 0);
    // Values that aren't text are converted to text first.
    const JsonData json = JsonData::Parse(R"({"id":"18446744073709551615","half":0.5})");
    EXPECT_EQ(Utils::TryParseUlong(json.GetValue("id")), UINT64_MAX);
    EXPECT_EQ(Utils::TryParseFloat(json.At("half")), 0.5f);
    EXPECT_EQ(Utils::TryParseInt(7u), 7);
    EXPECT_EQ(Utils::TryParseIntDefault(json.GetValue("absent"), 7), 7);
    ASSERT_EQ(log.size(), 2u);
    EXPECT_THAT(log[0], testing::EndsWith(": @WARNING ParseIntError:abc"));
    const std::pair<float, const char*> shares[] = {
        {0.4567f, "45.7%"}, {1, "100.0%"}, {0, "0.0%"}, {-0.05f, "-5.0%"}, {0.001f, "0.1%"}};
    for (const auto& [share, text] : shares) EXPECT_EQ(Utils::TryParsePerCent(share), text);
}

}  // namespace engine::test
