#include "content/generators/shape/Unseen.h"

#include <gtest/gtest.h>

#include "content/generators/shape/Solids.h"

namespace {

using content::Slab;
using content::Surface;

/// Returns how many triangles of `thing` cameras can see. `cover` may hide some of them. Cameras never enter
/// the boxes in `closed`.
size_t CountVisible(const Surface& thing, const Surface& cover = {},
                    std::vector<content::ClosedBox> closed = {}) {
    return content::SeenPart(thing, {&thing, &cover}, 0.4f, closed).TriangleCount();
}

TEST(Unseen, OnlyWhatNobodySeesIsLeftOut) {
    constexpr size_t Whole = 12, Side = 2;
    const Surface box = Slab({0, 0, 0}, {1, 1, 1});
    EXPECT_EQ(CountVisible(box), Whole - Side) << "it stands on the ground";
    EXPECT_EQ(CountVisible(Slab({0, 2, 0}, {1, 3, 1})), Whole) << "one looks at it from below";
    EXPECT_EQ(CountVisible(box, Slab({-0.02f, 0, -0.02f}, {1.02f, 1.02f, 1.02f})), 0u) << "it is packed";
    EXPECT_EQ(CountVisible(box, Slab({0, 1, 0}, {1, 2, 1})), Whole - 2 * Side) << "another one lies on it";
    EXPECT_EQ(CountVisible(box, Slab({0.01f, 1, 0.01f}, {0.99f, 2, 0.99f})), Whole - Side)
        << "a rim shows around that";
    EXPECT_EQ(CountVisible(box, Slab({1.01f, 0, 0}, {2, 1, 1})), Whole - Side)
        << "one looks into the gap between them";
}

TEST(Unseen, WhatHasNoBackCoversOnlyFromItsFront) {
    // A wall that has only a front, with a picture behind it.
    const Surface wall = content::Panel({-2, 0, 0}, {0, 3, 0}, {4, 0, 0}),
                  picture = content::Panel({-0.5f, 1, 0.1f}, {1, 0, 0}, {0, 1, 0});
    EXPECT_EQ(CountVisible(picture, wall), 2u);
    EXPECT_EQ(CountVisible(picture, wall, {{{-70, -70, 0}, {70, 70, 70}}}), 0u)
        << "nobody gets behind the wall";
    EXPECT_EQ(CountVisible(Surface(picture).Flip(), wall), 0u);
}

TEST(Unseen, WhoIsInARoomSeesWhatIsThere) {
    // A vase in a room with one door.
    const Surface vase = Slab({-1.58f, 0, -1.28f}, {-1.42f, 0.3f, -1.12f});
    Surface room = Slab({-2.1f, 3, -2.1f}, {2.1f, 3.1f, 2.1f});
    for (const auto& [low, high] : std::initializer_list<std::pair<content::Vector3, content::Vector3>>{
             {{-2, 0, -2.1f}, {2, 3, -2}},
             {{-2.1f, 0, -2}, {-2, 3, 2}},
             {{2, 0, -2}, {2.1f, 3, 2}},
             {{-2, 0, 2}, {-0.5f, 3, 2.1f}},
             {{0.5f, 0, 2}, {2, 3, 2.1f}},
             {{-0.5f, 2, 2}, {0.5f, 3, 2.1f}}})
        room.Append(Slab(low, high));
    EXPECT_EQ(CountVisible(vase, room), 10u);
}

}  // namespace
