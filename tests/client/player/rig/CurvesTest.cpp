#include <numbers>

#include "client/player/rig/Bezier.h"
#include "client/player/rig/ControllerStick.h"
#include "client/player/rig/Smoothing.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::VR {

using engine::Vector2;
using engine::Vector3;

TEST(Curves, BezierCurveGoesFromFirstToLastControlPoint) {
    Bezier curve;
    curve.m_ctrlPoints = {{0, 0, 0}, {0, 4, 0}, {4, 4, 0}, {4, 0, 8}};
    EXPECT_EQ(curve.GetPos(0), Vector3(0, 0, 0));
    EXPECT_EQ(curve.GetPos(0.25f), Vector3(0.625f, 2.25f, 0.125f));
    EXPECT_EQ(curve.GetPos(0.5f), Vector3(2, 3, 1));
    EXPECT_EQ(curve.GetPos(1), Vector3(4, 0, 8));

    // Values beyond 0 and 1 give the ends of the curve.
    EXPECT_EQ(curve.GetPos(-1), Vector3(0, 0, 0));
    EXPECT_EQ(curve.GetPos(2), Vector3(4, 0, 8));

    // A curve without control points is at the origin.
    EXPECT_EQ(Bezier().GetPos(0.5f), Vector3());
}

TEST(Curves, EasingsRiseFromZeroToOne) {
    // "In" begins slowly, "out" ends slowly. "Quadratic in", for example, is the square of the time.
    using S = Smoothing;
    struct {
        const char* name;
        float (*ease)(float);
        float atQuarter, atHalf, atThreeQuarters;
    } cases[] = {{"quadratic in", S::QuadraticEaseIn, 0.0625f, 0.25f, 0.5625f},
                 {"cubic out", S::CubicEaseOut, 0.578125f, 0.875f, 0.984375f},
                 {"quartic in and out", S::QuarticEaseInOut, 0.03125f, 0.5f, 0.96875f},
                 {"quintic in", S::QuinticEaseIn, 0.0009765625f, 0.03125f, 0.2373046875f},
                 {"sinusoidal out", S::SinusoidalEaseOut, 0.38268343f, 0.70710678f, 0.92387953f},
                 {"circular in and out", S::CircularEaseInOut, 0.0669873f, 0.5f, 0.9330127f},
                 {"exponential in and out", S::ExponentialEaseInOut, 0.0033689735f, 0.5f, 0.99663103f}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        EXPECT_EQ(one.ease(-1), 0);  // before the start
        EXPECT_NEAR(one.ease(0.25f), one.atQuarter, 1e-6f);
        EXPECT_NEAR(one.ease(0.5f), one.atHalf, 1e-6f);
        EXPECT_NEAR(one.ease(0.75f), one.atThreeQuarters, 1e-6f);
        EXPECT_EQ(one.ease(2), 1);  // after the end
    }
}

TEST(Curves, SpringTurnsByShorterWayAndComesToRest) {
    // From 350 to 10 degrees, the shorter way leads over 0. The longer one would lead over 180.
    float velocity = 0, angle = 350;
    for (int i = 0; i < 100; ++i) {
        angle = Smoothing::SpringSmoothAngle(angle, /*to=*/10, velocity, /*smoothTime=*/0.1f,
                                             /*dt=*/0.02f);
        EXPECT_GT(std::fabs(std::remainder(angle - 180, 360.0f)), 160);
    }
    EXPECT_NEAR(angle, 10, 1e-3f);
    EXPECT_NEAR(velocity, 0, 1e-2f);

    // Without a smoothing time, the value is at its target at once.
    EXPECT_EQ(Smoothing::SpringSmooth(/*from=*/3, /*to=*/7, velocity, /*smoothTime=*/0, /*dt=*/0.02f), 7);
}

/// Gives a ControllerStick, which draws a round stick, the points of its path. Tests set these points.
class StickPath : public engine::Component, public IStickDrawer {
public:
    const std::vector<Vector3>& GetKeyPoints() override { return points; }
    bool IsValid() override { return !points.empty(); }
    std::vector<Vector3> points;
};

class StickTest : public APPFramework::InputSDK::RigTest {};

TEST_F(StickTest, StickMeshFollowsKeyPointsAndChangesWithThem) {
    engine::SceneObject* object = engine::SceneObject::Create("Path");
    const auto path = object->AddComponent<StickPath>();
    engine::SceneObject* below = engine::SceneObject::Create("Stick", object);
    const auto renderer = below->AddComponent<engine::MeshRenderer>();
    const auto stick = below->AddComponent<ControllerStick>();

    // Without points, there is no stick.
    app->RunFrame();
    EXPECT_FALSE(renderer->Enabled());

    // This stick is 3 m long. It has a ring of 20 vertices around each point, and 40 triangles between two
    // rings.
    path->points = {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}, {0, 0, 3}};
    app->RunFrame();
    EXPECT_TRUE(renderer->Enabled());
    engine::Mesh& mesh = *renderer->Mesh();
    ASSERT_EQ(mesh.VertexCount(), 4u * 20);
    EXPECT_EQ(mesh.Indices().size(), 3u * 40 * 3);

    // The rings get smaller. The last one is still a little wider than the stick's `endWidth`, which is 0.05.
    const auto radiusAt = [&](size_t vertex) {
        return Vector2(mesh.Vertices()[vertex].x, mesh.Vertices()[vertex].y).Length();
    };
    EXPECT_NEAR(radiusAt(0), 0.1f, 1e-5f);
    EXPECT_NEAR(radiusAt(60), 0.0625f, 1e-5f);

    // The mesh's front faces point outwards.
    for (size_t vertex = 0; vertex < mesh.VertexCount(); ++vertex) {
        const Vector3 position = mesh.Vertices()[vertex];
        EXPECT_GT(engine::Dot(mesh.Normals()[vertex], Vector3{position.x, position.y, 0}), 0) << vertex;
    }

    // The texture repeats after 10 vertices around the stick, and is spread evenly along it.
    EXPECT_EQ(mesh.Uv()[19], Vector2(0, 1.9f));
    EXPECT_EQ(mesh.Uv()[20], Vector2(0.25f, 0));

    // The mesh isn't built again while the points are the same, or these wrong bounds would be replaced.
    mesh.SetBounds({{}, {99, 99, 99}});
    app->RunFrame();
    EXPECT_EQ(mesh.GetBounds().extents.x, 99);

    // It's built again when the points change. Settings of 0 don't damage it.
    stick->tileDistance = 0;
    stick->circlePointCount = 0;
    path->points.pop_back();
    app->RunFrame();
    EXPECT_LT(mesh.GetBounds().extents.x, 1);
    for (const Vector2 coordinate : mesh.Uv()) ASSERT_TRUE(std::isfinite(coordinate.x + coordinate.y));
}

}  // namespace Telvo::VR
