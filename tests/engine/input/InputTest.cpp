#include "engine/input/Input.h"

#include <gtest/gtest.h>

namespace engine::test {

using ui::KeyCode;

TEST(Input, WentDownHoldsForExactlyOneFrame) {
    Input input;
    input.SetKey(KeyCode::Space, true);
    EXPECT_FALSE(input.KeyWentDown(KeyCode::Space)) << "what it is told counts from the next frame";
    input.Step();
    EXPECT_TRUE(input.KeyWentDown(KeyCode::Space) && input.KeyHeld(KeyCode::Space));
    input.SetKey(KeyCode::Space, true);  // a held key repeats
    input.Step();
    EXPECT_FALSE(input.KeyWentDown(KeyCode::Space));
    EXPECT_TRUE(input.KeyHeld(KeyCode::Space));
    input.SetKey(KeyCode::Space, false);
    input.Step();
    EXPECT_TRUE(input.KeyWentUp(KeyCode::Space));
    EXPECT_FALSE(input.KeyHeld(KeyCode::Space));
    input.Step();
    EXPECT_FALSE(input.KeyWentUp(KeyCode::Space));
}

TEST(Input, AShortTapIsSeen) {
    Input input;
    input.SetNamed("SelectLeft", true);
    input.SetNamed("SelectLeft", false);
    input.Step();
    EXPECT_TRUE(input.NamedWentDown("SelectLeft") && input.NamedHeld("SelectLeft") &&
                input.NamedWentUp("SelectLeft"));
    input.Step();
    EXPECT_FALSE(input.NamedHeld("SelectLeft") || input.NamedWentDown("SelectLeft") ||
                 input.NamedWentUp("SelectLeft"));
}

TEST(Input, AxesAndTracking) {
    Input input;
    input.SetAxis("ThumbstickXLeft", 3);
    input.SetTracked(TrackedNode::LeftHand, TrackedPose{{1, 2, 3}, {}});
    input.MoveMouse({100, 100});
    input.Step();
    input.MoveMouse({120, 60});
    input.Wheel({0, 2});
    input.Step();
    EXPECT_EQ(input.Axis("ThumbstickXLeft"), 1);
    EXPECT_EQ(input.Axis("unknown"), 0);
    EXPECT_FLOAT_EQ(input.Axis("Mouse X"), 1);
    EXPECT_FLOAT_EQ(input.Axis("Mouse Y"), -2);
    EXPECT_FLOAT_EQ(input.Axis("Mouse ScrollWheel"), 0.2f);
    EXPECT_EQ(input.Tracked(TrackedNode::LeftHand)->position.z, 3);
    EXPECT_FALSE(input.Tracked(TrackedNode::Head));
}

}  // namespace engine::test
