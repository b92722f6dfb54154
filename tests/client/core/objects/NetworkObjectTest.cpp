#include "tests/client/core/objects/ObjectTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using NetworkObjectTest = ObjectTest;

/// Returns a pool with one variable.
std::shared_ptr<VarPool> CreatePool(const std::string& name, Defines::VarValue value) {
    const auto pool = std::make_shared<VarPool>();
    pool->AllVars[name] = std::make_shared<VarObj>(std::move(value), true, true, true);
    return pool;
}

// --- Moving and scaling an object

TEST_F(NetworkObjectTest, OnlyTheLastMoveOfAFrameIsSent) {
    NetworkObject* thing = CreateObject(9);

    thing->SetPosition({1, 1, 1});
    thing->SetPosition({1.5f, -0.25f, 3});
    thing->SetRotation(Quaternion::Euler({0, -90, 0}));
    EXPECT_EQ(Round(thing->Transform().Position()), "1.5 -0.25 3");
    EXPECT_EQ(TakePosted(), Lines{});

    app.RunFrame();
    EXPECT_EQ(TakePosted(), Lines{"NPC 9 #moveNpc 1.5 -0.25 3 0 270 0"});
    app.RunFrame();
    EXPECT_EQ(TakePosted(), Lines{});
}

TEST_F(NetworkObjectTest, ServerDoesNotMoveAnObjectThatTheLocalPlayerMoves) {
    constexpr uint64_t Nobody = 0, LocalPlayer = 5, OtherPlayer = 6;
    const struct {
        const char* state;
        uint64_t owner;
        /// Whether the object's first full state has arrived.
        bool isComplete;
        const char* afterUpdate;
        const char* afterPlacing;
    } cases[] = {
        {"without owner", Nobody, true, "1 0 0", "2 0 0"},
        {"of another player", OtherPlayer, true, "1 0 0", "2 0 0"},
        {"of the local player", LocalPlayer, true, "0 0 0", "0 0 0"},
        {"new, of the local player", LocalPlayer, false, "1 0 0", "1 0 0"},
    };
    SetLocalPlayer(LocalPlayer);
    for (const auto& [state, owner, isComplete, afterUpdate, afterPlacing] : cases) {
        NetworkObject* thing = CreateObject(9);
        thing->OwnerId = owner;
        thing->Inited = isComplete;

        thing->UpdateTransform({1, 0, 0}, {});
        EXPECT_EQ(Round(thing->Transform().Position()), afterUpdate) << state;
        thing->ReceivePositionAndRotation({2, 0, 0}, {});
        EXPECT_EQ(Round(thing->Transform().Position()), afterPlacing) << state;
    }
}

TEST_F(NetworkObjectTest, OnlyTheOwnerCanMoveAndScaleAnObject) {
    SetLocalPlayer(5);
    NetworkObject* thing = CreateObject(9);

    // The object has no owner yet.
    TakeErrors();
    thing->SetLocalScale(1.5f);
    thing->SetPositionAndRotation({1, 0, 0}, {}, /*isSync=*/true);
    EXPECT_EQ(TakeErrors(), (Lines{"Only the Owner of NetworkObject can set LocalScale. Call SetOwner first.",
                                   "Only the Owner of NetworkObject can move it. Call SetOwner first."}));
    app.RunFrame();
    EXPECT_EQ(TakePosted(), Lines{});

    thing->OwnerId = 5;
    // This scale differs too little from the present one, 1, to be sent.
    thing->SetLocalScale(1 + 1e-7f);
    thing->SetLocalScale(1.5f);
    thing->SetPositionAndRotation({1, 0, 0}, {}, /*isSync=*/true);
    app.RunFrame();
    EXPECT_EQ(TakePosted(), (Lines{"NPC 9 #setPro Scale 1.5", "NPC 9 #moveNpc 1 0 0 0 0 0"}));
}

TEST_F(NetworkObjectTest, LocalPlayerBecomesOwnerWhenTheServerAgrees) {
    SetLocalPlayer(5);
    NetworkObject* thing = CreateObject(9);

    thing->SetOwner(NoteAnswer("owner"));
    EXPECT_EQ(TakePosted(), Lines{"NPC 9 #setOwner"});

    respond(NetworkErrorCode::InvalidParam, "no");
    EXPECT_FALSE(thing->IsOwner());
    respond(NetworkErrorCode::Success, "done");
    EXPECT_TRUE(thing->IsOwner());
    // 1071 is NetworkErrorCode::InvalidParam.
    EXPECT_EQ(TakeHeard(), (Lines{"owner 1071 no", "owner 0 done"}));
}

TEST_F(NetworkObjectTest, NewOwnerIsIgnoredIfTheObjectHasGotAnotherId) {
    SetLocalPlayer(5);
    NetworkObject* thing = CreateObject(9);

    thing->SetOwner();
    thing->Id = 8;
    respond(NetworkErrorCode::Success, "done");

    EXPECT_FALSE(thing->IsOwner());
}

TEST_F(NetworkObjectTest, OnlyAValidFloatFromTheServerChangesTheScale) {
    constexpr float Unchanged = 1;
    const struct {
        const char* kind;
        Defines::VarValue value;
        float scale;
    } cases[] = {
        {"float", 2.5, 2.5f},
        {"integer", int64_t{2}, Unchanged},
        {"text", std::string("2"), Unchanged},
        {"no value", {}, Unchanged},
        {"not a number", std::nan(""), Unchanged},
        {"too large for a float", 1e39, Unchanged},
    };
    for (const auto& [kind, value, scale] : cases) {
        NetworkObject* thing = CreateObject(9);
        thing->ReceiveVarPool(CreatePool("usr.scale", value), /*timeStamp=*/1);
        EXPECT_EQ(thing->Transform().LocalScale().x, scale) << kind;
    }
}

TEST_F(NetworkObjectTest, ObjectGlidesToItsTargetUnlessThatIsAtLeast50MetresAway) {
    // TweenMove() takes the given time only if the last move was more than five seconds ago.
    app.RunFrame(6);
    NetworkObject* thing = CreateObject(9);
    int arrivals = 0;
    thing->OnTweenMoveCompleteCallback = [&] { ++arrivals; };
    // With this hook, updates from the server only change the target. TweenMove() moves the object.
    thing->OnApplyTransform = [](Vector3, Quaternion) {};
    const auto glideTo = [&](Vector3 target) {
        thing->UpdateTransform(target, {});
        thing->TweenMove(/*minSecs=*/0.5f, /*maxDistance=*/0);
    };

    glideTo({10, 0, 0});
    RunFor(0.25);
    EXPECT_NEAR(thing->Transform().Position().x, 5, 0.2);
    EXPECT_EQ(arrivals, 0);
    RunFor(0.25);
    EXPECT_EQ(Round(thing->Transform().Position()), "10 0 0");
    RunFor(0.1);
    EXPECT_EQ(arrivals, 1);

    // The object has just set out for the first target when the second one comes, 60 metres away.
    glideTo({12, 0, 0});
    glideTo({70, 0, 0});
    EXPECT_EQ(Round(thing->Transform().Position()), "70 0 0");
    RunFor(0.5);
    EXPECT_EQ(Round(thing->Transform().Position()), "70 0 0");
}

TEST_F(NetworkObjectTest, DoorSendsTheFunctionWithTheChosenIndex) {
    auto* door = CreateObject<NetworkTransferNPC>(9);
    const auto createFunction = [](const char* trigger, const char* name) {
        const auto function = std::make_shared<Defines::ClientFunction>();
        function->TriggerType = trigger;
        function->Name = name;
        return function;
    };

    // The door has no functions yet, so this sends nothing.
    door->Transfer(0);

    // Only the indexes 0 and 1 are valid.
    door->ReceiveClientFunctions({createFunction("enter", "Hall"), createFunction("go", "Garden")});
    for (const int index : {-1, 0, 1, 2, 5}) door->Transfer(index);

    EXPECT_EQ(TakePosted(), (Lines{"NPC 9 #enter Hall", "NPC 9 #go Garden"}));
}

// --- The objects of NPCs

/// Fixture for NPCs with the static id 10, which stands for their kind. There are templates for their skins 0
/// and 7: "Skin0" and "Skin7", both with the scale 2. There's no NPC yet.
class NpcTest : public ObjectTest {
protected:
    NpcTest() {
        NetworkSetting& near = *NetworkSetting::Instance();
        near.Init();
        for (const int skin : {0, 7}) {
            near.ObjectPrefabsDict[{10, skin}] = engine::Asset<engine::Template>::Make(
                engine::JsonData::Parse(
                    engine::Format(R"({{"name":"Skin{0}","scale":[2,2,2],"components":[{{"type":"{1}"}}]}})",
                                   skin, engine::ComponentType::Register<NetworkObject>().Name())),
                "test");
        }
    }
    /// Adds an NPC as if the server had reported it, and returns the server's record of it.
    std::shared_ptr<Defines::NpcInfo> AddNpc(uint64_t id, int skin = 0, uint64_t owner = 0) {
        const auto npc = std::make_shared<Defines::NpcInfo>();
        npc->Id = id;
        npc->StaticId = 10;
        npc->LocalSkinID = skin;
        npc->OwnerId = owner;
        session->SolveNearbyNpcAdd(npc, false);
        return npc;
    }
    void RemoveNpc(const std::shared_ptr<Defines::NpcInfo>& npc) { session->SolveNearbyNpcDelete(npc); }
    /// Moves the NPC as if the server had reported it, and returns where its object is then.
    static std::string MoveNpc(Defines::NpcInfo& npc, Vector3 position) {
        npc.OnPositionChanged.Raise(position, {});
        return Round(FindObject(npc.Id)->Transform().Position());
    }

    static NetworkObject* FindObject(uint64_t id) { return NetworkSetting::Instance()->GetObject(id); }
    static std::string NameOfObject(uint64_t id) {
        return FindObject(id) ? FindObject(id)->Owner().Name() : "none";
    }
    static size_t CountVisibleObjects() { return engine::Scenes::Get().FindAll<NetworkObject>().size(); }
};

TEST_F(NpcTest, ObjectIsReusedAsNewForTheNextNpcWithItsSkin) {
    // TweenMove() takes the given time only if the last move was more than five seconds ago.
    app.RunFrame(6);

    // An NPC leaves while its object is scaled, has a move to send, and glides to a target.
    const auto first = AddNpc(1, /*skin=*/7);
    NetworkObject* object = FindObject(1);
    ASSERT_TRUE(object);
    first->OnVarPoolChanged.Raise(CreatePool("usr.scale", 5.0));
    EXPECT_EQ(Round(object->Transform().LocalScale()), "5 5 5");
    object->SetPosition({1, 0, 0});
    object->SetPositionAndRotation({3, 0, 0}, {}, /*isSync=*/false);
    object->TweenMove(/*minSecs=*/0.5f, /*maxDistance=*/0);
    RemoveNpc(first);
    EXPECT_EQ(CountVisibleObjects(), 0u);

    // An NPC with another skin gets another object.
    AddNpc(2, /*skin=*/0);
    EXPECT_EQ(NameOfObject(2), "Skin0");

    // The next one with the same skin gets the object, with the scale of the template. It doesn't move on.
    AddNpc(3, /*skin=*/7);
    EXPECT_EQ(FindObject(3), object);
    EXPECT_EQ(Round(object->Transform().LocalScale()), "2 2 2");
    RunFor(1);
    EXPECT_EQ(Round(object->Transform().Position()), "0 0 0");
    EXPECT_EQ(TakePosted(), Lines{});
}

TEST_F(NpcTest, ScriptThatScalesAnObjectIsToldWhenTheScaleIsReset) {
    const auto npc = AddNpc(1);
    Lines scales;
    FindObject(1)->OnApplyScale = [&](Vector3 scale) { scales.push_back(Round(scale)); };

    npc->OnVarPoolChanged.Raise(CreatePool("usr.scale", 5.0));
    RemoveNpc(npc);

    EXPECT_EQ(scales, (Lines{"5 5 5", "1 1 1"}));
}

TEST_F(NpcTest, NpcGetsAnotherObjectWhenItsSkinChangesOrIsRemoved) {
    const auto npc = AddNpc(1, /*skin=*/0);

    npc->OnVarPoolChanged.Raise(CreatePool("npc.avatar_id", std::string("7")));
    EXPECT_EQ(NameOfObject(1), "Skin7");
    EXPECT_EQ(CountVisibleObjects(), 1u);
    EXPECT_EQ(MoveNpc(*npc, {4, 0, 0}), "4 0 0");

    const auto removal = std::make_shared<VarPool>();
    removal->DelVars = {"npc.avatar_id"};
    npc->OnVarPoolChanged.Raise(removal);
    EXPECT_EQ(NameOfObject(1), "Skin0");
    EXPECT_EQ(CountVisibleObjects(), 1u);
    EXPECT_EQ(MoveNpc(*npc, {5, 0, 0}), "5 0 0");
}

TEST_F(NpcTest, NpcKeepsItsObjectIfTheNewSkinIsInvalidOrTheSame) {
    const auto npc = AddNpc(1, /*skin=*/7);
    const NetworkObject* object = FindObject(1);
    for (const std::string skin : {"x0", "", "7"}) {
        npc->OnVarPoolChanged.Raise(CreatePool("npc.avatar_id", skin));
        EXPECT_EQ(FindObject(1), object) << skin;
        EXPECT_EQ(CountVisibleObjects(), 1u) << skin;
    }
    EXPECT_EQ(MoveNpc(*npc, {4, 0, 0}), "4 0 0");
}

TEST_F(NpcTest, NextNpcWithTheSameIdGetsAnObjectHoweverTheFirstWasRemoved) {
    NetworkSetting& registry = *NetworkSetting::Instance();
    const std::pair<const char*, std::function<void()>> removals[] = {
        {"Destroy", [&] { FindObject(1)->Owner().Destroy(); }},
        {"DeleteAllObjects", [&] { registry.DeleteAllObjects(); }},
        {"RemoveAllObjects", [&] { registry.RemoveAllObjects().at(0)->Owner().Destroy(); }},
    };
    for (const auto& [way, removeObject] : removals) {
        SCOPED_TRACE(way);
        AddNpc(1);
        removeObject();
        EXPECT_FALSE(FindObject(1));

        const auto next = AddNpc(1);
        ASSERT_TRUE(FindObject(1));
        EXPECT_EQ(MoveNpc(*next, {4, 0, 0}), "4 0 0");

        RemoveNpc(next);
        EXPECT_EQ(CountVisibleObjects(), 0u);
        EXPECT_FALSE(registry.DeleteObject(1));  // it's gone already
    }
}

TEST_F(NpcTest, ObjectOfTheSceneIsHiddenUntilAnObjectOfItsKindIsNeeded) {
    NetworkObject* lamp = CreateObject(0);
    lamp->StaticId = 20;
    NetworkObject* createdByClient = CreateObject(0);
    createdByClient->IsStatic = false;

    NetworkSetting::Instance()->Init();
    EXPECT_FALSE(lamp->Owner().ActiveInHierarchy());
    EXPECT_TRUE(createdByClient->Owner().ActiveInHierarchy());

    const NetworkObject* needed = NetworkManager::InstantiateNetworkObject(
        /*staticId=*/20, /*skinID=*/0, 1, 2, 3, 0, 90, 0, /*parent=*/nullptr, /*global=*/false);
    EXPECT_EQ(needed, lamp);
    EXPECT_TRUE(lamp->Owner().ActiveInHierarchy());
    EXPECT_EQ(Round(lamp->Transform().Position()), "1 2 3");
    EXPECT_EQ(Round(lamp->Transform().Euler()), "0 90 0");
}

/// Fixture in which the local player, id 5, has requested an object at 1 2 3. The server gives it the id 9.
class NewObjectTest : public NpcTest {
protected:
    NewObjectTest() {
        SetLocalPlayer(5);
        session->CreateNetworkObject(/*staticId=*/10, /*skinID=*/0, /*parent=*/nullptr, 1, 2, 3, 0, 90, 0,
                                     [this](auto, const auto&, NetworkObject* object) { created = object; });
    }
    void AnswerRequest() {
        library.Answer("world_create_npc_object", Success,
                       Read<QELBase::Proto::SCInteractionRes>("InstanceID{nID:9}"));
    }

    /// Has no value before the answer, and null if no object was created.
    std::optional<NetworkObject*> created;
};

TEST_F(NewObjectTest, ObjectBelongsToThePlayerWhoHasRequestedIt) {
    // The fixture has requested an object at 1 2 3, as player 5. The answer gives it the id 9.
    EXPECT_FALSE(created.has_value());
    AnswerRequest();
    NetworkObject* object = FindObject(9);
    ASSERT_TRUE(object);
    EXPECT_EQ(created, object);
    EXPECT_EQ(Round(object->Position()), "1 2 3");

    // It belongs to the player when the server reports it.
    AddNpc(9, /*skin=*/0, /*owner=*/5);
    EXPECT_EQ(FindObject(9), object);
    EXPECT_TRUE(object->IsOwner());
    EXPECT_TRUE(object->Inited);
    EXPECT_TRUE(NetworkSetting::Instance()->GetNpc(9));
}

TEST_F(NewObjectTest, NoObjectIsCreatedIfTheLocalPlayerHasLeftTheSpace) {
    EnterSpace(/*worldId=*/1, /*spaceId=*/2);

    AnswerRequest();

    EXPECT_EQ(created, nullptr);
    EXPECT_FALSE(FindObject(9));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
