#pragma once

#include <vector>

#include "client/framework/Singleton.h"

namespace Telvo::APPFramework::InputSDK {

/// How much of the head a rig follows: as the device says, only its turns, or its moves too.
BOOST_DEFINE_ENUM_CLASS(TrackingKind, Default, ThreeDof, SixDof)

/// Where the user's head, eyes and feet are: what the rig `T` and its small twin have in common.
template <typename T>
class TrackedRig : public VR::Singleton2<T> {
public:
    using Origin = TrackingKind;

    Origin origin = Origin::Default;
    /// What walking and turning moves; the rig itself unless the scene says otherwise.
    engine::Ref<engine::Transform> trackingOriginTransform;
    /// Below the origin and above the head: the space in which the device reports poses.
    engine::Ref<engine::Transform> trackingInterliningTransform;
    engine::Ref<engine::SceneObject> leftEye, rightEye;
    /// The first active one is the head.
    std::vector<engine::Ref<engine::Transform>> hmdTransforms;

    /// None when no head is active.
    engine::Maybe<engine::Transform> hmdTransform() const;
    /// Above the origin, in the origin's own measure; 0 without a head.
    float eyeHeight() const;
    /// On the origin's floor, below the head.
    engine::Vector3 feetPositionGuess() const;
    /// Along the floor, of any length: where the body faces.
    engine::Vector3 bodyDirectionGuess() const;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(TrackedRig, (VR::Singleton2<T>),
                         (origin, trackingOriginTransform, trackingInterliningTransform, leftEye, rightEye,
                          hmdTransforms),
                         (), ())

protected:
    engine::Transform& OriginTransform() const;
};

}  // namespace Telvo::APPFramework::InputSDK
