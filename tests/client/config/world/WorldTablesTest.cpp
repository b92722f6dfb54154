#include <gmock/gmock.h>

#include "client/config/world/BuildingTables.h"
#include "client/config/world/MapTables.h"
#include "client/config/world/NpcTables.h"
#include "client/config/world/SpeechTables.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config::Define;
using engine::JsonError;
using engine::Vector3;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

TEST(NpcTables, ACharacterNeedsSomethingToSay) {
    Npc::NPCData table;
    table.ParseJson(R"([{"NpcID":"5","NpcId":5,"NpcName":"小语","BubbleDialogID":"3|7","NpcScript":"a|b",
        "BillBoardOffset":"1.5","AITree":[{"ID":1,"PositionZ":4,"AnimName":"idle"}]}])");
    const auto npc = table.NonPlayerDatas.at(5);
    EXPECT_EQ(npc->NpcName, "小语");
    EXPECT_THAT(npc->BubbleDialogID, ElementsAre(3, 7));
    EXPECT_THAT(npc->NpcScript, ElementsAre("a", "b"));
    EXPECT_EQ(npc->BillBoardOffset, 1.5f);
    EXPECT_EQ(npc->AITree.at(0).PositionZ, 4);
    for (const char* text :
         {R"([{"NpcID":6,"AITree":[]}])", R"([{"NpcID":6,"BubbleDialogID":"1|x","AITree":[]}])",
          R"([{"NpcID":6,"BubbleDialogID":"1"}])"})
        EXPECT_THROW(table.ParseJson(text), JsonError) << text;
}

TEST(NpcTables, TheStewardsListsAreReplacedWhole) {
    Npc::NPCExplore table;
    const std::string text = R"({"event":[{"event_id":1,"event_title":"灯会"}],"action":[],
        "location":[{"location_id":"9","location_name":"湖心亭","lo_rewards":"1001=2,1002=5,7"}]})";
    table.ParseJson(text);
    table.ParseJson(text);
    EXPECT_EQ(table.EventItems.size(), 1u);
    EXPECT_EQ(table.GetEventItem("1")->Title, "灯会");
    EXPECT_FALSE(table.GetActionItem("1"));
    EXPECT_THAT(table.GetLocationItem("9")->GetRewardData(), ElementsAre(Pair(1001, 2), Pair(1002, 5)));
    // A text that can't be read leaves the table unchanged.
    EXPECT_THROW(table.ParseJson(R"({"event":[],"action":[{"action_id":1}],"location":[]})"), JsonError);
    EXPECT_EQ(table.EventItems.size(), 1u);
}

TEST(NpcTables, RewardsNameAnItemOnce) {
    Npc::AssistStewardBaseItem item;
    EXPECT_THAT(item.GetRewardData(), IsEmpty());
    item.rewards = "1001";
    EXPECT_THAT(item.GetRewardData(), IsEmpty());
    item.rewards = "1=2,1=3";
    EXPECT_THROW(item.GetRewardData(), engine::InvalidArgumentError);
    item.rewards = "1=x";
    EXPECT_THROW(item.GetRewardData(), JsonError);
}

class MapTest : public testing::Test {
protected:
    ~MapTest() override {
        NavMap::MapData::MainSpaceID = 0;
        NavMap::SpaceData::maxLevel = 0;
    }

    static std::string Space(const std::string& id, const std::string& area) {
        constexpr const char* Place = R"({"x":1,"y":"2.5","z":3})";
        return R"([{"space_id":)" + id + R"(,"space_center":)" + Place + R"(,"areas":[{"position":)" + Place +
               R"(,"position_Navi":)" + Place + "," + area + "}]}]";
    }
};

TEST_F(MapTest, TheMainSpaceHasTheIdThatTheMapLogicSays) {
    NavMap::MapData::MainSpaceID = 42;
    NavMap::MapData table;
    table.ParseJson(Space("0", R"("layerLevel":"1")"));
    EXPECT_EQ(table.spaceDatas.at(42)->spaceId, 42u);
    EXPECT_EQ(table.spaceDatas.at(42)->spaceCenetr, Vector3(1, 2.5f, 3));
}

TEST_F(MapTest, AreasAreCleanedAndKeepTheLevelsThatTheMapLacks) {
    const auto read = [](const std::string& area) {
        NavMap::MapData table;
        table.ParseJson(Space("7", area));
        return table.spaceDatas.at(7)->areaDatas.at(0);
    };
    const auto area =
        read(R"("layerLevel":"1,2,3","name":"听 雨\\u00A0茶馆","desc":"一\\n二","position_Navi_Mid":"")");
    EXPECT_EQ(area->name, "听雨\u00A0茶馆");
    EXPECT_EQ(area->desc, "一\n二");
    EXPECT_FALSE(area->position_nav_mid);
    EXPECT_THAT(area->layerLevel, ElementsAre(1, 3, 3, 3, 3));
    EXPECT_TRUE(read(R"("layerLevel":"1","position_Navi_Mid":[])")->position_nav_mid);
    EXPECT_THROW(read(R"("name":"x")"), JsonError);

    NavMap::SpaceData::maxLevel = 5;
    EXPECT_THAT(read(R"("layerLevel":"1,2,1,2,1,2,1")")->layerLevel, ElementsAre(1, 2, 1, 2, 1));
}

TEST(PathTables, ALaterTextTakesThePlaceOfTheSameWaysOnly) {
    const auto way = [](const std::string& id, const std::string& speed) {
        return R"({"id":)" + id + R"(,"speed":)" + speed +
               R"(,"loop":"1","nodes":{"1":{"x":4,"y":5,"z":6},"0":{"x":1,"y":2,"z":3}}})";
    };
    NavMap::KerisPathData first, second;
    first.ParseJson("[" + way("1", "2.5") + "," + way("2", "3") + "]");
    second.ParseJson("[" + way("1", "4") + "]");
    const auto changed = NavMap::KerisPathData::GetPathData("1");
    EXPECT_THAT(changed->nodes, ElementsAre(Vector3(1, 2, 3), Vector3(4, 5, 6)));
    EXPECT_EQ(*changed->GetValue("speed").Get<float>(), 4);
    EXPECT_EQ(NavMap::KerisPathData::GetPathData("2")->speed, 3);
    EXPECT_FALSE(NavMap::KerisPathData::GetPathData("3"));
    EXPECT_THROW(second.ParseJson("[" + way("1", R"("")") + "]"), JsonError);
}

TEST(SpeechTables, TheAssistantFindsPointsByName) {
    SpeechAssistant::IntentConf table;
    table.ParseJson(R"({"NavWalkTo":[["101","喷泉",["1","-2.5","3"]],["101","湖心亭",["4","5","6"]]]})");
    Vector3 position;
    EXPECT_TRUE(table.TryGetNavWalkPosition(101, "喷泉", position));
    EXPECT_EQ(position, Vector3(1, -2.5f, 3));
    EXPECT_FALSE(table.TryGetNavWalkPosition(102, "喷泉", position));
    EXPECT_EQ(position, Vector3());
    table.ParseJson("{}");
    EXPECT_THAT(table.spaceNavWalkTos, IsEmpty());
}

TEST(SpeechTables, TagsOfALaterTextTakeTheOthersPlace) {
    const std::string text = R"([{"tag":"a","scene":"Plaza","shape":"circle","center":{"x":1},"size":2},
        {"tag":"b","scene":"Plaza","shape":"triangle","center":{"x":1},"size":2},{"tag":"c"}])";
    SpeechAssistant::NolloTags().ParseJson(text);
    SpeechAssistant::NolloTags().ParseJson(text);
    const auto& items = SpeechAssistant::NolloTags::items;
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[0]->shape, SpeechAssistant::NolloTagShape::ShapeCircle);
    EXPECT_EQ(items[0]->center, Vector3(1, 0, 0));
    EXPECT_EQ(items[1]->shape, SpeechAssistant::NolloTagShape::ShapeAll);
    EXPECT_EQ(items[1]->size, 0);
}

TEST(BuildingTables, ProjectsComeFromGoodAnswersOnly) {
    ISV::IsvItemDataList table;
    table.ParseJson(R"({"code":0,"data":[{"project_name":"a","iconUrl":"u","total_size":12,
        "position_info":[{"id":18},{"id":19}]},{"position_order":3,"position_info":[]}]})");
    ASSERT_EQ(table.Count(), 2u);
    const auto& first = dynamic_cast<const ISV::IsvItemData&>(*table[0]);
    EXPECT_EQ(first.spaceId, 18);
    EXPECT_EQ(first.size, 12);
    EXPECT_EQ(first.floor, 1);
    EXPECT_EQ(first.background_png_url, "u");
    EXPECT_EQ(dynamic_cast<const ISV::IsvItemData&>(*table[1]).spaceId, 0);
    table.ParseJson(R"({"data":[{}]})");
    EXPECT_EQ(table.Count(), 0u);

    DiZO::DiZOFloorDataList floors;
    floors.ParseJson(R"([{"FloorIndex":3,"SpaceID":18},{"FloorIndex":4}])");
    EXPECT_EQ(DiZO::DiZOFloorDataList::rooftopIndex, 3);
    EXPECT_EQ(floors.datas.at(1)->spaceID, "0");
}

TEST(BuildingTables, PanelsLogBySeverityWithTheirName) {
    std::vector<std::string> log;
    const auto sink = engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { log.emplace_back(line); });
    const ISV::MansionList list;
    ISV::ISVDebug::Log("a");
    ISV::ISVDebug::Warning("b", "ff0000", list);
    ISV::ISVDebug::forceLevel = 1;
    ISV::ISVDebug::Error("c");
    ISV::ISVDebug::forceLevel = 0;
    engine::Logger::Shared().SetSink(sink);
    EXPECT_THAT(log, ElementsAre(testing::HasSubstr(
                         "<color=#ff0000>Telvo.Zuzi.QEL.Config.Define.ISV.MansionList======b=====</color>")));
}

}  // namespace
