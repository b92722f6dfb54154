#include "tests/client/core/objects/ObjectTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using NetworkObjectTest = ObjectTest;

std::shared_ptr<VarPool> Pool(const std::string& name, Defines::VarValue value) {
    const auto pool = std::make_shared<VarPool>();
    pool->AllVars[name] = std::make_shared<VarObj>(std::move(value), true, true, true);
    return pool;
}

TEST_F(NetworkObjectTest, TheWorldHearsOnceAFrameWhereAThingWent) {
    NetworkObject* thing = Make(9);
    thing->SetPosition({1, 1, 1});
    thing->SetPosition({1.5f, -0.25f, 3});
    thing->SetRotation(Quaternion::Euler({0, -90, 0}));
    EXPECT_EQ(Round(thing->Transform().Position()), "1.5 -0.25 3");
    EXPECT_TRUE(posted.empty());
    app.RunFrame();
    app.RunFrame();
    EXPECT_EQ(TakePosted(), Lines{"528 9 #moveNpc 1.5 -0.25 3 0 270 0"});
}

TEST_F(NetworkObjectTest, WhatTheOwnPlayerMovesTheWorldMovesOnlyUntilItIsComplete) {
    const struct {
        uint64_t owner;
        bool inited;
        const char* afterUpdate;
        const char* afterPlacing;
    } cases[] = {
        {0, true, "1 0 0", "2 0 0"},
        {6, true, "1 0 0", "2 0 0"},
        {5, false, "1 0 0", "1 0 0"},
        {5, true, "0 0 0", "0 0 0"},
    };
    SetLocalPlayer(5);
    for (const auto& c : cases) {
        SCOPED_TRACE(engine::Format("owner {0} inited {1}", c.owner, c.inited));
        NetworkObject* thing = Make(9);
        thing->OwnerId = c.owner;
        thing->Inited = c.inited;
        thing->UpdateTransform({1, 0, 0}, {});
        EXPECT_EQ(Round(thing->Transform().Position()), c.afterUpdate);
        thing->ReceivePositionAndRotation({2, 0, 0}, {});
        EXPECT_EQ(Round(thing->Transform().Position()), c.afterPlacing);
    }
}

TEST_F(NetworkObjectTest, OnlyTheOwnerChangesSizeAndPlaceAndTheWorldSaysWhoThatIs) {
    SetLocalPlayer(5);
    NetworkObject* thing = Make(9);
    TakeErrors();
    thing->SetLocalScale(2);
    thing->SetPositionAndRotation({1, 0, 0}, {}, true);
    EXPECT_EQ(TakeErrors().size(), 2u);
    EXPECT_TRUE(posted.empty());

    thing->SetOwner(NoteAnswer("owner"));
    response(NetworkErrorCode::InvalidParam, "no");
    EXPECT_FALSE(thing->IsOwner());
    response(NetworkErrorCode::Success, "");
    EXPECT_TRUE(thing->IsOwner());
    EXPECT_EQ(TakeHeard(), (Lines{"owner 1071 no", "owner 0 "}));

    thing->SetLocalScale(1 + 1e-7f);
    thing->SetLocalScale(1.5f);
    thing->SetPositionAndRotation({1, 0, 0}, {}, true);
    app.RunFrame();
    EXPECT_EQ(TakePosted(),
              (Lines{"528 9 #setOwner", "528 9 #setPro Scale 1.5", "528 9 #moveNpc 1 0 0 0 0 0"}));

    // The object gets another id before the response arrives. So the response doesn't apply to it any more.
    thing->OwnerId = 0;
    thing->SetOwner();
    thing->Id = 8;
    response(NetworkErrorCode::Success, "");
    EXPECT_FALSE(thing->IsOwner());
}

TEST_F(NetworkObjectTest, TheWorldsSizeCountsOnlyAsAFloat) {
    const struct {
        Defines::VarValue value;
        float scale;
    } cases[] = {{2.5, 2.5f}, {int64_t(2), 1}, {std::string("2"), 1}, {{}, 1}, {std::nan(""), 1}, {1e39, 1}};
    for (const auto& c : cases) {
        NetworkObject* thing = Make(9);
        thing->ReceiveVarPool(Pool("usr.scale", c.value), 1);
        EXPECT_EQ(thing->Transform().LocalScale().x, c.scale) << c.value.index();
    }
}

TEST_F(NetworkObjectTest, GlidesAsFastAsTheWorldMovesIt) {
    Run(6);
    NetworkObject* thing = Make(9);
    int arrived = 0;
    thing->OnTweenMoveCompleteCallback = [&] { ++arrived; };
    thing->OnApplyTransform = [](Vector3, Quaternion) {};
    thing->UpdateTransform({10, 0, 0}, {});
    thing->TweenMove(0.5f, 0);
    Run(0.25);
    EXPECT_NEAR(thing->Transform().Position().x, 5, 0.2);
    Run(0.25);
    EXPECT_EQ(Round(thing->Transform().Position()), "10 0 0");
    Run(0.1);
    EXPECT_EQ(arrived, 1);

    thing->UpdateTransform({12, 0, 0}, {});
    thing->TweenMove(0.5f, 0);
    thing->UpdateTransform({70, 0, 0}, {});
    thing->TweenMove(0.5f, 0);
    Run(0.1);
    EXPECT_EQ(Round(thing->Transform().Position()), "70 0 0") << "too far for a walk";
}

TEST_F(NetworkObjectTest, ADoorAsksForTheFunctionThatWasPicked) {
    auto* door = Make<NetworkTransferNPC>(9);
    const auto function = [](const char* trigger, const char* name) {
        const auto made = std::make_shared<Defines::ClientFunction>();
        made->TriggerType = trigger;
        made->Name = name;
        return made;
    };
    door->Transfer(0);
    door->ReceiveClientFunctions({function("T", "N"), function("go", "Garden")});
    for (const int index : {-1, 0, 1, 5}) door->Transfer(index);
    EXPECT_EQ(TakePosted(), (Lines{"528 9 #T N", "528 9 #go Garden"}));
}

// --- The registry and its pools

/// Fixture for NPCs with the static id 10, which stands for their kind. There are templates for their skins 0
/// and 7.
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
    std::shared_ptr<Defines::NpcInfo> AddNpc(uint64_t id, int skin, uint64_t owner = 0) {
        const auto npc = std::make_shared<Defines::NpcInfo>();
        npc->Id = id;
        npc->StaticId = 10;
        npc->LocalSkinID = skin;
        npc->OwnerId = owner;
        session->SolveNearbyNpcAdd(npc, false);
        return npc;
    }
    static NetworkObject* Find(uint64_t id) { return NetworkSetting::Instance()->GetObject(id); }
    static std::string NameOf(uint64_t id) { return Find(id) ? Find(id)->Owner().Name() : "none"; }
    static size_t Visible() { return engine::Scenes::Get().FindAll<NetworkObject>().size(); }
};

TEST_F(NpcTest, AnObjectServesTheNextOfItsSkinAndKeepsNothingOfTheLast) {
    const auto first = AddNpc(1, 7);
    NetworkObject* object = Find(1);
    ASSERT_TRUE(object);
    object->UpdateScale(Pool("usr.scale", 5.0));
    object->SetPosition({3, 0, 0});
    object->TweenMove(1, 0);
    session->SolveNearbyNpcDelete(first);
    EXPECT_EQ(Visible(), 0u);

    AddNpc(2, 0);
    EXPECT_EQ(NameOf(2), "Skin0");
    AddNpc(3, 7);
    EXPECT_EQ(Find(3), object);
    EXPECT_EQ(Round(object->Transform().LocalScale()), "2 2 2");
    Run(1);
    EXPECT_EQ(Round(object->Transform().Position()), "0 0 0");
    EXPECT_TRUE(posted.empty()) << posted.front();
}

TEST_F(NpcTest, WhatTheUserMakesIsTheirsOnceTheWorldSaysSo) {
    SetLocalPlayer(5);
    NetworkObject* made = nullptr;
    const auto make = [&] {
        session->CreateNetworkObject(10, 0, nullptr, 1, 2, 3, 0, 90, 0,
                                     [&](auto, const auto&, NetworkObject* object) { made = object; });
    };
    const auto answer = [&] {
        library.Answer("world_create_npc_object", 0,
                       Read<QELBase::Proto::SCInteractionRes>("InstanceID{nID:9}"));
    };
    make();
    answer();
    ASSERT_TRUE(made);
    EXPECT_EQ(Round(made->Position()), "1 2 3");
    AddNpc(9, 0, 5);
    EXPECT_EQ(Find(9), made);
    EXPECT_TRUE(made->IsOwner() && made->Inited);
    EXPECT_TRUE(NetworkSetting::Instance()->GetNpc(9));

    make();
    Enter(1, 2);
    NetworkSetting::Instance()->DeleteAllObjects();
    answer();
    EXPECT_FALSE(made) << "it stands in another space";
}

TEST_F(NpcTest, WhoeverSizesAnObjectHearsThatItIsFree) {
    const auto npc = AddNpc(1, 0);
    Lines sizes;
    Find(1)->OnApplyScale = [&](Vector3 size) { sizes.push_back(Round(size)); };
    npc->OnVarPoolChanged.Raise(Pool("usr.scale", 5.0));
    session->SolveNearbyNpcDelete(npc);
    EXPECT_EQ(sizes, (Lines{"5 5 5", "1 1 1"}));
}

TEST_F(NpcTest, AnotherSkinIsAnotherObjectAndABadOneChangesNothing) {
    const auto npc = AddNpc(1, 0);
    const struct {
        const char* skin;
        const char* shown;
    } cases[] = {{"0", "Skin0"}, {"x7", "Skin0"}, {"7", "Skin7"}, {"", "Skin7"}, {nullptr, "Skin0"}};
    for (const auto& c : cases) {
        auto change = std::make_shared<VarPool>();
        if (c.skin)
            change = Pool("npc.avatar_id", std::string(c.skin));
        else
            change->DelVars = {"npc.avatar_id"};
        npc->OnVarPoolChanged.Raise(change);
        EXPECT_EQ(NameOf(1), c.shown) << (c.skin ? c.skin : "removed");
        EXPECT_EQ(Visible(), 1u);
        // After a change of skin, another object may show the NPC. That object must follow the NPC's
        // position, too.
        npc->OnPositionChanged.Raise({4, 0, 0}, {});
        EXPECT_EQ(Round(Find(1)->Transform().Position()), "4 0 0");
    }
}

TEST_F(NpcTest, AnIdIsFreeAgainHoweverItsObjectWent) {
    NetworkSetting& near = *NetworkSetting::Instance();
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"destroyed by a script", [&] { Find(1)->Owner().Destroy(); }},
        {"all put away", [&] { near.DeleteAllObjects(); }},
        {"handed over", [&] { near.RemoveAllObjects().at(0)->Owner().Destroy(); }},
    };
    for (const auto& [way, go] : ways) {
        SCOPED_TRACE(way);
        AddNpc(1, 0);
        go();
        EXPECT_FALSE(Find(1));
        const auto again = AddNpc(1, 0);
        ASSERT_TRUE(Find(1));
        again->OnPositionChanged.Raise({4, 0, 0}, {});
        EXPECT_EQ(Round(Find(1)->Transform().Position()), "4 0 0");
        session->SolveNearbyNpcDelete(again);
        EXPECT_EQ(Visible(), 0u);
        EXPECT_FALSE(near.DeleteObject(1));
    }
}

TEST_F(NpcTest, ThingsOfTheSceneWaitForTheWorldToReportThem) {
    NetworkObject* lamp = Make(0);
    lamp->StaticId = 20;
    NetworkObject* made = Make(0);
    made->IsStatic = false;
    NetworkSetting::Instance()->Init();
    EXPECT_FALSE(lamp->Owner().ActiveInHierarchy());
    EXPECT_TRUE(made->Owner().ActiveInHierarchy());
    EXPECT_EQ(NetworkManager::InstantiateNetworkObject(20, 0, 0, 0, 0, 0, 90, 0, nullptr, false), lamp);
    EXPECT_EQ(Round(lamp->Transform().Euler()), "0 90 0");
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
