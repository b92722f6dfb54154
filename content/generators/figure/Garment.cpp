#include "content/generators/figure/Garment.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Simplify.h"

namespace content {

/// Returns the name that the meshes of a slot have in model files. The client knows the parts of figures by
/// these names.
const char* SlotName(Slot slot) {
    constexpr const char* Names[SlotCount] = {
        "hair_mesh",      "face_mesh",       "head_mesh",   "body_mesh",      "hips_mesh",
        "upper_leg_mesh", "lower_leg_mesh",  "foot_mesh",   "upper_arm_mesh", "lower_arm_mesh",
        "left_hand_mesh", "right_hand_mesh", "EyeOrnament", "BackOrnament",   "lower_hair_mesh"};
    return Names[static_cast<int>(slot)];
}

/// Returns the distance from (x, y) to a rectangle around the origin, negative inside. `round`: the radius of
/// the corners of the rectangle.
float RectangleDistance(float x, float y, float halfWidth, float halfHeight, float round) {
    const float dx = std::fabs(x) - halfWidth + round, dy = std::fabs(y) - halfHeight + round;
    return std::hypot(std::max(dx, 0.0f), std::max(dy, 0.0f)) + std::min(std::max(dx, dy), 0.0f) - round;
}

std::function<float(Vector3)> KeepBetween(float low, float high) {
    return [=](Vector3 p) { return std::max(low - p.y, p.y - high); };
}

namespace {

/// Multiplies the colours of a surface by `shade`.
void Tint(Surface& surface, Colour shade) {
    for (Colour& colour : surface.colours) colour = colour * shade;
}

/// Returns the inside of a surface: slightly smaller, facing inwards, and dark because little light gets
/// there.
Surface Lining(Surface surface) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        surface.positions[i] -= surface.normals[i] * 0.003f;
        // Alpha is the ambient occlusion: little light from the surroundings gets there.
        surface.colours[i] = surface.colours[i] * Colour{0.55f, 0.55f, 0.55f, 0.4f};
    }
    return std::move(surface.Flip());
}

/// Returns the triangles whose three corners are all where `region` is negative. Doesn't cut any triangles,
/// because a lining needs the same triangles as its cloth.
Surface TrianglesInside(const Surface& surface, const std::function<float(Vector3)>& region) {
    const auto isInside = [&](uint32_t vertex) { return region(surface.positions[vertex]) < 0; };
    std::vector<uint32_t> corners;
    for (auto corner = surface.triangles.begin(); corner != surface.triangles.end(); corner += 3) {
        if (std::all_of(corner, corner + 3, isInside)) corners.insert(corners.end(), corner, corner + 3);
    }
    return surface.ExtractTriangles(corners);
}

/// Cuts off the part of a surface where `beyond` is negative, and returns it.
Surface CutOff(Surface& from, const std::function<float(Vector3)>& beyond) {
    auto [taken, rest] = Cut(std::move(from), beyond);
    from = std::move(rest);
    return taken;
}

/// Splits a garment along the borders between the parts of the figure that it covers. `slot` is the slot of
/// garments that stay whole.
std::vector<std::pair<Slot, Surface>> SplitIntoSlots(const Model& model, Pattern pattern, Slot slot,
                                                     Surface surface) {
    const BodyMeasures& b = model.measures;
    std::vector<std::pair<Slot, Surface>> result;
    if (pattern == Pattern::Top) {
        // Cut the arms off along a nearly vertical plane. The arms are held out obliquely, so a plane at a
        // right angle to them would also cut through the hips.
        const float armhole = b.shoulder.x + 0.004f;
        const auto beyondArmhole = [=](Vector3 p) {
            return armhole - std::fabs(p.x) - (p.y - b.shoulder.y) * 0.15f;
        };
        const auto beyondElbow = [elbow = b.Elbow(), arm = b.ArmDirection()](Vector3 p) {
            return Dot(elbow - MirrorToRight(p), arm);
        };
        Surface arms = CutOff(surface, beyondArmhole);
        Surface lowerArms = CutOff(arms, beyondElbow);
        result.emplace_back(Slot::UpperArm, std::move(arms));
        result.emplace_back(Slot::LowerArm, std::move(lowerArms));
        slot = Slot::Body;
    } else if (pattern == Pattern::Bottom) {
        const auto belowHips = [=](Vector3 p) { return p.y - b.leg.y + 0.075f - 0.25f * std::fabs(p.x); };
        const auto belowKnees = [=](Vector3 p) { return p.y - b.knee.y; };
        Surface legs = CutOff(surface, belowHips);
        Surface lowerLegs = CutOff(legs, belowKnees);
        result.emplace_back(Slot::UpperLeg, std::move(legs));
        result.emplace_back(Slot::LowerLeg, std::move(lowerLegs));
        slot = Slot::Hips;
    } else if (pattern == Pattern::Shoes) {
        slot = Slot::Foot;
    } else if (pattern == Pattern::Hands) {
        const auto onLeftSide = [](Vector3 p) { return p.x; };
        result.emplace_back(Slot::LeftHand, CutOff(surface, onLeftSide));
        slot = Slot::RightHand;
    }
    result.emplace_back(slot, std::move(surface));
    return result;
}

/// Sets the bone weights of a garment, depending on which bones have to move it.
void BindGarment(const Model& model, Garment::Binding binding, Surface& surface) {
    switch (binding) {
        case Garment::Binding::Body:
            model.skin.Bind(surface);
            break;
        case Garment::Binding::Skirt:
            model.skin.BindSkirt(surface);
            break;
        case Garment::Binding::Chest:
            BindTo(surface, model.skeleton.Find("chest"));
            break;
        case Garment::Binding::Hand:
            Bind(surface, BoneCapsules(model.skeleton, model.measures, HandBones), /*softness=*/0.009f);
            break;
        case Garment::Binding::Foot:
            Bind(surface, BoneCapsules(model.skeleton, model.measures, FootBones), /*softness=*/0.025f);
            break;
    }
}

/// Returns a function that limits how long the edges of triangles may be at a position. The limit is that of
/// Garment::longestEdge, but lower at the joints, so that the cloth bends well, and around the neckline.
std::function<float(Vector3)> ClothEdgeLength(const BodyMeasures& b, const Garment& garment) {
    const std::array joints{b.shoulder, b.Elbow(), b.leg, b.knee};
    const std::array wristAndAnkle{b.Wrist(), b.ankle};
    const Vector3 neckline{0, b.neck, 0.015f};
    return [=, garmentLimit = garment.longestEdge](Vector3 p) {
        float longest = garmentLimit ? garmentLimit(p) : 0.100f;
        for (const Vector3& joint : joints)
            if (Distance(p, joint) < 0.11f) longest = std::min(longest, 0.046f);
        // At wrists and ankles, larger triangles would let hands and feet poke through.
        for (const Vector3& end : wristAndAnkle)
            if (Distance(p, end) < 0.07f) longest = std::min(longest, 0.038f);
        if (Distance(p, neckline) < 0.105f) longest = std::min(longest, 0.022f);
        return longest;
    };
}

/// Returns the mesh of a garment, without colours.
Surface GarmentMesh(const Model& model, const Garment& garment) {
    // Cut hems, cuffs and necklines before simplifying the mesh: while the triangles are small, the edges get
    // smooth.
    Surface cloth = Polygonise(garment.field, garment.box, garment.cell);
    const size_t uncutTriangles = cloth.TriangleCount();
    for (const auto& keep : {garment.keep, garment.secondKeep}) {
        if (keep) cloth = Cut(std::move(cloth), keep).first;
    }

    // Use twice as many triangles as the garment asks for: the fitting room shows clothes from close by.
    // Distant figures use simpler meshes anyway. The number is for the uncut solid, so take only the share of
    // it that is left.
    const size_t triangles = 2 * garment.triangles * cloth.TriangleCount() / uncutTriangles;

    // Simplify one half and mirror it. Otherwise, one cuff could get wider than the other, and collars
    // crooked.
    cloth = Cut(std::move(cloth), [](Vector3 p) { return -p.x; }).first;
    // Put the vertices of the cut exactly into the middle, where Weld() joins both halves.
    for (Vector3& position : cloth.positions) {
        if (position.x < 1e-4f) position.x = 0;
    }
    Simplify(cloth, {.triangles = triangles / 2,
                     .longestEdge = ClothEdgeLength(model.measures, garment),
                     .isRightHalf = true});
    cloth.Append(cloth.Mirrored()).Weld();

    // Cut the mesh along the edges of the coloured areas. This moves some vertices away from the garment's
    // surface. SnapTo() then moves them back, or the lining would show through.
    for (const Area& area : garment.areas) {
        auto [inside, outside] = Cut(std::move(cloth), area.inside);
        cloth = std::move(inside.Append(outside).Weld());
    }
    SnapTo(garment.field, cloth, garment.cell);
    return cloth;
}

/// Paints cloth white, and darker in its folds. `field`: the solid whose surface the cloth is.
void ShadeCloth(Surface& cloth, const Field& field) {
    cloth.Paint(Colour::White());
    ShadeFolds(cloth, field, /*reach=*/0.03f);

    // The alpha of the vertex colours is the ambient occlusion, so it darkens folds only in ambient light.
    // Darken the colours too, because lamps also light the folds.
    for (Colour& colour : cloth.colours) {
        const float light = 0.65f + 0.35f * colour.a;
        colour = {colour.r * light, colour.g * light, colour.b * light, colour.a};
    }
}

/// Returns a lining where the inside of a garment is visible: in collars from above, in skirts from below.
/// For other garments, it is empty.
Surface VisibleLining(const Model& model, const Garment& garment, const Surface& cloth) {
    // Tops have a collar. Bare arms are cut like a top, but are skin.
    const bool hasCollar = garment.pattern == Pattern::Top && garment.material != "Skin";
    if (hasCollar) {
        const auto aroundNeck = [neck = model.measures.neck](Vector3 p) {
            return std::max(neck - 0.045f - p.y, DistanceFromNeck(p) - 0.125f);
        };
        return Lining(TrianglesInside(cloth, aroundNeck));
    }
    if (garment.lined) {
        constexpr float SeenHeight = 0.28f;  // metres above the lowest point
        const float lowest = std::ranges::min_element(cloth.positions, {}, &Vector3::y)->y;
        const auto lowerPart = [=](Vector3 p) { return p.y - lowest - SeenHeight; };
        return Lining(TrianglesInside(cloth, lowerPart));
    }
    return {};
}

/// Splits a garment along the edges of its coloured areas, and gives each part its colour. Returns the parts
/// with their materials.
std::vector<std::pair<std::string, Surface>> SplitByColour(const Garment& garment, Surface cloth) {
    std::vector<std::pair<std::string, Surface>> parts;
    for (auto area = garment.areas.rbegin(); area != garment.areas.rend(); ++area) {  // topmost area first
        Surface part = CutOff(cloth, area->inside);
        Tint(part, area->shade);
        parts.emplace_back(area->material.empty() ? garment.material : area->material, std::move(part));
    }
    Tint(cloth, garment.shade);
    parts.emplace_back(garment.material, std::move(cloth));
    return parts;
}

}  // namespace

/// Makes the meshes of a garment, with colours and bone weights: one for each slot and material.
std::vector<Piece> MakePieces(const Model& model, const Garment& garment) {
    Surface cloth = GarmentMesh(model, garment);
    BindGarment(model, garment.binding, cloth);
    ShadeCloth(cloth, garment.field);

    // Add the lining after the hems, or its edges would get hems, too.
    const Surface lining = VisibleLining(model, garment, cloth);
    if (garment.keep && garment.hem > 0) AddHems(cloth, garment.hem);
    if (!lining.triangles.empty()) cloth.Append(lining);

    std::vector<Piece> pieces;
    for (auto& [material, part] : SplitByColour(garment, std::move(cloth))) {
        if (part.triangles.empty()) continue;
        for (auto& [slot, surface] : SplitIntoSlots(model, garment.pattern, garment.slot, std::move(part))) {
            if (!surface.triangles.empty()) pieces.push_back({slot, material, std::move(surface)});
        }
    }
    return pieces;
}

}  // namespace content
