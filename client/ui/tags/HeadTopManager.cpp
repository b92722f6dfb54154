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
          toCamera(camera.WorldToCamera()) {
        const engine::Matrix projection = camera.Projection();
        scaleX = projection.m[0];
        scaleY = projection.m[5];
        if (const auto rig = APPFramework::InputSDK::Player::ExistingInstance())
            fader = rig->GetComponent<MetaCore::TransparentControl>();
    }

    /// Returns whether the point is inside the viewport and in front of the camera.
    bool Sees(Vector3 point) const {
        if (Dot((point - position).Normalised(), forward) <= 0) return false;
        const Vector3 seen = toCamera.TransformPoint(point);
        return std::abs(seen.x * scaleX) <= seen.z && std::abs(seen.y * scaleY) <= seen.z;
    }

    /// Returns whether the person is drawn transparent because they block the camera's view.
    bool SeesThrough(const engine::SceneObject& person) const {
        return fader && fader->IsSeenThrough(person);
    }

    Vector3 position, forward, right;
    engine::Matrix toCamera;
    /// The projection's scale factors. In the viewport, which reaches from -1 to 1, the camera shows a point
    /// (x, y, z) of its own space at x * scaleX / z and y * scaleY / z.
    float scaleX, scaleY;
    /// Draws people transparent who block the camera's view. Null if there is no such component.
    engine::Maybe<MetaCore::TransparentControl> fader;
};

/// The area of the screen that a name or the local player's figure covers. The viewport reaches from -1 to 1
/// in both directions.
struct ScreenArea {
    /// `position`: the middle of the area's lower edge, in world coordinates. `size`: width and height in
    /// metres.
    ScreenArea(const CameraView& view, Vector3 position, engine::Vector2 size) {
        const Vector3 seen = view.toCamera.TransformPoint(position);
        depth = seen.z;
        const engine::Vector2 scale{view.scaleX / depth, view.scaleY / depth};
        halfSize = {size.x * scale.x / 2, size.y * scale.y / 2};
        middle = {seen.x * scale.x, seen.y * scale.y + halfSize.y};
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
    bool isFaded = false;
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
    const auto rig = APPFramework::InputSDK::Player::ExistingInstance();
    if (!rig) return std::nullopt;
    const Vector3 feet = rig->Transform().Position();
    ScreenArea figure(view, feet, Size);
    // Use the distance to the figure's middle, because the feet are farther away if the camera looks down.
    figure.depth = view.toCamera.TransformPoint(feet + Vector3::Up() * (Size.y / 2)).z;
    return figure.depth > MinDepth ? std::optional(figure) : std::nullopt;
}

/// Returns whether the camera sees a tag's anchor, or the point above it at the tag's height. The mark beside
/// a friend's head is anchored at the friend's feet, which are out of view close to the camera.
bool IsInView(const CameraView& view, Vector3 anchor, Vector3 above) {
    return view.Sees(anchor) || view.Sees(above);
}

/// Fades out names that are covered by a nearer name or are in front of the local player's figure. Also fades
/// out the names of people who are drawn transparent because they block the camera's view. Fades in all
/// others.
void FadeCoveredNames(std::vector<ScreenArea>& names, const std::optional<ScreenArea>& own) {
    // The names that stay visible. Each farther name only has to be compared with these. Static, to reuse its
    // memory in each frame.
    static auto& visible = *new std::vector<const ScreenArea*>;
    visible.clear();

    std::ranges::sort(names, {}, &ScreenArea::depth);
    for (const ScreenArea& name : names) {
        if (!name.tag) continue;
        const auto coversName = [&](const ScreenArea* nearer) { return nearer->Covers(name); };
        const bool isInFrontOfOwnFigure = own && name.depth < own->depth && own->Covers(name);
        const bool fadesOut =
            name.isFaded || isInFrontOfOwnFigure || std::ranges::any_of(visible, coversName);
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

bool HeadTopManager::Register(Transform& anchor, SceneObject& go, Vector3 offset, float distance) {
    if (NameDic.Has(&go)) return false;
    NameDic.Set(&go, {&anchor, offset, distance, go.GetComponent<NameTag>()});
    go.Transform().SetPosition(anchor.Position());
    go.SetParent(NameRoot.Get());
    return true;
}

void HeadTopManager::ShowEffect(Transform& anchor, SceneObject& go) {
    go.SetParent(&anchor.Owner());
    go.Transform().SetLocalPosition(EffectPosition);

    const auto onEnd = [effect = engine::Ref(&go)] {
        // `effect` is null if it has been destroyed together with its anchor.
        if (!effect) return;
        effect->SetParent(nullptr);
        PoolManager::ReleaseObject(effect.Get());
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

/// If `PlayerThird` is no longer in use, replaces it by the third-person camera or, if that is disabled, by
/// the main camera.
engine::Camera* HeadTopManager::UpdateCamera() {
    const bool isStillInUse = PlayerThird && PlayerThird->ActiveAndEnabled();
    if (isStillInUse) return PlayerThird.Get();

    const auto player = APPFramework::InputSDK::Player::Instance();
    const auto view = player ? player->GetComponent<PlayerThirdCamera>() : nullptr;
    engine::Camera* third = view ? view->thirdCamera.Get() : nullptr;
    const bool isThirdPerson = third && third->ActiveAndEnabled();
    PlayerThird = isThirdPerson ? third : engine::Camera::Main().Get();
    return PlayerThird.Get();
}

void HeadTopManager::PlaceTags() {
    if (NameDic.Empty()) return;
    const engine::Camera* camera = UpdateCamera();
    if (!camera) return;
    const CameraView view(*camera);
    // The areas that the names in view cover. Static, to reuse its memory in each frame.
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
    // If the person is drawn transparent, FadeCoveredNames() fades out the name. Other tags can't fade, so
    // hide them at once.
    const bool isFaded = view.SeesThrough(info->worldPosition->Owner());
    const bool isMarkOfFadedPerson = isFaded && !info->content;
    if (isTooFar || isMarkOfFadedPerson || !IsInView(view, anchor, above)) {
        if (tag->Active()) tag->SetActive(false);
        return;
    }

    // Move the tag to the right as seen by the camera, so that it's beside the head from all sides.
    const Vector3 position = above + view.right * info->offset.x;
    const Vector3 fromCamera = position - view.position;
    tag->Transform().SetPositionAndRotation(position, engine::Quaternion::LookRotation(fromCamera));
    if (info->content) {
        const float depth = Dot(fromCamera, view.forward);
        info->content->ScaleToDistance(depth, Distance(position, view.position), view.scaleY);
        names.emplace_back(view, position, *info->content).isFaded = isFaded;
    }
    if (!tag->ActiveInHierarchy()) tag->SetActive(true);
}

}  // namespace Telvo::Zuzi::QEL::UI
