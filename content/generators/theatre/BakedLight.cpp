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

}  // namespace

Colour BakedLight::ColourAt(Vector3 position, Vector3 normal, Colour colour) const {
    const float open = colour.a, up = 0.5f + 0.5f * normal.y;
    Colour light = Lerp(LowSky, HighSky, up) * open;
    const auto add = [&](Colour more, float strength) {
        light = {light.r + more.r * strength, light.g + more.g * strength, light.b + more.b * strength, 1};
    };
    // The afterglow comes from a wide part of the sky, so it also reaches surfaces that face slightly away
    // from it.
    add(Glow, std::max(0.0f, (Dot(normal, Afterglow) + 0.35f) / 1.35f) * open);
    for (const LampLight& lamp : m_lamps) {
        const Vector3 way = lamp.position - position;
        const float far = way.Length() / lamp.range;
        if (far >= 1) continue;
        const float facing = std::max(0.0f, (Dot(normal, Unit(way)) + 0.25f) / 1.25f);
        const float end = 1 - far * far * far * far;
        add(lamp.colour, lamp.intensity * facing * end * end / std::max(way.SquaredLength(), 0.3f));
    }
    const Colour own = ToLinearColour(colour);
    return {ToneMap(own.r * light.r), ToneMap(own.g * light.g), ToneMap(own.b * light.b), 1};
}

Prop BakedLight::Bake(const Prop& prop) const {
    Prop shone = prop;
    shone.parts.clear();
    for (const auto& [material, surface] : prop.parts) {
        const bool pictured = !surface.coordinates.empty() && material != "Vine";
        if (material == "Light" || material == "Signs" || material == "Shine" || material == "Lake" ||
            material == "Playbill") {
            shone.parts[material].Append(surface);
            continue;
        }
        Surface lit = surface;
        for (size_t i = 0; i < lit.VertexCount(); ++i)
            lit.colours[i] = ToUnlitColour(ColourAt(lit.positions[i], lit.normals[i], lit.colours[i]));
        shone.parts[pictured ? "Lit" + material : material == "Vine" ? "Vine" : "Light"].Append(lit);
    }
    return shone;
}

}  // namespace content
