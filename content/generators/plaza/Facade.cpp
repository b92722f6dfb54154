#include "content/generators/plaza/Facade.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Noise.h"

namespace content {

void AddWall(Prop& prop, const std::string& material, float left, float right, float bottom, float top,
             const std::vector<Opening>& openings, Colour colour) {
    const auto addPanel = [&](float x0, float x1, float y0, float y1) {
        const bool isEmpty = x1 - x0 < 0.01f || y1 - y0 < 0.01f;
        if (isEmpty) return;
        // Divide the panel into pieces of about 1.3 m, because shade is stored for each vertex.
        const int columns = std::max(1, static_cast<int>(std::lround((x1 - x0) / 1.3f)));
        const int rows = std::max(1, static_cast<int>(std::lround((y1 - y0) / 1.3f)));
        prop.Add(material, Panel({x0, y0, 0}, {0, y1 - y0, 0}, {x1 - x0, 0, 0}, rows, columns), colour);
    };

    // `x`: left end of the wall that is still missing.
    float x = left;
    for (const Opening& hole : openings) {
        const float far = hole.Right(), high = hole.Top();
        // The wall on the left of the opening, below it and above it.
        addPanel(x, hole.left, bottom, top);
        addPanel(hole.left, far, bottom, hole.bottom);
        addPanel(hole.left, far, high, top);

        // The sides of the opening, as deep as the wall.
        const Vector3 in{0, 0, WallDepth};
        const Colour side = colour * 0.96f;
        prop.Add(material, Panel({hole.left, hole.bottom, 0}, {0, hole.height, 0}, in), side);
        prop.Add(material, Panel({far, hole.bottom, 0}, in, {0, hole.height, 0}), side);
        prop.Add(material, Panel({hole.left, high, 0}, {hole.width, 0, 0}, in), side);
        prop.Add(material, Panel({hole.left, hole.bottom, 0}, in, {hole.width, 0, 0}), side);

        x = far;
    }
    addPanel(x, right, bottom, top);
}

void AddBar(Prop& prop, const std::string& material, Vector3 low, Vector3 high, Colour colour, float bevel) {
    prop.Add(material, bevel > 0 ? Plank(low, high, bevel) : Slab(low, high), colour);
}

void AddFrame(Prop& prop, const Opening& hole, Colour frame, int columns, int rows) {
    const float x0 = hole.left, y0 = hole.bottom, x1 = hole.Right(), y1 = hole.Top();
    // `pane`, `front`: z of the glass and of the frame's front. `thick`: width of the frame. `thin`: half the
    // width of a bar.
    const float pane = WallDepth - 0.03f, front = WallDepth - 0.09f, thick = 0.055f, thin = 0.022f;
    const auto addStrip = [&](Vector3 low, float width, float height) {
        prop.Add("Flat", Panel(low, {0, height, 0}, {width, 0, 0}), frame);
    };

    addStrip({x0, y0, front}, hole.width, thick);
    addStrip({x0, y1 - thick, front}, hole.width, thick);
    addStrip({x0, y0, front}, thick, hole.height);
    addStrip({x1 - thick, y0, front}, thick, hole.height);

    // The inner sides of the frame, from its front to the pane.
    const Vector3 in{0, 0, pane - front}, up{0, hole.height - 2 * thick, 0},
        across{hole.width - 2 * thick, 0, 0};
    const Vector3 low{x0 + thick, y0 + thick, front};
    prop.Add("Flat", Panel(low, up, in), frame * 0.9f);
    prop.Add("Flat", Panel(low + across, in, up), frame * 0.9f);
    prop.Add("Flat", Panel(low, in, across), frame * 0.9f);

    // The bars between the panes.
    for (int i = 1; i < columns; ++i)
        addStrip({Lerp(x0, x1, static_cast<float>(i) / columns) - thin, y0, front + 0.015f}, 2 * thin,
                 hole.height);
    for (int i = 1; i < rows; ++i)
        addStrip({x0, Lerp(y0, y1, static_cast<float>(i) / rows) - thin, front + 0.015f}, hole.width,
                 2 * thin);
}

void AddWindow(Prop& prop, const Opening& hole, int picture, Colour frame, int columns, int rows) {
    Surface glass =
        Panel({hole.left, hole.bottom, WallDepth - 0.03f}, {0, hole.height, 0}, {hole.width, 0, 0});

    // The texture has three rows with four windows each, counted from the top.
    const float left = picture % 4 * 0.25f, height = 1 / 3.0f, bottom = 1 - height * (1 + picture / 4);
    for (const Vector3& position : glass.positions) {
        // Leave out 2 % of the picture at each edge, where the next window begins.
        const float u = (position.x - hole.left) / hole.width, v = (position.y - hole.bottom) / hole.height;
        glass.coordinates.push_back(
            {left + 0.25f * (0.02f + 0.96f * u), bottom + height * (0.02f + 0.96f * v)});
    }
    prop.Add("Windows", glass);

    AddFrame(prop, hole, frame, columns, rows);
}

void AddShutters(Prop& prop, const Opening& hole, Colour colour) {
    const float wide = hole.width * 0.46f;
    for (const float side : {-1.0f, 1.0f}) {
        // `inner`: x of the edge at the window.
        const float inner = side < 0 ? hole.left - 0.03f : hole.left + hole.width + 0.03f;
        const float x0 = std::min(inner, inner + side * wide), x1 = std::max(inner, inner + side * wide);
        prop.Add("Flat", Bar({x0, hole.bottom, -0.045f}, {x1, hole.bottom + hole.height, 0}), colour);
        // Four brighter fields, one above the other.
        for (int i = 0; i < 4; ++i) {
            const float y = hole.bottom + hole.height * (i + 0.5f) / 4;
            prop.Add("Flat", Panel({x0 + 0.05f, y - 0.09f, -0.055f}, {0, 0.15f, 0}, {x1 - x0 - 0.10f, 0, 0}),
                     colour * 1.12f);
        }
    }
}

void AddFlowerBox(Prop& prop, const Opening& hole, uint32_t seed) {
    AddBar(prop, "Flat", {hole.left, hole.bottom - 0.16f, -0.30f},
           {hole.left + hole.width, hole.bottom + 0.04f, -0.06f}, {0.42f, 0.30f, 0.24f, 1});

    // Small leaves in the box. Every third one is a blossom.
    const Colour blossoms[] = {{0.90f, 0.35f, 0.40f, 1}, {0.96f, 0.62f, 0.70f, 1}, {0.98f, 0.88f, 0.60f, 1}};
    for (uint32_t i = 0; i < 34; ++i) {
        // Returns the random number `n` of this leaf.
        const auto random = [&](uint32_t n) { return Random(seed * 977 + i * 13 + n); };
        const Vector3 position{hole.left + hole.width * random(0), hole.bottom + 0.02f + 0.20f * random(1),
                               -0.18f - 0.16f * random(2)};
        const float size = 0.055f + 0.03f * random(3), lean = random(4) - 0.5f;
        Surface leaf;
        leaf.Add(position + Vector3{-size, 0, 0});
        leaf.Add(position + Vector3{size * lean, size, 0.02f});
        leaf.Add(position + Vector3{size, 0, 0});
        leaf.Add(position + Vector3{-size * lean, -size, -0.02f});
        leaf.AddQuad(0, 1, 2, 3);
        leaf.normals.assign(4, Vector3{lean * 0.5f, 0.5f, -0.8f}.Normalised());
        const bool isBlossom = i % 3 == 0;
        prop.Add("Soft", leaf, isBlossom ? blossoms[seed % 3] : VaryColour({0.40f, 0.56f, 0.30f, 1}, i));
    }
}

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
            prop.Add("Soft", leaf, VaryColour(colour, static_cast<uint32_t>(y * 1000), 0.2f));
        }
    }
}

void AddBalcony(Prop& prop, const Opening& hole, Colour stone) {
    // `out`: z of the balcony's front.
    const float left = hole.left - 0.35f, right = hole.left + hole.width + 0.35f, floor = hole.bottom - 0.02f,
                out = -0.75f;
    AddBar(prop, "Rough", {left, floor - 0.14f, out}, {right, floor, 0}, stone, 0.015f);

    // The handrail, along the front and both ends.
    const Colour iron{0.20f, 0.22f, 0.24f, 1};
    const auto addIron = [&](Vector3 low, Vector3 high) { prop.Add("Flat", Bar(low, high), iron); };
    addIron({left, floor + 0.92f, out}, {right, floor + 0.96f, out + 0.04f});
    for (const float x : {left, right - 0.04f})
        addIron({x, floor + 0.92f, out}, {x + 0.04f, floor + 0.96f, 0});

    // The upright bars below it, at the front and then at both ends.
    const int count = static_cast<int>((right - left) / 0.16f);
    for (int i = 0; i <= count; ++i) {
        const float x = left + (right - left - 0.016f) * i / count;
        addIron({x, floor, out + 0.012f}, {x + 0.016f, floor + 0.92f, out + 0.028f});
    }
    for (const float x : {left + 0.012f, right - 0.028f}) {
        for (int i = 1; i < 5; ++i)
            addIron({x, floor, out + 0.15f * i}, {x + 0.016f, floor + 0.92f, out + 0.15f * i + 0.016f});
    }
}

void AddAwning(Prop& prop, float left, float right, float height, Colour colour) {
    // An odd number of stripes (`| 1` makes it odd), so that both ends have the awning's own colour.
    const int stripes = std::max(4, static_cast<int>((right - left) / 0.42f)) | 1;
    for (int i = 0; i < stripes; ++i) {
        const float x0 = Lerp(left, right, static_cast<float>(i) / stripes),
                    x1 = Lerp(left, right, (i + 1.0f) / stripes);
        // The cloth slopes down, and its front edge hangs.
        const Vector3 wide{x1 - x0, 0, 0}, slope{0, -0.62f, -1.25f}, drop{0, -0.20f, 0};
        Surface stripe = Panel({x0, height, -0.02f}, wide, slope);
        stripe.Append(Panel(Vector3{x0, height, -0.02f} + slope, wide, drop));

        // The underside of the cloth, which is a little darker.
        Surface inside = Surface(stripe).Flip().Move({0, -0.008f, 0.004f});
        inside.Paint(Colour{0.8f, 0.8f, 0.8f, 1});

        const Colour own = i % 2 ? Colour{0.93f, 0.89f, 0.82f, 1} : colour;
        prop.Add("Soft", stripe, own);
        prop.Add("Soft", inside, own);
    }
    prop.AddCameraBox({left, height - 0.82f, -1.27f}, {right, height, 0});
}

/// Adds a lantern on a short arm.
void AddWallLamp(Prop& prop, float x, float y) {
    prop.Add("Flat", Slab({x - 0.02f, y + 0.10f, -0.22f}, {x + 0.02f, y + 0.14f, 0}), {0.2f, 0.2f, 0.2f, 1});
    prop.AddUnlit(
        Lathe({{0, 0}, {0.05f, 0}, {0.085f, 0.20f}, {0, 0.21f}}, 8, 50).Move({x, y - 0.12f, -0.20f}),
        {1.0f, 0.90f, 0.70f, 1});
    prop.Add("Flat", Lathe({{0, 0.20f}, {0.10f, 0.20f}, {0, 0.29f}}, 8, 50).Move({x, y - 0.12f, -0.20f}),
             {0.2f, 0.2f, 0.2f, 1});
}

void AddDoor(Prop& prop, const Opening& hole, Colour colour) {
    // `glass`: y at which the upper part begins.
    const float x0 = hole.left, x1 = hole.left + hole.width, z = WallDepth - 0.05f,
                glass = hole.bottom + 1.15f;

    // The lower part of both wings, each with a raised panel.
    AddBar(prop, "Flat", {x0, hole.bottom, z}, {x1, glass, z + 0.06f}, colour);
    for (const float x : {x0 + 0.10f, (x0 + x1) / 2 + 0.05f}) {
        AddBar(prop, "Flat", {x, hole.bottom + 0.18f, z - 0.02f},
               {x + hole.width / 2 - 0.15f, glass - 0.12f, z}, colour * 1.15f, 0.008f);
    }
    AddFrame(prop, {x0, glass, hole.width, hole.Top() - glass}, colour, 2, 2);

    // The handle.
    prop.Add("Flat",
             Slab({(x0 + x1) / 2 - 0.06f, hole.bottom + 0.98f, z - 0.07f},
                  {(x0 + x1) / 2 - 0.03f, hole.bottom + 1.16f, z - 0.03f}, 0.008f),
             {0.85f, 0.70f, 0.42f, 1});
}

}  // namespace content
