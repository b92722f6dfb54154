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
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;

/// Fixture with a configuration manager that hasn't loaded anything yet. Each test ships an index, which
/// lists the files of the tables and their classes, and some of these files.
class ConfigManagerTest : public engine::test::CatalogTest {
protected:
    /// Returns an entry of the index, which says that `file` contains a `Table`.
    template <typename Table>
    static std::string Entry(const std::string& file) {
        return R"({"name":")" + file + R"(","className":")" + engine::TypeName<Table>() + R"("})";
    }
    static Thing File(const std::string& name, const std::string& text) { return {name, "json", name, text}; }
    void ShipIndex(const std::string& entries, std::vector<Thing> files = {}) {
        files.push_back(File("index.json", "[" + entries + "]"));
        Ship(files);
    }

    /// Starts the application and loads all tables of the index, except those of the classes `Delayed`.
    template <typename... Delayed>
    void StartAndLoadAllExcept() {
        app = nullptr;  // there can be only one application
        Start();
        const auto operation = manager->LoadAllConfig("index.json", {engine::TypeName<Delayed>()...});
        EXPECT_TRUE(operation->KeepWaiting());
        EXPECT_TRUE(app->RunUntil([&] { return operation->IsDone(); }));
        EXPECT_THAT(log, Contains(EndsWith("configPath:index.json")));
    }
    void StartAndLoadAll() { StartAndLoadAllExcept<>(); }

    const std::shared_ptr<Protocol::IConfigManager> manager = Protocol::ConfigManagerFactory::Create();
};

TEST(ConfigTables, ObjectInPlaceOfListIsRefused) {
    EXPECT_THROW(ClothingPropsModelsZData().ParseJson("{}"), engine::JsonError);
    EXPECT_THROW(Define::QuestionBank().ParseJson("{}"), engine::JsonError);
    EXPECT_THROW(Define::Avatar::CustomizationAvatarFaceNodeData().ParseJson("{}"), engine::JsonError);
}

TEST_F(ConfigManagerTest, TableIsLoadedDespiteInvalidEntriesAndRows) {
    const std::string noObject = "7", noClass = R"({"name":"types.json"})",
                      unknownClass = R"({"name":"types.json","className":"Un.Known"})";
    // Of two entries for the same class, the first one is used.
    ShipIndex(noObject + "," + noClass + "," + unknownClass + "," + Entry<TaskTypeConfig>("types.json") +
                  "," + Entry<TaskTypeConfig>("second.json"),
              {File("types.json", R"([{"Id":"1","Name":"新闻"},"damage",{"Id":2}])"),
               File("second.json", R"([{"Id":3}])")});
    StartAndLoadAll();
    const auto types = manager->GetConfig<TaskTypeConfig>();
    ASSERT_TRUE(types);
    EXPECT_THAT(types->TypeDic, ElementsAre(Key(1), Key(2)));
    EXPECT_EQ(types->TypeDic[1]->Name, "新闻");
    EXPECT_THAT(log, Contains(HasSubstr("className: Un.Known   config:types.json")).Times(1));
    EXPECT_THAT(log, Contains(HasSubstr("The index of the configuration tables lists "
                                        "Telvo.Zuzi.QEL.Config.Define.Task.TaskTypeConfig twice"))
                         .Times(1));
}

TEST_F(ConfigManagerTest, TableIsNullIfItsFileIsMissingAndEmptyIfItIsDamaged) {
    ShipIndex(Entry<ItemType>("missing.json") + "," + Entry<TaskViewConfig>("damaged.json"),
              {File("damaged.json", R"([{"Id":1,)")});
    StartAndLoadAll();
    for (const char* line :
         {"className: Telvo.Zuzi.QEL.Config.Define.BackPack.ItemType   config:missing.json",
          "className: Telvo.Zuzi.QEL.Config.Define.Task.TaskViewConfig   config:damaged.json"})
        EXPECT_THAT(log, Contains(HasSubstr(line)).Times(1));

    log.clear();
    EXPECT_FALSE(manager->GetConfig<ItemType>());
    EXPECT_TRUE(manager->GetConfig<TaskViewConfig>()->PrefabDic.empty());
    EXPECT_THAT(log, IsEmpty());  // these files aren't logged again
}

TEST_F(ConfigManagerTest, TableIsNullBeforeLoadingAndIfIndexDoesNotListIt) {
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());

    ShipIndex("");
    StartAndLoadAll();
    log.clear();
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());
    EXPECT_THAT(log, ElementsAre(EndsWith("试图获取未定义类型的配置文件"
                                          "Telvo.Zuzi.QEL.Config.Define.BackPack.FurnitureType")));
}

TEST_F(ConfigManagerTest, UnusableIndexGivesNoTables) {
    const std::pair<const char*, std::vector<Thing>> cases[] = {
        {"no index", {}},
        {"damaged index", {File("index.json", "{")}},
        {"an object in place of a list", {File("index.json", R"({"name":"a"})")}},
    };
    for (const auto& [what, files] : cases) {
        log.clear();
        Ship(files);
        StartAndLoadAll();
        EXPECT_THAT(manager->Configs(), IsEmpty()) << what;
        EXPECT_THAT(log, Contains(HasSubstr("Can't read the index of the configuration tables"))) << what;
    }
}

// --- Delayed tables, which are loaded when they are first needed

TEST_F(ConfigManagerTest, DelayedTableIsLoadedOnceByGetConfig) {
    // Of two entries for a delayed table, the last one is used.
    ShipIndex(Entry<ItemType>("missing.json") + "," + Entry<ItemType>("names.json"),
              {File("names.json", R"({"1":{"name":"道具"}})")});
    StartAndLoadAllExcept<ItemType>();
    EXPECT_THAT(manager->Configs(), IsEmpty());

    // Remove all files from the catalog of the current space, which isn't needed.
    engine::Catalog::OfSpace().AddLocationTransform([](const std::string&) { return "/nowhere"; });
    engine::Catalog::OfSpace().Clear();
    const auto names = manager->GetConfig<ItemType>();
    ASSERT_TRUE(names);
    EXPECT_EQ(names->GetValue("1").GetShared<ItemTypeDetail>()->ItemTypeName, "道具");
    EXPECT_EQ(manager->GetConfig<ItemType>(), names);
}

TEST_F(ConfigManagerTest, DelayedTableIsNullUntilItsFileArrives) {
    ShipIndex(Entry<FurnitureType>("late.json"));
    StartAndLoadAllExcept<FurnitureType, TaskTypeConfig>();
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());
    EXPECT_FALSE(manager->GetConfig<TaskTypeConfig>());  // the index doesn't list this table

    Write(root + "/more/catalog.json", {File("late.json", "{}")});
    engine::Catalog::OfClient().LoadCatalog(root + "/more/catalog.json");
    EXPECT_TRUE(manager->GetConfig<FurnitureType>());
}

// --- Rows

/// A row with two properties.
class Path : public Protocol::ZData {
public:
    std::string id;
    float speed = 0;
    std::span<const Protocol::Property> Properties() const override { return Protocol::PropertiesOf<Path>(); }
};
BOOST_DESCRIBE_STRUCT(Path, (), (id, speed))

TEST(ZData, ValueWithoutPropertyIsStoredUnderItsKey) {
    Path path;
    path.SetValue("id", "a");
    path.SetValue("speed", 2);
    EXPECT_EQ(path.id, "a");
    EXPECT_EQ(path.speed, 2);
    EXPECT_EQ(path.GetValue("speed").Get<int>(), 2);
    EXPECT_THROW(path.SetValue("speed", "fast"), engine::InvalidArgumentError);

    EXPECT_TRUE(path.GetValue("length").Empty());
    path.SetValue("length", 3);
    EXPECT_FALSE(path.RefSetValue("length", 4));  // sets only properties
    EXPECT_EQ(path.GetValue("length").Get<int>(), 3);
    EXPECT_THAT(path.Keys(), ElementsAre("length"));
}

TEST(ZData, RowsAreInsertedAndRemovedByIndex) {
    using Row = Protocol::ZData::Row;
    const Row first = std::make_shared<Path>(), second = std::make_shared<Path>(),
              added = std::make_shared<Path>();
    Protocol::ZData table(std::vector<Row>{first, second});

    table.Insert(1, added);
    EXPECT_THAT(table.GetList(), ElementsAre(first, added, second));
    EXPECT_EQ(table.IndexOf(added), 1);

    table.RemoveAtIndex(1);
    EXPECT_THAT(table.GetList(), ElementsAre(first, second));
    EXPECT_THROW(table.Insert(3, added), std::out_of_range);  // there are only two rows
}

}  // namespace
