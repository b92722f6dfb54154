#include "content/generators/figure/BodySkin.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "content/generators/shape/Polygonise.h"

namespace content {

BodySkin::BodySkin(const BodyMeasures& measures, const Skeleton& skeleton, const BodyField& body)
    : m_measures(measures), m_skeleton(skeleton) {
    // The bones that move clothes.
    constexpr const char* Bones[] = {"hips",      "spine", "chest",     "neck",      "shoulder", "upper_arm",
                                     "lower_arm", "hand",  "upper_leg", "lower_leg", "foot"};
    // A coarse mesh of the body. Clothes take their bone weights from its vertices: see WeightsAt().
    const float halfWidth = measures.Wrist().x + 0.08f;
    m_surface = Polygonise(SmoothUnion(0.02f, {body.torso, body.arms, body.legs, body.neck}),
                           {{-halfWidth, -0.06f, -0.20f}, {halfWidth, measures.neck + 0.12f, 0.20f}}, 0.020f);

    std::vector<BoneCapsule> capsules = BoneCapsules(skeleton, measures, Bones);
    for (BoneCapsule& bone : capsules) {
        // Let the upper legs begin a little below the hip joints. Otherwise, the buttocks, and clothes that
        // end there, would move with the legs instead of the hips.
        if (skeleton.bones[bone.bone].name.ends_with("upper_leg"))
            bone.from = Lerp(bone.from, bone.to, 0.16f);
    }
    content::Bind(m_surface, capsules, /*softness=*/0.045f);
}

/// Returns the bone weights that the body has near a position.
BoneWeights BodySkin::WeightsAt(Vector3 position) const {
    float nearestSquared = 1e9f;
    for (const Vector3& p : m_surface.positions)
        nearestSquared = std::min(nearestSquared, (p - position).SquaredLength());

    // Average the weights of the nearest vertex and of all vertices that are at most 24 mm further away. With
    // the nearest vertex's weights alone, cloth between two limbs would fold.
    const float reach = std::sqrt(nearestSquared) + 0.024f;
    std::map<uint16_t, float> weights;  // by bone
    for (size_t i = 0; i < m_surface.VertexCount(); ++i) {
        const float squared = (m_surface.positions[i] - position).SquaredLength();
        if (squared > reach * reach) continue;
        const float share = std::pow(1 - std::sqrt(squared) / reach, 2.0f);
        const BoneWeights& bound = m_surface.weights[i];
        for (size_t k = 0; k < bound.bones.size(); ++k) {
            if (bound.weights[k] > 0) weights[bound.bones[k]] += bound.weights[k] * share;
        }
    }
    return BoneWeights::Strongest(weights);
}

void BodySkin::Bind(Surface& surface) const {
    surface.weights.clear();
    for (const Vector3& position : surface.positions) surface.weights.push_back(WeightsAt(position));
}

/// Binds cloth that hangs from the hips around both legs.
void BodySkin::BindSkirt(Surface& surface) const {
    const auto find = [&](const char* bone) { return static_cast<uint16_t>(m_skeleton.Find(bone)); };
    const uint16_t hips = find("hips");
    const uint16_t skirtFront = find("skirt_front"), skirtBack = find("skirt_back");
    const uint16_t leftLeg = find("left_upper_leg"), rightLeg = find("right_upper_leg");

    surface.weights.clear();
    for (const Vector3& position : surface.positions) {
        // `hangWeight` is 0 where the cloth moves with the hips and 1 where it hangs around the legs. In
        // between, it is the weight that the leg bones have on the body under the cloth.
        const BoneWeights body = WeightsAt(position);
        const bool isBelowHips = position.y < m_measures.leg.y - 0.12f;
        float hangWeight = isBelowHips ? 1.0f : 0.0f;
        for (size_t i = 0; i < body.bones.size() && hangWeight < 1; ++i) {
            if (body.bones[i] == leftLeg || body.bones[i] == rightLeg) hangWeight += body.weights[i];
        }

        // Hanging cloth moves with the skirt's bones in front and at the back, and with a leg at the sides.
        const Vector3 out = Unit({position.x, 0, position.z * 1.2f});
        const float skirtShare = out.z * out.z;
        const uint16_t skirt = out.z > 0 ? skirtFront : skirtBack;
        const uint16_t leg = position.x > 0 ? rightLeg : leftLeg;
        surface.weights.push_back(
            {{hips, skirt, leg},
             {1 - hangWeight, hangWeight * skirtShare, hangWeight * (1 - skirtShare), 0}});
    }
}

}  // namespace content
