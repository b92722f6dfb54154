#include "client/player/teleport/TeleportLaserPointer.h"
#include "client/player/teleport/TeleportReflection.h"
#include "tests/client/player/teleport/TeleportTest.h"

namespace Telvo::APPFramework::InputSDK {

class ArcTest : public MoveTest {
protected:
    /// Shows an arc that begins 1.5 m above the floor, with 10 m/s straight ahead.
    template <typename T>
    T& ShowArc() {
        T& arc = *SceneObject::Create("Arc")->AddComponent<T>();
        arc.traceLayerMask = engine::layers::All;
        arc.SetArcData({0, 1.5f, 0}, {0, 0, 10}, true, false);
        arc.Show();
        return arc;
    }
    static int CountDashes(const TeleportArc& arc) {
        const auto lines = arc.Owner().GetComponentsBelow<engine::LineRenderer>();
        return static_cast<int>(std::ranges::count_if(lines, [](auto* line) { return line->Enabled(); }));
    }
};

TEST_F(ArcTest, ArcIsDashedAndEndsOnFloor) {
    auto& arc = ShowArc<TeleportArc>();
    engine::RayHit hit;
    ASSERT_TRUE(arc.DrawArc(hit));
    EXPECT_NEAR(hit.point.z, 5.529f, 1e-3f);
    EXPECT_NEAR(hit.point.y, 0, 1e-3f);

    // The arc is dashed: of each 0.075 seconds of the flight, 0.05 seconds are drawn.
    EXPECT_EQ(CountDashes(arc), 8);

    // An arc that points too high has only one dash.
    arc.SetArcData({0, 1.5f, 0}, {0, 0, 10}, true, true);
    arc.DrawArc(hit);
    EXPECT_EQ(CountDashes(arc), 1);

    // Without a floor that counts, the arc meets nothing.
    floor->Owner().AddComponent<IgnoreTeleportTrace>();
    EXPECT_FALSE(arc.DrawArc(hit));

    arc.Hide();
    EXPECT_EQ(CountDashes(arc), 0);
}

TEST_F(ArcTest, ReflectingWallBendsLaserToFloor) {
    auto& wall = Target<TeleportReflection>("Wall", {0, 2, 3.5f}, {10, 4, 1});
    auto& arc = ShowArc<TeleportLaserPointer>();

    // The wall begins at z = 3. The laser ends on the floor 0.3 m before it.
    engine::RayHit hit;
    ASSERT_TRUE(arc.DrawArc(hit));
    EXPECT_EQ(Round(hit.point), "0 0 2.7");

    const std::vector<Vector3>& points = arc.GetKeyPoints();
    // The laser's points: one at the hand, five on the way to the wall, one at the wall, and 20 for the curve
    // back to the floor.
    ASSERT_EQ(points.size(), 7u + 20u);
    EXPECT_EQ(Round(points[6]), "0 1.059 3");
    EXPECT_EQ(Round(points.back()), "0 0 2.7");
    for (size_t i = 7; i < points.size(); ++i) EXPECT_LE(points[i].z, 3.0f);

    // With this type, the wall needs a `reflectPoint`, which it doesn't have.
    wall.reflectType = TeleportReflection::ReflectType::Point;
    EXPECT_FALSE(arc.DrawArc(hit));
}

TEST_F(ArcTest, TeleportDarkensViewEdgesOfBothEyes) {
    for (const auto& eye : {Rig().leftEye, Rig().rightEye}) eye->GetOrAddComponent<engine::Camera>();
    CreateTeleport([](MoveTeleport& settings) {
        settings.teleportCameraMaskShader = engine::Shader::Find("Ostrel/Vignette");
    });
    const auto mask = Rig().hmdTransform()->GetComponent<TeleportCameraMask>();
    ASSERT_TRUE(mask && mask->material());

    using Type = TeleportCameraMask::TeleportCameraMaskType;
    const auto left = Rig().leftEye->GetComponent<TeleportCameraMask>(),
               right = Rig().rightEye->GetComponent<TeleportCameraMask>();
    ASSERT_TRUE(left && right);
    EXPECT_EQ(left->MaskType(), Type::LeftEye);
    EXPECT_EQ(right->MaskType(), Type::RightEye);
    EXPECT_FALSE(mask->Enabled());

    // The teleport takes 0.25 s. The mask's range rises from 0.3 to 1 until halfway, and falls back again.
    move->TeleportPlayerToPosition({1, 0, 0});
    const auto range = [&] { return left->material()->FloatOrDefault("_MaskRange"); };
    EXPECT_FLOAT_EQ(range(), 0.3f);
    Run(0.125);
    EXPECT_NEAR(range(), 1, 0.1f);
    Run(0.2);
    EXPECT_FLOAT_EQ(range(), 0.3f);
    EXPECT_FALSE(mask->Enabled());
}

}  // namespace Telvo::APPFramework::InputSDK
