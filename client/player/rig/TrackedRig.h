#pragma once

#include <vector>

#include "client/framework/Singleton.h"

namespace Telvo::APPFramework::InputSDK {

/// How a rig should follow the head. Default: as the device supports it; ThreeDof: rotation only; SixDof:
/// rotation and position. The client ignores this value and always uses what the device reports.
BOOST_DEFINE_ENUM_CLASS(TrackingKind, Default, ThreeDof, SixDof)

/// Base class of InputSDK::Player and VR::Player that knows where the user's head, eyes and feet are. `T` is
/// the derived class.
template <typename T>
class TrackedRig : public VR::Singleton2<T> {
public:
    using Origin = TrackingKind;

    Origin origin = Origin::Default;
    /// The rig's origin, which moves when the user walks or turns. By default the rig's own object.
    engine::Ref<engine::Transform> trackingOriginTransform;
    /// The interlining: an object between the origin and the head. The poses that the device reports are
    /// relative to the interlining.
    engine::Ref<engine::Transform> trackingInterliningTransform;
    engine::Ref<engine::SceneObject> leftEye, rightEye;
    /// Objects that can be the user's head. The first active one is used.
    std::vector<engine::Ref<engine::Transform>> hmdTransforms;

    /// Returns the user's head: the first active object in `hmdTransforms`, or null if there is none.
    engine::Maybe<engine::Transform> hmdTransform() const;
    /// Returns the height of the head above the origin as in the real world: that in the scene, divided by
    /// the origin's scale. Returns 0 without a head.
    float eyeHeight() const;
    /// Returns where the user's feet probably are: below the head, at the height of the rig's origin. Without
    /// a head, returns the origin's position.
    engine::Vector3 feetPositionGuess() const;
    /// Returns the direction in which the body probably faces: that of the head, projected onto the floor.
    /// The vector isn't normalised.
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
