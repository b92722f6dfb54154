#pragma once

#include <set>

#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/FigureRecords.h"
#include "client/config/avatar/ModelHandlers.h"
#include "session/figure/ShapeLimits.h"
#include "session/figure/Wardrobe.h"

namespace Hotfix {

/// An invisible body that the fitting room shapes with the services of the avatar editor.
///
/// No animation moves this body. So every difference from the rest pose is a change by the user, which
/// Write() includes in the text of the look.
class BodyShape {
public:
    using Control = Telvo::Zuzi::QEL::Config::Define::Avatar::ControlItem;
    using ControlType = Control::ControlType;
    using Shape = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarTemplateData;
    using Face = LOM::Ivra::WebFaceData;
    using FaceNodes = std::vector<LOM::Ivra::NodeInfoData>;

    /// Creates an invisible body in its rest pose. `faceBones` are the names of the bones in the face; all
    /// others belong to the body.
    BodyShape(const Wardrobe::Body& body, std::set<std::string> faceBones, ShapeLimits limits);
    ~BodyShape();
    BodyShape(const BodyShape&) = delete;

    /// Returns the shape as the first two pieces of Look::surfaceEx, each followed by "#".
    std::string Write() const;
    /// Gives the body the shape in `surfaceEx`, which has the format of Look::surfaceEx. Ignores colours in
    /// this text.
    void Read(const std::string& surfaceEx);

    /// Moves a control of the avatar editor to `sliderPosition`: 0 is its lower limit, 0.5 the rest pose, and
    /// 1 its upper limit. If the control is mirrored, the matching bone on the other side changes, too.
    void Set(const Control& control, float sliderPosition);
    /// Returns the slider position that Set() would need for the current shape.
    float ValueOf(const Control& control) const;
    void Reset(ControlType part);
    /// Replaces the face or the body by a ready-made one.
    void Apply(const Shape& shape);
    /// Replaces the face by a generated one, within the limits of the editor's controls.
    void ApplyFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes);
    /// Returns whether at least one of the bones in `face` exists on this body. Otherwise, the face is
    /// unusable.
    bool CanApplyFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes) const;
    /// Returns the face in the format of generated faces: position, rotation and scale of each bone, as
    /// differences from the rest pose.
    Face WriteFace(const FaceNodes& nodes) const;

private:
    using Bones = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarBoneIniData::Bones;

    engine::Transform* Find(const std::string& bone) const;
    const Bones& RestPose() const;
    void StandOnFeet();

    const int32_t m_staticId;
    const std::set<std::string> m_faceBones;
    const ShapeLimits m_limits;
    engine::Ref<engine::SceneObject> m_root;
    Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarBonesData m_bones;
};

}  // namespace Hotfix
