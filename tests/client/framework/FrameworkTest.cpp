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

/// Number of services that the fetchers below have created.
int createdCount = 0;

template <typename Interface>
class Fetcher : public Core::CachedServiceFetcher<Interface> {
protected:
    std::shared_ptr<Interface> CreateService() override {
        ++createdCount;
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

/// Fixture without any registered services.
class FrameworkTest : public SceneTest {
protected:
    FrameworkTest() {
        ServiceManager::ClearService();
        tea::createdCount = 0;
    }
};

/// Returns the text of the exception that `call` throws, or "none".
template <typename Call>
std::string ErrorOf(Call&& call) {
    try {
        call();
    } catch (const std::exception& error) {
        return error.what();
    }
    return "none";
}

TEST_F(FrameworkTest, ServiceIsCreatedOnFirstUseAndKept) {
    ServiceManager::RegisterServiceByAssembly(Assembly::Of<tea::PotFetcher, tea::KeylessFetcher>("tea"));
    EXPECT_EQ(tea::createdCount, 0);
    const auto pot = ServiceManager::Get<tea::IPot>();
    EXPECT_EQ(pot, ServiceManager::Get<tea::IPot>());
    EXPECT_EQ(tea::createdCount, 1);

    // A fetcher without a key, here for ICup, isn't registered.
    std::shared_ptr<tea::ICup> cup;
    EXPECT_FALSE(ServiceManager::TryGet(cup));
    EXPECT_EQ(ErrorOf([] { ServiceManager::Get<tea::ICup>(); }), "IService tea.ICup not found.");
}

TEST_F(FrameworkTest, InvalidServiceFetcherIsRefusedWithReason) {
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

    // In the first case, the first fetcher was registered before the error, and the last one never.
    std::shared_ptr<tea::IPot> pot;
    std::shared_ptr<tea::ICup> cup;
    EXPECT_TRUE(ServiceManager::TryGet(pot));
    EXPECT_FALSE(ServiceManager::TryGet(cup));

    // A service must name its module.
    EXPECT_EQ(ErrorOf([] { APPFramework::Core::ServiceReferenceAttribute("", ""); }), "module");
}

class Kettle : public VR::Singleton2<Kettle> {};
class Stove : public VR::SingletonDontDestroy<Stove> {
public:
    void OnCreated() override { foundItself = Instance() == this; }
    bool foundItself = false;
};

TEST_F(FrameworkTest, SceneSingletonIsFoundOrCreated) {
    // An active component is preferred to an inactive one.
    const auto inactive = CreateInactive("inactive")->AddComponent<Kettle>();
    SceneObject* activeObject = SceneObject::Create("active");
    const auto active = activeObject->AddComponent<Kettle>();
    EXPECT_EQ(Kettle::Instance(), active);
    activeObject->Destroy();
    EXPECT_EQ(Kettle::Instance(), inactive);

    // Without any, Instance() creates one.
    inactive->Owner().Destroy();
    EXPECT_EQ(Kettle::Instance()->Owner().Name(), "(singleton) engine.test.Kettle");

    // Of the created ones, only a SingletonDontDestroy survives the next scene. It can already use Instance()
    // in its OnCreated().
    Stove* stove = Stove::Instance();
    EXPECT_TRUE(stove->foundItself);
    app.GetScenes().Open("next", JsonData::Object(), SceneMode::Single);
    EXPECT_FALSE(Kettle::IsInstanceValid());
    EXPECT_EQ(Stove::Instance(), stove);
}

TEST_F(FrameworkTest, LoomLimitsItsWorkersAndRunsTheirMainThreadCalls) {
    VR::Loom::Current();
    std::atomic<int> done{0}, errors{0}, running{0}, mostRunning{0};
    // Each worker logs its error at the very end. Count the errors too, so that this test's variables exist
    // until all workers have ended.
    const Logger::Sink sink = Logger::Shared().SetSink([&](Severity, std::string_view) { ++errors; });
    for (int i = 0; i < 20; ++i) {
        VR::Loom::RunAsync([&] {
            mostRunning = std::max(mostRunning.load(), ++running);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            --running;
            VR::Loom::QueueOnMainThread([&] { ++done; });
            throw std::runtime_error("ends only this one");
        });
    }
    while (done < 20 || errors < 20) app.RunFrame();
    Logger::Shared().SetSink(sink);
    EXPECT_LE(mostRunning, VR::Loom::maxThreads);
}

TEST_F(FrameworkTest, EventManagerRemovesOnlyItsOwnListeners) {
    APPFramework::Impl::EventManager manager;
    APPFramework::Impl::InternalEventManager other;
    Lines heard;
    const APPFramework::Protocol::MessageHandler handler = [&](const Message& m) {
        heard.push_back(m.payload.Empty() ? "-" : *m.payload.Get<std::string>());
    };
    manager.AddListener("tea", handler, true);
    // This doesn't remove the listener of `manager`.
    other.ClearAllMessage(true);

    // One message at once, and one with a text after 1.5 seconds.
    manager.SendMessage("tea");
    manager.SendMessageData("tea", "late", 1.5f);
    app.RunFrame(1);
    app.RunFrame(1);
    EXPECT_THAT(heard, ElementsAre("-", "late"));

    // After `manager` has removed its listener, nobody gets the next message.
    manager.ClearAllMessage(true);
    other.SendMessage("tea");
    EXPECT_EQ(heard.size(), 2u);
}

TEST_F(FrameworkTest, LogLinesHaveTimeAndTagAndObeyTheFilters) {
    Lines lines;
    const auto sink =
        Logger::Shared().SetSink([&](Severity, std::string_view line) { lines.emplace_back(line); });
    LoggerUtils::Log("hello", "Vask", LoggerUtils::red);
    // Only warnings and errors.
    LoggerUtils::SetFilterLogType(Severity::Warning);
    LoggerUtils::Log("filtered");
    LoggerUtils::LogWarning("plain");
    // Nothing at all.
    LoggerUtils::SetLogEnabled(false);
    LoggerUtils::LogError("off");
    // Everything again.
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

TEST_F(FrameworkTest, UnreadableNumberGivesDefaultAndIsLogged) {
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

    // Only "abc" and the missing text are logged. A missing JSON node just gives the default.
    ASSERT_EQ(log.size(), 2u);
    EXPECT_THAT(log[0], testing::EndsWith(": @WARNING ParseIntError:abc"));
}

TEST_F(FrameworkTest, RatioIsFormattedAsPercentageWithOneDecimal) {
    using APPFramework::Utility::Utils;
    const std::pair<float, const char*> cases[] = {
        {0.4567f, "45.7%"}, {1, "100.0%"}, {0, "0.0%"}, {-0.05f, "-5.0%"}, {0.001f, "0.1%"}};
    for (const auto& [ratio, text] : cases) EXPECT_EQ(Utils::TryParsePerCent(ratio), text);
}

}  // namespace engine::test
