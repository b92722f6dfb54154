#include "content/generators/plaza/Facade.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Noise.h"

namespace content {

/// Adds a wall with openings, which must be side by side, sorted from left to right.
void AddWall(Prop& prop, const std::string& material, float left, float right, float bottom, float top,
             const std::vector<Opening>& openings, Colour colour) {
    const auto addPanel = [&](float x0, float x1, float y0, float y1) {
        // No wall remains below an opening that reaches the ground.
        const bool isEmpty = x1 - x0 < 0.01f || y1 - y0 < 0.01f;
        if (isEmpty) return;
        // Divide the panel into pieces of about 1.3 m, because shade is stored for each vertex.
        const int piecesAcross = std::max(1, static_cast<int>(std::lround((x1 - x0) / 1.3f)));
        const int piecesUp = std::max(1, static_cast<int>(std::lround((y1 - y0) / 1.3f)));
        prop.Add(material, Panel({x0, y0, 0}, {0, y1 - y0, 0}, {x1 - x0, 0, 0}, piecesUp, piecesAcross),
                 colour);
    };

    // Left end of the part of the wall that is still missing.
    float wallLeft = left;
    for (const Opening& hole : openings) {
        const float holeRight = hole.Right(), holeTop = hole.Top();
        // The wall on the left of the opening, below it and above it.
        addPanel(wallLeft, hole.left, bottom, top);
        addPanel(hole.left, holeRight, bottom, hole.bottom);
        addPanel(hole.left, holeRight, holeTop, top);

        // The sides of the opening, as deep as the wall.
        const Vector3 in{0, 0, WallDepth};
        const Colour shaded = colour * 0.96f;
        prop.Add(material, Panel({hole.left, hole.bottom, 0}, {0, hole.height, 0}, in), shaded);
        prop.Add(material, Panel({holeRight, hole.bottom, 0}, in, {0, hole.height, 0}), shaded);
        prop.Add(material, Panel({hole.left, holeTop, 0}, {hole.width, 0, 0}, in), shaded);
        prop.Add(material, Panel({hole.left, hole.bottom, 0}, in, {hole.width, 0, 0}), shaded);

        wallLeft = holeRight;
    }
    addPanel(wallLeft, right, bottom, top);
}

/// Adds a box. If `bevel` isn't 0, the two long edges of its front are bevelled by that many metres.
void AddBar(Prop& prop, const std::string& material, Vector3 low, Vector3 high, Colour colour, float bevel) {
    prop.Add(material, bevel > 0 ? Plank(low, high, bevel) : Slab(low, high), colour);
}

/// Adds a frame to an opening, with bars that divide it into `columns` times `rows` panes.
void AddFrame(Prop& prop, const Opening& hole, Colour frame, int columns, int rows) {
    const float x0 = hole.left, y0 = hole.bottom, x1 = hole.Right(), y1 = hole.Top();
    const float glassZ = WallDepth - 0.03f, frontZ = WallDepth - 0.09f, frameWidth = 0.055f,
                halfBarWidth = 0.022f;
    const auto addStrip = [&](Vector3 low, float width, float height) {
        prop.Add("Flat", Panel(low, {0, height, 0}, {width, 0, 0}), frame);
    };

    addStrip({x0, y0, frontZ}, hole.width, frameWidth);
    addStrip({x0, y1 - frameWidth, frontZ}, hole.width, frameWidth);
    addStrip({x0, y0, frontZ}, frameWidth, hole.height);
    addStrip({x1 - frameWidth, y0, frontZ}, frameWidth, hole.height);

    // The inner sides of the frame, from its front to the pane: on the left, on the right and below.
    const Vector3 in{0, 0, glassZ - frontZ}, up{0, hole.height - 2 * frameWidth, 0},
        across{hole.width - 2 * frameWidth, 0, 0};
    const Vector3 low{x0 + frameWidth, y0 + frameWidth, frontZ};
    prop.Add("Flat", Panel(low, up, in), frame * 0.9f);
    prop.Add("Flat", Panel(low + across, in, up), frame * 0.9f);
    prop.Add("Flat", Panel(low, in, across), frame * 0.9f);

    // The bars between the panes.
    for (int i = 1; i < columns; ++i)
        addStrip({Lerp(x0, x1, static_cast<float>(i) / columns) - halfBarWidth, y0, frontZ + 0.015f},
                 2 * halfBarWidth, hole.height);
    for (int i = 1; i < rows; ++i)
        addStrip({x0, Lerp(y0, y1, static_cast<float>(i) / rows) - halfBarWidth, frontZ + 0.015f}, hole.width,
                 2 * halfBarWidth);
}

/// Adds a window with its frame to an opening. `picture` is the window's index in the texture.
void AddWindow(Prop& prop, const Opening& hole, int picture, Colour frame, int columns, int rows) {
    Surface glass =
        Panel({hole.left, hole.bottom, WallDepth - 0.03f}, {0, hole.height, 0}, {hole.width, 0, 0});

    // The texture has three rows with four windows each, counted from the top.
    constexpr float PictureWidth = 0.25f, PictureHeight = 1 / 3.0f;
    const float pictureLeft = picture % 4 * PictureWidth,
                pictureBottom = 1 - PictureHeight * (1 + picture / 4);
    for (const Vector3& position : glass.positions) {
        // Leave out 2 % of the picture at each edge, where the next window begins.
        const float u = (position.x - hole.left) / hole.width, v = (position.y - hole.bottom) / hole.height;
        glass.coordinates.push_back({pictureLeft + PictureWidth * (0.02f + 0.96f * u),
                                     pictureBottom + PictureHeight * (0.02f + 0.96f * v)});
    }
    prop.Add("Windows", glass);

    AddFrame(prop, hole, frame, columns, rows);
}

/// Adds an open shutter on each side of a window.
void AddShutters(Prop& prop, const Opening& hole, Colour colour) {
    const float shutterWidth = hole.width * 0.46f;
    for (const float side : {-1.0f, 1.0f}) {
        // `inner`: x of the edge at the window.
        const float inner = side < 0 ? hole.left - 0.03f : hole.left + hole.width + 0.03f;
        const float x0 = std::min(inner, inner + side * shutterWidth),
                    x1 = std::max(inner, inner + side * shutterWidth);
        prop.Add("Flat", Bar({x0, hole.bottom, -0.045f}, {x1, hole.bottom + hole.height, 0}), colour);
        // Four brighter fields, one above the other.
        for (int i = 0; i < 4; ++i) {
            const float y = hole.bottom + hole.height * (i + 0.5f) / 4;
            prop.Add("Flat", Panel({x0 + 0.05f, y - 0.09f, -0.055f}, {0, 0.15f, 0}, {x1 - x0 - 0.10f, 0, 0}),
                     colour * 1.12f);
        }
    }
}

/// Adds a box with flowers at the lower edge of a window.
void AddFlowerBox(Prop& prop, const Opening& hole, uint32_t seed) {
    AddBar(prop, "Flat", {hole.left, hole.bottom - 0.16f, -0.30f},
           {hole.left + hole.width, hole.bottom + 0.04f, -0.06f}, {0.42f, 0.30f, 0.24f, 1});

    // Small leaves in the box. Every third one is a blossom. All blossoms in a box have the same colour.
    const Colour blossomColours[] = {
        {0.90f, 0.35f, 0.40f, 1}, {0.96f, 0.62f, 0.70f, 1}, {0.98f, 0.88f, 0.60f, 1}};
    for (uint32_t i = 0; i < 34; ++i) {
        // Returns a random number from 0 to 1 for this leaf. Each `n` gives another one.
        const auto randomNumber = [&](uint32_t n) { return Random(seed * 977 + i * 13 + n); };
        const Vector3 position{hole.left + hole.width * randomNumber(0),
                               hole.bottom + 0.02f + 0.20f * randomNumber(1),
                               -0.18f - 0.16f * randomNumber(2)};
        const float size = 0.055f + 0.03f * randomNumber(3), lean = randomNumber(4) - 0.5f;
        Surface leaf;
        leaf.Add(position + Vector3{-size, 0, 0});
        leaf.Add(position + Vector3{size * lean, size, 0.02f});
        leaf.Add(position + Vector3{size, 0, 0});
        leaf.Add(position + Vector3{-size * lean, -size, -0.02f});
        leaf.AddQuad(0, 1, 2, 3);
        leaf.normals.assign(4, Vector3{lean * 0.5f, 0.5f, -0.8f}.Normalised());
        const bool isBlossom = i % 3 == 0;
        prop.Add("Soft", leaf,
                 isBlossom ? blossomColours[seed % 3] : VaryColour({0.40f, 0.56f, 0.30f, 1}, i));
    }
}

/// Adds ivy that grows up from the ground, between `left` and `right`.
void AddIvy(Prop& prop, float left, float right, float height, uint32_t seed) {
    Dice dice(seed);
    // A few stems. The higher the leaves, the closer they are to their stem.
    const int stems = std::max(2, static_cast<int>((right - left) / 0.7f));
    for (int stem = 0; stem < stems; ++stem) {
        float x = dice.Next(left, right);
        const float top = height * dice.Next(0.45f, 1.0f);
        for (float y = 0.1f; y < top; y += dice.Next(0.10f, 0.17f)) {
            x = std::clamp(x + dice.Next(-0.10f, 0.10f), left, right);
            const float spread = 0.42f * (1.15f - y / top), size = dice.Next(0.08f, 0.14f);
            const Vector3 position{x + dice.Next(-spread, spread), y, -0.05f - dice.Next(0, 0.07f)};
            const float lean = dice.Next(-0.06f, 0.06f);

            Surface leaf;
            leaf.Add(position + Vector3{-size, lean, 0.02f});
            leaf.Add(position + Vector3{lean, size, 0.03f});
            leaf.Add(position + Vector3{size, -lean, 0.02f});
            leaf.Add(position + Vector3{-lean, -size * 1.2f, -0.03f});
            leaf.AddQuad(0, 1, 2, 3);
            leaf.normals.assign(4, Vector3{lean * 4, 0.35f, -0.9f}.Normalised());

            // Some leaves are already red.
            const bool isRed = dice.Next(0, 1) > 0.82f;
            const Colour colour = isRed ? Colour{0.62f, 0.36f, 0.20f, 1} : Colour{0.28f, 0.42f, 0.22f, 1};
            prop.Add("Soft", leaf, VaryColour(colour, static_cast<uint32_t>(y * 1000), /*amount=*/0.2f));
        }
    }
}

/// Adds a balcony in front of a French window.
void AddBalcony(Prop& prop, const Opening& hole, Colour stone) {
    const float left = hole.left - 0.35f, right = hole.left + hole.width + 0.35f, floor = hole.bottom - 0.02f,
                frontZ = -0.75f;
    AddBar(prop, "Rough", {left, floor - 0.14f, frontZ}, {right, floor, 0}, stone, /*bevel=*/0.015f);

    // The handrail, along the front and both ends.
    const Colour iron{0.20f, 0.22f, 0.24f, 1};
    const auto addIron = [&](Vector3 low, Vector3 high) { prop.Add("Flat", Bar(low, high), iron); };
    addIron({left, floor + 0.92f, frontZ}, {right, floor + 0.96f, frontZ + 0.04f});
    for (const float x : {left, right - 0.04f})
        addIron({x, floor + 0.92f, frontZ}, {x + 0.04f, floor + 0.96f, 0});

    // The upright bars below it, at the front and then at both ends.
    const int count = static_cast<int>((right - left) / 0.16f);
    for (int i = 0; i <= count; ++i) {
        const float x = left + (right - left - 0.016f) * i / count;
        addIron({x, floor, frontZ + 0.012f}, {x + 0.016f, floor + 0.92f, frontZ + 0.028f});
    }
    for (const float x : {left + 0.012f, right - 0.028f}) {
        for (int i = 1; i < 5; ++i)
            addIron({x, floor, frontZ + 0.15f * i}, {x + 0.016f, floor + 0.92f, frontZ + 0.15f * i + 0.016f});
    }
}

/// Adds a striped awning. `height`: y at which it is fixed to the wall.
void AddAwning(Prop& prop, float left, float right, float height, Colour colour) {
    // An odd number of stripes (`| 1` makes it odd), so that both ends have the awning's own colour.
    const int stripes = std::max(4, static_cast<int>((right - left) / 0.42f)) | 1;
    for (int i = 0; i < stripes; ++i) {
        const float stripeLeft = Lerp(left, right, static_cast<float>(i) / stripes),
                    stripeRight = Lerp(left, right, (i + 1.0f) / stripes);
        // The cloth slopes down, and its front edge hangs.
        const Vector3 across{stripeRight - stripeLeft, 0, 0}, slope{0, -0.62f, -1.25f}, drop{0, -0.20f, 0};
        Surface stripe = Panel({stripeLeft, height, -0.02f}, across, slope);
        stripe.Append(Panel(Vector3{stripeLeft, height, -0.02f} + slope, across, drop));

        // The underside is a little darker, and a few millimetres below the cloth.
        Surface underside = Surface(stripe).Flip().Move({0, -0.008f, 0.004f});
        underside.Paint(Colour{0.8f, 0.8f, 0.8f, 1});

        const Colour stripeColour = i % 2 ? Colour{0.93f, 0.89f, 0.82f, 1} : colour;
        prop.Add("Soft", stripe, stripeColour);
        prop.Add("Soft", underside, stripeColour);
    }
    // The awning is above people's heads, so only the camera hits it.
    prop.AddCameraBox({left, height - 0.82f, -1.27f}, {right, height, 0});
}

/// Adds a lantern on a short arm. The lantern glows, but doesn't light what is around it.
void AddWallLamp(Prop& prop, float x, float y) {
    prop.Add("Flat", Slab({x - 0.02f, y + 0.10f, -0.22f}, {x + 0.02f, y + 0.14f, 0}), {0.2f, 0.2f, 0.2f, 1});
    prop.AddUnlit(Lathe({{0, 0}, {0.05f, 0}, {0.085f, 0.20f}, {0, 0.21f}}, /*sides=*/8, /*creaseDegrees=*/50)
                      .Move({x, y - 0.12f, -0.20f}),
                  {1.0f, 0.90f, 0.70f, 1});
    prop.Add("Flat",
             Lathe({{0, 0.20f}, {0.10f, 0.20f}, {0, 0.29f}}, /*sides=*/8, /*creaseDegrees=*/50)
                 .Move({x, y - 0.12f, -0.20f}),
             {0.2f, 0.2f, 0.2f, 1});
}

/// Adds a double door. Its upper part is a frame without glass, so callers must put something behind it: a
/// lit panel or a room.
void AddDoor(Prop& prop, const Opening& hole, Colour colour) {
    const float left = hole.left, right = hole.left + hole.width, frontZ = WallDepth - 0.05f,
                glassFoot = hole.bottom + 1.15f;

    // The lower part of both wings, each with a raised panel.
    AddBar(prop, "Flat", {left, hole.bottom, frontZ}, {right, glassFoot, frontZ + 0.06f}, colour);
    for (const float x : {left + 0.10f, (left + right) / 2 + 0.05f}) {
        AddBar(prop, "Flat", {x, hole.bottom + 0.18f, frontZ - 0.02f},
               {x + hole.width / 2 - 0.15f, glassFoot - 0.12f, frontZ}, colour * 1.15f, /*bevel=*/0.008f);
    }
    AddFrame(prop, {left, glassFoot, hole.width, hole.Top() - glassFoot}, colour, /*columns=*/2, /*rows=*/2);

    // The handle.
    prop.Add("Flat",
             Slab({(left + right) / 2 - 0.06f, hole.bottom + 0.98f, frontZ - 0.07f},
                  {(left + right) / 2 - 0.03f, hole.bottom + 1.16f, frontZ - 0.03f}, /*bevel=*/0.008f),
             {0.85f, 0.70f, 0.42f, 1});
}

}  // namespace content
