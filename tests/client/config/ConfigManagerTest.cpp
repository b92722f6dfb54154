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

class ConfigManagerTest : public engine::test::CatalogTest {
protected:
    /// Returns an entry of the index, which says that the file `key` contains a `Table`.
    template <typename Table>
    static std::string Entry(const std::string& key) {
        return R"({"name":")" + key + R"(","className":")" + engine::TypeName<Table>() + R"("},)";
    }
    static Thing Text(const std::string& key, const std::string& text) { return {key, "json", key, text}; }

    void Load(const std::vector<std::string>& delays = {}) {
        Start();
        const auto operation = manager->LoadAllConfig("index.json", delays);
        EXPECT_TRUE(operation->KeepWaiting());
        EXPECT_TRUE(app->RunUntil([&] { return operation->IsDone(); }));
    }

    const std::shared_ptr<Protocol::IConfigManager> manager = Protocol::ConfigManagerFactory::Create();
};

TEST(ConfigTables, ATableOfAnotherShapeIsNoEmptyOne) {
    const auto parse = []<typename Table>(Table table) { table.ParseJson("{}"); };
    EXPECT_THROW(parse(ClothingPropsModelsZData()), engine::JsonError);
    EXPECT_THROW(parse(Define::QuestionBank()), engine::JsonError);
    EXPECT_THROW(parse(Define::Avatar::CustomizationAvatarFaceNodeData()), engine::JsonError);
}

TEST_F(ConfigManagerTest, WhatIsWrongWithOneTableDoesNotConcernTheOthers) {
    Ship({Text("index.json", "[" + Entry<TaskTypeConfig>("types.json") + Entry<ItemType>("nowhere.json") +
                                 Entry<TaskViewConfig>("views.json") + Entry<TaskViewConfig>("types.json") +
                                 R"({"name":"types.json"},{"name":"types.json","className":"Un.Known"}, 7])"),
          Text("types.json", R"([{"Id":"1","Name":"新闻"},"damage",{"Id":2}])"),
          Text("views.json", R"([{"Id":1,)")});
    Load();

    const auto types = manager->GetConfig<TaskTypeConfig>();
    ASSERT_TRUE(types);
    ASSERT_EQ(types->TypeDic.size(), 2u);
    EXPECT_EQ(types->TypeDic[1]->Name, "新闻");
    EXPECT_THAT(log, testing::Contains(EndsWith("configPath:index.json")));
    for (const char* line :
         {"The index of the configuration tables lists Telvo.Zuzi.QEL.Config.Define.Task.TaskViewConfig "
          "twice",
          "className: Telvo.Zuzi.QEL.Config.Define.BackPack.ItemType   config:nowhere.json",
          "className: Telvo.Zuzi.QEL.Config.Define.Task.TaskViewConfig   config:views.json",
          "className: Un.Known   config:types.json"})
        EXPECT_THAT(log, testing::Contains(HasSubstr(line)).Times(1));

    log.clear();
    EXPECT_FALSE(manager->GetConfig<ItemType>());
    EXPECT_TRUE(manager->GetConfig<TaskViewConfig>()->PrefabDic.empty());
    EXPECT_THAT(log, IsEmpty());
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());
    EXPECT_THAT(log, ElementsAre(EndsWith("试图获取未定义类型的配置文件"
                                          "Telvo.Zuzi.QEL.Config.Define.BackPack.FurnitureType")));
}

TEST_F(ConfigManagerTest, DelayedTablesLoadOnceWhenTheyAreAskedFor) {
    Ship({Text("index.json", "[" + Entry<ItemType>("nowhere.json") + Entry<ItemType>("names.json") +
                                 Entry<FurnitureType>("later.json") + "{}]"),
          Text("names.json", R"({"1":{"name":"道具"}})")});
    EXPECT_FALSE(manager->GetConfig<ItemType>());
    const std::vector<std::string> delays = {engine::TypeName<ItemType>(), engine::TypeName<FurnitureType>(),
                                             engine::TypeName<TaskTypeConfig>()};
    Load(delays);
    EXPECT_THAT(manager->Configs(), IsEmpty());

    // Act as if the package of another space had been loaded: its catalog doesn't list the client's tables.
    // GetConfig() must find them all the same.
    engine::Catalog::OfSpace().AddLocationTransform([](const std::string&) { return "/nowhere"; });
    engine::Catalog::OfSpace().Clear();
    const auto names = manager->GetConfig<ItemType>();
    ASSERT_TRUE(names);
    EXPECT_EQ(names->GetValue("1").GetShared<ItemTypeDetail>()->ItemTypeName, "道具");
    EXPECT_EQ(manager->GetConfig<ItemType>(), names);

    EXPECT_FALSE(manager->GetConfig<TaskTypeConfig>());
    EXPECT_FALSE(manager->GetConfig<FurnitureType>());
    Write(root + "/more/catalog.json", {Text("later.json", R"({"1":{"name":"客厅"}})")});
    engine::Catalog::OfClient().LoadCatalog(root + "/more/catalog.json");
    EXPECT_TRUE(manager->GetConfig<FurnitureType>());
}

TEST_F(ConfigManagerTest, WithoutAUsableIndexTheLoadEndsAllTheSame) {
    for (const std::string index : {"", "{", R"({"name":"a"})"}) {
        Ship({Text(index.empty() ? "other.json" : "index.json", index)});
        Load();
        EXPECT_THAT(manager->Configs(), IsEmpty()) << index;
        EXPECT_THAT(log, testing::Contains(HasSubstr("Can't read the index of the configuration tables")));
        log.clear();
        app = nullptr;
    }
}

class Path : public Protocol::ZData {
public:
    std::string id;
    float speed = 0;
    std::span<const Protocol::Property> Properties() const override { return Protocol::PropertiesOf<Path>(); }
};
BOOST_DESCRIBE_STRUCT(Path, (), (id, speed))

TEST(ZData, ValuesGoIntoThePropertiesAndTheRestBeside) {
    Path path;
    path.SetValue("id", "a");
    path.SetValue("speed", 2);
    path.SetValue("more", 3);
    EXPECT_EQ(path.id, "a");
    EXPECT_EQ(path.speed, 2);
    EXPECT_EQ(path.GetValue("speed").Get<int>(), 2);
    EXPECT_EQ(path.GetValue("more").Get<int>(), 3);
    EXPECT_TRUE(path.GetValue("none").Empty());
    EXPECT_THAT(path.Keys(), ElementsAre("more"));
    EXPECT_FALSE(path.RefSetValue("more", 4));
    EXPECT_THROW(path.SetValue("speed", "fast"), engine::InvalidArgumentError);
}

TEST(ZData, ARowIsInsertedBeforeTheOneAtItsPosition) {
    std::vector<Protocol::ZData::Row> rows;
    for (int i = 0; i < 5; ++i) rows.push_back(std::make_shared<Path>());
    Protocol::ZData table(rows);
    const auto added = std::make_shared<Path>();
    table.Insert(3, added);
    EXPECT_EQ(table.IndexOf(added), 3);
    EXPECT_EQ(table.IndexOf(rows[3]), 4);
    table.RemoveAtIndex(3);
    EXPECT_EQ(table.GetList(), rows);
    EXPECT_THROW(table.Insert(6, added), std::out_of_range);
}

}  // namespace
