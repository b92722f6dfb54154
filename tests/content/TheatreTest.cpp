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
    void RunSeconds(double seconds) {
        for (int frame = 0; frame < seconds * 50; ++frame) app.RunFrame(0.02);
    }
    /// Sets one of the theatre's variables, as the world server does. `time`: the server's time in
    /// milliseconds.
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

TEST_F(TheatreTest, AudienceLeavesWithUserAndReturnsOnNextVisit) {
    const auto expectAudience = [] {
        constexpr size_t BlocksOfAudience = 48;
        EXPECT_EQ(Scenes::Get().FindAll<RenderParticles>().size(), BlocksOfAudience);
        EXPECT_EQ(Scenes::Get().FindAll<RenderParticlesManager>(/*withInactive=*/true).size(), 1u);
    };
    const auto leaveTheatre = [&] {
        Scenes::Get().Open("Next", JsonData::Object(), SceneMode::Single);
        app.RunFrame(0.02);
        EXPECT_TRUE(Scenes::Get().FindAll<RenderParticles>(/*withInactive=*/true).empty());
    };
    expectAudience();
    leaveTheatre();
    package.Open(app);
    expectAudience();
    leaveTheatre();
}

TEST_F(TheatreTest, AudienceComesWhenServerSendsItsSizeAndStaysAfterSong) {
    // The user takes a seat.
    const int seat = places.At("seats").At(size_t{0}).At("number").AsInt();
    pool->PlayerLogin(SeatNumber(seat), SceneObject::Create("Me"));
    const auto stands = Scenes::Get().FindFirst<RenderParticlesManager>();
    const auto rings = Scenes::Get().FindFirst<RenderQuadsManager>();
    // In the first frame, an effect of the camera logs that there is no graphics card.
    Logger::Shared().SetEnabled(false);
    app.RunFrame(0.02);
    Logger::Shared().SetEnabled(true);
    ASSERT_TRUE(app.RunUntil([&] { return pool->InitComplete && stands->ifInited && rings->ifInited; }));
    RunSeconds(1.2);
    EXPECT_FALSE(Hotfix::IsAudienceComplete());

    // 400 people come to block 3 of the stands. The blocks of the rings have the numbers from 48 on, so 120
    // people come to their block 2.
    SetVariable(RenderParticlesManagerHandler::HeatVariable, R"({"3":400,"50":120})", /*time=*/1);
    ASSERT_TRUE(app.RunUntil(&Hotfix::IsAudienceComplete, /*frames=*/100));
    const auto countPeople = [](const auto& manager, int block) {
        return std::ranges::count(manager->regionproc.GetSeats(block), true, &stSeat::occupied);
    };
    EXPECT_EQ(countPeople(stands, 3), 400);
    EXPECT_EQ(countPeople(rings, 2), 120);
    EXPECT_EQ(countPeople(rings, 3), 0);

    // The show began 32 seconds ago, and its song ends after 32.5 seconds. Then the audience claps.
    int applauses = 0;
    MessageBus::Get().Subscribe(
        RenderParticlesManagerHandler::PlayWave, [&] { ++applauses; }, /*immediate=*/true);
    SetVariable("npc.show.began", "1000", /*time=*/33'000);
    RunSeconds(10);
    EXPECT_EQ(applauses, 1);
    EXPECT_EQ(countPeople(stands, 3), 400);
    EXPECT_EQ(countPeople(rings, 2), 120);
}
