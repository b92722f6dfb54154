#include <numbers>

#include "client/player/rig/Bezier.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/rig/Smoothing.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::VR {

using engine::Vector2;
using engine::Vector3;

TEST(Curves, ABezierCurveOfAnyDegreeGoesFromTheFirstToTheLastPoint) {
    Bezier curve;
    EXPECT_EQ(curve.GetPos(0.5f), Vector3());
    curve.m_ctrlPoints = {{0, 0, 0}, {0, 4, 0}, {4, 4, 0}, {4, 0, 8}};
    EXPECT_EQ(curve.GetPos(-1), Vector3(0, 0, 0));
    EXPECT_EQ(curve.GetPos(0.5f), Vector3(2, 3, 1));
    EXPECT_EQ(curve.GetPos(0.25f), Vector3(0.625f, 2.25f, 0.125f));
    EXPECT_EQ(curve.GetPos(2), Vector3(4, 0, 8));
}

TEST(Curves, EasingsHaveExpectedValuesFromStartToEnd) {
    using S = Smoothing;
    struct {
        const char* name;
        float (*ease)(float);
        float quarter, half, threeQuarters;
    } cases[] = {{"quadratic in", S::QuadraticEaseIn, 0.0625f, 0.25f, 0.5625f},
                 {"cubic out", S::CubicEaseOut, 0.578125f, 0.875f, 0.984375f},
                 {"quartic in and out", S::QuarticEaseInOut, 0.03125f, 0.5f, 0.96875f},
                 {"quintic in", S::QuinticEaseIn, 0.0009765625f, 0.03125f, 0.2373046875f},
                 {"sinusoidal out", S::SinusoidalEaseOut, 0.38268343f, 0.70710678f, 0.92387953f},
                 {"circular in and out", S::CircularEaseInOut, 0.0669873f, 0.5f, 0.9330127f},
                 {"exponential in and out", S::ExponentialEaseInOut, 0.0033689735f, 0.5f, 0.99663103f}};
    for (const auto& one : cases) {
        EXPECT_EQ(one.ease(-1), 0) << one.name;
        EXPECT_NEAR(one.ease(0.25f), one.quarter, 1e-6f) << one.name;
        EXPECT_NEAR(one.ease(0.5f), one.half, 1e-6f) << one.name;
        EXPECT_NEAR(one.ease(0.75f), one.threeQuarters, 1e-6f) << one.name;
        EXPECT_EQ(one.ease(2), 1) << one.name;
    }
}

TEST(Curves, SpringTurnsByShorterWayAndComesToRest) {
    // From 350 to 10 degrees, the shorter way leads over 0, far from 180 degrees.
    float velocity = 0, angle = 350, least = 360;
    for (int i = 0; i < 100; ++i) {
        angle = Smoothing::SpringSmoothAngle(angle, 10, velocity, 0.1f, 0.02f);
        least = std::min(least, std::fabs(std::remainder(angle - 180, 360.0f)));
    }
    EXPECT_NEAR(angle, 10, 1e-3f);
    EXPECT_NEAR(velocity, 0, 1e-2f);
    EXPECT_GT(least, 160);

    // With a smoothing time of 0, the value is at its target at once.
    EXPECT_EQ(Smoothing::SpringSmooth(3, 7, velocity, 0, 0.02f), 7);
}

/// Gives a ControllerStick, which draws a round stick, the points of its path. Tests set these points.
class Wand : public engine::Component, public IStickDrawer {
public:
    const std::vector<Vector3>& GetKeyPoints() override { return points; }
    bool IsValid() override { return !points.empty(); }
    std::vector<Vector3> points;
};

class StickTest : public APPFramework::InputSDK::RigTest {
protected:
    StickTest() {
        engine::SceneObject* object = engine::SceneObject::Create("Wand");
        wand = object->AddComponent<Wand>();
        engine::SceneObject* below = engine::SceneObject::Create("Stick", object);
        renderer = below->AddComponent<engine::MeshRenderer>();
        stick = below->AddComponent<ControllerStick>();
    }
    Wand* wand;
    engine::MeshRenderer* renderer;
    ControllerStick* stick;
};

TEST_F(StickTest, StickMeshFollowsKeyPointsAndChangesWithThem) {
    // Without points, there is no stick.
    app->RunFrame();
    EXPECT_FALSE(renderer->Enabled());

    // Each of the four points gets a ring of 20 vertices.
    wand->points = {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}, {0, 0, 3}};
    app->RunFrame();
    engine::Mesh& mesh = *renderer->Mesh();
    EXPECT_TRUE(renderer->Enabled());
    ASSERT_EQ(mesh.VertexCount(), 80u);
    EXPECT_EQ(mesh.Indices().size(), 360u);

    // The stick gets thinner towards its end, but its last ring of vertices is still wider than `endWidth`.
    // The mesh's front faces point outwards.
    EXPECT_NEAR(Vector2(mesh.Vertices()[0].x, mesh.Vertices()[0].y).Length(), 0.1f, 1e-5f);
    EXPECT_NEAR(Vector2(mesh.Vertices()[60].x, mesh.Vertices()[60].y).Length(), 0.0625f, 1e-5f);
    for (const size_t vertex : {0, 7, 33}) {
        const Vector3 position = mesh.Vertices()[vertex];
        EXPECT_GT(engine::Dot(mesh.Normals()[vertex], Vector3{position.x, position.y, 0}), 0) << vertex;
    }
    // The first 0.3 m of the stick show the first tenth of the texture. This stick is 3 m long, so the
    // texture is spread evenly.
    EXPECT_EQ(mesh.Uv()[19], Vector2(0, 1.9f));
    EXPECT_EQ(mesh.Uv()[20], Vector2(0.25f, 0));

    // Set wrong bounds. If the mesh were built again, its bounds would be right again.
    mesh.SetBounds({{}, {99, 99, 99}});
    app->RunFrame();
    EXPECT_EQ(mesh.GetBounds().extents.x, 99);

    // After a point has been removed, the mesh is built again. Settings of 0 don't damage it.
    stick->tileDistance = 0;
    stick->circlePointCount = 0;
    wand->points.pop_back();
    app->RunFrame();
    EXPECT_LT(mesh.GetBounds().extents.x, 1);
    for (const Vector2 coordinate : mesh.Uv()) ASSERT_TRUE(std::isfinite(coordinate.x + coordinate.y));
}

}  // namespace Telvo::VR
