#include <gmock/gmock.h>

#include "engine/scene/Application.h"
#include "session/guests/Seating.h"
#include "session/theatre/Screen.h"
#include "session/theatre/Show.h"

using engine::SceneObject;
using Hotfix::Seating;

TEST(Show, VinesGrowInEveryShow) {
    engine::Application app;
    app.clock.SetManual();
    const auto vines = SceneObject::Create("Vines")->AddComponent<engine::MeshRenderer>();
    const auto leaves = engine::Asset<engine::Material>::Make(engine::Asset<engine::Shader>(), "Leaves");
    leaves->SetFloat("Grow_", 0);
    vines->SetSharedMaterials({leaves});
    const auto show = SceneObject::Create("Stage")->AddComponent<Hotfix::Custom::Show>();
    int songs = 0;
    show->onSongEnded += [&] { ++songs; };
    // Returns how far the vines have grown after this time: 0 is not at all, 1 is completely.
    const auto runAndMeasureVines = [&](double seconds) {
        for (double time = 0; time < seconds; time += 0.05) app.RunFrame(0.05);
        return vines->OwnMaterial()->FloatOrDefault("Grow_");
    };

    // A show has 32.5 seconds until the end of the song, and 14 seconds of applause. Then the vines shrink.
    // The next show begins 48, 40 or 60 seconds after this one: while the vines are shrinking, while the
    // audience claps, and when all is over.
    for (const double secondsToNextShow : {48, 40, 60}) {
        show->Begin(0);
        EXPECT_GE(runAndMeasureVines(20), 0.97f) << secondsToNextShow;
        runAndMeasureVines(secondsToNextShow - 20);
    }
    EXPECT_EQ(songs, 3);
    EXPECT_LE(runAndMeasureVines(1), 0.2f);
}

TEST(Screen, SettingsFollowVersionThatIsPlayed) {
    using Sound = Hotfix::ScreenSettings::Sound;
    using namespace Telvo::VR::Vask::Conference;
    engine::Application app;
    SceneObject* object = SceneObject::Create("Screen");
    const auto player = object->AddComponent<ReelcastPlayer>();
    const auto film = object->AddComponent<MovieTexture>();
    const auto screen = object->AddComponent<Hotfix::Custom::Screen>();
    // The film has two versions: good.mp4 with the original sound, and bad.mp4 with the sound for headsets.
    const auto films = std::make_shared<Telvo::Zuzi::QEL::MetaCore::VarPool>();
    films->AllVars["usr.media.uri"] = std::make_shared<Telvo::Zuzi::QEL::MetaCore::VarObj>(
        std::string(
            R"({"Conference":{"original":{"1920*2160":"good.mp4"},"headset":{"1920*2160":"bad.mp4"}}})"),
        true, true, true);
    player->ReceiveVarPool(films, 1);
    const auto beginToPlay = [&](const char* version) {
        film->url = version;
        film->OnReady.Raise();
    };

    screen->ApplySettings({.sound = Sound::ORIGINAL});
    beginToPlay("good.mp4");
    EXPECT_EQ(screen->CurrentSettings().sound, Sound::ORIGINAL);

    // The user chooses the other version. It can't be played, so the player goes back to the first one.
    screen->ApplySettings({.sound = Sound::HEADSET});
    beginToPlay("good.mp4");
    EXPECT_EQ(screen->CurrentSettings().sound, Sound::ORIGINAL);

    // Now it can be played.
    screen->ApplySettings({.sound = Sound::HEADSET});
    beginToPlay("bad.mp4");
    EXPECT_EQ(screen->CurrentSettings().sound, Sound::HEADSET);
}

/// A row of four seats, with the numbers 1 to 4. The last one is far away. The local player sits on seat 2.
/// Ann and Ben have no seats yet.
class SeatingTest : public testing::Test {
protected:
    SeatingTest() {
        app.clock.SetManual();
        pool = SceneObject::Create("Seats")->AddComponent<SeatsPool>();
        // Position and rotation of each seat.
        pool->seats = engine::Asset<engine::TextFile>::Make(
            "0,0,0,0,0,0,1\n1,0,0,0,0,0,1\n2,0,0,0,0,0,1\n9,0,0,0,0,0,1\n");
        pool->lod1Count = 3;
        pool->atlasNum = 0;
        ann = SceneObject::Create("Ann");
        ben = SceneObject::Create("Ben");
        pool->PlayerLogin(SeatNumber(2), SceneObject::Create("Own"));
    }

    std::vector<int> TakenSeats() const {
        std::vector<int> taken;
        for (const int seat : {1, 2, 3, 4})
            if (pool->StatusOf(SeatNumber(seat)) == SeatStatus::RealPerson) taken.push_back(seat);
        return taken;
    }

    engine::Application app;
    SeatsPool* pool = nullptr;
    SceneObject *ann = nullptr, *ben = nullptr;
    Seating seating;
};

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(SeatingTest, GuestsAreSeatedOnceAndOnlyOnFreeSeats) {
    // Update() returns the guests who have just been seated.
    EXPECT_THAT(seating.Update(*pool, {{1, ann}, {3, ben}}), ElementsAre(ann, ben));
    EXPECT_THAT(TakenSeats(), ElementsAre(1, 2, 3));
    EXPECT_EQ(ben->Transform().Position().x, 2);

    EXPECT_THAT(seating.Update(*pool, {{1, ann}, {3, ben}}), IsEmpty());

    // The local player's seat, and one that doesn't exist.
    EXPECT_THAT(seating.Update(*pool, {{2, ann}, {77, ben}}), IsEmpty());
    EXPECT_THAT(TakenSeats(), ElementsAre(2));
}

TEST_F(SeatingTest, GuestOnDistantSeatIsHiddenUntilTheyComeNearer) {
    seating.Update(*pool, {{4, ann}, {3, ben}});
    EXPECT_FALSE(ann->Active());

    // Ann takes the seat that Ben leaves.
    EXPECT_THAT(seating.Update(*pool, {{3, ann}, {1, ben}}), ElementsAre(ann, ben));
    EXPECT_TRUE(ann->Active());
    EXPECT_EQ(ann->Transform().Position().x, 2);
    EXPECT_EQ(ben->Transform().Position().x, 0);
}

TEST_F(SeatingTest, SeatsOfDepartedGuestsBecomeFree) {
    seating.Update(*pool, {{3, ann}, {1, ben}});

    // Ben's avatar disappears, and then Ann gives up her seat.
    ben->Destroy();
    seating.Update(*pool, {{3, ann}});
    EXPECT_THAT(TakenSeats(), ElementsAre(2, 3));
    seating.Update(*pool, {});
    EXPECT_THAT(TakenSeats(), ElementsAre(2));
}
