#include <gmock/gmock.h>

#include <thread>

#include "client/core/objects/NetworkObject.h"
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

/// A place with sheets and seats of the smallest kind. Nothing is drawn.
class Crowds : public engine::test::OwnFolders {
protected:
    Crowds() {
        engine::Settings::Get().content = root + "/content";
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::render::RegisterRenderTypes();
        engine::render::RegisterAssetKinds();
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
        for (int i = 0; i < frames; ++i) app.Step(seconds);
    }
    template <typename T>
    T& Add(const char* name, engine::Vector3 place = {}) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(place);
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
    RenderParticles& block = Add<RenderParticles>("Block");
    block.num = 30;
    block.groupid = 5;
    block.animationL = 2;
    SceneObject* venue = SceneObject::Create("Venue");
    auto& object = *venue->AddComponent<Telvo::VR::Vask::NetworkObject>();
    object.InitNewNetworkObject();  // once more: everything arrives once all the same
    int pools = 0;
    object.OnReceiveVarPool += [&](auto&&...) { ++pools; };
    auto& manager = *venue->AddComponent<RenderParticlesManager>();
    venue->AddComponent<RenderParticlesManagerHandler>();
    Pass(3);
    ASSERT_TRUE(manager.ifInited);

    using namespace Telvo::Zuzi::QEL::MetaCore;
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
    Pass(1);
    EXPECT_EQ(level.actualPeopleNum, 3);
    EXPECT_EQ(above.actualPeopleNum, 1);
    EXPECT_EQ(below.actualPeopleNum, 1);

    manager.regionproc.receiveHeatmap(std::vector<int32_t>{5}, std::vector<int32_t>{0});
    const auto sitting = [&] {
        return std::ranges::count(level.states, HumanState::Sitting, &animatorStatus::curState);
    };
    // The sheet is read beside the frames.
    for (int i = 0; i < 5000 && sitting() == 0; ++i) {
        Pass(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(sitting(), 3);
    Pass(200);
    const auto mesh = level.GetComponent<engine::Renderer>()->Mesh();
    ASSERT_TRUE(mesh);
    EXPECT_NE(mesh->Uv()[0], mesh->Uv()[3]) << "a cell of the sheet";
    EXPECT_GT(mesh->GetBounds().extents.x, 400) << "always in view";
    for (const auto& [distance, view] :
         {std::pair{22.0f, 0.0f}, {30.0f, 28.0f}, {36.0f, 20.0f}, {36.5f, 10.0f}}) {
        manager.SetCameraPos({distance, 0, 0});
        manager.UpdateViewDis();
        EXPECT_EQ(manager.ViewDis, view);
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
        pool.PlayerLogin(1, me.Get());
        EXPECT_EQ(children("Fan"), 9);
        EXPECT_EQ(children("Chair"), 10);
        EXPECT_EQ(children("a"), 1) << "all others are one mesh";
    }
    pool.UserAdd(friendly.Get(), 0);
    EXPECT_EQ(friendly->Transform().Position(), engine::Vector3()) << "somebody sits there";
    pool.UserAdd(friendly.Get(), 3);
    EXPECT_EQ(children("Fan"), 8);
    EXPECT_EQ(friendly->Transform().Position().x, 3);
    pool.UserAdd(late.Get(), 10);
    EXPECT_FALSE(late->Active()) << "the tenth seat has a picture already";
    pool.UserDelete(3);
    EXPECT_TRUE(friendly);
    EXPECT_EQ(pool.StatusOf(3), SeatStatus::None);
    Pass(22, 1);
    EXPECT_EQ(children("Fan"), 9);
    EXPECT_EQ(children("Chair"), 10);

    EXPECT_EQ(SeatsPool::ToInt(SeatsPool::ToColor(262)), 262);
    EXPECT_EQ(SeatsPool::ToInt({1, 0, 0, 1}), -1);
}
