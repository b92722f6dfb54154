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
    static Text Plain(const Text& object) { return "arrAddOrUpdObjs{" + object + "} "; }

    /// Sends an update of what is nearby, with `packed` objects as bytes. Returns the events.
    Lines UpdateNearby(const Text& fields, const std::vector<Text>& packed = {}) {
        auto message = Read<SCMsgNearbyUpd>(fields);
        for (const Text& object : packed) {
            const auto any = Read<QELBase::Proto::GameObject::MsgAnyMapObject>(object);
            message.add_bytesaddorupdobjs(any.SerializeAsString());
        }
        world.SolveNearByUpd(message, worldEvent);
        return TakeHeard();
    }
    std::shared_ptr<EnterWorldUpd> Enter(const Text& player, uint64_t time = 0) {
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

TEST_F(WorldContextTest, NearbyUpdateRemovesObjectsBeforeItAddsOthers) {
    EXPECT_EQ(UpdateNearby(Plain(Player(5)) + Plain(Npc(6) + Player(7))),
              (Lines{"enter player 5", "enter player 7", "add npc 6"}));
    const auto before = world.NearByPlayers().At(5);
    const auto kept = world.NearByPlayers().At(7);
    Listen(*kept);

    // Player 5 is removed and comes back as a new object. Player 7 only changes, since it's removed as an
    // item, which it isn't. If there are packed objects, plain ones such as player 9 are ignored.
    EXPECT_EQ(
        UpdateNearby("arrDelIDs{nID:5 eType:Player} arrDelIDs{nID:8 eType:Npc} arrDelIDs{nID:7 eType:Item}" +
                         Plain(Player(9)),
                     {Player(5), Player(7, "nSitNO:3"), Npc(6, Variables(Var("a", "b")))}),
        (Lines{"leave player 5", "delete unknown", "enter player 5", "seat 3"}));

    EXPECT_NE(world.NearByPlayers().At(5), before);
    EXPECT_EQ(world.NearByPlayers().At(7), kept);
    EXPECT_EQ(world.NearByPlayers().Count(), 2u);
    EXPECT_EQ(world.NearByObjects().At(6)->Pool->ToString(), "[AllVars]: a");
}

TEST_F(WorldContextTest, ThrowingListenerOrDamagedObjectDoesntStopUpdate) {
    // This listener removes itself and throws.
    engine::Event<WorldEventType, WorldErrorCode, int32_t, const engine::Payload&>::Handler once =
        [&](WorldEventType, WorldErrorCode, int32_t, const engine::Payload&) {
            worldEvent -= once;
            throw std::runtime_error("not now");
        };

    UpdateNearby(Plain(Player(5)));
    worldEvent += once;

    // The update also has a player without data, and bytes that can't be parsed.
    auto message = Read<SCMsgNearbyUpd>("arrDelIDs{nID:5 eType:Player}");
    for (const Text& object : {Text("msgPlayer{}") + Npc(6), Player(7)}) {
        message.add_bytesaddorupdobjs(
            Read<QELBase::Proto::GameObject::MsgAnyMapObject>(object).SerializeAsString());
    }
    message.add_bytesaddorupdobjs("\xff");

    world.SolveNearByUpd(message, worldEvent);

    EXPECT_EQ(TakeHeard(), (Lines{"leave player 5", "add npc 6", "enter player 7"}));
    const Text line = "[QELBase][World.WorldEventCallback]Error:";
    // A listener that removes itself still gets the other events of the same update.
    EXPECT_EQ(TakeErrors(), (Lines{line + "not now", line + "No MsgChar", line + "not now", line + "not now",
                                   line + "1 bytes can't be parsed as MsgAnyMapObject"}));
    EXPECT_EQ(world.NearByPlayers().Count(), 1u);

    // The listener is gone, so the next update logs nothing.
    UpdateNearby(Plain(Player(8)));
    EXPECT_EQ(TakeErrors(), Lines{});
}

TEST_F(WorldContextTest, WalksAndPosesReachOnlyNearbyPlayers) {
    UpdateNearby(Plain(Player(5, Place("msgPosition{x:1}"))));
    const auto player = world.NearByPlayers().At(5);
    Listen(*player);
    const Text vectors = "msgDir{y:90} msgStartPos{x:1} ";
    const auto walk = [&](const Text& fields) {
        world.SolvePlayerWalk(Read<QELBase::Proto::CSCliPlayerWalkReq>(fields));
    };
    const auto pose = [&](const Text& fields) {
        world.SolveBodyChange(Read<QELBase::Proto::CSCliBodyPartChgPosReq>(fields));
    };

    // Player 6 isn't near. A walk without its end and a pose without its place are errors.
    walk("msgPlayerID{nID:5} msgEndPos{x:3}" + vectors);
    walk("msgPlayerID{nID:6} msgEndPos{x:4}" + vectors);
    EXPECT_ANY_THROW(walk("msgPlayerID{nID:5}" + vectors));
    pose("msgPlayerID{nID:5} bodyPart:LeftHand msgPosDir{msgPosition{y:1} msgDirection{}}");
    EXPECT_ANY_THROW(pose("msgPlayerID{nID:5} bodyPart:LeftHand"));

    EXPECT_EQ(TakeHeard(), (Lines{"move 0 from (1 0 0) to (3 0 0) facing (0 90 0)", "body 1 at (0 1 0)"}));
    EXPECT_EQ(player->Position().x, 3);
    EXPECT_TRUE(player->SubTransInfo.Empty());
}

TEST_F(WorldContextTest, CommandReachesAddresseesOrElseOwnPlayer) {
    world.UpdateRoleList(Read<SCRoleListRes>("arrPlayerList{" + Id(1) + "}"));
    UpdateNearby(Plain(Player(5)) + Plain(Npc(6)));
    Listen(*world.CurrentPlayer());
    Listen(*world.NearByPlayers().At(5));
    Listen(*world.NearByObjects().At(6));
    const auto command = [&](const Text& fields) {
        world.SolveInteractionUpd(Read<SCInteractionUpd>(fields), worldEvent);
        return TakeHeard();
    };

    EXPECT_EQ(command("strCmd:'wave'"), (Lines{"command 'wave'"}));

    // Of the addressees, only player 5 and NPC 6 are near. For them, this is a command like any other.
    EXPECT_EQ(command("strCmd:'$replace_logout' dstIDs{nID:5 eType:Player} dstIDs{nID:6 eType:Npc}"
                      "dstIDs{nID:7 eType:Npc} dstIDs{nID:5 eType:Item}"),
              (Lines{"command '$replace_logout'", "command '$replace_logout'"}));
    ASSERT_TRUE(world.CurrentPlayer());

    // Without addressees, it means that the account has signed in elsewhere. Listeners are told before the
    // world is cleared.
    worldEvent += [&](auto&&...) { EXPECT_TRUE(world.CurrentPlayer()); };
    EXPECT_EQ(command("strCmd:'$replace_logout'"), (Lines{"replace $replace_logout"}));
    EXPECT_FALSE(world.CurrentPlayer());
    EXPECT_TRUE(world.NearByPlayers().Empty());
    EXPECT_TRUE(world.NearByObjects().Empty());
}

TEST_F(WorldContextTest, CurrentPlayerStaysSameObjectInNewRoleList) {
    const auto roles = [&](const Text& fields) { world.UpdateRoleList(Read<SCRoleListRes>(fields)); };
    // The first role of the list becomes the current player.
    roles("arrPlayerList{" + Id(1) + "} arrPlayerList{" + Id(2) + "} modelConfig:'[{\"id\":7}]'");
    const auto own = world.CurrentPlayer();
    EXPECT_EQ(own, world.RoleList[0]);
    EXPECT_EQ(world.AvatarExpire.Count(), 1u);

    // The next list has a role without an id, and a damaged configuration. Both are logged. The current
    // player takes over the values of the first valid role.
    own->Equipment = "coat";
    roles("arrPlayerList{" + Header("strName:'no id'") + "} arrPlayerList{" + Id(3) +
          Header("strName:'Eve'") + "} modelConfig:'[{'");
    EXPECT_EQ(TakeErrors().size(), 2u);
    EXPECT_TRUE(world.AvatarExpire.IsNone());
    EXPECT_EQ(world.CurrentPlayer(), own);
    EXPECT_EQ(own->Id, 3u);
    EXPECT_EQ(own->Name, "Eve");
    EXPECT_EQ(own->Equipment, "coat");

    // Entering the world with another role of the list makes that one the current player.
    roles("arrPlayerList{" + Id(3) + "} arrPlayerList{" + Id(4) + "}");
    const auto entered = Enter(Player(4, Header("strName:'Ann'")));
    EXPECT_EQ(entered->Player, world.RoleList[1]);
    EXPECT_EQ(entered->Player, world.CurrentPlayer());
    EXPECT_EQ(entered->Player->Name, "Ann");

    // Without roles, there is no current player until one enters the world.
    roles("");
    EXPECT_FALSE(world.CurrentPlayer());
    EXPECT_EQ(Enter(Player(9))->Player->Id, 9u);
}

TEST_F(WorldContextTest, EnteringSpaceReturnsPlaceAndChatBan) {
    // The ban lasts until second 1000. The first player enters half a second before that.
    const Text ban =
        Variables(Var("user.forbidchat.cur_cnt", 2) + Var("user.forbidchat.unforbid_time", 1000));
    const auto first = Enter(Player(4, ban + Place("msgPosition{x:1} msgDirection{y:90}")), 999'500);
    EXPECT_EQ(first->ForbidCnt, 2);
    EXPECT_EQ(first->UnForbidTime, 1);
    EXPECT_EQ(first->InitPosition.x, 1);
    const engine::Vector3 ahead = *first->InitRotation * engine::Vector3::Forward();
    EXPECT_EQ(ahead, engine::Vector3::Right());
    EXPECT_EQ(first->World, world.CurrentWorld);
    EXPECT_EQ(first->Space, world.CurrentSpace);

    // What the next message doesn't contain stays as it was, except for the position.
    const auto next = Enter(Player(4));
    EXPECT_EQ(next->InitPosition, engine::Vector3());
    EXPECT_EQ(next->InitRotation, first->InitRotation);
    EXPECT_EQ(next->UnForbidTime, 1);
    EXPECT_EQ(Enter(Player(4, ban), 1'000'000)->UnForbidTime, 0);

    // Another account has its own bans.
    world.Clear();
    EXPECT_EQ(world.ForbidCnt, 2);
    EXPECT_EQ(Enter(Player(5), 7)->ForbidCnt, 0);

    // A player without an id can't enter.
    EXPECT_ANY_THROW(Enter("", 8));
    EXPECT_ANY_THROW(Enter("msgPlayer{nUserID:4}", 8));
    EXPECT_EQ(world.EnterWorldSpaceTimestamp, 7u);
}

TEST_F(WorldContextTest, SpaceReportsVariablesAndItsCopyId) {
    const auto change = [&](const Text& fields) {
        const auto space = Read<QELBase::Proto::GameObject::MsgWorldSpace>("msgObject{" + fields + "}");
        const auto changed = world.ExtractSpaceParam(space);
        return engine::Format("{0} {1}", changed->CurrentSpaceCopyId, changed->SpaceParam);
    };

    EXPECT_EQ(change("instanceID{nID:3 eType:Copy} varPool{" + Var("n", 5) + "arrDelVars:'d'}"),
              R"(3 {"AllVars":{"n":5},"DelVars":["d"]})");
    // A space that is no copy has the copy id 0.
    EXPECT_EQ(change("instanceID{nID:3 eType:WorldSpace}"), "0 ");
}
