#pragma once

#include "content/generators/figure/Binding.h"
#include "content/generators/figure/Body.h"

namespace content {

/// How the bones move each place on and around the body. Whatever lies on it takes its weights from here, so
/// that layers move as one and none comes through the next.
class BodySkin {
public:
    BodySkin(const Build& build, const Skeleton& skeleton, const BodyField& body);

    void Bind(Surface& surface) const;
    /// For cloth that hangs from the hips around both legs: in front it goes with the leg that is further
    /// forward, behind with the other.
    void BindSkirt(Surface& surface) const;

private:
    BoneWeights At(Vector3 place) const;

    const Build& m_build;
    const Skeleton& m_skeleton;
    Surface m_surface;
};

}  // namespace content
