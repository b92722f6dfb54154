#include <set>

#include "client/core/ObjectRecords.h"
#include "client/effects/Assembly.h"
#include "client/facade/Assembly.h"
#include "client/venue/Assembly.h"
#include "client/venue/particles/RenderParticles.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "engine/assets/AssetKinds.h"
#include "engine/device/Files.h"
#include "engine/render/Camera.h"
#include "session/guests/Seating.h"
#include "tests/content/ContentFixture.h"
#include "tests/content/TheatrePackage.h"

using namespace engine;

/// The lakeside theatre, loaded from its package.
class TheatreTest : public ContentTest {
protected:
    TheatreTest() {
        RegisterEffectTypes();
        RegisterVenueTypes();
        Telvo::VR::Vask::RegisterFacadeTypes();
        places = JsonData::Parse(files::Read(BUILD_FOLDER "/content/scenes/Theatre.places.json"));
        package.Open(app);
        pool = Scenes::Get().FindFirst<SeatsPool>();
    }
    const JsonData& Seat(size_t i) { return places.At("seats").At(i); }
    /// Sets one of the theatre's variables, as the world server does.
    static void SetVariable(const char* variable, const std::string& value, uint64_t time) {
        using namespace Telvo::Zuzi::QEL::MetaCore;
        const auto pool = std::make_shared<VarPool>();
        pool->AllVars[variable] = std::make_shared<VarObj>(value, true, true, true);
        const auto world = Scenes::Get().FindFirst<RenderParticlesManagerHandler>();
        world->GetComponent<Telvo::VR::Vask::NetworkObject>()->OnReceiveVarPool.Raise(pool, time);
    }

    TheatrePackage package;
    JsonData places;
    Ref<SeatsPool> pool;
};

TEST_F(TheatreTest, ServerAndClientAgreeOnFourHundredSeats) {
    // The client's SeatsPool has a line "X,Y,Z" for each seat. The server reads the seats from `places`.
    std::vector<std::string> lines = Split(Trim(pool->seats->Text()), "\n");
    std::set<int> numbers;
    for (const JsonData& seat : places.At("seats").Elements()) {
        const int number = seat.At("number").AsInt();
        ASSERT_TRUE(numbers.insert(number).second) << "seat " << number << " twice";
        ASSERT_LE(number, static_cast<int>(lines.size()));
        const auto line = Split(lines[static_cast<size_t>(number - 1)], ",");
        EXPECT_NEAR(seat.At("position").At(size_t{0}).AsDouble(), *ParseDouble(line[0]), 0.01);
        EXPECT_NEAR(seat.At("position").At(size_t{2}).AsDouble(), *ParseDouble(line[2]), 0.01);
    }
    EXPECT_GE(numbers.size(), 400u);
}

TEST_F(TheatreTest, AudienceIsRemovedWithTheatreAndReturnsOnNextVisit) {
    for (int visit = 0; visit < 2; ++visit) {
        // The theatre is open, with the 48 blocks of its audience.
        EXPECT_EQ(Scenes::Get().FindAll<RenderParticles>().size(), 48u);
        EXPECT_EQ(Scenes::Get().FindAll<RenderParticlesManager>(true).size(), 1u);

        // Go to another space, then back once.
        Scenes::Get().Open("Next", JsonData::Object(), SceneMode::Single);
        app.RunFrame(0.02);
        EXPECT_TRUE(Scenes::Get().FindAll<RenderParticles>(true).empty());
        if (visit == 0) package.Open(app);
    }
}

TEST_F(TheatreTest, AudienceIsCompleteOnceServerNamesItsSizeAndStaysAfterSong) {
    // The user takes a seat, and the stands and rings of seats are loaded.
    pool->PlayerLogin(SeatNumber(Seat(0).At("number").AsInt()), SceneObject::Create("Me"));
    const auto stands = Scenes::Get().FindFirst<RenderParticlesManager>();
    const auto rings = Scenes::Get().FindFirst<RenderQuadsManager>();
    // Without a graphics card, an image effect of the camera logs a warning. Ignore it.
    Logger::Shared().SetEnabled(false);
    app.RunFrame(0.02);
    Logger::Shared().SetEnabled(true);
    ASSERT_TRUE(app.RunUntil([&] { return pool->InitComplete && stands->ifInited && rings->ifInited; }));

    // The server hasn't said yet how many people come.
    for (int i = 0; i < 60; ++i) app.RunFrame(0.02);
    EXPECT_FALSE(Hotfix::IsAudienceComplete());

    // 400 people come to block 3 of the low stands. The high stands, the rings, have the numbers from 48 on,
    // so 120 people come to their block 2.
    SetVariable(RenderParticlesManagerHandler::HeatVariable, R"({"3":400,"50":120})", 1);
    ASSERT_TRUE(app.RunUntil(&Hotfix::IsAudienceComplete, 100));
    const auto countSitting = [](const auto& regions, int region) {
        return std::ranges::count(regions.GetSeats(region), true, &stSeat::occupied);
    };
    EXPECT_EQ(countSitting(stands->regionproc, 3), 400);
    EXPECT_EQ(countSitting(rings->regionproc, 2), 120);
    EXPECT_EQ(countSitting(rings->regionproc, 3), 0);

    // When the song is over, the audience claps, and all people keep their seats.
    int waves = 0;
    MessageBus::Get().Subscribe(
        RenderParticlesManagerHandler::PlayWave, [&] { ++waves; }, true);
    // The show began at 1 second, and it's now 33 seconds. The song ends 32.5 seconds after the beginning, so
    // the ten seconds that follow here include its end.
    SetVariable("npc.show.began", "1000", 33'000);
    for (int i = 0; i < 500; ++i) app.RunFrame(0.02);
    EXPECT_EQ(waves, 1);
    EXPECT_EQ(countSitting(stands->regionproc, 3), 400);
    EXPECT_EQ(countSitting(rings->regionproc, 2), 120);
}
