#pragma once

#include <map>
#include <string>

#include "content/generators/shape/Solids.h"

namespace content {

/// What people meet of a prop: a box, an upright ball, or a pillar.
struct Solid {
    enum class Shape { Box, Ball, Pillar };

    Vector3 middle, size;
    Shape shape = Shape::Box;
    /// One walks on it instead of being stopped.
    bool floor = false;
    /// In degrees; for slopes.
    Vector3 euler{};
    /// People pass it; only the camera that follows them meets it. The others of its prop have to be the
    /// same.
    bool hangs = false;
};

/// Where somebody stands or sits, and the way they look, in degrees.
struct StandPlace {
    Vector3 position;
    float turn;
};

struct LampLight {
    Vector3 place;
    Colour colour;
    float intensity, range;
};

/// A thing that stands in a scene, made once and placed as often as wanted: triangles by material, and what
/// belongs to them.
///
/// The square gets by with few materials, since each costs a draw. "Rough" is stone, plaster and tiles,
/// "Smooth" painted wood and iron, "Flat" the same where it lies on walls and throws no shadow, "Soft" cloth
/// and leaves. "Light" is as bright as its colour says, and "Shine" falls on what is behind it. "Windows" and
/// "Signs" show pictures and need texture coordinates, which the others don't have.
struct Prop {
    std::string name;
    std::map<std::string, Surface> parts;
    std::vector<Solid> solids;
    std::vector<LampLight> lamps;
    /// What the camera that follows people does when this is in its way: it draws in, or the thing fades, or
    /// neither, since it is too thin or too low.
    static constexpr const char *DrawsIn = "", *Fades = "Transparent", *Overlooked = "NoCheckCameraCollision";
    const char* tag = DrawsIn;

    void Add(const std::string& material, Surface surface, Colour colour = Colour::White());
    /// Its triangles only.
    void Add(const Prop& other, const Matrix& place);
    /// As bright as its colours, day and night.
    void Glow(Surface surface, Colour colour = Colour::White());

    /// A box from corner to corner that stops people.
    void Block(Vector3 low, Vector3 high) { solids.push_back({(low + high) * 0.5f, high - low}); }
    void Pillar(Vector3 foot, float radius, float height) {
        solids.push_back(
            {foot + Vector3{0, height / 2, 0}, {radius * 2, height, radius * 2}, Solid::Shape::Pillar});
    }

    /// How much each place sees of the sky, with the prop alone on the ground.
    Prop& Shade(float reach, bool onGround = true);
    /// The same for things that stand together.
    static void Shade(const std::vector<Prop*>& props, float reach, bool onGround = true);
    /// The same in squares of `size` metres, named after their number: what is wide has all lamps in reach,
    /// and pays for them at every pixel.
    std::vector<Prop> Tiles(float size) const;
};

/// A colour that differs a little from piece to piece.
Colour Vary(Colour colour, uint32_t seed, float amount = 0.08f);

/// What a vertex of the material "Light" has to be given so that this colour shows.
Colour Shown(Colour colour);

}  // namespace content
