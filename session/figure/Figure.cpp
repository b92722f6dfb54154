#include "session/figure/Figure.h"

#include <cmath>

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/AvatarBoneUtils.h"
#include "client/avatar/service/IAvatarService.h"
#include "client/config/IConfigManager.h"
#include "client/config/avatar/AvatarBones.h"
#include "client/core/GlobalData.h"
#include "client/framework/ServiceManager.h"
#include "engine/physics/Collider.h"
#include "engine/scene/Background.h"
#include "engine/scene/Layers.h"
#include "engine/ui/text/Markup.h"
#include "session/figure/Gaze.h"
#include "session/figure/ShapeLimits.h"

namespace Hotfix {

using engine::Colour;
using engine::SceneObject;
using engine::SkinnedMeshRenderer;
using engine::Vector4;
using namespace Telvo::Zuzi::QEL;
using Avatar::AvatarBodyFaceMaker;
using Avatar::AvatarBoneUtils;
using Config::Define::Avatar::AnimationType;
using Config::Define::Avatar::AvatarBoneIniData;
using Config::Define::Avatar::CustomizationAvatarControlData;

namespace {

/// Returns the avatar editor's limits for each bone, or null until the configuration tables have been loaded.
const ShapeLimits* EditorLimits() {
    static std::unique_ptr<ShapeLimits> limits;
    if (limits) return limits.get();

    const auto& tables = MetaCore::GlobalData::Instance().MainConfig;
    const auto table = tables ? tables->GetConfig<CustomizationAvatarControlData>() : nullptr;
    if (table) limits = std::make_unique<ShapeLimits>(*table);
    return limits.get();
}

/// Limits for `surfaceEx`, the text with a character's shape and colours, because it may come from other
/// players. They are four times as large as anything that the avatar editor creates.
constexpr size_t MaxSurfaceBytes = 64 << 10, MaxBones = 256;

/// The objects in a body's model that show the figure's three meshes. The one of the left hand shows the
/// whole clothed body.
constexpr const char *FacePart = "face_mesh", *HeadPart = "head_mesh", *BodyPart = "left_hand_mesh";

std::shared_ptr<Avatar::Protocol::IAvatarService> Service() {
    return Telvo::APPFramework::ServiceManager::Get<Avatar::Protocol::IAvatarService>();
}

}  // namespace

Tap& MakeTappable(SceneObject& somebody) {
    const auto addCollider = [](SceneObject& object, float radius, const char* layer) {
        constexpr float Height = 1.8f;
        const auto collider = object.AddComponent<engine::CapsuleCollider>();
        collider->SetTrigger(true);
        collider->SetCapsule({0, Height / 2, 0}, radius, Height);
        object.SetLayer(engine::layers::ByName(layer));
    };
    // Create two colliders: a wide one for taps, and a narrow one for the camera, which fades characters that
    // block its view. With only the wide one, the camera would also fade characters beside its view.
    constexpr float NarrowRadius = 0.2f, WideRadius = 0.35f;
    SceneObject* tapArea = SceneObject::Create("Reach", &somebody);
    addCollider(somebody, NarrowRadius, "RaycastTransparent");
    addCollider(*tapArea, WideRadius, "UI");
    return *tapArea->AddComponent<Tap>();
}

Colours ColoursOf(const std::string& surfaceEx) {
    Colours colours;
    if (surfaceEx.size() > MaxSurfaceBytes) return colours;
    // The text has three pieces with "#" between them: shape, height and colours.
    const std::vector<std::string> pieces = engine::Split(surfaceEx, "#");
    if (pieces.size() < 3 || pieces[2].empty()) return colours;

    try {
        using Avatar::Protocol::AvatarClothingPropsManager;
        const auto json = engine::JsonData::Parse(AvatarClothingPropsManager::Decompress(pieces[2]));
        const engine::JsonData* dictionary = json.GetValue("colorDic");
        if (!dictionary) return colours;
        for (const auto& [material, text] : dictionary->Members()) {
            // Ignore the colour of "Trim", the material of all soles: the fitting room doesn't offer this
            // colour, so the user couldn't change it back.
            if (material == "Trim") continue;
            Colour colour;
            const bool isValid = engine::ui::ReadHexColour(text.AsText(), colour);
            if (isValid) colours[material] = colour;
        }
    } catch (const std::exception& error) {
        engine::LogWarning("Can't read the colours of a figure, so it keeps the original ones: {0}",
                           error.what());
    }
    return colours;
}

// --- The body

void Figure::CreateBody(std::shared_ptr<const Wardrobe::Body> body) {
    m_bodyModel = std::move(body);
    SceneObject* object = engine::Instantiate(m_bodyModel->model->Root(), &Owner());
    m_body = object;
    m_animator = object->GetComponent<engine::Animator>();
    object->Walk(/*withInactive=*/true,
                 [this](SceneObject& bone) { m_bones.BoneDic.try_emplace(bone.Name(), &bone.Transform()); });
    // Shapes raise or lower this bone, and all others with it.
    m_bones.RotateRoot = m_bones.BoneDic["Body"];
    MeasureHead();

    // The service calls PlayAnim() of this figure. Pass a pointer that doesn't own the figure.
    const std::shared_ptr<IAvatarAnim> thisFigure(std::shared_ptr<void>(), this);
    m_animationData.InitAnimation(thisFigure, /*gpuAnimation=*/nullptr, AnimationType::CPU_ANIMATION);
    StartAnimation(clip);
}

void Figure::StartAnimation(const std::string& name) {
    m_animationData.SetAnimData(name, AnimationType::CPU_ANIMATION);
    Service()->PlayAnimation(m_animationData, [](int32_t) {});
}

/// Called by the avatar service to play an animation. Calls `callback` before it returns.
void Figure::PlayAnim(const std::string& name, const std::function<void(int32_t)>& callback) {
    constexpr int32_t Started = 1, NoBody = -1;
    if (!m_animator) return callback(NoBody);

    // Begin at a different point of the animation for each figure, or a crowd would move in step. Steps of
    // the golden ratio spread these points evenly.
    static float phase = 0;
    phase = std::fmod(phase + 0.618f, 1.0f);

    // There is nothing to blend with when the first animation starts. The service sets `m_animationName`
    // after this call.
    constexpr float BlendSeconds = 0.2f;
    const bool isFirst = m_animationName.empty();
    m_animator->CrossFade(name, isFirst ? 0 : BlendSeconds, phase);
    callback(Started);
}

void Figure::OnStarted() {
    // If no other code has created a body until now, create it from the fields.
    m_usesFields = !m_bodyModel;
    // OnEnabled() has already run, but it only creates a body if `m_usesFields` is true. So call it again.
    OnEnabled();
}

/// Creates and dresses the body from the fields that a scene file has set.
engine::Task<> Figure::CreateFromFields() {
    const auto body = co_await Wardrobe::Instance()->FetchBody(woman);
    if (!body) co_return;
    CreateBody(body);
    Owner().AddComponent<Gaze>();  // blinks, and looks at players nearby
    m_look = {equipment, surfaceEx};
    m_needsDressing = true;
    co_await Dress();
}

// --- The look

/// Puts on a look when its clothes have been loaded. Until then, the figure keeps the last one.
void Figure::Wear(Look look) {
    if (IsWaitingForBody()) {
        // CreateFromFields() reads the look from these fields when the body has been loaded.
        equipment = std::move(look.equipment);
        surfaceEx = std::move(look.surfaceEx);
        return;
    }

    const bool isWornOrLoading = look == m_look && (m_outfit || m_dressing.Running());
    if (isWornOrLoading) return;
    m_look = std::move(look);
    m_colourOverride.reset();  // was meant for the previous look
    m_needsDressing = true;
    m_dressing.Stop();
    // If the object is inactive, OnEnabled() starts the task later.
    if (Owner().ActiveInHierarchy()) m_dressing = StartTask(Dress());
}

/// Resumes creating and dressing the figure, because its tasks end when its object is deactivated.
void Figure::OnEnabled() {
    if (m_dressing.Running()) return;
    if (IsWaitingForBody())
        m_dressing = StartTask(CreateFromFields());
    else if (m_needsDressing)
        m_dressing = StartTask(Dress());
}

/// Loads the clothes of `m_look` and puts them on.
engine::Task<> Figure::Dress() {
    const auto wardrobe = Wardrobe::Instance();
    const auto reading = engine::RunInBackground(
        [text = m_look.surfaceEx] { return std::pair(ReadShape(text), ColoursOf(text)); });
    const auto [shape, colours] = co_await reading;

    while (m_needsDressing) {
        co_await wardrobe->WaitForTables();
        const bool hadItemList = Wardrobe::HasItemList();
        auto outfit = co_await wardrobe->FetchOutfit(m_look.equipment, m_bodyModel->IsWoman());
        co_await wardrobe->WaitForTurn();

        // Without the server's list of items, the figure wears the default clothes, and has to be dressed
        // again when the list has arrived.
        m_needsDressing = !hadItemList;
        if (outfit) {
            m_outfit = std::move(outfit);
            PutOnOutfit(shape, m_colourOverride ? *m_colourOverride : colours);
        }
        if (m_needsDressing) co_await engine::Until(&Wardrobe::HasItemList);
    }
}

/// Shows `m_outfit` on the body, with this shape and these colours.
void Figure::PutOnOutfit(const BodyFace& shape, const Colours& colours) {
    if (m_bodyModel->face) SetPartMesh(FacePart, *m_bodyModel->face);
    SetPartMesh(HeadPart, m_outfit->head);
    SetPartMesh(BodyPart, m_outfit->body);
    // Reshape() resets the bones first. Without a shape, they stay in their rest pose.
    const auto applyShape = [&] {
        engine::Transform* bodyRoot = m_bones.RotateRoot.Get();
        // The bones are found by name, so the two lists for finding them by index stay empty.
        if (shape)
            AvatarBodyFaceMaker::Apply(*shape, m_bones.BoneDic, /*bonesByIndex=*/{}, /*indexByName=*/{},
                                       bodyRoot);
    };
    Reshape(applyShape);
    ApplyColours(colours);
    OnDressed.Raise();
}

/// Shows a mesh in one of the body's parts, and connects it to the body's bones. Bones that the body lacks
/// are null.
void Figure::SetPartMesh(const char* part, const Wardrobe::FigureMesh& figureMesh) {
    const auto renderer = m_bones.BoneDic.at(part)->GetComponent<SkinnedMeshRenderer>();
    renderer->SetMesh(figureMesh.mesh);
    renderer->bones.clear();
    for (const std::string& bone : figureMesh.bones) {
        const auto found = m_bones.BoneDic.find(bone);
        renderer->bones.push_back(found == m_bones.BoneDic.end() ? nullptr : found->second);
    }
}

void Figure::SetColours(const Colours& colours) {
    m_colourOverride = colours;
    if (m_outfit) ApplyColours(colours);
}

void Figure::ApplyColours(const Colours& colours) {
    if (m_bodyModel->face) ColourPart(FacePart, *m_bodyModel->face, colours);
    ColourPart(HeadPart, m_outfit->head, colours);
    ColourPart(BodyPart, m_outfit->body, colours);
}

/// Passes the colours of a part's materials to its shader. Materials that aren't in `colours` keep their own
/// colour.
void Figure::ColourPart(const char* part, const Wardrobe::FigureMesh& figureMesh, const Colours& colours) {
    const auto wardrobe = Wardrobe::Instance();
    // The whole mesh is drawn with a single material. Its shader finds the values of the original materials
    // in these lists, by their index.
    std::vector<Vector4> dyes, surfaces;
    for (const std::string& material : figureMesh.materials) {
        const Wardrobe::MaterialValues& original = wardrobe->OriginalValuesOf(material);
        const auto chosen = colours.find(material);
        const Colour colour = chosen == colours.end() ? original.colour : chosen->second;
        dyes.push_back({colour.r, colour.g, colour.b, 1});
        surfaces.push_back({original.roughness, original.softness, 0, 0});
    }

    engine::PropertyBlock block;
    block.SetVectors("_Dyes", dyes);
    block.SetVectors("_Surfaces", surfaces);
    m_bones.BoneDic.at(part)->GetComponent<SkinnedMeshRenderer>()->SetPropertyBlock(block);
}

void Figure::SetShape(const std::string& text) {
    m_bones.MakeData = text;
    Reshape([this] { Service()->RefreshBodyFace(m_bones, [](int32_t) {}); });
}

/// Reads the shape of face and body. Returns std::nullopt if the text is invalid, is too large or has no
/// shape. The body then keeps its original shape.
Figure::BodyFace Figure::ReadShape(const std::string& surfaceEx) {
    try {
        if (surfaceEx.size() > MaxSurfaceBytes) throw engine::JsonError("the text is too long");
        BodyFace shape = AvatarBodyFaceMaker::ReadBodyFace(surfaceEx);
        if (shape && shape->bones.size() > MaxBones)
            throw engine::JsonError("the text describes too many bones");
        return shape;
    } catch (const std::exception& error) {
        engine::LogWarning("Can't read the shape of a figure, so it keeps the original one: {0}",
                           error.what());
        return std::nullopt;
    }
}

/// Resets the bones, lets `moveBones` change them, and limits the changes to what the avatar editor allows.
template <typename Action>
void Figure::Reshape(Action&& moveBones) {
    engine::Transform& root = m_body->Transform();
    engine::Transform& bodyRoot = *m_bones.RotateRoot;
    AvatarBoneUtils::ResetBone(m_bodyModel->staticId, &root);

    // Shapes may come from other players. Don't apply them if there are no limits to check them with.
    const ShapeLimits* limits = EditorLimits();
    if (limits) moveBones();

    // A shape may raise or lower the whole body by at most this many metres. It can't turn or scale it.
    constexpr float MaxHeightChange = 0.3f;
    const float height = std::clamp(bodyRoot.LocalPosition().y, -MaxHeightChange, MaxHeightChange);
    bodyRoot.SetLocalPose({0, height, 0}, {}, engine::Vector3::One());

    for (const auto& [name, rest] : AvatarBoneIniData::GetIniBoneData(m_bodyModel->staticId, root)) {
        const auto bone = m_bones.BoneDic.find(name);
        if (!limits || bone == m_bones.BoneDic.end()) continue;
        const bool isLimitedAlready = bone->second == m_bones.RotateRoot;
        if (isLimitedAlready) continue;
        // The table holds all values multiplied by `Factor`.
        limits->ClampBone(*bone->second, rest.pos / AvatarBodyFaceMaker::Factor,
                          rest.rotation / AvatarBodyFaceMaker::Factor);
    }
    MeasureHead();
}

void Figure::UseFullDetail() {
    for (auto* part : m_body->GetComponentsBelow<SkinnedMeshRenderer>()) {
        // Draw both sides of all triangles, which shows the inside of hair and collars.
        constexpr int NoCulling = 0;
        part->OwnMaterial()->SetInteger("_Cull", NoCulling);
        // Draw all triangles at any distance.
        part->tolerance = 0;
    }
}

/// Stores the height of the head. Must be called before an animation moves the bones.
void Figure::MeasureHead() {
    if (const auto head = m_bones.BoneDic.find("head"); head != m_bones.BoneDic.end())
        m_headHeight = Transform().PointToLocal(head->second->Position()).y;
}

}  // namespace Hotfix
