#include "client/world/replica/ProtobufTransUtils.h"
#include "tests/client/world/replica/ReplicaTest.h"

using namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils;
using namespace Telvo::Zuzi::QEL::World::Protocol::Defines;

/// Fixture for the records of single players and NPCs. Their id is 5.
class CharacterTest : public ReplicaTest {
protected:
    static auto Player(const Text& fields) { return ToPlayer(Read<GameObject::MsgPlayer>(Id(5) + fields)); }

    /// Updates a player with the fields `known` by a message with the fields `update`. Returns the events.
    Lines UpdatePlayer(const Text& known, const Text& update) {
        const auto player = Player(known);
        Listen(*player);
        player->ReceivePlayerChanged(*Player(update));
        return TakeHeard();
    }

    /// A player with a value for everything that the tests of updates change.
    const Text ann = Header("strName:'Ann'") + "nSitNO:1 faceModeID:1 facesVersion:1 equipment:'coat'" +
                     Variables(Var("usr.basic_state", "calm") + Var("usr.playing_animation.id", "wave") +
                               Var("usr.playing_animation.time", "10")) +
                     Place("msgPosition{x:1} msgDirection{y:90}");
};

TEST_F(CharacterTest, PlayerUpdateReportsOnlyChangesInOrder) {
    EXPECT_EQ(UpdatePlayer(ann, ann), Lines{});

    const Text manyChanges = Header("strName:'Eve' varPool{arrDelVars:'usr.basic_state'}") +
                             Variables(Var("player_all_gears_status", "hat")) +
                             "nSitNO:3 msgChar{staticID:7} faceModeID:2 mapCurrency{key:1 value{nNum:1}}";
    EXPECT_EQ(UpdatePlayer(ann, manyChanges),
              (Lines{"seat 3", "name Eve, gender 0, clothes 'coat'",
                     "face 2, version 0, token '', surface ''", "shape ''", "gears 'hat'",
                     "state '' with [AllVars]: player_all_gears_status\r\n[DelVars]: usr.basic_state",
                     "currency"}));

    // These lists replace the old ones, even if they're empty.
    EXPECT_EQ(UpdatePlayer(ann, "msgTaskActivity{} msgTask{} msgPackItems{} msgRoleConfigs{}"),
              (Lines{"configs", "package", "tasks", "activities"}));

    // An empty name changes nothing.
    EXPECT_EQ(UpdatePlayer(ann, Header("strName:''") + "msgChar{eGender:Female}"),
              Lines{"name Ann, gender 1, clothes 'coat'"});

    // The avatar's template is only reported together with variables.
    EXPECT_EQ(UpdatePlayer(ann, "msgChar{staticID:7}"), Lines{});
}

TEST_F(CharacterTest, PlayerUpdateReportsShapeAndAnimations) {
    const Text bigShape =
        Variables(Var("usr.shape_shift.avatar_id", 7) + Var("usr.shape_shift.param", "big"));
    EXPECT_EQ(UpdatePlayer(ann, bigShape), Lines{"shape '7 big'"});
    EXPECT_EQ(UpdatePlayer(bigShape, Variables("arrDelVars:'usr.shape_shift.avatar_id'")), Lines{"shape ''"});

    const Text animations =
        Variables(Var("usr.default_avatar_animation", "idle") + Var("usr.avatar_animation", 4));
    EXPECT_EQ(UpdatePlayer(ann, animations), (Lines{"default animation 'idle'", "animation '4'"}));
    // The id and the time of an animation belong together. If an update has only the time, the id is empty.
    EXPECT_EQ(UpdatePlayer(ann, Variables(Var("usr.playing_animation.time", "11"))),
              Lines{"playing '' since '11'"});
}

TEST_F(CharacterTest, PlayerUpdateReportsMoves) {
    EXPECT_EQ(UpdatePlayer(ann, Place("msgPosition{x:4} msgDirection{y:90}")),
              Lines{"walk to (4 0 0) facing (0 90 0), record at (4 0 0)"});
    const Text jumpOnTheSpot = ann + "msgChar{msgMapObj{eAction:WalkAction_JumpStart}}";
    EXPECT_EQ(UpdatePlayer(ann, jumpOnTheSpot),
              Lines{"walk with a jump to (1 0 0) facing (0 90 0), record at (1 0 0)"});
    const Text raisedHand =
        "msgChar{msgMapObj{msgSubPosDirs{bodypart:RightHand msgPosDir{msgPosition{y:1}}}}}";
    EXPECT_EQ(UpdatePlayer(ann, raisedHand), Lines{"right hand at (0 1 0)"});

    // A player on a vehicle moves relative to it. The record keeps the place in the space.
    const Text onVehicle = "msgChar{msgBind{msgBindID{nID:8} msgRelativePosDir{msgPosition{y:2}}}}";
    EXPECT_EQ(UpdatePlayer(ann, onVehicle + Place("msgPosition{x:4}")),
              (Lines{"on vehicle 8", "ride to (0 2 0) facing (0 0 0), record at (1 0 0)"}));
    EXPECT_EQ(UpdatePlayer(onVehicle, onVehicle), Lines{"ride to (0 2 0) facing (0 0 0), record at (0 0 0)"});
    EXPECT_EQ(UpdatePlayer(ann, "msgChar{msgBind{msgBindID{nID:8}}}"), Lines{"on vehicle 8"});
    EXPECT_EQ(UpdatePlayer(onVehicle, Place("msgPosition{x:4}")),
              (Lines{"off vehicle", "walk to (4 0 0) facing (0 0 0), record at (4 0 0)"}));
}

TEST_F(CharacterTest, ThrowingListenerDoesntStopOtherChanges) {
    const auto player = Player("");
    player->OnSitNoChanged += [](auto) { throw std::runtime_error("no such seat"); };
    Listen(*player);

    player->ReceivePlayerChanged(*Player("nSitNO:3 " + Header("strName:'Ann'")));

    EXPECT_EQ(TakeErrors(), Lines{"[QELBase][World.WorldEventCallback]Error:no such seat"});
    EXPECT_EQ(TakeHeard(), Lines{"name Ann, gender 0, clothes ''"});
}

TEST_F(CharacterTest, PlayerRecordNeedsOnlyAnId) {
    const auto player = Player("");
    EXPECT_EQ(player->Id, 5u);
    EXPECT_EQ(player->Type, GameObjectType::Unknown);
    EXPECT_EQ(player->UserId, 0u);
    EXPECT_FALSE(player->Name || player->SitNO || player->StaticId || player->FaceModeId);
    EXPECT_FALSE(player->TransInfo || player->BindInfo || player->Task || player->PackItems);

    const Text onlyName = Header("strName:'Ann'");
    EXPECT_ANY_THROW(ToPlayer(Read<GameObject::MsgPlayer>(onlyName)));
}

TEST_F(CharacterTest, FirstCopyInListBelongsToPlayerRecord) {
    // Players can have their own copies of spaces.
    const auto readCopies = [](const Text& list) {
        return Player(Variables(Var("player.personal_copy.all_list", list)));
    };
    const auto player = readCopies(R"([{"space_id":12,"copy_name":"home"},{"copy_id":9}])");
    EXPECT_EQ(player->SelfSpaceId, 12u);
    EXPECT_EQ(player->SelfCopyName, "home");
    constexpr uint64_t NoId = uint64_t{1} << 63;  // what downloaded modules expect for a missing id
    EXPECT_EQ(player->SelfCopyId, NoId);

    // A player without copies keeps the initial value.
    EXPECT_EQ(readCopies("[]")->SelfCopyId, 0u);
    EXPECT_EQ(TakeErrors(), Lines{});
    EXPECT_EQ(readCopies("[{")->SelfCopyId, 0u);
    EXPECT_EQ(TakeErrors().size(), 1u) << "a damaged list must be logged";
}

TEST_F(CharacterTest, VariablesOfPlayerCanBeNumbers) {
    const auto player = Player(Variables(Var("usr.basic_state", 4) + Var("usr.avatar_animation", 4)));
    EXPECT_EQ(player->Basicstate, "4");
    // Only a text names an animation.
    EXPECT_EQ(player->AvatarAnimation, "");
}

TEST_F(CharacterTest, PlayerRecordHasBelongingsAndProgress) {
    const auto withCoins = Player("mapCurrency{key:1 value{nNum:30 strDes:'coins'}}");
    EXPECT_EQ(withCoins->Currency.at(1)->Num, 30u);
    EXPECT_EQ(withCoins->Currency.at(1)->Des, "coins");

    const auto withItems = Player(
        "msgPackItems{mapPackItems{key:9 value{nNum:2 nPos:4 nNew:true nExpireTime:77 "
        "nStatus:ItemStatus_Used strGrantID:'g' varPool{}}} arrDelItems:8}");
    const PackItem& item = *withItems->PackItems->MapUpdate.at(9);
    EXPECT_EQ(item.Num, 2u);
    EXPECT_EQ(item.Pos, 4u);
    EXPECT_TRUE(item.New);
    EXPECT_EQ(item.LimitTime, 77u);
    EXPECT_EQ(item.ItemStatus, ItemStatus::Used);
    EXPECT_EQ(item.GrantId, "g");
    EXPECT_TRUE(item.Pool);
    EXPECT_EQ(withItems->PackItems->Dels, std::vector<uint64_t>{8});

    const auto withTasks = Player(
        "msgTask{arrMsgTaskDoings{nTaskStatus:EnumTaskStatus_Done "
        "mapConditions{key:3 value:4} activity_id:6} mapTaskFrozens{key:5 value:55} "
        "arrMsgTaskDones:1 arrMsgTaskDels:2}");
    EXPECT_EQ(withTasks->Task->TaskDoings.at(0)->TaskStatus, TaskStatus::Done);
    EXPECT_EQ(withTasks->Task->TaskDoings.at(0)->MapConditions.at(3), 4u);
    EXPECT_EQ(withTasks->Task->TaskDoings.at(0)->ActivityId, 6u);
    EXPECT_EQ(withTasks->Task->TaskFrozens.at(5), 55);
    EXPECT_EQ(withTasks->Task->TaskDones, std::vector<uint64_t>{1});
    EXPECT_EQ(withTasks->Task->TaskDels, std::vector<uint64_t>{2});

    const auto withActivities = Player(
        "msgTaskActivity{arr_activity_doing{is_new:true "
        "map_rewards{key:2 value:true}} arr_activity_frozen{key:7 value:70} "
        "arr_activity_del:3}");
    EXPECT_TRUE(withActivities->Activity->ActivityDoing.at(0)->IsNew);
    EXPECT_TRUE(withActivities->Activity->ActivityDoing.at(0)->MapRewards.at(2));
    EXPECT_EQ(withActivities->Activity->ActivityFrozen.at(7), 70);
    EXPECT_EQ(withActivities->Activity->ActivityDel, std::vector<uint64_t>{3});

    const auto withConfigs = Player("msgRoleConfigs{mapConfigs{key:'k' val:'v'} arrDelConfigs:6}");
    EXPECT_EQ(withConfigs->RoleConfigs->MapConfigs.at(0)->ToString(), "[RoleConfig: Id=0, Key=k,  Val=v]");
    EXPECT_EQ(withConfigs->RoleConfigs->ArrDelConfigs, std::vector<uint64_t>{6});

    const auto functions =
        Player("msgChar{msgClientFunctions{strName:'talk' strParam:'p'}}")->ClientFunctions;
    EXPECT_EQ(functions->at(0)->Param, "p");
}

TEST_F(CharacterTest, NpcUpdateChangesOnlyWhatItContains) {
    const auto npc = ToNpc(Read<GameObject::MsgNpc>(Id(5)));
    Listen(*npc);
    const auto update = [&](const Text& fields) {
        const auto message = Read<GameObject::MsgNpc>(Id(5) + fields);
        npc->Update(*ToNpc(message), message);
        return TakeHeard();
    };
    EXPECT_EQ(update("ownerID{nID:3}"), Lines{});
    EXPECT_EQ(npc->OwnerId, 3u);
    EXPECT_EQ(update("msgChar{msgClientFunctions{strName:'talk'}}"), Lines{"functions talk"});
    EXPECT_EQ(update(Place("msgDirection{y:90}")), Lines{"at (0 0 0) facing (0 90 0)"});
    EXPECT_EQ(update(Place("")), Lines{});
    EXPECT_EQ(npc->ClientFunctions->size(), 1u);
    EXPECT_EQ(npc->ToString(), "[TransformInfo]: dx:0 dy:90 dz:0");

    // The record also keeps the variables of earlier updates. SkinID() is "npc.avatar_id" as a number.
    EXPECT_EQ(npc->SkinID(), 0);
    EXPECT_EQ(update(Variables(Var("npc.avatar_id", "11"))), Lines{"variables [AllVars]: npc.avatar_id"});
    EXPECT_EQ(update(Variables(Var("usr.scale", "2") + Var("npc.avatar_id", "12"))),
              Lines{"variables [AllVars]: npc.avatar_id usr.scale"});
    EXPECT_EQ(update(Variables(Var("usr.scale", "3"))), Lines{"variables [AllVars]: usr.scale"});
    EXPECT_EQ(npc->SkinID(), 12);

    // A variable is deleted twice, but its name is stored only once.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(update(Variables("arrDelVars:'npc.avatar_id'")),
                  Lines{"variables \r\n[DelVars]: npc.avatar_id"});
    }
    EXPECT_EQ(npc->Pool->ToString(), "[AllVars]: npc.avatar_id usr.scale\r\n[DelVars]: npc.avatar_id");

    // Without listeners, the record still changes.
    npc->ClearEvent();
    EXPECT_EQ(update(Variables(Var("npc.avatar_id", "red")) + Place("msgPosition{x:1}")), Lines{});
    EXPECT_EQ(npc->SkinID(), 0) << "red isn't a number";
    EXPECT_EQ(npc->Position().x, 1);
}
