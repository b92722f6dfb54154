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

#include <atomic>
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
    EXPECT_EQ(ServiceManager::Get<tea::IPot>(), pot);
    EXPECT_EQ(tea::createdCount, 1);

    // A fetcher without a key, here for ICup, isn't registered.
    std::shared_ptr<tea::ICup> cup;
    EXPECT_FALSE(ServiceManager::TryGet(cup));
    EXPECT_EQ(ErrorOf([] { ServiceManager::Get<tea::ICup>(); }), "IService tea.ICup not found.");
}

TEST_F(FrameworkTest, InvalidServiceFetcherIsRefusedWithReason) {
    const struct {
        const char* what;
        Assembly assembly;
        const char* error;
    } cases[] = {
        {"another name than that of the service", Assembly::Of<tea::SaucerFetcher>("tea"),
         "IService serviceFetcher provided does not match IService.Reference."},
        {"a service without a name", Assembly::Of<tea::NamelessFetcher>("tea"),
         "IService tea.INameless does not specify ServiceReferenceAttribute!"},
        {"a fetcher that doesn't say for which service", Assembly::Of<tea::PlainFetcher>("tea"),
         "IServiceFetcher tea.PlainFetcher has no generic argument for IService."},
    };
    for (const auto& [what, assembly, error] : cases) {
        EXPECT_EQ(ErrorOf([&] { ServiceManager::RegisterServiceByAssembly(assembly); }), error) << what;
    }

    const std::string missingArgument = "module";
    EXPECT_EQ(ErrorOf([] { APPFramework::Core::ServiceReferenceAttribute("", ""); }), missingArgument);
}

TEST_F(FrameworkTest, SecondFetcherForAServiceEndsTheRegistration) {
    const Assembly assembly = Assembly::Of<tea::PotFetcher, tea::PotFetcher, tea::CupFetcher>("tea");
    EXPECT_EQ(
        ErrorOf([&] { ServiceManager::RegisterServiceByAssembly(assembly); }),
        "IService tea.IPot is already registered, please check ServiceProviderAttribute on tea.PotFetcher");

    std::shared_ptr<tea::IPot> pot;
    std::shared_ptr<tea::ICup> cup;
    EXPECT_TRUE(ServiceManager::TryGet(pot));
    EXPECT_FALSE(ServiceManager::TryGet(cup));
}

// --- Singletons in a scene

class Kettle : public VR::Singleton2<Kettle> {};
class Stove : public VR::SingletonDontDestroy<Stove> {
public:
    void OnCreated() override { foundItself = Instance() == this; }
    bool foundItself = false;
};

TEST_F(FrameworkTest, SingletonIsFoundOrCreated) {
    // An active component is preferred to an inactive one.
    const auto inactive = CreateInactive("inactive")->AddComponent<Kettle>();
    const auto active = SceneObject::Create("active")->AddComponent<Kettle>();
    EXPECT_EQ(Kettle::Instance(), active);
    active->Owner().Destroy();
    EXPECT_EQ(Kettle::Instance(), inactive);

    inactive->Owner().Destroy();
    EXPECT_EQ(Kettle::Instance()->Owner().Name(), "(singleton) engine.test.Kettle");
}

TEST_F(FrameworkTest, OnlySingletonDontDestroySurvivesTheNextScene) {
    Kettle::Instance();
    Stove* stove = Stove::Instance();
    EXPECT_TRUE(stove->foundItself);  // Instance() already works in OnCreated()
    app.GetScenes().Open("next", JsonData::Object(), SceneMode::Single);
    EXPECT_FALSE(Kettle::IsInstanceValid());
    EXPECT_EQ(Stove::Instance(), stove);
}

// --- Threads and messages

TEST_F(FrameworkTest, LoomLimitsItsWorkersAndContinuesAfterTheirErrors) {
    std::atomic<int> running{0}, loggedErrors{0};
    std::atomic<bool> wereTooMany{false};
    const Logger::Sink sink = Logger::Shared().SetSink([&](Severity, std::string_view) { ++loggedErrors; });
    int mainThreadCalls = 0;
    for (int i = 0; i < 20; ++i) {
        VR::Loom::RunAsync([&] {
            if (++running > VR::Loom::maxThreads) wereTooMany = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            --running;
            VR::Loom::QueueOnMainThread([&] { ++mainThreadCalls; });
            throw std::runtime_error("spilt");
        });
    }
    while (mainThreadCalls < 20 || loggedErrors < 20) app.RunFrame();
    Logger::Shared().SetSink(sink);
    EXPECT_FALSE(wereTooMany.load());
}

TEST_F(FrameworkTest, EventManagerRemovesOnlyItsOwnListeners) {
    APPFramework::Impl::EventManager manager;
    APPFramework::Impl::InternalEventManager otherManager;
    int calls = 0;
    const APPFramework::Protocol::MessageHandler listener = [&](const Message&) { ++calls; };
    manager.AddListener("tea", listener, /*immediate=*/true);

    otherManager.ClearAllMessage(/*immediate=*/true);
    otherManager.SendMessage("tea");
    EXPECT_EQ(calls, 1);

    manager.ClearAllMessage(/*immediate=*/true);
    otherManager.SendMessage("tea");
    EXPECT_EQ(calls, 1);
}

TEST_F(FrameworkTest, MessageArrivesWithItsTextAfterTheDelay) {
    APPFramework::Impl::EventManager manager;
    Lines texts;
    const APPFramework::Protocol::MessageHandler listener = [&](const Message& message) {
        texts.push_back(message.payload.Empty() ? "no text" : *message.payload.Get<std::string>());
    };
    manager.AddListener("tea", listener, /*immediate=*/true);
    manager.SendMessageData("tea", "green", /*delay=*/1.5f);
    manager.SendMessage("tea");
    app.RunFrame(1);
    EXPECT_THAT(texts, ElementsAre("no text"));
    app.RunFrame(1);
    EXPECT_THAT(texts, ElementsAre("no text", "green"));
}

// --- Log lines and numbers

TEST_F(FrameworkTest, LogLinesHaveTimeAndTagAndObeyTheFilters) {
    Lines lines;
    const Logger::Sink sink =
        Logger::Shared().SetSink([&](Severity, std::string_view line) { lines.emplace_back(line); });
    LoggerUtils::Log("hello", "Vask", LoggerUtils::red);

    LoggerUtils::SetFilterLogType(Severity::Warning);
    LoggerUtils::Log("dropped");
    LoggerUtils::LogWarning("warning");

    LoggerUtils::SetLogEnabled(false);
    LoggerUtils::LogError("dropped");

    LoggerUtils::SetLogEnabled(true);
    LoggerUtils::SetFilterLogType(Severity::Log);
    VR::DebugWrapper::Log();
    Logger::Shared().SetSink(sink);

    using testing::MatchesRegex;
    EXPECT_THAT(lines, ElementsAre(MatchesRegex("\\[..:..:..\\] <b><color=red>\\[Vask\\]</color></b>: hello"),
                                   MatchesRegex("\\[..:..:..\\]: warning"), "[DebugWrapper] "));
}

TEST_F(FrameworkTest, NumberIsReadFromTextJsonAndOtherNumbers) {
    using APPFramework::Utility::Utils;
    const JsonData json = JsonData::Parse(R"({"id":"18446744073709551615","half":0.5})");
    EXPECT_EQ(Utils::TryParseInt(" 42 "), 42);
    EXPECT_EQ(Utils::TryParseUlong(json.GetValue("id")), UINT64_MAX);
    EXPECT_EQ(Utils::TryParseFloat(json.At("half")), 0.5f);
    EXPECT_EQ(Utils::TryParseInt(7u), 7);
}

TEST_F(FrameworkTest, UnreadableNumberIsReplacedByTheFallback) {
    using APPFramework::Utility::Utils;
    const JsonData json = JsonData::Object();
    EXPECT_EQ(Utils::TryParseIntDefault(json.GetValue("missing"), /*fallback=*/7), 7);
    EXPECT_THAT(log, ElementsAre());

    // Only texts without a number are logged.
    EXPECT_EQ(Utils::TryParseIntDefault("abc", /*fallback=*/7), 7);
    const Utils::Text noText = std::nullopt;
    EXPECT_EQ(Utils::TryParseLong(noText), 0);
    EXPECT_THAT(log, ElementsAre(testing::EndsWith(": @WARNING ParseIntError:abc"), testing::_));
}

TEST_F(FrameworkTest, RatioIsFormattedAsPercentageWithOneDecimal) {
    using APPFramework::Utility::Utils;
    const std::pair<float, const char*> cases[] = {
        {0.4567f, "45.7%"}, {1, "100.0%"}, {0, "0.0%"}, {-0.05f, "-5.0%"}, {0.001f, "0.1%"}};
    for (const auto& [ratio, text] : cases) EXPECT_EQ(Utils::TryParsePerCent(ratio), text);
}

}  // namespace engine::test
