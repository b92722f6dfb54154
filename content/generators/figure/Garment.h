#pragma once

#include <optional>

#include "content/generators/figure/BodySkin.h"
#include "content/generators/shape/Polygonise.h"

namespace content {

/// A part of the figure with a mesh of its own. An item, such as a jacket or a hat, replaces the meshes of
/// all slots that it takes.
enum class Slot {
    Hair,
    Face,
    Head,
    Body,
    Hips,
    UpperLeg,
    LowerLeg,
    Foot,
    UpperArm,
    LowerArm,
    LeftHand,
    RightHand,
    Eyes,      // glasses
    Back,      // bags
    LowerHair  // the part of the hair that shows below hats
};
constexpr int SlotCount = 15;
const char* SlotName(Slot slot);

/// The triangles of a garment that belong to the same slot (part of the figure) and have the same material.
struct Piece {
    Slot slot;
    std::string material;
    Surface surface;
};

/// Returns the horizontal distance of a position from the axis of the neck, in metres.
inline float DistanceFromNeck(Vector3 p) { return std::hypot(p.x, p.z + 0.012f); }

/// How a garment is divided into slots (parts of the figure): a top, for example, into body, upper arms and
/// lower arms. `Whole` garments stay in one slot.
enum class Pattern { Top, Bottom, Shoes, Hands, Whole };

/// An area of a garment with a colour of its own and a sharp edge.
struct Area {
    std::function<float(Vector3)> inside;  // negative inside the area
    std::string material;                  // if empty, the garment's material
    Colour shade = Colour::White();
};

/// A piece of clothing, or of bare skin, described as a solid. MakePieces() turns it into meshes with bone
/// weights, one or more for each slot.
struct Garment {
    Field field;
    Box box;
    std::function<float(Vector3)> keep;  // negative where there is cloth; null keeps everything
    std::function<float(Vector3)>
        secondKeep;      // a second `keep`, for bands that are narrower than the triangles
    float hem = 0.012f;  // depth of the hems along the edges of `keep` and `secondKeep`, in metres
    bool lined = false;  // has an inside that is visible from below
    float cell = 0.009f;
    size_t triangles = 1000;
    /// Returns how long the edges of triangles may be at a position, in metres. If null, they may be 0.1 m
    /// long. Small `areas` need small triangles: an area without any vertex in it gets lost.
    std::function<float(Vector3)> longestEdge;
    std::string material;
    Colour shade = Colour::White();
    std::vector<Area> areas;
    Pattern pattern = Pattern::Whole;
    Slot slot = Slot::Body;  // only for Pattern::Whole
    enum class Binding { Body, Skirt, Chest, Hand, Foot } binding = Binding::Body;
};

/// Returns the distance from (x, y) to a rectangle around the origin, negative inside. `round`: the radius of
/// the corners of the rectangle.
float RectangleDistance(float x, float y, float halfWidth, float halfHeight, float round);
/// Returns a function for Garment::keep: only the cloth between two heights is left.
std::function<float(Vector3)> KeepBetween(float low, float high);

/// The body that clothes are made for.
struct Model {
    BodyMeasures measures;
    Skeleton skeleton{measures};
    BodyField body = MakeBodyField(measures);
    BodySkin skin{measures, skeleton, body};

    explicit Model(const BodyMeasures& measures) : measures(measures) {}
    Model(const Model&) = delete;
};

std::vector<Piece> MakePieces(const Model& model, const Garment& garment);

}  // namespace content
