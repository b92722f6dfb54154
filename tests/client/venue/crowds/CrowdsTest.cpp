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

/// Fixture with sprite sheets and data files that are as small as possible. Nothing is drawn.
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
    void Ship(const std::string& key, const std::string& kind, const std::string& bytes) {
        const std::string file = engine::Format("file{0}", m_shipped.size());
        Write(root + "/content/" + file, bytes);
        m_shipped.push_back(engine::Format(R"({"key":"{0}","kind":"{1}","url":"{2}"})", key, kind, file));
        std::string list;
        for (const std::string& entry : m_shipped) list += (list.empty() ? "" : ",") + entry;
        Write(root + "/content/resources.json", R"({"format":1,"entries":[)" + list + "]}");
    }
    void Pass(int frames, double seconds = 0.02) {
        for (int i = 0; i < frames; ++i) app.RunFrame(seconds);
    }
    /// Runs frames until `done` returns true. Use it to wait for files, since other threads read them.
    void PassUntil(const std::function<bool()>& done) { ASSERT_TRUE(app.RunUntil(done)); }
    /// Calls `run`. Returns the warnings and errors that are logged meanwhile.
    std::vector<std::string> LoggedBy(const std::function<void()>& run) {
        std::vector<std::string> lines;
        const auto sink =
            engine::Logger::Shared().SetSink([&](engine::Severity severity, std::string_view line) {
                if (severity != engine::Severity::Log) lines.emplace_back(line);
            });
        run();
        engine::Logger::Shared().SetSink(sink);
        return lines;
    }
    template <typename T>
    T& Add(const char* name, engine::Vector3 position = {}) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        object->AddComponent<engine::MeshRenderer>()->SetSharedMaterial(
            engine::Asset<engine::Material>::Make(engine::Asset<engine::Shader>(), "Plain"));
        return *object->AddComponent<T>();
    }

    engine::Application app;

private:
    std::vector<std::string> m_shipped;
};

}  // namespace

TEST_F(Crowds, TheHallFollowsTheHeadCountsOfItsObject) {
    using namespace Telvo::Zuzi::QEL::MetaCore;
    RenderParticles& block = Add<RenderParticles>("Block");
    block.num = 30;
    block.groupid = 5;
    block.animationL = 2;
    SceneObject* venue = SceneObject::Create("Venue");
    auto& object = *venue->AddComponent<Telvo::VR::Vask::NetworkObject>();
    object.InitNewNetworkObject();  // a second call must not double the messages
    int pools = 0;
    object.OnReceiveVarPool += [&](auto&&...) { ++pools; };
    auto& manager = *venue->AddComponent<RenderParticlesManager>();
    venue->AddComponent<RenderParticlesManagerHandler>();
    Pass(1);
    // Hide the object for a frame, as NetworkSetting does: it hides the scene's networked objects until the
    // server reports them.
    venue->SetActive(false);
    Pass(1);
    venue->SetActive(true);
    PassUntil([&] { return manager.ifInited; });
    Pass(9);
    EXPECT_FALSE(manager.Filled()) << "nobody knows yet who comes";

    const auto tell = [&](const std::string& name, const std::string& value) {
        const auto pool = std::make_shared<VarPool>();
        pool->AllVars[name] = std::make_shared<VarObj>(value, true, true, true);
        object.Twin()->ReceiveVarPool(pool, 1);
        Pass(9);
        return std::ranges::count_if(block.states, [](const animatorStatus& person) {
            return person.curState != HumanState::Empty && person.curState != HumanState::GoOut;
        });
    };
    EXPECT_EQ(tell("npc.meeting.area_hot_msg", R"({"0":9,"5":12,"60":3})"), 12);
    EXPECT_EQ(tell("something.else", "7"), 12);
    engine::Logger::Shared().SetEnabled(false);
    EXPECT_EQ(tell("npc.meeting.area_hot_msg", R"({"5":2,"six":1})"), 12);
    EXPECT_EQ(tell("npc.meeting.area_hot_msg", "hello"), 12);
    engine::Logger::Shared().SetEnabled(true);
    EXPECT_EQ(tell("npc.meeting.area_hot_msg", R"({"5":4})"), 4);
    EXPECT_EQ(pools, 5);

    engine::MessageBus::Get().Post("newconference_playwave");
    EXPECT_TRUE(block.inwaveeffect);
    engine::MessageBus::Get().Post("newconference_stopwave");
    EXPECT_FALSE(block.inwaveeffect);

    EXPECT_TRUE(manager.Filled());
    block.Owner().Destroy();
    venue->SetActive(false);
    venue->SetActive(true);
    Pass(99);
    EXPECT_TRUE(manager.regionproc.seats.empty()) << "its object outlives the space, its seats don't";
    EXPECT_FALSE(manager.Filled());
}

TEST_F(Crowds, HeadCountsAndSheetsMayComeLateOrNever) {
    const auto hall = [&](const char* sheet) {
        std::vector<RenderParticles*> blocks;
        for (int i = 0; i < 3; ++i) {
            blocks.push_back(&Add<RenderParticles>("Block"));
            blocks.back()->groupid = i;
        }
        auto& manager = *SceneObject::Create(sheet)->AddComponent<RenderParticlesManager>();
        // The head counts arrive before there are any seats.
        manager.UpdateHeatMap(std::vector<int32_t>(48, 7), std::vector<int32_t>(48, 3));
        PassUntil([&] { return manager.Filled(); });
        for (const RenderParticles* block : blocks) {
            EXPECT_EQ(std::ranges::count(block->states, HumanState::Applaud, &animatorStatus::curState), 3);
            EXPECT_EQ(std::ranges::count(block->states, 1, &animatorStatus::vstate), 7)
                << "who is first seen clapping is there, too";
        }
        const bool shown = static_cast<bool>(blocks[0]->GetComponent<engine::Renderer>()->Mesh());
        for (RenderParticles* block : blocks) block->Owner().Destroy();
        return shown;
    };
    EXPECT_TRUE(hall("With sheet"));
    Write(root + "/content/resources.json", R"({"format":1,"entries":[]})");
    engine::Settings::Get().content = root + "/content/.";
    EXPECT_EQ(LoggedBy([&] { EXPECT_FALSE(hall("Without")); }).size(), 1u) << "once for all blocks";
}

TEST_F(Crowds, AStandIsDealtByHeightAndItsPeopleShowAfterAWhile) {
    stSeats seats;
    for (const float height : {0.0f, 5.0f, 5.01f, -6.0f, 1.0f}) {
        seats.seats.push_back({.pos = {0, height, 10}, .dirToCenter = {0, 0, -1}});
        seats.seats.back().posEn = seats.seats.back().posEx = seats.seats.back().pos;
    }
    Ship("params/seatlist", "json", seats.toJson());
    SceneObject::Create("Camera")->AddComponent<engine::Camera>();
    RenderQuads& level = Add<RenderQuads>("Level");
    RenderQuads& above = Add<RenderQuads>("Above");
    RenderQuads& below = Add<RenderQuads>("Below");
    above.orientation = CodeBook::OrientationAngle::LookUp;
    below.orientation = CodeBook::OrientationAngle::LookDown;
    auto& manager = *SceneObject::Create("Stand")->AddComponent<RenderQuadsManager>();
    manager.OnStarted();
    manager.Init();  // the last call takes effect, even if an earlier one is still running
    // Hide the manager for one frame, and then the people in `level`. Both must continue when they're shown
    // again.
    for (SceneObject* hidden : {&manager.Owner(), &level.Owner()}) {
        hidden->SetActive(false);
        Pass(1);
        hidden->SetActive(true);
        PassUntil([&] { return manager.ifInited; });
    }
    EXPECT_EQ(level.actualPeopleNum, 3);
    EXPECT_EQ(above.actualPeopleNum, 1);
    EXPECT_EQ(below.actualPeopleNum, 1);

    manager.regionproc.receiveHeatmap(std::vector<int32_t>{5}, std::vector<int32_t>{0});
    const auto sitting = [&] {
        return std::ranges::count(level.states, HumanState::Sitting, &animatorStatus::curState);
    };
    EXPECT_FALSE(manager.Filled());
    PassUntil([&] { return sitting() > 0; });
    EXPECT_EQ(sitting(), 3);
    const auto mesh = level.GetComponent<engine::Renderer>()->Mesh();
    ASSERT_TRUE(mesh);
    for (size_t person = 0; person < 3; ++person)
        EXPECT_NE(mesh->Uv()[person * 4], mesh->Uv()[person * 4 + 3]) << "all are seen at once";
    // There's no sprite sheet for the people below the user. The manager must not wait for one.
    PassUntil([&] { return manager.Filled(); });
    EXPECT_GT(mesh->GetBounds().extents.x, 400) << "always in view";
    for (const auto& [distance, view] :
         {std::pair{22.0f, 0.0f}, {30.0f, 28.0f}, {36.0f, 20.0f}, {36.5f, 10.0f}}) {
        manager.SetCameraPos({distance, 0, 0});
        manager.UpdateViewDis();
        EXPECT_EQ(manager.ViewDis, view);
    }
    // Replace the list of seats by a shorter one, while people are sitting.
    manager.regionproc.SetSeats({});
    manager.regionproc.receiveHeatmap({}, {});
    Pass(200);
    EXPECT_EQ(sitting(), 0);
}

TEST_F(Crowds, LongWalksEndAtTheSeatAndAtTheExit) {
    stSeats seats;
    seats.seats.push_back({.pos = {0, 0, 10}, .posEn = {-9, 0, 10}, .posEx = {9, 0, 10}, .ncycleEn = 5,
                           .ncycleEx = 5, .dirToCenter = {0, 0, -1}});
    Ship("params/seatlist", "json", seats.toJson());
    SceneObject::Create("Camera")->AddComponent<engine::Camera>();
    RenderQuads& quads = Add<RenderQuads>("Level");
    auto& manager = *SceneObject::Create("Stand")->AddComponent<RenderQuadsManager>();
    PassUntil([&] { return manager.ifInited; });
    const auto want = [&](int32_t heads) {
        manager.regionproc.receiveHeatmap(std::vector<int32_t>{heads}, std::vector<int32_t>{0});
    };
    want(0);
    PassUntil([&] { return manager.Filled(); });
    for (const auto& [heads, walk, end] :
         {std::tuple{1, HumanState::Enter, 0.0f}, {0, HumanState::GoOut, 9.0f}}) {
        want(heads);
        PassUntil([&] { return quads.states[0].curState == walk; });
        float last = 99;
        PassUntil([&] {
            if (quads.states[0].curState != walk) return true;
            last = quads.poses[0].realtimePos.x;
            return false;
        });
        EXPECT_NEAR(last, end, 0.1f);
    }
}

TEST_F(Crowds, NearSeatsHaveFiguresAndFarOnesPictures) {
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
    const auto children = [&](const std::string& start) {
        int count = 0;
        for (size_t i = 0; i < pool.Owner().ChildCount(); ++i)
            count += pool.Owner().Child(i).Name().starts_with(start) ? 1 : 0;
        return count;
    };
    const engine::Ref<SceneObject> me = SceneObject::Create("Me"), friendly = SceneObject::Create("Friend"),
                                   late = SceneObject::Create("Late");
    for (int visit = 0; visit < 2; ++visit) {
        pool.PlayerLogin(SeatNumber(1), me.Get());
        PassUntil([&] { return pool.InitComplete; });
        EXPECT_EQ(children("Fan"), 9);
        EXPECT_EQ(children("Chair"), 10);
        EXPECT_EQ(children("a"), 1) << "all others are one mesh";
    }
    EXPECT_EQ(pool.UserAdd(friendly.Get(), SeatId(0)), SeatAnswer::Taken) << "the own player's";
    EXPECT_EQ(friendly->Transform().Position(), engine::Vector3());
    EXPECT_EQ(pool.UserAdd(friendly.Get(), SeatNumber(4)), SeatAnswer::Seated);
    EXPECT_EQ(children("Fan"), 8);
    EXPECT_EQ(friendly->Transform().Position().x, 3);
    EXPECT_EQ(pool.UserAdd(late.Get(), SeatId(10)), SeatAnswer::TooFar) << "it has a picture already";
    EXPECT_FALSE(late->Active());
    pool.UserDelete(SeatId(3));
    EXPECT_TRUE(friendly);
    EXPECT_EQ(pool.StatusOf(SeatId(3)), SeatStatus::None);
    pool.UserDelete(SeatId(4));
    EXPECT_EQ(children("Fan"), 7) << "nobody stays on a free seat";
    EXPECT_EQ(LoggedBy([&] {
                  pool.UserDelete(SeatNumber(1));
                  EXPECT_EQ(pool.UserAdd(late.Get(), SeatId(30)), SeatAnswer::NoSeat);
              }).size(),
              2u);
    EXPECT_EQ(pool.StatusOf(SeatId(0)), SeatStatus::RealPerson);
    Pass(22, 1);
    EXPECT_EQ(children("Fan"), 9);
    EXPECT_EQ(children("Chair"), 10);

    EXPECT_EQ(SeatsPool::ToInt(SeatsPool::ToColor(262)), 262);
    EXPECT_EQ(SeatsPool::ToInt({1, 0, 0, 1}), -1);
}

TEST_F(Crowds, NobodySitsBesideATwin) {
    auto& pool = *SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    std::string seats;
    for (int i = 0; i < 400; ++i)
        seats += engine::Format("{0},0,{1},0,0,0,1\n", static_cast<float>(i % 20) * 0.6f, i / 20);
    pool.seats = engine::Asset<engine::TextFile>::Make(engine::TextFile{seats});
    pool.atlasNum = 0;
    for (char look = 'A'; look < 'A' + 10; ++look)
        pool.animPrefabs.push_back(engine::Asset<engine::Template>::Make(
            engine::JsonData::Parse(std::string(R"({"name":")") + look + "\"}"), ""));
    pool.PlayerLogin(SeatNumber(190), SceneObject::Create("Me"));
    PassUntil([&] { return pool.InitComplete; });
    ASSERT_EQ(pool.Owner().ChildCount(), 399u);
    int twins = 0;
    for (size_t i = 0; i < 399; ++i) {
        for (size_t j = 0; j < i; ++j) {
            const SceneObject &one = pool.Owner().Child(i), &other = pool.Owner().Child(j);
            twins += one.Name()[0] == other.Name()[0] &&
                     Distance(one.Transform().Position(), other.Transform().Position()) < 1.1f;
        }
    }
    EXPECT_EQ(twins, 0);
}

TEST_F(Crowds, DamagedSheetsCostOnlyTheirOwnPeople) {
    const std::string good = R"({"atlas":"b","size":4,"nCol":1,"rect":[1,0,3,4],"position":[0,0,1]})";
    const std::string small = engine::Texture(4, 4).EncodePng(), large = engine::Texture(8, 8).EncodePng();
    Ship("atlas2/about0", "json", good);
    Ship("atlas2/about1", "json", good);
    Ship("atlas2/about2", "json", "{}");
    Ship("atlas2/side1", "texture", large);
    Ship("atlas2/side2", "texture", small);
    Ship("atlas2/side3", "texture", small);
    auto& pool = *SceneObject::Create("Seats")->AddComponent<SeatsPool>();
    pool.seats = engine::Asset<engine::TextFile>::Make("0,0,0,0,0,0,1\n9,0,0,0,0,0,1\n");
    pool.lod1Count = 1;
    pool.atlasNum = 3;
    const auto logged = LoggedBy([&] {
        pool.PlayerLogin(SeatNumber(1), SceneObject::Create("Me"));
        PassUntil([&] { return pool.InitComplete; });
    });
    EXPECT_EQ(logged.size(), 4u) << testing::PrintToString(logged);
    const auto crowd = pool.Owner().Find("b");
    ASSERT_TRUE(crowd) << "one sheet is whole";
    const auto material = crowd->GetComponent<engine::Renderer>()->SharedMaterial();
    EXPECT_EQ(material->MainTexture()->Width(), 8) << "the picture with the same number";
}
