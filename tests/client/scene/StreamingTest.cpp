#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "client/player/rig/Player.h"
#include "client/scene/Assembly.h"
#include "client/scene/streaming/PrefabHandlerManager.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::VR::Vask {
namespace {

using engine::SceneObject;
using engine::Vector3;

class StreamingTest : public Zuzi::QEL::UI::UiTest {
protected:
    StreamingTest() {
        Zuzi::QEL::SCSceneLoader::RegisterSceneTypes();
        Manager().customResource = false;
        app->bus.Subscribe(
            PrefabHandlerManager::OnBigWorldFirstTimeLoadFinished, [this] { ++finished; }, true);
    }

    static PrefabHandlerManager& Manager() { return *PrefabHandlerManager::Instance(); }
    static Vector3 Head() { return PrefabHandler::GetPlayerTrans()->Position(); }
    /// So many metres from the head.
    static PrefabHandler& Piece(float away, int32_t level = 0,
                                const std::string& key = "Models/Plaza/DoorPots1.glb") {
        SceneObject* place = SceneObject::Create("Place");
        place->SetActive(false);
        PrefabHandler& piece = *place->AddComponent<PrefabHandler>();
        piece.curPrefabConfig = {.resPath = key, .center = Head() + Vector3{away, 0, 0}, .loadDistance = 10};
        piece.loadLevel = level;
        place->SetActive(true);
        return piece;
    }
    /// Time stands still while files are read.
    bool Comes(const PrefabHandler& piece) {
        for (int i = 0; i < 2000 && !piece.LoadedGameObject(); ++i) {
            app->Step(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return piece.LoadedGameObject() != nullptr;
    }

    int finished = 0;
};

TEST_F(StreamingTest, PiecesComeByLevelAndGoWithDistance) {
    PrefabHandler &near = Piece(5), &broken = Piece(5, 0, "nothing"), &later = Piece(5, 1), &far = Piece(60);
    Run(1);
    EXPECT_FALSE(near.LoadedGameObject()) << "no level is allowed yet";
    Manager().StartLoadPrefab(0);
    EXPECT_TRUE(Comes(near));
    Run(0.1);
    EXPECT_EQ(finished, 1) << "one that can't be had counts too";
    EXPECT_FALSE(broken.LoadedGameObject() || later.LoadedGameObject() || far.LoadedGameObject());
    EXPECT_EQ(near.LoadedGameObject()->Transform().LocalPosition(), Vector3());
    Manager().StartLoadPrefab(1);
    EXPECT_TRUE(Comes(later));
    Run(0.1);
    EXPECT_EQ(finished, 2);

    // 50 metres beyond its distance are a second's way.
    far.curPrefabConfig.center = Head();
    Run(0.3);
    EXPECT_FALSE(far.LoadedGameObject());
    Run(0.9);
    EXPECT_TRUE(Comes(far));
    near.curPrefabConfig.center = Head() + Vector3{0, 0, 11};
    Run(0.6);
    EXPECT_FALSE(near.LoadedGameObject());

    // One that ends while it loads leaves nothing behind, and nobody waits for it.
    Manager().StopLoadPrefab();
    PrefabHandler &leaves = Piece(5), &stays = Piece(5);
    Manager().StartLoadPrefab(0);
    leaves.Owner().Destroy();
    EXPECT_TRUE(Comes(stays));
    Run(0.1);
    EXPECT_EQ(finished, 3);

    // What can't be had is tried every half second, and counts once.
    Manager().StopLoadPrefab();
    Piece(5, 0, "nothing");
    Manager().StartLoadPrefab(0);
    Manager().OnPrefabNeedLoad();
    Run(2);
    EXPECT_EQ(finished, 3);
    Manager().OnPrefabLoaded();
    EXPECT_EQ(finished, 4);
}

}  // namespace
}  // namespace Telvo::VR::Vask
