#include "content/generators/shape/Unseen.h"

#include <gtest/gtest.h>

#include "content/generators/shape/Solids.h"

namespace {

using content::Slab;
using content::Surface;

/// Returns how many triangles of `thing` cameras can see. `cover` may hide some of them. Cameras are above
/// the height 0.4, and never enter the boxes in `closed`.
size_t CountVisible(const Surface& thing, const Surface& cover = {},
                    std::vector<content::ClosedBox> closed = {}) {
    return content::SeenPart(thing, {&thing, &cover}, 0.4f, closed).TriangleCount();
}

TEST(Unseen, CoveredSidesOfBoxAreLeftOut) {
    constexpr size_t Whole = 12, Side = 2;  // triangles of a box and of one of its sides
    const Surface box = Slab({0, 0, 0}, {1, 1, 1});

    // Alone on the ground: the bottom is hidden.
    EXPECT_EQ(CountVisible(box), Whole - Side);
    // Two metres above the ground: cameras can see the bottom, too.
    EXPECT_EQ(CountVisible(Slab({0, 2, 0}, {1, 3, 1})), Whole);
    // Inside a larger box.
    EXPECT_EQ(CountVisible(box, Slab({-0.02f, 0, -0.02f}, {1.02f, 1.02f, 1.02f})), 0u);
    // Under a box of the same size: the top is hidden, too.
    EXPECT_EQ(CountVisible(box, Slab({0, 1, 0}, {1, 2, 1})), Whole - 2 * Side);
    // Under a slightly smaller box: a rim of the top is visible.
    EXPECT_EQ(CountVisible(box, Slab({0.01f, 1, 0.01f}, {0.99f, 2, 0.99f})), Whole - Side);
    // Beside another box: cameras can look into the gap between them.
    EXPECT_EQ(CountVisible(box, Slab({1.01f, 0, 0}, {2, 1, 1})), Whole - Side);
}

TEST(Unseen, WallWithoutBackHidesPictureOnlyFromItsFront) {
    // A wall that has only a front, with a picture behind it, which faces away from the wall.
    const Surface wall = content::Panel({-2, 0, 0}, {0, 3, 0}, {4, 0, 0}),
                  picture = content::Panel({-0.5f, 1, 0.1f}, {1, 0, 0}, {0, 1, 0});
    EXPECT_EQ(CountVisible(picture, wall), 2u);

    // Cameras can't get behind the wall.
    const content::ClosedBox behindWall{{-70, -70, 0}, {70, 70, 70}};
    EXPECT_EQ(CountVisible(picture, wall, {behindWall}), 0u);

    // The picture faces the wall.
    EXPECT_EQ(CountVisible(Surface(picture).Flip(), wall), 0u);
}

TEST(Unseen, VaseInRoomIsVisibleExceptItsBottom) {
    const Surface vase = Slab({-1.58f, 0, -1.28f}, {-1.42f, 0.3f, -1.12f});
    // The room has a ceiling, three whole walls, and a wall with a door in its middle.
    Surface room = Slab({-2.1f, 3, -2.1f}, {2.1f, 3.1f, 2.1f});
    for (const auto& [low, high] : std::initializer_list<std::pair<content::Vector3, content::Vector3>>{
             {{-2, 0, -2.1f}, {2, 3, -2}},
             {{-2.1f, 0, -2}, {-2, 3, 2}},
             {{2, 0, -2}, {2.1f, 3, 2}},
             {{-2, 0, 2}, {-0.5f, 3, 2.1f}},
             {{0.5f, 0, 2}, {2, 3, 2.1f}},
             {{-0.5f, 2, 2}, {0.5f, 3, 2.1f}}})
        room.Append(Slab(low, high));
    EXPECT_EQ(CountVisible(vase, room), 10u);  // five of its six sides
}

}  // namespace
