#include "client/config/items/ActionQueTemplate.h"
#include "client/config/items/BackpackTypeConfig.h"
#include "client/config/items/ClothingProps.h"
#include "engine/scene/MessageBus.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using namespace Config::Define::BackPack;
using engine::JsonData;
using outside::Reply;
using outside::Request;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Reads an item with the id 1001.
std::shared_ptr<BackpackItemsDetailsConfig> ReadItem(const std::string& text) {
    return BackpackItemsDetailsConfig::Read("1001", JsonData::Parse(text),
                                            PropConfigSrc::PropConfigSrc_Local);
}
template <typename T>
std::shared_ptr<T> ReadItemAs(const std::string& text) {
    const auto item = std::dynamic_pointer_cast<T>(ReadItem(text));
    EXPECT_TRUE(item) << text;
    return item ? item : std::make_shared<T>();
}

// --- Items

TEST(ItemConfig, ItemTypeSelectsTheClass) {
    const struct {
        const char* what;
        const char* text;
        std::shared_ptr<BackpackItemsDetailsConfig> sameClass;
    } cases[] = {{"no type", "{}", std::make_shared<PropItemConfig>()},
                 {"material, as text", R"({"ItemType":"2"})", std::make_shared<PropMaterialConfig>()},
                 {"collectible", R"({"ItemType":3})", std::make_shared<PropNftConfig>()},
                 {"equipment", R"({"ItemType":5})", std::make_shared<PropEquipmentConfig>()},
                 {"score", R"({"ItemType":6})", std::make_shared<PropMaterialConfig>()},
                 {"component", R"({"ItemType":10})", std::make_shared<PropSCConfig>()},
                 {"unknown type", R"({"ItemType":42})", std::make_shared<BackpackItemsDetailsConfig>()}};
    for (const auto& [what, text, sameClass] : cases) {
        const auto item = ReadItem(text);
        EXPECT_EQ(typeid(*item), typeid(*sameClass)) << what;
    }
}

// An item has three layers: its own members, "attributes" and "client_Attributes".
TEST(ItemConfig, LaterLayerReplacesTheMembersThatItHas) {
    const auto item = ReadItem(R"({"ItemName":"灯","ItemIconBig":"lamp","CanUse":"TRUE","Trade":1,"Price":3,
        "TimeLimitParam":5,"component_id":"c1","icon_url":"https://a/b.png",
        "attributes":{"Price":"4","TimeLimitParam":6,"CanUse":""},
        "client_Attributes":{"Desc":"亮","component_id":"c2","Trade":2}})");
    EXPECT_EQ(item->StaticID, "1001");

    // Only the first layer has these. An empty "CanUse" counts as absent.
    EXPECT_EQ(item->ItemName, "灯");
    EXPECT_TRUE(item->CanUse);

    // The URL replaces only the large icon.
    EXPECT_EQ(item->ItemIconBig, "https://a/b.png");
    EXPECT_EQ(item->ItemIconSmall, "lamp");

    // A later layer has these. For "Trade", only 1 means true.
    EXPECT_EQ(item->Price, "4");
    EXPECT_EQ(item->Desc, "亮");
    EXPECT_FALSE(item->Trade);

    // Unlike all others, these two are reset by a layer that lacks them. The last one lacks "TimeLimitParam".
    EXPECT_EQ(item->TimeLimitParam, 0);
    EXPECT_EQ(item->Component_ID, "c2");
}

TEST(ItemConfig, EquipmentIsReadWithItsConditions) {
    // "ItemCondition" has the kind of the condition, then its values. Kind 1 lists the spaces where the item
    // may be worn. "ItemConditionNavi" has a space and a position in it.
    const auto item = ReadItemAs<PropEquipmentConfig>(
        R"({"ItemType":5,"ItemCondition":"1，101，102","ItemConditionNavi":"7,1.5,,3","Gender":[0,"1"],
            "WholeEquipJudge":1,"EquipModel2":"m"})");
    EXPECT_THAT(item->spaceIDs, ElementsAre("101", "102"));
    EXPECT_EQ(item->targetSpaceID, "7");
    EXPECT_EQ(item->targetPosition.x, 1.5f);
    EXPECT_EQ(item->targetPosition.y, std::numeric_limits<float>::lowest());  // left out
    EXPECT_EQ(item->targetPosition.z, 3);
    EXPECT_THAT(item->Gender, ElementsAre("0", "1"));
    EXPECT_TRUE(item->WholeEquipJudge);
    EXPECT_EQ(item->EquipModel2, "m");

    const auto otherKind = ReadItemAs<PropEquipmentConfig>(R"({"ItemType":5,"ItemCondition":"2,101"})");
    EXPECT_THAT(otherKind->spaceIDs, IsEmpty());
}

TEST(ItemConfig, SpacesOfEquipmentAreCollectedFromAllLayers) {
    const auto item = ReadItemAs<PropEquipmentConfig>(
        R"({"ItemType":5,"ItemCondition":"1,101,102","attributes":{"ItemCondition":"1,101,102"}})");
    EXPECT_THAT(item->spaceIDs, ElementsAre("101", "102", "101", "102"));
}

// --- Items that aren't in any table

/// Returns the end of each requested URL, from `word` on. Leaves out URLs that don't contain `word`.
Lines RequestedUrls(const outside::LocalServer& server, const std::string& word) {
    Lines urls;
    for (const Request& request : server.Requests()) {
        const size_t begin = request.target.find(word);
        if (begin != std::string::npos) urls.push_back(request.target.substr(begin));
    }
    return urls;
}

/// Fixture with a table that has only the item "1", named "own". The server answers requests for other items
/// with `answer`.
class ItemFetchTest : public BackendTest {
protected:
    ItemFetchTest() {
        const std::string path = "/ostrel/api/v2/vr/client/client_svc/static_item/get";
        for (const std::string& each : {path, path + "_by_component_id"}) {
            server.Route("GET", each,
                         [answer = answer](const Request&, Reply reply) { reply.Send(*answer); });
        }
        table->ParseJson(R"({"1":{"ItemName":"own"}})");
    }

    /// Returns a callback that adds "SOURCE NAME" to `heard`. The source is "table", "server" or "failure".
    /// The name is "none" if there is no item.
    auto AddToHeard() {
        return [this](PropConfigSrc source, const BackpackTypeConfig::Item& item) {
            const std::string sourceName = source == PropConfigSrc::PropConfigSrc_Local    ? "table"
                                           : source == PropConfigSrc::PropConfigSrc_Remote ? "server"
                                                                                           : "failure";
            heard.push_back(sourceName + " " + (item ? item->ItemName : "none"));
        };
    }
    /// Waits until `heard` has at least `count` lines. Returns and removes them.
    Lines AwaitAndTakeHeard(size_t count = 1) {
        EXPECT_TRUE(Await([&] { return heard.size() >= count; }));
        return std::exchange(heard, {});
    }

    /// The server's response. It's shared with the server's thread, which may still read it after this
    /// fixture's members have been destroyed.
    const std::shared_ptr<std::string> answer = std::make_shared<std::string>();

    Lines heard;
    std::shared_ptr<BackpackTypeConfig> table = std::make_shared<BackpackTypeConfig>();
};

TEST_F(ItemFetchTest, ItemIsFetchedOnceForEachKindOfId) {
    *answer = R"({"code":0,"data":{"id":"7&x=1","ItemType":6,"ItemName":"far"}})";

    // An item of the table needs no request.
    table->GetItemsConfig("1", AddToHeard());
    EXPECT_THAT(heard, ElementsAre("table own"));
    heard.clear();

    // Two callbacks wait for the same response. After it, the table has the item.
    table->GetItemsConfig("7&x=1", AddToHeard());
    table->GetItemsConfig("7&x=1", AddToHeard());
    EXPECT_THAT(AwaitAndTakeHeard(2), ElementsAre("server far", "server far"));
    table->GetItemsConfig("7&x=1", AddToHeard());
    EXPECT_THAT(heard, ElementsAre("table far"));
    heard.clear();
    EXPECT_TRUE(std::dynamic_pointer_cast<PropMaterialConfig>(table->Items.At("7&x=1")));

    // With a business id, the item is fetched again. Once that is known, the item's own id doesn't matter.
    table->GetItemsConfig("7&x=1", "b", AddToHeard());
    EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre("server far"));
    table->GetItemsConfig("other", "b", AddToHeard());
    EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre("table far"));

    // A component id brings the item that the table has already.
    table->DownloadConfigItemBySCID("c", AddToHeard());
    EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre("server far"));

    EXPECT_THAT(
        RequestedUrls(server, "get"),
        ElementsAre("get?id=7%26x%3D1", "get?id=7%26x%3D1&business_id=b", "get_by_component_id?id=c"));
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(ItemFetchTest, UselessResponseGivesNoItem) {
    const struct {
        const char* what;
        const char* response;
        /// Part of the logged error, or "" if no error is logged.
        const char* error;
    } cases[] = {{"error code", R"({"code":5})", ""},
                 {"no data", R"({"code":0,"data":null})", ""},
                 {"another item", R"({"code":0,"data":{"id":8}})", "道具配置更新失败: 7 不存在"},
                 {"not JSON", "damage", "BackpackConfig Get Config Error, message:"}};
    for (const auto& [what, response, error] : cases) {
        server.Run([&] { *answer = response; });
        table->GetItemsConfig("7", AddToHeard());
        EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre("server none")) << what;

        const size_t expectedErrors = *error ? 1 : 0;
        ASSERT_EQ(errors.size(), expectedErrors) << what;
        for (const std::string& line : errors) EXPECT_THAT(line, HasSubstr(error)) << what;
        errors.clear();
    }

    // The server fails.
    server.AddFault("/ostrel/*", {.times = 1, .status = 500});
    table->GetItemsConfig("7", AddToHeard());
    EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre("failure none"));
    EXPECT_THAT(errors, ElementsAre(HasSubstr("Config Requet Error:道具读取配置异常:")));
    EXPECT_EQ(table->Items.Count(), 1u);  // only the item that was there before
}

// --- Collectibles

/// Fixture for the list of the user's collectibles, which the shop sends in pages. The client requests the
/// next page when one has arrived, but at most one each second. Each test sets the shop's answers.
class CollectiblesTest : public BackendTest {
protected:
    CollectiblesTest() {
        for (const char* path : {"/api/assets/list", "/api/assets/prop"}) {
            server.Route("GET", path, [answer = answer](const Request& request, Reply reply) {
                reply.Send((*answer)(request.Query("page")));
            });
        }
        engine::MessageBus::Get().Subscribe(
            "NFTMsg_DownloadSuccess", [this](const engine::Message&) { ++posted; }, true);
    }
    ~CollectiblesTest() override {
        while (ActionQueTemplate::Instance().isPoping()) app.RunFrame(1);
    }

    static std::string Page(const std::string& current, const std::string& last, const std::string& items) {
        return R"({"message":"success","data":{"list":{"current_page":)" + current + R"(,"last_page":)" +
               last + R"(,"data":[)" + items + "]}}}";
    }
    /// Sets three pages as the shop's answer. Each has an empty entry and a collectible, with the ids "g1" to
    /// "g3". The last page also has a collectible without an id.
    void AnswerWithThreePages() {
        *answer = [](const std::string& page) {
            const std::string number = page.empty() ? "1" : page;
            return Page(number, "3",
                        R"(null,{"goods_name":"n","pay_price":9,"scale_info":{"grant_id":"g)" + number +
                            R"(","asset_ext":{"resource":{"low_model":"low"}}}})" +
                            (page == "3" ? R"(,{"goods_name":"none"})" : ""));
        };
    }
    /// Starts a download. Advances the clock before, because the client ignores a download that begins less
    /// than five seconds after the last one. After each page, the number of collectibles is added to `heard`.
    void AdvanceClockAndDownload() {
        app.RunFrame(6);
        manager->DownloadConfig(
            [this](const NftConfigManager::Map& items) { heard.push_back(engine::ToText(items.Count())); });
    }

    using Answer = std::function<std::string(const std::string& page)>;
    /// Function that returns the server's response for a page. It's shared with the server's thread, which
    /// may still call it after this fixture's members have been destroyed.
    const std::shared_ptr<Answer> answer = std::make_shared<Answer>();

    /// Runs 50 frames. Call it before you check that something has not happened.
    void RunFiftyFrames() {
        int frames = 0;
        Await([&] { return ++frames > 50; });
    }

    /// Number of messages that report a new page.
    int posted = 0;
    Lines heard;
    /// Never deleted, because requests may outlive the test.
    NftConfigManager* const manager = new NftConfigManager;
};

TEST_F(CollectiblesTest, AllPagesAreDownloaded) {
    AnswerWithThreePages();
    AdvanceClockAndDownload();
    AdvanceClockAndDownload();  // does nothing, because the first download is still running
    ASSERT_TRUE(Await([&] {
        app.RunFrame(0.1);
        return heard.size() == 3;
    }));
    EXPECT_THAT(RequestedUrls(server, "/api"),
                ElementsAre("/api/assets/list", "/api/assets/prop?page=2", "/api/assets/prop?page=3"));
    EXPECT_THAT(heard, ElementsAre("1", "2", "3"));
    EXPECT_EQ(posted, 3);

    // The collectible without an id is left out.
    EXPECT_THAT(errors, ElementsAre(HasSubstr("@NftConfig OnSuccess Error, nftCfg.GrantId empty!")));

    const NftConfig& item = *manager->NftItems.At("g1");
    EXPECT_EQ(item.TradeAmount, "￥9");
    EXPECT_TRUE(item.HasModel());
    EXPECT_EQ(item.NftLink, "NFT_Plat");
}

// Clear() is called at the sign-out. Responses that arrive later must not add the last user's collectibles.
TEST_F(CollectiblesTest, ClearStopsTheDownload) {
    AnswerWithThreePages();

    // While the first page is on its way.
    AdvanceClockAndDownload();
    manager->Clear();
    RunFiftyFrames();
    EXPECT_EQ(manager->NftItems.Count(), 0u);

    // While the request for the third page waits for its second to pass.
    AdvanceClockAndDownload();
    ASSERT_TRUE(Await([&] {
        app.RunFrame(0.01);
        return heard.size() == 2;
    }));
    manager->Clear();
    app.RunFrame(2);
    RunFiftyFrames();
    EXPECT_EQ(manager->NftItems.Count(), 0u);
}

TEST_F(CollectiblesTest, NextDownloadStartsHoweverTheLastOneEnded) {
    const std::pair<const char*, std::string> responses[] = {
        {"error", R"({"message":"no"})"},
        {"not JSON", "damage"},
        {"no page numbers", R"({"message":"success","data":{"list":{"data":[]}}})"},
        {"last page", Page("2", "2", "")},
    };
    for (const auto& [what, response] : responses) {
        server.Run([&] { *answer = [text = response](const std::string&) { return text; }; });
        const size_t before = server.Requests().size();
        AdvanceClockAndDownload();
        SCOPED_TRACE(what);
        server.WaitForRequests(before + 1);  // throws if no request arrives
        RunFiftyFrames();
    }
    EXPECT_EQ(RequestedUrls(server, "/api").size(), std::size(responses));
}

TEST_F(CollectiblesTest, DownloadEndsIfServerRepeatsAPage) {
    // The server sends the first of three pages whichever page is requested.
    *answer = [](const std::string&) { return Page("1", "3", ""); };
    AdvanceClockAndDownload();
    RunFiftyFrames();
    app.RunFrame(2);
    RunFiftyFrames();

    // The client has requested the first and the second page, but no more.
    EXPECT_EQ(RequestedUrls(server, "/api").size(), 2u);
}

// --- The queue that the downloads wait in

TEST(ActionQueue, OneActionRunsEachSecond) {
    engine::Application app;
    app.clock.SetManual();
    ActionQueTemplate queue;
    Lines done;
    queue.Enqueue([&] { done.push_back("a"); });
    queue.Enqueue([&] {
        done.push_back("b");
        throw std::runtime_error("b");
    });
    queue.Enqueue([&] { done.push_back("c"); });

    // The first action runs at once.
    EXPECT_THAT(done, ElementsAre("a"));
    app.RunFrame(0.9);
    EXPECT_THAT(done, ElementsAre("a"));
    app.RunFrame(0.1);
    EXPECT_THAT(done, ElementsAre("a", "b"));

    // The exception doesn't stop the queue.
    app.RunFrame(1);
    EXPECT_THAT(done, ElementsAre("a", "b", "c"));

    // The queue ends when it finds no more actions.
    EXPECT_TRUE(queue.isPoping());
    app.RunFrame(1);
    EXPECT_FALSE(queue.isPoping());
}

// --- Clothes

/// Three categories. "a" has four kinds of things. Kinds from code 20 on are clothes, lower ones are parts of
/// the body. Code 10001 stands for everything together.
constexpr const char* Categories = R"([{"name":"b","order":2},{"name":"a","order":1,"details":[
        {"code":30,"name":"鞋","order":5},{"code":10001,"name":"全部"},{"code":20,"name":"帽","order":5},
        {"code":3,"name":"脸","order":1}]},{"name":"c","order":1}])";

TEST(ClothingProps, CategoriesAndKindsAreSortedByOrder) {
    ClothingPropsConfigZData table;
    table.ParseJson(Categories);

    // Where the order is the same, the first in the text comes first.
    Lines names;
    for (const auto& config : table.configs) names.push_back(config->name);
    EXPECT_THAT(names, ElementsAre("a", "c", "b"));

    // "Everything" isn't in the list of kinds, but has a name.
    ClothingPropsConfig& category = *table.configs[0];
    ASSERT_EQ(category.detailList.size(), 3u);
    EXPECT_EQ(category.detailList[1]->name, "鞋");
    EXPECT_EQ(ClothingPropsDetailConfig::GetCode2Name(10001), "全部");
    EXPECT_EQ(ClothingPropsDetailConfig::GetCode2Name(1), "");  // there is no such kind
}

TEST(ClothingProps, OnlyClothesAreCounted) {
    ClothingPropsConfigZData table;
    table.ParseJson(Categories);
    ClothingPropsConfig& category = *table.configs[0];
    ASSERT_EQ(category.detailList.size(), 3u);

    // Each kind has one new item: the face, the shoes and the hat.
    const auto item = std::make_shared<PackItemZData>();
    item->nNew = true;
    for (const auto& detail : category.detailList) detail->propEquipmentConfigList = {item};
    EXPECT_EQ(category.GetDataCount(), 2);
    EXPECT_TRUE(category.HasNew());

    ClothingPropsDetailConfig& face = *category.detailList[0];
    EXPECT_FALSE(face.HasNew());
}

}  // namespace Telvo::Zuzi::QEL::test
