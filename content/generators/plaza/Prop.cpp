#include "content/generators/plaza/Prop.h"

#include <algorithm>
#include <cmath>

#include "content/generators/Materials.h"
#include "content/generators/shape/AmbientOcclusion.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Unseen.h"

namespace content {

void Prop::Add(const std::string& material, Surface surface, Colour colour) {
    if (surface.colours.empty()) surface.Paint(Colour::White());
    for (Colour& vertexColour : surface.colours) vertexColour = vertexColour * colour;
    parts[material].Append(surface);
}

/// Adds the triangles of another prop, but not its colliders and lamps.
void Prop::Add(const Prop& other, const Matrix& place) {
    for (const auto& [material, surface] : other.parts)
        parts[material].Append(Surface(surface).Transform(place));
}

/// Adds a surface that always shows exactly its own colours, by day and by night.
void Prop::AddUnlit(Surface surface, Colour colour) {
    if (surface.colours.empty()) surface.Paint(Colour::White());
    for (Colour& vertexColour : surface.colours) vertexColour = ToUnlitColour(vertexColour * colour);
    surface.coordinates.clear();  // the material "Light" has no texture
    parts["Light"].Append(surface);
}

/// Stores in the alpha of each vertex colour how much of the sky the vertex sees. Things farther away than
/// `reach` metres hide nothing. If `onGround` is true, the ground at y = 0 hides a part of the sky, too.
Prop& Prop::BakeOcclusion(float reach, bool onGround) {
    std::vector<Prop*> props{this};
    for (Prop& part : separateParts) props.push_back(&part);
    BakeOcclusion(props, reach, onGround);
    return *this;
}

/// Stores in the alpha of each vertex colour how much of the sky the vertex sees. The props stand together,
/// and hide the sky from each other.
void Prop::BakeOcclusion(const std::vector<Prop*>& props, float reach, bool onGround) {
    std::vector<Surface*> surfaces;
    for (Prop* prop : props) {
        for (auto& [material, surface] : prop->parts) {
            // Unlit surfaces always show their own colours, so they need no shade.
            const bool isUnlit = material == "Light" || material == "Signs" || material == "Shine";
            if (!isUnlit) surfaces.push_back(&surface);
        }
    }
    BakeAmbientOcclusion(surfaces, reach, onGround);
}

/// Splits a wide prop, which would be slow to draw, into square tiles of `size` metres. A triangle belongs to
/// the tile in which its middle is.
std::vector<Prop> Prop::SplitIntoTiles(float size) const {
    // The vertex indices of the triangles, by tile and material. The key of a tile is its column and its row.
    std::map<std::pair<int, int>, std::map<std::string, std::vector<uint32_t>>> tiles;
    for (const auto& [material, surface] : parts) {
        for (size_t t = 0; t < surface.triangles.size(); t += 3) {
            const uint32_t* corner = &surface.triangles[t];
            // The middle of the triangle, measured in tiles: each whole number begins a tile.
            const Vector3 middle =
                (surface.positions[corner[0]] + surface.positions[corner[1]] + surface.positions[corner[2]]) /
                (3 * size);
            const int column = static_cast<int>(std::floor(middle.x));
            const int row = static_cast<int>(std::floor(middle.z));
            std::vector<uint32_t>& corners = tiles[{column, row}][material];
            corners.insert(corners.end(), corner, corner + 3);
        }
    }

    std::vector<Prop> result;
    for (const auto& [columnAndRow, materials] : tiles) {
        Prop& tile = result.emplace_back(Prop{.name = name + std::to_string(result.size() + 1)});
        for (const auto& [material, corners] : materials)
            tile.parts[material] = parts.at(material).ExtractTriangles(corners);
    }
    return result;
}

/// Returns the triangles that have to be drawn, by material. Leaves out those that nobody can see.
std::map<std::string, Surface> Prop::VisibleParts() const {
    // People can see a hanging prop from all sides.
    if (hangs) return parts;

    // Heights in metres. `LowestEye`: height of the eyes of people who lie on the ground. `TooHighToJump`:
    // people can't jump into boxes that are higher than this, so they never see the inside of such a box.
    constexpr float LowestEye = 0.4f, TooHighToJump = 3;

    // `opaque`: surfaces that hide what is behind them. `shadowing`: those of them that also cast shadows.
    std::vector<const Surface*> opaque, shadowing;
    for (const auto& [material, surface] : parts) {
        const bool isTransparent = material == "Water" || material == "Shine";
        if (isTransparent) continue;
        opaque.push_back(&surface);
        if (ThrowsShadow(material)) shadowing.push_back(&surface);
    }

    // Boxes that neither people nor cameras can enter.
    std::vector<ClosedBox> closedBoxes;
    for (const PropCollider& box : colliders) {
        const bool stopsPeopleAndCamera = !box.isFloor && !box.isOnlyForCamera && !box.isIgnoredByCamera;
        if (box.shape == PropCollider::Shape::Box && stopsPeopleAndCamera && box.size.y > TooHighToJump)
            closedBoxes.push_back({box.middle - box.size * 0.5f, box.middle + box.size * 0.5f});
    }

    std::map<std::string, Surface> seen;
    for (const auto& [material, surface] : parts) {
        // If a triangle casts a shadow, leave it out only if triangles that also cast shadows hide it.
        // Otherwise, its shadow would be missing.
        const bool castsShadow = std::ranges::find(shadowing, &surface) != shadowing.end();
        Surface part = SeenPart(surface, castsShadow ? shadowing : opaque, LowestEye, closedBoxes);
        if (part.TriangleCount() > 0) seen.emplace(material, std::move(part));
    }
    return seen;
}

/// Returns a slightly different shade of the colour for each `seed`. `amount` is the greatest change of the
/// brightness: with 0.1, it changes by up to 10 %.
Colour VaryColour(Colour colour, uint32_t seed, float amount) {
    const float brightness = 1 + (Random(seed) - 0.5f) * 2 * amount;
    // Use another seed here, so that brightness and warmth vary independently.
    const float warmth = (Random(seed + 7919) - 0.5f) * amount * 0.6f;
    return {colour.r * (brightness + warmth), colour.g * brightness, colour.b * (brightness - warmth),
            colour.a};
}

/// Returns the vertex colour with which the material "Light" shows `colour`.
Colour ToUnlitColour(Colour colour) {
    // GltfFile converts all colours from sRGB to linear, but the material "Light" shows the converted values
    // as they are. So apply the opposite conversion here: the two cancel each other out.
    const auto linearToSrgb = [](float light) {
        return light <= 0.0031308f ? light * 12.92f : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
    };
    return {linearToSrgb(colour.r), linearToSrgb(colour.g), linearToSrgb(colour.b), colour.a};
}

}  // namespace content
