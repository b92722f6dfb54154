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

/// Fixture with a user in a large scene whose pieces are loaded only near the user's head. There are no
/// pieces yet, and no load level is allowed. `finishedLoads` counts the messages that the first pieces are
/// complete.
class StreamingTest : public Zuzi::QEL::UI::UiTest {
protected:
    StreamingTest() {
        Zuzi::QEL::SCSceneLoader::RegisterSceneTypes();
        Manager().customResource = false;
        app->bus.Subscribe(
            PrefabHandlerManager::OnBigWorldFirstTimeLoadFinished, [this] { ++finishedLoads; }, true);
    }

    /// Distances of pieces from the head, in metres. A piece is loaded from 10 metres on.
    static constexpr float Near = 5, Far = 60;

    static PrefabHandlerManager& Manager() { return *PrefabHandlerManager::Instance(); }
    static Vector3 Head() { return PrefabHandler::GetPlayerTrans()->Position(); }
    /// Creates a piece whose centre is `distance` metres from the head.
    static PrefabHandler& CreatePiece(float distance, int32_t level = 0,
                                      const std::string& key = "Models/Plaza/DoorPots1.glb") {
        SceneObject* place = SceneObject::Create("Place");
        place->SetActive(false);
        PrefabHandler& piece = *place->AddComponent<PrefabHandler>();
        piece.curPrefabConfig = {
            .resPath = key, .center = Head() + Vector3{distance, 0, 0}, .loadDistance = 10};
        piece.loadLevel = level;
        place->SetActive(true);
        return piece;
    }
    /// Creates a piece near the head whose model doesn't exist.
    static PrefabHandler& CreateBrokenPiece() { return CreatePiece(Near, /*level=*/0, "nothing"); }
    /// Waits until the piece has been loaded, without advancing the clock. Returns false if it doesn't load.
    bool AwaitLoaded(const PrefabHandler& piece) {
        for (int i = 0; i < 2000 && !piece.LoadedGameObject(); ++i) {
            app->RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return piece.LoadedGameObject() != nullptr;
    }

    int finishedLoads = 0;
};

TEST_F(StreamingTest, PieceIsLoadedWhileItsLevelIsAllowedAndTheUserIsNear) {
    PrefabHandler& first = CreatePiece(Near, /*level=*/0);
    PrefabHandler& second = CreatePiece(Near, /*level=*/1);
    PrefabHandler& far = CreatePiece(Far, /*level=*/0);
    PrefabHandler& broken = CreateBrokenPiece();
    Run(1);
    EXPECT_FALSE(first.LoadedGameObject());

    // The loading of level 0 ends despite the broken piece.
    Manager().StartLoadPrefab(0);
    EXPECT_TRUE(AwaitLoaded(first));
    Run(0.1);
    EXPECT_EQ(finishedLoads, 1);
    EXPECT_EQ(first.LoadedGameObject()->Transform().LocalPosition(), Vector3());
    EXPECT_FALSE(second.LoadedGameObject());
    EXPECT_FALSE(far.LoadedGameObject());
    EXPECT_FALSE(broken.LoadedGameObject());

    Manager().StartLoadPrefab(1);
    EXPECT_TRUE(AwaitLoaded(second));
    Run(0.1);
    EXPECT_EQ(finishedLoads, 2);

    // The user comes near the far piece. It was 50 metres too far away, and users approach with at most 50
    // metres per second. So the client checks the distance again after one second.
    far.curPrefabConfig.center = Head();
    Run(0.3);
    EXPECT_FALSE(far.LoadedGameObject());
    Run(0.9);
    EXPECT_TRUE(AwaitLoaded(far));

    // The user goes away from the first piece.
    first.curPrefabConfig.center = Head() + Vector3{0, 0, 11};
    Run(0.6);  // the client checks near pieces every 0.5 seconds
    EXPECT_FALSE(first.LoadedGameObject());
}

TEST_F(StreamingTest, LoadingEndsOnceDespiteDestroyedAndBrokenPieces) {
    // Destroy a piece while it's loading.
    PrefabHandler& destroyed = CreatePiece(Near);
    PrefabHandler& remaining = CreatePiece(Near);
    Manager().StartLoadPrefab(0);
    destroyed.Owner().Destroy();
    EXPECT_TRUE(AwaitLoaded(remaining));
    Run(0.1);
    EXPECT_EQ(finishedLoads, 1);

    // Start again with a broken piece, and report a second one, which takes longer. Meanwhile, the broken one
    // fails every half second, but it counts only once.
    Manager().StopLoadPrefab();
    CreateBrokenPiece();
    Manager().StartLoadPrefab(0);
    Manager().OnPrefabNeedLoad();
    Run(2);
    EXPECT_EQ(finishedLoads, 1);
    Manager().OnPrefabLoaded();
    EXPECT_EQ(finishedLoads, 2);
}

}  // namespace
}  // namespace Telvo::VR::Vask
