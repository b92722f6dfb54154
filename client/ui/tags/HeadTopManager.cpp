#include "client/ui/tags/HeadTopManager.h"

#include <algorithm>
#include <optional>

#include "client/core/Utils.h"
#include "client/core/assets/PoolManager.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "client/ui/tags/NameTag.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Ui.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::Vector3;
using MetaCore::PlayerThirdCamera;
using MetaCore::PoolManager;

namespace {

/// Distance from a friend's feet to the mark of the friend, in metres: to the right as seen by the camera,
/// and upwards.
constexpr Vector3 FriendOffset{0.63f, 1.51f, 0};
/// The mark is hidden if the friend is farther than this from the camera, in metres.
constexpr float FriendDistance = 15;
/// Where an effect is, relative to its anchor.
constexpr Vector3 EffectPosition{0, 0.4f, 0};
constexpr double EffectSeconds = 5;

}  // namespace

/// What the camera shows in one frame, as far as it's needed to place the tags.
struct CameraView {
    explicit CameraView(const engine::Camera& camera)
        : position(camera.Transform().Position()),
          forward(camera.Transform().Forward()),
          right(camera.Transform().Right()),
          worldToCamera(camera.WorldToCamera()) {
        // These two entries of the matrix scale x and y.
        const engine::Matrix projection = camera.Projection();
        scaleX = projection.m[0];
        scaleY = projection.m[5];
        if (const auto player = APPFramework::InputSDK::Player::ExistingInstance())
            fader = player->GetComponent<MetaCore::TransparentControl>();
    }

    /// Returns whether the point is inside the viewport and in front of the camera.
    bool Sees(Vector3 point) const {
        if (Dot((point - position).Normalised(), forward) <= 0) return false;
        const Vector3 local = worldToCamera.TransformPoint(point);
        return std::abs(local.x * scaleX) <= local.z && std::abs(local.y * scaleY) <= local.z;
    }

    /// Returns whether the person is drawn transparent because they block the camera's view.
    bool SeesThrough(const engine::SceneObject& person) const {
        return fader && fader->IsSeenThrough(person);
    }

    Vector3 position, forward, right;
    engine::Matrix worldToCamera;
    /// The projection's scale factors. In the viewport, which reaches from -1 to 1, the camera shows a point
    /// (x, y, z) of its own space at x * scaleX / z and y * scaleY / z.
    float scaleX, scaleY;
    /// Draws people transparent who block the camera's view. Null if there is no such component.
    engine::Maybe<MetaCore::TransparentControl> fader;
};

/// The area of the screen that a name or the local player's figure covers. The viewport reaches from -1 to 1
/// in both directions.
struct ScreenArea {
    /// Finds the area that an upright rectangle in the world covers. `position`: the middle of its lower
    /// edge. `size`: its width and height in metres.
    ScreenArea(const CameraView& view, Vector3 position, engine::Vector2 size) {
        const Vector3 local = view.worldToCamera.TransformPoint(position);
        depth = local.z;
        // How much of the viewport one metre covers at this depth.
        const engine::Vector2 perMetre{view.scaleX / depth, view.scaleY / depth};
        halfSize = {size.x * perMetre.x / 2, size.y * perMetre.y / 2};
        middle = {local.x * perMetre.x, local.y * perMetre.y + halfSize.y};
    }
    ScreenArea(const CameraView& view, Vector3 position, NameTag& name)
        : ScreenArea(view, position, name.Size()) {
        tag = &name;
    }

    /// Returns whether this area covers a name that is farther away. To avoid flicker while people walk, a
    /// name that is visible may overlap a little more than one that is already hidden.
    bool Covers(const ScreenArea& farther) const {
        const float share = farther.tag->IsFadingOut() ? 1.0f : 0.85f;
        return std::abs(middle.x - farther.middle.x) < (halfSize.x + farther.halfSize.x) * share &&
               std::abs(middle.y - farther.middle.y) < (halfSize.y + farther.halfSize.y) * share;
    }

    /// The name. Null for the local player's figure.
    engine::Ref<NameTag> tag;
    /// Whether the person with this name is drawn transparent because they block the camera's view.
    bool isPersonTransparent = false;
    /// Distance from the camera along its forward direction, in metres.
    float depth;
    engine::Vector2 middle, halfSize;
};

namespace {

/// Returns the area of the local player's figure. Empty if the camera is inside the figure, as in first
/// person.
std::optional<ScreenArea> OwnFigure(const CameraView& view) {
    /// A camera that is nearer than this to the figure counts as inside it. In metres.
    constexpr float MinDepth = 1;
    constexpr engine::Vector2 Size{0.5f, 1.8f};
    const auto player = APPFramework::InputSDK::Player::ExistingInstance();
    if (!player) return std::nullopt;
    const Vector3 feet = player->Transform().Position();
    ScreenArea figure(view, feet, Size);
    // Use the distance to the figure's middle, because the feet are farther away if the camera looks down.
    figure.depth = view.worldToCamera.TransformPoint(feet + Vector3::Up() * (Size.y / 2)).z;
    return figure.depth > MinDepth ? std::optional(figure) : std::nullopt;
}

/// Returns whether the camera sees a tag's anchor, or the point above it at the tag's height. The mark beside
/// a friend's head is anchored at the friend's feet, which are out of view close to the camera.
bool IsInView(const CameraView& view, Vector3 anchor, Vector3 above) {
    return view.Sees(anchor) || view.Sees(above);
}

/// Fades out names that are covered by a nearer name, and those that cover the local player's figure. Also
/// fades out the names of people who are drawn transparent because they block the camera's view. Fades in all
/// others.
void FadeCoveredNames(std::vector<ScreenArea>& names, const std::optional<ScreenArea>& ownFigure) {
    // The names that stay visible. Each farther name only has to be compared with these. The list is
    // allocated once and never destroyed, to reuse its memory in each frame.
    static auto& visible = *new std::vector<const ScreenArea*>;
    visible.clear();

    std::ranges::sort(names, {}, &ScreenArea::depth);
    for (const ScreenArea& name : names) {
        if (!name.tag) continue;
        const auto coversName = [&](const ScreenArea* nearer) { return nearer->Covers(name); };
        const bool coversOwnFigure = ownFigure && name.depth < ownFigure->depth && ownFigure->Covers(name);
        const bool fadesOut =
            name.isPersonTransparent || coversOwnFigure || std::ranges::any_of(visible, coversName);
        name.tag->UpdateFade(fadesOut);
        if (!fadesOut) visible.push_back(&name);
    }
}

}  // namespace

void HeadTopManager::OnCreated() {
    Owner().SurviveSceneLoads();
    CanvasObj = Owner().Find("Namecanvas").Get();
    NameRoot = CanvasObj->Find("NameRoot").Get();
    CanvasObj->GetComponent<engine::ui::Canvas>()->SetMode(engine::ui::CanvasMode::World);
    // Place the tags right before the canvases are drawn, after the cameras have moved. Otherwise, they would
    // lag behind and tremble.
    engine::ui::OnBeforeCanvases() += {this, &HeadTopManager::PlaceTags};
}

void HeadTopManager::SetInitValue(float MaxShowDistance, Vector3 MaxDistanceScale) {
    maxShowDistance = MaxShowDistance;
    maxShowScale = MaxDistanceScale;
}

void HeadTopManager::Show(Transform* WorldPosition, SceneObject* go, HeadTopShowType type) {
    if (!WorldPosition || !go) return;
    if (type == HeadTopShowType::Name) {
        const bool isNew = Register(*WorldPosition, *go, /*offset=*/{}, maxShowDistance);
        if (!isNew) return;
        go->Transform().SetLocalScale(maxShowScale);
        if (!NameRoot->ActiveInHierarchy()) NameRoot->SetActive(true);
    } else if (type == HeadTopShowType::Firend) {
        Register(*WorldPosition, *go, FriendOffset, FriendDistance);
    } else if (type == HeadTopShowType::Effect) {
        ShowEffect(*WorldPosition, *go);
    }
}

/// Adds the `tag` to those that are placed every frame. Returns false if it's one of them already. The tag is
/// hidden if its anchor is farther than `maxDistance` from the camera, in metres.
bool HeadTopManager::Register(Transform& anchor, SceneObject& tag, Vector3 offset, float maxDistance) {
    if (NameDic.Has(&tag)) return false;
    NameDic.Set(&tag, {&anchor, offset, maxDistance, tag.GetComponent<NameTag>()});
    tag.Transform().SetPosition(anchor.Position());
    tag.SetParent(NameRoot.Get());
    return true;
}

/// Shows the `effect` above a head, and returns it to the PoolManager after 5 seconds.
void HeadTopManager::ShowEffect(Transform& anchor, SceneObject& effect) {
    effect.SetParent(&anchor.Owner());
    effect.Transform().SetLocalPosition(EffectPosition);

    const auto onEnd = [object = engine::Ref(&effect)] {
        // If the anchor has been destroyed, the effect below it has been destroyed, too.
        if (!object) return;
        // Take the effect away from the anchor before it returns to the pool. Otherwise, it would be
        // destroyed with the anchor, although the pool still needs it.
        object->SetParent(nullptr);
        PoolManager::ReleaseObject(object.Get());
    };
    MetaCore::Utils::InvokeDelay(EffectSeconds, {this, onEnd});
}

void HeadTopManager::Close(SceneObject* go, HeadTopShowType type) {
    if (type == HeadTopShowType::Name) {
        NameDic.Remove(go);
    } else if (type == HeadTopShowType::Effect && go) {
        std::erase(EffectLis, engine::Ref(go));
        go->SetActive(false);
    }
}

void HeadTopManager::CloseAll() {
    const auto hide = [](const engine::Ref<SceneObject>& object) {
        if (object && object->Active()) object->SetActive(false);
    };
    // Empty the lists first, because hiding a tag can make other code show or close tags.
    const auto tags = std::exchange(NameDic, {});
    const auto effects = std::exchange(EffectLis, {});
    for (const auto& [tag, info] : tags) hide(tag);
    for (const auto& effect : effects) hide(effect);
}

/// Returns the camera that the tags face, `PlayerThird`. If it's no longer in use, first replaces it by the
/// third-person camera or, if that is disabled, by the main camera. Returns null if there is no camera.
engine::Camera* HeadTopManager::UpdateCamera() {
    const bool isStillInUse = PlayerThird && PlayerThird->ActiveAndEnabled();
    if (isStillInUse) return PlayerThird.Get();

    const auto player = APPFramework::InputSDK::Player::Instance();
    const auto thirdPerson = player ? player->GetComponent<PlayerThirdCamera>() : nullptr;
    engine::Camera* camera = thirdPerson ? thirdPerson->thirdCamera.Get() : nullptr;
    const bool isThirdPersonInUse = camera && camera->ActiveAndEnabled();
    PlayerThird = isThirdPersonInUse ? camera : engine::Camera::Main().Get();
    return PlayerThird.Get();
}

/// Places all tags above their anchors. Called every frame, right before the canvases are drawn.
void HeadTopManager::PlaceTags() {
    if (NameDic.Empty()) return;
    const engine::Camera* camera = UpdateCamera();
    if (!camera) return;
    const CameraView view(*camera);
    // The areas that the names in view cover. The list is allocated once and never destroyed, to reuse its
    // memory in each frame.
    static auto& names = *new std::vector<ScreenArea>;

    // Copy the list, because showing or hiding a tag can make other code change it.
    m_tagsToPlace.clear();
    for (const auto& [tag, info] : NameDic) m_tagsToPlace.push_back(tag);
    for (const engine::Ref<SceneObject>& tag : m_tagsToPlace) PlaceTag(tag, view, names);

    for (const engine::Ref<SceneObject>& tag : m_destroyedTags) NameDic.Remove(tag);
    m_destroyedTags.clear();

    FadeCoveredNames(names, OwnFigure(view));
    names.clear();
}

/// Places a tag and turns it to the camera, or hides it if it's out of view or too far away. Adds the area
/// that a name covers to `names`.
void HeadTopManager::PlaceTag(const engine::Ref<SceneObject>& tag, const CameraView& view,
                              std::vector<ScreenArea>& names) {
    // Other code may have closed this tag when an earlier one was shown or hidden.
    const NameInfos* info = NameDic.Find(tag);
    if (!info) return;
    const bool isDestroyed = !tag || !info->worldPosition;
    if (isDestroyed) {
        m_destroyedTags.push_back(tag);
        return;
    }

    const Vector3 anchor = info->worldPosition->Position();
    const Vector3 above = anchor + Vector3::Up() * info->offset.y;
    CaculateDistance = Distance(view.position, anchor);
    const bool isTooFar = CaculateDistance > info->distance;
    // If the person is drawn transparent, FadeCoveredNames() fades out the name. Tags without a
    // NameTag, such as the mark of a friend, can't fade, so hide them at once.
    const bool isPersonTransparent = view.SeesThrough(info->worldPosition->Owner());
    const bool isMarkOfTransparentPerson = isPersonTransparent && !info->nameTag;
    if (isTooFar || isMarkOfTransparentPerson || !IsInView(view, anchor, above)) {
        if (tag->Active()) tag->SetActive(false);
        return;
    }

    // `offset.x` is to the right as seen by the camera, so that a mark is beside the head from all sides.
    const Vector3 position = above + view.right * info->offset.x;
    const Vector3 fromCamera = position - view.position;
    tag->Transform().SetPositionAndRotation(position, engine::Quaternion::LookRotation(fromCamera));
    if (info->nameTag) {
        const float depth = Dot(fromCamera, view.forward);
        info->nameTag->ScaleToDistance(depth, Distance(position, view.position), view.scaleY);
        names.emplace_back(view, position, *info->nameTag).isPersonTransparent = isPersonTransparent;
    }
    if (!tag->ActiveInHierarchy()) tag->SetActive(true);
}

}  // namespace Telvo::Zuzi::QEL::UI
