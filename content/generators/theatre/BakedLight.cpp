#include "content/generators/theatre/BakedLight.h"

#include <algorithm>
#include <cmath>

namespace content {

namespace {

/// Direction of the afterglow. The sun has just set behind the lake, to the left of the stage.
const Vector3 AfterglowDirection = Vector3{-0.42f, 0.24f, 0.88f}.Normalised();
/// Light from the sky, for surfaces that face up (`HighSky`) and down (`LowSky`), and from the afterglow.
const Colour HighSky{0.155f, 0.175f, 0.31f, 1}, LowSky{0.055f, 0.050f, 0.075f, 1},
    AfterglowColour{0.46f, 0.22f, 0.13f, 1};

Colour ToLinearColour(Colour c) {
    return {std::pow(c.r, 2.2f), std::pow(c.g, 2.2f), std::pow(c.b, 2.2f), c.a};
}

/// Converts light to the colour on the screen. Bright values approach white slowly, as in a photograph.
float ToneMap(float light) { return std::pow(1 - std::exp(-1.6f * light), 1 / 2.2f); }

/// Returns whether a material's colours stay as they are, because it doesn't react to light.
bool IsUnlit(const std::string& material) {
    return material == "Light" || material == "Signs" || material == "Shine" || material == "Lake" ||
           material == "Playbill";
}

/// Returns the name of the material that replaces one which reacts to light.
std::string BakedMaterial(const std::string& material, bool hasTexture) {
    if (material == "Vine") return material;
    return hasTexture ? "Lit" + material : "Light";
}

}  // namespace

/// Returns the colour that a point on a surface has in this light. `colour`: the surface's colour in
/// daylight. Its alpha says how much of the sky the point sees, from 0 to 1.
Colour BakedLight::ColourAt(Vector3 position, Vector3 normal, Colour colour) const {
    // `upwards`: 1 for surfaces that face up, 0 for those that face down.
    const float openness = colour.a, upwards = 0.5f + 0.5f * normal.y;
    Colour light = Lerp(LowSky, HighSky, upwards) * openness;
    const auto addLight = [&](Colour source, float strength) {
        light = {light.r + source.r * strength, light.g + source.g * strength, light.b + source.b * strength,
                 1};
    };
    // The afterglow comes from a wide part of the sky, so it also reaches surfaces that face slightly away
    // from it.
    addLight(AfterglowColour, std::max(0.0f, (Dot(normal, AfterglowDirection) + 0.35f) / 1.35f) * openness);

    for (const LampLight& lamp : m_lamps) {
        const Vector3 toLamp = lamp.position - position;
        // 0 at the lamp, 1 at the end of its range.
        const float rangeShare = toLamp.Length() / lamp.range;
        if (rangeShare >= 1) continue;
        // Like the afterglow, a lamp also reaches surfaces that face slightly away from it.
        const float facing = std::max(0.0f, (Dot(normal, Unit(toLamp)) + 0.25f) / 1.25f);
        // Light weakens with the squared distance. The minimum keeps it from getting too bright at the lamp.
        // `fade` makes it end at the lamp's range.
        const float squaredDistance = std::max(toLamp.SquaredLength(), 0.3f);
        const float fade = 1 - rangeShare * rangeShare * rangeShare * rangeShare;
        addLight(lamp.colour, lamp.intensity * facing * fade * fade / squaredDistance);
    }
    const Colour surfaceColour = ToLinearColour(colour);
    return {ToneMap(surfaceColour.r * light.r), ToneMap(surfaceColour.g * light.g),
            ToneMap(surfaceColour.b * light.b), 1};
}

/// Returns a copy of the prop that looks lit, although the client draws it without lights: this light is in
/// its vertex colours, and its materials don't react to other light.
Prop BakedLight::Bake(const Prop& prop) const {
    Prop baked = prop;
    baked.parts.clear();
    for (const auto& [material, surface] : prop.parts) {
        if (IsUnlit(material)) {
            baked.parts[material].Append(surface);
            continue;
        }
        Surface lit = surface;
        for (size_t i = 0; i < lit.VertexCount(); ++i)
            lit.colours[i] = ToUnlitColour(ColourAt(lit.positions[i], lit.normals[i], lit.colours[i]));
        const bool hasTexture = !surface.coordinates.empty();
        baked.parts[BakedMaterial(material, hasTexture)].Append(lit);
    }
    return baked;
}

}  // namespace content
