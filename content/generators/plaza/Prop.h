#pragma once

#include <map>
#include <string>

#include "content/generators/shape/Solids.h"

namespace content {

/// Angles in radians.
constexpr float FullCircle = 6.2831853f, QuarterCircle = 1.5707963f;

/// A collider of a prop: a box, a ball, or an upright pillar with round ends. While it is between the
/// third-person camera and the local player, the prop fades.
struct PropCollider {
    enum class Shape { Box, Ball, Pillar };

    Vector3 middle, size;
    Shape shape = Shape::Box;
    /// Whether people walk on this collider instead of being stopped by it.
    bool isFloor = false;
    /// Rotation in degrees, for slopes.
    Vector3 euler{};
    /// Whether only the camera hits this collider. People can walk through it.
    bool isOnlyForCamera = false;
    /// Whether the camera ignores this collider. It also ignores all colliders that end below
    /// `CameraIgnoresUpTo`.
    bool isIgnoredByCamera = false;

    /// Height above the ground in metres, up to which the camera ignores colliders. Things that end below it
    /// hide at most the player's legs.
    static constexpr float CameraIgnoresUpTo = 1.05f;
};

/// Position and rotation of a person or a thing. `turn` is the angle about the vertical axis, in degrees.
struct PlaceAndTurn {
    Vector3 position;
    float turn;
};

struct LampLight {
    Vector3 position;
    Colour colour;
    float intensity, range;
};

/// A model that a scene can contain many times: surfaces by material, and the colliders, lamps and separate
/// parts that belong to them.
///
/// The town square uses only a few materials, since each one costs a draw call. "Rough" is for stone, plaster
/// and tiles, "Smooth" for painted wood and iron, "Soft" for cloth and leaves. "Flat" looks like "Smooth" but
/// casts no shadow; it is for things that lie flat on walls. "Light" looks the same by day and by night; add
/// its surfaces with AddUnlit(), which converts their colours. "Shine" is light that is added to what is
/// behind it. Surfaces have texture coordinates only if their material has a texture, as "Windows", "Signs"
/// and "Paving" do.
struct Prop {
    std::string name;
    std::map<std::string, Surface> parts;
    std::vector<PropCollider> colliders;
    std::vector<LampLight> lamps;
    /// Parts of this prop that fade alone when they hide the player. Each becomes a prop of its own, and must
    /// be placed where this one is.
    std::vector<Prop> separateParts;
    /// Whether the prop hangs above the ground, so that people can see it from below.
    bool hangs = false;

    void Add(const std::string& material, Surface surface, Colour colour = Colour::White());
    /// Adds the triangles of another prop, but not its colliders and lamps.
    void Add(const Prop& other, const Matrix& place);
    /// Adds a surface that always shows exactly its own colours, by day and by night.
    void AddUnlit(Surface surface, Colour colour = Colour::White());

    /// Adds a box that stops people.
    void AddBoxCollider(Vector3 low, Vector3 high) { colliders.push_back({(low + high) * 0.5f, high - low}); }
    /// Adds an invisible box that keeps people from jumping over the prop. The camera ignores it.
    void AddInvisibleWall(Vector3 low, Vector3 high) {
        AddBoxCollider(low, high);
        colliders.back().isIgnoredByCamera = true;
    }
    /// Adds a box around something above people's heads. Only the camera hits it.
    void AddCameraBox(Vector3 low, Vector3 high) {
        AddBoxCollider(low, high);
        colliders.back().isOnlyForCamera = true;
    }
    void AddPillarCollider(Vector3 foot, float radius, float height) {
        colliders.push_back({foot + Vector3{0, height / 2, 0},
                             {radius * 2, height, radius * 2},
                             PropCollider::Shape::Pillar});
    }

    /// Stores in the alpha of each vertex colour how much of the sky the vertex sees. Only this prop, its
    /// separate parts and, if `onGround` is true, the ground at y = 0 can hide the sky. Things farther away
    /// than `reach` metres have no effect.
    Prop& BakeOcclusion(float reach, bool onGround = true);
    /// Stores in the alpha of each vertex colour how much of the sky the vertex sees, for props that stand
    /// together and hide the sky from each other.
    static void BakeOcclusion(const std::vector<Prop*>& props, float reach, bool onGround = true);
    /// Returns the prop's triangles in square tiles of `size` metres. The name of each tile is the prop's
    /// name with a number. Use this for wide props, which would be slow to draw: each pixel of an object is
    /// lit by all lamps that reach any part of the object.
    std::vector<Prop> SplitIntoTiles(float size) const;
    /// Returns the triangles that have to be drawn, by material. Leaves out those that nobody can see, unless
    /// their shadow is needed.
    std::map<std::string, Surface> VisibleParts() const;
};

/// Returns a slightly different shade of the colour for each `seed`. `amount` is the greatest change of the
/// brightness: with 0.1, it changes by up to 10 %.
Colour VaryColour(Colour colour, uint32_t seed, float amount = 0.08f);

/// Returns the vertex colour with which the material "Light" shows `colour`.
Colour ToUnlitColour(Colour colour);

}  // namespace content
