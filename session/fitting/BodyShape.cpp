#include "session/fitting/BodyShape.h"

#include <algorithm>
#include <cmath>

#include "client/avatar/face/FigureObject.h"
#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/AvatarBoneUtils.h"
#include "client/avatar/service/ICustomizeAvatarService.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonData.h"
#include "engine/render/animation/Animator.h"

namespace Hotfix {

using engine::SceneObject;
using engine::Transform;
using engine::Vector3;
using namespace Telvo::Zuzi::QEL;
using Avatar::AvatarBodyFaceMaker;
using Avatar::AvatarBoneUtils;
using Config::Define::Avatar::AvatarBoneIniData;
using Config::Define::Avatar::BoneIniData;
using Config::Define::Avatar::BoneItem;
using Config::Define::Avatar::UnsetNumber;
using CustomizeAvatar::Protocol::ICustomizeAvatarService;
using CustomizeAvatar::Protocol::SYMMETRY_TYPE;
using Control = BodyShape::Control;

namespace {

/// The rest pose and the texts of looks hold the values of bones multiplied by this factor.
constexpr float Factor = AvatarBodyFaceMaker::Factor;
/// The axes of a vector, to go through them by index.
constexpr float Vector3::*Axes[] = {&Vector3::x, &Vector3::y, &Vector3::z};

std::shared_ptr<ICustomizeAvatarService> Service() {
    return Telvo::APPFramework::ServiceManager::Get<ICustomizeAvatarService>();
}

/// The limits between which a control changes a bone's scale, rotation or position. They are relative to the
/// rest pose; for scales, they are factors.
struct ControlRange {
    Vector3 min, max;
    /// The value that leaves the bone in its rest pose.
    float neutral = 0;

    /// Returns the range of a control. A control changes only one bone, so its arrays have one element.
    static ControlRange Of(const Control& control) {
        switch (control.ctrlFactor) {
            case Control::CONTROL_FACTOR_SCALE:
                return {.min = control.scaleMin[0], .max = control.scaleMax[0], .neutral = 1};
            case Control::CONTROL_FACTOR_ROTATION:
                return {.min = control.rotationMin[0], .max = control.rotationMax[0]};
            default:
                return {.min = control.positionMin[0], .max = control.positionMax[0]};
        }
    }

    /// Returns whether the control changes this axis.
    bool Has(float Vector3::*axis) const { return min.*axis != UnsetNumber && max.*axis != UnsetNumber; }

    /// Converts the position of a slider to a value: 0 is the lower limit, 0.5 the rest pose, and 1 the upper
    /// limit.
    float ValueAt(float Vector3::*axis, float sliderPosition) const {
        return sliderPosition < 0.5f ? engine::Lerp(min.*axis, neutral, sliderPosition * 2)
                                     : engine::Lerp(neutral, max.*axis, sliderPosition * 2 - 1);
    }
    /// Converts a value to the position of the slider, from 0 to 1; the opposite of ValueAt().
    float SliderPositionOf(float Vector3::*axis, float value) const {
        // The middle stands for the rest pose. Each half of the slider goes from there to one of the limits.
        constexpr float Middle = 0.5f;
        const bool isBelowRest = value < neutral;
        const float limit = isBelowRest ? min.*axis : max.*axis;
        if (limit == neutral) return Middle;
        const float fromMiddle = engine::Clamp01((value - neutral) / (limit - neutral)) / 2;
        return isBelowRest ? Middle - fromMiddle : Middle + fromMiddle;
    }
};

/// Multiplies a vector by `Factor` and converts it to text. Returns an empty text if the result equals
/// `rest`, which has already been multiplied: the text of a look only contains changes to the rest pose.
std::string WriteVector(Vector3 value, Vector3 rest) {
    // Differences up to this size are only rounding errors.
    constexpr float Tolerance = 0.2f;
    bool hasChanged = false;
    std::vector<std::string> numbers;
    for (float Vector3::*axis : Axes) {
        const float number = std::round(value.*axis * Factor * 10) / 10;  // one decimal place
        hasChanged |= std::abs(number - rest.*axis) > Tolerance;
        numbers.push_back(engine::ToText(number));
    }
    return hasChanged ? "(" + engine::Join(numbers, ",") + ")" : "";
}

/// Returns which value the matching bone on the other side of the body gets: the same or the negated one.
/// Mirroring negates x of positions, and y and z of rotations. A negated scale would turn the bone inside
/// out.
SYMMETRY_TYPE SymmetryOf(Control::ControlFactor factor, int32_t axis) {
    const bool isNegated = (factor == Control::CONTROL_FACTOR_POSITION && axis == 0) ||
                           (factor == Control::CONTROL_FACTOR_ROTATION && axis != 0);
    return isNegated ? SYMMETRY_TYPE::SYMMETRY_TYPE_0 : SYMMETRY_TYPE::SYMMETRY_TYPE_1;
}

/// Sets one axis of a bone's scale, rotation or position. `twin` is the matching bone on the other side,
/// which gets the mirrored value, or null if only one bone changes.
void SetBone(Control::ControlFactor factor, Transform* bone, Transform* twin, float value, int32_t axis) {
    const SYMMETRY_TYPE symmetry = SymmetryOf(factor, axis);
    switch (factor) {
        case Control::CONTROL_FACTOR_SCALE:
            Service()->SetBoneScale(bone, twin, value, axis, symmetry);
            break;
        case Control::CONTROL_FACTOR_ROTATION:
            Service()->SetBoneRotation(bone, twin, value, axis, symmetry);
            break;
        default:
            Service()->SetBonePosition(bone, twin, value, axis, symmetry);
    }
}

/// Returns the bone's scale, rotation or position.
Vector3 ReadBone(Control::ControlFactor factor, const Transform& bone) {
    switch (factor) {
        case Control::CONTROL_FACTOR_SCALE:
            return bone.LocalScale();
        case Control::CONTROL_FACTOR_ROTATION:
            return engine::ToSignedDegrees(bone.LocalEuler());
        default:
            return bone.LocalPosition();
    }
}

/// Returns the rotation or position to which a control's limits are relative. For scales, the limits are
/// absolute. `rest` has the bone's rest pose, multiplied by `Factor`.
Vector3 OriginOf(Control::ControlFactor factor, const BoneIniData& rest) {
    switch (factor) {
        case Control::CONTROL_FACTOR_SCALE:
            return {};
        case Control::CONTROL_FACTOR_ROTATION:
            return rest.rotation / Factor;
        default:
            return rest.pos / Factor;
    }
}

/// Converts a position or rotation of a ready-made shape, which is relative to the rest pose, to an absolute
/// one. Also multiplies it by `Factor`, as `rest` is.
void MakeAbsolute(Vector3& value, Vector3 rest) {
    for (float Vector3::*axis : Axes) {
        if (value.*axis != UnsetNumber) value.*axis = value.*axis * Factor + rest.*axis;
    }
}

/// Returns the name of the bone that a point of a face moves. If the point moves a left and a right bone,
/// returns the left one. Generated faces name their points by these bones.
std::string BoneNameOf(const LOM::Ivra::NodeInfoData& point) {
    return LOM::Ivra::BoneNames(point.m_path).front();
}

}  // namespace

BodyShape::BodyShape(const Wardrobe::Body& body, std::set<std::string> faceBones, ShapeLimits limits)
    : m_staticId(body.staticId), m_faceBones(std::move(faceBones)), m_limits(std::move(limits)) {
    SceneObject* root = engine::Instantiate(body.model->Root());
    m_root = root;
    root->SurviveSceneLoads();
    // No animation may move this body: Write() takes every difference from the rest pose for a change by the
    // user.
    if (const auto animator = root->GetComponent<engine::Animator>()) animator->SetEnabled(false);
    root->Walk(/*withInactive=*/true,
               [this](SceneObject& bone) { m_bones.BoneDic.try_emplace(bone.Name(), &bone.Transform()); });
    // Raising or lowering this bone moves the whole body.
    m_bones.RotateRoot = m_bones.BoneDic["Body"];
    AvatarBoneUtils::ResetBone(m_staticId, &root->Transform());

    // Set `Footsteps`, the ground, and `Foottoe`, the sole of a foot. StandOnFeet() uses both to keep the
    // feet on the ground.
    m_bones.Footsteps = &root->Transform();
    const auto foot = m_bones.BoneDic["left_foot"];
    if (!foot) return;
    Transform& sole = SceneObject::Create("Sole", &foot->Owner())->Transform();
    const Vector3 position = foot->Position();
    sole.SetPosition({position.x, root->Transform().Position().y, position.z});
    m_bones.Foottoe = &sole;
}

BodyShape::~BodyShape() {
    if (m_root) m_root->Destroy();
}

Transform* BodyShape::Find(const std::string& bone) const {
    const auto found = m_bones.BoneDic.find(bone);
    return found == m_bones.BoneDic.end() ? nullptr : found->second.Get();
}

/// Returns position, rotation and scale of all bones in the rest pose, by name. All values are multiplied by
/// `Factor`.
const BodyShape::Bones& BodyShape::RestPose() const {
    return AvatarBoneIniData::GetIniBoneData(m_staticId, m_root->Transform());
}

/// Raises or lowers the body so that its feet are on the ground, after a change of its shape.
void BodyShape::StandOnFeet() {
    m_bones.RotateRoot->SetLocalPosition({});
    AvatarBodyFaceMaker::StandOnFeet(m_bones.RotateRoot.Get(), m_bones.Footsteps.Get(),
                                     m_bones.Foottoe.Get());
}

// --- Conversion from and to texts

std::string BodyShape::Write() const {
    engine::JsonData table = engine::JsonData::Object();
    for (const auto& [name, rest] : RestPose()) {
        const Transform* bone = Find(name);
        const bool isRoot = bone == m_bones.RotateRoot.Get() || bone == &m_root->Transform();
        if (!bone || isRoot) continue;

        const std::string position = WriteVector(bone->LocalPosition(), rest.pos);
        const std::string scale = WriteVector(bone->LocalScale(), rest.scale);
        // Write rotations only for the face, because animations rotate the bones of the body.
        std::string rotation;
        if (m_faceBones.contains(name))
            rotation = WriteVector(engine::ToSignedDegrees(bone->LocalEuler()), rest.rotation);

        const bool hasChanged = !position.empty() || !scale.empty() || !rotation.empty();
        if (!hasChanged) continue;
        // The keys of the rows are numbers, counted from 0.
        engine::JsonData& row = table[engine::ToText(table.Count())];
        row["controlname"] = name;
        row["position"] = position;
        row["rotation"] = rotation;
        row["scale"] = scale;
    }
    // The text of a look has three pieces with "#" between them: bones, height and colours. The caller adds
    // the colours.
    const float height = m_bones.RotateRoot->LocalPosition().y;
    return table.Write() + "#" + engine::ToText(height) + "#";
}

void BodyShape::Read(const std::string& surfaceEx) {
    AvatarBoneUtils::ResetBone(m_staticId, &m_root->Transform());
    AvatarBodyFaceMaker::MakeBodyFace(m_bones.BoneDic, m_bones.RotateRoot.Get(), surfaceEx, [](int32_t) {});
    StandOnFeet();
}

// --- Controls of the avatar editor

void BodyShape::Set(const Control& control, float sliderPosition) {
    // Each control changes one bone, so its arrays have one element.
    const std::string& name = control.controlName[0];
    Transform* bone = Find(name);
    if (!bone) return;
    // Some controls also change the matching bone on the other side of the body.
    const bool changesBothSides = control.mirror[0] == 1;
    Transform* twin = changesBothSides ? Find(MirroredBone(name)) : nullptr;

    const auto rest = RestPose().find(name);
    const Vector3 origin = rest == RestPose().end() ? Vector3() : OriginOf(control.ctrlFactor, rest->second);
    const ControlRange range = ControlRange::Of(control);
    for (int32_t i = 0; i < 3; ++i) {
        if (!range.Has(Axes[i])) continue;
        const float value = origin.*Axes[i] + range.ValueAt(Axes[i], sliderPosition);
        SetBone(control.ctrlFactor, bone, twin, value, i);
    }
    StandOnFeet();
}

float BodyShape::ValueOf(const Control& control) const {
    // The middle of a slider stands for the rest pose.
    constexpr float Middle = 0.5f;
    const Transform* bone = Find(control.controlName[0]);
    const auto rest = RestPose().find(control.controlName[0]);
    if (!bone || rest == RestPose().end()) return Middle;

    const Vector3 value = ReadBone(control.ctrlFactor, *bone) - OriginOf(control.ctrlFactor, rest->second);
    // Set() moves all axes of a control together, so the first one tells the slider's position.
    const ControlRange range = ControlRange::Of(control);
    for (float Vector3::*axis : Axes) {
        if (range.Has(axis)) return range.SliderPositionOf(axis, value.*axis);
    }
    return Middle;
}

/// Gives the face or the body its rest pose again.
void BodyShape::Reset(ControlType part) {
    AvatarBoneUtils::ResetBone(m_staticId, &m_root->Transform(), part, m_faceBones);
    StandOnFeet();
}

void BodyShape::Apply(const Shape& shape) {
    if (!shape.model) return;
    Reset(shape.controlType);
    for (const auto& [id, bones] : shape.model->allBoneData) {
        std::vector<BoneItem> items = bones;
        for (BoneItem& item : items) {
            const auto rest = RestPose().find(item.controlName);
            if (rest == RestPose().end()) continue;
            MakeAbsolute(item.position, rest->second.pos);
            MakeAbsolute(item.rotation, rest->second.rotation);
            // Scales are absolute already. This only multiplies them by `Factor`.
            MakeAbsolute(item.scale, {});
        }
        Service()->CustomizeAvatarByTemplate(shape.controlType, m_bones, items, m_faceBones, [](int32_t) {});
    }
    StandOnFeet();
}

// --- Generated faces

bool BodyShape::CanApplyFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes) const {
    return std::ranges::any_of(nodes, [&](const LOM::Ivra::NodeInfoData& node) {
        const std::string name = BoneNameOf(node);
        return Find(name) && std::ranges::find(face.m_name, name) != face.m_name.end();
    });
}

void BodyShape::ApplyFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes) {
    Reset(ControlType::CONTROL_HEAD);
    const bool woman = m_staticId == Config::Define::Avatar::AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
    LOM::Ivra::FigureObject figure(woman ? LOM::Ivra::GenderType::Female : LOM::Ivra::GenderType::Male,
                                   /*head=*/nullptr, &m_root->Transform(), nodes);
    figure.SetPartBone(face);

    // Generated faces can exceed the limits of the editor's controls.
    for (const std::string& name : m_faceBones) {
        Transform* bone = Find(name);
        const auto rest = RestPose().find(name);
        if (!bone || rest == RestPose().end()) continue;
        m_limits.ClampBone(*bone, rest->second.pos / Factor, rest->second.rotation / Factor);
    }
}

BodyShape::Face BodyShape::WriteFace(const FaceNodes& nodes) const {
    Face face;
    // The service sends its faces with this id and type.
    face.m_id = 1;
    face.m_type = "face";
    for (const LOM::Ivra::NodeInfoData& node : nodes) {
        const std::string name = BoneNameOf(node);
        const Transform* bone = Find(name);
        const auto rest = RestPose().find(name);
        if (!bone || rest == RestPose().end()) continue;

        // Generated faces hold differences from the rest pose, so convert the values to such differences.
        const Vector3 position = bone->LocalPosition() - rest->second.pos / Factor;
        const Vector3 rotation = engine::ToSignedDegrees(bone->LocalEuler()) - rest->second.rotation / Factor;
        const Vector3 scale = bone->LocalScale() - rest->second.scale / Factor;
        face.m_name.push_back(name);
        auto& values = face.m_faceNodeDatas.emplace_back();
        for (const Vector3& value : {position, rotation, scale})
            values.push_back({value.x, value.y, value.z});
    }
    return face;
}

}  // namespace Hotfix
