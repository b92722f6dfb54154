#include "client/world/replica/WorldContext.h"

#include "client/world/replica/ProtobufTransUtils.h"
#include "tests/client/world/replica/ReplicaTest.h"

using namespace Telvo::Zuzi::QEL::World::Core;
using namespace Telvo::Zuzi::QEL::World::Protocol::Defines;
using QELBase::Proto::SCEnterWordSpaceUpd;
using QELBase::Proto::SCInteractionUpd;
using QELBase::Proto::SCMsgNearbyUpd;
using QELBase::Proto::SCRoleListRes;

/// Fixture with an empty world. `heard` gets a line for each world event, such as "enter player 5".
class WorldContextTest : public ReplicaTest {
protected:
    WorldContextTest() {
        worldEvent += [this](WorldEventType type, WorldErrorCode, int32_t, const engine::Payload& data) {
            const auto player = data.GetShared<PlayerInfo>();
            const auto npc = data.GetShared<NpcInfo>();
            const auto* text = data.Get<std::string>();
            using enum WorldEventType;
            static std::map<WorldEventType, std::string> names = {{NEARBY_PLAYER_ENTER, "enter"},
                                                                  {NEARBY_NPC_ADD, "add"},
                                                                  {NEARBY_PLAYER_LEAVE, "leave"},
                                                                  {NEARBY_NPC_DELETE, "delete"},
                                                                  {REPLACE_LOGOUT, "replace"}};
            heard.push_back(engine::Format("{0} {1}{2}", names[type],
                                           player ? "player " + engine::ToText(player->Id)
                                           : npc  ? "npc " + engine::ToText(npc->Id)
                                           : text ? *text
                                                  : "unknown",
                                           npc || player ? IsNear(player, npc) : ""));
        };
    }

    const char* IsNear(const std::shared_ptr<PlayerInfo>& player, const std::shared_ptr<NpcInfo>& npc) const {
        const auto* nearPlayer = player ? world.NearByPlayers().Find(player->Id) : nullptr;
        const auto* nearNpc = npc ? world.NearByObjects().Find(npc->Id) : nullptr;
        return (nearPlayer && *nearPlayer == player) || (nearNpc && *nearNpc == npc) ? ""
                                                                                     : " that isn't near";
    }

    static Text Player(uint64_t id, const Text& fields = "") { return "msgPlayer{" + Id(id) + fields + "} "; }
    static Text Npc(uint64_t id, const Text& fields = "") { return "msgNpc{" + Id(id) + fields + "} "; }
    /// Returns the part of a nearby update that contains these objects as messages, not as bytes.
    static Text AddOrUpdate(const Text& objects) { return "arrAddOrUpdObjs{" + objects + "} "; }

    /// Sends an update of what is nearby. It also contains the objects in `packed`, as bytes. Returns the
    /// events.
    Lines UpdateNearby(const Text& fields, const std::vector<Text>& packed = {}) {
        auto message = Read<SCMsgNearbyUpd>(fields);
        for (const Text& object : packed) {
            const auto any = Read<QELBase::Proto::GameObject::MsgAnyMapObject>(object);
            message.add_bytesaddorupdobjs(any.SerializeAsString());
        }
        world.SolveNearByUpd(message, worldEvent);
        return TakeHeard();
    }
    /// Sends the list of the user's roles. The first one becomes the current player.
    void SendRoles(const Text& fields) { world.UpdateRoleList(Read<SCRoleListRes>(fields)); }
    /// Lets the local player enter space 2. `time`: the server's time in milliseconds.
    std::shared_ptr<EnterWorldUpd> EnterSpace(const Text& player, uint64_t time = 0) {
        return world.SolveEnterWorldUpd(
            Read<SCEnterWordSpaceUpd>("msgWorld{msgObject{instanceID{nID:1}}}"
                                      "msgWorldSpace{msgObject{instanceID{nID:2}}}"
                                      "msgPlayer{" +
                                      player + "}"),
            time);
    }

    WorldContext world;
    WorldEventList worldEvent;
};

TEST_F(WorldContextTest, NearbyUpdatesAddChangeAndRemoveObjects) {
    EXPECT_EQ(UpdateNearby(AddOrUpdate(Player(5)) + AddOrUpdate(Npc(6) + Player(7))),
              (Lines{"enter player 5", "enter player 7", "add npc 6"}));
    const auto five = world.NearByPlayers().At(5);
    const auto seven = world.NearByPlayers().At(7);
    Listen(*seven);

    // An update can have packed objects. Its other ones, such as player 9, are then ignored.
    EXPECT_EQ(UpdateNearby(AddOrUpdate(Player(9)),
                           /*packed=*/{Player(7, "nSitNO:3"), Npc(6, Variables(Var("colour", "red")))}),
              Lines{"seat 3"});
    EXPECT_EQ(world.NearByPlayers().At(7), seven);
    EXPECT_EQ(world.NearByObjects().At(6)->Pool->ToString(), "[AllVars]: colour");

    // An update removes objects before it adds others. So player 5 comes back as a new object. There's no
    // NPC 8, and player 7 stays, because the removed item only has the same id.
    const Text removed =
        "arrDelIDs{nID:5 eType:Player} arrDelIDs{nID:8 eType:Npc} arrDelIDs{nID:7 eType:Item}";
    EXPECT_EQ(UpdateNearby(removed + AddOrUpdate(Player(5))),
              (Lines{"leave player 5", "delete unknown", "enter player 5"}));
    EXPECT_NE(world.NearByPlayers().At(5), five);
    EXPECT_EQ(world.NearByPlayers().At(7), seven);
    EXPECT_EQ(world.NearByPlayers().Count(), 2u);
}

TEST_F(WorldContextTest, ErrorsDontStopNearbyUpdate) {
    // Bytes that can't be parsed, a player without data together with an NPC, and a valid player.
    EXPECT_EQ(UpdateNearby(R"(bytesAddOrUpdObjs:'\xff')", {"msgPlayer{}" + Npc(6), Player(7)}),
              (Lines{"add npc 6", "enter player 7"}));
    const Text error = "[QELBase][World.WorldEventCallback]Error:";
    EXPECT_EQ(TakeErrors(),
              (Lines{error + "1 bytes can't be parsed as MsgAnyMapObject", error + "No MsgChar"}));

    // This listener removes itself and throws. It still gets all events of the update that removes it.
    WorldEventList::Handler clumsy = [&](auto&&...) {
        worldEvent -= clumsy;
        throw std::runtime_error("not now");
    };
    worldEvent += clumsy;
    EXPECT_EQ(UpdateNearby("arrDelIDs{nID:7 eType:Player}" + AddOrUpdate(Player(5)) + AddOrUpdate(Npc(8))),
              (Lines{"leave player 7", "enter player 5", "add npc 8"}));
    EXPECT_EQ(TakeErrors(), (Lines{error + "not now", error + "not now", error + "not now"}));
    EXPECT_EQ(world.NearByPlayers().Count(), 1u);

    UpdateNearby(AddOrUpdate(Player(9)));
    EXPECT_EQ(TakeErrors(), Lines{});
}

TEST_F(WorldContextTest, WalksAndPosesReachOnlyNearbyPlayers) {
    UpdateNearby(AddOrUpdate(Player(5, Place("msgPosition{x:1}"))));
    const auto player = world.NearByPlayers().At(5);
    Listen(*player);
    const auto walk = [&](const Text& fields) {
        world.SolvePlayerWalk(
            Read<QELBase::Proto::CSCliPlayerWalkReq>("msgDir{y:90} msgStartPos{x:1}" + fields));
        return TakeHeard();
    };
    EXPECT_EQ(walk("msgPlayerID{nID:5} msgEndPos{x:3}"),
              Lines{"walk to (3 0 0) facing (0 90 0), record at (1 0 0)"});
    EXPECT_EQ(player->Position().x, 3);
    EXPECT_EQ(walk("msgPlayerID{nID:6} msgEndPos{x:4}"), Lines{}) << "player 6 isn't near";
    EXPECT_ANY_THROW(walk("msgPlayerID{nID:5}")) << "the end is missing";

    const auto pose = [&](const Text& fields) {
        world.SolveBodyChange(
            Read<QELBase::Proto::CSCliBodyPartChgPosReq>("msgPlayerID{nID:5} bodyPart:LeftHand " + fields));
        return TakeHeard();
    };
    EXPECT_EQ(pose("msgPosDir{msgPosition{y:1} msgDirection{}}"), Lines{"left hand at (0 1 0)"});
    EXPECT_TRUE(player->SubTransInfo.Empty()) << "only poses that the record already has are updated";
    EXPECT_ANY_THROW(pose("")) << "the place is missing";
}

TEST_F(WorldContextTest, CommandReachesAddresseesOrElseLocalPlayer) {
    SendRoles("arrPlayerList{" + Id(1) + "}");
    UpdateNearby(AddOrUpdate(Player(5)) + AddOrUpdate(Npc(6)));
    const auto note = [this](const Text& receiver) {
        return [=, this](const Text& command) { heard.push_back(receiver + " gets " + command); };
    };
    world.CurrentPlayer()->OnReceiveInteractionUpd += note("local player");
    world.NearByPlayers().At(5)->OnReceiveInteractionUpd += note("player 5");
    world.NearByObjects().At(6)->OnReceiveInteractionUpd += note("npc 6");

    world.SolveInteractionUpd(Read<SCInteractionUpd>("strCmd:'wave'"), worldEvent);
    EXPECT_EQ(TakeHeard(), Lines{"local player gets wave"});

    // NPC 7 isn't near, and items get no commands.
    world.SolveInteractionUpd(
        Read<SCInteractionUpd>("strCmd:'wave' dstIDs{nID:5 eType:Player} dstIDs{nID:6 eType:Npc}"
                               "dstIDs{nID:7 eType:Npc} dstIDs{nID:5 eType:Item}"),
        worldEvent);
    EXPECT_EQ(TakeHeard(), (Lines{"player 5 gets wave", "npc 6 gets wave"}));
}

TEST_F(WorldContextTest, LoginElsewhereClearsWorldAfterItsEvent) {
    SendRoles("arrPlayerList{" + Id(1) + "}");
    UpdateNearby(AddOrUpdate(Player(5)) + AddOrUpdate(Npc(6)));
    worldEvent += [&](auto&&...) { EXPECT_TRUE(world.CurrentPlayer()); };

    // With an addressee, this is a command like any other.
    Listen(*world.NearByPlayers().At(5));
    world.SolveInteractionUpd(Read<SCInteractionUpd>("strCmd:'$replace_logout' dstIDs{nID:5 eType:Player}"),
                              worldEvent);
    EXPECT_EQ(TakeHeard(), Lines{"command '$replace_logout'"});
    EXPECT_TRUE(world.CurrentPlayer());

    world.SolveInteractionUpd(Read<SCInteractionUpd>("strCmd:'$replace_logout'"), worldEvent);
    EXPECT_EQ(TakeHeard(), Lines{"replace $replace_logout"});
    EXPECT_FALSE(world.CurrentPlayer());
    EXPECT_TRUE(world.NearByPlayers().Empty());
    EXPECT_TRUE(world.NearByObjects().Empty());
}

TEST_F(WorldContextTest, CurrentPlayerComesFromRoleListOrEnteredSpace) {
    SendRoles("arrPlayerList{" + Id(1) + "} arrPlayerList{" + Id(2) + "}");
    const auto player = world.CurrentPlayer();
    EXPECT_EQ(player, world.RoleList[0]);

    // With a new list, the same object takes over the values of the first role that has an id.
    player->Equipment = "coat";
    SendRoles("arrPlayerList{" + Header("strName:'no id'") + "} arrPlayerList{" + Id(3) +
              Header("strName:'Eve'") + "}");
    EXPECT_EQ(TakeErrors().size(), 1u) << "the role without an id must be logged";
    EXPECT_EQ(world.CurrentPlayer(), player);
    EXPECT_EQ(player->Id, 3u);
    EXPECT_EQ(player->Name, "Eve");
    EXPECT_EQ(player->Equipment, "coat");

    // The role that enters a space becomes the current player.
    SendRoles("arrPlayerList{" + Id(3) + "} arrPlayerList{" + Id(4) + "}");
    const auto entered = EnterSpace(Player(4, Header("strName:'Ann'")));
    EXPECT_EQ(entered->Player, world.RoleList[1]);
    EXPECT_EQ(entered->Player, world.CurrentPlayer());
    EXPECT_EQ(entered->Player->Name, "Ann");

    // That role may also be missing in the list.
    SendRoles("");
    EXPECT_FALSE(world.CurrentPlayer());
    EXPECT_EQ(EnterSpace(Player(9))->Player->Id, 9u);
}

TEST_F(WorldContextTest, DamagedTimeLimitsCountAsNone) {
    // The role list has the time limits of avatar models as JSON.
    SendRoles(R"(modelConfig:'[{"id":7}]')");
    EXPECT_EQ(world.AvatarExpire.Count(), 1u);
    SendRoles("modelConfig:'[{'");
    EXPECT_TRUE(world.AvatarExpire.IsNone());
    EXPECT_EQ(TakeErrors().size(), 1u);
}

TEST_F(WorldContextTest, EnteringSpaceReturnsPlayersPlace) {
    const auto first = EnterSpace(Player(4, Place("msgPosition{x:1} msgDirection{y:90}")), /*time=*/7);
    EXPECT_EQ(first->World, world.CurrentWorld);
    EXPECT_EQ(first->Space, world.CurrentSpace);
    EXPECT_EQ(first->InitPosition.x, 1);
    // The direction of 90 degrees is to the right.
    const engine::Vector3 ahead = *first->InitRotation * engine::Vector3::Forward();
    EXPECT_EQ(ahead, engine::Vector3::Right());

    // Without a place in the message, the position is zero, but the rotation stays.
    const auto next = EnterSpace(Player(4), /*time=*/8);
    EXPECT_EQ(next->InitPosition, engine::Vector3());
    EXPECT_EQ(next->InitRotation, first->InitRotation);

    // A player without an id can't enter, which changes nothing.
    EXPECT_ANY_THROW(EnterSpace("", /*time=*/9));
    EXPECT_ANY_THROW(EnterSpace("msgPlayer{nUserID:4}", /*time=*/9));
    EXPECT_EQ(world.EnterWorldSpaceTimestamp, 8u);
}

TEST_F(WorldContextTest, EnteringSpaceReturnsRemainingChatBan) {
    // The player's second ban ends at second 1000. The times below are milliseconds.
    const Text ban =
        Variables(Var("user.forbidchat.cur_cnt", 2) + Var("user.forbidchat.unforbid_time", 1000));
    const auto banned = EnterSpace(Player(4, ban), /*time=*/999'500);
    EXPECT_EQ(banned->ForbidCnt, 2);
    EXPECT_EQ(banned->UnForbidTime, 1);
    EXPECT_EQ(EnterSpace(Player(4))->UnForbidTime, 1) << "a message without a ban changes nothing";
    EXPECT_EQ(EnterSpace(Player(4, ban), /*time=*/1'000'000)->UnForbidTime, 0);

    // The number of bans is kept after the session, but not for another player.
    world.Clear();
    EXPECT_EQ(world.ForbidCnt, 2);
    EXPECT_EQ(EnterSpace(Player(5))->ForbidCnt, 0);
}

TEST_F(WorldContextTest, ChangedSpaceHasVariablesAndIdOfItsCopy) {
    const auto read = [&](const Text& fields) {
        return world.ExtractSpaceParam(
            Read<QELBase::Proto::GameObject::MsgWorldSpace>("msgObject{" + fields + "}"));
    };
    const auto copy = read("instanceID{nID:3 eType:Copy} varPool{" + Var("hour", 5) + "arrDelVars:'fog'}");
    EXPECT_EQ(copy->CurrentSpaceCopyId, 3u);
    EXPECT_EQ(copy->SpaceParam, R"({"AllVars":{"hour":5},"DelVars":["fog"]})");

    const auto original = read("instanceID{nID:3 eType:WorldSpace}");
    EXPECT_EQ(original->CurrentSpaceCopyId, 0u);
    EXPECT_EQ(original->SpaceParam, "");
}
