#include <gmock/gmock.h>

#include "engine/scene/Application.h"
#include "session/guests/Seating.h"
#include "session/theatre/Screen.h"
#include "session/theatre/Show.h"

using engine::SceneObject;
using Hotfix::Seating;

TEST(Show, OneBeginsWhileTheLastOneStillEnds) {
    engine::Application app;
    app.clock.SetManual();
    const auto vines = SceneObject::Create("Vines")->AddComponent<engine::MeshRenderer>();
    const auto leaves = engine::Asset<engine::Material>::Make(engine::Asset<engine::Shader>(), "Leaves");
    leaves->SetFloat("Grow_", 0);
    vines->SetSharedMaterials({leaves});
    const auto show = SceneObject::Create("Stage")->AddComponent<Hotfix::Custom::Show>();
    int songs = 0;
    show->onSongEnded += [&] { ++songs; };
    const auto pass = [&](double seconds) {
        for (double time = 0; time < seconds; time += 0.05) app.RunFrame(0.05);
        return vines->OwnMaterial()->FloatOrDefault("Grow_");
    };
    // The next show begins 48, 40 or 60 seconds after this one: while the vines are shrinking, while the
    // audience claps, and when all is over.
    for (const double next : {48, 40, 60}) {
        show->Begin(0);
        EXPECT_GE(pass(20), 0.97f);
        pass(next - 20);
    }
    EXPECT_EQ(songs, 3);
    EXPECT_LE(pass(1), 0.2f);
}

TEST(Screen, AChoiceThatCantBePlayedIsNoneAnyMore) {
    using Hotfix::ScreenSettings;
    using namespace Telvo::VR::Vask::Conference;
    engine::Application app;
    SceneObject* object = SceneObject::Create("Screen");
    const auto player = object->AddComponent<ReelcastPlayer>();
    const auto film = object->AddComponent<MovieTexture>();
    const auto screen = object->AddComponent<Hotfix::Custom::Screen>();
    const auto films = std::make_shared<Telvo::Zuzi::QEL::MetaCore::VarPool>();
    films->AllVars["usr.media.uri"] = std::make_shared<Telvo::Zuzi::QEL::MetaCore::VarObj>(
        std::string(
            R"({"Conference":{"original":{"1920*2160":"good.mp4"},"headset":{"1920*2160":"bad.mp4"}}})"),
        true, true, true);
    player->ReceiveVarPool(films, 1);
    const auto choose = [&](ScreenSettings::Sound sound, const char* plays) {
        screen->ApplySettings({.sound = sound});
        film->url = plays;
        film->OnReady.Raise();
        return screen->CurrentSettings().sound;
    };
    EXPECT_EQ(choose(ScreenSettings::Sound::ORIGINAL, "good.mp4"), ScreenSettings::Sound::ORIGINAL);
    EXPECT_EQ(choose(ScreenSettings::Sound::HEADSET, "good.mp4"), ScreenSettings::Sound::ORIGINAL);
    EXPECT_EQ(choose(ScreenSettings::Sound::HEADSET, "bad.mp4"), ScreenSettings::Sound::HEADSET);
}

TEST(Seating, EverySeatHasWhoeverTheWorldHasThere) {
    engine::Application app;
    app.clock.SetManual();
    const auto pool = SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    // A row of four seats. The last one is far away.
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

    EXPECT_THAT(seating.Update(*pool, {{1, ann}, {3, ben}}), ElementsAre(ann, ben));
    EXPECT_EQ(taken(), "xxx.");
    EXPECT_EQ(x(ben), 2);
    EXPECT_THAT(seating.Update(*pool, {{1, ann}, {3, ben}}), IsEmpty());

    // The local player's seat and seats that don't exist are ignored.
    EXPECT_THAT(seating.Update(*pool, {{2, ann}, {77, ben}}), IsEmpty());
    EXPECT_EQ(taken(), ".x..");

    // Avatars on distant seats are hidden until they come nearer. Here, Ann comes nearer by taking the seat
    // that Ben leaves.
    seating.Update(*pool, {{4, ann}, {3, ben}});
    EXPECT_FALSE(ann->Active());
    EXPECT_THAT(seating.Update(*pool, {{3, ann}, {1, ben}}), ElementsAre(ann, ben));
    EXPECT_TRUE(ann->Active());
    EXPECT_EQ(x(ann), 2);
    EXPECT_EQ(x(ben), 0);

    ben->Destroy();
    seating.Update(*pool, {{3, ann}});
    EXPECT_EQ(taken(), ".xx.");
    seating.Update(*pool, {});
    EXPECT_EQ(taken(), ".x..");
}
