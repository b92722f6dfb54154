#include "content/generators/icons/Painter.h"

namespace content {

namespace {

constexpr Colour Paper{0.99f, 0.96f, 0.90f, 1}, Cream{0.98f, 0.90f, 0.76f, 1}, Gold{0.98f, 0.76f, 0.33f, 1},
    Red{0.90f, 0.32f, 0.26f, 1}, DarkRed{0.70f, 0.20f, 0.18f, 1}, Coral{0.96f, 0.52f, 0.42f, 1},
    Oak{0.80f, 0.56f, 0.35f, 1}, Walnut{0.52f, 0.33f, 0.23f, 1}, Leaf{0.42f, 0.66f, 0.38f, 1},
    DarkLeaf{0.28f, 0.50f, 0.33f, 1}, Teal{0.27f, 0.62f, 0.62f, 1}, Sky{0.55f, 0.76f, 0.92f, 1},
    Iron{0.27f, 0.29f, 0.36f, 1}, Violet{0.55f, 0.44f, 0.78f, 1}, Rose{0.95f, 0.62f, 0.68f, 1};

Colour WithOpacity(Colour colour, float opacity) { return {colour.r, colour.g, colour.b, opacity}; }

/// Returns a heart. `at`: its middle; `size`: about half of its width.
Shape Heart(Vector2 at, float size) {
    return Blob({at + Vector2{0, 0.45f} * size, at + Vector2{0.5f, 0.80f} * size,
                 at + Vector2{0.95f, 0.35f} * size, at + Vector2{0.55f, -0.35f} * size,
                 at + Vector2{0, -0.85f} * size, at + Vector2{-0.55f, -0.35f} * size,
                 at + Vector2{-0.95f, 0.35f} * size, at + Vector2{-0.5f, 0.80f} * size});
}

/// Adds a flower with five petals. `at`: its middle; `size`: about its radius.
void AddFlower(Drawing& drawing, Vector2 at, float size, Colour colour) {
    std::vector<Shape> petals;
    for (const Vector2 direction :
         {Vector2{0, 1}, {0.95f, 0.31f}, {0.59f, -0.81f}, {-0.59f, -0.81f}, {-0.95f, 0.31f}})
        petals.push_back(Disc(at + direction * (size * 0.62f), size * 0.46f));
    drawing.push_back({Union(petals), colour, Bevel(0.06f)});
    drawing.push_back({Disc(at, size * 0.32f), Gold, Bevel(0.05f)});
}

// --- Things to carry

Drawing Lantern() {
    const Shape belly =
        Blob(SymmetricOutline({{0, 0.50f}, {0.42f, 0.44f}, {0.68f, 0.06f}, {0.42f, -0.32f}, {0, -0.38f}}));
    Drawing drawing{
        // The cord.
        {Curve({{0, 0.94f}, {0.02f, 0.76f}, {0, 0.56f}}, 0.05f), Walnut},

        // The tassel.
        {Stroke({{0, -0.40f}, {0, -0.62f}}, 0.05f), Gold},
        {Polygon({{-0.07f, -0.62f}, {0.07f, -0.62f}, {0.10f, -0.92f}, {-0.10f, -0.92f}}, 0.02f), Coral},

        // The paper, and the light behind it.
        {belly, Red, Bevel(0.35f)},
        {Intersection(Oval({0, 0.04f}, {0.40f, 0.36f}), belly), {1, 0.74f, 0.36f, 0.55f}, Flat}};

    // The ribs of the paper. The middle one is drawn twice, which makes it darker.
    for (const float x : {0.0f, 0.24f, 0.48f}) {
        for (const float side : {-1.0f, 1.0f})
            drawing.push_back(
                {Intersection(
                     Curve({{x * side * 0.55f, 0.50f}, {x * side * 1.25f, 0.06f}, {x * side * 0.55f, -0.38f}},
                           0.022f),
                     belly),
                 WithOpacity(DarkRed, 0.6f), Flat});
    }

    // The rings at its top and bottom.
    drawing.push_back({RoundedRectangle({0, 0.52f}, {0.27f, 0.07f}, 0.03f), Gold, Bevel(0.05f)});
    drawing.push_back({RoundedRectangle({0, -0.37f}, {0.24f, 0.06f}, 0.03f), Gold, Bevel(0.05f)});
    return drawing;
}

Drawing Umbrella() {
    // The lower edge has four arches.
    const Shape dome = Difference(
        Blob(SymmetricOutline(
            {{0, 0.72f}, {0.46f, 0.58f}, {0.80f, 0.22f}, {0.88f, -0.02f}, {0.4f, -0.08f}, {0, -0.08f}})),
        Union({Disc({-0.60f, -0.14f}, 0.22f), Disc({-0.20f, -0.16f}, 0.22f), Disc({0.20f, -0.16f}, 0.22f),
               Disc({0.60f, -0.14f}, 0.22f)}));
    Drawing drawing{// The stick, the handle and the dome.
                    {Stroke({{0, 0.84f}, {0, -0.70f}}, 0.06f), Oak},
                    {Curve({{0, -0.66f}, {0.04f, -0.84f}, {0.17f, -0.86f}, {0.22f, -0.74f}}, 0.07f), Walnut},
                    {dome, Teal, Bevel(0.25f)}};

    // The ribs, and the flowers that are printed on the cloth.
    for (const float x : {-0.40f, 0.0f, 0.40f})
        drawing.push_back({Intersection(Curve({{0, 0.72f}, {x * 0.8f, 0.40f}, {x, -0.04f}}, 0.022f), dome),
                           WithOpacity(Paper, 0.7f), Flat});
    for (const Vector2 at : {Vector2{-0.50f, 0.24f}, {0.20f, 0.42f}, {0.56f, 0.16f}})
        AddFlower(drawing, at, 0.11f, Rose);
    return drawing;
}

/// Draws the steam above a hot drink. `height`: where it begins.
Drawing Steam(float height) {
    Drawing drawing;
    for (const float x : {-0.22f, 0.0f, 0.22f})
        drawing.push_back({Curve({{x, height},
                                  {x + 0.07f, height + 0.12f},
                                  {x - 0.05f, height + 0.25f},
                                  {x + 0.03f, height + 0.38f}},
                                 0.055f),
                           {0.80f, 0.84f, 0.92f, 0.85f},
                           Bevel(0.03f)});
    return drawing;
}

Drawing Tea() {
    Drawing drawing = Steam(0.42f);
    drawing.insert(
        drawing.end(),
        {// The saucer, the handle and the cup.
         {Oval({0, -0.66f}, {0.84f, 0.16f}), {0.56f, 0.74f, 0.74f, 1}, Bevel(0.08f)},
         {EdgeLine(Oval({0.60f, -0.04f}, {0.20f, 0.22f}), 0.09f), Paper, Bevel(0.05f)},
         {Blob(SymmetricOutline({{0, 0.26f}, {0.60f, 0.26f}, {0.58f, -0.10f}, {0.36f, -0.52f}, {0, -0.62f}})),
          Paper, Bevel(0.22f)},

         // The rim, the tea, and a painted line.
         {Oval({0, 0.24f}, {0.60f, 0.13f}), {0.93f, 0.90f, 0.86f, 1}, Bevel(0.03f)},
         {Oval({0, 0.21f}, {0.51f, 0.09f}), {0.82f, 0.52f, 0.22f, 1}, Flat},
         {Curve({{-0.36f, -0.10f}, {-0.12f, -0.22f}, {0.12f, -0.10f}, {0.34f, -0.20f}}, 0.05f), Teal, Flat}});
    return drawing;
}

Drawing Coffee() {
    Drawing drawing{// The cup, its sleeve and its lid.
                    {Polygon({{-0.44f, 0.40f}, {0.44f, 0.40f}, {0.32f, -0.82f}, {-0.32f, -0.82f}}, 0.04f),
                     Paper, Bevel(0.2f)},
                    {Polygon({{-0.44f, 0.10f}, {0.44f, 0.10f}, {0.37f, -0.46f}, {-0.37f, -0.46f}}, 0.025f),
                     Oak, Bevel(0.2f)},
                    {RoundedRectangle({0, 0.48f}, {0.54f, 0.09f}, 0.05f), Walnut, Bevel(0.06f)},
                    {RoundedRectangle({0, 0.62f}, {0.43f, 0.09f}, 0.06f), Walnut, Bevel(0.08f)},

                    // The coffee bean on the sleeve, with its crease.
                    {Oval({0, -0.18f}, {0.13f, 0.18f}), Cream, Bevel(0.04f)},
                    {Curve({{0.03f, -0.02f}, {-0.04f, -0.14f}, {0.04f, -0.22f}, {-0.03f, -0.34f}}, 0.035f),
                     Walnut, Flat}};
    return drawing;
}

Drawing Bread() {
    const Shape loaf = Blob({{-0.86f, -0.20f},
                             {-0.62f, 0.28f},
                             {0, 0.46f},
                             {0.62f, 0.28f},
                             {0.86f, -0.20f},
                             {0.56f, -0.44f},
                             {0, -0.48f},
                             {-0.56f, -0.44f}});
    Drawing drawing{{loaf, {0.88f, 0.60f, 0.30f, 1}, Bevel(0.35f)}};

    // The cuts in the crust.
    for (const float x : {-0.44f, 0.0f, 0.44f})
        drawing.push_back(
            {Intersection(Curve({{x - 0.14f, -0.10f}, {x, 0.08f}, {x + 0.06f, 0.32f}}, 0.13f), loaf),
             {0.99f, 0.86f, 0.62f, 1},
             Bevel(0.05f)});
    return drawing;
}

Drawing Noodles() {
    Drawing drawing{
        // Chopsticks, which lean on the bowl.
        {Stroke({{0.10f, 0.10f}, {0.74f, 0.86f}}, 0.06f), Walnut, Bevel(0.03f)},
        {Stroke({{0.26f, 0.06f}, {0.90f, 0.74f}}, 0.06f), Walnut, Bevel(0.03f)},

        // The bowl, its foot, its rim and the soup.
        {Blob(SymmetricOutline({{0, 0.12f}, {0.84f, 0.12f}, {0.74f, -0.30f}, {0.40f, -0.66f}, {0, -0.72f}})),
         Red, Bevel(0.28f)},
        {RoundedRectangle({0, -0.74f}, {0.34f, 0.07f}, 0.03f), DarkRed, Bevel(0.05f)},
        {Oval({0, 0.12f}, {0.84f, 0.24f}), Paper, Bevel(0.05f)},
        {Oval({0, 0.09f}, {0.74f, 0.18f}), {0.92f, 0.62f, 0.30f, 1}, Flat}};

    // The noodles, which end at the edge of the soup.
    const Shape soup = Oval({0, 0.10f}, {0.70f, 0.16f});
    for (const float y : {0.0f, 0.07f, 0.14f, 0.21f})
        drawing.push_back(
            {Intersection(
                 Curve({{-0.70f, y}, {-0.35f, y + 0.05f}, {0, y - 0.02f}, {0.35f, y + 0.05f}}, 0.035f), soup),
             Cream, Bevel(0.02f)});

    // Half an egg.
    drawing.push_back({Oval({0.34f, 0.10f}, {0.22f, 0.10f}), Paper, Bevel(0.03f)});
    drawing.push_back({Oval({0.34f, 0.10f}, {0.10f, 0.05f}), Gold, Bevel(0.02f)});

    // Rings of spring onion.
    for (const Vector2 at : {Vector2{-0.36f, 0.14f}, {-0.16f, 0.05f}, {-0.48f, 0.04f}})
        drawing.push_back({EdgeLine(Oval(at, {0.055f, 0.03f}), 0.025f), Leaf, Flat});
    return drawing;
}

Drawing Bouquet() {
    Drawing drawing;

    // Leaves behind the flowers.
    for (const auto& [from, to] : {std::pair<Vector2, Vector2>{{-0.1f, -0.1f}, {-0.62f, 0.34f}},
                                   {{0.1f, -0.1f}, {0.62f, 0.34f}},
                                   {{0, 0}, {0.02f, 0.78f}}})
        drawing.push_back(
            {Curve({from, (from + to) * 0.5f + Vector2{0, 0.06f}, to}, 0.16f), DarkLeaf, Bevel(0.06f)});
    AddFlower(drawing, {-0.34f, 0.26f}, 0.31f, Coral);
    AddFlower(drawing, {0.36f, 0.24f}, 0.31f, Violet);
    AddFlower(drawing, {0.0f, 0.56f}, 0.30f, Rose);

    // The paper around the stems, with one side in the shade.
    drawing.push_back(
        {Polygon({{-0.50f, 0.06f}, {0, -0.10f}, {0.50f, 0.06f}, {0.12f, -0.86f}, {-0.12f, -0.86f}}, 0.03f),
         Cream, Bevel(0.12f)});
    drawing.push_back(
        {Polygon({{0.50f, 0.06f}, {0.12f, -0.86f}, {-0.08f, -0.86f}}, 0.02f), WithOpacity(Oak, 0.35f), Flat});

    // The ribbon.
    drawing.push_back({RoundedRectangle({0, -0.44f}, {0.27f, 0.05f}, 0.03f), Red, Bevel(0.04f)});
    drawing.push_back({Union({Oval({-0.13f, -0.38f}, {0.12f, 0.08f}), Oval({0.13f, -0.38f}, {0.12f, 0.08f})}),
                       Red, Bevel(0.05f)});
    return drawing;
}

Drawing Postcard() {
    constexpr float Turn = 8;
    const Shape card = RoundedRectangle({}, {0.86f, 0.58f}, 0.05f, Turn);
    const Shape picture = RoundedRectangle({-0.42f, -0.06f}, {0.38f, 0.46f}, 0.03f, Turn);
    return {
        {card, Paper, Bevel(0.05f)},

        // The picture: sky, sun and hills.
        {Intersection(picture, card), Sky, Flat},
        {Disc({-0.28f, 0.14f}, 0.11f), Gold, Flat},
        {Intersection(
             Blob({{-0.84f, -0.44f}, {-0.60f, -0.10f}, {-0.36f, -0.24f}, {-0.12f, -0.06f}, {0.0f, -0.60f}}),
             picture),
         Teal, Flat},

        // The stamp.
        {RoundedRectangle({0.54f, 0.36f}, {0.15f, 0.18f}, 0.01f, Turn), Coral, Bevel(0.03f)},
        {Disc({0.54f, 0.36f}, 0.07f), Paper, Flat},

        // The address.
        {RoundedRectangle({0.42f, 0.00f}, {0.30f, 0.022f}, 0.02f, Turn), WithOpacity(Iron, 0.45f), Flat},
        {RoundedRectangle({0.45f, -0.14f}, {0.30f, 0.022f}, 0.02f, Turn), WithOpacity(Iron, 0.45f), Flat},
        {RoundedRectangle({0.38f, -0.30f}, {0.20f, 0.022f}, 0.02f, Turn), WithOpacity(Iron, 0.45f), Flat}};
}

Drawing ColouredPaper() {
    return {// Four sheets, turned like a fan.
            {RoundedRectangle({-0.12f, 0.06f}, {0.60f, 0.60f}, 0.03f, /*turn=*/24), Violet, Bevel(0.05f)},
            {RoundedRectangle({-0.04f, 0.02f}, {0.60f, 0.60f}, 0.03f, /*turn=*/12), Sky, Bevel(0.05f)},
            {RoundedRectangle({0.04f, -0.04f}, {0.60f, 0.60f}, 0.03f, /*turn=*/0), Gold, Bevel(0.05f)},
            {RoundedRectangle({0.10f, -0.10f}, {0.60f, 0.60f}, 0.03f, /*turn=*/-12), Coral, Bevel(0.05f)},

            // The folded corner of the front sheet, which shows its lighter back.
            {Polygon({{0.14f, -0.68f}, {0.56f, -0.58f}, {0.28f, -0.28f}}, 0.01f),
             {1, 0.78f, 0.68f, 1},
             Bevel(0.03f)}};
}

Drawing Bamboo() {
    Drawing drawing;
    for (const auto& [x, turn] : {std::pair<float, float>{-0.22f, 9}, {0.22f, -9}, {0, 0}}) {
        drawing.push_back({RoundedRectangle({x, 0}, {0.11f, 0.86f}, 0.05f, turn),
                           x == 0 ? Leaf : Colour{0.55f, 0.72f, 0.40f, 1}, Bevel(0.11f)});

        // The joints of the cane, along its tilted axis. 0.0175 is a degree in radians.
        for (const float y : {-0.50f, 0.06f, 0.56f})
            drawing.push_back({RoundedRectangle({x - y * turn * 0.0175f, y}, {0.12f, 0.028f}, 0.02f, turn),
                               DarkLeaf, Bevel(0.02f)});
    }

    // The band around the canes.
    drawing.push_back({RoundedRectangle({0, -0.20f}, {0.40f, 0.075f}, 0.03f), Oak, Bevel(0.05f)});
    return drawing;
}

Drawing Seeds() {
    Drawing drawing{
        // The bag and its upper edge.
        {RoundedRectangle({}, {0.56f, 0.80f}, 0.05f, /*turn=*/-6), Cream, Bevel(0.07f)},
        {RoundedRectangle({0.07f, 0.64f}, {0.56f, 0.15f}, 0.04f, /*turn=*/-6), Leaf, Bevel(0.05f)},

        // The stem and the leaves of the flower that is printed on the bag.
        {Curve({{0, -0.44f}, {0.02f, -0.20f}, {0, 0.10f}}, 0.06f), DarkLeaf, Flat},
        {Union({Oval({-0.15f, -0.22f}, {0.15f, 0.07f}), Oval({0.17f, -0.12f}, {0.15f, 0.07f})}), Leaf,
         Bevel(0.03f)}};
    AddFlower(drawing, {0, 0.20f}, 0.26f, Coral);
    return drawing;
}

Drawing Ticket() {
    // There is a notch in the edge at each end of the perforation.
    const Shape notches = Union({Disc({0.27f, 0.56f}, 0.12f), Disc({0.49f, -0.44f}, 0.12f)});
    const Shape ticket = Difference(RoundedRectangle({}, {0.88f, 0.50f}, 0.09f, /*turn=*/12), notches);
    Drawing drawing{{ticket, Violet, Bevel(0.10f)}};

    // The perforation, which is tilted like the ticket: 0.21 is the tangent of 12 degrees.
    for (const float y : {-0.24f, -0.07f, 0.10f, 0.27f})
        drawing.push_back(
            {RoundedRectangle({0.39f - y * 0.21f, y + 0.06f}, {0.022f, 0.045f}, 0.02f, /*turn=*/12),
             WithOpacity(Paper, 0.85f), Flat});
    // A note of music.
    drawing.push_back(
        {Union({Oval({-0.42f, -0.26f}, {0.12f, 0.09f}), Oval({-0.06f, -0.16f}, {0.12f, 0.09f}),
                Stroke({{-0.32f, -0.26f}, {-0.36f, 0.18f}, {0.00f, 0.26f}, {0.04f, -0.16f}}, 0.055f),
                Stroke({{-0.35f, 0.12f}, {0.01f, 0.20f}}, 0.10f)}),
         Paper, Flat});
    return drawing;
}

Drawing Coupon() {
    // There is a notch in the edge at each end of the perforation.
    const Shape notches = Union({Disc({0.47f, 0.47f}, 0.11f), Disc({0.24f, -0.62f}, 0.11f)});
    const Shape coupon = Difference(RoundedRectangle({}, {0.84f, 0.56f}, 0.13f, /*turn=*/-12), notches);
    Drawing drawing{{coupon, Coral, Bevel(0.12f)}};

    // The perforation, which is tilted like the coupon: 0.21 is the tangent of 12 degrees.
    for (const float y : {-0.34f, -0.14f, 0.06f, 0.26f})
        drawing.push_back(
            {RoundedRectangle({0.36f + y * 0.21f, y - 0.07f}, {0.025f, 0.05f}, 0.025f, /*turn=*/-12),
             WithOpacity(Paper, 0.85f), Flat});
    // A percent sign.
    drawing.push_back({Union({EdgeLine(Disc({-0.40f, 0.24f}, 0.095f), 0.076f),
                              EdgeLine(Disc({-0.10f, -0.12f}, 0.095f), 0.076f),
                              RoundedRectangle({-0.25f, 0.06f}, {0.04f, 0.34f}, 0.04f, /*turn=*/-47)}),
                       Paper, Flat});
    return drawing;
}

Drawing Coin() {
    return {{Disc({}, 0.86f), {0.90f, 0.62f, 0.22f, 1}, Bevel(0.12f)},
            {Disc({}, 0.70f), Gold, Bevel(0.08f)},
            // A fountain, after which the coin is named.
            {Union({Oval({0, -0.32f}, {0.42f, 0.10f}), RoundedRectangle({0, -0.12f}, {0.05f, 0.24f}, 0.03f),
                    Oval({0, 0.04f}, {0.24f, 0.065f}),
                    Curve({{0, 0.12f}, {0.10f, 0.40f}, {0.24f, 0.18f}}, 0.045f),
                    Curve({{0, 0.12f}, {-0.10f, 0.40f}, {-0.24f, 0.18f}}, 0.045f)}),
             {0.84f, 0.52f, 0.16f, 1},
             Bevel(0.03f)}};
}

Drawing Painting() {
    const Shape view = RoundedRectangle({}, {0.66f, 0.48f}, 0.01f);
    return {// The frame.
            {RoundedRectangle({}, {0.86f, 0.68f}, 0.05f), Oak, Bevel(0.08f)},
            {RoundedRectangle({}, {0.72f, 0.54f}, 0.02f), Walnut, Bevel(0.03f)},

            // Sky and sun.
            {view, {0.99f, 0.80f, 0.62f, 1}, Flat},
            {Intersection(Disc({0.18f, 0.02f}, 0.20f), view), {1, 0.58f, 0.36f, 1}, Flat},

            // Hills, a lake, and the reflection of the sun.
            {Intersection(Blob({{-0.9f, -0.3f},
                                {-0.44f, 0.14f},
                                {-0.06f, -0.10f},
                                {0.38f, 0.10f},
                                {0.9f, -0.16f},
                                {0.8f, -0.7f},
                                {-0.8f, -0.7f}}),
                          view),
             Violet, Flat},
            {Intersection(RoundedRectangle({0, -0.38f}, {0.8f, 0.16f}, 0.01f), view), Teal, Flat},
            {Intersection(Union({RoundedRectangle({0.20f, -0.30f}, {0.14f, 0.014f}, 0.01f),
                                 RoundedRectangle({0.16f, -0.38f}, {0.09f, 0.014f}, 0.01f)}),
                          view),
             Gold, Flat}};
}

Drawing Easel() {
    return {// The legs.
            {Stroke({{-0.16f, 0.74f}, {-0.62f, -0.88f}}, 0.08f), Walnut, Bevel(0.04f)},
            {Stroke({{0.16f, 0.74f}, {0.62f, -0.88f}}, 0.08f), Walnut, Bevel(0.04f)},
            {Stroke({{0, 0.90f}, {0, -0.70f}}, 0.08f), Oak, Bevel(0.04f)},

            // The canvas, with sun and hills.
            {RoundedRectangle({0, 0.14f}, {0.62f, 0.46f}, 0.03f), Paper, Bevel(0.06f)},
            {Disc({0.24f, 0.32f}, 0.13f), Gold, Bevel(0.04f)},
            {Curve({{-0.44f, 0.00f}, {-0.20f, 0.14f}, {0.06f, -0.02f}, {0.42f, 0.10f}}, 0.11f), Teal,
             Bevel(0.03f)},

            // The ledge.
            {RoundedRectangle({0, -0.37f}, {0.72f, 0.05f}, 0.03f), Oak, Bevel(0.04f)}};
}

Drawing Smile() {
    return {{Disc({}, 0.84f), {1, 0.82f, 0.36f, 1}, Bevel(0.40f)},

            // Eyes and cheeks.
            {Union({Oval({-0.28f, 0.16f}, {0.09f, 0.14f}), Oval({0.28f, 0.16f}, {0.09f, 0.14f})}), Walnut,
             Bevel(0.03f)},
            {Union({Disc({-0.52f, -0.12f}, 0.12f), Disc({0.52f, -0.12f}, 0.12f)}), WithOpacity(Coral, 0.55f),
             Flat},

            // The open mouth, a disc without its upper half, and the tongue.
            {Difference(
                 Intersection(Disc({0, -0.12f}, 0.40f), RoundedRectangle({0, -0.42f}, {0.6f, 0.30f}, 0.05f)),
                 RoundedRectangle({0, 0.5f}, {1, 0.5f}, 0)),
             DarkRed, Bevel(0.04f)},
            {Intersection(Oval({0, -0.50f}, {0.24f, 0.14f}), Disc({0, -0.12f}, 0.38f)), Coral, Flat}};
}

// --- Parts of the face and the body, for the avatar editor

constexpr Colour Skin{0.98f, 0.80f, 0.66f, 1}, Tan{0.86f, 0.62f, 0.44f, 1}, Brown{0.58f, 0.37f, 0.26f, 1};

/// Draws a head without hair, because this icon stands for the shape of the face.
Drawing Face() {
    const Shape ear = Oval({0.66f, 0.02f}, {0.15f, 0.22f});
    return {
        // Ears and face.
        {Union({ear, Mirror(ear)}), Tan, Bevel(0.08f)},
        {Blob(SymmetricOutline({{0, 0.92f}, {0.50f, 0.72f}, {0.66f, 0.16f}, {0.50f, -0.48f}, {0, -0.90f}})),
         Skin, Bevel(0.30f)},

        // Eyes and mouth.
        {Union({Oval({-0.27f, 0.06f}, {0.07f, 0.11f}), Oval({0.27f, 0.06f}, {0.07f, 0.11f})}), Walnut, Flat},
        {Curve({{-0.20f, -0.42f}, {0, -0.50f}, {0.20f, -0.42f}}, 0.07f), DarkRed, Flat}};
}

Drawing NoseAndMouth() {
    return {
        // The nose and the nostrils.
        {Blob(SymmetricOutline(
             {{0, 0.94f}, {0.12f, 0.70f}, {0.20f, 0.26f}, {0.42f, 0.06f}, {0.30f, -0.12f}, {0, -0.16f}})),
         Skin, Bevel(0.22f)},
        {Union({Oval({-0.17f, -0.05f}, {0.08f, 0.05f}), Oval({0.17f, -0.05f}, {0.08f, 0.05f})}), Brown, Flat},

        // The lips and the line between them.
        {Blob(
             SymmetricOutline({{0, -0.40f}, {0.20f, -0.34f}, {0.62f, -0.56f}, {0.26f, -0.84f}, {0, -0.88f}})),
         {0.86f, 0.40f, 0.42f, 1},
         Bevel(0.16f)},
        {Curve({{-0.54f, -0.56f}, {0, -0.60f}, {0.54f, -0.56f}}, 0.05f), DarkRed, Flat}};
}

/// Draws only the iris of an eye, because this icon stands for the colour of the eyes.
Drawing Iris() {
    return {// The iris, with a dark edge, and lighter at the bottom.
            {Disc({}, 0.84f), {0.25f, 0.44f, 0.64f, 1}, Bevel(0.20f)},
            {Disc({}, 0.68f), {0.36f, 0.62f, 0.82f, 1}, Flat},
            {Oval({0, -0.30f}, {0.46f, 0.30f}), {0.62f, 0.82f, 0.94f, 0.8f}, Flat},

            // The pupil and a highlight.
            {Disc({}, 0.36f), {0.10f, 0.11f, 0.16f, 1}, Flat},
            {Disc({0.28f, 0.30f}, 0.15f), {1, 1, 1, 1}, Flat}};
}

/// Draws a whole person, because this icon stands for the avatar's build.
Drawing Stature() {
    return {
        // Head and arms.
        {Disc({0, 0.72f}, 0.21f), Skin, Bevel(0.14f)},
        {Union({Curve({{-0.30f, 0.32f}, {-0.44f, 0.02f}, {-0.42f, -0.26f}}, 0.15f),
                Curve({{0.30f, 0.32f}, {0.44f, 0.02f}, {0.42f, -0.26f}}, 0.15f)}),
         Skin, Bevel(0.08f)},

        // Legs and body.
        {Union({Stroke({{-0.15f, -0.20f}, {-0.17f, -0.86f}}, 0.21f),
                Stroke({{0.15f, -0.20f}, {0.17f, -0.86f}}, 0.21f)}),
         Iron, Bevel(0.10f)},
        {Blob(SymmetricOutline({{0, 0.46f}, {0.32f, 0.38f}, {0.21f, 0.06f}, {0.29f, -0.28f}, {0, -0.32f}})),
         Teal, Bevel(0.16f)}};
}

/// Draws a bent arm that shows its muscles. This icon stands for the avatar's arms and legs.
Drawing Arm() {
    return {{Blob({{-0.86f, -0.12f},
                   {-0.40f, 0.04f},
                   {0.02f, 0.10f},
                   {0.26f, -0.10f},
                   {0.28f, 0.30f},
                   {0.36f, 0.48f},
                   {0.66f, 0.48f},
                   {0.74f, 0.10f},
                   {0.74f, -0.40f},
                   {0.46f, -0.66f},
                   {-0.10f, -0.62f},
                   {-0.86f, -0.66f}}),
             Skin, Bevel(0.22f)},

            // The fist and the lines between its fingers.
            {RoundedRectangle({0.42f, 0.64f}, {0.28f, 0.23f}, 0.16f), Skin, Bevel(0.14f)},
            {Union({Stroke({{0.24f, 0.60f}, {0.44f, 0.60f}}, 0.04f),
                    Stroke({{0.26f, 0.72f}, {0.44f, 0.72f}}, 0.04f)}),
             Tan, Flat},

            // The sleeve.
            {Polygon({{-0.92f, 0.02f}, {-0.56f, 0.08f}, {-0.56f, -0.72f}, {-0.92f, -0.74f}}, 0.04f), Teal,
             Bevel(0.12f)}};
}

Drawing SkinTones() {
    return {{Disc({0, 0.36f}, 0.50f), Skin, Bevel(0.16f)},
            {Disc({0.40f, -0.34f}, 0.50f), Brown, Bevel(0.16f)},
            {Disc({-0.40f, -0.34f}, 0.50f), Tan, Bevel(0.16f)}};
}

Drawing Eye() {
    const Shape eye = Intersection(Disc({0, -0.62f}, 1.08f), Disc({0, 0.62f}, 1.08f));
    return {{eye, {0.98f, 0.98f, 1, 1}, Bevel(0.10f)},

            // Iris, pupil and a highlight.
            {Intersection(Disc({}, 0.42f), eye), {0.36f, 0.62f, 0.82f, 1}, Bevel(0.10f)},
            {Disc({}, 0.19f), {0.10f, 0.11f, 0.16f, 1}, Flat},
            {Disc({0.14f, 0.15f}, 0.08f), {1, 1, 1, 1}, Flat},

            // The lashes.
            {Curve({{-0.90f, 0.02f}, {0, 0.50f}, {0.90f, 0.02f}}, 0.075f),
             {0.20f, 0.14f, 0.12f, 1},
             Bevel(0.03f)}};
}

Drawing Brow() {
    return {{Blob({{-0.82f, -0.16f},
                   {-0.30f, 0.26f},
                   {0.30f, 0.34f},
                   {0.86f, -0.02f},
                   {0.30f, 0.06f},
                   {-0.28f, -0.06f}}),
             Walnut, Bevel(0.10f)}};
}

Drawing Lips() {
    return {{Blob({{-0.84f, 0},
                   {-0.26f, 0.34f},
                   {0, 0.24f},
                   {0.26f, 0.34f},
                   {0.84f, 0},
                   {0.36f, -0.38f},
                   {-0.36f, -0.38f}}),
             {0.86f, 0.40f, 0.42f, 1},
             Bevel(0.22f)},

            // The line between the lips.
            {Curve({{-0.74f, 0}, {-0.22f, 0.07f}, {0, 0.02f}, {0.22f, 0.07f}, {0.74f, 0}}, 0.04f), DarkRed,
             Flat}};
}

/// Draws a placeholder for people whose portrait is missing or hasn't loaded yet.
Drawing User() {
    const Shape disc = Disc({}, 0.92f);
    constexpr Colour Person{0.49f, 0.60f, 0.84f, 1};
    return {{disc, {0.86f, 0.91f, 0.99f, 1}, Bevel(0.06f)},

            // Head and shoulders.
            {Disc({0, 0.20f}, 0.33f), Person, Bevel(0.12f)},
            {Intersection(RoundedRectangle({0, -0.98f}, {0.62f, 0.72f}, 0.5f), disc), Person, Bevel(0.12f)}};
}

// --- Things to put up

Drawing Chair() {
    return {
        // The legs.
        {Stroke({{-0.36f, -0.12f}, {-0.46f, -0.86f}}, 0.07f), Iron, Bevel(0.04f)},
        {Stroke({{0.36f, -0.12f}, {0.46f, -0.86f}}, 0.07f), Iron, Bevel(0.04f)},

        // The back.
        {Stroke({{-0.38f, 0.84f}, {-0.36f, -0.12f}}, 0.07f), Iron, Bevel(0.04f)},
        {Stroke({{0.38f, 0.84f}, {0.36f, -0.12f}}, 0.07f), Iron, Bevel(0.04f)},
        {Union({RoundedRectangle({0, 0.70f}, {0.42f, 0.10f}), RoundedRectangle({0, 0.42f}, {0.41f, 0.08f})}),
         Oak, Bevel(0.07f)},

        // The seat.
        {Polygon({{-0.42f, 0.02f}, {0.42f, 0.02f}, {0.54f, -0.18f}, {-0.54f, -0.18f}}, 0.05f), Oak,
         Bevel(0.08f)}};
}

Drawing Table() {
    return {// The foot.
            {Stroke({{0, 0.20f}, {0, -0.62f}}, 0.10f), Iron, Bevel(0.05f)},
            {Curve({{0, -0.54f}, {-0.24f, -0.66f}, {-0.46f, -0.84f}}, 0.08f), Iron, Bevel(0.04f)},
            {Curve({{0, -0.54f}, {0.24f, -0.66f}, {0.46f, -0.84f}}, 0.08f), Iron, Bevel(0.04f)},

            // The edge of the top, and its upper side.
            {Oval({0, 0.22f}, {0.86f, 0.22f}), Walnut, Bevel(0.06f)},
            {Oval({0, 0.28f}, {0.86f, 0.22f}), Oak, Bevel(0.08f)},

            // A cup of coffee.
            {Oval({0.02f, 0.40f}, {0.20f, 0.10f}), Paper, Bevel(0.05f)},
            {Oval({0.02f, 0.42f}, {0.13f, 0.05f}), {0.62f, 0.40f, 0.24f, 1}, Flat}};
}

Drawing Planter() {
    Drawing drawing{
        // Leaves, the dark ones behind.
        {Union({Disc({-0.46f, 0.16f}, 0.30f), Disc({-0.12f, 0.36f}, 0.36f), Disc({0.26f, 0.32f}, 0.34f),
                Disc({0.52f, 0.10f}, 0.28f)}),
         DarkLeaf, Bevel(0.16f)},
        {Union({Disc({-0.30f, 0.16f}, 0.26f), Disc({0.10f, 0.22f}, 0.28f), Disc({0.42f, 0.02f}, 0.20f)}),
         Leaf, Bevel(0.14f)}};
    AddFlower(drawing, {-0.38f, 0.32f}, 0.13f, Rose);
    AddFlower(drawing, {0.08f, 0.44f}, 0.13f, Paper);
    AddFlower(drawing, {0.44f, 0.24f}, 0.13f, Rose);

    // The box and its rim.
    drawing.push_back(
        {RoundedRectangle({0, -0.40f}, {0.74f, 0.36f}, 0.06f), {0.86f, 0.82f, 0.76f, 1}, Bevel(0.12f)});
    drawing.push_back({RoundedRectangle({0, -0.08f}, {0.80f, 0.08f}, 0.04f), Paper, Bevel(0.06f)});
    return drawing;
}

Drawing Bench() {
    Drawing drawing;
    for (const float x : {-0.62f, 0.62f}) {
        // A leg and an armrest.
        drawing.push_back({Curve({{x, 0.62f}, {x, 0.10f}, {x * 1.04f, -0.66f}}, 0.08f), Iron, Bevel(0.04f)});
        drawing.push_back({Curve({{x * 0.98f, 0.16f}, {x * 1.20f, 0.14f}, {x * 1.20f, -0.10f}}, 0.06f), Iron,
                           Bevel(0.03f)});
    }

    // The boards of the back.
    for (const float y : {0.54f, 0.32f})
        drawing.push_back({RoundedRectangle({0, y}, {0.86f, 0.085f}, 0.03f), Oak, Bevel(0.06f)});

    // The seat, with a gap between its two boards.
    drawing.push_back({Polygon({{-0.82f, 0.04f}, {0.82f, 0.04f}, {0.90f, -0.14f}, {-0.90f, -0.14f}}, 0.04f),
                       Oak, Bevel(0.07f)});
    drawing.push_back({RoundedRectangle({0, -0.05f}, {0.84f, 0.014f}, 0.01f), Walnut, Flat});
    return drawing;
}

Drawing Parasol() {
    const Shape roof = Polygon(SymmetricOutline({{0, 0.76f}, {0.88f, 0.22f}}), 0.04f);
    return {// The pole and its foot.
            {Stroke({{0, 0.86f}, {0, -0.80f}}, 0.07f), Oak, Bevel(0.04f)},
            {RoundedRectangle({0, -0.82f}, {0.32f, 0.07f}, 0.05f), Iron, Bevel(0.05f)},

            // The roof, with three light stripes.
            {roof, Red, Bevel(0.12f)},
            {Intersection(Polygon({{0, 0.80f}, {0.40f, 0.1f}, {0.68f, 0.1f}}, 0), roof), Paper, Flat},
            {Intersection(Polygon({{0, 0.80f}, {-0.40f, 0.1f}, {-0.68f, 0.1f}}, 0), roof), Paper, Flat},
            {Intersection(Polygon({{0, 0.80f}, {0.13f, 0.1f}, {-0.13f, 0.1f}}, 0), roof), Paper, Flat}};
}

Drawing StreetLamp() {
    return {// The glow around the lamp.
            {Disc({0, 0.42f}, 0.52f), {1, 0.85f, 0.50f, 0.28f}, Flat},

            // The post and its foot.
            {Stroke({{0, 0.10f}, {0, -0.74f}}, 0.09f), Iron, Bevel(0.05f)},
            {RoundedRectangle({0, -0.82f}, {0.22f, 0.09f}, 0.04f), Iron, Bevel(0.06f)},

            // The glass, and the bars that hold it.
            {Polygon({{-0.26f, 0.66f}, {0.26f, 0.66f}, {0.16f, 0.16f}, {-0.16f, 0.16f}}, 0.02f),
             {1, 0.88f, 0.56f, 1},
             Bevel(0.10f)},
            {Union({Stroke({{0, 0.66f}, {0, 0.16f}}, 0.03f), Stroke({{0.27f, 0.66f}, {0.17f, 0.16f}}, 0.045f),
                    Stroke({{-0.27f, 0.66f}, {-0.17f, 0.16f}}, 0.045f)}),
             Iron, Bevel(0.02f)},

            // The holder below the glass, and the roof above it.
            {RoundedRectangle({0, 0.12f}, {0.21f, 0.05f}, 0.03f), Iron, Bevel(0.04f)},
            {Polygon(SymmetricOutline({{0, 0.90f}, {0.32f, 0.70f}}), 0.03f), Iron, Bevel(0.06f)}};
}

Drawing Slabs() {
    Drawing drawing{{RoundedRectangle({}, {0.84f, 0.84f}, 0.06f), {0.62f, 0.58f, 0.60f, 1}, Bevel(0.05f)}};

    // Middle of each slab, and half of its size.
    const std::pair<Vector2, Vector2> slabs[] = {
        {{-0.42f, 0.54f}, {0.34f, 0.22f}},  {{0.38f, 0.54f}, {0.38f, 0.22f}},
        {{-0.54f, 0.02f}, {0.22f, 0.22f}},  {{0.24f, 0.02f}, {0.52f, 0.22f}},
        {{-0.30f, -0.52f}, {0.46f, 0.24f}}, {{0.50f, -0.52f}, {0.26f, 0.24f}}};
    int number = 0;
    for (const auto& [middle, half] : slabs) {
        // Neighbouring slabs have different greys.
        const float shade = 0.80f + 0.04f * static_cast<float>(number++ * 2 % 5);
        drawing.push_back(
            {RoundedRectangle(middle, half, 0.04f), {shade, shade * 0.95f, shade * 0.94f, 1}, Bevel(0.05f)});
    }
    return drawing;
}

Drawing Frame() {
    return {// The frame and the paper in it.
            {RoundedRectangle({}, {0.66f, 0.84f}, 0.05f), Oak, Bevel(0.09f)},
            {RoundedRectangle({}, {0.50f, 0.68f}, 0.02f), Paper, Bevel(0.03f)},

            // The picture.
            {RoundedRectangle({}, {0.36f, 0.52f}, 0.02f), Sky, Flat},
            {Heart({0, -0.02f}, 0.24f), Coral, Bevel(0.06f)}};
}

}  // namespace

/// Returns the sketches by the names with which the client and its data tables refer to the icons.
const std::vector<Sketch>& IconSketches() {
    static const std::vector<Sketch> sketches{{"icon_discountCoupon_Big1", Coupon},
                                              {"user_icon", User},
                                              {"icon_lantern", Lantern},
                                              {"icon_umbrella", Umbrella},
                                              {"icon_tea", Tea},
                                              {"icon_coffee", Coffee},
                                              {"icon_bread", Bread},
                                              {"icon_noodles", Noodles},
                                              {"icon_bouquet", Bouquet},
                                              {"icon_postcard", Postcard},
                                              {"icon_paper", ColouredPaper},
                                              {"icon_bamboo", Bamboo},
                                              {"icon_seeds", Seeds},
                                              {"icon_painting", Painting},
                                              {"icon_ticket", Ticket},
                                              {"icon_coin", Coin},
                                              {"icon_smile", Smile},
                                              {"icon_eye", Eye},
                                              {"icon_brow", Brow},
                                              {"icon_lips", Lips},
                                              {"icon_face", Face},
                                              {"icon_nose", NoseAndMouth},
                                              {"icon_iris", Iris},
                                              {"icon_stature", Stature},
                                              {"icon_arm", Arm},
                                              {"icon_skin", SkinTones},
                                              {"icon_easel", Easel},
                                              {"icon_chair", Chair},
                                              {"icon_table", Table},
                                              {"icon_planter", Planter},
                                              {"icon_bench", Bench},
                                              {"icon_parasol", Parasol},
                                              {"icon_street_lamp", StreetLamp},
                                              {"icon_slabs", Slabs},
                                              {"icon_frame", Frame}};
    return sketches;
}

}  // namespace content
