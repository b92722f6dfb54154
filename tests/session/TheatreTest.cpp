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

    const std::pair<const char*, double> secondsToNextShow[] = {
        {"begins while the vines shrink", 48},
        {"begins during the applause", 40},
        {"begins when all is over", 60},
    };
    for (const auto& [nextShow, seconds] : secondsToNextShow) {
        show->Begin(/*secondsAgo=*/0);
        EXPECT_GE(runAndMeasureVines(20), 0.97f) << "The next show " << nextShow;
        runAndMeasureVines(seconds - 20);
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
    // The film has one version for each kind of sound.
    const auto versions = std::make_shared<Telvo::Zuzi::QEL::MetaCore::VarObj>();
    versions->Var = std::string(
        R"({"Conference":{"original":{"1920*2160":"original.mp4"},"headset":{"1920*2160":"headset.mp4"}}})");
    const auto variables = std::make_shared<Telvo::Zuzi::QEL::MetaCore::VarPool>();
    variables->AllVars["usr.media.uri"] = versions;
    player->ReceiveVarPool(variables, /*timeStamp=*/1);
    const auto beginToPlay = [&](const char* version) {
        film->url = version;
        film->OnReady.Raise();
    };

    screen->ApplySettings({.sound = Sound::ORIGINAL});
    beginToPlay("original.mp4");
    EXPECT_EQ(screen->CurrentSettings().sound, Sound::ORIGINAL);

    // The version for headsets can't be played, so the player goes back to the original.
    screen->ApplySettings({.sound = Sound::HEADSET});
    beginToPlay("original.mp4");
    EXPECT_EQ(screen->CurrentSettings().sound, Sound::ORIGINAL);

    screen->ApplySettings({.sound = Sound::HEADSET});
    beginToPlay("headset.mp4");
    EXPECT_EQ(screen->CurrentSettings().sound, Sound::HEADSET);
}

/// A row of seats: 1, 2 and 3 are at these x coordinates, and 4 is far away. The local player sits on seat 2.
/// Ann and Ben have no seats yet.
class SeatingTest : public testing::Test {
protected:
    SeatingTest() {
        app.clock.SetManual();
        pool = SceneObject::Create("Seats")->AddComponent<SeatsPool>();
        // Position and rotation of each seat. Only the three seats that are nearest to the local player get
        // animated figures.
        pool->seats = engine::Asset<engine::TextFile>::Make(
            "1,0,0,0,0,0,1\n2,0,0,0,0,0,1\n3,0,0,0,0,0,1\n9,0,0,0,0,0,1\n");
        pool->lod1Count = 3;
        pool->atlasNum = 0;
        ann = SceneObject::Create("Ann");
        ben = SceneObject::Create("Ben");
        pool->PlayerLogin(SeatNumber(OwnSeat), SceneObject::Create("Own"));
    }

    std::vector<int> TakenSeats() const {
        std::vector<int> taken;
        for (const int seat : {1, 2, 3, 4})
            if (pool->StatusOf(SeatNumber(seat)) == SeatStatus::RealPerson) taken.push_back(seat);
        return taken;
    }

    static constexpr int OwnSeat = 2;
    engine::Application app;
    SeatsPool* pool = nullptr;
    SceneObject *ann = nullptr, *ben = nullptr;
    Seating seating;
};

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(SeatingTest, GuestsAreSeatedOnceAndOnlyOnFreeSeats) {
    EXPECT_THAT(seating.Update(*pool, {{1, ann}, {3, ben}}), ElementsAre(ann, ben));
    EXPECT_THAT(TakenSeats(), ElementsAre(1, OwnSeat, 3));
    EXPECT_EQ(ben->Transform().Position().x, 3);
    EXPECT_THAT(seating.Update(*pool, {{1, ann}, {3, ben}}), IsEmpty());

    // Both guests lose their seats and get no new ones.
    constexpr int NoSeat = 77;
    EXPECT_THAT(seating.Update(*pool, {{OwnSeat, ann}, {NoSeat, ben}}), IsEmpty());
    EXPECT_THAT(TakenSeats(), ElementsAre(OwnSeat));
}

TEST_F(SeatingTest, GuestOnDistantSeatIsHiddenUntilTheyComeNearer) {
    constexpr int DistantSeat = 4;
    seating.Update(*pool, {{DistantSeat, ann}, {3, ben}});
    EXPECT_FALSE(ann->Active());

    // Ann takes the seat that Ben leaves.
    EXPECT_THAT(seating.Update(*pool, {{3, ann}, {1, ben}}), ElementsAre(ann, ben));
    EXPECT_TRUE(ann->Active());
    EXPECT_EQ(ann->Transform().Position().x, 3);
    EXPECT_EQ(ben->Transform().Position().x, 1);
}

TEST_F(SeatingTest, SeatsOfDepartedGuestsBecomeFree) {
    seating.Update(*pool, {{3, ann}, {1, ben}});

    ben->Destroy();
    seating.Update(*pool, {{3, ann}});
    EXPECT_THAT(TakenSeats(), ElementsAre(OwnSeat, 3));
    seating.Update(*pool, {});
    EXPECT_THAT(TakenSeats(), ElementsAre(OwnSeat));
}
