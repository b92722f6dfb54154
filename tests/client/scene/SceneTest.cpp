#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"
#include "client/scene/Assembly.h"
#include "client/scene/SCLauncher.h"
#include "client/scene/registry/Paths.h"
#include "client/scene/registry/SCComponentLocalStorage.h"
#include "engine/net/HttpRequest.h"
#include "engine/script/ScriptModule.h"
#include "tests/client/entrance/login/LoginTest.h"

// Tests that load published components, such as a market stall, from the local server into a small scene.

namespace Telvo::Zuzi::QEL::SCSceneLoader {
namespace {

using engine::JsonData;
using engine::SceneObject;
using testing::ElementsAre;
using testing::HasSubstr;
using Lines = std::vector<std::string>;

std::filesystem::path Answers() {
    return std::filesystem::path(testing::TempDir()) / ("scene-" + std::to_string(getpid()));
}

class SceneTest : public Login::LoginTest {
protected:
    SceneTest()
        : LoginTest("phone", Login::LoginServices(),
                    {.contentFolder = BUILD_FOLDER "/content", .answersFolder = Answers()}) {
        RegisterSceneTypes();
        APPFramework::ServiceManager::RegisterServiceByAssembly(SceneServices());
        static const engine::ScriptModule& scripts = engine::ScriptModule::Load(
            engine::files::Read(BUILD_FOLDER "/content/config/Components/Telvo.Zuzi.QEL.SCScripts.dll"));
        EXPECT_EQ(scripts.Name(), "Telvo.Zuzi.QEL.SCScripts");
        service = APPFramework::ServiceManager::Get<Protocol::ISCSceneManagerService>();
        service->SceneLoadCompleteEvent +=
            [this](int32_t code, const std::string&) { ended.push_back(code); };
        Publish({{"market-stall", ""}, {"market-lantern", ""}});
    }
    ~SceneTest() override { service->UnLoadScene(); }

    /// Publishes these components on the server. Each pair is a component's id and its further members as
    /// JSON.
    static void Publish(const std::vector<std::pair<std::string, std::string>>& components) {
        Lines list;
        for (const auto& [id, facts] : components)
            list.push_back(R"({"id":")" + id + R"(","version":"1.0.0")" + facts + "}");
        engine::files::Write(Answers() / "components.json", "[" + engine::Join(list, ",") + "]");
    }
    static std::string Component(const std::string& id, const std::string& properties = "") {
        const std::string key = id == "market-lantern" ? "Lantern" : "Stall";
        return R"({"id":")" + id + R"(","version":"1.0.0","objectID":"of )" + id +
               R"(","type":"general","properties":[)" + properties +
               R"(],"assets":{"type":"addressables","key":"Market/)" + key +
               R"(.prefab","path":"{uri}/{platform}/catalog_sc.json"}})";
    }
    static std::string Stall(const std::string& title, float x) {
        return Component("market-stall",
                         R"({"type":"transform","position":{"x":)" + engine::ToText(x) +
                             R"(,"y":0,"z":0},"rotation":{"x":0,"y":90,"z":0},"scale":{"x":1,"y":1,"z":1}},)"
                             R"({"type":"script","class_name":"Market.Stall","library":"","params":[)"
                             R"({"var_name":"title","var_type":"string","var_value":")" +
                             title + R"("},{"var_name":"gone","var_type":"int","var_value":1}]})");
    }
    /// Loads a scene from its description. Returns the code with which the loading has ended.
    int32_t Load(const std::string& description) {
        service->UnLoadScene();
        service->SetHttpDelegate(&SCHttpProxy::Http);
        ended.clear();
        service->LoadScene(description);
        EXPECT_TRUE(Until([&] { return !ended.empty(); }));
        app->RunFrame();
        EXPECT_EQ(ended.size(), 1u);
        return ended.empty() ? 1 : ended.front();
    }
    int32_t LoadComponents(const Lines& components) {
        return Load(R"({"components":[)" + engine::Join(components, ",") + "]}");
    }
    /// Returns a line for each component: its name, its x position, and the text on its board if it has one.
    Lines Seen() const {
        Lines lines;
        const SceneObject& root = *service->GetComponentsRoot();
        for (size_t i = 0; i < root.ChildCount(); ++i) {
            const auto text = root.Child(i).GetComponentBelow<engine::ui::TextGraphic>();
            lines.push_back(root.Child(i).Name() + " " +
                            engine::ToText(root.Child(i).Transform().Position().x) +
                            (text ? " " + text->Text() : ""));
        }
        std::ranges::sort(lines);
        return lines;
    }
    /// Calls `order` with a callback. Returns the code that the callback gets.
    template <typename Order>
    int32_t AwaitAnswer(const Order& order) {
        std::optional<int32_t> answer;
        order([&](int32_t code, SceneObject*) { answer = code; });
        EXPECT_TRUE(Until([&] { return answer.has_value(); }));
        return answer.value_or(1);
    }

    std::shared_ptr<Protocol::ISCSceneManagerService> service;
    std::vector<int32_t> ended;
};

TEST_F(SceneTest, CanBeEditedAndSavedWhilePeopleStandThere) {
    ASSERT_EQ(LoadComponents({Stall("Tea", 2), Component("market-lantern")}), 0);
    EXPECT_THAT(Seen(), ElementsAre("Lantern 0", "Stall 2 Tea"));
    const std::string stall = service->GetComponentInstanceID("of market-stall");
    EXPECT_EQ(service->GetComponentID(stall), "market-stall");
    const engine::ScriptType* cinema = engine::ScriptModule::FindTypeAnywhere("Market.Cinema");
    EXPECT_EQ(cinema->Annotations().Find<SCComponentClassAttribute>()->ComponentType, SCComponentType::Video);
    EXPECT_EQ(cinema->FindMember("title")->annotations.Find<SCComponentParamAttribute>()->ParamType,
              SCParamType::Text);

    std::vector<float> progress;
    std::optional<int32_t> downloaded;
    service->DownloadComponent("market-stall", [&](int32_t code, float done) {
        progress.push_back(done);
        if (code != 1) downloaded = code;
    });
    EXPECT_TRUE(Until([&] { return downloaded.has_value(); }));
    EXPECT_EQ(downloaded, 0);
    EXPECT_EQ(progress.back(), 1);
    EXPECT_EQ(AwaitAnswer([&](auto answer) {
                  service->AddComponent("market-stall", SCTransform({5, 0, 0}, {}, engine::Vector3::One()),
                                        std::make_shared<SCExtraInfo>(SCExtraInfo{3, 4}), answer);
              }),
              0);
    EXPECT_EQ(AwaitAnswer([&](auto answer) { service->AddComponent("nothing", nullptr, answer); }), -1);
    const std::string added = service->GetComponentInstanceIDS().back();
    EXPECT_EQ(service->GetComponentItemType(added)->SubType, 4);

    service->UpdateComponentTransform(
        stall,
        std::make_shared<SCTransform>(engine::Vector3{-3, 0, 0}, engine::Vector3{}, engine::Vector3::One()));
    service->UpdateComponentTransform(stall, nullptr);
    const auto write = [&](const std::string& instance, const std::string& name, const SCValue& value) {
        return AwaitAnswer([&](auto answer) {
            service->UpdateComponentScriptValue(instance, "market.stall", name, value, answer);
        });
    };
    EXPECT_EQ(write(stall, "TITLE", std::string("Books")), 0);
    EXPECT_EQ(write(added, "title", std::string("Bread")), 0);
    EXPECT_EQ(write(added, "nothing", 1), -1);
    EXPECT_EQ(std::get<std::string>(service->GetComponentScriptValue(stall, "Market.Stall", "title")),
              "Books");

    const std::string lantern = service->GetComponentInstanceID("of market-lantern");
    EXPECT_EQ(AwaitAnswer(
                  [&](auto answer) { service->AddComponentScript(lantern, "Market.Sway", "", {}, answer); }),
              0);
    EXPECT_TRUE(service->IsComponentScriptExist(lantern, "market.sway"));
    for (const bool another : {true, false}) {
        service->DeleteComponentScript(lantern, "Market.Sway");
        EXPECT_EQ(service->IsComponentScriptExist(lantern, "market.sway"), another) << "its own came first";
    }
    service->GetComponent(lantern)->HostGo()->Destroy();
    EXPECT_EQ(AwaitAnswer(
                  [&](auto answer) { service->AddComponentScript(lantern, "Market.Sway", "", {}, answer); }),
              -1);
    service->DeleteComponent(lantern);
    const Lines seen = Seen();
    EXPECT_THAT(seen, ElementsAre("Stall -3 Books", "Stall 5 Bread"));

    const std::string saved = service->SaveScene();
    ASSERT_EQ(Load(saved), 0);
    EXPECT_EQ(Seen(), seen);
    EXPECT_FALSE(service->HasComponentUpdate());
}

TEST_F(SceneTest, ANewVersionKeepsPlacesAndValues) {
    std::string old = Stall("Tea", 2);
    old = engine::ReplaceAll(old, R"("version":"1.0.0")", R"("version":"0.9")");
    ASSERT_EQ(LoadComponents({old}), 0);
    EXPECT_TRUE(service->HasComponentUpdate());
    EXPECT_THAT(Seen(), ElementsAre("Stall 2 Tea"));
    const std::string saved = service->SaveScene();
    EXPECT_THAT(saved, AllOf(HasSubstr(R"("version":"1.0.0")"), HasSubstr("awning"),
                             testing::Not(HasSubstr("gone"))));
}

TEST_F(SceneTest, WhatCantBeHadIsLeftOutAndTheRestStands) {
    const std::string here = Stall("Tea", 2);
    EXPECT_EQ(Load("no JSON"), -1);
    EXPECT_EQ(Load("{}"), 0);
    Publish({{"market-stall", ""}, {"market-lantern", R"(,"disable":1)"}});
    EXPECT_EQ(LoadComponents({here, Component("market-lantern")}), 0);
    EXPECT_THAT(Seen(), ElementsAre("Stall 2 Tea"));
    EXPECT_THAT(service->SaveScene(), testing::Not(HasSubstr("market-lantern")));
    Publish({{"market-stall", ""}, {"market-lantern", R"(,"state":0)"}});
    EXPECT_EQ(LoadComponents({here, Component("market-lantern")}), 0);
    EXPECT_THAT(service->SaveScene(), HasSubstr("market-lantern"));

    Publish({{"market-stall", ""}, {"market-lantern", ""}, {"../evil", ""}});
    const std::string catalog = PathUtils::CatalogFilePath("market-lantern");
    engine::files::Remove(catalog);
    server.AddFault("/components/market-lantern/*", {.status = 500});
    EXPECT_EQ(LoadComponents({Component("unknown"), Component("../evil"), here, Component("market-lantern")}),
              -1);
    EXPECT_THAT(Seen(), ElementsAre("Stall 2 Tea"));
    server.ClearFaults();
    EXPECT_EQ(LoadComponents({here, Component("market-lantern")}), 0);
    EXPECT_EQ(Seen().size(), 2u);

    // A component that loads slowly doesn't delay the others, and is added afterwards. A damaged catalog is
    // downloaded again.
    engine::files::Write(catalog, engine::files::Read(catalog).substr(0, 50));
    server.AddFault("/components/market-lantern/*", {.times = 1, .late = std::chrono::seconds(1)});
    service->UnLoadScene();
    service->SetHttpDelegate(&SCHttpProxy::Http);
    ended.clear();
    service->LoadScene(R"({"components":[)" + Component("market-lantern") + "," + here + "]}");
    EXPECT_TRUE(Until([&] { return service->GetComponentsRoot() && Seen().size() == 1; }));
    EXPECT_THAT(ended, ElementsAre());
    EXPECT_TRUE(Until([&] { return !ended.empty(); }));
    EXPECT_THAT(ended, ElementsAre(0));
    EXPECT_EQ(Seen().size(), 2u);

    // A component that is on this device is placed even if its configuration can't be downloaded.
    for (const outside::Fault& fault : {outside::Fault{.status = 503}, outside::Fault{.silent = true}}) {
        server.AddFault("/components/market-lantern/*", fault);
        EXPECT_EQ(LoadComponents({here, Component("market-lantern")}), 0);
        EXPECT_EQ(Seen().size(), 2u);
        server.ClearFaults();
    }
    // If the same version is published at another address, the component is placed even if the catalog there
    // can't be downloaded.
    SCComponentLocalStorage::Instance().Add({"market-lantern", "https://elsewhere", false});
    server.AddFault("/components/market-lantern/*", {.status = 503});
    EXPECT_EQ(LoadComponents({here, Component("market-lantern")}), 0);
    EXPECT_EQ(Seen().size(), 2u);
    server.ClearFaults();

    // Leave the scene while it's still loading.
    service->LoadScene(R"({"components":[)" + here + "]}");
    service->UnLoadScene();
    Run(1);
    EXPECT_EQ(service->GetComponentsRoot(), nullptr);
    EXPECT_FALSE(engine::Scenes::Get().FindFirst<SCComponentObject>(true));
}

TEST_F(SceneTest, EveryOrderIsAnswered) {
    Publish({{"market-stall", ""}, {"a/b", ""}});
    ASSERT_EQ(Load("{}"), 0);
    EXPECT_EQ(AwaitAnswer([&](auto answer) { service->AddComponent("a/b", nullptr, answer); }), -1);
    EXPECT_EQ(AwaitAnswer([&](auto answer) {
                  service->AddComponent(SCComponentModel::ComponentType::General, "market-stall", {}, nullptr,
                                        nullptr, answer);
              }),
              -1);
    service->GetComponentsRoot()->Destroy();
    EXPECT_EQ(AwaitAnswer([&](auto answer) { service->AddComponent("market-stall", nullptr, answer); }), -1);
    ASSERT_EQ(Load("{}"), 0);
    std::optional<int32_t> downloaded;
    service->DownloadComponent("a/b", [&](int32_t code, float) { downloaded = code; });
    EXPECT_TRUE(Until([&] { return downloaded == -1; }));
    EXPECT_EQ(AwaitAnswer([&](auto answer) {
                  service->AddComponent(SCComponentModel::ComponentType::General, "market-stall", {},
                                        std::make_shared<SCAssetModel>(SCAssetModel::AssetType::Addressable,
                                                                       "Market/Stall.prefab", ""),
                                        nullptr, answer);
                  service->UnLoadScene();
              }),
              -1);

    const auto leaving =
        engine::HttpRequest::Send({.url = server.Url("/components/%2E/..+1/CMakeCache.txt")});
    EXPECT_EQ(leaving->Wait().status, 404);
}

TEST_F(SceneTest, EachEntryBuildsWhatTheServerSays) {
    MetaCore::NetworkManager& session =
        *SceneObject::Create("Session")->AddComponent<MetaCore::NetworkManager>();
    SceneObject* launcher = SceneObject::Create("Launcher");
    launcher->AddComponent<SCLauncher>();
    Lines posts;
    for (const char* topic :
         {"uploadSceneConfigMessage", "sceneLoadCompleteMessage", "sceneLoadCompleteWithErrorMessage"})
        app->bus.Subscribe(
            topic, [&](const engine::Message& message) { posts.push_back(message.topic); }, true);
    engine::files::Write(Answers() / "scenes/7.json", R"({"components":[)" + Stall("Tea", 2) + "]}");
    const auto enter = [&](uint64_t copy) {
        posts.clear();
        MetaCore::GlobalData::SendCoreEvent("EnterSpace", {}, true);
        // A space can have several copies. At the first entry, the id of the copy that the user is in arrives
        // only after the event "EnterSpace".
        Run(0.1);
        session.CurSpaceCopyId = copy;
        Until([&] { return !posts.empty(); });
        return posts.empty() ? "" : posts.back();
    };
    EXPECT_EQ(enter(7), "sceneLoadCompleteMessage");
    EXPECT_THAT(Seen(), ElementsAre("Stall 2 Tea"));
    session.CurSpaceCopyId = 8;
    EXPECT_EQ(enter(8), "sceneLoadCompleteMessage") << "it has no description";
    EXPECT_THAT(Seen(), ElementsAre());
    engine::files::Write(Answers() / "scenes/9.json", "{");
    session.CurSpaceCopyId = 9;
    EXPECT_EQ(enter(9), "sceneLoadCompleteWithErrorMessage");
    session.CurSpaceCopyId = 7;
    for (const char* place : {"/ostrel/api/v2/vr/client/scene/query", "/scenes/*",
                              "/ostrel/api/v2/vr/client/component/query", "/components/*"}) {
        service->UnLoadScene();
        for (const int status : {503, 429}) server.AddFault(place, {.times = 1, .status = status});
        EXPECT_EQ(enter(7), "sceneLoadCompleteMessage") << "the server was away for a moment";
        EXPECT_THAT(Seen(), ElementsAre("Stall 2 Tea"));
    }
    service->UnLoadScene();
    EXPECT_TRUE(engine::Catalog::ClearDownloads());
    for (const outside::Request& request : server.Requests()) {
        if (!request.path.ends_with("/Stall.prefab")) continue;
        server.AddFault(request.path, {.times = 1, .cutAfter = 10});
        break;
    }
    EXPECT_EQ(enter(7), "sceneLoadCompleteMessage") << "the line broke in the middle of a file";
    EXPECT_THAT(Seen(), ElementsAre("Stall 2 Tea"));
    service->UnLoadScene();
    EXPECT_TRUE(engine::Catalog::ClearDownloads());
    server.AddFault("/components/*", {.times = 1, .status = 404});
    EXPECT_EQ(enter(7), "sceneLoadCompleteWithErrorMessage") << "nobody waits for what isn't there";
    launcher->Destroy();
    EXPECT_EQ(service->GetComponentsRoot(), nullptr);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
