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
    EXPECT_TRUE(posted.empty());

    // The second frame has nothing more to send.
    app.RunFrame();
    app.RunFrame();
    EXPECT_EQ(TakePosted(), Lines{"NPC 9 #moveNpc 1.5 -0.25 3 0 270 0"});
}

TEST_F(NetworkObjectTest, ServerDoesNotMoveAnObjectThatTheLocalPlayerMoves) {
    constexpr uint64_t Nobody = 0, LocalPlayer = 5, OtherPlayer = 6;
    const struct {
        uint64_t owner;
        /// Whether the object is complete. Until then, even its owner gets its position from the server.
        bool isComplete;
        const char* afterUpdate;
        const char* afterPlacing;
    } cases[] = {
        {Nobody, true, "1 0 0", "2 0 0"},
        {OtherPlayer, true, "1 0 0", "2 0 0"},
        {LocalPlayer, false, "1 0 0", "1 0 0"},
        {LocalPlayer, true, "0 0 0", "0 0 0"},
    };
    SetLocalPlayer(LocalPlayer);
    for (const auto& c : cases) {
        SCOPED_TRACE(engine::Format("owner {0}, complete {1}", c.owner, c.isComplete));
        NetworkObject* thing = CreateObject(9);
        thing->OwnerId = c.owner;
        thing->Inited = c.isComplete;

        thing->UpdateTransform({1, 0, 0}, {});
        EXPECT_EQ(Round(thing->Transform().Position()), c.afterUpdate);

        thing->ReceivePositionAndRotation({2, 0, 0}, {});
        EXPECT_EQ(Round(thing->Transform().Position()), c.afterPlacing);
    }
}

TEST_F(NetworkObjectTest, OnlyTheOwnerCanMoveAndScaleAnObject) {
    SetLocalPlayer(5);
    NetworkObject* thing = CreateObject(9);

    // The object has no owner yet. Each call logs an error.
    TakeErrors();
    thing->SetLocalScale(2);
    thing->SetPositionAndRotation({1, 0, 0}, {}, /*isSync=*/true);
    EXPECT_EQ(TakeErrors().size(), 2u);
    EXPECT_TRUE(posted.empty());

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

    response(NetworkErrorCode::InvalidParam, "no");
    EXPECT_FALSE(thing->IsOwner());
    response(NetworkErrorCode::Success, "");
    EXPECT_TRUE(thing->IsOwner());
    // 1071 is NetworkErrorCode::InvalidParam.
    EXPECT_EQ(TakeHeard(), (Lines{"owner 1071 no", "owner 0 "}));
}

TEST_F(NetworkObjectTest, NewOwnerIsIgnoredIfTheObjectHasGotAnotherId) {
    SetLocalPlayer(5);
    NetworkObject* thing = CreateObject(9);

    // Objects are reused under another id. This happens before the response arrives.
    thing->SetOwner();
    thing->Id = 8;
    response(NetworkErrorCode::Success, "");

    EXPECT_FALSE(thing->IsOwner());
}

TEST_F(NetworkObjectTest, OnlyAValidFloatFromTheServerChangesTheScale) {
    const struct {
        const char* kind;
        Defines::VarValue value;
        float scale;
    } cases[] = {
        {"float", 2.5, 2.5f}, {"integer", int64_t(2), 1},        {"text", std::string("2"), 1},
        {"no value", {}, 1},  {"not a number", std::nan(""), 1}, {"too large for a float", 1e39, 1},
    };
    for (const auto& c : cases) {
        NetworkObject* thing = CreateObject(9);
        thing->ReceiveVarPool(CreatePool("usr.scale", c.value), 1);
        EXPECT_EQ(thing->Transform().LocalScale().x, c.scale) << c.kind;
    }
}

TEST_F(NetworkObjectTest, ObjectGlidesToItsTargetUnlessThatIsAtLeast50MetresAway) {
    // The last move was so long ago that the next one takes the time that is passed to TweenMove().
    RunFor(6);
    NetworkObject* thing = CreateObject(9);
    int arrivals = 0;
    thing->OnTweenMoveCompleteCallback = [&] { ++arrivals; };
    // Updates from the server only change the target. TweenMove() moves the object.
    thing->OnApplyTransform = [](Vector3, Quaternion) {};
    const auto moveTo = [&](Vector3 target) {
        thing->UpdateTransform(target, {});
        thing->TweenMove(/*minSecs=*/0.5f, /*maxDistance=*/0);
    };

    // After half of the time, the object is halfway.
    moveTo({10, 0, 0});
    RunFor(0.25);
    EXPECT_NEAR(thing->Transform().Position().x, 5, 0.2);
    RunFor(0.25);
    EXPECT_EQ(Round(thing->Transform().Position()), "10 0 0");
    RunFor(0.1);
    EXPECT_EQ(arrivals, 1);

    // The object has just set out for the first target when the second one comes, 60 metres away.
    moveTo({12, 0, 0});
    moveTo({70, 0, 0});
    RunFor(0.1);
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
    door->ReceiveClientFunctions({createFunction("T", "N"), createFunction("go", "Garden")});
    for (const int index : {-1, 0, 1, 5}) door->Transfer(index);

    EXPECT_EQ(TakePosted(), (Lines{"NPC 9 #T N", "NPC 9 #go Garden"}));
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
    std::shared_ptr<Defines::NpcInfo> AddNpc(uint64_t id, int skin, uint64_t owner = 0) {
        const auto npc = std::make_shared<Defines::NpcInfo>();
        npc->Id = id;
        npc->StaticId = 10;
        npc->LocalSkinID = skin;
        npc->OwnerId = owner;
        session->SolveNearbyNpcAdd(npc, false);
        return npc;
    }
    void RemoveNpc(const std::shared_ptr<Defines::NpcInfo>& npc) { session->SolveNearbyNpcDelete(npc); }

    static NetworkObject* FindObject(uint64_t id) { return NetworkSetting::Instance()->GetObject(id); }
    static std::string NameOfObject(uint64_t id) {
        return FindObject(id) ? FindObject(id)->Owner().Name() : "none";
    }
    static size_t CountVisibleObjects() { return engine::Scenes::Get().FindAll<NetworkObject>().size(); }
};

TEST_F(NpcTest, ObjectIsReusedAsNewForTheNextNpcWithItsSkin) {
    // An NPC leaves while its object is scaled and moving.
    const auto first = AddNpc(1, /*skin=*/7);
    NetworkObject* object = FindObject(1);
    ASSERT_TRUE(object);
    object->UpdateScale(CreatePool("usr.scale", 5.0));
    object->SetPosition({3, 0, 0});
    object->TweenMove(1, 0);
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
    EXPECT_TRUE(posted.empty()) << posted.front();
}

TEST_F(NpcTest, ScriptThatScalesAnObjectIsToldWhenTheScaleIsReset) {
    const auto npc = AddNpc(1, 0);
    Lines scales;
    FindObject(1)->OnApplyScale = [&](Vector3 scale) { scales.push_back(Round(scale)); };

    npc->OnVarPoolChanged.Raise(CreatePool("usr.scale", 5.0));
    RemoveNpc(npc);

    EXPECT_EQ(scales, (Lines{"5 5 5", "1 1 1"}));
}

TEST_F(NpcTest, NpcGetsAnotherObjectWhenItsSkinChangesToAValidOne) {
    const auto npc = AddNpc(1, 0);
    const struct {
        const char* change;
        /// Null if the variable with the skin is removed.
        const char* skin;
        const char* shown;
    } cases[] = {
        {"same skin", "0", "Skin0"}, {"no number", "x7", "Skin0"},  {"other skin", "7", "Skin7"},
        {"empty text", "", "Skin7"}, {"removed", nullptr, "Skin0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.change);
        auto change = std::make_shared<VarPool>();
        if (c.skin)
            change = CreatePool("npc.avatar_id", std::string(c.skin));
        else
            change->DelVars = {"npc.avatar_id"};

        npc->OnVarPoolChanged.Raise(change);
        EXPECT_EQ(NameOfObject(1), c.shown);
        EXPECT_EQ(CountVisibleObjects(), 1u);

        // The object that shows the NPC now must follow its position.
        npc->OnPositionChanged.Raise({4, 0, 0}, {});
        EXPECT_EQ(Round(FindObject(1)->Transform().Position()), "4 0 0");
    }
}

TEST_F(NpcTest, IdCanBeUsedAgainHoweverItsObjectWasRemoved) {
    NetworkSetting& near = *NetworkSetting::Instance();
    const std::pair<const char*, std::function<void()>> removals[] = {
        {"a script destroys the object", [&] { FindObject(1)->Owner().Destroy(); }},
        {"all objects are deleted", [&] { near.DeleteAllObjects(); }},
        {"all objects are handed over and destroyed",
         [&] { near.RemoveAllObjects().at(0)->Owner().Destroy(); }},
    };
    for (const auto& [way, removeObject] : removals) {
        SCOPED_TRACE(way);
        AddNpc(1, 0);
        removeObject();
        EXPECT_FALSE(FindObject(1));

        // The next NPC with this id has an object that follows it.
        const auto next = AddNpc(1, 0);
        ASSERT_TRUE(FindObject(1));
        next->OnPositionChanged.Raise({4, 0, 0}, {});
        EXPECT_EQ(Round(FindObject(1)->Transform().Position()), "4 0 0");

        RemoveNpc(next);
        EXPECT_EQ(CountVisibleObjects(), 0u);
        EXPECT_FALSE(near.DeleteObject(1));
    }
}

TEST_F(NpcTest, ObjectOfTheSceneIsHiddenUntilTheServerReportsIt) {
    // The lamp is part of the scene. The other object was created by the client.
    NetworkObject* lamp = CreateObject(0);
    lamp->StaticId = 20;
    NetworkObject* created = CreateObject(0);
    created->IsStatic = false;

    NetworkSetting::Instance()->Init();
    EXPECT_FALSE(lamp->Owner().ActiveInHierarchy());
    EXPECT_TRUE(created->Owner().ActiveInHierarchy());

    // The lamp is used for the first object with its static id, which is turned by 90 degrees.
    EXPECT_EQ(NetworkManager::InstantiateNetworkObject(20, 0, 0, 0, 0, 0, 90, 0, nullptr, false), lamp);
    EXPECT_EQ(Round(lamp->Transform().Euler()), "0 90 0");
}

TEST_F(NpcTest, ObjectThatTheUserCreatesIsTheirsUnlessTheyHaveLeftTheSpace) {
    SetLocalPlayer(5);
    // Has a value after the answer: the new object, or null.
    std::optional<NetworkObject*> created;
    const auto requestObject = [&] {
        created.reset();
        session->CreateNetworkObject(/*staticId=*/10, /*skinID=*/0, /*parent=*/nullptr, 1, 2, 3, 0, 90, 0,
                                     [&](auto, const auto&, NetworkObject* object) { created = object; });
    };
    // The server gives the new object the id 9.
    const auto answerRequest = [&] {
        library.Answer("world_create_npc_object", 0,
                       Read<QELBase::Proto::SCInteractionRes>("InstanceID{nID:9}"));
    };

    requestObject();
    answerRequest();
    NetworkObject* object = created.value_or(nullptr);
    ASSERT_TRUE(object);
    EXPECT_EQ(Round(object->Position()), "1 2 3");

    // It belongs to the user when the server reports it.
    AddNpc(9, /*skin=*/0, /*owner=*/5);
    EXPECT_EQ(FindObject(9), object);
    EXPECT_TRUE(object->IsOwner());
    EXPECT_TRUE(object->Inited);
    EXPECT_TRUE(NetworkSetting::Instance()->GetNpc(9));

    // The user leaves the space before the next answer arrives.
    requestObject();
    EnterSpace(1, 2);
    NetworkSetting::Instance()->DeleteAllObjects();
    answerRequest();
    ASSERT_TRUE(created.has_value());
    EXPECT_FALSE(*created);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
