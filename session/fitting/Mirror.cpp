#include "session/fitting/Mirror.h"

#include <cmath>

#include "client/framework/App.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "session/fitting/Studio.h"

namespace Hotfix {

using engine::Camera;
using engine::SceneObject;
using engine::Vector2;
using engine::Vector3;

namespace {

/// The camera's height (x) and distance (y) when it shows the whole figure, in metres.
constexpr Vector2 Whole{0.82f, 3.8f};
constexpr float Angle = 30;

/// Returns how many pixels of the screen correspond to one unit of the window's canvas.
float PixelsPerUnit(SceneObject& window) {
    const engine::ui::Canvas* canvas = engine::ui::Canvas::FindAbove(&window);
    return canvas ? canvas->ScaleFactor() : 1;
}

}  // namespace

void Mirror::OnCreated() {
    const Studio studio = Studio::Build(0);
    m_set = studio.set;
    m_camera = studio.camera;
    // Without a headset, the window covers the space, so the main camera doesn't have to draw anything.
    if (const auto main = Camera::Main(); main && !Telvo::APPFramework::Utility::App::IsVR()) {
        m_spaceCamera = main;
        m_seen = std::exchange(main->cullingMask, 0);
        m_clear = std::exchange(main->clear, engine::CameraClear::Colour);
    }
    m_camera->depth = -100;
    m_view = m_goal = Whole;
}

void Mirror::OnDestroyed() {
    if (m_set) m_set->Destroy();
    if (!m_spaceCamera) return;
    m_spaceCamera->cullingMask = m_seen;
    m_spaceCamera->clear = m_clear;
}

Figure& Mirror::ShowBody(std::shared_ptr<const Wardrobe::Body> body) {
    if (m_figure) m_figure->Owner().Destroy();
    const auto figure = SceneObject::Create("Figure", m_set.Get())->AddComponent<Figure>();
    m_figure = figure;
    figure->CreateBody(std::move(body));
    figure->UseFullDetail();
    FreezeFigure(m_still);
    return *figure;
}

void Mirror::FreezeFigure(bool still) {
    m_still = still;
    // The figure is held still while the user edits its face, so turn it to the front.
    if (still && m_figure) m_figure->Transform().SetLocalRotation({});
    const auto animator = m_figure ? m_figure->Animator() : nullptr;
    if (!animator) return;
    animator->speed = still ? 0 : 1;
    if (still) animator->Play("idle");
}

void Mirror::SetView(const View* view) {
    m_goal = Whole;
    if (!view || !m_figure || view->position.z <= 0) return;
    const auto bone = m_figure->Bones().BoneDic.find(view->bones);
    if (bone == m_figure->Bones().BoneDic.end()) return;
    // Factor for the distance of each view, because the views in the configuration tables leave no space
    // around what they show.
    constexpr float Air = 1.6f;
    const float height = bone->second->Position().y - m_set->Transform().Position().y;
    const Vector2 goal{height + view->position.y,
                       view->position.z * Air / (view->scale > 0 ? view->scale : 1)};
    // If a view is farther away than this, in metres, show the whole figure instead, including its feet.
    constexpr float Far = 3;
    if (goal.y < Far) m_goal = goal;
}

void Mirror::OnDrag(engine::ui::PointerData& data) {
    if (!m_figure) return;
    if (hint) hint->SetActive(false);
    // Dragging across the whole picture turns the figure once around.
    const float width = engine::RectangleTransform::Of(Owner())->Size().x * PixelsPerUnit(Owner());
    m_figure->Transform().Rotate({0, -data.delta.x / width * 360, 0});
}

void Mirror::OnAfterFrame() {
    ResizeTexture();
    constexpr float Speed = 7;
    const float way = 1 - std::exp(-Speed * engine::FrameTime());
    m_view = {engine::Lerp(m_view.x, m_goal.x, way), engine::Lerp(m_view.y, m_goal.y, way)};
    m_camera->Transform().SetLocalPosition({0, m_view.x, m_view.y});
    PlaceShadow();
}

void Mirror::ResizeTexture() {
    const Vector2 size = engine::RectangleTransform::Of(Owner())->Size();
    const float scale = PixelsPerUnit(Owner());
    const int width = std::max(1, static_cast<int>(std::lround(size.x * scale))),
              height = std::max(1, static_cast<int>(std::lround(size.y * scale)));
    if (m_camera->target && m_camera->target->Width() == width && m_camera->target->Height() == height)
        return;
    // The smallest ratio of width to height at which the whole figure fits. If the picture is narrower,
    // increase the vertical angle of view, so that nothing is cut off at the sides.
    constexpr float Narrowest = 0.55f;
    const float taller = std::max(Narrowest * static_cast<float>(height) / static_cast<float>(width), 1.0f);
    m_camera->fieldOfView =
        2 * std::atan(taller * std::tan(Angle / 2 * engine::DegreesToRadians)) * engine::RadiansToDegrees;
    m_camera->target = engine::Asset<engine::RenderTexture>::Make(width, height);
    GetComponent<engine::ui::RawImage>()->SetPicture(m_camera->target);
}

void Mirror::PlaceShadow() {
    if (!floor) return;
    const float scale = PixelsPerUnit(Owner());
    const engine::Transform& set = m_set->Transform();
    const auto at = [&](float right) {
        const Vector3 point = m_camera->WorldToScreenPoint(set.PointToWorld({-right, 0, 0}));
        return Vector2{point.x / scale, point.y / scale};
    };
    constexpr float Radius = 0.16f;  // in metres, a little more than both feet
    const Vector2 middle = at(0);
    const float width = (at(Radius).x - middle.x) * 2;
    // Hide the shadow in close-ups, where it would look like a bar across the picture.
    floor->Owner().SetActive(width < engine::RectangleTransform::Of(Owner())->Size().x / 2);
    floor->SetAnchoredPosition(middle);
    floor->SetSizeDelta({width, width * 0.2f});
}

}  // namespace Hotfix
