#include "content/generators/icons/Painter.h"

namespace content {

namespace {

// The colours of the cloth that people wear.
constexpr Colour Mustard{0.90f, 0.68f, 0.28f, 1}, Cream{0.96f, 0.92f, 0.84f, 1},
    Coral{0.93f, 0.47f, 0.40f, 1}, Olive{0.53f, 0.57f, 0.33f, 1}, Teal{0.25f, 0.56f, 0.57f, 1},
    Denim{0.36f, 0.50f, 0.72f, 1}, Khaki{0.78f, 0.68f, 0.50f, 1}, Navy{0.24f, 0.30f, 0.47f, 1},
    Berry{0.68f, 0.26f, 0.40f, 1}, White{0.96f, 0.96f, 0.97f, 1}, Red{0.86f, 0.28f, 0.26f, 1},
    Brown{0.48f, 0.31f, 0.21f, 1}, Black{0.25f, 0.23f, 0.27f, 1}, Chestnut{0.58f, 0.31f, 0.19f, 1},
    Skin{0.98f, 0.82f, 0.70f, 1}, Gold{0.95f, 0.74f, 0.36f, 1}, Iron{0.30f, 0.31f, 0.38f, 1};

Colour Dark(Colour colour, float share = 0.82f) {
    return {colour.r * share, colour.g * share, colour.b * share, 1};
}
/// A seam or a fold.
Colour Faint(Colour colour) { return {colour.r * 0.6f, colour.g * 0.6f, colour.b * 0.6f, 0.5f}; }

// --- Above

/// A body with long sleeves, without its neck.
Shape LongSleeved() {
    return Without(Corners(Sides({{0.16f, 0.66f},
                                  {0.42f, 0.58f},
                                  {0.60f, 0.38f},
                                  {0.84f, -0.44f},
                                  {0.62f, -0.52f},
                                  {0.46f, 0.02f},
                                  {0.45f, -0.66f}}),
                           0.05f),
                   Oval({0, 0.74f}, {0.20f, 0.16f}));
}

Drawing Sleeved(Colour colour) {
    const Shape whole = LongSleeved();
    const Shape cuff = Box({0.73f, -0.46f}, {0.19f, 0.075f}, 0.03f, 20);
    return {{whole, colour, 0.16f},
            {Within(Either({Box({0, -0.62f}, {0.6f, 0.09f}, 0.01f), cuff, Mirror(cuff)}), whole),
             Dark(colour, 0.9f), 0.05f},
            {Either({Curve({{0.47f, 0.06f}, {0.43f, 0.22f}, {0.44f, 0.36f}}, 0.022f),
                     Curve({{-0.47f, 0.06f}, {-0.43f, 0.22f}, {-0.44f, 0.36f}}, 0.022f)}),
             Faint(colour), 0}};
}

Drawing Hoodie() {
    Drawing drawing{{Blob(Sides({{0, 0.90f}, {0.26f, 0.82f}, {0.34f, 0.56f}, {0.2f, 0.40f}, {0, 0.34f}})),
                     Dark(Mustard, 0.88f), 0.10f}};
    for (const Layer& layer : Sleeved(Mustard)) drawing.push_back(layer);
    drawing.push_back(
        {Blob(Sides({{0, 0.80f}, {0.17f, 0.74f}, {0.22f, 0.58f}, {0, 0.38f}})), Dark(Mustard, 0.62f), 0});
    drawing.push_back(
        {Ring(Blob(Sides({{0, 0.84f}, {0.21f, 0.76f}, {0.26f, 0.58f}, {0, 0.36f}})), 0.08f), Mustard, 0.04f});
    drawing.push_back(
        {Corners(Sides({{0.20f, -0.12f}, {0.32f, -0.44f}}), 0.03f), Dark(Mustard, 0.93f), 0.04f});
    drawing.push_back({Either({Stroke({{-0.10f, 0.38f}, {-0.11f, 0.10f}}, 0.035f),
                               Stroke({{0.10f, 0.38f}, {0.11f, 0.06f}}, 0.035f)}),
                       Cream, 0.015f});
    return drawing;
}

Drawing Sweater() {
    Drawing drawing = Sleeved(Cream);
    for (const float x : {-0.22f, 0.0f, 0.22f}) {
        std::vector<Vector2> cable;
        for (int i = 0; i < 9; ++i)
            cable.push_back({x + (i % 2 ? 0.05f : -0.05f), 0.36f - 0.11f * static_cast<float>(i)});
        drawing.push_back({Curve(cable, 0.035f), Dark(Cream, 0.86f), 0.015f});
    }
    drawing.push_back(
        {Within(Ring(Oval({0, 0.74f}, {0.22f, 0.18f}), 0.09f), Box({0, 0.5f}, {0.4f, 0.21f}, 0)),
         Dark(Cream, 0.92f), 0.04f});
    return drawing;
}

Drawing Tee() {
    const Shape whole = Without(Corners(Sides({{0.18f, 0.68f},
                                               {0.46f, 0.60f},
                                               {0.86f, 0.22f},
                                               {0.64f, 0.00f},
                                               {0.48f, 0.16f},
                                               {0.46f, -0.74f}}),
                                        0.04f),
                                Oval({0, 0.76f}, {0.22f, 0.20f}));
    return {{whole, Coral, 0.16f},
            {Within(Ring(Oval({0, 0.76f}, {0.24f, 0.22f}), 0.07f), whole), Dark(Coral, 0.9f), 0.03f},
            {Either({Curve({{0.49f, 0.16f}, {0.45f, 0.30f}, {0.47f, 0.46f}}, 0.022f),
                     Curve({{-0.49f, 0.16f}, {-0.45f, 0.30f}, {-0.47f, 0.46f}}, 0.022f)}),
             Faint(Coral), 0},
            {Disc({0, 0.02f}, 0.17f), Cream, 0},
            {Either({Curve({{-0.10f, -0.02f}, {-0.04f, 0.03f}, {0.02f, -0.02f}, {0.10f, 0.03f}}, 0.03f),
                     Disc({0.03f, 0.09f}, 0.035f)}),
             Coral, 0}};
}

Drawing Jacket(Colour colour) {
    Drawing drawing = Sleeved(colour);
    drawing.push_back({Corners(Sides({{0.13f, 0.62f}, {0.10f, -0.70f}}), 0.01f), Cream, 0.03f});
    for (const float side : {-1.0f, 1.0f}) {
        drawing.push_back(
            {Corners(
                 {{0.15f * side, 0.68f}, {0.36f * side, 0.60f}, {0.28f * side, 0.36f}, {0.11f * side, 0.26f}},
                 0.025f),
             Dark(colour, 0.86f), 0.04f});
        drawing.push_back({Stroke({{0.12f * side, 0.26f}, {0.11f * side, -0.70f}}, 0.03f), Gold, 0.015f});
        drawing.push_back(
            {Box({0.29f * side, -0.24f}, {0.11f, 0.025f}, 0.02f, 14 * side), Dark(colour, 0.7f), 0});
    }
    return drawing;
}
Drawing OliveJacket() { return Jacket(Olive); }
Drawing TealJacket() { return Jacket(Teal); }

// --- Below

Drawing Legs(Colour colour) {
    return {{Corners(Sides({{0, 0.78f},
                            {0.36f, 0.78f},
                            {0.46f, 0.24f},
                            {0.44f, -0.80f},
                            {0.13f, -0.80f},
                            {0.05f, 0.12f}}),
                     0.035f),
             colour, 0.13f},
            {Box({0, 0.73f}, {0.39f, 0.075f}, 0.03f), Dark(colour, 0.88f), 0.04f}};
}

Drawing Jeans() {
    Drawing drawing = Legs(Denim);
    constexpr Colour Thread{0.93f, 0.74f, 0.48f, 1};
    for (const float side : {-1.0f, 1.0f}) {
        drawing.push_back(
            {Curve({{0.20f * side, 0.64f}, {0.25f * side, 0.48f}, {0.41f * side, 0.42f}}, 0.022f), Thread,
             0});
        drawing.push_back(
            {Box({0.285f * side, -0.78f}, {0.19f, 0.055f}, 0.02f), {0.62f, 0.72f, 0.86f, 1}, 0.03f});
        drawing.push_back({Oval({0.27f * side, 0.02f}, {0.09f, 0.26f}), {0.70f, 0.80f, 0.93f, 0.35f}, 0});
    }
    drawing.push_back({Curve({{0.0f, 0.64f}, {0.0f, 0.30f}}, 0.022f), Thread, 0});
    drawing.push_back({Disc({0, 0.73f}, 0.035f), Gold, 0.02f});
    return drawing;
}

Drawing Trousers() {
    Drawing drawing = Legs(Khaki);
    for (const float side : {-1.0f, 1.0f}) {
        drawing.push_back({Stroke({{0.25f * side, 0.52f}, {0.28f * side, -0.80f}}, 0.018f), Faint(Khaki), 0});
        drawing.push_back({Stroke({{0.28f * side, 0.64f}, {0.40f * side, 0.40f}}, 0.022f), Faint(Khaki), 0});
    }
    drawing.push_back({Box({0, 0.73f}, {0.41f, 0.045f}, 0.02f), Brown, 0.03f});
    drawing.push_back({Ring(Box({0, 0.73f}, {0.07f, 0.055f}, 0.02f), 0.028f), Gold, 0.01f});
    return drawing;
}

Drawing PleatedSkirt(Colour colour, float wide, float high) {
    const float top = high / 2 + 0.02f, foot = -high / 2;
    const Shape whole = Corners(Sides({{0.32f, top}, {wide, foot}}), 0.04f);
    Drawing drawing{{whole, colour, 0.14f}};
    for (int i = -3; i <= 3; ++i) {
        const float share = static_cast<float>(i) / 3.6f;
        drawing.push_back(
            {Within(Stroke({{0.32f * share, top - 0.06f}, {wide * share, foot - 0.04f}}, 0.024f), whole),
             Faint(colour), 0});
    }
    drawing.push_back({Box({0, top}, {0.37f, 0.08f}, 0.03f), Dark(colour, 0.88f), 0.05f});
    return drawing;
}
Drawing Skirt() { return PleatedSkirt(Navy, 0.66f, 1.40f); }
Drawing ShortSkirt() { return PleatedSkirt(Berry, 0.78f, 0.90f); }

Drawing Shoe(Colour colour, Colour sole) {
    const Shape upper = Blob({{-0.84f, -0.22f},
                              {-0.84f, 0.26f},
                              {-0.62f, 0.50f},
                              {-0.26f, 0.46f},
                              {-0.10f, 0.22f},
                              {0.34f, 0.04f},
                              {0.78f, -0.08f},
                              {0.88f, -0.30f},
                              {0, -0.36f}});
    return {{Oval({-0.50f, 0.42f}, {0.27f, 0.11f}), Dark(colour, 0.6f), 0},
            {upper, colour, 0.16f},
            {Within(Disc({0.86f, -0.32f}, 0.34f), upper), Dark(sole, 0.97f), 0.05f},
            {Within(Either({Stroke({{-0.40f, 0.25f}, {-0.10f, 0.33f}}, 0.05f),
                            Stroke({{-0.28f, 0.12f}, {0.04f, 0.20f}}, 0.05f),
                            Stroke({{-0.12f, 0.01f}, {0.20f, 0.09f}}, 0.05f)}),
                    upper),
             sole, 0.025f},
            {Curve({{-0.72f, 0.06f}, {-0.40f, -0.16f}, {0.02f, -0.02f}}, 0.07f), Dark(colour, 0.78f), 0.03f},
            {Box({0.02f, -0.36f}, {0.90f, 0.11f}, 0.09f), sole, 0.07f},
            {Box({0.02f, -0.35f}, {0.86f, 0.018f}, 0.01f), Dark(colour, 0.85f), 0}};
}
Drawing Sneakers() { return Shoe(White, {0.80f, 0.84f, 0.90f, 1}); }
Drawing CanvasShoes() { return Shoe(Red, White); }

// --- On the head

Drawing Beanie() {
    const Shape dome =
        Within(Blob(Sides({{0, 0.56f}, {0.42f, 0.44f}, {0.64f, 0.02f}, {0.62f, -0.5f}, {0, -0.6f}})),
               Box({0, 0.2f}, {1, 0.5f}, 0));
    Drawing drawing{{Disc({0, 0.66f}, 0.20f), Cream, 0.12f}, {dome, Coral, 0.25f}};
    for (const float x : {-0.42f, -0.21f, 0.0f, 0.21f, 0.42f})
        drawing.push_back({Within(Curve({{x * 0.3f, 0.56f}, {x, 0.28f}, {x * 1.15f, -0.2f}}, 0.025f), dome),
                           Faint(Coral), 0});
    drawing.push_back({Box({0, -0.34f}, {0.74f, 0.19f}, 0.12f), Dark(Coral, 0.92f), 0.10f});
    for (int i = -4; i <= 4; ++i)
        drawing.push_back(
            {Box({0.145f * static_cast<float>(i), -0.34f}, {0.014f, 0.13f}, 0.01f), Faint(Coral), 0});
    return drawing;
}

Drawing BucketHat() {
    return {{Corners(Sides({{0.48f, 0.02f}, {0.88f, -0.42f}}), 0.06f), Khaki, 0.12f},
            {Curve({{-0.74f, -0.32f}, {0, -0.36f}, {0.74f, -0.32f}}, 0.02f), Faint(Khaki), 0},
            {Curve({{-0.64f, -0.20f}, {0, -0.24f}, {0.64f, -0.20f}}, 0.02f), Faint(Khaki), 0},
            {Corners(Sides({{0.38f, 0.52f}, {0.50f, -0.04f}}), 0.08f), Khaki, 0.16f},
            {Corners(Sides({{0.505f, 0.08f}, {0.535f, -0.06f}}), 0.03f), Navy, 0.04f}};
}

Drawing Glasses() {
    Drawing drawing;
    for (const float side : {-1.0f, 1.0f}) {
        drawing.push_back(
            {Curve({{0.80f * side, 0.08f}, {0.92f * side, 0.20f}, {0.90f * side, 0.42f}}, 0.06f), Brown,
             0.03f});
        drawing.push_back({Disc({0.46f * side, -0.02f}, 0.36f), {0.80f, 0.91f, 0.97f, 0.75f}, 0});
        drawing.push_back({Stroke({{0.34f * side - 0.06f, -0.06f}, {0.34f * side + 0.14f, 0.16f}}, 0.06f),
                           {1, 1, 1, 0.7f},
                           0});
        drawing.push_back({Ring(Disc({0.46f * side, -0.02f}, 0.36f), 0.085f), Brown, 0.04f});
    }
    drawing.push_back({Curve({{-0.13f, 0.04f}, {0, 0.12f}, {0.13f, 0.04f}}, 0.07f), Brown, 0.03f});
    return drawing;
}

Drawing Backpack() {
    return {
        {Ring(Oval({0, 0.70f}, {0.18f, 0.18f}), 0.08f), Brown, 0.04f},
        {Either({Box({-0.60f, -0.24f}, {0.14f, 0.32f}, 0.10f), Box({0.60f, -0.24f}, {0.14f, 0.32f}, 0.10f)}),
         Dark(Teal, 0.85f), 0.08f},
        {Box({0, -0.06f}, {0.58f, 0.76f}, 0.28f), Teal, 0.20f},
        {Curve({{-0.46f, 0.30f}, {0, 0.38f}, {0.46f, 0.30f}}, 0.028f), Faint(Teal), 0},
        {Box({0, -0.42f}, {0.42f, 0.28f}, 0.10f), Dark(Teal, 0.92f), 0.08f},
        {Corners(Sides({{0.42f, -0.14f}, {0.36f, -0.32f}}), 0.03f), Dark(Teal, 0.84f), 0.05f},
        {Either(
             {Box({-0.24f, -0.02f}, {0.045f, 0.34f}, 0.02f), Box({0.24f, -0.02f}, {0.045f, 0.34f}, 0.02f)}),
         Brown, 0.03f},
        {Either({Box({-0.24f, -0.34f}, {0.06f, 0.05f}, 0.02f), Box({0.24f, -0.34f}, {0.06f, 0.05f}, 0.02f)}),
         Gold, 0.03f}};
}

/// A head with hair behind and in front of it.
Drawing Hair(std::vector<Layer> behind, std::vector<Layer> front) {
    Drawing drawing = std::move(behind);
    drawing.push_back({Box({0, -0.52f}, {0.14f, 0.24f}, 0.08f), Dark(Skin, 0.9f), 0.05f});
    drawing.push_back(
        {Either({Disc({-0.43f, -0.04f}, 0.09f), Disc({0.43f, -0.04f}, 0.09f)}), Dark(Skin, 0.95f), 0.04f});
    drawing.push_back({Blob(Sides({{0, 0.48f}, {0.34f, 0.36f}, {0.43f, 0.0f}, {0.30f, -0.34f}, {0, -0.50f}})),
                       Skin, 0.14f});
    for (Layer& layer : front) drawing.push_back(std::move(layer));
    return drawing;
}

Drawing Bob() {
    const Shape back = Blob(
        Sides({{0, 0.74f}, {0.46f, 0.60f}, {0.66f, 0.10f}, {0.62f, -0.42f}, {0.40f, -0.50f}, {0, -0.30f}}));
    return Hair(
        {{back, Dark(Brown), 0.14f}},
        {{Blob({{-0.58f, -0.34f},
                {-0.62f, 0.12f},
                {-0.44f, 0.56f},
                {0.0f, 0.72f},
                {0.44f, 0.56f},
                {0.62f, 0.12f},
                {0.58f, -0.34f},
                {0.42f, -0.30f},
                {0.40f, 0.08f},
                {0.20f, 0.30f},
                {-0.10f, 0.26f},
                {-0.34f, 0.14f},
                {-0.42f, -0.30f}}),
          Brown, 0.12f},
         {Curve({{0.08f, 0.62f}, {0.34f, 0.44f}, {0.50f, 0.10f}}, 0.03f), {0.72f, 0.50f, 0.36f, 0.6f}, 0}});
}

Drawing LongHair() {
    const Shape back = Blob(Sides({{0, 0.74f},
                                   {0.46f, 0.60f},
                                   {0.62f, 0.10f},
                                   {0.66f, -0.50f},
                                   {0.60f, -0.88f},
                                   {0.30f, -0.84f},
                                   {0, -0.80f}}));
    return Hair({{back, Dark(Black), 0.14f}},
                {{Blob({{-0.62f, -0.80f},
                        {-0.60f, -0.10f},
                        {-0.50f, 0.48f},
                        {0.0f, 0.72f},
                        {0.50f, 0.48f},
                        {0.60f, -0.10f},
                        {0.62f, -0.80f},
                        {0.42f, -0.70f},
                        {0.42f, -0.06f},
                        {0.28f, 0.26f},
                        {0.02f, 0.44f},
                        {-0.28f, 0.26f},
                        {-0.42f, -0.06f},
                        {-0.42f, -0.70f}}),
                  Black, 0.10f},
                 {Curve({{0.10f, 0.62f}, {0.38f, 0.40f}, {0.51f, 0.0f}, {0.54f, -0.50f}}, 0.03f),
                  {0.52f, 0.48f, 0.58f, 0.6f},
                  0}});
}

Drawing Ponytail() {
    return Hair(
        {{Blob({{0.20f, 0.66f},
                {0.56f, 0.78f},
                {0.84f, 0.46f},
                {0.84f, -0.10f},
                {0.70f, -0.56f},
                {0.58f, -0.10f},
                {0.50f, 0.30f}}),
          Dark(Chestnut, 0.92f), 0.12f},
         {Box({0.40f, 0.58f}, {0.08f, 0.12f}, 0.05f, -40), Coral, 0.05f}},
        {{Blob({{-0.48f, -0.06f},
                {-0.50f, 0.34f},
                {-0.26f, 0.64f},
                {0.10f, 0.70f},
                {0.40f, 0.54f},
                {0.50f, 0.26f},
                {0.48f, -0.06f},
                {0.38f, 0.18f},
                {0.12f, 0.34f},
                {-0.20f, 0.32f},
                {-0.38f, 0.16f}}),
          Chestnut, 0.12f},
         {Curve({{-0.20f, 0.50f}, {0.08f, 0.58f}, {0.36f, 0.48f}}, 0.03f), {0.82f, 0.54f, 0.38f, 0.6f}, 0}});
}

Drawing Curls() {
    std::vector<Shape> back, front;
    for (const Vector2 at : {Vector2{0.52f, -0.16f}, {0.58f, 0.12f}, {0.50f, 0.40f}, {0.28f, 0.60f}}) {
        back.push_back(Disc(at, 0.20f));
        back.push_back(Disc({-at.x, at.y}, 0.20f));
    }
    back.push_back(Disc({0, 0.62f}, 0.24f));
    back.push_back(Disc({0, 0.30f}, 0.44f));
    for (const Vector2 at :
         {Vector2{-0.36f, 0.34f}, {-0.18f, 0.46f}, {0.02f, 0.42f}, {0.20f, 0.48f}, {0.36f, 0.34f}})
        front.push_back(Disc(at, 0.14f));
    Drawing drawing = Hair({{Either(back), Dark(Brown, 0.9f), 0.10f}}, {{Either(front), Brown, 0.08f}});
    for (const Vector2 at : {Vector2{-0.40f, 0.52f},
                             {-0.10f, 0.70f},
                             {0.24f, 0.66f},
                             {0.50f, 0.38f},
                             {-0.58f, 0.16f},
                             {0.58f, 0.04f}})
        drawing.push_back(
            {Within(Ring(Disc(at, 0.09f), 0.025f), Box(at + Vector2{0.06f, 0.06f}, {0.09f, 0.09f}, 0)),
             {0.72f, 0.50f, 0.36f, 0.7f},
             0});
    return drawing;
}

Drawing Quiff() {
    return Hair(
        {},
        {{Blob({{-0.46f, 0.02f},
                {-0.50f, 0.34f},
                {-0.40f, 0.62f},
                {-0.08f, 0.78f},
                {0.32f, 0.84f},
                {0.54f, 0.66f},
                {0.48f, 0.36f},
                {0.46f, 0.02f},
                {0.38f, 0.24f},
                {0.20f, 0.36f},
                {-0.16f, 0.38f},
                {-0.36f, 0.26f}}),
          Brown, 0.14f},
         {Curve({{-0.34f, 0.46f}, {0.0f, 0.66f}, {0.38f, 0.70f}}, 0.035f), {0.72f, 0.50f, 0.36f, 0.6f}, 0},
         {Curve({{-0.28f, 0.36f}, {0.04f, 0.50f}, {0.40f, 0.52f}}, 0.025f), Faint(Brown), 0}});
}

Drawing Crop() {
    return Hair(
        {},
        {{Blob({{-0.46f, 0.04f},
                {-0.50f, 0.32f},
                {-0.32f, 0.56f},
                {0.0f, 0.64f},
                {0.32f, 0.56f},
                {0.50f, 0.32f},
                {0.46f, 0.04f},
                {0.37f, 0.26f},
                {0.0f, 0.31f},
                {-0.37f, 0.26f}}),
          Black, 0.12f},
         {Curve({{0.04f, 0.54f}, {0.24f, 0.48f}, {0.38f, 0.34f}}, 0.03f), {0.52f, 0.48f, 0.58f, 0.6f}, 0}});
}

}  // namespace

const std::vector<Sketch>& Wardrobe() {
    static const std::vector<Sketch> sketches{{"icon_hair_bob", Bob},
                                              {"icon_hair_long", LongHair},
                                              {"icon_hair_ponytail", Ponytail},
                                              {"icon_hair_curls", Curls},
                                              {"icon_hair_quiff", Quiff},
                                              {"icon_hair_crop", Crop},
                                              {"icon_beanie", Beanie},
                                              {"icon_bucket_hat", BucketHat},
                                              {"icon_hoodie", Hoodie},
                                              {"icon_sweater", Sweater},
                                              {"icon_tee", Tee},
                                              {"icon_jacket", OliveJacket},
                                              {"icon_jacket_teal", TealJacket},
                                              {"icon_jeans", Jeans},
                                              {"icon_trousers", Trousers},
                                              {"icon_skirt", Skirt},
                                              {"icon_short_skirt", ShortSkirt},
                                              {"icon_sneakers", Sneakers},
                                              {"icon_canvas_shoes", CanvasShoes},
                                              {"icon_round_glasses", Glasses},
                                              {"icon_backpack", Backpack}};
    return sketches;
}

}  // namespace content
