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

constexpr Vector3 FriendOffset{0.63f, 1.51f, 0}, EffectPlace{0, 0.4f, 0};
constexpr float FriendDistance = 15;
constexpr double EffectSeconds = 5;

/// The properties of the camera that are needed to place the tags of one frame.
struct CameraView {
    explicit CameraView(const engine::Camera& camera)
        : position(camera.Transform().Position()),
          forward(camera.Transform().Forward()),
          right(camera.Transform().Right()),
          toCamera(camera.WorldToCamera()) {
        const engine::Matrix projection = camera.Projection();
        wide = projection.m[0];
        high = projection.m[5];
    }

    /// Returns whether the point is inside the viewport and in front of the camera.
    bool Sees(Vector3 point) const {
        if (Dot((point - position).Normalised(), forward) <= 0) return false;
        const Vector3 seen = toCamera.TransformPoint(point);
        return std::abs(seen.x * wide) <= seen.z && std::abs(seen.y * high) <= seen.z;
    }

    Vector3 position, forward, right;
    engine::Matrix toCamera;
    float wide, high;
};

/// The area of the screen that a name or the local player's figure covers. The viewport reaches from -1 to 1
/// in both directions.
struct ScreenArea {
    /// `position`: the middle of the area's lower edge, in world coordinates. `size`: width and height in
    /// metres.
    ScreenArea(const CameraView& view, Vector3 position, engine::Vector2 size) {
        const Vector3 seen = view.toCamera.TransformPoint(position);
        depth = seen.z;
        const engine::Vector2 scale{view.wide / depth, view.high / depth};
        half = {size.x * scale.x / 2, size.y * scale.y / 2};
        middle = {seen.x * scale.x, seen.y * scale.y + half.y};
    }
    ScreenArea(const CameraView& view, Vector3 position, NameTag& name)
        : ScreenArea(view, position, name.Size()) {
        tag = &name;
    }

    /// Returns whether this area covers a name that is farther away. To avoid flicker while people walk, a
    /// name that is visible may overlap a little more than one that is already hidden.
    bool Covers(const ScreenArea& farther) const {
        const float share = farther.tag->IsFadingOut() ? 1.0f : 0.85f;
        return std::abs(middle.x - farther.middle.x) < (half.x + farther.half.x) * share &&
               std::abs(middle.y - farther.middle.y) < (half.y + farther.half.y) * share;
    }

    engine::Ref<NameTag> tag;
    /// Whether the person with this name is drawn transparent because they block the camera's view.
    bool isFaded = false;
    float depth;
    engine::Vector2 middle, half;
};

/// Returns the area of the local player's figure. Empty if the camera is inside the figure, as in first
/// person.
std::optional<ScreenArea> OwnFigure(const CameraView& view) {
    constexpr float Nearest = 1;  // metres
    constexpr engine::Vector2 Size{0.5f, 1.8f};
    const auto rig = APPFramework::InputSDK::Player::ExistingInstance();
    if (!rig) return std::nullopt;
    const Vector3 feet = rig->Transform().Position();
    ScreenArea figure(view, feet, Size);
    // Use the distance to the figure's middle, because the feet are farther away if the camera looks down.
    figure.depth = view.toCamera.TransformPoint(feet + Vector3::Up() * (Size.y / 2)).z;
    return figure.depth > Nearest ? std::optional(figure) : std::nullopt;
}

/// Fades out names that are covered by a nearer name or are in front of the local player's figure. Also fades
/// out the names of people who are drawn transparent because they block the camera's view. Fades in all
/// others.
void FadeCoveredNames(std::vector<ScreenArea>& areas, const std::optional<ScreenArea>& own) {
    std::ranges::sort(areas, {}, &ScreenArea::depth);
    // Collect the visible names at the beginning of the list. Each further name only has to be compared with
    // these.
    auto shown = areas.begin();
    for (const ScreenArea& area : areas) {
        if (!area.tag) continue;
        const bool isCovered =
            area.isFaded || (own && area.depth < own->depth && own->Covers(area)) ||
            std::any_of(areas.begin(), shown, [&](const ScreenArea& nearer) { return nearer.Covers(area); });
        area.tag->UpdateFade(isCovered);
        if (!isCovered) *shown++ = area;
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
        if (!Register(*WorldPosition, *go, {}, maxShowDistance)) return;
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
    go.Transform().SetLocalPosition(EffectPlace);
    MetaCore::Utils::InvokeDelay(EffectSeconds, {this, [effect = engine::Ref(&go)] {
                                                     // `effect` is null if it has been destroyed together
                                                     // with its anchor.
                                                     if (!effect) return;
                                                     effect->SetParent(nullptr);
                                                     PoolManager::ReleaseObject(effect.Get());
                                                 }});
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

engine::Camera* HeadTopManager::Eye() {
    if (PlayerThird && PlayerThird->ActiveAndEnabled()) return PlayerThird.Get();
    const auto player = APPFramework::InputSDK::Player::Instance();
    const auto view = player ? player->GetComponent<PlayerThirdCamera>() : nullptr;
    engine::Camera* third = view ? view->thirdCamera.Get() : nullptr;
    PlayerThird = third && third->ActiveAndEnabled() ? third : engine::Camera::Main().Get();
    return PlayerThird.Get();
}

void HeadTopManager::PlaceTags() {
    if (NameDic.Empty()) return;
    const engine::Camera* eye = Eye();
    if (!eye) return;
    const CameraView view(*eye);
    const auto rig = APPFramework::InputSDK::Player::ExistingInstance();
    const auto fader = rig ? rig->GetComponent<MetaCore::TransparentControl>() : nullptr;
    // Static, to reuse its memory in each frame.
    static auto& areas = *new std::vector<ScreenArea>;
    // Copy the list, because showing or hiding a tag can make other code change it.
    m_tagsToPlace.clear();
    for (const auto& [tag, info] : NameDic) m_tagsToPlace.push_back(tag);
    for (const engine::Ref<SceneObject>& tag : m_tagsToPlace) {
        const NameInfos* info = NameDic.Find(tag);
        if (!info) continue;
        if (!tag || !info->worldPosition) {
            desgame.push_back(tag);
            continue;
        }
        const Vector3 anchor = info->worldPosition->Position();
        CaculateDistance = Distance(view.position, anchor);
        // The mark beside a friend's head is anchored at the friend's feet. Close to the camera, the feet are
        // out of view, so also check the point at the height of the mark.
        const Vector3 above = anchor + Vector3::Up() * info->offset.y;
        const bool isFaded = fader && fader->IsSeenThrough(info->worldPosition->Owner());
        // If the person is drawn transparent (`isFaded`), FadeCoveredNames() fades out the name below. Other
        // tags can't fade, so hide them at once.
        if (CaculateDistance > info->distance || !(view.Sees(anchor) || view.Sees(above)) ||
            (isFaded && !info->content)) {
            if (tag->Active()) tag->SetActive(false);
            continue;
        }
        // Move the tag to the right as seen by the camera, so that it's beside the head from all sides.
        const Vector3 place = above + view.right * info->offset.x;
        tag->Transform().SetPositionAndRotation(place,
                                                engine::Quaternion::LookRotation(place - view.position));
        if (info->content) {
            info->content->ScaleToDistance(Dot(place - view.position, view.forward),
                                           Distance(place, view.position), view.high);
            areas.emplace_back(view, place, *info->content).isFaded = isFaded;
        }
        if (!tag->ActiveInHierarchy()) tag->SetActive(true);
    }
    for (const engine::Ref<SceneObject>& tag : desgame) NameDic.Remove(tag);
    desgame.clear();
    FadeCoveredNames(areas, OwnFigure(view));
    areas.clear();
}

}  // namespace Telvo::Zuzi::QEL::UI
