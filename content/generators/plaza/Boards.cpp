#include "content/generators/plaza/Boards.h"

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// Adds two wooden posts, each on a stone. Each is `distance` metres away from the middle.
void AddPosts(Prop& prop, float distance, float height, Colour wood) {
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * distance;
        AddBar(prop, "Rough", {x - 0.15f, 0, -0.12f}, {x + 0.15f, 0.14f, 0.16f}, {0.72f, 0.68f, 0.62f, 1},
               /*bevel=*/0.02f);
        AddBar(prop, "Smooth", {x - 0.05f, 0.14f, -0.03f}, {x + 0.05f, height, 0.07f}, wood, /*bevel=*/0.01f);
    }
}

/// Adds colliders to a board. They are so high that nobody can jump over the board.
void AddBoardColliders(Prop& board, float halfWidth, float top) {
    board.AddBoxCollider({-halfWidth, 0, -0.12f}, {halfWidth, top, 0.16f});
    board.AddInvisibleWall({-halfWidth, top, -0.12f}, {halfWidth, 4.5f, 0.16f});
}

}  // namespace

/// Returns the sign of the coin shop, between two posts. It has no text yet: "ShopSign.prefab" adds the text.
Prop ShopSign() {
    Prop sign{.name = "ShopSign"};
    constexpr float PostDistance = 0.86f, PostHeight = 2.2f;
    // The posts, and the beam across their tops.
    AddPosts(sign, PostDistance, PostHeight, RedLacquer);
    AddBar(sign, "Smooth", {-PostDistance - 0.22f, PostHeight - 0.14f, -0.04f},
           {PostDistance + 0.22f, PostHeight - 0.02f, 0.08f}, RedLacquer, /*bevel=*/0.01f);

    // The board hangs on two cords.
    AddBar(sign, "Smooth", {-0.72f, 1.1f, 0}, {0.72f, 1.88f, 0.05f}, {0.16f, 0.11f, 0.09f, 1},
           /*bevel=*/0.02f);
    for (const float x : {-0.5f, 0.5f})
        AddBar(sign, "Smooth", {x - 0.008f, 1.86f, 0.015f}, {x + 0.008f, PostHeight - 0.1f, 0.03f}, DarkOak);

    // A lantern at each end of the beam.
    for (const float x : {-PostDistance - 0.16f, PostDistance + 0.16f}) {
        sign.Add(PaperLantern(/*radius=*/0.12f, /*halfHeight=*/0.13f, {1.0f, 0.72f, 0.40f, 1}),
                 Matrix::Compose({x, PostHeight - 0.32f, 0.02f}, {}, Vector3::One()));
    }
    // A light in front of the board.
    sign.lamps.push_back(
        {.position = {0, 2.05f, -0.5f}, .colour = {1.0f, 0.76f, 0.48f, 1}, .intensity = 1.6f, .range = 3});
    AddBoardColliders(sign, PostDistance + 0.28f, PostHeight + 0.2f);
    return sign.BakeOcclusion(/*reach=*/0.5f);
}

/// Returns a frame for a web page, with a small roof.
Prop NewsBoard() {
    Prop board{.name = "NewsBoard"};
    // `HalfWidth`, `HalfHeight`, `MiddleHeight`: dimensions and position of the page, in metres.
    constexpr float HalfWidth = 0.96f, HalfHeight = 0.6f, MiddleHeight = 1.62f, FrameWidth = 0.07f,
                    Top = MiddleHeight + HalfHeight + FrameWidth;
    AddPosts(board, HalfWidth + FrameWidth + 0.05f, Top + 0.05f, DarkOak);
    AddBar(board, "Smooth", {-HalfWidth - FrameWidth, MiddleHeight - HalfHeight - FrameWidth, 0.005f},
           {HalfWidth + FrameWidth, Top, 0.06f}, DarkOak, /*bevel=*/0.012f);

    // The frame: in each round, one of its upright sides and one of its level sides.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * (HalfWidth + FrameWidth / 2),
                    y = MiddleHeight + side * (HalfHeight + FrameWidth / 2);
        AddBar(board, "Smooth", {x - FrameWidth / 2, MiddleHeight - HalfHeight - FrameWidth, -0.03f},
               {x + FrameWidth / 2, Top, 0.01f}, DarkOak * 1.2f);
        AddBar(board, "Smooth", {-HalfWidth, y - FrameWidth / 2, -0.03f},
               {HalfWidth, y + FrameWidth / 2, 0.01f}, DarkOak * 1.2f);
    }

    // A small roof of boards. Its back slope is the front one, turned around.
    constexpr float Overhang = 0.36f, RoofHeight = 0.2f;
    for (const float side : {-1.0f, 1.0f}) {
        Prop slope;
        for (int i = 0; i < 3; ++i) {
            AddBar(slope, "Smooth", {-HalfWidth - 0.3f, 0.012f * i, -0.42f + 0.13f * i},
                   {HalfWidth + 0.3f, 0.03f + 0.012f * i, -0.27f + 0.13f * i},
                   VaryColour({0.30f, 0.36f, 0.37f, 1}, static_cast<uint32_t>(i), /*amount=*/0.1f));
        }
        const float turn = side < 0 ? 0.0f : 180.0f;
        board.Add(slope, Matrix::Compose({0, Top + 0.06f + RoofHeight / 2, 0.02f},
                                         Quaternion::Euler({-24, turn, 0}), Vector3::One()));
    }

    // A light in front of the roof's edge, which shines on the page.
    board.lamps.push_back({.position = {0, Top, -Overhang - 0.2f},
                           .colour = {1.0f, 0.80f, 0.56f, 1},
                           .intensity = 1.6f,
                           .range = 3});
    AddBoardColliders(board, HalfWidth + 0.25f, Top + 0.2f);
    return board.BakeOcclusion(/*reach=*/0.5f);
}

/// Returns a board with the theatre's playbill on both sides.
Prop TheatrePoster() {
    Prop poster{.name = "TheatrePoster"};
    // `HalfWidth`, `HalfHeight`, `MiddleHeight`: dimensions and position of the playbill, in metres.
    constexpr float HalfWidth = 1.28f, HalfHeight = 0.72f, MiddleHeight = 1.66f, FrameWidth = 0.08f,
                    Top = MiddleHeight + HalfHeight + FrameWidth;

    // The posts, the board behind the playbill, and the beam above it.
    AddPosts(poster, HalfWidth + FrameWidth + 0.05f, Top + 0.22f, RedLacquer);
    AddBar(poster, "Smooth", {-HalfWidth - FrameWidth, MiddleHeight - HalfHeight - FrameWidth, 0},
           {HalfWidth + FrameWidth, Top, 0.06f}, DarkOak, /*bevel=*/0.012f);
    AddBar(poster, "Smooth", {-HalfWidth - 0.42f, Top + 0.12f, -0.06f},
           {HalfWidth + 0.42f, Top + 0.22f, 0.10f}, RedLacquer, /*bevel=*/0.01f);

    AddPlaybill(poster, {0, MiddleHeight, -0.006f}, /*backZ=*/0.066f, 2 * HalfWidth);
    for (const float side : {-1.0f, 1.0f})
        poster.Add(PaperLantern(/*radius=*/0.15f, /*halfHeight=*/0.17f, {1.0f, 0.52f, 0.30f, 1}),
                   Matrix::Compose({side * (HalfWidth + 0.34f), Top - 0.18f, 0.02f}, {}, Vector3::One()));
    AddBoardColliders(poster, HalfWidth + 0.42f, Top + 0.22f);
    return poster.BakeOcclusion(/*reach=*/0.5f);
}

/// Returns a frame for a carousel of posters, with a lantern on each side.
Prop PosterBoard() {
    const Colour teal{0.17f, 0.33f, 0.35f, 1}, stone{0.72f, 0.68f, 0.62f, 1}, paper{1.0f, 0.76f, 0.44f, 1};
    // `HalfWidth`, `HalfHeight`, `MiddleHeight`: dimensions and position of the opening, in metres.
    constexpr float HalfWidth = 1.3f, HalfHeight = 0.52f, MiddleHeight = 1.6f, FrameWidth = 0.09f,
                    Top = MiddleHeight + HalfHeight + FrameWidth;
    Prop board{.name = "PosterBoard"};
    const auto addPlank = [&](Vector3 low, Vector3 high, Colour colour) {
        board.Add("Smooth", Plank(low, high, /*bevel=*/0.01f), colour);
    };
    // The board behind the posters.
    addPlank({-HalfWidth - FrameWidth, MiddleHeight - HalfHeight - FrameWidth, 0},
             {HalfWidth + FrameWidth, Top, 0.05f}, teal * 0.6f);
    for (const float side : {-1.0f, 1.0f}) {
        // The frame: in each round, one of its upright sides and one of its level sides.
        const float x = side * (HalfWidth + FrameWidth / 2),
                    y = MiddleHeight + side * (HalfHeight + FrameWidth / 2);
        addPlank({x - FrameWidth / 2, MiddleHeight - HalfHeight - FrameWidth, -0.05f},
                 {x + FrameWidth / 2, Top, 0.02f}, teal);
        addPlank({-HalfWidth, y - FrameWidth / 2, -0.05f}, {HalfWidth, y + FrameWidth / 2, 0.02f}, teal);

        // A post on a stone, with a lantern on a bent arm.
        const float postX = side * (HalfWidth + FrameWidth + 0.06f);
        board.Add("Rough", Slab({postX - 0.15f, 0, -0.13f}, {postX + 0.15f, 0.14f, 0.17f}, /*bevel=*/0.02f),
                  stone);
        addPlank({postX - 0.05f, 0.14f, -0.03f}, {postX + 0.05f, Top + 0.2f, 0.07f}, DarkOak);
        board.Add("Smooth",
                  Rod(CurveThrough({{postX, Top + 0.1f, 0.02f},
                                    {postX + side * 0.16f, Top + 0.17f, 0.02f},
                                    {postX + side * 0.26f, Top + 0.1f, 0.02f}},
                                   /*between=*/3),
                      0.012f, /*sides=*/5),
                  DarkOak);
        board.Add(PaperLantern(/*radius=*/0.13f, /*halfHeight=*/0.15f, paper),
                  Matrix::Compose({postX + side * 0.26f, Top - 0.1f, 0.02f}, {}, Vector3::One()));
    }

    // The beam on top, and a light in front of the posters.
    addPlank({-HalfWidth - 0.4f, Top + 0.16f, -0.16f}, {HalfWidth + 0.4f, Top + 0.21f, 0.2f}, DarkOak);
    board.lamps.push_back({.position = {0, Top, -0.8f}, .colour = paper, .intensity = 1.6f, .range = 3});
    AddBoardColliders(board, HalfWidth + 0.25f, Top + 0.2f);
    return board.BakeOcclusion(/*reach=*/0.5f);
}

}  // namespace content
