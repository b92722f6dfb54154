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
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

// --- Characters

TEST(NpcTables, CharacterIsReadFromText) {
    Npc::NPCData table;
    table.ParseJson(R"([{"NpcID":"5","NpcName":"小语","BubbleDialogID":"3|7","NpcScript":"greet|dance",
        "BillBoardOffset":"1.5","AITree":[{"PositionZ":4}]}])");
    const auto npc = table.NonPlayerDatas.at(5);
    EXPECT_EQ(npc->NpcName, "小语");
    EXPECT_THAT(npc->BubbleDialogID, ElementsAre(3, 7));
    EXPECT_THAT(npc->NpcScript, ElementsAre("greet", "dance"));
    EXPECT_EQ(npc->BillBoardOffset, 1.5f);
    EXPECT_EQ(npc->AITree.at(0).PositionZ, 4);
}

TEST(NpcTables, CharacterWithoutDialogOrRoutineIsRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"no dialog", R"([{"AITree":[]}])"},
        {"a dialog that is no number", R"([{"BubbleDialogID":"1|x","AITree":[]}])"},
        {"no routine", R"([{"BubbleDialogID":"1"}])"},
    };
    Npc::NPCData table;
    for (const auto& [what, text] : cases) EXPECT_THROW(table.ParseJson(text), JsonError) << what;
}

// --- The steward, a character that suggests events, actions and locations

TEST(Steward, NewTextReplacesTheEventsUnlessItIsDamaged) {
    Npc::NPCExplore table;
    table.ParseJson(R"({"event":[{"event_id":1,"event_title":"Market"}],"action":[],"location":[]})");
    table.ParseJson(R"({"event":[{"event_id":2,"event_title":"灯会"}],"action":[],"location":[]})");
    EXPECT_EQ(table.EventItems.size(), 1u);
    EXPECT_EQ(table.GetEventItem("2")->Title, "灯会");

    // This text has no events, and an incomplete action.
    EXPECT_THROW(table.ParseJson(R"({"event":[],"action":[{"action_id":1}],"location":[]})"), JsonError);
    EXPECT_EQ(table.EventItems.size(), 1u);
}

TEST(Steward, LocationIsFoundOnlyAmongLocations) {
    Npc::NPCExplore table;
    table.ParseJson(R"({"event":[],"action":[],
        "location":[{"location_id":"9","location_name":"Pavilion","lo_rewards":"1001=2"}]})");
    EXPECT_EQ(table.GetLocationItem("9")->rewards, "1001=2");
    EXPECT_FALSE(table.GetActionItem("9"));
}

std::map<int64_t, int32_t> ReadRewards(const std::string& text) {
    Npc::AssistStewardBaseItem item;
    item.rewards = text;
    return item.GetRewardData();
}

TEST(StewardRewards, RewardsNeedACountAndDifferentItems) {
    EXPECT_THAT(ReadRewards("1001=2,1002=5,1003"), ElementsAre(Pair(1001, 2), Pair(1002, 5)));
    EXPECT_THAT(ReadRewards("1003"), IsEmpty());
    EXPECT_THAT(ReadRewards(""), IsEmpty());
    EXPECT_THROW(ReadRewards("1001=2,1001=3"), engine::InvalidArgumentError);
    EXPECT_THROW(ReadRewards("1001=x"), JsonError);
}

// --- The map

/// Fixture that resets the two static settings of the map at the end. Both are 0 at first.
class MapTest : public testing::Test {
protected:
    ~MapTest() override {
        NavMap::MapData::MainSpaceID = 0;
        NavMap::SpaceData::maxLevel = 0;
    }

    /// Reads an area with these JSON members, in addition to its positions and levels.
    static std::shared_ptr<NavMap::AreaData> ReadArea(const std::string& members,
                                                      const std::string& levels = "1") {
        constexpr const char* Origin = R"({"x":0,"y":0,"z":0})";
        NavMap::MapData table;
        table.ParseJson(R"([{"space_id":7,"space_center":)" + std::string(Origin) +
                        R"(,"areas":[{"position":)" + Origin + R"(,"position_Navi":)" + Origin +
                        R"(,"layerLevel":")" + levels + R"(",)" + members + "}]}]");
        return table.spaceDatas.at(7)->areaDatas.at(0);
    }
    static std::array<int32_t, 5> ReadLevels(const std::string& levels) {
        return ReadArea(R"("name":"")", levels)->layerLevel;
    }
};

TEST_F(MapTest, SpaceWithIdZeroIsTheMainSpace) {
    NavMap::MapData::MainSpaceID = 42;
    NavMap::MapData table;
    table.ParseJson(R"([{"space_id":0,"space_center":{"x":1,"y":"2.5","z":3},"areas":[]}])");
    EXPECT_EQ(table.spaceDatas.at(42)->spaceId, 42u);
    EXPECT_EQ(table.spaceDatas.at(42)->spaceCenetr, Vector3(1, 2.5f, 3));
}

TEST_F(MapTest, TextsOfAreaAreReadWithoutSpacesAndEscapeSequences) {
    // The parsed JSON still has a backslash and an n, for example, in place of a line break.
    const auto area = ReadArea(R"("name":"听 雨\\u00A0茶馆","desc":"一\\n二")");
    EXPECT_EQ(area->name, "听雨\u00A0茶馆");
    EXPECT_EQ(area->desc, "一\n二");
}

TEST_F(MapTest, PositionsOnTheWayMustBeAList) {
    EXPECT_TRUE(ReadArea(R"("position_Navi_Mid":[])")->position_nav_mid);
    EXPECT_FALSE(ReadArea(R"("position_Navi_Mid":"")")->position_nav_mid);
}

TEST_F(MapTest, OnlyLevelsThatTheMapHasAreRead) {
    const std::string sevenLevels = "1,2,1,2,1,2,1";
    constexpr int32_t Unread = 3;
    NavMap::SpaceData::maxLevel = 0;  // the map has one level
    EXPECT_THAT(ReadLevels(sevenLevels), ElementsAre(1, Unread, Unread, Unread, Unread));
    NavMap::SpaceData::maxLevel = 1;  // the map has three levels
    EXPECT_THAT(ReadLevels(sevenLevels), ElementsAre(1, 2, 1, Unread, Unread));
    NavMap::SpaceData::maxLevel = 5;  // the map has eleven levels
    EXPECT_THAT(ReadLevels(sevenLevels), ElementsAre(1, 2, 1, 2, 1));
    EXPECT_THROW(ReadLevels(""), JsonError);
}

// --- Paths, which all tables share

TEST(PathTables, LaterTableReplacesOnlyPathWithSameId) {
    NavMap::KerisPathData first, second;
    first.ParseJson(R"([{"id":1,"speed":2.5,"loop":1,"nodes":{}},{"id":2,"speed":3,"loop":1,"nodes":{}}])");
    second.ParseJson(R"([{"id":1,"speed":4,"loop":"1",
        "nodes":{"1":{"x":4,"y":5,"z":6},"0":{"x":1,"y":2,"z":3}}}])");
    const auto replaced = NavMap::KerisPathData::GetPathData("1");
    EXPECT_EQ(*replaced->GetValue("speed").Get<float>(), 4);
    EXPECT_THAT(replaced->nodes, ElementsAre(Vector3(1, 2, 3), Vector3(4, 5, 6)));  // sorted by number
    EXPECT_EQ(NavMap::KerisPathData::GetPathData("2")->speed, 3);
    EXPECT_FALSE(NavMap::KerisPathData::GetPathData("3"));
}

TEST(PathTables, PathWithoutSpeedIsRefused) {
    NavMap::KerisPathData table;
    EXPECT_THROW(table.ParseJson(R"([{"id":12,"speed":"","loop":1,"nodes":{}}])"), JsonError);
}

// --- The speech assistant

TEST(SpeechTables, PointIsFoundBySpaceAndName) {
    SpeechAssistant::IntentConf table;
    table.ParseJson(
        R"({"NavWalkTo":[["101","fountain",["1","-2.5","3"]],["101","pavilion",["4","5","6"]]]})");
    Vector3 position;
    EXPECT_TRUE(table.TryGetNavWalkPosition(101, "fountain", position));
    EXPECT_EQ(position, Vector3(1, -2.5f, 3));
    EXPECT_FALSE(table.TryGetNavWalkPosition(102, "fountain", position));
    EXPECT_EQ(position, Vector3());

    // A text without points removes the old ones.
    table.ParseJson("{}");
    EXPECT_THAT(table.spaceNavWalkTos, IsEmpty());
}

// A tag is a name for a part of a scene. All tables share their tags.

TEST(SpeechTables, NewTextReplacesTheTagsOfAllTables) {
    SpeechAssistant::NolloTags first, second;
    first.ParseJson(R"([{"tag":"stage","scene":"Theatre"}])");
    second.ParseJson(R"([{"tag":"fountain","scene":"Plaza"}])");
    ASSERT_EQ(SpeechAssistant::NolloTags::items.size(), 1u);
    EXPECT_EQ(SpeechAssistant::NolloTags::items[0]->tag, "fountain");
}

TEST(SpeechTables, TagWithUnknownShapeStandsForTheWholeScene) {
    SpeechAssistant::NolloTags table;
    table.ParseJson(R"([{"tag":"a","scene":"Plaza","shape":"circle","center":{"x":1},"size":2},
        {"tag":"b","scene":"Plaza","shape":"triangle","center":{"x":1},"size":2}])");
    const SpeechAssistant::NolloTagItem &circle = *table.items.at(0), &triangle = *table.items.at(1);
    EXPECT_EQ(circle.shape, SpeechAssistant::NolloTagShape::ShapeCircle);
    EXPECT_EQ(circle.center, Vector3(1, 0, 0));
    EXPECT_EQ(circle.size, 2);
    EXPECT_EQ(triangle.shape, SpeechAssistant::NolloTagShape::ShapeAll);
    EXPECT_EQ(triangle.size, 0);
}

TEST(SpeechTables, TagWithoutSceneIsLeftOut) {
    SpeechAssistant::NolloTags table;
    table.ParseJson(R"([{"tag":"fountain"}])");
    EXPECT_THAT(table.items, IsEmpty());
}

// --- Buildings

/// Returns a project, such as a gallery, from the server's list.
ISV::IsvItemData ReadProject(const std::string& project) {
    ISV::IsvItemDataList table;
    table.ParseJson(R"({"code":0,"data":[)" + project + "]}");
    return dynamic_cast<const ISV::IsvItemData&>(*table[0]);
}

TEST(BuildingTables, ProjectIsReadFromText) {
    const auto project = ReadProject(R"({"iconUrl":"gallery.png","total_size":12,"position_order":3,
        "position_info":[{"id":18},{"id":19}]})");
    EXPECT_EQ(project.background_png_url, "gallery.png");
    EXPECT_EQ(project.size, 12);
    EXPECT_EQ(project.floor, 3);
    EXPECT_EQ(project.spaceId, 18);  // the first of its spaces

    EXPECT_EQ(ReadProject("{}").floor, 1);
    EXPECT_EQ(ReadProject(R"({"position_info":[]})").spaceId, 0);
}

TEST(BuildingTables, ResponseWithoutCodeRemovesTheOldProjects) {
    ISV::IsvItemDataList table;
    table.ParseJson(R"({"code":0,"data":[{},{}]})");
    EXPECT_EQ(table.Count(), 2u);
    table.ParseJson(R"({"data":[{}]})");
    EXPECT_EQ(table.Count(), 0u);
}

TEST(BuildingTables, RooftopIsTheFloorWithSpace18) {
    DiZO::DiZOFloorDataList floors;
    floors.ParseJson(R"([{"FloorIndex":3,"SpaceID":18},{"FloorIndex":4}])");
    EXPECT_EQ(DiZO::DiZOFloorDataList::rooftopIndex, 3);
    EXPECT_EQ(floors.datas.at(1)->spaceID, "0");  // the default
}

TEST(BuildingTables, OnlyWarningsAndErrorsAreLogged) {
    std::vector<std::string> log;
    const auto oldSink = engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { log.emplace_back(line); });
    ISV::ISVDebug::Log("The lift moves");
    ISV::ISVDebug::Error("The lift is stuck");
    const ISV::MansionList source;
    ISV::ISVDebug::Warning("The lift is full", "ff0000", source);

    // Give all messages the level of Log().
    ISV::ISVDebug::forceLevel = 1;
    ISV::ISVDebug::Error("The lift is stuck again");
    ISV::ISVDebug::forceLevel = 0;
    engine::Logger::Shared().SetSink(oldSink);

    EXPECT_THAT(log, ElementsAre(HasSubstr("The lift is stuck"),
                                 HasSubstr("<color=#ff0000>Telvo.Zuzi.QEL.Config.Define.ISV."
                                           "MansionList======The lift is full=====</color>")));
}

}  // namespace
