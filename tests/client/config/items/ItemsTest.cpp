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

std::shared_ptr<BackpackItemsDetailsConfig> Read(const std::string& text) {
    return BackpackItemsDetailsConfig::Read("1001", JsonData::Parse(text),
                                            PropConfigSrc::PropConfigSrc_Local);
}
template <typename T>
std::shared_ptr<T> ReadAs(const std::string& text) {
    const auto item = std::dynamic_pointer_cast<T>(Read(text));
    EXPECT_TRUE(item) << text;
    return item ? item : std::make_shared<T>();
}

// --- Items

TEST(ItemConfig, EachKindHasItsClass) {
    const std::pair<const char*, std::shared_ptr<BackpackItemsDetailsConfig>> kinds[] = {
        {"{}", std::make_shared<PropItemConfig>()},
        {R"({"ItemType":"2"})", std::make_shared<PropMaterialConfig>()},
        {R"({"ItemType":3})", std::make_shared<PropNftConfig>()},
        {R"({"ItemType":5})", std::make_shared<PropEquipmentConfig>()},
        {R"({"ItemType":6})", std::make_shared<PropMaterialConfig>()},
        {R"({"ItemType":10})", std::make_shared<PropSCConfig>()},
        {R"({"ItemType":42})", std::make_shared<BackpackItemsDetailsConfig>()}};
    for (const auto& [text, expected] : kinds) {
        const auto item = Read(text);
        EXPECT_EQ(typeid(*item), typeid(*expected)) << text;
    }
}

TEST(ItemConfig, LaterLayersWinAndKeepWhatTheyLeaveOut) {
    const auto item = Read(R"({"ItemName":"灯","ItemIconBig":"lamp","CanUse":"TRUE","Trade":1,"Price":3,
        "TimeLimitParam":5,"component_id":"c1","icon_url":"https://a/b.png",
        "attributes":{"Price":"4","TimeLimitParam":6,"CanUse":""},
        "client_Attributes":{"Desc":"亮","component_id":"c2","Trade":2}})");
    EXPECT_EQ(item->StaticID, "1001");
    EXPECT_EQ(item->ItemName, "灯");
    EXPECT_EQ(item->ItemIconBig, "https://a/b.png");
    EXPECT_EQ(item->ItemIconSmall, "lamp");
    EXPECT_TRUE(item->CanUse);
    EXPECT_FALSE(item->Trade);
    EXPECT_EQ(item->Price, "4");
    EXPECT_EQ(item->Desc, "亮");
    // An item has three layers: its own members, "attributes" and "client_Attributes". Each layer resets
    // `TimeLimitParam` and `Component_ID` if it lacks them. All other members keep the value from the layer
    // before.
    EXPECT_EQ(item->TimeLimitParam, 0);
    EXPECT_EQ(item->Component_ID, "c2");
}

TEST(ItemConfig, EquipmentTellsWhereItMayBeWorn) {
    const auto item = ReadAs<PropEquipmentConfig>(
        R"({"ItemType":5,"ItemCondition":"1，101，102","ItemConditionNavi":"7,1.5,,3","Gender":[0,"1"],
            "WholeEquipJudge":1,"EquipModel2":"m"})");
    EXPECT_THAT(item->spaceIDs, ElementsAre("101", "102"));
    EXPECT_EQ(item->targetSpaceID, "7");
    EXPECT_EQ(item->targetPosition.x, 1.5f);
    EXPECT_EQ(item->targetPosition.y, std::numeric_limits<float>::lowest());
    EXPECT_EQ(item->targetPosition.z, 3);
    EXPECT_THAT(item->Gender, ElementsAre("0", "1"));
    EXPECT_TRUE(item->WholeEquipJudge);
    EXPECT_EQ(item->EquipModel2, "m");

    const auto twice = ReadAs<PropEquipmentConfig>(
        R"({"ItemType":5,"ItemCondition":"1,101,102","attributes":{"ItemCondition":"1,101,102"}})");
    EXPECT_THAT(twice->spaceIDs, ElementsAre("101", "102", "101", "102"));
    EXPECT_THAT(ReadAs<PropEquipmentConfig>(R"({"ItemType":5,"ItemCondition":"2,101"})")->spaceIDs,
                IsEmpty());
}

// --- Items that aren't in any table

/// Returns the end of each requested URL, from `word` on. Leaves out URLs that don't contain `word`.
Lines RequestedUrls(const outside::LocalServer& server, const std::string& word) {
    Lines asked;
    for (const Request& request : server.Requests()) {
        const size_t begin = request.target.find(word);
        if (begin != std::string::npos) asked.push_back(request.target.substr(begin));
    }
    return asked;
}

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

    auto Hear() {
        return [this](PropConfigSrc source, const BackpackTypeConfig::Item& item) {
            heard.push_back(engine::ToText(source) + " " + (item ? item->ItemName : "none"));
        };
    }
    Lines Heard(size_t count = 1) {
        EXPECT_TRUE(Await([&] { return heard.size() >= count; }));
        return std::exchange(heard, {});
    }

    /// The server's response. It's shared with the server's thread, which may still read it after this
    /// fixture's members have been destroyed.
    const std::shared_ptr<std::string> answer = std::make_shared<std::string>();

    Lines heard;
    std::shared_ptr<BackpackTypeConfig> table = std::make_shared<BackpackTypeConfig>();
};

TEST_F(ItemFetchTest, EachIsFetchedOnce) {
    *answer = R"({"code":0,"data":{"id":"7&x=1","ItemType":6,"ItemName":"far"}})";
    table->GetItemsConfig("1", Hear());
    EXPECT_THAT(heard, ElementsAre("0 own"));
    heard.clear();
    table->GetItemsConfig("7&x=1", Hear());
    table->GetItemsConfig("7&x=1", Hear());
    EXPECT_THAT(Heard(2), ElementsAre("1 far", "1 far"));
    table->GetItemsConfig("7&x=1", Hear());
    EXPECT_THAT(heard, ElementsAre("0 far"));
    heard.clear();
    EXPECT_TRUE(std::dynamic_pointer_cast<PropMaterialConfig>(table->Items.At("7&x=1")));

    table->GetItemsConfig("7&x=1", "b", Hear());
    EXPECT_THAT(Heard(), ElementsAre("1 far"));
    table->GetItemsConfig("other", "b", Hear());
    EXPECT_THAT(Heard(), ElementsAre("0 far"));
    table->DownloadConfigItemBySCID("c", Hear());
    EXPECT_THAT(Heard(), ElementsAre("1 far"));
    EXPECT_THAT(
        RequestedUrls(server, "get"),
        ElementsAre("get?id=7%26x%3D1", "get?id=7%26x%3D1&business_id=b", "get_by_component_id?id=c"));
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(ItemFetchTest, EveryFailureAnswersNoneOnce) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"code":5})", ""},
        {R"({"code":0,"data":null})", ""},
        {R"({"code":0,"data":{"id":8}})", "道具配置更新失败: 7 不存在"},
        {"damage", "BackpackConfig Get Config Error, message:"}};
    for (const auto& [text, error] : cases) {
        server.Run([&] { *answer = text; });
        table->GetItemsConfig("7", Hear());
        EXPECT_THAT(Heard(), ElementsAre("1 none")) << text;
        ASSERT_EQ(errors.size(), *error ? 1u : 0u) << text;
        for (const std::string& line : errors) EXPECT_THAT(line, HasSubstr(error));
        errors.clear();
    }
    server.AddFault("/ostrel/*", {.times = 1, .status = 500});
    table->GetItemsConfig("7", Hear());
    EXPECT_THAT(Heard(), ElementsAre("-1 none"));
    EXPECT_THAT(errors, ElementsAre(HasSubstr("Config Requet Error:道具读取配置异常:")));
    EXPECT_EQ(table->Items.Count(), 1u);
}

// --- Collectibles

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
    void Download() {
        app.RunFrame(6);
        manager->DownloadConfig(
            [this](const NftConfigManager::Map& items) { heard.push_back(engine::ToText(items.Count())); });
    }

    using Answer = std::function<std::string(const std::string& page)>;
    /// Function that returns the server's response for a page. It's shared with the server's thread, which
    /// may still call it after this fixture's members have been destroyed.
    const std::shared_ptr<Answer> answer = std::make_shared<Answer>();

    /// Runs 50 frames. Call it before you check that something has not happened.
    void Pause() {
        int frames = 0;
        Await([&] { return ++frames > 50; });
    }

    int posted = 0;
    Lines heard;
    /// Never deleted, because requests may outlive the test.
    NftConfigManager* const manager = new NftConfigManager;
};

TEST_F(CollectiblesTest, AListComesPageByPage) {
    *answer = [](const std::string& page) {
        const std::string number = page.empty() ? "1" : page;
        return Page(number, "3",
                    R"(null,{"goods_name":"n","pay_price":9,"scale_info":{"grant_id":"g)" + number +
                        R"(","asset_ext":{"resource":{"low_model":"low"}}}})" +
                        (page == "3" ? R"(,{"goods_name":"none"})" : ""));
    };
    Download();
    Download();
    ASSERT_TRUE(Await([&] {
        app.RunFrame(0.1);
        return heard.size() == 3;
    }));
    EXPECT_THAT(RequestedUrls(server, "/api"),
                ElementsAre("/api/assets/list", "/api/assets/prop?page=2", "/api/assets/prop?page=3"));
    EXPECT_THAT(heard, ElementsAre("1", "2", "3"));
    EXPECT_EQ(posted, 3);
    EXPECT_THAT(errors, ElementsAre(HasSubstr("@NftConfig OnSuccess Error, nftCfg.GrantId empty!")));
    const NftConfig& item = *manager->NftItems.At("g1");
    EXPECT_EQ(item.TradeAmount, "￥9");
    EXPECT_TRUE(item.HasModel());
    EXPECT_EQ(item.NftLink, "NFT_Plat");

    // Clear() is called at the sign-out. Responses that arrive later must not add the last user's
    // collectibles.
    Download();
    manager->Clear();
    Pause();
    EXPECT_EQ(manager->NftItems.Count(), 0u);
    Download();
    ASSERT_TRUE(Await([&] {
        app.RunFrame(0.01);
        return heard.size() == 5;
    }));
    manager->Clear();
    app.RunFrame(2);
    Pause();
    EXPECT_EQ(manager->NftItems.Count(), 0u) << "the third page has waited for its turn";
}

TEST_F(CollectiblesTest, NoEndOfAListBlocksTheNextOne) {
    const std::vector<std::string> ends = {R"({"message":"no"})", "damage",
                                           R"({"message":"success","data":{"list":{"data":[]}}})",
                                           Page("2", "2", "")};
    for (const std::string& end : ends) {
        server.Run([&] { *answer = [=](const std::string&) { return end; }; });
        const size_t before = server.Requests().size();
        Download();
        server.WaitForRequests(before + 1);
        Pause();
    }
    EXPECT_EQ(RequestedUrls(server, "/api").size(), ends.size());
    // If the server sends the first page again in place of the second one, the client must not request more
    // pages.
    server.Run([&] { *answer = [](const std::string&) { return Page("1", "3", ""); }; });
    Download();
    Pause();
    app.RunFrame(2);
    Pause();
    EXPECT_EQ(RequestedUrls(server, "/api").size(), ends.size() + 2);
}

TEST(ActionQueue, RunsOneActionATick) {
    engine::Application app;
    app.clock.SetManual();
    ActionQueTemplate queue;
    std::string done;
    queue.Enqueue([&] { done += "a"; });
    queue.Enqueue([&] {
        done += "b";
        throw std::runtime_error("b");
    });
    queue.Enqueue([&] { done += "c"; });
    EXPECT_EQ(done, "a");
    app.RunFrame(0.9);
    EXPECT_EQ(done, "a");
    app.RunFrame(0.1);
    EXPECT_EQ(done, "ab");
    app.RunFrame(1);
    EXPECT_EQ(done, "abc");
    EXPECT_TRUE(queue.isPoping());
    app.RunFrame(1);
    EXPECT_FALSE(queue.isPoping());
}

// --- Clothes

TEST(ClothingProps, SortsCategoriesAndCountsWhatLiesInThem) {
    ClothingPropsConfigZData table;
    table.ParseJson(R"([{"name":"b","order":2},{"name":"a","order":1,"details":[
        {"code":30,"name":"鞋","order":5},{"code":10001,"name":"全部"},{"code":20,"name":"帽","order":5},
        {"code":3,"name":"脸","order":1}]},{"name":"c","order":1}])");
    std::string names;
    for (const auto& config : table.configs) names += config->name;
    EXPECT_EQ(names, "acb");
    ClothingPropsConfig& category = *table.configs[0];
    ASSERT_EQ(category.detailList.size(), 3u);
    EXPECT_EQ(category.detailList[1]->name, "鞋");
    EXPECT_EQ(ClothingPropsDetailConfig::GetCode2Name(10001), "全部");
    EXPECT_EQ(ClothingPropsDetailConfig::GetCode2Name(1), "");

    const auto item = std::make_shared<PackItemZData>();
    item->nNew = true;
    for (const auto& detail : category.detailList) detail->propEquipmentConfigList = {item};
    EXPECT_EQ(category.GetDataCount(), 2);
    EXPECT_TRUE(category.HasNew());
    EXPECT_FALSE(category.detailList[0]->HasNew());
}

}  // namespace Telvo::Zuzi::QEL::test
