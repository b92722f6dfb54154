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
    /// Adds a pool with these seats. Each line has the position and the rotation of a seat.
    static SeatsPool& AddPool(const std::string& seats) {
        SeatsPool& pool = *SceneObject::Create("Seats")->AddComponent<SeatsPool>();
        pool.seats = engine::Asset<engine::TextFile>::Make(engine::TextFile{seats});
        return pool;
    }
    /// Returns a template for objects with this name.
    static engine::Asset<engine::Template> MakeTemplate(const std::string& name) {
        engine::JsonData object;
        object["name"] = name;
        return engine::Asset<engine::Template>::Make(object, "");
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
    /// Sends the head counts of all blocks as JSON: {"5":12} means 12 people in block 5.
    void SendHeadCounts(const std::string& headCounts) {
        SendVariable("npc.meeting.area_hot_msg", headCounts);
    }
    void SendVariable(const std::string& name, const std::string& value) {
        using namespace Telvo::Zuzi::QEL::MetaCore;
        const auto pool = std::make_shared<VarPool>();
        pool->AllVars[name] = std::make_shared<VarObj>(value, /*toOwnerClient=*/true, /*toOtherClient=*/true,
                                                       /*toDb=*/true);
        object->Twin()->ReceiveVarPool(pool, /*timeStamp=*/1);
        RunFrames(FramesUntilUpdated);
    }
    int64_t CountPeople() const {
        return std::ranges::count_if(block->states, [](const animatorStatus& person) {
            return person.curState != HumanState::Empty && person.curState != HumanState::GoOut;
        });
    }

    /// People change their states every 8 frames: after `animationL` updates, with one update in 4 frames.
    static constexpr int FramesUntilUpdated = 9;
    SceneObject* venue;
    Telvo::VR::Vask::NetworkObject* object;
    RenderParticlesManager* manager;
    RenderParticles* block;
    int receivedVariables = 0;
};

}  // namespace

TEST_F(Halls, BlockHasAsManyPeopleAsItsLastValidHeadCount) {
    // The only block that is drawn has the number 5.
    SendHeadCounts(R"({"0":9,"5":12,"60":3})");
    EXPECT_EQ(CountPeople(), 12);
    SendVariable("something.else", "7");
    EXPECT_EQ(CountPeople(), 12);

    // Damaged head counts change nothing, not even for the blocks that could be read.
    engine::Logger::Shared().SetEnabled(false);
    SendHeadCounts(R"({"5":2,"six":1})");
    EXPECT_EQ(CountPeople(), 12);
    SendHeadCounts("hello");
    EXPECT_EQ(CountPeople(), 12);
    engine::Logger::Shared().SetEnabled(true);

    SendHeadCounts(R"({"5":4})");
    EXPECT_EQ(CountPeople(), 4);
    EXPECT_EQ(receivedVariables, 5) << "each variable must be received once";
}

TEST_F(Halls, HallIsFilledFromTheFirstHeadCountsUntilItIsGone) {
    EXPECT_FALSE(manager->Filled());
    SendHeadCounts(R"({"5":4})");
    EXPECT_TRUE(manager->Filled());

    // The venue's object outlives the hall. Activating it again mustn't create new seats.
    block->Owner().Destroy();
    venue->SetActive(false);
    venue->SetActive(true);
    RunFrames(99);
    EXPECT_TRUE(manager->regionproc.seats.empty());
    EXPECT_FALSE(manager->Filled());
}

TEST_F(Halls, MessagesStartAndStopWave) {
    SendHeadCounts(R"({"5":4})");
    engine::MessageBus::Get().Post("newconference_playwave");
    EXPECT_TRUE(block->inwaveeffect);
    engine::MessageBus::Get().Post("newconference_stopwave");
    EXPECT_FALSE(block->inwaveeffect);
}

namespace {

/// Fixture for halls of three blocks. The head counts arrive before there are any seats: 7 people in each
/// block, of whom 3 clap.
class NewHalls : public Crowds {
protected:
    void FillHall() {
        for (int i = 0; i < 3; ++i) {
            blocks.push_back(&Add<RenderParticles>("Block"));
            blocks.back()->groupid = i;
        }
        auto& manager = *SceneObject::Create("Hall")->AddComponent<RenderParticlesManager>();
        constexpr size_t AllBlocks = 48;
        manager.UpdateHeatMap(std::vector<int32_t>(AllBlocks, 7), std::vector<int32_t>(AllBlocks, 3));
        RunFramesUntil([&] { return manager.Filled(); });
    }
    void ExpectPeople() const {
        for (const RenderParticles* block : blocks) {
            EXPECT_EQ(std::ranges::count(block->states, HumanState::Applaud, &animatorStatus::curState), 3);
            // `vstate` is 1 for everybody who is there.
            EXPECT_EQ(std::ranges::count(block->states, 1, &animatorStatus::vstate), 7);
        }
    }
    bool IsDrawn() const { return static_cast<bool>(blocks[0]->GetComponent<engine::Renderer>()->Mesh()); }

    std::vector<RenderParticles*> blocks;
};

}  // namespace

TEST_F(NewHalls, EarlyHeadCountsFillTheHallOnceItHasSeats) {
    FillHall();
    ExpectPeople();
    EXPECT_TRUE(IsDrawn());
}

TEST_F(NewHalls, PeopleWithoutSpriteSheetAreNotDrawn) {
    Write(root + "/content/resources.json", R"({"format":1,"entries":[]})");  // no content at all
    const auto errors = CallAndTakeErrors([&] { FillHall(); });
    ExpectPeople();
    EXPECT_FALSE(IsDrawn());
    EXPECT_EQ(errors.size(), 1u);  // not one for each block
}

namespace {

/// Each test starts with a stand of five free seats. Three of them are level with the player, one is above
/// and one is below. Three objects draw the people of one height each.
class Stands : public Crowds {
protected:
    Stands() {
        stSeats seats;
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
    // The seats are at the heights 0, 5, 5.01, -6 and 1. Up to 5 metres above or below the player, they count
    // as level.
    EXPECT_EQ(level->actualPeopleNum, 3);
    EXPECT_EQ(above->actualPeopleNum, 1);
    EXPECT_EQ(below->actualPeopleNum, 1);
}

TEST_F(Stands, PeopleOfOneHeightAppearTogetherAndDisappearWithTheirSeats) {
    // A person comes to each of the five seats. Three of them are level with the player.
    manager->regionproc.receiveHeatmap(std::vector<int32_t>{5}, /*clapping=*/std::vector<int32_t>{0});
    EXPECT_FALSE(manager->Filled());
    RunFramesUntil([&] { return CountSittingOnLevel() > 0; });
    EXPECT_EQ(CountSittingOnLevel(), 3);

    // A person is a square with four corners. They show different points of the sprite sheet.
    const auto mesh = level->GetComponent<engine::Renderer>()->Mesh();
    ASSERT_TRUE(mesh);
    for (size_t person = 0; person < 3; ++person)
        EXPECT_NE(mesh->Uv()[person * 4], mesh->Uv()[person * 4 + 3]);

    // The people below the player have no sprite sheet. The stand is filled without them.
    RunFramesUntil([&] { return manager->Filled(); });
    EXPECT_GT(mesh->GetBounds().extents.x, 400) << "the mesh must always be in view";

    manager->regionproc.SetSeats({});
    manager->regionproc.receiveHeatmap({}, {});
    RunFrames(200);
    EXPECT_EQ(CountSittingOnLevel(), 0);
}

TEST_F(Stands, ViewDistanceFollowsFromDistanceOfCamera) {
    // Up to 22 metres from the origin, up to 30, up to 36, and farther away. With a view distance of 0,
    // CodeBook leaves all angles as they are.
    for (const auto& [cameraDistance, viewDistance] :
         {std::pair{22.0f, 0.0f}, {30.0f, 28.0f}, {36.0f, 20.0f}, {36.5f, 10.0f}}) {
        manager->SetCameraPos({cameraDistance, 0, 0});
        manager->UpdateViewDis();
        EXPECT_EQ(manager->ViewDis, viewDistance);
    }
}

TEST_F(Crowds, LongWalksEndAtSeatAndAtExit) {
    // The entry is at x = -9, the seat at 0 and the exit at 9. Each walk has several cycles.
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
        manager.regionproc.receiveHeatmap(std::vector<int32_t>{heads}, /*clapping=*/std::vector<int32_t>{0});
    };
    const auto findEndOfWalk = [&](HumanState walk) {
        const auto isWalking = [&] { return quads.states[0].curState == walk; };
        RunFramesUntil(isWalking);
        float lastX = NAN;
        for (int frame = 0; frame < 10000 && isWalking(); ++frame) {
            lastX = quads.poses[0].realtimePos.x;
            app.RunFrame();
        }
        return lastX;
    };

    // The first audience doesn't walk, so begin with a free seat.
    setHeadCount(0);
    RunFramesUntil([&] { return manager.Filled(); });
    setHeadCount(1);
    EXPECT_NEAR(findEndOfWalk(HumanState::Enter), 0, 0.1f);
    setHeadCount(0);
    EXPECT_NEAR(findEndOfWalk(HumanState::GoOut), 9, 0.1f);
}

namespace {

/// Each test starts with 30 seats in a row, a metre apart. The player has the first one. The ten nearest
/// seats, including the player's, have a chair. On the other nine of them sit animated figures, called "Fan".
/// All farther seats only have pictures.
class SeatsPoolTest : public Crowds {
protected:
    SeatsPoolTest() : pool(AddPool(MakeSeats())) {
        pool.lod1Count = 10;
        pool.atlasNum = 1;
        pool.animPrefabs = {MakeTemplate("Fan")};
        pool.chairPrefab = MakeTemplate("Chair");
        SeatPlayer();
    }
    static std::string MakeSeats() {
        std::string seats;
        for (int i = 0; i < 30; ++i) seats += engine::Format("{0},0,0,0,0,0,1\n", i);
        return seats;
    }
    void SeatPlayer() {
        pool.PlayerLogin(SeatNumber(1), player);
        RunFramesUntil([&] { return pool.InitComplete; });
    }
    /// Returns how many objects have a name that begins like this.
    int CountObjects(const std::string& start) const {
        int count = 0;
        for (size_t i = 0; i < pool.Owner().ChildCount(); ++i)
            count += pool.Owner().Child(i).Name().starts_with(start) ? 1 : 0;
        return count;
    }

    SceneObject *player = SceneObject::Create("Player"), *user = SceneObject::Create("User");
    SeatsPool& pool;
};

}  // namespace

TEST_F(SeatsPoolTest, NearSeatsHaveFiguresAndChairsAndOthersHavePictures) {
    const auto expectObjects = [&] {
        EXPECT_EQ(CountObjects("Fan"), 9);
        EXPECT_EQ(CountObjects("Chair"), 10);
        EXPECT_EQ(CountObjects("a"), 1);  // one mesh for all pictures from the sprite sheet "a"
    };
    expectObjects();

    // Seating the player again replaces everything.
    SeatPlayer();
    expectObjects();
}

TEST_F(SeatsPoolTest, UserReplacesFigureUntilTheSeatIsFreeAgain) {
    // Seat numbers begin with 1, ids and positions with 0.
    EXPECT_EQ(pool.UserAdd(user, SeatNumber(4)), SeatAnswer::Seated);
    EXPECT_EQ(CountObjects("Fan"), 8);
    EXPECT_EQ(user->Transform().Position().x, 3);
    EXPECT_EQ(pool.StatusOf(SeatId(3)), SeatStatus::RealPerson);

    const engine::Ref<SceneObject> avatar = user;
    pool.UserDelete(SeatId(3));
    EXPECT_TRUE(avatar);  // not destroyed, since it belongs to others
    EXPECT_EQ(pool.StatusOf(SeatId(3)), SeatStatus::None);

    // Free seats get new figures within twenty seconds.
    pool.UserDelete(SeatId(4));  // removes a figure
    EXPECT_EQ(CountObjects("Fan"), 7);
    RunFrames(22, /*seconds=*/1);
    EXPECT_EQ(CountObjects("Fan"), 9);
    EXPECT_EQ(CountObjects("Chair"), 10);
}

TEST_F(SeatsPoolTest, UserCannotTakeOccupiedFarOrUnknownSeat) {
    EXPECT_EQ(pool.UserAdd(user, SeatId(0)), SeatAnswer::Taken);
    EXPECT_EQ(user->Transform().Position(), engine::Vector3());
    EXPECT_EQ(pool.UserAdd(user, SeatId(10)), SeatAnswer::TooFar);
    EXPECT_FALSE(user->Active());

    // An unknown seat is logged, and so is the attempt to free that of the player.
    const auto errors = CallAndTakeErrors([&] {
        EXPECT_EQ(pool.UserAdd(user, SeatId(30)), SeatAnswer::NoSeat);
        pool.UserDelete(SeatNumber(1));
    });
    EXPECT_EQ(errors.size(), 2u);
    EXPECT_EQ(pool.StatusOf(SeatId(0)), SeatStatus::RealPerson);
}

TEST(SeatsPool, NumberOfSeatIsReadBackFromItsColour) {
    EXPECT_EQ(SeatsPool::ToInt(SeatsPool::ToColor(262)), 262);
    EXPECT_EQ(SeatsPool::ToInt({1, 0, 0, 1}), -1);  // not the colour of a seat
}

TEST_F(Crowds, NeighboursHaveDifferentFigures) {
    // 20 rows with 20 seats each. The seats are 0.6 metres apart, and the rows a metre.
    std::string seats;
    for (int i = 0; i < 400; ++i)
        seats += engine::Format("{0},0,{1},0,0,0,1\n", static_cast<float>(i % 20) * 0.6f, i / 20);
    SeatsPool& pool = AddPool(seats);
    pool.atlasNum = 0;
    // The names of the figures begin with the letter of their kind.
    for (const char kind : std::string("ABCDEFGHIJ")) pool.animPrefabs.push_back(MakeTemplate({kind}));
    pool.PlayerLogin(SeatNumber(190), SceneObject::Create("Player"));
    RunFramesUntil([&] { return pool.InitComplete; });
    ASSERT_EQ(pool.Owner().ChildCount(), 399u);  // all seats but the player's

    for (size_t i = 0; i < 399; ++i) {
        for (size_t j = 0; j < i; ++j) {
            const SceneObject &one = pool.Owner().Child(i), &other = pool.Owner().Child(j);
            const bool areNeighbours =
                Distance(one.Transform().Position(), other.Transform().Position()) < 1.1f;
            if (areNeighbours) {
                EXPECT_NE(one.Name()[0], other.Name()[0]);
            }
        }
    }
}

TEST_F(Crowds, DamagedSpriteSheetsAreLoggedAndLeftOut) {
    const std::string description =
        R"({"atlas":"crowd","size":4,"nCol":1,"rect":[1,0,3,4],"position":[0,0,1]})";
    const std::string small = engine::Texture(4, 4).EncodePng(), large = engine::Texture(8, 8).EncodePng();
    // A sprite sheet consists of a description and a picture with the same number. Only sheet 1 is complete.
    Ship("atlas2/about0", "json", description);
    Ship("atlas2/about1", "json", description);
    Ship("atlas2/side1", "texture", large);
    Ship("atlas2/about2", "json", "{}");
    Ship("atlas2/side2", "texture", small);
    Ship("atlas2/side3", "texture", small);

    SeatsPool& pool = AddPool("0,0,0,0,0,0,1\n9,0,0,0,0,0,1\n");
    pool.lod1Count = 1;  // the second seat gets a picture
    pool.atlasNum = 3;   // there is no folder "atlas3"
    const auto errors = CallAndTakeErrors([&] {
        pool.PlayerLogin(SeatNumber(1), SceneObject::Create("Player"));
        RunFramesUntil([&] { return pool.InitComplete; });
    });
    // One for each of the three damaged sheets, and one for the missing folder.
    EXPECT_EQ(errors.size(), 4u) << testing::PrintToString(errors);

    const auto crowd = pool.Owner().Find("crowd");
    ASSERT_TRUE(crowd);
    const auto material = crowd->GetComponent<engine::Renderer>()->SharedMaterial();
    EXPECT_EQ(material->MainTexture()->Width(), 8);  // the large picture
}
