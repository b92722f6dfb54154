#pragma once

#include <map>
#include <string>

#include "content/generators/shape/Solids.h"

namespace content {

/// What people meet of a prop: a box, an upright ball, or a pillar. Where it comes between the own figure and
/// the camera that follows it, the prop fades.
struct Solid {
    enum class Shape { Box, Ball, Pillar };

    Vector3 middle, size;
    Shape shape = Shape::Box;
    /// One walks on it instead of being stopped.
    bool floor = false;
    /// In degrees; for slopes.
    Vector3 euler{};
    /// People pass it; only the camera meets it.
    bool hangs = false;
    /// The camera looks past it. So it does when something ends below LooksOver.
    bool unseen = false;

    /// In metres: what is no higher hides legs at most.
    static constexpr float LooksOver = 1.05f;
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
    /// What is fixed to it and fades by itself, at the same place.
    std::vector<Prop> apart;
    /// It doesn't stand on the ground: one may look at it from below.
    bool hangs = false;

    void Add(const std::string& material, Surface surface, Colour colour = Colour::White());
    /// Its triangles only.
    void Add(const Prop& other, const Matrix& place);
    /// As bright as its colours, day and night.
    void Glow(Surface surface, Colour colour = Colour::White());

    /// A box from corner to corner that stops people.
    void Block(Vector3 low, Vector3 high) { solids.push_back({(low + high) * 0.5f, high - low}); }
    /// The same where nothing is drawn, so that nobody jumps over.
    void Guard(Vector3 low, Vector3 high) {
        Block(low, high);
        solids.back().unseen = true;
    }
    /// A box over people's heads.
    void Hang(Vector3 low, Vector3 high) {
        Block(low, high);
        solids.back().hangs = true;
    }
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
    /// What has to be drawn: the triangles that somebody may see or that throw a shadow.
    std::map<std::string, Surface> SeenParts() const;
};

/// A colour that differs a little from piece to piece.
Colour Vary(Colour colour, uint32_t seed, float amount = 0.08f);

/// What a vertex of the material "Light" has to be given so that this colour shows.
Colour Shown(Colour colour);

}  // namespace content
