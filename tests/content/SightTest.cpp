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
    const Renderer* FindObstacle(Vector3 position) {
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
    // `before`: how often each object was in front of the player, for the failure message.
    int views = 0, lost = 0;
    std::map<std::string, int> before;
    for (float x = -24.6f; x < 25; x += 1.9f) {
        for (float z = -38; z < 33; z += 1.9f) {
            // Beyond z = 21.5, the ground is 0.75 metres higher. Skip places where players can't stand.
            const Vector3 position{x, GroundBelow({x, z > 21.5f ? 0.75f : 0, z}), z};
            std::array<Collider*, 1> met;
            if (position.y < -0.1f ||
                physics::OverlapBox(position + Vector3{0, 1, 0}, {0.2f, 0.8f, 0.2f}, met, Layer("Wall")) > 0)
                continue;
            rig->Transform().SetPosition(position);
            for (view->rotationY = 0; view->rotationY < 360; view->rotationY += 30) {
                app.RunFrame(0.02);
                ++views;
                const Transform& camera = view->thirdCamera->Transform();
                ASSERT_GT(Distance(camera.Position(), position), 3)
                    << x << " " << z << " " << view->rotationY;

                // Check six points of the player. If more than three are hidden, the player is lost from
                // view.
                int hidden = 0;
                for (const float height : {1.62f, 1.3f, 0.95f}) {
                    for (const float aside : {-0.16f, 0.16f}) {
                        const auto* thing =
                            FindObstacle(position + Vector3{0, height, 0} + camera.Right() * aside);
                        hidden += thing != nullptr;
                        if (thing) ++before[thing->Owner().Name()];
                    }
                }
                lost += hidden > 3;
            }
        }
    }
    EXPECT_GT(views, 5000);
    // Allow a few views in which the player is hidden, because the edge of a parasol may cover the face.
    EXPECT_LT(lost, views / 500) << testing::PrintToString(before);
}

TEST_F(SightTest, StageInCamerasWayFadesExceptItsFloor) {
    const SceneObject& stage = *app.GetScenes().Find("Stage");
    const auto isFaded = [&](const char* part) {
        const auto drawn = stage.Find(part)->GetComponentBelow<Renderer>();
        return drawn->SharedMaterial()->Shader()->Name() == "Ostrel/TransparentUrp";
    };
    // "Board" is the back wall of the stage, "Wood" its floor.
    const auto expectFadedWall = [&](Vector3 position, float turn) {
        rig->Transform().SetPosition(position);
        view->rotationY = turn;
        app.RunFrame(0.02);
        EXPECT_TRUE(isFaded("Board")) << turn;
        EXPECT_FALSE(isFaded("Wood")) << turn;
    };
    // The player is on the stage, then behind it.
    expectFadedWall({0, 0.45f, 15.8f}, 180);
    expectFadedWall({0, 0, 17.8f}, 0);

    // The name on the wall fades, too.
    const auto name = stage.Find("Board/Title")->GetComponent<ui::CanvasGroup>();
    ASSERT_TRUE(name);
    EXPECT_EQ(name->Alpha(), 0);

    // If the player is right in front of the stage, the stage isn't in the camera's way.
    rig->Transform().SetPosition({1.2f, 0, 14.35f});
    app.RunFrame(0.02);
    EXPECT_FALSE(isFaded("Wood"));
    EXPECT_FALSE(isFaded("Board"));
}

TEST_F(SightTest, LanternRightBeforeCameraFades) {
    const Transform& camera = view->thirdCamera->Transform();
    int found = 0;
    for (const auto& [shape, renderer] : drawn) {
        if (!renderer->Owner().Name().ends_with("Lantern")) continue;
        ++found;
        const Vector3 middle = renderer->WorldBounds().centre;
        // Move the player so that the lantern is 0.7 or 1.3 metres in front of the camera.
        for (const float ahead : {0.7f, 1.3f}) {
            for (view->rotationY = 15; view->rotationY < 360; view->rotationY += 90) {
                app.RunFrame(0.02);
                const Vector3 seen = camera.Position() + camera.Forward() * ahead;
                rig->Transform().SetPosition(rig->Transform().Position() + middle - seen);
                app.RunFrame(0.02);
                EXPECT_EQ(FindObstacle(middle), nullptr) << renderer->Owner().Name() << " " << ahead;
            }
        }
    }
    EXPECT_GT(found, 5);
}

}  // namespace
