#pragma once

#include "content/generators/figure/Garment.h"

namespace content {

// Everything that is worn below the waist.

/// Makes the bare legs below the height `from`.
Garment BareLegs(const Model& m, float from);
/// Makes a skirt that falls in soft pleats from the hips to the height `hem`. `hemRadius` is its radius
/// there, `pleats` the number of pleats.
Garment Skirt(const Model& m, float hem, float hemRadius, float pleats);
/// Makes trousers. `width` is the additional room around the legs, in metres. `turnUps` adds turn-ups and
/// back pockets, as jeans have them.
std::vector<Garment> Trousers(const Model& m, float width, bool turnUps);
/// Makes shorts that end just above the knee, with bare legs below.
std::vector<Garment> Shorts(const Model& m);
/// Makes joggers: trousers with a knitted band around the ankles.
std::vector<Garment> Joggers(const Model& m);
/// Makes shoes with white soles and tongues.
std::vector<Garment> Sneakers(const Model& m);
/// Makes boots that reach over the ankle.
std::vector<Garment> Boots(const Model& m);

}  // namespace content
