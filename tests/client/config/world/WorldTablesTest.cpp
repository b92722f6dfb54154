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

// --- Characters

TEST(NpcTables, CharacterIsReadFromText) {
    Npc::NPCData table;
    table.ParseJson(R"([{"NpcID":"5","NpcId":5,"NpcName":"小语","BubbleDialogID":"3|7","NpcScript":"a|b",
        "BillBoardOffset":"1.5","AITree":[{"ID":1,"PositionZ":4,"AnimName":"idle"}]}])");
    const auto npc = table.NonPlayerDatas.at(5);
    EXPECT_EQ(npc->NpcName, "小语");
    EXPECT_THAT(npc->BubbleDialogID, ElementsAre(3, 7));
    EXPECT_THAT(npc->NpcScript, ElementsAre("a", "b"));
    EXPECT_EQ(npc->BillBoardOffset, 1.5f);
    EXPECT_EQ(npc->AITree.at(0).PositionZ, 4);
}

TEST(NpcTables, CharacterWithoutDialogOrRoutineIsRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"no dialog", R"([{"NpcID":6,"AITree":[]}])"},
        {"a dialog that is no number", R"([{"NpcID":6,"BubbleDialogID":"1|x","AITree":[]}])"},
        {"no routine", R"([{"NpcID":6,"BubbleDialogID":"1"}])"},
    };
    Npc::NPCData table;
    for (const auto& [what, text] : cases) EXPECT_THROW(table.ParseJson(text), JsonError) << what;
}

// The steward is a character that suggests events, actions and locations.
TEST(NpcTables, NewTextReplacesStewardsListsUnlessItIsDamaged) {
    Npc::NPCExplore table;
    const std::string text = R"({"event":[{"event_id":1,"event_title":"灯会"}],"action":[],
        "location":[{"location_id":"9","location_name":"湖心亭","lo_rewards":"1001=2,1002=5,7"}]})";

    // The second time, the rows of the first text must be gone.
    table.ParseJson(text);
    table.ParseJson(text);
    EXPECT_EQ(table.EventItems.size(), 1u);
    EXPECT_EQ(table.GetEventItem("1")->Title, "灯会");
    EXPECT_FALSE(table.GetActionItem("1"));

    // Rewards are pairs of an item's id and a count. The "7" has no count, so it's left out.
    EXPECT_THAT(table.GetLocationItem("9")->GetRewardData(), ElementsAre(Pair(1001, 2), Pair(1002, 5)));

    // This text has no events, but an incomplete action. So the old events stay.
    EXPECT_THROW(table.ParseJson(R"({"event":[],"action":[{"action_id":1}],"location":[]})"), JsonError);
    EXPECT_EQ(table.EventItems.size(), 1u);
}

TEST(NpcTables, RewardsNeedACountAndDifferentItems) {
    Npc::AssistStewardBaseItem item;
    EXPECT_THAT(item.GetRewardData(), IsEmpty());

    item.rewards = "1001";  // no count
    EXPECT_THAT(item.GetRewardData(), IsEmpty());

    item.rewards = "1=2,1=3";  // the same item twice
    EXPECT_THROW(item.GetRewardData(), engine::InvalidArgumentError);

    item.rewards = "1=x";  // a count that is no number
    EXPECT_THROW(item.GetRewardData(), JsonError);
}

// --- The map

/// Fixture that resets the two static settings of the map at the end: the main space's id, and the highest
/// level. Both are 0 at first.
class MapTest : public testing::Test {
protected:
    ~MapTest() override {
        NavMap::MapData::MainSpaceID = 0;
        NavMap::SpaceData::maxLevel = 0;
    }

    /// Returns the text of a space with one area. Both are at (1, 2.5, 3). `area` has the area's other
    /// members.
    static std::string SpaceWithArea(const std::string& id, const std::string& area) {
        constexpr const char* Place = R"({"x":1,"y":"2.5","z":3})";
        return R"([{"space_id":)" + id + R"(,"space_center":)" + Place + R"(,"areas":[{"position":)" + Place +
               R"(,"position_Navi":)" + Place + "," + area + "}]}]";
    }
    static std::shared_ptr<NavMap::AreaData> ReadArea(const std::string& area) {
        NavMap::MapData table;
        table.ParseJson(SpaceWithArea("7", area));
        return table.spaceDatas.at(7)->areaDatas.at(0);
    }
};

TEST_F(MapTest, SpaceWithIdZeroGetsTheMainSpacesId) {
    NavMap::MapData::MainSpaceID = 42;
    NavMap::MapData table;
    table.ParseJson(SpaceWithArea("0", R"("layerLevel":"1")"));
    EXPECT_EQ(table.spaceDatas.at(42)->spaceId, 42u);
    EXPECT_EQ(table.spaceDatas.at(42)->spaceCenetr, Vector3(1, 2.5f, 3));
}

TEST_F(MapTest, AreaIsReadFromText) {
    const auto area =
        ReadArea(R"("layerLevel":"1,2,3","name":"听 雨\\u00A0茶馆","desc":"一\\n二","position_Navi_Mid":"")");

    // The texts contain escaped characters. Plain spaces are removed.
    EXPECT_EQ(area->name, "听雨\u00A0茶馆");
    EXPECT_EQ(area->desc, "一\n二");

    // Positions on the way count only if they are a list.
    EXPECT_FALSE(area->position_nav_mid);
    EXPECT_TRUE(ReadArea(R"("layerLevel":"1","position_Navi_Mid":[])")->position_nav_mid);
}

// An area has five levels, 3 by default. The map uses 2 * maxLevel + 1 of them, and only these are read.
TEST_F(MapTest, AreaHasAsManyLevelsAsTheMap) {
    EXPECT_THAT(ReadArea(R"("layerLevel":"1,2,3")")->layerLevel, ElementsAre(1, 3, 3, 3, 3));
    EXPECT_THROW(ReadArea(R"("name":"x")"), JsonError);  // no levels at all

    NavMap::SpaceData::maxLevel = 5;
    EXPECT_THAT(ReadArea(R"("layerLevel":"1,2,1,2,1,2,1")")->layerLevel, ElementsAre(1, 2, 1, 2, 1));
}

TEST(PathTables, LaterTableReplacesOnlyPathsWithSameId) {
    const auto makePath = [](const std::string& id, const std::string& speed) {
        return R"({"id":)" + id + R"(,"speed":)" + speed +
               R"(,"loop":"1","nodes":{"1":{"x":4,"y":5,"z":6},"0":{"x":1,"y":2,"z":3}}})";
    };
    // All tables share their paths.
    NavMap::KerisPathData first, second;
    first.ParseJson("[" + makePath("1", "2.5") + "," + makePath("2", "3") + "]");
    second.ParseJson("[" + makePath("1", "4") + "]");

    const auto replaced = NavMap::KerisPathData::GetPathData("1");
    EXPECT_EQ(*replaced->GetValue("speed").Get<float>(), 4);
    EXPECT_EQ(NavMap::KerisPathData::GetPathData("2")->speed, 3);
    EXPECT_FALSE(NavMap::KerisPathData::GetPathData("3"));

    // The nodes are sorted by their number.
    EXPECT_THAT(replaced->nodes, ElementsAre(Vector3(1, 2, 3), Vector3(4, 5, 6)));

    const std::string emptySpeed = R"("")";
    EXPECT_THROW(second.ParseJson("[" + makePath("1", emptySpeed) + "]"), JsonError);
}

// --- The speech assistant

TEST(SpeechTables, PointIsFoundBySpaceAndName) {
    SpeechAssistant::IntentConf table;
    table.ParseJson(R"({"NavWalkTo":[["101","喷泉",["1","-2.5","3"]],["101","湖心亭",["4","5","6"]]]})");
    Vector3 position;
    EXPECT_TRUE(table.TryGetNavWalkPosition(101, "喷泉", position));
    EXPECT_EQ(position, Vector3(1, -2.5f, 3));

    // Another space has no such point. The position is reset.
    EXPECT_FALSE(table.TryGetNavWalkPosition(102, "喷泉", position));
    EXPECT_EQ(position, Vector3());

    // A text without points removes the old ones.
    table.ParseJson("{}");
    EXPECT_THAT(table.spaceNavWalkTos, IsEmpty());
}

TEST(SpeechTables, NewTextReplacesTags) {
    // "b" has an unknown shape. "c" has no scene, so it's left out.
    const std::string text = R"([{"tag":"a","scene":"Plaza","shape":"circle","center":{"x":1},"size":2},
        {"tag":"b","scene":"Plaza","shape":"triangle","center":{"x":1},"size":2},{"tag":"c"}])";
    // All tables share their tags. The second time, those of the first text must be gone.
    SpeechAssistant::NolloTags().ParseJson(text);
    SpeechAssistant::NolloTags().ParseJson(text);
    const auto& items = SpeechAssistant::NolloTags::items;
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[0]->shape, SpeechAssistant::NolloTagShape::ShapeCircle);
    EXPECT_EQ(items[0]->center, Vector3(1, 0, 0));

    // A tag with an unknown shape stands for the whole scene, which has no size.
    EXPECT_EQ(items[1]->shape, SpeechAssistant::NolloTagShape::ShapeAll);
    EXPECT_EQ(items[1]->size, 0);
}

// --- Buildings

TEST(BuildingTables, ProjectsAreReadFromAnswer) {
    ISV::IsvItemDataList table;
    table.ParseJson(R"({"code":0,"data":[{"project_name":"a","iconUrl":"u","total_size":12,
        "position_info":[{"id":18},{"id":19}]},{"position_order":3,"position_info":[]}]})");
    ASSERT_EQ(table.Count(), 2u);

    // A project belongs to the first space in "position_info".
    const auto& first = dynamic_cast<const ISV::IsvItemData&>(*table[0]);
    EXPECT_EQ(first.spaceId, 18);
    EXPECT_EQ(first.size, 12);
    EXPECT_EQ(first.floor, 1);  // the default, since the text has no "position_order"
    EXPECT_EQ(first.background_png_url, "u");
    EXPECT_EQ(dynamic_cast<const ISV::IsvItemData&>(*table[1]).spaceId, 0);

    // An answer without "code" isn't valid. It removes the old projects.
    table.ParseJson(R"({"data":[{}]})");
    EXPECT_EQ(table.Count(), 0u);
}

TEST(BuildingTables, RooftopIsTheFloorWithSpace18) {
    DiZO::DiZOFloorDataList floors;
    floors.ParseJson(R"([{"FloorIndex":3,"SpaceID":18},{"FloorIndex":4}])");
    EXPECT_EQ(DiZO::DiZOFloorDataList::rooftopIndex, 3);
    EXPECT_EQ(floors.datas.at(1)->spaceID, "0");  // the default
}

TEST(BuildingTables, PanelsLogOnlyWarningsAndErrors) {
    std::vector<std::string> log;
    const auto oldSink = engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { log.emplace_back(line); });

    ISV::ISVDebug::Log("a");
    const ISV::MansionList origin;
    ISV::ISVDebug::Warning("b", "ff0000", origin);
    // `forceLevel` replaces the level of all messages. 1 is that of Log().
    ISV::ISVDebug::forceLevel = 1;
    ISV::ISVDebug::Error("c");
    ISV::ISVDebug::forceLevel = 0;
    engine::Logger::Shared().SetSink(oldSink);

    // Only "b" is logged, with the class of its origin.
    EXPECT_THAT(log, ElementsAre(testing::HasSubstr(
                         "<color=#ff0000>Telvo.Zuzi.QEL.Config.Define.ISV.MansionList======b=====</color>")));
}

}  // namespace
