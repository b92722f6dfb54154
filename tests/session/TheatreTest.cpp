#include <gmock/gmock.h>

#include "engine/scene/Application.h"
#include "session/guests/Seating.h"

using engine::SceneObject;
using Hotfix::Seating;

TEST(Seating, EverySeatHasWhoeverTheWorldHasThere) {
    engine::Application app;
    app.clock.SetManual();
    const auto pool = SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    // A row in which the fourth is far away.
    pool->seats =
        engine::Asset<engine::TextFile>::Make("0,0,0,0,0,0,1\n1,0,0,0,0,0,1\n2,0,0,0,0,0,1\n9,0,0,0,0,0,1\n");
    pool->lod1Count = 3;
    pool->atlasNum = 0;
    SceneObject *own = SceneObject::Create("Own"), *ann = SceneObject::Create("Ann"),
                *ben = SceneObject::Create("Ben");
    pool->PlayerLogin(SeatNumber(2), own);

    Seating seating;
    const auto taken = [&] {
        std::string seats;
        for (int seat = 0; seat < 4; ++seat)
            seats += pool->StatusOf(SeatId(seat)) == SeatStatus::RealPerson ? "x" : ".";
        return seats;
    };
    const auto x = [](const SceneObject* who) { return who->Transform().Position().x; };
    using testing::ElementsAre;
    using testing::IsEmpty;

    EXPECT_THAT(seating.Follow(*pool, {{1, ann}, {3, ben}}), ElementsAre(ann, ben));
    EXPECT_EQ(taken(), "xxx.");
    EXPECT_EQ(x(ben), 2);
    EXPECT_THAT(seating.Follow(*pool, {{1, ann}, {3, ben}}), IsEmpty());

    // Numbers that don't exist, and the own player's.
    EXPECT_THAT(seating.Follow(*pool, {{2, ann}, {77, ben}}), IsEmpty());
    EXPECT_EQ(taken(), ".x..");

    // Far away they are hidden, until they come nearer. Two change places.
    seating.Follow(*pool, {{4, ann}, {3, ben}});
    EXPECT_FALSE(ann->Active());
    EXPECT_THAT(seating.Follow(*pool, {{3, ann}, {1, ben}}), ElementsAre(ann, ben));
    EXPECT_TRUE(ann->Active());
    EXPECT_EQ(x(ann), 2);
    EXPECT_EQ(x(ben), 0);

    ben->Destroy();
    seating.Follow(*pool, {{3, ann}});
    EXPECT_EQ(taken(), ".xx.");
    seating.Follow(*pool, {});
    EXPECT_EQ(taken(), ".x..");
}
