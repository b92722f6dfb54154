#include "content/generators/figure/Garment.h"

#include <algorithm>
#include <cmath>

#include "content/generators/shape/Cut.h"
#include "content/generators/shape/Simplify.h"

namespace content {

const char* SlotName(Slot slot) {
    constexpr const char* Names[SlotCount] = {
        "hair_mesh",      "face_mesh",       "head_mesh",   "body_mesh",      "hips_mesh",
        "upper_leg_mesh", "lower_leg_mesh",  "foot_mesh",   "upper_arm_mesh", "lower_arm_mesh",
        "left_hand_mesh", "right_hand_mesh", "EyeOrnament", "BackOrnament",   "lower_hair_mesh"};
    return Names[static_cast<int>(slot)];
}

namespace {

void Tint(Surface& surface, Colour shade) {
    for (Colour& colour : surface.colours) colour = colour * shade;
}

/// The same from inside, where little light comes.
Surface Lining(Surface surface) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        surface.positions[i] -= surface.normals[i] * 0.003f;
        surface.colours[i] = surface.colours[i] * Colour{0.55f, 0.55f, 0.55f, 0.4f};
    }
    return std::move(surface.Flip());
}

/// The triangles that lie below zero, as they are: a lining has to follow its cloth.
Surface PartBelow(const Surface& surface, const std::function<float(Vector3)>& side) {
    std::vector<uint32_t> corners;
    for (auto corner = surface.triangles.begin(); corner != surface.triangles.end(); corner += 3) {
        if (std::all_of(corner, corner + 3, [&](uint32_t i) { return side(surface.positions[i]) < 0; }))
            corners.insert(corners.end(), corner, corner + 3);
    }
    return surface.Part(corners);
}

Vector3 OnRight(Vector3 p) { return {std::fabs(p.x), p.y, p.z}; }

/// Cuts off what lies beyond a joint and gives it to another slot.
Surface Take(Surface& from, const std::function<float(Vector3)>& beyond) {
    auto [taken, rest] = Cut(std::move(from), beyond);
    from = std::move(rest);
    return taken;
}

std::vector<std::pair<Slot, Surface>> ToSlots(const Model& model, Pattern pattern, Slot slot,
                                              Surface surface) {
    const Build& b = model.build;
    std::vector<std::pair<Slot, Surface>> result;
    const auto beyond = [](Vector3 joint, Vector3 along) {
        return [=](Vector3 p) { return Dot(joint - OnRight(p), along); };
    };
    if (pattern == Pattern::Top) {
        const Vector3 arm = b.ArmDirection();
        // The armhole stands upright; a cut across the arm's direction would meet the hips.
        const float armhole = b.shoulder.x + 0.004f;
        Surface arms =
            Take(surface, [=](Vector3 p) { return armhole - std::fabs(p.x) - (p.y - b.shoulder.y) * 0.15f; });
        Surface lower = Take(arms, beyond(b.Elbow(), arm));
        result.emplace_back(Slot::UpperArm, std::move(arms));
        result.emplace_back(Slot::LowerArm, std::move(lower));
        slot = Slot::Body;
    } else if (pattern == Pattern::Bottom) {
        Surface legs =
            Take(surface, [=](Vector3 p) { return p.y - b.leg.y + 0.075f - 0.25f * std::fabs(p.x); });
        Surface lower = Take(legs, [=](Vector3 p) { return p.y - b.knee.y; });
        result.emplace_back(Slot::UpperLeg, std::move(legs));
        result.emplace_back(Slot::LowerLeg, std::move(lower));
        slot = Slot::Hips;
    } else if (pattern == Pattern::Shoes) {
        slot = Slot::Foot;
    } else if (pattern == Pattern::Hands) {
        result.emplace_back(Slot::LeftHand, Take(surface, [](Vector3 p) { return p.x; }));
        slot = Slot::RightHand;
    }
    result.emplace_back(slot, std::move(surface));
    return result;
}

void BindTo(const Model& model, Garment::Hold hold, Surface& surface) {
    switch (hold) {
        case Garment::Hold::Body:
            model.skin.Bind(surface);
            break;
        case Garment::Hold::Skirt:
            model.skin.BindSkirt(surface);
            break;
        case Garment::Hold::Chest:
            BindTo(surface, model.skeleton.Find("chest"));
            break;
        case Garment::Hold::Hand:
            Bind(surface, ReachOf(model.skeleton, model.build, HandBones), 0.009f);
            break;
        case Garment::Hold::Foot:
            Bind(surface, ReachOf(model.skeleton, model.build, FootBones), 0.025f);
            break;
    }
}

/// The cloth without colours. It is cut while its triangles are small, so that edges run smoothly.
Surface Shape(const Model& model, const Garment& garment) {
    Surface cloth = Polygonise(garment.field, garment.box, garment.cell);
    const size_t uncut = cloth.TriangleCount();
    for (const auto& keep : {garment.keep, garment.also}) {
        if (keep) cloth = Cut(std::move(cloth), keep).first;
    }
    // In the fitting room each corner shows; from afar there are fewer of them anyway.
    const size_t triangles = 2 * garment.triangles * cloth.TriangleCount() / uncut;
    // Both sides are alike: chance would make one cuff wider than the other, and collars crooked.
    cloth = Cut(std::move(cloth), [](Vector3 p) { return -p.x; }).first;
    for (Vector3& place : cloth.positions) {
        if (place.x < 1e-4f) place.x = 0;
    }
    // Fine enough to bend at the joints, and finer where a neckline lies on the shoulders.
    const Build& b = model.build;
    const Vector3 joints[] = {b.shoulder, b.Elbow(), b.leg, b.knee}, ends[] = {b.Wrist(), b.ankle};
    Simplify(cloth,
             {.triangles = triangles / 2,
              .longestEdge =
                  [&](Vector3 p) {
                      float longest = garment.edge ? garment.edge(p) : 0.100f;
                      for (const Vector3& joint : joints)
                          if (Distance(p, joint) < 0.11f) longest = std::min(longest, 0.046f);
                      // Or hands and feet would come through.
                      for (const Vector3& end : ends)
                          if (Distance(p, end) < 0.07f) longest = std::min(longest, 0.038f);
                      return Distance(p, {0, b.neck, 0.015f}) < 0.105f ? std::min(longest, 0.022f) : longest;
                  },
              .half = true});
    cloth.Append(cloth.Mirrored()).Weld();
    // Where colours part, vertices are pulled along the edges: they come back onto the cloth here, or its
    // lining would show through.
    for (const Area& area : garment.areas) {
        auto [inside, outside] = Cut(std::move(cloth), area.inside);
        cloth = std::move(inside.Append(outside).Weld());
    }
    SnapTo(garment.field, cloth, garment.cell);
    return cloth;
}

}  // namespace

std::vector<Piece> Tailor(const Model& model, const Garment& garment) {
    const Build& b = model.build;
    Surface whole = Shape(model, garment);
    BindTo(model, garment.hold, whole);

    whole.Paint(Colour::White());
    Shade(whole, garment.field, 0.03f);
    // Lamps shine into folds, too: there the shade has to be painted.
    for (Colour& colour : whole.colours) {
        const float open = 0.65f + 0.35f * colour.a;
        colour = {colour.r * open, colour.g * open, colour.b * open, colour.a};
    }
    // One can look into skirts from below and into collars from above.
    Surface lining;
    if (garment.pattern == Pattern::Top && garment.material != "Skin") {
        lining = Lining(PartBelow(whole, [&](Vector3 p) {
            return std::max(b.neck - 0.045f - p.y, std::hypot(p.x, p.z + 0.012f) - 0.125f);
        }));
    } else if (garment.lined) {
        constexpr float Seen = 0.28f;
        const float lowest = std::ranges::min_element(whole.positions, {}, &Vector3::y)->y;
        lining = Lining(PartBelow(whole, [=](Vector3 p) { return p.y - lowest - Seen; }));
    }
    if (garment.keep && garment.hem > 0) AddHems(whole, garment.hem);
    if (!lining.triangles.empty()) whole.Append(lining);
    std::vector<std::pair<std::string, Surface>> coloured;
    for (auto area = garment.areas.rbegin(); area != garment.areas.rend(); ++area) {  // later ones lie on top
        Surface part = Take(whole, area->inside);
        Tint(part, area->shade);
        coloured.emplace_back(area->material.empty() ? garment.material : area->material, std::move(part));
    }
    Tint(whole, garment.shade);
    coloured.emplace_back(garment.material, std::move(whole));

    std::vector<Piece> pieces;
    for (auto& [material, part] : coloured) {
        if (part.triangles.empty()) continue;
        for (auto& [slot, surface] : ToSlots(model, garment.pattern, garment.slot, std::move(part))) {
            if (!surface.triangles.empty()) pieces.push_back({slot, material, std::move(surface)});
        }
    }
    return pieces;
}

}  // namespace content
