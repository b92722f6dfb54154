#include "client/player/teleport/TeleportLaserPointer.h"
#include "client/player/teleport/TeleportReflection.h"
#include "tests/client/player/teleport/TeleportTest.h"

namespace Telvo::APPFramework::InputSDK {

class ArcTest : public MoveTest {
protected:
    static void SetArc(TeleportArc& arc, bool pointsTooHigh) {
        arc.SetArcData({0, 1.5f, 0}, /*velocity=*/{0, 0, 10}, /*gravity=*/true, pointsTooHigh);
    }
    /// Shows an arc that begins 1.5 m above the floor, with 10 m/s straight ahead.
    template <typename T>
    T& ShowArc() {
        T& arc = *SceneObject::Create("Arc")->AddComponent<T>();
        arc.traceLayerMask = engine::layers::All;
        SetArc(arc, /*pointsTooHigh=*/false);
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
    // An object falls by 1.5 m in 0.553 s, and gets 5.53 m far in that time with 10 m/s.
    EXPECT_NEAR(hit.point.z, 5.529f, 1e-3f);
    EXPECT_NEAR(hit.point.y, 0, 1e-3f);
    EXPECT_EQ(CountDashes(arc), 8);  // a new one begins every 0.075 s

    // There is only one dash if the hand points too high for a teleport.
    SetArc(arc, /*pointsTooHigh=*/true);
    arc.DrawArc(hit);
    EXPECT_EQ(CountDashes(arc), 1);

    // The arc passes through a floor with this component.
    floor->Owner().AddComponent<IgnoreTeleportTrace>();
    EXPECT_FALSE(arc.DrawArc(hit));

    arc.Hide();
    EXPECT_EQ(CountDashes(arc), 0);
}

TEST_F(ArcTest, ReflectingWallBendsLaserToFloor) {
    auto& wall = AddTarget<TeleportReflection>("Wall", {0, 2, 3.5f}, {10, 4, 1});
    wall.reflectDist = 0.3f;
    auto& arc = ShowArc<TeleportLaserPointer>();

    // The wall begins at z = 3.
    engine::RayHit hit;
    ASSERT_TRUE(arc.DrawArc(hit));
    EXPECT_EQ(Round(hit.point), "0 0 2.7");

    // The first 7 points lead from the hand to the wall, and 20 more back to the floor.
    const std::vector<Vector3>& points = arc.GetKeyPoints();
    ASSERT_EQ(points.size(), 27u);
    EXPECT_EQ(Round(points[6]), "0 1.059 3");
    EXPECT_EQ(Round(points.back()), "0 0 2.7");
    for (size_t i = 7; i < points.size(); ++i) EXPECT_LE(points[i].z, 3.0f);

    // With this type, the laser has no end, because the wall's `reflectPoint` is missing.
    wall.reflectType = TeleportReflection::ReflectType::Point;
    EXPECT_FALSE(arc.DrawArc(hit));
}

TEST_F(ArcTest, TeleportDarkensViewEdgesOfBothEyes) {
    for (const auto& eye : {Rig().leftEye, Rig().rightEye}) eye->GetOrAddComponent<engine::Camera>();
    CreateTeleport([](MoveTeleport& settings) {
        settings.teleportCameraMaskShader = engine::Shader::Find("Ostrel/Vignette");
    });
    TeleportCameraMask &head = *Rig().hmdTransform()->GetComponent<TeleportCameraMask>(),
                       &left = *Rig().leftEye->GetComponent<TeleportCameraMask>(),
                       &right = *Rig().rightEye->GetComponent<TeleportCameraMask>();
    using Type = TeleportCameraMask::TeleportCameraMaskType;
    EXPECT_EQ(left.MaskType(), Type::LeftEye);
    EXPECT_EQ(right.MaskType(), Type::RightEye);
    EXPECT_TRUE(head.material());
    EXPECT_FALSE(head.Enabled());

    // The teleport takes 0.25 s. The darkness grows from 0.3 to 1 and shrinks again.
    const auto darkness = [&] { return left.material()->FloatOrDefault("_MaskRange"); };
    move->TeleportPlayerToPosition({1, 0, 0});
    EXPECT_FLOAT_EQ(darkness(), 0.3f);
    Run(0.125);
    EXPECT_NEAR(darkness(), 1, 0.1f);
    Run(0.2);
    EXPECT_FLOAT_EQ(darkness(), 0.3f);
    EXPECT_FALSE(head.Enabled());
}

}  // namespace Telvo::APPFramework::InputSDK
