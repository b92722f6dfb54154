#include "content/generators/shape/Unseen.h"

#include <gtest/gtest.h>

#include "content/generators/shape/Solids.h"

namespace {

using content::Slab;
using content::Surface;

/// Returns how many flat sides of `thing` cameras can see, apart from those that `cover` hides. Cameras are
/// above the height 0.4, and never enter the boxes in `closed`.
double CountVisibleSides(const Surface& thing, const Surface& cover = {},
                         std::vector<content::ClosedBox> closed = {}) {
    constexpr double TrianglesOfSide = 2;
    const Surface seen = content::SeenPart(thing, {&thing, &cover}, 0.4f, closed);
    return static_cast<double>(seen.TriangleCount()) / TrianglesOfSide;
}

TEST(Unseen, CoveredSidesOfBoxAreLeftOut) {
    // The bottom is hidden if the box is on the ground, but not if it's two metres higher.
    const Surface box = Slab({0, 0, 0}, {1, 1, 1});
    EXPECT_EQ(CountVisibleSides(box), 5);
    EXPECT_EQ(CountVisibleSides(Slab({0, 2, 0}, {1, 3, 1})), 6);

    const Surface largerBoxAround = Slab({-0.02f, 0, -0.02f}, {1.02f, 1.02f, 1.02f});
    EXPECT_EQ(CountVisibleSides(box, largerBoxAround), 0);
    const Surface equalBoxOnTop = Slab({0, 1, 0}, {1, 2, 1});
    EXPECT_EQ(CountVisibleSides(box, equalBoxOnTop), 4);
    // A rim of the top stays visible.
    const Surface smallerBoxOnTop = Slab({0.01f, 1, 0.01f}, {0.99f, 2, 0.99f});
    EXPECT_EQ(CountVisibleSides(box, smallerBoxOnTop), 5);
    // Cameras can look into the gap between the boxes.
    const Surface boxBeside = Slab({1.01f, 0, 0}, {2, 1, 1});
    EXPECT_EQ(CountVisibleSides(box, boxBeside), 5);
}

TEST(Unseen, OneSidedWallHidesPictureOnlyFromItsFront) {
    // The picture is behind the wall, and faces away from it.
    const Surface wall = content::Panel({-2, 0, 0}, {0, 3, 0}, {4, 0, 0}),
                  picture = content::Panel({-0.5f, 1, 0.1f}, {1, 0, 0}, {0, 1, 0});
    EXPECT_EQ(CountVisibleSides(picture, wall), 1);

    // Cameras can't get behind the wall.
    const content::ClosedBox behindWall{{-70, -70, 0}, {70, 70, 70}};
    EXPECT_EQ(CountVisibleSides(picture, wall, {behindWall}), 0);

    // The picture faces the wall.
    EXPECT_EQ(CountVisibleSides(Surface(picture).Flip(), wall), 0);
}

TEST(Unseen, VaseInRoomIsVisibleExceptItsBottom) {
    const Surface vase = Slab({-1.58f, 0, -1.28f}, {-1.42f, 0.3f, -1.12f});
    // Cameras can get into the room through its door.
    Surface room = Slab({-2.1f, 3, -2.1f}, {2.1f, 3.1f, 2.1f});  // the ceiling
    for (const auto& [low, high] : std::initializer_list<std::pair<content::Vector3, content::Vector3>>{
             // Three walls without a door
             {{-2, 0, -2.1f}, {2, 3, -2}},
             {{-2.1f, 0, -2}, {-2, 3, 2}},
             {{2, 0, -2}, {2.1f, 3, 2}},
             // On both sides of the door, and above it
             {{-2, 0, 2}, {-0.5f, 3, 2.1f}},
             {{0.5f, 0, 2}, {2, 3, 2.1f}},
             {{-0.5f, 2, 2}, {0.5f, 3, 2.1f}}})
        room.Append(Slab(low, high));
    EXPECT_EQ(CountVisibleSides(vase, room), 5);
}

}  // namespace
