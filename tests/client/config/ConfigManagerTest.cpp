#include "client/config/ConfigManager.h"

#include <gmock/gmock.h>

#include "client/config/LoadAllConfigOperation.h"
#include "client/config/application/ScreenTables.h"
#include "client/config/avatar/ControlTables.h"
#include "client/config/items/ClothingProps.h"
#include "client/config/items/ItemNames.h"
#include "client/config/tasks/TaskConfig.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config;
using namespace Define::BackPack;
using namespace Define::Task;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

/// Fixture with a configuration manager that hasn't loaded anything yet. Each test ships an index, which
/// lists the files of the tables and their classes, and usually some of these files.
class ConfigManagerTest : public engine::test::CatalogTest {
protected:
    /// Returns an entry of the index, which says that the file `key` contains a `Table`.
    template <typename Table>
    static std::string Entry(const std::string& key) {
        return R"({"name":")" + key + R"(","className":")" + engine::TypeName<Table>() + R"("},)";
    }
    static Thing Text(const std::string& key, const std::string& text) { return {key, "json", key, text}; }

    /// Starts the application and loads all tables of the index, except those of the classes in `delays`.
    void StartAndLoad(const std::vector<std::string>& delays = {}) {
        Start();
        const auto operation = manager->LoadAllConfig("index.json", delays);
        EXPECT_TRUE(operation->KeepWaiting());
        EXPECT_TRUE(app->RunUntil([&] { return operation->IsDone(); }));
    }

    const std::shared_ptr<Protocol::IConfigManager> manager = Protocol::ConfigManagerFactory::Create();
};

TEST(ConfigTables, ObjectIsRefusedWhereTableNeedsAList) {
    const auto parseObject = []<typename Table>(Table table) { table.ParseJson("{}"); };
    EXPECT_THROW(parseObject(ClothingPropsModelsZData()), engine::JsonError);
    EXPECT_THROW(parseObject(Define::QuestionBank()), engine::JsonError);
    EXPECT_THROW(parseObject(Define::Avatar::CustomizationAvatarFaceNodeData()), engine::JsonError);
}

TEST_F(ConfigManagerTest, GoodTablesLoadDespiteBadOnes) {
    // Only the first entry is good. After it come a missing file, a damaged file, a class that is listed
    // twice, an entry without a class, an unknown class, and a number.
    Ship({Text("index.json", "[" + Entry<TaskTypeConfig>("types.json") + Entry<ItemType>("nowhere.json") +
                                 Entry<TaskViewConfig>("views.json") + Entry<TaskViewConfig>("types.json") +
                                 R"({"name":"types.json"},{"name":"types.json","className":"Un.Known"}, 7])"),
          Text("types.json", R"([{"Id":"1","Name":"新闻"},"damage",{"Id":2}])"),
          Text("views.json", R"([{"Id":1,)")});
    StartAndLoad();

    // The good table has both of its rows, without the damage between them.
    const auto types = manager->GetConfig<TaskTypeConfig>();
    ASSERT_TRUE(types);
    ASSERT_EQ(types->TypeDic.size(), 2u);
    EXPECT_EQ(types->TypeDic[1]->Name, "新闻");

    // Each bad table is logged once.
    EXPECT_THAT(log, testing::Contains(EndsWith("configPath:index.json")));
    for (const char* line :
         {"The index of the configuration tables lists Telvo.Zuzi.QEL.Config.Define.Task.TaskViewConfig "
          "twice",
          "className: Telvo.Zuzi.QEL.Config.Define.BackPack.ItemType   config:nowhere.json",
          "className: Telvo.Zuzi.QEL.Config.Define.Task.TaskViewConfig   config:views.json",
          "className: Un.Known   config:types.json"})
        EXPECT_THAT(log, testing::Contains(HasSubstr(line)).Times(1));

    // A table whose file is missing is null, one whose file is damaged is empty. This isn't logged again.
    log.clear();
    EXPECT_FALSE(manager->GetConfig<ItemType>());
    EXPECT_TRUE(manager->GetConfig<TaskViewConfig>()->PrefabDic.empty());
    EXPECT_THAT(log, IsEmpty());

    // The index doesn't list this table.
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());
    EXPECT_THAT(log, ElementsAre(EndsWith("试图获取未定义类型的配置文件"
                                          "Telvo.Zuzi.QEL.Config.Define.BackPack.FurnitureType")));
}

TEST_F(ConfigManagerTest, DelayedTableIsLoadedByGetConfig) {
    // For ItemType, the second entry counts. The file of FurnitureType is missing for now. The index doesn't
    // list TaskTypeConfig.
    Ship({Text("index.json", "[" + Entry<ItemType>("nowhere.json") + Entry<ItemType>("names.json") +
                                 Entry<FurnitureType>("later.json") + "{}]"),
          Text("names.json", R"({"1":{"name":"道具"}})")});
    EXPECT_FALSE(manager->GetConfig<ItemType>());  // nothing is loaded yet
    const std::vector<std::string> delays = {engine::TypeName<ItemType>(), engine::TypeName<FurnitureType>(),
                                             engine::TypeName<TaskTypeConfig>()};
    StartAndLoad(delays);
    EXPECT_THAT(manager->Configs(), IsEmpty());

    // Act as if the package of another space had been loaded: its catalog doesn't list the client's tables.
    // GetConfig() must find them all the same.
    engine::Catalog::OfSpace().AddLocationTransform([](const std::string&) { return "/nowhere"; });
    engine::Catalog::OfSpace().Clear();
    const auto names = manager->GetConfig<ItemType>();
    ASSERT_TRUE(names);
    EXPECT_EQ(names->GetValue("1").GetShared<ItemTypeDetail>()->ItemTypeName, "道具");

    // The second call returns the same table.
    EXPECT_EQ(manager->GetConfig<ItemType>(), names);

    // A table that can't be loaded is null. GetConfig() tries again each time, so it finds the file that
    // arrives later.
    EXPECT_FALSE(manager->GetConfig<TaskTypeConfig>());
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());
    Write(root + "/more/catalog.json", {Text("later.json", R"({"1":{"name":"客厅"}})")});
    engine::Catalog::OfClient().LoadCatalog(root + "/more/catalog.json");
    EXPECT_TRUE(manager->GetConfig<FurnitureType>());
}

TEST_F(ConfigManagerTest, LoadEndsWithoutTablesIfIndexIsUnusable) {
    const struct {
        const char* what;
        const char* file;
        const char* text;
    } cases[] = {
        {"no index", "other.json", ""},
        {"damaged", "index.json", "{"},
        {"an object in place of a list", "index.json", R"({"name":"a"})"},
    };
    for (const auto& [what, file, text] : cases) {
        Ship({Text(file, text)});
        StartAndLoad();
        EXPECT_THAT(manager->Configs(), IsEmpty()) << what;
        EXPECT_THAT(log, testing::Contains(HasSubstr("Can't read the index of the configuration tables")))
            << what;
        log.clear();
        app = nullptr;
    }
}

/// A row with two properties.
class Path : public Protocol::ZData {
public:
    std::string id;
    float speed = 0;
    std::span<const Protocol::Property> Properties() const override { return Protocol::PropertiesOf<Path>(); }
};
BOOST_DESCRIBE_STRUCT(Path, (), (id, speed))

TEST(ZData, ValueWithoutPropertyIsStoredAsExtraValue) {
    Path path;
    path.SetValue("id", "a");
    path.SetValue("speed", 2);
    path.SetValue("more", 3);

    // "id" and "speed" are properties.
    EXPECT_EQ(path.id, "a");
    EXPECT_EQ(path.speed, 2);
    EXPECT_EQ(path.GetValue("speed").Get<int>(), 2);
    EXPECT_THROW(path.SetValue("speed", "fast"), engine::InvalidArgumentError);

    // "more" isn't one. RefSetValue() sets only properties.
    EXPECT_EQ(path.GetValue("more").Get<int>(), 3);
    EXPECT_THAT(path.Keys(), ElementsAre("more"));
    EXPECT_FALSE(path.RefSetValue("more", 4));

    EXPECT_TRUE(path.GetValue("none").Empty());
}

TEST(ZData, RowIsInsertedBeforeTheOneAtItsIndex) {
    std::vector<Protocol::ZData::Row> rows;
    for (int i = 0; i < 5; ++i) rows.push_back(std::make_shared<Path>());
    Protocol::ZData table(rows);

    const auto added = std::make_shared<Path>();
    table.Insert(3, added);
    EXPECT_EQ(table.IndexOf(added), 3);
    EXPECT_EQ(table.IndexOf(rows[3]), 4);

    table.RemoveAtIndex(3);
    EXPECT_EQ(table.GetList(), rows);

    // With five rows, 5 is the last valid index.
    EXPECT_THROW(table.Insert(6, added), std::out_of_range);
}

}  // namespace
