#include "content/generators/plaza/Prop.h"

#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Openness.h"

namespace content {

void Prop::Add(const std::string& material, Surface surface, Colour colour) {
    if (surface.colours.empty()) surface.Paint(Colour::White());
    for (Colour& own : surface.colours) own = own * colour;
    parts[material].Append(surface);
}

void Prop::Add(const Prop& other, const Matrix& place) {
    for (const auto& [material, surface] : other.parts)
        parts[material].Append(Surface(surface).Transform(place));
}

Prop& Prop::Shade(float reach, bool onGround) {
    std::vector<Surface*> surfaces;
    for (auto& [material, surface] : parts) surfaces.push_back(&surface);
    BakeOpenness(surfaces, reach, onGround);
    return *this;
}

size_t Prop::TriangleCount() const {
    size_t count = 0;
    for (const auto& [material, surface] : parts) count += surface.TriangleCount();
    return count;
}

Colour Vary(Colour colour, uint32_t seed, float amount) {
    const float light = 1 + (Random(seed) - 0.5f) * 2 * amount;
    const float warm = (Random(seed + 7919) - 0.5f) * amount * 0.6f;
    return {colour.r * (light + warm), colour.g * light, colour.b * (light - warm), colour.a};
}

}  // namespace content
