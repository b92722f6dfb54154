#pragma once

#include "content/generators/figure/Binding.h"
#include "content/generators/figure/Body.h"

namespace content {

/// The bone weights for every position on and around the body. Clothes take their weights from here, so that
/// all layers move alike and none pokes through the next.
class BodySkin {
public:
    BodySkin(const BodyMeasures& measures, const Skeleton& skeleton, const BodyField& body);

    void Bind(Surface& surface) const;
    /// Binds cloth that hangs from the hips around both legs. Its front follows the leg that is further
    /// forward, its back the other one.
    void BindSkirt(Surface& surface) const;

private:
    BoneWeights WeightsAt(Vector3 position) const;

    const BodyMeasures& m_measures;
    const Skeleton& m_skeleton;
    Surface m_surface;
};

}  // namespace content
