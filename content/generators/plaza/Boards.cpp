#include "content/generators/plaza/Boards.h"

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// Adds two wooden posts, each on a stone. `apart` is their distance from the middle, in metres.
void AddPosts(Prop& prop, float apart, float height, Colour wood) {
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * apart;
        AddBar(prop, "Rough", {x - 0.15f, 0, -0.12f}, {x + 0.15f, 0.14f, 0.16f}, {0.72f, 0.68f, 0.62f, 1},
               0.02f);
        AddBar(prop, "Smooth", {x - 0.05f, 0.14f, -0.03f}, {x + 0.05f, height, 0.07f}, wood, 0.01f);
    }
}

/// Adds colliders to a board. They are so high that nobody can jump over the board.
void AddBoardColliders(Prop& board, float half, float top) {
    board.AddBoxCollider({-half, 0, -0.12f}, {half, top, 0.16f});
    board.AddInvisibleWall({-half, top, -0.12f}, {half, 4.5f, 0.16f});
}

}  // namespace

Prop ShopSign() {
    Prop sign{"ShopSign", {}};
    // Distance from the middle to the posts, and height of the posts.
    constexpr float Half = 0.86f, Top = 2.2f;
    AddPosts(sign, Half, Top, RedLacquer);
    AddBar(sign, "Smooth", {-Half - 0.22f, Top - 0.14f, -0.04f}, {Half + 0.22f, Top - 0.02f, 0.08f},
           RedLacquer, 0.01f);

    // The board hangs on two cords.
    AddBar(sign, "Smooth", {-0.72f, 1.1f, 0}, {0.72f, 1.88f, 0.05f}, {0.16f, 0.11f, 0.09f, 1}, 0.02f);
    for (const float x : {-0.5f, 0.5f})
        AddBar(sign, "Smooth", {x - 0.008f, 1.86f, 0.015f}, {x + 0.008f, Top - 0.1f, 0.03f}, DarkOak);

    // A lantern at each end.
    for (const float x : {-Half - 0.16f, Half + 0.16f}) {
        sign.Add(PaperLantern(0.12f, 0.13f, {1.0f, 0.72f, 0.40f, 1}),
                 Matrix::Compose({x, Top - 0.32f, 0.02f}, {}, Vector3::One()));
    }
    sign.lamps.push_back(
        {.position = {0, 2.05f, -0.5f}, .colour = {1.0f, 0.76f, 0.48f, 1}, .intensity = 1.6f, .range = 3});
    AddBoardColliders(sign, Half + 0.28f, Top + 0.2f);
    return sign.BakeOcclusion(0.5f);
}

Prop NewsBoard() {
    Prop board{"NewsBoard", {}};
    // `Half`, `High`: half the width and half the height of the page. `Edge`: width of the frame.
    constexpr float Half = 0.96f, High = 0.6f, Middle = 1.62f, Edge = 0.07f, Top = Middle + High + Edge;
    AddPosts(board, Half + Edge + 0.05f, Top + 0.05f, DarkOak);
    AddBar(board, "Smooth", {-Half - Edge, Middle - High - Edge, 0.005f}, {Half + Edge, Top, 0.06f}, DarkOak,
           0.012f);

    // The frame: in each round, one of its upright sides and one of its level sides.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * (Half + Edge / 2), y = Middle + side * (High + Edge / 2);
        AddBar(board, "Smooth", {x - Edge / 2, Middle - High - Edge, -0.03f}, {x + Edge / 2, Top, 0.01f},
               DarkOak * 1.2f);
        AddBar(board, "Smooth", {-Half, y - Edge / 2, -0.03f}, {Half, y + Edge / 2, 0.01f}, DarkOak * 1.2f);
    }

    // A small roof with two slopes of boards.
    constexpr float Out = 0.36f, Rise = 0.2f;
    for (const float side : {-1.0f, 1.0f}) {
        Prop slope;
        for (int i = 0; i < 3; ++i) {
            AddBar(slope, "Smooth", {-Half - 0.3f, 0.012f * i, -0.42f + 0.13f * i},
                   {Half + 0.3f, 0.03f + 0.012f * i, -0.27f + 0.13f * i},
                   VaryColour({0.30f, 0.36f, 0.37f, 1}, static_cast<uint32_t>(i), 0.1f));
        }
        const float turn = side < 0 ? 0.0f : 180.0f;
        board.Add(slope, Matrix::Compose({0, Top + 0.06f + Rise / 2, 0.02f},
                                         Quaternion::Euler({-24, turn, 0}), Vector3::One()));
    }

    board.lamps.push_back({.position = {0, Top, -Out - 0.2f},
                           .colour = {1.0f, 0.80f, 0.56f, 1},
                           .intensity = 1.6f,
                           .range = 3});
    AddBoardColliders(board, Half + 0.25f, Top + 0.2f);
    return board.BakeOcclusion(0.5f);
}

Prop TheatrePoster() {
    Prop poster{"TheatrePoster", {}};
    // `Half`, `High`: half the width and half the height of the playbill. `Edge`: width of the frame.
    constexpr float Half = 1.28f, High = 0.72f, Middle = 1.66f, Edge = 0.08f, Top = Middle + High + Edge;

    // The posts, the board behind the playbill, and the beam above it.
    AddPosts(poster, Half + Edge + 0.05f, Top + 0.22f, RedLacquer);
    AddBar(poster, "Smooth", {-Half - Edge, Middle - High - Edge, 0}, {Half + Edge, Top, 0.06f}, DarkOak,
           0.012f);
    AddBar(poster, "Smooth", {-Half - 0.42f, Top + 0.12f, -0.06f}, {Half + 0.42f, Top + 0.22f, 0.10f},
           RedLacquer, 0.01f);

    AddPlaybill(poster, {0, Middle, -0.006f}, 0.066f, 2 * Half);
    for (const float side : {-1.0f, 1.0f})
        poster.Add(PaperLantern(0.15f, 0.17f, {1.0f, 0.52f, 0.30f, 1}),
                   Matrix::Compose({side * (Half + 0.34f), Top - 0.18f, 0.02f}, {}, Vector3::One()));
    AddBoardColliders(poster, Half + 0.42f, Top + 0.22f);
    return poster.BakeOcclusion(0.5f);
}

Prop PosterBoard() {
    const Colour teal{0.17f, 0.33f, 0.35f, 1}, stone{0.72f, 0.68f, 0.62f, 1}, paper{1.0f, 0.76f, 0.44f, 1};
    // `Half`, `High`: half the width and half the height of the opening. `Edge`: width of the frame.
    constexpr float Half = 1.3f, High = 0.52f, Middle = 1.6f, Edge = 0.09f, Top = Middle + High + Edge;
    Prop board{"PosterBoard", {}};
    const auto addPlank = [&](Vector3 low, Vector3 high, Colour colour) {
        board.Add("Smooth", Plank(low, high, 0.01f), colour);
    };
    addPlank({-Half - Edge, Middle - High - Edge, 0}, {Half + Edge, Top, 0.05f}, teal * 0.6f);
    for (const float side : {-1.0f, 1.0f}) {
        // The frame: in each round, one of its upright sides and one of its level sides.
        const float x = side * (Half + Edge / 2), y = Middle + side * (High + Edge / 2);
        addPlank({x - Edge / 2, Middle - High - Edge, -0.05f}, {x + Edge / 2, Top, 0.02f}, teal);
        addPlank({-Half, y - Edge / 2, -0.05f}, {Half, y + Edge / 2, 0.02f}, teal);

        // A post on a stone, with a lantern on a bent arm.
        const float post = side * (Half + Edge + 0.06f);
        board.Add("Rough", Slab({post - 0.15f, 0, -0.13f}, {post + 0.15f, 0.14f, 0.17f}, 0.02f), stone);
        addPlank({post - 0.05f, 0.14f, -0.03f}, {post + 0.05f, Top + 0.2f, 0.07f}, DarkOak);
        board.Add("Smooth",
                  Rod(CurveThrough({{post, Top + 0.1f, 0.02f},
                                    {post + side * 0.16f, Top + 0.17f, 0.02f},
                                    {post + side * 0.26f, Top + 0.1f, 0.02f}},
                                   3),
                      0.012f, 5),
                  DarkOak);
        board.Add(PaperLantern(0.13f, 0.15f, paper),
                  Matrix::Compose({post + side * 0.26f, Top - 0.1f, 0.02f}, {}, Vector3::One()));
    }

    // The beam on top.
    addPlank({-Half - 0.4f, Top + 0.16f, -0.16f}, {Half + 0.4f, Top + 0.21f, 0.2f}, DarkOak);
    board.lamps.push_back({.position = {0, Top, -0.8f}, .colour = paper, .intensity = 1.6f, .range = 3});
    AddBoardColliders(board, Half + 0.25f, Top + 0.2f);
    return board.BakeOcclusion(0.5f);
}

}  // namespace content
