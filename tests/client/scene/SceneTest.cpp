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

/// Returns the folder with the answers of the local server.
std::filesystem::path AnswersFolder() {
    return std::filesystem::path(testing::TempDir()) / ("scene-" + std::to_string(getpid()));
}

/// Fixture with a service that loads scenes. Two components are published on the local server: a market stall
/// and a lantern. Neither is on this device yet, and no scene is loaded.
class SceneTest : public Login::LoginTest {
protected:
    SceneTest()
        : LoginTest("phone", Login::LoginServices(),
                    {.contentFolder = BUILD_FOLDER "/content", .answersFolder = AnswersFolder()}) {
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
    /// JSON, such as `"state":0`.
    static void Publish(const std::vector<std::pair<std::string, std::string>>& components) {
        Lines list;
        for (const auto& [id, members] : components)
            list.push_back(R"({"id":")" + id + R"(","version":"1.0.0")" + (members.empty() ? "" : ",") +
                           members + "}");
        engine::files::Write(AnswersFolder() / "components.json", "[" + engine::Join(list, ",") + "]");
    }
    /// Returns the description of a component in a scene. Its object id is "of ID".
    static std::string DescribeComponent(const std::string& id, const std::string& properties = "") {
        const std::string key = id == "market-lantern" ? "Lantern" : "Stall";
        return R"({"id":")" + id + R"(","version":"1.0.0","objectID":"of )" + id +
               R"(","type":"general","properties":[)" + properties +
               R"(],"assets":{"type":"addressables","key":"Market/)" + key +
               R"(.prefab","path":"{uri}/{platform}/catalog_sc.json"}})";
    }
    static std::string DescribeLantern() { return DescribeComponent("market-lantern"); }
    /// Returns the description of a stall with this title on its board. The parameter "oldParameter" of its
    /// script doesn't exist any more.
    static std::string DescribeStall(const std::string& title, float x) {
        return DescribeComponent(
            "market-stall",
            R"({"type":"transform","position":{"x":)" + engine::ToText(x) +
                R"(,"y":0,"z":0},"rotation":{"x":0,"y":90,"z":0},"scale":{"x":1,"y":1,"z":1}},)"
                R"({"type":"script","class_name":"Market.Stall","library":"","params":[)"
                R"({"var_name":"title","var_type":"string","var_value":")" +
                title + R"("},{"var_name":"oldParameter","var_type":"int","var_value":1}]})");
    }
    void StartLoading(const std::string& description) {
        service->UnLoadScene();
        service->SetHttpDelegate(&SCHttpProxy::Http);
        ended.clear();
        service->LoadScene(description);
    }
    /// Loads a scene from its description. Returns the code with which the loading has ended.
    int32_t Load(const std::string& description) {
        StartLoading(description);
        EXPECT_TRUE(Until([&] { return !ended.empty(); }));
        app->RunFrame();
        EXPECT_EQ(ended.size(), 1u);
        return ended.empty() ? 1 : ended.front();
    }
    int32_t LoadComponents(const Lines& components) { return Load(DescribeScene(components)); }
    static std::string DescribeScene(const Lines& components) {
        return R"({"components":[)" + engine::Join(components, ",") + "]}";
    }
    /// Returns a line for each component, such as "Stall at 2: Tea". It has the component's name, its x
    /// position, and the text on its board if there is one.
    Lines ReadScene() const {
        Lines lines;
        const SceneObject& root = *service->GetComponentsRoot();
        for (size_t i = 0; i < root.ChildCount(); ++i) {
            const auto text = root.Child(i).GetComponentBelow<engine::ui::TextGraphic>();
            lines.push_back(root.Child(i).Name() + " at " +
                            engine::ToText(root.Child(i).Transform().Position().x) +
                            (text ? ": " + text->Text() : ""));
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
    /// Adds a published component to the scene.
    int32_t AddComponent(const std::string& id) {
        return AwaitAnswer([&](const auto& answer) { service->AddComponent(id, nullptr, answer); });
    }

    /// The codes with which requests to the service end.
    static constexpr int32_t Success = 0, Failure = -1;

    std::shared_ptr<Protocol::ISCSceneManagerService> service;
    /// The codes with which loads have ended.
    std::vector<int32_t> ended;
};

// --- Editing a scene

TEST_F(SceneTest, ScriptsTellTheEditorTheirTypes) {
    const engine::ScriptType* cinema = engine::ScriptModule::FindTypeAnywhere("Market.Cinema");

    EXPECT_EQ(cinema->Annotations().Find<SCComponentClassAttribute>()->ComponentType, SCComponentType::Video);
    EXPECT_EQ(cinema->FindMember("title")->annotations.Find<SCComponentParamAttribute>()->ParamType,
              SCParamType::Text);
}

TEST_F(SceneTest, EditedSceneIsTheSameAfterSavingAndLoading) {
    ASSERT_EQ(LoadComponents({DescribeStall("Tea", 2), DescribeLantern()}), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Lantern at 0", "Stall at 2: Tea"));
    const std::string stall = service->GetComponentInstanceID("of market-stall"),
                      lantern = service->GetComponentInstanceID("of market-lantern");
    EXPECT_EQ(service->GetComponentID(stall), "market-stall");

    // Add a second stall.
    const auto transformAt = [](float x) { return SCTransform({x, 0, 0}, {}, engine::Vector3::One()); };
    const auto itemTypes = std::make_shared<SCExtraInfo>(SCExtraInfo{.ItemType = 3, .SubType = 4});
    EXPECT_EQ(AwaitAnswer([&](const auto& answer) {
                  service->AddComponent("market-stall", transformAt(5), itemTypes, answer);
              }),
              Success);
    const std::string added = service->GetComponentInstanceIDS().back();
    EXPECT_EQ(service->GetComponentItemType(added)->SubType, 4);

    // Move the first stall. Without a transform, it stays where it is.
    service->UpdateComponentTransform(stall, std::make_shared<SCTransform>(transformAt(-3)));
    service->UpdateComponentTransform(stall, nullptr);

    // Change the titles. The names of scripts and values are found without regard to case.
    const auto setValue = [&](const std::string& instance, const std::string& name, const SCValue& value) {
        return AwaitAnswer([&](const auto& answer) {
            service->UpdateComponentScriptValue(instance, "market.stall", name, value, answer);
        });
    };
    EXPECT_EQ(setValue(stall, "TITLE", std::string("Books")), Success);
    EXPECT_EQ(setValue(added, "title", std::string("Bread")), Success);
    EXPECT_EQ(setValue(added, "missing", 1), Failure);
    EXPECT_EQ(std::get<std::string>(service->GetComponentScriptValue(stall, "Market.Stall", "title")),
              "Books");

    // Add a script to the lantern, which has such a script already. Each deletion removes one of the two.
    const auto addLanternScript = [&] {
        return AwaitAnswer(
            [&](const auto& answer) { service->AddComponentScript(lantern, "Market.Sway", "", {}, answer); });
    };
    EXPECT_EQ(addLanternScript(), Success);
    service->DeleteComponentScript(lantern, "Market.Sway");
    EXPECT_TRUE(service->IsComponentScriptExist(lantern, "market.sway"));
    service->DeleteComponentScript(lantern, "Market.Sway");
    EXPECT_FALSE(service->IsComponentScriptExist(lantern, "market.sway"));

    // Delete the lantern, whose object has been destroyed already.
    service->GetComponent(lantern)->HostGo()->Destroy();
    EXPECT_EQ(addLanternScript(), Failure);
    service->DeleteComponent(lantern);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at -3: Books", "Stall at 5: Bread"));

    const std::string saved = service->SaveScene();
    ASSERT_EQ(Load(saved), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at -3: Books", "Stall at 5: Bread"));
    EXPECT_FALSE(service->HasComponentUpdate());
}

TEST_F(SceneTest, DownloadReportsItsProgressUntilTheEnd) {
    // The id of one of the published components is no folder name.
    Publish({{"market-stall", ""}, {"a/b", ""}});
    ASSERT_EQ(LoadComponents({DescribeStall("Tea", 2)}), Success);
    constexpr int32_t Running = 1;
    std::vector<float> progress;
    std::optional<int32_t> endCode;
    const auto onProgress = [&](int32_t code, float done) {
        progress.push_back(done);
        if (code != Running) endCode = code;
    };
    service->DownloadComponent("market-stall", onProgress);
    EXPECT_TRUE(Until([&] { return endCode.has_value(); }));
    EXPECT_EQ(endCode, Success);
    EXPECT_EQ(progress.back(), 1);

    endCode.reset();
    service->DownloadComponent("a/b", onProgress);
    EXPECT_TRUE(Until([&] { return endCode.has_value(); }));
    EXPECT_EQ(endCode, Failure);
}

TEST_F(SceneTest, ComponentThatCannotBeAddedIsAnsweredWithAnError) {
    const auto addStall = [&](const std::shared_ptr<SCAssetModel>& asset, const auto& answer) {
        service->AddComponent(SCComponentModel::ComponentType::General, "market-stall", {}, asset,
                              /*extraInfo=*/nullptr, answer);
    };
    Publish({{"market-stall", ""}, {"a/b", ""}});
    ASSERT_EQ(Load("{}"), Success);
    EXPECT_EQ(AddComponent("unknown"), Failure);
    EXPECT_EQ(AddComponent("a/b"), Failure);  // this id is no folder name
    EXPECT_EQ(AwaitAnswer([&](const auto& answer) { addStall(/*asset=*/nullptr, answer); }), Failure);

    // The scene has been destroyed.
    service->GetComponentsRoot()->Destroy();
    EXPECT_EQ(AddComponent("market-stall"), Failure);

    // The scene is unloaded while the component is being added.
    ASSERT_EQ(Load("{}"), Success);
    const auto asset =
        std::make_shared<SCAssetModel>(SCAssetModel::AssetType::Addressable, "Market/Stall.prefab", "");
    EXPECT_EQ(AwaitAnswer([&](const auto& answer) {
                  addStall(asset, answer);
                  service->UnLoadScene();
              }),
              Failure);
}

// --- Loading components

TEST_F(SceneTest, ComponentWithANewVersionKeepsItsPlaceAndValues) {
    // The scene was saved with version 0.9 of the stall. Version 1.0.0 is published.
    const std::string old =
        engine::ReplaceAll(DescribeStall("Tea", 2), R"("version":"1.0.0")", R"("version":"0.9")");
    ASSERT_EQ(LoadComponents({old}), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));

    // The scene must be saved again. Only the new version's script has the parameter "awning".
    EXPECT_TRUE(service->HasComponentUpdate());
    EXPECT_THAT(service->SaveScene(), AllOf(HasSubstr(R"("version":"1.0.0")"), HasSubstr("awning"),
                                            testing::Not(HasSubstr("oldParameter"))));
}

TEST_F(SceneTest, ComponentsThatCannotBeLoadedAreLeftOut) {
    const Lines both = {DescribeStall("Tea", 2), DescribeLantern()};
    EXPECT_EQ(Load("no JSON"), Failure);
    EXPECT_EQ(Load("{}"), Success);

    // A disabled component is neither shown nor saved.
    Publish({{"market-stall", ""}, {"market-lantern", R"("disable":1)"}});
    EXPECT_EQ(LoadComponents(both), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));
    EXPECT_THAT(service->SaveScene(), testing::Not(HasSubstr("market-lantern")));

    // An offline component, which has the state 0, is still saved.
    Publish({{"market-stall", ""}, {"market-lantern", R"("state":0)"}});
    EXPECT_EQ(LoadComponents(both), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));
    EXPECT_THAT(service->SaveScene(), HasSubstr("market-lantern"));

    // One id isn't published, and the other one leads out of its folder.
    Publish({{"market-stall", ""}, {"market-lantern", ""}, {"../evil", ""}});
    for (const char* id : {"unknown", "../evil"}) {
        EXPECT_EQ(LoadComponents({DescribeComponent(id), DescribeStall("Tea", 2)}), Failure) << id;
        EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea")) << id;
    }

    // The list of the lantern's files isn't on this device, and the server can't deliver it at first.
    engine::files::Remove(PathUtils::CatalogFilePath("market-lantern"));
    server.AddFault("/components/market-lantern/*", {.status = 500});
    EXPECT_EQ(LoadComponents(both), Failure);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));
    server.ClearFaults();
    EXPECT_EQ(LoadComponents(both), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Lantern at 0", "Stall at 2: Tea"));
}

TEST_F(SceneTest, ComponentOnThisDeviceIsShownEvenIfTheServerIsSlowOrFails) {
    constexpr const char* LanternFiles = "/components/market-lantern/*";
    const Lines both = {DescribeLantern(), DescribeStall("Tea", 2)};
    ASSERT_EQ(LoadComponents(both), Success);

    // The list of the lantern's files is damaged. It's downloaded again, which takes a second, but the stall
    // is there before.
    const std::string list = PathUtils::CatalogFilePath("market-lantern");
    engine::files::Write(list, engine::files::Read(list).substr(0, 50));
    server.AddFault(LanternFiles, {.times = 1, .late = std::chrono::seconds(1)});
    StartLoading(DescribeScene(both));
    EXPECT_TRUE(Until([&] { return service->GetComponentsRoot() && !ReadScene().empty(); }));
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));
    EXPECT_THAT(ended, ElementsAre());
    EXPECT_TRUE(Until([&] { return !ended.empty(); }));
    EXPECT_THAT(ended, ElementsAre(Success));
    EXPECT_THAT(ReadScene(), ElementsAre("Lantern at 0", "Stall at 2: Tea"));

    // The server refuses the requests for the lantern, or never answers them.
    for (const outside::Fault& fault : {outside::Fault{.status = 503}, outside::Fault{.silent = true}}) {
        server.AddFault(LanternFiles, fault);
        EXPECT_EQ(LoadComponents(both), Success);
        EXPECT_THAT(ReadScene(), ElementsAre("Lantern at 0", "Stall at 2: Tea"));
        server.ClearFaults();
    }

    // The lantern has got a new address, from which its files can't be downloaded.
    SCComponentLocalStorage::Instance().Add(
        {.ComponentID = "market-lantern", .VumUrl = "https://old-address", .IsDownloaded = false});
    server.AddFault(LanternFiles, {.status = 503});
    EXPECT_EQ(LoadComponents(both), Success);
    EXPECT_THAT(ReadScene(), ElementsAre("Lantern at 0", "Stall at 2: Tea"));
}

TEST_F(SceneTest, UnloadingDuringALoadAlsoRemovesTheSceneBefore) {
    ASSERT_EQ(LoadComponents({DescribeLantern()}), Success);
    service->LoadScene(DescribeScene({DescribeStall("Tea", 2)}));
    service->UnLoadScene();
    Run(1);
    EXPECT_EQ(service->GetComponentsRoot(), nullptr);
    EXPECT_FALSE(engine::Scenes::Get().FindFirst<SCComponentObject>(true));
}

TEST_F(SceneTest, ServerDeliversNoFilesFromOutsideTheComponents) {
    // Addresses have the form "/components/ID/VERSION+TIME/FILE". Here, id and version are "." and "..".
    const auto request =
        engine::HttpRequest::Send({.url = server.Url("/components/%2E/..+1/CMakeCache.txt")});
    EXPECT_EQ(request->Wait().status, 404);
}

// --- Entering a space, whose scene the launcher loads from the server

/// Fixture with a user who has entered a space. A space can have several copies; this one is copy 7, whose
/// scene has a stall.
class EntryTest : public SceneTest {
protected:
    EntryTest() {
        session = SceneObject::Create("Session")->AddComponent<MetaCore::NetworkManager>();
        launcher = SceneObject::Create("Launcher");
        launcher->AddComponent<SCLauncher>();
        for (const char* topic : {"uploadSceneConfigMessage", Completed, Failed}) {
            app->bus.Subscribe(
                topic, [this](const engine::Message& message) { posts.push_back(message.topic); }, true);
        }
        PublishScene(7, DescribeScene({DescribeStall("Tea", 2)}));
        EXPECT_EQ(EnterCopy(7), Completed);
        EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));
    }
    ~EntryTest() override {
        if (launcher) launcher->Destroy();
    }

    /// Stores the description of this copy's scene on the server.
    static void PublishScene(uint64_t copy, const std::string& description) {
        engine::files::Write(AnswersFolder() / ("scenes/" + std::to_string(copy) + ".json"), description);
    }
    /// Enters the copy. Returns the message that the launcher posts when the loading has ended.
    std::string EnterCopy(uint64_t copy) {
        posts.clear();
        // At the first entry, the copy's id arrives only after the event "EnterSpace".
        const bool isFirstEntry = session->CurSpaceCopyId == 0;
        if (!isFirstEntry) session->CurSpaceCopyId = copy;
        MetaCore::GlobalData::SendCoreEvent("EnterSpace", {}, /*global=*/true);
        Run(0.1);
        session->CurSpaceCopyId = copy;

        Until([&] { return !posts.empty(); });
        return posts.empty() ? "" : posts.back();
    }
    /// Unloads the scene, and removes all downloaded assets from this device.
    void RemoveDownloads() {
        service->UnLoadScene();
        EXPECT_TRUE(engine::Catalog::ClearDownloads());
    }

    // Messages of the launcher.
    static constexpr const char* Completed = "sceneLoadCompleteMessage";
    static constexpr const char* Failed = "sceneLoadCompleteWithErrorMessage";

    engine::Ref<MetaCore::NetworkManager> session;
    engine::Ref<SceneObject> launcher;
    Lines posts;
};

TEST_F(EntryTest, EachCopyHasItsOwnScene) {
    PublishScene(8, DescribeScene({DescribeStall("Bread", 5)}));
    EXPECT_EQ(EnterCopy(8), Completed);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 5: Bread"));

    // Copy 9 has no description, and that of copy 10 is invalid.
    EXPECT_EQ(EnterCopy(9), Completed);
    EXPECT_THAT(ReadScene(), ElementsAre());
    PublishScene(10, "{");
    EXPECT_EQ(EnterCopy(10), Failed);

    EXPECT_EQ(EnterCopy(7), Completed);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));

    // The scene is unloaded with its launcher.
    launcher->Destroy();
    EXPECT_EQ(service->GetComponentsRoot(), nullptr);
}

TEST_F(EntryTest, SceneIsLoadedEvenIfTheServerFailsForAMoment) {
    // The client sends these four kinds of requests for a scene. Let the first two of each kind fail.
    for (const char* path : {"/ostrel/api/v2/vr/client/scene/query", "/scenes/*",
                             "/ostrel/api/v2/vr/client/component/query", "/components/*"}) {
        SCOPED_TRACE(path);
        service->UnLoadScene();
        for (const int status : {503, 429}) server.AddFault(path, {.times = 1, .status = status});

        EXPECT_EQ(EnterCopy(7), Completed);
        EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));
    }
}

TEST_F(EntryTest, InterruptedDownloadIsRepeatedButNotThatOfAMissingFile) {
    const auto requests = server.Requests();
    const auto model = std::ranges::find_if(
        requests, [](const outside::Request& request) { return request.path.ends_with("/Stall.prefab"); });
    ASSERT_TRUE(model != requests.end());

    RemoveDownloads();
    server.AddFault(model->path, {.times = 1, .cutAfter = 10});
    EXPECT_EQ(EnterCopy(7), Completed);
    EXPECT_THAT(ReadScene(), ElementsAre("Stall at 2: Tea"));

    // The file is missing at the first request. A second one would succeed.
    RemoveDownloads();
    server.AddFault("/components/*", {.times = 1, .status = 404});
    EXPECT_EQ(EnterCopy(7), Failed);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
