#include "content/generators/theatre/BakedLight.h"

#include <algorithm>
#include <cmath>

namespace content {

namespace {

/// Direction of the afterglow. The sun has just set behind the lake, to the left of the stage.
const Vector3 Afterglow = Vector3{-0.42f, 0.24f, 0.88f}.Normalised();
const Colour HighSky{0.155f, 0.175f, 0.31f, 1}, LowSky{0.055f, 0.050f, 0.075f, 1},
    Glow{0.46f, 0.22f, 0.13f, 1};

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

Colour BakedLight::ColourAt(Vector3 position, Vector3 normal, Colour colour) const {
    const float openness = colour.a, up = 0.5f + 0.5f * normal.y;
    Colour light = Lerp(LowSky, HighSky, up) * openness;
    const auto add = [&](Colour source, float strength) {
        light = {light.r + source.r * strength, light.g + source.g * strength, light.b + source.b * strength,
                 1};
    };
    // The afterglow comes from a wide part of the sky, so it also reaches surfaces that face slightly away
    // from it.
    add(Glow, std::max(0.0f, (Dot(normal, Afterglow) + 0.35f) / 1.35f) * openness);

    for (const LampLight& lamp : m_lamps) {
        const Vector3 way = lamp.position - position;
        // 0 at the lamp, 1 at the end of its range.
        const float far = way.Length() / lamp.range;
        if (far >= 1) continue;
        const float facing = std::max(0.0f, (Dot(normal, Unit(way)) + 0.25f) / 1.25f);
        // Light weakens with the squared distance. This factor makes it fade to nothing at the end of the
        // range.
        const float fade = 1 - far * far * far * far;
        add(lamp.colour, lamp.intensity * facing * fade * fade / std::max(way.SquaredLength(), 0.3f));
    }
    const Colour own = ToLinearColour(colour);
    return {ToneMap(own.r * light.r), ToneMap(own.g * light.g), ToneMap(own.b * light.b), 1};
}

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
