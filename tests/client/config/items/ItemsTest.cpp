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

// --- Items

std::shared_ptr<BackpackItemsDetailsConfig> ReadItem(const std::string& text) {
    return BackpackItemsDetailsConfig::Read("1001", JsonData::Parse(text),
                                            PropConfigSrc::PropConfigSrc_Local);
}

TEST(ItemConfig, ItemTypeSelectsTheClass) {
    const struct {
        const char* what;
        const char* text;
        std::shared_ptr<BackpackItemsDetailsConfig> sameClass;
    } cases[] = {
        {"no type", "{}", std::make_shared<PropItemConfig>()},
        {"material, written as text", R"({"ItemType":"2"})", std::make_shared<PropMaterialConfig>()},
        {"collectible", R"({"ItemType":3})", std::make_shared<PropNftConfig>()},
        {"equipment", R"({"ItemType":5})", std::make_shared<PropEquipmentConfig>()},
        {"score, which counts as material", R"({"ItemType":6})", std::make_shared<PropMaterialConfig>()},
        {"component", R"({"ItemType":10})", std::make_shared<PropSCConfig>()},
        {"unknown type", R"({"ItemType":42})", std::make_shared<BackpackItemsDetailsConfig>()}};
    for (const auto& [what, text, sameClass] : cases) {
        const auto item = ReadItem(text);
        EXPECT_EQ(typeid(*item), typeid(*sameClass)) << what;
    }
}

TEST(ItemConfig, IconUrlReplacesOnlyTheLargeIcon) {
    const auto item = ReadItem(R"({"ItemIconBig":"lamp","icon_url":"https://a/b.png"})");
    EXPECT_EQ(item->ItemIconBig, "https://a/b.png");
    EXPECT_EQ(item->ItemIconSmall, "lamp");
}

// An item can contain two further objects, "attributes" and "client_Attributes", with the same keys as the
// item itself.

TEST(ItemConfig, AttributesReplaceTheItemsOwnValues) {
    const auto item = ReadItem(R"({"ItemName":"灯","Price":3,"Desc":"old","CanUse":"TRUE","Trade":1,
        "attributes":{"Price":"4","CanUse":""},
        "client_Attributes":{"Desc":"new","component_id":"light","Trade":2}})");
    EXPECT_EQ(item->StaticID, "1001");
    EXPECT_EQ(item->ItemName, "灯");
    EXPECT_EQ(item->Price, "4");
    EXPECT_EQ(item->Desc, "new");
    EXPECT_EQ(item->Component_ID, "light");
    EXPECT_TRUE(item->CanUse);  // an empty text replaces nothing
    EXPECT_FALSE(item->Trade);  // only 1 means true
}

TEST(ItemConfig, EmptyAttributesResetOnlyTimeLimitAndComponent) {
    const auto item = ReadItem(R"({"Price":3,"TimeLimitParam":5,"component_id":"light","attributes":{}})");
    EXPECT_EQ(item->Price, "3");
    EXPECT_EQ(item->TimeLimitParam, 0);
    EXPECT_EQ(item->Component_ID, "");
}

// --- Equipment

PropEquipmentConfig ReadEquipment(const std::string& text) {
    PropEquipmentConfig item;
    item.SetData("1001", JsonData::Parse(text));
    return item;
}

TEST(EquipmentConfig, GendersModelAndTargetAreRead) {
    const auto item = ReadEquipment(R"({"Gender":[0,"1"],"WholeEquipJudge":1,"EquipModel2":"coat",
        "ItemConditionNavi":"101,1.5,,3"})");
    EXPECT_THAT(item.Gender, ElementsAre("0", "1"));
    EXPECT_TRUE(item.WholeEquipJudge);
    EXPECT_EQ(item.EquipModel2, "coat");
    // The target is a space and a position in it.
    EXPECT_EQ(item.targetSpaceID, "101");
    EXPECT_EQ(item.targetPosition.x, 1.5f);
    EXPECT_EQ(item.targetPosition.y, std::numeric_limits<float>::lowest());  // there's no number for y
    EXPECT_EQ(item.targetPosition.z, 3);
}

TEST(EquipmentConfig, ConditionOneListsTheSpacesForWearing) {
    const struct {
        const char* text;
        Lines spaces;
    } cases[] = {
        {R"({"ItemCondition":"1,101,102"})", {"101", "102"}},
        {R"({"ItemCondition":"1，101，102"})", {"101", "102"}},  // Chinese commas
        {R"({"ItemCondition":"2,101"})", {}},
        {R"({"ItemCondition":"1,101,102","attributes":{"ItemCondition":"1,102,103"}})",
         {"101", "102", "102", "103"}},
    };
    for (const auto& [text, spaces] : cases) EXPECT_EQ(ReadEquipment(text).spaceIDs, spaces) << text;
}

// --- Items that aren't in any table

/// Returns the end of each requested URL, from `word` on. Leaves out URLs that don't contain `word`.
Lines EndsOfRequestedUrls(const outside::LocalServer& server, const std::string& word) {
    Lines urls;
    for (const Request& request : server.Requests()) {
        const size_t begin = request.target.find(word);
        if (begin != std::string::npos) urls.push_back(request.target.substr(begin));
    }
    return urls;
}

/// Fixture with an empty table, and a server from which the table requests items that it lacks.
class ItemFetchTest : public BackendTest {
protected:
    ItemFetchTest() {
        const std::string path = "/ostrel/api/v2/vr/client/client_svc/static_item/get";
        for (const std::string& each : {path, path + "_by_component_id"}) {
            server.Route("GET", each,
                         [response = response](const Request&, Reply reply) { reply.Send(*response); });
        }
    }

    /// Sets the server's response to all requests.
    void SetResponse(const std::string& text) {
        server.Run([&] { *response = text; });
    }
    Lines RequestedItems() const { return EndsOfRequestedUrls(server, "get"); }
    bool AwaitItems(size_t count) {
        return Await([&] { return received.size() >= count; });
    }

    /// The server's response. It's shared with the server's thread, which may still read it after this
    /// fixture's members have been destroyed.
    const std::shared_ptr<std::string> response = std::make_shared<std::string>();

    /// What the callbacks have got, such as "lamp from server".
    Lines received;
    /// Callback that adds an item's name and source to `received`.
    const BackpackTypeConfig::Callback receive = [this](PropConfigSrc source, const auto& item) {
        const std::string sourceName = source == PropConfigSrc::PropConfigSrc_Local    ? "table"
                                       : source == PropConfigSrc::PropConfigSrc_Remote ? "server"
                                                                                       : "failed request";
        received.push_back((item ? item->ItemName : "nothing") + " from " + sourceName);
    };
    const std::shared_ptr<BackpackTypeConfig> table = std::make_shared<BackpackTypeConfig>();
};

TEST_F(ItemFetchTest, UnknownItemIsRequestedOnce) {
    table->ParseJson(R"({"1":{"ItemName":"bench"}})");
    SetResponse(R"({"code":0,"data":{"id":"7&x=1","ItemName":"lamp","ItemType":2}})");
    table->GetItemsConfig("1", receive);
    table->GetItemsConfig("7&x=1", receive);
    table->GetItemsConfig("7&x=1", receive);
    ASSERT_TRUE(AwaitItems(3));
    // The table has the lamp now.
    table->GetItemsConfig("7&x=1", receive);
    EXPECT_THAT(received,
                ElementsAre("bench from table", "lamp from server", "lamp from server", "lamp from table"));
    EXPECT_THAT(RequestedItems(), ElementsAre("get?id=7%26x%3D1"));
    EXPECT_THAT(errors, IsEmpty());
    EXPECT_TRUE(std::dynamic_pointer_cast<PropMaterialConfig>(table->Items.At("7&x=1")));
}

TEST_F(ItemFetchTest, BusinessIdAndComponentNeedTheirOwnRequests) {
    table->ParseJson(R"({"7":{"ItemName":"lamp"}})");
    SetResponse(R"({"code":0,"data":{"id":"7","ItemName":"cheap lamp"}})");
    table->GetItemsConfig("7", "sale", receive);
    ASSERT_TRUE(AwaitItems(1));
    // Now that the table knows the business id, it ignores the other id.
    table->GetItemsConfig("8", "sale", receive);
    table->DownloadConfigItemBySCID("light", receive);
    ASSERT_TRUE(AwaitItems(3));
    EXPECT_THAT(received,
                ElementsAre("cheap lamp from server", "cheap lamp from table", "cheap lamp from server"));
    EXPECT_THAT(RequestedItems(), ElementsAre("get?id=7&business_id=sale", "get_by_component_id?id=light"));
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(ItemFetchTest, ResponseWithoutTheRequestedItemGivesNothing) {
    const struct {
        const char* what;
        const char* response;
        testing::Matcher<const Lines&> loggedErrors;
    } cases[] = {{"error code", R"({"code":5})", IsEmpty()},
                 {"no data", R"({"code":0,"data":null})", IsEmpty()},
                 {"another item", R"({"code":0,"data":{"id":8}})",
                  ElementsAre(HasSubstr("道具配置更新失败: 7 不存在"))},
                 {"not JSON", "damage", ElementsAre(HasSubstr("BackpackConfig Get Config Error, message:"))}};
    for (const auto& [what, response, loggedErrors] : cases) {
        SCOPED_TRACE(what);
        SetResponse(response);
        received.clear();
        errors.clear();
        table->GetItemsConfig("7", receive);
        ASSERT_TRUE(AwaitItems(1));
        EXPECT_THAT(received, ElementsAre("nothing from server"));
        EXPECT_THAT(errors, loggedErrors);
    }

    server.AddFault("/ostrel/*", {.status = 500});
    received.clear();
    errors.clear();
    table->GetItemsConfig("7", receive);
    ASSERT_TRUE(AwaitItems(1));
    EXPECT_THAT(received, ElementsAre("nothing from failed request"));
    EXPECT_THAT(errors, ElementsAre(HasSubstr("Config Requet Error:道具读取配置异常:")));
    EXPECT_EQ(table->Items.Count(), 0u);
}

// --- Collectibles

TEST(Collectible, PriceModelAndChainAreRead) {
    NftConfig item;
    item.Parse(JsonData::Parse(
        R"({"pay_price":9,"scale_info":{"link_plat":"A","asset_ext":{"resource":{"low_model":"lamp"}}}})"));
    EXPECT_EQ(item.TradeAmount, "￥9");
    EXPECT_TRUE(item.HasModel());
    EXPECT_EQ(item.NftLink, "NFT_PlatA");
}

/// Fixture for the list of the user's collectibles, which the shop sends in pages. The client requests the
/// next page when one has arrived, but at most one each second.
class CollectiblesTest : public BackendTest {
protected:
    CollectiblesTest() {
        for (const char* path : {"/api/assets/list", "/api/assets/prop"}) {
            server.Route("GET", path, [makeResponse = makeResponse](const Request& request, Reply reply) {
                reply.Send((*makeResponse)(request.Query("page")));
            });
        }
        engine::MessageBus::Get().Subscribe(
            "NFTMsg_DownloadSuccess", [this](const engine::Message&) { ++successMessages; }, true);
    }
    ~CollectiblesTest() override {
        while (ActionQueTemplate::Instance().isPoping()) app.RunFrame(1);
    }

    /// Returns a page of a list with three pages. `collectibles`: JSON objects, separated by commas.
    static std::string PageOfThree(const std::string& number, const std::string& collectibles = "") {
        return R"({"message":"success","data":{"list":{"last_page":3,"current_page":)" + number +
               R"(,"data":[)" + collectibles + "]}}}";
    }
    /// Lets the shop send three pages, each with one collectible. Their ids are "g1", "g2" and "g3".
    void SendThreePages() {
        SetResponse([](const std::string& page) {
            const std::string number = page.empty() ? "1" : page;
            return PageOfThree(number, R"({"scale_info":{"grant_id":"g)" + number + R"("}})");
        });
    }
    /// Lets the shop send this text, whichever page is requested.
    void SendAlways(const std::string& text) {
        SetResponse([text](const std::string&) { return text; });
    }
    void Download() {
        manager->DownloadConfig([this](const NftConfigManager::Map& items) {
            Lines ids;
            for (const auto& [id, item] : items) ids.push_back(id);
            lists.push_back(ids);
        });
    }
    Lines RequestedPages() const { return EndsOfRequestedUrls(server, "/api/assets"); }
    /// Runs 50 frames. Call it before you check that something has not happened.
    void RunFiftyFrames() {
        int frames = 0;
        Await([&] { return ++frames > 50; });
    }

    /// Number of messages that report a new page.
    int successMessages = 0;
    /// Ids of all collectibles, at each call of the callback.
    std::vector<Lines> lists;
    /// Never deleted, because requests may outlive the test.
    NftConfigManager* const manager = new NftConfigManager;

private:
    using MakeResponse = std::function<std::string(const std::string& page)>;
    void SetResponse(const MakeResponse& function) {
        server.Run([&] { *makeResponse = function; });
    }

    /// Function that returns the server's response for a page. It's shared with the server's thread, which
    /// may still call it after this fixture's members have been destroyed.
    const std::shared_ptr<MakeResponse> makeResponse = std::make_shared<MakeResponse>();
};

TEST_F(CollectiblesTest, ListGrowsWithEachOfThreePages) {
    SendThreePages();
    Download();
    app.RunFrame(6);  // downloads can start every five seconds
    Download();       // does nothing, because the first download is still running
    ASSERT_TRUE(Await([&] {
        app.RunFrame(0.1);  // there's a pause between two requests
        return lists.size() == 3;
    }));
    EXPECT_THAT(RequestedPages(),
                ElementsAre("/api/assets/list", "/api/assets/prop?page=2", "/api/assets/prop?page=3"));
    EXPECT_THAT(lists, ElementsAre(Lines{"g1"}, Lines{"g1", "g2"}, Lines{"g1", "g2", "g3"}));
    EXPECT_EQ(successMessages, 3);
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(CollectiblesTest, EntriesWithoutIdAreLeftOut) {
    SendAlways(PageOfThree("3", R"(null,{"goods_name":"lamp"})"));
    Download();
    ASSERT_TRUE(Await([&] { return !lists.empty(); }));
    EXPECT_THAT(lists, ElementsAre(Lines{}));
    // The lamp is logged, but not the null.
    EXPECT_THAT(errors, ElementsAre(HasSubstr("@NftConfig OnSuccess Error, nftCfg.GrantId empty!")));
}

// Clear() is called when the user signs out. The next user must not get the same collectibles.
TEST_F(CollectiblesTest, ClearStopsTheDownload) {
    SendThreePages();
    Download();
    manager->Clear();
    RunFiftyFrames();
    EXPECT_EQ(manager->NftItems.Count(), 0u);

    // A new download can start at once. The client waits a second before it requests the third page.
    Download();
    ASSERT_TRUE(Await([&] { return lists.size() == 2; }));
    manager->Clear();
    app.RunFrame(2);
    RunFiftyFrames();
    EXPECT_EQ(manager->NftItems.Count(), 0u);
}

TEST_F(CollectiblesTest, NewDownloadCanStartAfterAnyResponse) {
    const std::pair<const char*, std::string> responses[] = {
        {"error", R"({"message":"no"})"},
        {"not JSON", "damage"},
        {"no page numbers", R"({"message":"success","data":{"list":{"data":[]}}})"},
        {"last page", PageOfThree("3")},
    };
    for (const auto& [what, response] : responses) {
        SendAlways(response);
        lists.clear();
        errors.clear();
        app.RunFrame(6);  // downloads can start every five seconds
        Download();
        // Damaged JSON is logged, and the callback gets all other responses.
        ASSERT_TRUE(Await([&] { return !lists.empty() || !errors.empty(); })) << what;
    }
    RunFiftyFrames();
    EXPECT_EQ(RequestedPages().size(), 4u);
}

TEST_F(CollectiblesTest, DownloadEndsIfShopRepeatsAPage) {
    SendAlways(PageOfThree("1"));
    Download();
    ASSERT_TRUE(Await([&] { return lists.size() == 2; }));
    app.RunFrame(2);  // a third request would be sent after a second
    RunFiftyFrames();
    EXPECT_THAT(RequestedPages(), ElementsAre("/api/assets/list", "/api/assets/prop?page=2"));
}

// --- The queue that the downloads wait in

TEST(ActionQueue, OneActionRunsEachSecond) {
    engine::Application app;
    app.clock.SetManual();
    ActionQueTemplate queue;
    Lines done;
    queue.Enqueue([&] { done.push_back("first"); });
    queue.Enqueue([&] {
        done.push_back("second");
        throw std::runtime_error("on purpose");
    });
    queue.Enqueue([&] { done.push_back("third"); });
    EXPECT_THAT(done, ElementsAre("first"));
    app.RunFrame(0.9);
    EXPECT_THAT(done, ElementsAre("first"));
    app.RunFrame(0.1);
    EXPECT_THAT(done, ElementsAre("first", "second"));
    app.RunFrame(1);
    EXPECT_THAT(done, ElementsAre("first", "second", "third"));

    // The queue ends a second after its last action.
    EXPECT_TRUE(queue.isPoping());
    app.RunFrame(1);
    EXPECT_FALSE(queue.isPoping());
}

// --- Clothes

template <typename Row>
Lines NamesOf(const std::vector<std::shared_ptr<Row>>& rows) {
    Lines names;
    for (const auto& row : rows) names.push_back(row->name);
    return names;
}

TEST(ClothingProps, CategoriesAndKindsAreSortedByOrder) {
    ClothingPropsConfigZData table;
    table.ParseJson(R"([{"name":"feet","order":2},{"name":"head","order":1,"details":[
        {"code":30,"name":"hats","order":5},{"code":10001,"name":"全部"},{"code":20,"name":"masks","order":5},
        {"code":25,"name":"hair","order":1}]},{"name":"body","order":1}])");
    EXPECT_THAT(NamesOf(table.configs), ElementsAre("head", "body", "feet"));
    EXPECT_THAT(NamesOf(table.configs[0]->detailList), ElementsAre("hair", "hats", "masks"));

    // The kind "everything" isn't listed, but has a name.
    EXPECT_EQ(ClothingPropsDetailConfig::GetCode2Name(10001), "全部");
    EXPECT_EQ(ClothingPropsDetailConfig::GetCode2Name(1), "");  // there is no such kind
}

TEST(ClothingProps, OnlyKindsFromCode20OnCountAsClothes) {
    ClothingPropsConfigZData table;
    table.ParseJson(R"([{"details":[{"code":19},{"code":20},{"code":30}]}])");
    ClothingPropsConfig& category = *table.configs[0];
    const auto newItem = std::make_shared<PackItemZData>();
    newItem->nNew = true;
    for (const auto& kind : category.detailList) kind->propEquipmentConfigList = {newItem};

    EXPECT_EQ(category.GetDataCount(), 2);
    EXPECT_FALSE(category.detailList[0]->HasNew());
    EXPECT_TRUE(category.detailList[1]->HasNew());
    EXPECT_TRUE(category.HasNew());
}

}  // namespace Telvo::Zuzi::QEL::test
