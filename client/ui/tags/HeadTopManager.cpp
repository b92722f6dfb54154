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

/// What one frame's pass has to know of the camera.
struct View {
    explicit View(const engine::Camera& camera)
        : position(camera.Transform().Position()),
          forward(camera.Transform().Forward()),
          right(camera.Transform().Right()),
          toCamera(camera.WorldToCamera()) {
        const engine::Matrix projection = camera.Projection();
        wide = projection.m[0];
        high = projection.m[5];
    }

    /// Within the viewport, and before the camera.
    bool Sees(Vector3 point) const {
        if (Dot((point - position).Normalised(), forward) <= 0) return false;
        const Vector3 seen = toCamera.Point(point);
        return std::abs(seen.x * wide) <= seen.z && std::abs(seen.y * high) <= seen.z;
    }

    Vector3 position, forward, right;
    engine::Matrix toCamera;
    float wide, high;
};

/// A name, or the own figure, as the camera sees it; the viewport reaches from -1 to 1.
struct Plate {
    /// From its lower edge on, in metres.
    Plate(const View& view, Vector3 place, engine::Vector2 size) {
        const Vector3 seen = view.toCamera.Point(place);
        depth = seen.z;
        const engine::Vector2 scale{view.wide / depth, view.high / depth};
        half = {size.x * scale.x / 2, size.y * scale.y / 2};
        middle = {seen.x * scale.x, seen.y * scale.y + half.y};
    }
    Plate(const View& view, Vector3 place, NameTag& name) : Plate(view, place, name.Size()) { tag = &name; }

    /// What is shown already bears a little more, or names would flicker while people walk.
    bool Covers(const Plate& farther) const {
        const float share = farther.tag->GivesWay() ? 1.0f : 0.85f;
        return std::abs(middle.x - farther.middle.x) < (half.x + farther.half.x) * share &&
               std::abs(middle.y - farther.middle.y) < (half.y + farther.half.y) * share;
    }

    engine::Ref<NameTag> tag;
    /// Its owner is seen through.
    bool isFaded = false;
    float depth;
    engine::Vector2 middle, half;
};

/// None for whoever looks out of it.
std::optional<Plate> OwnFigure(const View& view) {
    constexpr float Nearest = 1;  // metres
    constexpr engine::Vector2 Size{0.5f, 1.8f};
    const auto rig = APPFramework::InputSDK::Player::Existing();
    if (!rig) return std::nullopt;
    const Vector3 feet = rig->Transform().Position();
    Plate figure(view, feet, Size);
    // Whoever looks down sees the feet farther away.
    figure.depth = view.toCamera.Point(feet + Vector3::Up() * (Size.y / 2)).z;
    return figure.depth > Nearest ? std::optional(figure) : std::nullopt;
}

/// Where names would lie over each other, the nearest one can be read. None lies on the own figure.
void KeepApart(std::vector<Plate>& plates, const std::optional<Plate>& own) {
    std::ranges::sort(plates, {}, &Plate::depth);
    // Those that are shown gather at the front.
    auto shown = plates.begin();
    for (const Plate& plate : plates) {
        if (!plate.tag) continue;
        const bool isCovered =
            plate.isFaded || (own && plate.depth < own->depth && own->Covers(plate)) ||
            std::any_of(plates.begin(), shown, [&](const Plate& nearer) { return nearer.Covers(plate); });
        plate.tag->GiveWay(isCovered);
        if (!isCovered) *shown++ = plate;
    }
}

}  // namespace

void HeadTopManager::OnCreated() {
    Owner().SurviveSceneLoads();
    CanvasObj = Owner().Find("Namecanvas").Get();
    NameRoot = CanvasObj->Find("NameRoot").Get();
    CanvasObj->GetComponent<engine::ui::Canvas>()->SetMode(engine::ui::CanvasMode::World);
    // Cameras follow after the frame callbacks: whoever came earlier would lag behind them and tremble.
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
                                                     // It may have gone with the one below it.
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
    // Whoever hears that it's hidden may show or close others.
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
    const View view(*eye);
    const auto rig = APPFramework::InputSDK::Player::Existing();
    const auto fader = rig ? rig->GetComponent<MetaCore::TransparentControl>() : nullptr;
    // Its memory serves all frames.
    static auto& plates = *new std::vector<Plate>;
    // Tags that appear or go may change the list.
    m_pass.clear();
    for (const auto& [tag, info] : NameDic) m_pass.push_back(tag);
    for (const engine::Ref<SceneObject>& tag : m_pass) {
        const NameInfos* info = NameDic.Find(tag);
        if (!info) continue;
        if (!tag || !info->worldPosition) {
            desgame.push_back(tag);
            continue;
        }
        const Vector3 anchor = info->worldPosition->Position();
        CaculateDistance = Distance(view.position, anchor);
        // A mark counts from the feet, which are out of view where somebody stands close.
        const Vector3 above = anchor + Vector3::Up() * info->offset.y;
        const bool isFaded = fader && fader->IsSeenThrough(info->worldPosition->Owner());
        // Names fade with their owners.
        if (CaculateDistance > info->distance || !(view.Sees(anchor) || view.Sees(above)) ||
            (isFaded && !info->content)) {
            if (tag->Active()) tag->SetActive(false);
            continue;
        }
        // Beside is beside from everywhere.
        const Vector3 place = above + view.right * info->offset.x;
        tag->Transform().SetPositionAndRotation(place,
                                                engine::Quaternion::LookRotation(place - view.position));
        if (info->content) {
            info->content->Fit(Dot(place - view.position, view.forward), Distance(place, view.position),
                               view.high);
            plates.emplace_back(view, place, *info->content).isFaded = isFaded;
        }
        if (!tag->ActiveInHierarchy()) tag->SetActive(true);
    }
    for (const engine::Ref<SceneObject>& tag : desgame) NameDic.Remove(tag);
    desgame.clear();
    KeepApart(plates, OwnFigure(view));
    plates.clear();
}

}  // namespace Telvo::Zuzi::QEL::UI
