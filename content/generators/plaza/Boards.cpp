#include "content/generators/plaza/Boards.h"

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Furniture.h"

namespace content {

namespace {

const Colour Oak{0.50f, 0.34f, 0.22f, 1}, Lacquer{0.50f, 0.15f, 0.11f, 1};

/// Two posts on stones.
void AddPosts(Prop& prop, float apart, float height, Colour wood) {
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * apart;
        AddBar(prop, "Rough", {x - 0.15f, 0, -0.12f}, {x + 0.15f, 0.14f, 0.16f}, {0.72f, 0.68f, 0.62f, 1},
               0.02f);
        AddBar(prop, "Smooth", {x - 0.05f, 0.14f, -0.03f}, {x + 0.05f, height, 0.07f}, wood, 0.01f);
    }
}

}  // namespace

Prop ShopSign() {
    Prop sign{"ShopSign", {}};
    constexpr float Half = 0.86f, Top = 2.2f;
    AddPosts(sign, Half, Top, Lacquer);
    AddBar(sign, "Smooth", {-Half - 0.22f, Top - 0.14f, -0.04f}, {Half + 0.22f, Top - 0.02f, 0.08f}, Lacquer,
           0.01f);
    // The board hangs on two cords.
    AddBar(sign, "Smooth", {-0.72f, 1.1f, 0}, {0.72f, 1.88f, 0.05f}, {0.16f, 0.11f, 0.09f, 1}, 0.02f);
    for (const float x : {-0.5f, 0.5f})
        AddBar(sign, "Smooth", {x - 0.008f, 1.86f, 0.015f}, {x + 0.008f, Top - 0.1f, 0.03f}, Oak);
    for (const float x : {-Half - 0.16f, Half + 0.16f}) {
        sign.Add(PaperLantern(0.12f, 0.13f, {1.0f, 0.72f, 0.40f, 1}),
                 Matrix::Place({x, Top - 0.32f, 0.02f}, {}, Vector3::One()));
    }
    sign.lamps.push_back({{0, 2.05f, -0.5f}, {1.0f, 0.76f, 0.48f, 1}, 1.6f, 3});
    sign.Block({-Half - 0.15f, 0, -0.12f}, {Half + 0.15f, 4.5f, 0.16f});
    sign.tag = Prop::Overlooked;
    return sign.Shade(0.5f);
}

Prop NewsBoard() {
    Prop board{"NewsBoard", {}};
    constexpr float Half = 0.96f, High = 0.6f, Middle = 1.62f, Edge = 0.07f, Top = Middle + High + Edge;
    AddPosts(board, Half + Edge + 0.05f, Top + 0.05f, Oak);
    AddBar(board, "Smooth", {-Half - Edge, Middle - High - Edge, 0.005f}, {Half + Edge, Top, 0.06f}, Oak,
           0.012f);
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * (Half + Edge / 2), y = Middle + side * (High + Edge / 2);
        AddBar(board, "Smooth", {x - Edge / 2, Middle - High - Edge, -0.03f}, {x + Edge / 2, Top, 0.01f},
               Oak * 1.2f);
        AddBar(board, "Smooth", {-Half, y - Edge / 2, -0.03f}, {Half, y + Edge / 2, 0.01f}, Oak * 1.2f);
    }
    // Two slopes of boards keep the rain off.
    constexpr float Out = 0.36f, Rise = 0.2f;
    for (const float side : {-1.0f, 1.0f}) {
        Prop slope;
        for (int i = 0; i < 3; ++i) {
            AddBar(slope, "Smooth", {-Half - 0.3f, 0.012f * i, -0.42f + 0.13f * i},
                   {Half + 0.3f, 0.03f + 0.012f * i, -0.27f + 0.13f * i},
                   Vary({0.30f, 0.36f, 0.37f, 1}, static_cast<uint32_t>(i), 0.1f));
        }
        const float turn = side < 0 ? 0.0f : 180.0f;
        board.Add(slope, Matrix::Place({0, Top + 0.06f + Rise / 2, 0.02f}, Quaternion::Euler({-24, turn, 0}),
                                       Vector3::One()));
    }
    board.lamps.push_back({{0, Top, -Out - 0.2f}, {1.0f, 0.80f, 0.56f, 1}, 1.6f, 3});
    board.Block({-Half - 0.25f, 0, -0.12f}, {Half + 0.25f, 4.5f, 0.16f});
    board.tag = Prop::Overlooked;
    return board.Shade(0.5f);
}

}  // namespace content
