#include <gmock/gmock.h>

#include "client/core/objects/NetworkObject.h"
#include "client/effects/Assembly.h"
#include "client/facade/Assembly.h"
#include "client/facade/NetworkObject.h"
#include "client/venue/Assembly.h"
#include "client/venue/particles/RenderParticles.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/pool/SeatsPool.h"
#include "client/venue/quads/RenderQuads.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "engine/assets/Content.h"
#include "engine/device/Files.h"
#include "engine/render/Drawing.h"
#include "engine/render/RenderKinds.h"
#include "engine/scene/Application.h"
#include "engine/scene/MessageBus.h"
#include "tests/engine/device/OwnFolders.h"

using engine::SceneObject;
using engine::files::Write;

namespace {

/// Each test starts without any people. There are sprite sheets and data files, as small as possible. Nothing
/// is drawn.
class Crowds : public engine::test::OwnFolders {
protected:
    Crowds() {
        engine::Settings::Get().content = root + "/content";
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::render::RegisterRenderTypes();
        engine::render::RegisterAssetKinds();
        RegisterEffectTypes();
        RegisterVenueTypes();
        Telvo::VR::Vask::RegisterFacadeTypes();
        engine::ComponentType::Register<Telvo::Zuzi::QEL::MetaCore::NetworkObject>();

        engine::Texture picture(4, 4);
        Ship("colorSeatSpriteSheet2", "texture", picture.EncodePng());
        Ship("compress/result6A_compress", "texture", picture.EncodePng());
        std::string cells = "8,4\n";
        for (int row = 0; row < 40; ++row) {
            for (int column = 0; column < 64; ++column)
                cells += engine::Format("{0},{1},{2},{3}\n", row, column, row % 8, column % 4);
        }
        Ship("compress/result6A_compress_t", "text", cells);
        Ship("params/codebookDefault", "json",
             R"({"codebookname":"bookName_concert","stackAtionPtr":[0,0,0,0],
                 "animatorPoint0":[15,29,80,20,40,80,20,40,80,20,63,80],"progress0":[0.5,1,1,1,1,1,1,1,1,0,1,1],
                 "animatorPoint1":[15,29,80,20,40,80,20,40,80,30,63,80],"progress1":[0.5,1,1,1,1,1,1,1,1,0.5,1,1]})");
        Ship("atlas1/text", "json",
             R"({"atlas":"a","size":4,"nCol":1,"rect":[1,0,3,4],"position":[0,0,1],
                 "animations":[{"name":"sit","start":0,"end":9,"length":1}]})");
        Ship("atlas1/view", "texture", picture.EncodePng());
    }
    /// Adds a file to the client's content.
    void Ship(const std::string& key, const std::string& kind, const std::string& bytes) {
        const std::string file = engine::Format("file{0}", m_shipped.size());
        Write(root + "/content/" + file, bytes);
        m_shipped.push_back(engine::Format(R"({"key":"{0}","kind":"{1}","url":"{2}"})", key, kind, file));
        std::string list;
        for (const std::string& entry : m_shipped) list += (list.empty() ? "" : ",") + entry;
        Write(root + "/content/resources.json", R"({"format":1,"entries":[)" + list + "]}");
    }
    void RunFrames(int frames, double seconds = 0.02) {
        for (int i = 0; i < frames; ++i) app.RunFrame(seconds);
    }
    /// Runs frames until `done` returns true. Use it to wait for files, since other threads read them.
    void RunFramesUntil(const std::function<bool()>& done) { ASSERT_TRUE(app.RunUntil(done)); }
    /// Calls `run`. Returns the warnings and errors that are logged meanwhile.
    std::vector<std::string> CallAndTakeErrors(const std::function<void()>& run) {
        std::vector<std::string> lines;
        const auto sink =
            engine::Logger::Shared().SetSink([&](engine::Severity severity, std::string_view line) {
                if (severity != engine::Severity::Log) lines.emplace_back(line);
            });
        run();
        engine::Logger::Shared().SetSink(sink);
        return lines;
    }
    /// Adds an object with a component that draws people.
    template <typename T>
    T& Add(const char* name) {
        SceneObject* object = SceneObject::Create(name);
        object->AddComponent<engine::MeshRenderer>()->SetSharedMaterial(
            engine::Asset<engine::Material>::Make(engine::Asset<engine::Shader>(), "Plain"));
        return *object->AddComponent<T>();
    }

    engine::Application app;

private:
    std::vector<std::string> m_shipped;
};

/// Each test starts with a hall, of which only block 5 is drawn. Its seats are ready, but nobody knows yet
/// how many people come: the server says so in variables of the venue's object.
class Halls : public Crowds {
protected:
    Halls() {
        block = &Add<RenderParticles>("Block");
        block->num = 30;
        block->groupid = 5;
        block->animationL = 2;
        venue = SceneObject::Create("Venue");
        object = venue->AddComponent<Telvo::VR::Vask::NetworkObject>().Get();
        object->InitNewNetworkObject();  // a second call must not double the messages
        object->OnReceiveVarPool += [this](auto&&...) { ++receivedVariables; };
        manager = venue->AddComponent<RenderParticlesManager>().Get();
        venue->AddComponent<RenderParticlesManagerHandler>();
        RunFrames(1);

        // Hide the object for a frame, as NetworkSetting does: it hides the scene's networked objects until
        // the server reports them.
        venue->SetActive(false);
        RunFrames(1);
        venue->SetActive(true);
        RunFramesUntil([&] { return manager->ifInited; });
        RunFrames(FramesUntilUpdated);
    }
    /// Sends a variable of the venue. Returns how many people are in the block afterwards.
    int64_t SendVariableAndCountPeople(const std::string& name, const std::string& value) {
        using namespace Telvo::Zuzi::QEL::MetaCore;
        const auto pool = std::make_shared<VarPool>();
        pool->AllVars[name] = std::make_shared<VarObj>(value, true, true, true);
        object->Twin()->ReceiveVarPool(pool, 1);
        RunFrames(FramesUntilUpdated);
        return std::ranges::count_if(block->states, [](const animatorStatus& person) {
            return person.curState != HumanState::Empty && person.curState != HumanState::GoOut;
        });
    }

    /// People change their states every 8 frames: after `animationL` updates, with one update in 4 frames.
    static constexpr int FramesUntilUpdated = 9;
    /// The variable with the head counts of all blocks.
    static constexpr auto HeadCounts = "npc.meeting.area_hot_msg";
    SceneObject* venue;
    Telvo::VR::Vask::NetworkObject* object;
    RenderParticlesManager* manager;
    RenderParticles* block;
    int receivedVariables = 0;
};

}  // namespace

TEST_F(Halls, BlockHasAsManyPeopleAsLastValidHeadCounts) {
    EXPECT_EQ(SendVariableAndCountPeople(HeadCounts, R"({"0":9,"5":12,"60":3})"), 12);
    EXPECT_EQ(SendVariableAndCountPeople("something.else", "7"), 12);

    // Damaged head counts change nothing, not even for the blocks that could be read.
    engine::Logger::Shared().SetEnabled(false);
    EXPECT_EQ(SendVariableAndCountPeople(HeadCounts, R"({"5":2,"six":1})"), 12);
    EXPECT_EQ(SendVariableAndCountPeople(HeadCounts, "hello"), 12);
    engine::Logger::Shared().SetEnabled(true);

    EXPECT_EQ(SendVariableAndCountPeople(HeadCounts, R"({"5":4})"), 4);
    EXPECT_EQ(receivedVariables, 5);  // each was received once
}

TEST_F(Halls, HallIsFilledFromFirstHeadCountsUntilItIsGone) {
    EXPECT_FALSE(manager->Filled());
    SendVariableAndCountPeople(HeadCounts, R"({"5":4})");
    EXPECT_TRUE(manager->Filled());

    // The venue's object outlives the hall, but the seats don't.
    block->Owner().Destroy();
    venue->SetActive(false);
    venue->SetActive(true);
    RunFrames(99);
    EXPECT_TRUE(manager->regionproc.seats.empty());
    EXPECT_FALSE(manager->Filled());
}

TEST_F(Halls, MessagesStartAndStopWave) {
    SendVariableAndCountPeople(HeadCounts, R"({"5":4})");
    engine::MessageBus::Get().Post("newconference_playwave");
    EXPECT_TRUE(block->inwaveeffect);
    engine::MessageBus::Get().Post("newconference_stopwave");
    EXPECT_FALSE(block->inwaveeffect);
}

TEST_F(Crowds, HallIsFilledWithAndWithoutSpriteSheet) {
    // Fills three blocks, and returns whether their people are drawn.
    const auto fillHall = [&](const char* name) {
        std::vector<RenderParticles*> blocks;
        for (int i = 0; i < 3; ++i) {
            blocks.push_back(&Add<RenderParticles>("Block"));
            blocks.back()->groupid = i;
        }
        auto& manager = *SceneObject::Create(name)->AddComponent<RenderParticlesManager>();
        // The head counts arrive before there are any seats: in each of the 48 blocks, 7 people, of whom 3
        // clap.
        manager.UpdateHeatMap(std::vector<int32_t>(48, 7), std::vector<int32_t>(48, 3));
        RunFramesUntil([&] { return manager.Filled(); });
        for (const RenderParticles* block : blocks) {
            EXPECT_EQ(std::ranges::count(block->states, HumanState::Applaud, &animatorStatus::curState), 3);
            // `vstate` is 1 for everybody who is there, also for those who clap from the start.
            EXPECT_EQ(std::ranges::count(block->states, 1, &animatorStatus::vstate), 7);
        }
        const bool isDrawn = static_cast<bool>(blocks[0]->GetComponent<engine::Renderer>()->Mesh());
        for (RenderParticles* block : blocks) block->Owner().Destroy();
        return isDrawn;
    };
    EXPECT_TRUE(fillHall("With sheet"));

    // Without any content, there's no sprite sheet. That's logged once, not for each block.
    Write(root + "/content/resources.json", R"({"format":1,"entries":[]})");
    engine::Settings::Get().content = root + "/content/.";  // another path, so that the list is read again
    EXPECT_EQ(CallAndTakeErrors([&] { EXPECT_FALSE(fillHall("Without")); }).size(), 1u);
}

namespace {

/// Each test starts with a stand of five seats. Three of them are at about the player's height, one is higher
/// and one is lower. Three objects draw the people of one height each. The seats are distributed, and still
/// free.
class Stands : public Crowds {
protected:
    Stands() {
        stSeats seats;
        // Up to 5 metres above or below the player, a seat is level.
        for (const float height : {0.0f, 5.0f, 5.01f, -6.0f, 1.0f}) {
            seats.seats.push_back({.pos = {0, height, 10}, .dirToCenter = {0, 0, -1}});
            seats.seats.back().posEn = seats.seats.back().posEx = seats.seats.back().pos;
        }
        Ship("params/seatlist", "json", seats.toJson());
        SceneObject::Create("Camera")->AddComponent<engine::Camera>();
        level = &Add<RenderQuads>("Level");
        above = &Add<RenderQuads>("Above");
        below = &Add<RenderQuads>("Below");
        above->orientation = CodeBook::OrientationAngle::LookUp;
        below->orientation = CodeBook::OrientationAngle::LookDown;
        manager = SceneObject::Create("Stand")->AddComponent<RenderQuadsManager>().Get();
        manager->OnStarted();
        manager->Init();  // the last call takes effect, even if an earlier one is still running

        // Hide the manager for one frame, and then the people in `level`. Both must continue when they're
        // shown again.
        for (SceneObject* hidden : {&manager->Owner(), &level->Owner()}) {
            hidden->SetActive(false);
            RunFrames(1);
            hidden->SetActive(true);
            RunFramesUntil([&] { return manager->ifInited; });
        }
    }
    int64_t CountSittingOnLevel() const {
        return std::ranges::count(level->states, HumanState::Sitting, &animatorStatus::curState);
    }

    RenderQuads *level, *above, *below;
    RenderQuadsManager* manager;
};

}  // namespace

TEST_F(Stands, SeatsAreDistributedByHeight) {
    // Three seats are at most 5 metres above or below the player. One is higher, and one is lower.
    EXPECT_EQ(level->actualPeopleNum, 3);
    EXPECT_EQ(above->actualPeopleNum, 1);
    EXPECT_EQ(below->actualPeopleNum, 1);
}

TEST_F(Stands, PeopleOfOneHeightAppearTogetherAndDisappearWithTheirSeats) {
    manager->regionproc.receiveHeatmap(std::vector<int32_t>{5}, std::vector<int32_t>{0});
    EXPECT_FALSE(manager->Filled());
    RunFramesUntil([&] { return CountSittingOnLevel() > 0; });
    EXPECT_EQ(CountSittingOnLevel(), 3);
    const auto mesh = level->GetComponent<engine::Renderer>()->Mesh();
    ASSERT_TRUE(mesh);
    // Each person has four vertices. Who isn't visible has the same texture position at all of them.
    for (size_t person = 0; person < 3; ++person)
        EXPECT_NE(mesh->Uv()[person * 4], mesh->Uv()[person * 4 + 3]);

    // There's no sprite sheet for the people below the user. The manager must not wait for one.
    RunFramesUntil([&] { return manager->Filled(); });
    // The bounds are so large that the mesh is always in view.
    EXPECT_GT(mesh->GetBounds().extents.x, 400);

    // Replace the list of seats by an empty one, while people are sitting.
    manager->regionproc.SetSeats({});
    manager->regionproc.receiveHeatmap({}, {});
    RunFrames(200);
    EXPECT_EQ(CountSittingOnLevel(), 0);
}

TEST_F(Stands, ViewDistanceFollowsFromDistanceOfCamera) {
    for (const auto& [metresFromOrigin, viewDistance] :
         {std::pair{22.0f, 0.0f}, {30.0f, 28.0f}, {36.0f, 20.0f}, {36.5f, 10.0f}}) {
        manager->SetCameraPos({metresFromOrigin, 0, 0});
        manager->UpdateViewDis();
        EXPECT_EQ(manager->ViewDis, viewDistance);
    }
}

TEST_F(Crowds, LongWalksEndAtSeatAndAtExit) {
    // One seat at x = 0. People enter at x = -9 and leave at x = 9. On both ways, the walk cycle is repeated
    // five times.
    stSeats seats;
    seats.seats.push_back({.pos = {0, 0, 10},
                           .posEn = {-9, 0, 10},
                           .posEx = {9, 0, 10},
                           .ncycleEn = 5,
                           .ncycleEx = 5,
                           .dirToCenter = {0, 0, -1}});
    Ship("params/seatlist", "json", seats.toJson());
    SceneObject::Create("Camera")->AddComponent<engine::Camera>();
    RenderQuads& quads = Add<RenderQuads>("Level");
    auto& manager = *SceneObject::Create("Stand")->AddComponent<RenderQuadsManager>();
    RunFramesUntil([&] { return manager.ifInited; });
    const auto setHeadCount = [&](int32_t heads) {
        manager.regionproc.receiveHeatmap(std::vector<int32_t>{heads}, std::vector<int32_t>{0});
    };
    // Begin with a free seat. Otherwise, the first person would sit there at once, without a walk.
    setHeadCount(0);
    RunFramesUntil([&] { return manager.Filled(); });

    // One person comes, then leaves.
    for (const auto& [heads, walk, endOfWalk] :
         {std::tuple{1, HumanState::Enter, 0.0f}, {0, HumanState::GoOut, 9.0f}}) {
        setHeadCount(heads);
        RunFramesUntil([&] { return quads.states[0].curState == walk; });
        // Find the last position of the walk.
        float lastX = 99;
        RunFramesUntil([&] {
            if (quads.states[0].curState != walk) return true;
            lastX = quads.poses[0].realtimePos.x;
            return false;
        });
        EXPECT_NEAR(lastX, endOfWalk, 0.1f);
    }
}

TEST_F(Crowds, NearSeatsHaveFiguresThatGiveWayToUsers) {
    // 30 seats in a row, a metre apart. The ten seats that are nearest to the player get a chair and a
    // figure, a "Fan". All others are only pictures.
    std::string seats;
    for (int i = 0; i < 30; ++i) seats += engine::Format("{0},0,0,0,0,0,1\n", i);
    auto& pool = *SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    pool.seats = engine::Asset<engine::TextFile>::Make(engine::TextFile{seats});
    pool.lod1Count = 10;
    pool.atlasNum = 1;
    pool.animPrefabs = {
        engine::Asset<engine::Template>::Make(engine::JsonData::Parse(R"({"name":"Fan"})"), "")};
    pool.chairPrefab =
        engine::Asset<engine::Template>::Make(engine::JsonData::Parse(R"({"name":"Chair"})"), "");
    // Returns how many objects have a name that begins like this.
    const auto countObjects = [&](const std::string& start) {
        int count = 0;
        for (size_t i = 0; i < pool.Owner().ChildCount(); ++i)
            count += pool.Owner().Child(i).Name().starts_with(start) ? 1 : 0;
        return count;
    };
    const engine::Ref<SceneObject> player = SceneObject::Create("Me"), user = SceneObject::Create("Friend"),
                                   late = SceneObject::Create("Late");

    // Put the player on the first seat. A second call replaces everything that the first one has made.
    for (int visit = 0; visit < 2; ++visit) {
        pool.PlayerLogin(SeatNumber(1), player.Get());
        RunFramesUntil([&] { return pool.InitComplete; });
        EXPECT_EQ(countObjects("Fan"), 9);  // the player has the tenth seat
        EXPECT_EQ(countObjects("Chair"), 10);
        EXPECT_EQ(countObjects("a"), 1);  // the mesh with all pictures from sprite sheet "a"
    }

    // A user can't take the player's seat, but that of a figure.
    EXPECT_EQ(pool.UserAdd(user.Get(), SeatId(0)), SeatAnswer::Taken);
    EXPECT_EQ(user->Transform().Position(), engine::Vector3());
    EXPECT_EQ(pool.UserAdd(user.Get(), SeatNumber(4)), SeatAnswer::Seated);
    EXPECT_EQ(countObjects("Fan"), 8);
    EXPECT_EQ(user->Transform().Position().x, 3);  // seat numbers begin with 1, positions with 0

    // The seats from 10 on have pictures, so a user there is hidden.
    EXPECT_EQ(pool.UserAdd(late.Get(), SeatId(10)), SeatAnswer::TooFar);
    EXPECT_FALSE(late->Active());

    // The user leaves. Their avatar belongs to others, so it isn't destroyed.
    pool.UserDelete(SeatId(3));
    EXPECT_TRUE(user);
    EXPECT_EQ(pool.StatusOf(SeatId(3)), SeatStatus::None);

    // Freeing the seat of a figure removes the figure.
    pool.UserDelete(SeatId(4));
    EXPECT_EQ(countObjects("Fan"), 7);

    // The player's seat can't be freed, and an unknown one can't be taken. Each is logged.
    const auto errors = CallAndTakeErrors([&] {
        pool.UserDelete(SeatNumber(1));
        EXPECT_EQ(pool.UserAdd(late.Get(), SeatId(30)), SeatAnswer::NoSeat);
    });
    EXPECT_EQ(errors.size(), 2u);
    EXPECT_EQ(pool.StatusOf(SeatId(0)), SeatStatus::RealPerson);

    // Within twenty seconds, free seats get new figures.
    RunFrames(22, /*seconds=*/1);
    EXPECT_EQ(countObjects("Fan"), 9);
    EXPECT_EQ(countObjects("Chair"), 10);
}

TEST(SeatsPool, NumberOfSeatIsReadBackFromItsColour) {
    EXPECT_EQ(SeatsPool::ToInt(SeatsPool::ToColor(262)), 262);
    EXPECT_EQ(SeatsPool::ToInt({1, 0, 0, 1}), -1);  // not the colour of a seat
}

TEST_F(Crowds, NeighboursHaveDifferentFigures) {
    // 20 rows with 20 seats each. The seats are 0.6 metres apart, and the rows a metre.
    auto& pool = *SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    std::string seats;
    for (int i = 0; i < 400; ++i)
        seats += engine::Format("{0},0,{1},0,0,0,1\n", static_cast<float>(i % 20) * 0.6f, i / 20);
    pool.seats = engine::Asset<engine::TextFile>::Make(engine::TextFile{seats});
    pool.atlasNum = 0;
    // Ten kinds of figures, whose names are single letters.
    for (char kind = 'A'; kind < 'A' + 10; ++kind)
        pool.animPrefabs.push_back(engine::Asset<engine::Template>::Make(
            engine::JsonData::Parse(std::string(R"({"name":")") + kind + "\"}"), ""));
    pool.PlayerLogin(SeatNumber(190), SceneObject::Create("Me"));
    RunFramesUntil([&] { return pool.InitComplete; });
    ASSERT_EQ(pool.Owner().ChildCount(), 399u);  // all seats but the player's

    // Count the pairs of equal figures that are side by side or behind each other.
    int equalNeighbours = 0;
    for (size_t i = 0; i < 399; ++i) {
        for (size_t j = 0; j < i; ++j) {
            const SceneObject &one = pool.Owner().Child(i), &other = pool.Owner().Child(j);
            equalNeighbours += one.Name()[0] == other.Name()[0] &&
                               Distance(one.Transform().Position(), other.Transform().Position()) < 1.1f;
        }
    }
    EXPECT_EQ(equalNeighbours, 0);
}

TEST_F(Crowds, DamagedSpriteSheetsAreLoggedAndLeftOut) {
    // Only sheet 1 of the second folder is complete. Sheet 0 has no picture, the description of sheet 2 is
    // empty, and sheet 3 has no description. There is no third folder.
    const std::string description = R"({"atlas":"b","size":4,"nCol":1,"rect":[1,0,3,4],"position":[0,0,1]})";
    const std::string small = engine::Texture(4, 4).EncodePng(), large = engine::Texture(8, 8).EncodePng();
    Ship("atlas2/about0", "json", description);
    Ship("atlas2/about1", "json", description);
    Ship("atlas2/about2", "json", "{}");
    Ship("atlas2/side1", "texture", large);
    Ship("atlas2/side2", "texture", small);
    Ship("atlas2/side3", "texture", small);
    auto& pool = *SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    pool.seats = engine::Asset<engine::TextFile>::Make("0,0,0,0,0,0,1\n9,0,0,0,0,0,1\n");
    pool.lod1Count = 1;
    pool.atlasNum = 3;
    const auto errors = CallAndTakeErrors([&] {
        pool.PlayerLogin(SeatNumber(1), SceneObject::Create("Me"));
        RunFramesUntil([&] { return pool.InitComplete; });
    });
    EXPECT_EQ(errors.size(), 4u) << testing::PrintToString(errors);

    // The complete sheet is used, with the picture that has the same number as its description.
    const auto crowd = pool.Owner().Find("b");
    ASSERT_TRUE(crowd);
    const auto material = crowd->GetComponent<engine::Renderer>()->SharedMaterial();
    EXPECT_EQ(material->MainTexture()->Width(), 8);
}
