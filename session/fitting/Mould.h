#pragma once

#include <set>

#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/FigureRecords.h"
#include "client/config/avatar/ModelHandlers.h"
#include "session/figure/Limits.h"
#include "session/figure/Wardrobe.h"

namespace Hotfix {

/// A body in its resting pose, which the editor's services shape.
///
/// No clip moves it: whatever differs from how its bones rest is the user's own, and goes into the look's
/// text.
class Mould {
public:
    using Control = Telvo::Zuzi::QEL::Config::Define::Avatar::ControlItem;
    using ControlType = Control::ControlType;
    using Shape = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarTemplateData;
    using Face = LOM::Ivra::WebFaceData;
    using FaceNodes = std::vector<LOM::Ivra::NodeInfoData>;

    /// Nothing of it is seen. `faceBones` belong to the face, all others to the body.
    Mould(const Wardrobe::Body& body, std::set<std::string> faceBones, Limits limits);
    ~Mould();
    Mould(const Mould&) = delete;

    /// The shape in a look's surface text, with a "#" at its end.
    std::string Write() const;
    void Read(const std::string& surfaceEx);

    /// From 0, the control's lower limit, over 0.5, where the bone rests, to 1. A bone on the other side
    /// follows.
    void Set(const Control& control, float share);
    float ShareOf(const Control& control) const;
    void Reset(ControlType part);
    /// A ready-made face or body takes the place of the present one.
    void Take(const Shape& shape);
    /// The same with the points of a generated face, as far as the controls would go.
    void TakeFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes);
    /// Whether any of the points is one of this face.
    bool Knows(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes) const;
    /// The points that aren't at rest.
    Face WriteFace(const FaceNodes& nodes) const;

private:
    using Bones = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarBoneIniData::Bones;

    engine::Transform* Find(const std::string& bone) const;
    const Bones& Rest() const;
    void StandOnFeet();

    const int32_t m_staticId;
    const std::set<std::string> m_faceBones;
    const Limits m_limits;
    engine::Ref<engine::SceneObject> m_root;
    Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarBonesData m_bones;
};

}  // namespace Hotfix
