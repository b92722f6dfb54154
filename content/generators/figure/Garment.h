#pragma once

#include <optional>

#include "content/generators/figure/BodySkin.h"
#include "content/generators/shape/Polygonise.h"

namespace content {

/// A part of the figure that is worn and replaced as one mesh.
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
    // What is worn on top
    Eyes,
    Back,
    LowerHair  // stays below hats
};
constexpr int SlotCount = 15;
const char* SlotName(Slot slot);

/// Triangles of one slot in one material.
struct Piece {
    Slot slot;
    std::string material;
    Surface surface;
};

/// Which slots a garment is cut into.
enum class Pattern { Top, Bottom, Shoes, Hands, Whole };

/// A coloured area on a garment; it ends in a clean line.
struct Area {
    std::function<float(Vector3)> inside;  // below zero there
    std::string material;
    Colour shade = Colour::White();
};

/// Something soft that is worn, or the skin itself: one solid, from which triangles, bone weights and slots
/// follow.
struct Garment {
    Field field;
    Box box;
    std::function<float(Vector3)> keep;  // below zero where there is cloth; everything without it
    std::function<float(Vector3)> also;  // the other side of a band that is narrower than the triangles
    float hem = 0.012f;                  // depth of the edges that these make
    bool lined = false;                  // one can look into it from below
    float cell = 0.009f;
    size_t triangles = 1000;
    /// The longest edge of a triangle where that is less than usual: cuts need triangles that are smaller
    /// than what they part.
    std::function<float(Vector3)> edge;
    std::string material;
    Colour shade = Colour::White();
    std::vector<Area> areas;
    Pattern pattern = Pattern::Whole;
    Slot slot = Slot::Body;  // of a whole one
    enum class Hold { Body, Skirt, Chest, Hand, Foot } hold = Hold::Body;
};

/// What everybody needs who dresses a figure.
struct Model {
    Build build;
    Skeleton skeleton{build};
    BodyField body = MakeBody(build);
    BodySkin skin{build, skeleton, body};

    explicit Model(const Build& build) : build(build) {}
    Model(const Model&) = delete;
};

std::vector<Piece> Tailor(const Model& model, const Garment& garment);

}  // namespace content
