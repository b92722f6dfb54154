#include "client/world/replica/ProtobufTransUtils.h"
#include "tests/client/world/replica/ReplicaTest.h"

using namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils;
using namespace Telvo::Zuzi::QEL::World::Protocol::Defines;

class CharacterTest : public ReplicaTest {
protected:
    static auto Player(const Text& fields) { return ToPlayer(Read<GameObject::MsgPlayer>(Id(5) + fields)); }

    /// Updates a player with the fields `known` by a message with the fields `update`. Returns the events.
    Lines Change(const Text& known, const Text& update) {
        const auto player = Player(known);
        Listen(*player);
        player->ReceivePlayerChanged(*Player(update));
        return TakeHeard();
    }
};

TEST_F(CharacterTest, PlayerUpdateReportsOnlyChangesInOrder) {
    const Text ann = Header("strName:'Ann'") + "nSitNO:1 faceModeID:1 facesVersion:1 equipment:'coat'" +
                     Variables(Var("usr.basic_state", "calm") + Var("usr.playing_animation.id", "wave") +
                               Var("usr.playing_animation.time", "10")) +
                     Place("msgPosition{x:1} msgDirection{y:90}");
    const Text onVehicle = "msgChar{msgBind{msgBindID{nID:8} msgRelativePosDir{msgPosition{y:2}}}}";
    const struct {
        Text what, known, update;
        Lines heard;
    } cases[] = {
        {"the same again", ann, ann, {}},
        {"much at once",
         ann,
         Header("strName:'Eve' varPool{arrDelVars:'usr.basic_state'}") +
             Variables(Var("player_all_gears_status", "hat")) +
             "nSitNO:3 msgChar{staticID:7} faceModeID:2 mapCurrency{key:1 value{nNum:1}}",
         {"seat 3", "attributes Eve 0 coat", "face 2 0 '' ''", "shape ''", "gears 'hat'",
          "state '' with [AllVars]: player_all_gears_status\r\n[DelVars]: usr.basic_state", "currency"}},
        {"records come in full",
         ann,
         "msgTaskActivity{} msgTask{} msgPackItems{} msgRoleConfigs{}",
         {"configs", "package", "tasks", "activities"}},
        {"an empty name says nothing, a gender alone does",
         ann,
         Header("strName:''") + "msgChar{eGender:Female}",
         {"attributes Ann 1 coat"}},
        {"a new template without variables stays quiet", ann, "msgChar{staticID:7}", {}},
        {"a shape",
         ann,
         Variables(Var("usr.shape_shift.avatar_id", 7) + Var("usr.shape_shift.param", "big")),
         {"shape '7 big'"}},
        {"the way back from a shape",
         Variables(Var("usr.shape_shift.avatar_id", 7) + Var("usr.shape_shift.param", "big")),
         Variables("arrDelVars:'usr.shape_shift.avatar_id'"),
         {"shape ''"}},
        {"animations",
         ann,
         Variables(Var("usr.default_avatar_animation", "idle") + Var("usr.avatar_animation", 4)),
         {"default animation 'idle'", "animation '4'"}},
        {"a time alone forgets what was played",
         ann,
         Variables(Var("usr.playing_animation.time", "11")),
         {"playing '' since '11'"}},
        {"a step",
         ann,
         Place("msgPosition{x:4} msgDirection{y:90}"),
         {"move 0 from (4 0 0) to (4 0 0) facing (0 90 0)"}},
        {"a jump on the spot",
         ann,
         ann + "msgChar{msgMapObj{eAction:WalkAction_JumpStart}}",
         {"move 1 from (1 0 0) to (1 0 0) facing (0 90 0)"}},
        {"a pose",
         ann,
         "msgChar{msgMapObj{msgSubPosDirs{bodypart:RightHand msgPosDir{msgPosition{y:1}}}}}",
         {"body 2 at (0 1 0)"}},
        {"onto a vehicle",
         ann,
         onVehicle + Place("msgPosition{x:4}"),
         {"on vehicle 8", "ride 0 from (1 0 0) to (0 2 0) facing (0 0 0)"}},
        {"a vehicle without a place on it", ann, "msgChar{msgBind{msgBindID{nID:8}}}", {"on vehicle 8"}},
        {"the same vehicle", onVehicle, onVehicle, {"ride 0 from (0 0 0) to (0 2 0) facing (0 0 0)"}},
        {"off the vehicle",
         onVehicle,
         Place("msgPosition{x:4}"),
         {"off vehicle", "move 0 from (4 0 0) to (4 0 0) facing (0 0 0)"}},
    };
    for (const auto& c : cases) EXPECT_EQ(Change(c.known, c.update), c.heard) << c.what;
}

TEST_F(CharacterTest, ThrowingListenerDoesntStopOtherChanges) {
    const auto player = Player("");
    player->OnSitNoChanged += [](auto) { throw std::runtime_error("no such seat"); };
    Listen(*player);

    player->ReceivePlayerChanged(*Player("nSitNO:3 " + Header("strName:'Ann'")));

    EXPECT_EQ(TakeHeard(), (Lines{"attributes Ann 0 "}));
    EXPECT_EQ(TakeErrors(), (Lines{"[QELBase][World.WorldEventCallback]Error:no such seat"}));
}

TEST_F(CharacterTest, PlayerRecordLeavesAbsentFieldsEmpty) {
    const Text variables = Variables(
        Var("player.personal_copy.all_list", R"([{"space_id":12,"copy_name":"home"},{"copy_id":9}])") +
        Var("usr.avatar_animation", 4) + Var("usr.basic_state", 4));
    const auto player = Player(variables + "msgChar{msgClientFunctions{strName:'talk' strParam:'p'}}");

    EXPECT_EQ(player->Id, 5u);
    EXPECT_EQ(player->Type, GameObjectType::Unknown);
    EXPECT_EQ(player->UserId, 0u);
    EXPECT_FALSE(player->Name || player->SitNO || player->StaticId || player->FaceModeId);
    EXPECT_FALSE(player->TransInfo || player->BindInfo || player->Task || player->PackItems);

    // The first copy in the list counts. It has no id, which 1 << 63 stands for.
    EXPECT_EQ(player->SelfSpaceId, 12u);
    EXPECT_EQ(player->SelfCopyId, uint64_t{1} << 63);
    EXPECT_EQ(player->SelfCopyName, "home");
    EXPECT_EQ(player->Basicstate, "4");
    // This variable is a number, but only a text names an animation.
    EXPECT_EQ(player->AvatarAnimation, "");
    EXPECT_EQ(player->ClientFunctions->at(0)->Param, "p");
}

TEST_F(CharacterTest, PlayerWithoutValidCopyListHasNoCopy) {
    EXPECT_EQ(Player(Variables(Var("player.personal_copy.all_list", "[]")))->SelfCopyId, 0u);
    EXPECT_EQ(TakeErrors(), Lines{});

    // A damaged list is logged, too.
    EXPECT_EQ(Player(Variables(Var("player.personal_copy.all_list", "[{")))->SelfCopyId, 0u);
    EXPECT_EQ(TakeErrors().size(), 1u);
}

TEST_F(CharacterTest, PlayerWithoutIdIsRefused) {
    EXPECT_ANY_THROW(ToPlayer(Read<GameObject::MsgPlayer>(Header("strName:'nobody'"))));
}

TEST_F(CharacterTest, PlayerRecordHasBelongingsAndProgress) {
    const auto player = Player(
        "mapCurrency{key:1 value{nNum:30 strDes:'coins'}}"
        "msgPackItems{mapPackItems{key:9 value{nNum:2 nPos:4 nNew:true nExpireTime:77 nStatus:ItemStatus_Used"
        "  strGrantID:'g' varPool{}}} arrDelItems:8}"
        "msgTask{arrMsgTaskDoings{nTaskStatus:EnumTaskStatus_Done mapConditions{key:3 value:4} activity_id:6}"
        "  mapTaskFrozens{key:5 value:55} arrMsgTaskDones:1 arrMsgTaskDels:2}"
        "msgTaskActivity{arr_activity_doing{is_new:true map_rewards{key:2 value:true}}"
        "  arr_activity_frozen{key:7 value:70} arr_activity_del:3}"
        "msgRoleConfigs{mapConfigs{key:'k' val:'v'} arrDelConfigs:6}");

    EXPECT_EQ(player->Currency.at(1)->Num, 30u);
    EXPECT_EQ(player->Currency.at(1)->Des, "coins");

    const PackItem& item = *player->PackItems->MapUpdate.at(9);
    EXPECT_EQ(std::tuple(item.Num, item.Pos, item.New, item.LimitTime, item.GrantId),
              std::tuple(2u, 4u, true, 77u, "g"));
    EXPECT_EQ(item.ItemStatus, ItemStatus::Used);
    EXPECT_TRUE(item.Pool);
    EXPECT_EQ(player->PackItems->Dels, std::vector<uint64_t>{8});

    const Task& task = *player->Task;
    EXPECT_EQ(task.TaskDoings.at(0)->TaskStatus, TaskStatus::Done);
    EXPECT_EQ(task.TaskDoings.at(0)->MapConditions.at(3), 4u);
    EXPECT_EQ(task.TaskDoings.at(0)->ActivityId, 6u);
    EXPECT_EQ(task.TaskFrozens.at(5), 55);
    EXPECT_EQ(std::tuple(task.TaskDones, task.TaskDels),
              std::tuple(std::vector<uint64_t>{1}, std::vector<uint64_t>{2}));

    const Activity& activity = *player->Activity;
    EXPECT_TRUE(activity.ActivityDoing.at(0)->IsNew);
    EXPECT_TRUE(activity.ActivityDoing.at(0)->MapRewards.at(2));
    EXPECT_EQ(activity.ActivityFrozen.at(7), 70);
    EXPECT_EQ(activity.ActivityDel, std::vector<uint64_t>{3});

    EXPECT_EQ(player->RoleConfigs->MapConfigs.at(0)->ToString(), "[RoleConfig: Id=0, Key=k,  Val=v]");
    EXPECT_EQ(player->RoleConfigs->ArrDelConfigs, std::vector<uint64_t>{6});
}

TEST_F(CharacterTest, NpcUpdatesMergeIntoRecord) {
    const auto message = [&](const Text& fields) { return Read<GameObject::MsgNpc>(Id(5) + fields); };
    const auto npc = ToNpc(message(""));
    Listen(*npc);
    const auto update = [&](const Text& fields) {
        const auto newer = message(fields);
        npc->Update(*ToNpc(newer), newer);
        return TakeHeard();
    };

    EXPECT_EQ(npc->SkinID(), 0);
    EXPECT_EQ(update("ownerID{nID:3}"), Lines{});
    EXPECT_EQ(npc->OwnerId, 3u);

    // Each update reports the variables that it contains.
    EXPECT_EQ(update(Variables(Var("npc.avatar_id", "11"))), (Lines{"variables [AllVars]: npc.avatar_id"}));
    EXPECT_EQ(update(Variables(Var("usr.scale", "2") + Var("npc.avatar_id", "12"))),
              (Lines{"variables [AllVars]: npc.avatar_id usr.scale"}));
    EXPECT_EQ(npc->SkinID(), 12);

    // The name of a deleted variable is reported each time, but stored only once.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(update(Variables("arrDelVars:'npc.avatar_id'")),
                  (Lines{"variables \r\n[DelVars]: npc.avatar_id"}));
    }
    EXPECT_EQ(npc->Pool->ToString(), "[AllVars]: npc.avatar_id usr.scale\r\n[DelVars]: npc.avatar_id");

    // Functions and place stay as they are if an update doesn't contain them.
    EXPECT_EQ(update("msgChar{msgClientFunctions{strName:'talk'}}"), (Lines{"functions talk"}));
    EXPECT_EQ(update(Place("msgDirection{y:90}")), (Lines{"at (0 0 0) facing (0 90 0)"}));
    EXPECT_EQ(npc->ToString(), "[TransformInfo]: dx:0 dy:90 dz:0");
    EXPECT_EQ(update(Place("")), Lines{});
    EXPECT_EQ(npc->ClientFunctions->size(), 1u);

    // Without listeners, the record still changes. "red" isn't a number.
    npc->ClearEvent();
    EXPECT_EQ(update(Variables(Var("npc.avatar_id", "red")) + Place("msgPosition{x:1}")), Lines{});
    EXPECT_EQ(npc->SkinID(), 0);
}
