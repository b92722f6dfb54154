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

/// The own player on the square, without others and without what asks servers.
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
        // As the session has it, but at once where it comes to rest.
        view->SetTargetOffsets({0, 0.35f, -3.6f});
        view->rotationX = 12;
        view->Smooth = 1e6f;
        view->SetRotLerp(false);
        // Nothing fades before the shader has loaded.
        EXPECT_TRUE(app.StepUntil([&] {
            fader->AddTransparent(*drawn.begin()->second);
            return fader->Count() > 0;
        }));
        app.Step(0.02);
    }

    /// Lets rays meet what is drawn in place of what stops people.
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

    /// What hides that place from the camera; none when all before it has faded.
    const Renderer* Hiding(Vector3 place) {
        const Vector3 eye = view->thirdCamera->Transform().Position(), way = place - eye;
        for (const RayHit& hit : physics::RaycastAll({eye, way.Normalised()}, way.Length(), 1u << Drawn)) {
            const Renderer* renderer = drawn.at(hit.collider);
            if (renderer->SharedMaterial()->Shader()->Name() != "Ostrel/TransparentUrp") return renderer;
        }
        return nullptr;
    }

    /// No other thing has this layer.
    static constexpr int Drawn = 29;
    std::map<const Collider*, Renderer*> drawn;
    Ref<SceneObject> rig;
    Ref<PlayerThirdCamera> view;
};

TEST_F(SightTest, OneSeesOneselfWhereverOneStandsAndLooks) {
    int views = 0, lost = 0;
    std::map<std::string, int> before;
    for (float x = -24.6f; x < 25; x += 1.9f) {
        for (float z = -38; z < 33; z += 1.9f) {
            const Vector3 place{x, GroundBelow({x, z > 21.5f ? 0.75f : 0, z}), z};
            std::array<Collider*, 1> met;
            if (place.y < -0.1f ||
                physics::OverlapBox(place + Vector3{0, 1, 0}, {0.2f, 0.8f, 0.2f}, met, Layer("Wall")) > 0)
                continue;
            rig->Transform().SetPosition(place);
            for (view->rotationY = 0; view->rotationY < 360; view->rotationY += 30) {
                app.Step(0.02);
                ++views;
                const Transform& camera = view->thirdCamera->Transform();
                ASSERT_GT(Distance(camera.Position(), place), 3) << x << " " << z << " " << view->rotationY;
                int hidden = 0;
                for (const float height : {1.62f, 1.3f, 0.95f}) {
                    for (const float aside : {-0.16f, 0.16f}) {
                        const auto* thing = Hiding(place + Vector3{0, height, 0} + camera.Right() * aside);
                        hidden += thing != nullptr;
                        if (thing) ++before[thing->Owner().Name()];
                    }
                }
                lost += hidden > 3;
            }
        }
    }
    EXPECT_GT(views, 5000);
    // The edge of a parasol may cover a face.
    EXPECT_LT(lost, views / 500) << testing::PrintToString(before);
}

TEST_F(SightTest, AStageKeepsItsFloorAndItsNameFadesWithTheCurtain) {
    const SceneObject& stage = *app.GetScenes().Find("Stage");
    const auto fades = [&](const char* part) {
        const auto drawn = stage.Find(part)->GetComponentBelow<Renderer>();
        return drawn->SharedMaterial()->Shader()->Name() == "Ostrel/TransparentUrp";
    };
    const auto stand = [&](Vector3 place, float turn) {
        rig->Transform().SetPosition(place);
        view->rotationY = turn;
        app.Step(0.02);
        EXPECT_TRUE(fades("Board")) << turn;
        EXPECT_FALSE(fades("Wood")) << turn;
    };
    stand({0, 0.45f, 15.8f}, 180);
    stand({0, 0, 17.8f}, 0);
    const auto name = stage.Find("Board/Title")->GetComponent<ui::CanvasGroup>();
    EXPECT_TRUE(name && name->Alpha() == 0);
    // Close before it, nothing is in the way.
    rig->Transform().SetPosition({1.2f, 0, 14.35f});
    app.Step(0.02);
    EXPECT_FALSE(fades("Wood") || fades("Board"));
}

TEST_F(SightTest, LanternsInTheMiddleOfTheViewFade) {
    const Transform& camera = view->thirdCamera->Transform();
    int found = 0;
    for (const auto& [shape, renderer] : drawn) {
        if (!renderer->Owner().Name().ends_with("Lantern")) continue;
        ++found;
        const Vector3 middle = renderer->WorldBounds().centre;
        for (const float ahead : {0.7f, 1.3f}) {
            for (view->rotationY = 15; view->rotationY < 360; view->rotationY += 90) {
                app.Step(0.02);
                const Vector3 seen = camera.Position() + camera.Forward() * ahead;
                rig->Transform().SetPosition(rig->Transform().Position() + middle - seen);
                app.Step(0.02);
                EXPECT_EQ(Hiding(middle), nullptr) << renderer->Owner().Name() << " " << ahead;
            }
        }
    }
    EXPECT_GT(found, 5);
}

}  // namespace
