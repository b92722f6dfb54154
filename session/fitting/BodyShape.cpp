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
using Config::Define::Avatar::BoneItem;
using Config::Define::Avatar::UnsetNumber;
using CustomizeAvatar::Protocol::ICustomizeAvatarService;
using CustomizeAvatar::Protocol::SYMMETRY_TYPE;
using Control = BodyShape::Control;

namespace {

constexpr float Factor = AvatarBodyFaceMaker::Factor;
constexpr float Vector3::*Axes[] = {&Vector3::x, &Vector3::y, &Vector3::z};

std::shared_ptr<ICustomizeAvatarService> Service() {
    return Telvo::APPFramework::ServiceManager::Get<ICustomizeAvatarService>();
}

/// What a control changes on a bone: its scale, rotation or position. The limits are relative to the rest
/// pose; for scales, they are factors.
struct Change {
    Vector3 (Transform::*read)() const;
    void (ICustomizeAvatarService::*write)(Transform*, Transform*, float, int32_t, SYMMETRY_TYPE);
    Vector3 least, most;
    /// The value that leaves the bone in its rest pose.
    float none = 0;

    static Change Of(const Control& control) {
        switch (control.ctrlFactor) {
            case Control::CONTROL_FACTOR_SCALE:
                return {&Transform::LocalScale, &ICustomizeAvatarService::SetBoneScale, control.scaleMin[0],
                        control.scaleMax[0], 1};
            case Control::CONTROL_FACTOR_ROTATION:
                return {&Transform::LocalEuler, &ICustomizeAvatarService::SetBoneRotation,
                        control.rotationMin[0], control.rotationMax[0]};
            default:
                return {&Transform::LocalPosition, &ICustomizeAvatarService::SetBonePosition,
                        control.positionMin[0], control.positionMax[0]};
        }
    }
    bool Has(float Vector3::*axis) const { return least.*axis != UnsetNumber && most.*axis != UnsetNumber; }
    float ValueAt(float Vector3::*axis, float share) const {
        return share < 0.5f ? engine::Lerp(least.*axis, none, share * 2)
                            : engine::Lerp(none, most.*axis, share * 2 - 1);
    }
    float ShareOf(float Vector3::*axis, float value) const {
        const float limit = value < none ? least.*axis : most.*axis;
        if (limit == none) return 0.5f;
        const float way = engine::Clamp01((value - none) / (limit - none)) / 2;
        return value < none ? 0.5f - way : 0.5f + way;
    }
};

/// Converts a vector to text. Returns an empty text if it equals `rest`, its value in the rest pose: the text
/// of a look only contains what the user has changed.
std::string WriteVector(Vector3 value, Vector3 rest) {
    bool changed = false;
    std::vector<std::string> numbers;
    for (float Vector3::*axis : Axes) {
        const float number = std::round(value.*axis * Factor * 10) / 10;
        changed |= std::abs(number - rest.*axis) > 0.2f;
        numbers.push_back(engine::ToText(number));
    }
    return changed ? "(" + engine::Join(numbers, ",") + ")" : "";
}

/// Returns which value the matching bone on the other side of the body gets: the same or the negated one.
/// Mirroring negates x of positions, and y and z of rotations. A negated scale would turn the bone inside
/// out.
SYMMETRY_TYPE SymmetryOf(Control::ControlFactor factor, int32_t axis) {
    const bool turned = factor == Control::CONTROL_FACTOR_POSITION
                            ? axis == 0
                            : factor == Control::CONTROL_FACTOR_ROTATION && axis != 0;
    return turned ? SYMMETRY_TYPE::SYMMETRY_TYPE_0 : SYMMETRY_TYPE::SYMMETRY_TYPE_1;
}

}  // namespace

BodyShape::BodyShape(const Wardrobe::Body& body, std::set<std::string> faceBones, ShapeLimits limits)
    : m_staticId(body.staticId), m_faceBones(std::move(faceBones)), m_limits(std::move(limits)) {
    SceneObject* root = engine::Instantiate(body.model->Root());
    m_root = root;
    root->SurviveSceneLoads();
    if (const auto animator = root->GetComponent<engine::Animator>()) animator->SetEnabled(false);
    root->Walk(true,
               [this](SceneObject& bone) { m_bones.BoneDic.try_emplace(bone.Name(), &bone.Transform()); });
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

const BodyShape::Bones& BodyShape::RestPose() const {
    return AvatarBoneIniData::GetIniBoneData(m_staticId, m_root->Transform());
}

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
        if (!bone || bone == m_bones.RotateRoot.Get() || bone == &m_root->Transform()) continue;
        // Write rotations only for the face, because animations rotate the bones of the body.
        const std::string place = WriteVector(bone->LocalPosition(), rest.pos),
                          size = WriteVector(bone->LocalScale(), rest.scale),
                          turn = m_faceBones.contains(name)
                                     ? WriteVector(engine::ToSignedDegrees(bone->LocalEuler()), rest.rotation)
                                     : "";
        if (place.empty() && size.empty() && turn.empty()) continue;
        engine::JsonData& row = table[engine::ToText(table.Count())];
        row["controlname"] = name;
        row["position"] = place;
        row["rotation"] = turn;
        row["scale"] = size;
    }
    return table.Write() + "#" + engine::ToText(m_bones.RotateRoot->LocalPosition().y) + "#";
}

void BodyShape::Read(const std::string& surfaceEx) {
    AvatarBoneUtils::ResetBone(m_staticId, &m_root->Transform());
    AvatarBodyFaceMaker::MakeBodyFace(m_bones.BoneDic, m_bones.RotateRoot.Get(), surfaceEx, [](int32_t) {});
    StandOnFeet();
}

// --- Controls of the avatar editor

void BodyShape::Set(const Control& control, float share) {
    const std::string& name = control.controlName[0];
    Transform* bone = Find(name);
    if (!bone) return;
    Transform* twin = control.mirror[0] == 1 ? Find(MirroredBone(name)) : nullptr;
    const Change change = Change::Of(control);
    const auto rest = RestPose().find(name);
    const Vector3 from =
        rest == RestPose().end() || control.ctrlFactor == Control::CONTROL_FACTOR_SCALE ? Vector3()
        : control.ctrlFactor == Control::CONTROL_FACTOR_ROTATION ? rest->second.rotation / Factor
                                                                 : rest->second.pos / Factor;
    for (int32_t i = 0; i < 3; ++i) {
        if (!change.Has(Axes[i])) continue;
        (Service().get()->*change.write)(bone, twin, from.*Axes[i] + change.ValueAt(Axes[i], share), i,
                                         SymmetryOf(control.ctrlFactor, i));
    }
    StandOnFeet();
}

float BodyShape::ValueOf(const Control& control) const {
    const Transform* bone = Find(control.controlName[0]);
    const auto rest = RestPose().find(control.controlName[0]);
    if (!bone || rest == RestPose().end()) return 0.5f;
    const Change change = Change::Of(control);
    Vector3 value = (bone->*change.read)();
    if (control.ctrlFactor == Control::CONTROL_FACTOR_ROTATION)
        value = engine::ToSignedDegrees(value) - rest->second.rotation / Factor;
    else if (control.ctrlFactor != Control::CONTROL_FACTOR_SCALE)
        value -= rest->second.pos / Factor;
    for (float Vector3::*axis : Axes) {
        if (change.Has(axis)) return change.ShareOf(axis, value.*axis);
    }
    return 0.5f;
}

void BodyShape::Reset(ControlType part) {
    AvatarBoneUtils::ResetBone(m_staticId, &m_root->Transform(), part, m_faceBones);
    StandOnFeet();
}

void BodyShape::Apply(const Shape& shape) {
    if (!shape.model) return;
    Reset(shape.controlType);
    for (const auto& [id, bones] : shape.model->allBoneData) {
        // In ready-made shapes, positions and rotations are relative to the rest pose. Make them absolute.
        std::vector<BoneItem> items = bones;
        for (BoneItem& item : items) {
            const auto rest = RestPose().find(item.controlName);
            if (rest == RestPose().end()) continue;
            const auto place = [](Vector3& value, Vector3 from) {
                for (float Vector3::*axis : Axes) {
                    if (value.*axis != UnsetNumber) value.*axis = value.*axis * Factor + from.*axis;
                }
            };
            place(item.position, rest->second.pos);
            place(item.rotation, rest->second.rotation);
            place(item.scale, {});
        }
        Service()->CustomizeAvatarByTemplate(shape.controlType, m_bones, items, m_faceBones, [](int32_t) {});
    }
    StandOnFeet();
}

// --- Generated faces

bool BodyShape::CanApplyFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes) const {
    return std::ranges::any_of(nodes, [&](const LOM::Ivra::NodeInfoData& node) {
        const std::string name = LOM::Ivra::BoneNames(node.m_path).front();
        return Find(name) && std::ranges::find(face.m_name, name) != face.m_name.end();
    });
}

void BodyShape::ApplyFace(const LOM::Ivra::BonePointData& face, const FaceNodes& nodes) {
    Reset(ControlType::CONTROL_HEAD);
    const bool woman = m_staticId == Config::Define::Avatar::AvatarDefine::AVATAR_STANDARD_FEMALE_ID;
    LOM::Ivra::FigureObject figure(woman ? LOM::Ivra::GenderType::Female : LOM::Ivra::GenderType::Male,
                                   nullptr, &m_root->Transform(), nodes);
    figure.SetPartBone(face);
    for (const std::string& name : m_faceBones) {
        const auto rest = RestPose().find(name);
        if (Transform* bone = Find(name); bone && rest != RestPose().end())
            m_limits.ClampBone(*bone, rest->second.pos / Factor, rest->second.rotation / Factor);
    }
}

BodyShape::Face BodyShape::WriteFace(const FaceNodes& nodes) const {
    Face face;
    face.m_id = 1;
    face.m_type = "face";
    for (const LOM::Ivra::NodeInfoData& node : nodes) {
        const std::string name = LOM::Ivra::BoneNames(node.m_path).front();
        const Transform* bone = Find(name);
        const auto rest = RestPose().find(name);
        if (!bone || rest == RestPose().end()) continue;
        const Vector3 moves[] = {bone->LocalPosition() - rest->second.pos / Factor,
                                 engine::ToSignedDegrees(bone->LocalEuler()) - rest->second.rotation / Factor,
                                 bone->LocalScale() - rest->second.scale / Factor};
        face.m_name.push_back(name);
        auto& values = face.m_faceNodeDatas.emplace_back();
        for (const Vector3& move : moves) values.push_back({move.x, move.y, move.z});
    }
    return face;
}

}  // namespace Hotfix
