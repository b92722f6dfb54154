#pragma once

#include <map>
#include <string>

#include "content/generators/shape/Solids.h"

namespace content {

/// A thing that stands in a scene, made once and placed as often as wanted: triangles by material.
///
/// Materials that show a picture need texture coordinates on all their surfaces; the others have none.
struct Prop {
    std::string name;
    std::map<std::string, Surface> parts;

    void Add(const std::string& material, Surface surface, Colour colour = Colour::White());
    void Add(const Prop& other, const Matrix& place);
    /// How much each place sees of the sky, with the prop alone on the ground.
    Prop& Shade(float reach, bool onGround = true);
    /// The same in squares of `size` metres, named after their number: what is wide has all lamps in reach,
    /// and pays for them at every pixel.
    std::vector<Prop> Tiles(float size) const;
};

/// A colour that differs a little from piece to piece.
Colour Vary(Colour colour, uint32_t seed, float amount = 0.08f);

}  // namespace content
