#include <algorithm>
#include <map>

#include "client/player/camera/PlayerThirdCamera.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "engine/ui/CanvasPart.h"
#include "tests/content/PlazaFixture.h"

namespace {

using namespace engine;
using Telvo::APPFramework::InputSDK::Player;
using Telvo::Zuzi::QEL::MetaCore::PlayerThirdCamera;
using Telvo::Zuzi::QEL::MetaCore::TransparentControl;

/// The local player on the town square, without other people and without objects that need servers.
class SightTest : public PlazaTest {
protected:
    SightTest() {
        for (const char* group : {"Locals", "Boards"}) app.GetScenes().Find(group)->Destroy();
        for (Renderer* renderer : app.GetScenes().FindAll<Renderer>()) AddDrawn(*renderer);
        rig = SceneObject::Create("Player");
        SceneObject* head = SceneObject::Create("Head", rig.Get());
        head->Transform().SetLocalPosition({0, 1.6f, 0});
        head->AddComponent<Camera>();
        rig->AddComponent<Player>()->hmdTransforms = {&head->Transform()};
        const auto fader = rig->AddComponent<TransparentControl>();
        view = rig->AddComponent<PlayerThirdCamera>();
        // Set up the camera as session/Controls.cpp does, but without smooth movements.
        view->SetTargetOffsets({0, 0.35f, -3.6f});
        view->rotationX = 12;
        view->Smooth = 1e6f;
        view->SetRotLerp(false);
        // Wait for the shader, since nothing can fade without it.
        EXPECT_TRUE(app.RunUntil([&] {
            fader->AddTransparent(*drawn.begin()->second);
            return fader->Count() > 0;
        }));
        app.RunFrame(0.02);
    }

    /// Adds a collider with the renderer's mesh, so that rays hit what is drawn, not what players collide
    /// with.
    void AddDrawn(Renderer& renderer) {
        const Transform& place = renderer.Transform();
        SceneObject* shape = SceneObject::Create("Drawn");
        shape->SetLayer(Drawn);
        shape->Transform().SetPositionAndRotation(place.Position(), place.Rotation());
        shape->Transform().SetLocalScale(place.WorldScale());
        const auto collider = shape->AddComponent<MeshCollider>();
        collider->SetMesh(renderer.Mesh());
        drawn[&*collider] = &renderer;
    }

    /// Returns the first renderer that hides this position from the camera, or null if there is none. Leaves
    /// out faded renderers.
    const Renderer* FindUnfadedObstacle(Vector3 position) {
        const Vector3 eye = view->thirdCamera->Transform().Position(), way = position - eye;
        for (const RayHit& hit : physics::RaycastAll({eye, way.Normalised()}, way.Length(), 1u << Drawn)) {
            const Renderer* renderer = drawn.at(hit.collider);
            if (renderer->SharedMaterial()->Shader()->Name() != "Ostrel/TransparentUrp") return renderer;
        }
        return nullptr;
    }

    /// Layer of the colliders from AddDrawn(). Nothing else uses it.
    static constexpr int Drawn = 29;
    std::map<const Collider*, Renderer*> drawn;
    Ref<SceneObject> rig;
    Ref<PlayerThirdCamera> view;
};

TEST_F(SightTest, PlayerIsVisibleInAlmostEveryView) {
    int views = 0, viewsWithoutPlayer = 0;
    std::map<std::string, int> timesInTheWay;  // by name of the object
    for (float x = -24.6f; x < 25; x += 1.9f) {
        for (float z = -38; z < 33; z += 1.9f) {
            // Beyond z = 21.5, the ground is 0.75 metres higher.
            const Vector3 position{x, GroundBelow({x, z > 21.5f ? 0.75f : 0, z}), z};
            std::array<Collider*, 1> walls;
            const bool isInWall = physics::OverlapBox(position + Vector3{0, 1, 0}, {0.2f, 0.8f, 0.2f}, walls,
                                                      Layer("Wall")) > 0;
            const bool canStandHere = position.y >= -0.1f && !isInWall;
            if (!canStandHere) continue;

            rig->Transform().SetPosition(position);
            for (view->rotationY = 0; view->rotationY < 360; view->rotationY += 30) {
                app.RunFrame(0.02);
                const Transform& camera = view->thirdCamera->Transform();
                ASSERT_GT(Distance(camera.Position(), position), 3)
                    << x << " " << z << " " << view->rotationY;

                // Check six points of the player, from the head to the hips.
                int hiddenPoints = 0;
                for (const float height : {1.62f, 1.3f, 0.95f}) {
                    for (const float aside : {-0.16f, 0.16f}) {
                        const auto* thing =
                            FindUnfadedObstacle(position + Vector3{0, height, 0} + camera.Right() * aside);
                        if (!thing) continue;
                        ++hiddenPoints;
                        ++timesInTheWay[thing->Owner().Name()];
                    }
                }
                ++views;
                viewsWithoutPlayer += hiddenPoints > 3;
            }
        }
    }
    EXPECT_GT(views, 5000);
    EXPECT_LT(viewsWithoutPlayer, views / 500) << testing::PrintToString(timesInTheWay);
}

TEST_F(SightTest, StageInCamerasWayFadesExceptItsFloor) {
    const SceneObject& stage = *app.GetScenes().Find("Stage");
    const auto isFaded = [&](const char* part) {
        const auto drawn = stage.Find(part)->GetComponentBelow<Renderer>();
        return drawn->SharedMaterial()->Shader()->Name() == "Ostrel/TransparentUrp";
    };
    const auto movePlayer = [&](Vector3 position, float turn) {
        rig->Transform().SetPosition(position);
        view->rotationY = turn;
        app.RunFrame(0.02);
    };
    constexpr auto BackWall = "Board", Floor = "Wood";

    // The player is on the stage.
    movePlayer({0, 0.45f, 15.8f}, 180);
    EXPECT_TRUE(isFaded(BackWall));
    EXPECT_FALSE(isFaded(Floor));

    // The player is behind the stage. The name on its wall fades, too.
    movePlayer({0, 0, 17.8f}, 0);
    EXPECT_TRUE(isFaded(BackWall));
    EXPECT_FALSE(isFaded(Floor));
    EXPECT_EQ(stage.Find("Board/Title")->GetComponent<ui::CanvasGroup>()->Alpha(), 0);

    // The player is in front of the stage, so it isn't in the camera's way.
    movePlayer({1.2f, 0, 14.35f}, 0);
    EXPECT_FALSE(isFaded(BackWall));
    EXPECT_FALSE(isFaded(Floor));
}

TEST_F(SightTest, LanternRightBeforeCameraFades) {
    const Transform& camera = view->thirdCamera->Transform();
    int lanterns = 0;
    for (const auto& [collider, renderer] : drawn) {
        if (!renderer->Owner().Name().ends_with("Lantern")) continue;
        ++lanterns;
        const Vector3 lantern = renderer->WorldBounds().centre;
        for (const float distance : {0.7f, 1.3f}) {
            for (view->rotationY = 15; view->rotationY < 360; view->rotationY += 90) {
                app.RunFrame(0.02);
                // Move the player so that the lantern is at this distance in front of the camera.
                const Vector3 beforeCamera = camera.Position() + camera.Forward() * distance;
                rig->Transform().SetPosition(rig->Transform().Position() + lantern - beforeCamera);
                app.RunFrame(0.02);
                EXPECT_EQ(FindUnfadedObstacle(lantern), nullptr)
                    << renderer->Owner().Name() << " " << distance;
            }
        }
    }
    EXPECT_GT(lanterns, 5);
}

}  // namespace
