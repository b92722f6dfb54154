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
    /// Creates a piece of the scene that is loaded when the user comes near. Its centre is `away` metres from
    /// the head.
    static PrefabHandler& CreatePiece(float away, int32_t level = 0,
                                      const std::string& key = "Models/Plaza/DoorPots1.glb") {
        SceneObject* place = SceneObject::Create("Place");
        place->SetActive(false);
        PrefabHandler& piece = *place->AddComponent<PrefabHandler>();
        piece.curPrefabConfig = {.resPath = key, .center = Head() + Vector3{away, 0, 0}, .loadDistance = 10};
        piece.loadLevel = level;
        place->SetActive(true);
        return piece;
    }
    /// Waits until the piece has been loaded, without advancing the clock. Returns false if it doesn't load.
    bool AwaitLoaded(const PrefabHandler& piece) {
        for (int i = 0; i < 2000 && !piece.LoadedGameObject(); ++i) {
            app->RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return piece.LoadedGameObject() != nullptr;
    }

    int finished = 0;
};

TEST_F(StreamingTest, PiecesComeByLevelAndGoWithDistance) {
    PrefabHandler &near = CreatePiece(5), &broken = CreatePiece(5, 0, "nothing"), &later = CreatePiece(5, 1),
                  &far = CreatePiece(60);
    Run(1);
    EXPECT_FALSE(near.LoadedGameObject()) << "no level is allowed yet";
    Manager().StartLoadPrefab(0);
    EXPECT_TRUE(AwaitLoaded(near));
    Run(0.1);
    EXPECT_EQ(finished, 1) << "one that can't be had counts too";
    EXPECT_FALSE(broken.LoadedGameObject() || later.LoadedGameObject() || far.LoadedGameObject());
    EXPECT_EQ(near.LoadedGameObject()->Transform().LocalPosition(), Vector3());
    Manager().StartLoadPrefab(1);
    EXPECT_TRUE(AwaitLoaded(later));
    Run(0.1);
    EXPECT_EQ(finished, 2);

    // The client assumes that users approach a piece with at most 50 metres per second. So a piece that is 50
    // metres too far away is checked again after one second.
    far.curPrefabConfig.center = Head();
    Run(0.3);
    EXPECT_FALSE(far.LoadedGameObject());
    Run(0.9);
    EXPECT_TRUE(AwaitLoaded(far));
    near.curPrefabConfig.center = Head() + Vector3{0, 0, 11};
    Run(0.6);
    EXPECT_FALSE(near.LoadedGameObject());

    // A piece that is destroyed while it's loading leaves nothing behind. The event for the end of the
    // loading doesn't wait for it.
    Manager().StopLoadPrefab();
    PrefabHandler &leaves = CreatePiece(5), &stays = CreatePiece(5);
    Manager().StartLoadPrefab(0);
    leaves.Owner().Destroy();
    EXPECT_TRUE(AwaitLoaded(stays));
    Run(0.1);
    EXPECT_EQ(finished, 3);

    // If a piece can't be loaded, the client tries again every half second. But the piece must call
    // OnPrefabLoaded() only once.
    Manager().StopLoadPrefab();
    CreatePiece(5, 0, "nothing");
    Manager().StartLoadPrefab(0);
    Manager().OnPrefabNeedLoad();
    Run(2);
    EXPECT_EQ(finished, 3);
    Manager().OnPrefabLoaded();
    EXPECT_EQ(finished, 4);
}

}  // namespace
}  // namespace Telvo::VR::Vask
