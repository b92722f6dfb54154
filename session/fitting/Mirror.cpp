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

/// Where the camera is when it shows the whole figure.
constexpr MirrorCameraPosition WholeFigure{.height = 0.82f, .distance = 3.8f};
/// The camera's vertical angle of view in degrees, unless the picture is very narrow.
constexpr float VerticalAngle = 30;

/// Returns how many pixels of the screen correspond to one unit of the window's canvas.
float PixelsPerUnit(SceneObject& window) {
    const engine::ui::Canvas* canvas = engine::ui::Canvas::FindAbove(&window);
    return canvas ? canvas->ScaleFactor() : 1;
}

}  // namespace

void Mirror::OnCreated() {
    const Studio studio = Studio::Build(/*number=*/0);
    m_studio = studio.set;
    m_camera = studio.camera;
    // Without a headset, the fitting room covers the space, so the main camera doesn't have to draw anything.
    if (const auto main = Camera::Main(); main && !Telvo::APPFramework::Utility::App::IsVR()) {
        m_mainCamera = main;
        m_mainMask = std::exchange(main->cullingMask, 0);
        m_mainClear = std::exchange(main->clear, engine::CameraClear::Colour);
    }
    // Draw before the main camera.
    m_camera->depth = -100;
    m_cameraPosition = m_cameraGoal = WholeFigure;
}

void Mirror::OnDestroyed() {
    if (m_studio) m_studio->Destroy();

    // Let the main camera draw the space again.
    if (!m_mainCamera) return;
    m_mainCamera->cullingMask = m_mainMask;
    m_mainCamera->clear = m_mainClear;
}

Figure& Mirror::ShowBody(std::shared_ptr<const Wardrobe::Body> body) {
    if (m_figure) m_figure->Owner().Destroy();
    const auto figure = SceneObject::Create("Figure", m_studio.Get())->AddComponent<Figure>();
    m_figure = figure;
    figure->CreateBody(std::move(body));
    figure->UseFullDetail();
    FreezeFigure(m_isFrozen);
    return *figure;
}

/// Stops the figure's animation, or continues it.
void Mirror::FreezeFigure(bool still) {
    m_isFrozen = still;
    // The figure is held still while the user edits its face, so turn it to the front.
    if (still && m_figure) m_figure->Transform().SetLocalRotation({});

    const auto animator = m_figure ? m_figure->Animator() : nullptr;
    if (!animator) return;
    animator->speed = still ? 0 : 1;
    // Hold the first pose of "idle", in which the figure looks straight ahead.
    if (still) animator->Play("idle");
}

void Mirror::SetView(const View* view) {
    // Show the whole figure, unless there is a valid view.
    m_cameraGoal = WholeFigure;
    if (!view || !m_figure || view->position.z <= 0) return;
    const auto bone = m_figure->Bones().BoneDic.find(view->bones);
    if (bone == m_figure->Bones().BoneDic.end()) return;

    // Factor for the distance of each view, because the views in the configuration tables leave no space
    // around what they show.
    constexpr float DistanceFactor = 1.6f;
    const float boneHeight = bone->second->Position().y - m_studio->Transform().Position().y;
    const float scale = view->scale > 0 ? view->scale : 1;
    const float height = boneHeight + view->position.y;
    const float distance = view->position.z * DistanceFactor / scale;

    // If a view is farther away than this, in metres, show the whole figure instead, including its feet.
    constexpr float MaxDistance = 3;
    if (distance < MaxDistance) m_cameraGoal = {height, distance};
}

/// Turns the figure as the user drags the picture.
void Mirror::OnDrag(engine::ui::PointerData& data) {
    if (!m_figure) return;
    // The hint tells the user to drag the picture, so it's no longer needed.
    if (hint) hint->SetActive(false);
    // Dragging across the whole picture turns the figure once around.
    const float width = engine::RectangleTransform::Of(Owner())->Size().x * PixelsPerUnit(Owner());
    const float turns = data.delta.x / width;
    m_figure->Transform().Rotate({0, -turns * 360, 0});
}

void Mirror::OnAfterFrame() {
    ResizeTexture();

    // Move the camera towards its goal, fast at first and then more and more slowly.
    constexpr float SmoothingPerSecond = 7;
    const float share = 1 - std::exp(-SmoothingPerSecond * engine::FrameTime());
    m_cameraPosition = {engine::Lerp(m_cameraPosition.height, m_cameraGoal.height, share),
                        engine::Lerp(m_cameraPosition.distance, m_cameraGoal.distance, share)};
    m_camera->Transform().SetLocalPosition({0, m_cameraPosition.height, m_cameraPosition.distance});

    PlaceShadow();
}

/// Gives the camera's texture the size that the picture has on the screen. Does nothing if it has this size.
void Mirror::ResizeTexture() {
    const Vector2 size = engine::RectangleTransform::Of(Owner())->Size();
    const float scale = PixelsPerUnit(Owner());
    const int width = std::max(1, static_cast<int>(std::lround(size.x * scale)));
    const int height = std::max(1, static_cast<int>(std::lround(size.y * scale)));
    const auto& texture = m_camera->target;
    const bool hasSize = texture && texture->Width() == width && texture->Height() == height;
    if (hasSize) return;

    // The smallest ratio of width to height at which the whole figure fits. If the picture is narrower,
    // increase the vertical angle of view, so that nothing is cut off at the sides.
    constexpr float MinRatio = 0.55f;
    const float heightFactor =
        std::max(MinRatio * static_cast<float>(height) / static_cast<float>(width), 1.0f);
    const float halfAngle = std::atan(heightFactor * std::tan(VerticalAngle / 2 * engine::DegreesToRadians));
    m_camera->fieldOfView = 2 * halfAngle * engine::RadiansToDegrees;

    m_camera->target = engine::Asset<engine::RenderTexture>::Make(width, height);
    GetComponent<engine::ui::RawImage>()->SetPicture(m_camera->target);
}

/// Places the shadow, a UI element, where the picture shows the figure's feet.
void Mirror::PlaceShadow() {
    if (!floor) return;
    const float scale = PixelsPerUnit(Owner());
    const engine::Transform& studio = m_studio->Transform();
    // Returns where the picture shows a point on the floor that is `right` metres to the right of the figure.
    // The camera looks back at the figure, so the right side of the picture is at negative x.
    const auto positionInPicture = [&](float right) {
        const Vector3 pixel = m_camera->WorldToScreenPoint(studio.PointToWorld({-right, 0, 0}));
        return Vector2{pixel.x / scale, pixel.y / scale};
    };
    constexpr float RadiusMetres = 0.16f;  // a little more than both feet
    const Vector2 middle = positionInPicture(0);
    const float width = (positionInPicture(RadiusMetres).x - middle.x) * 2;

    // Hide the shadow in close-ups, where it would look like a bar across the picture.
    const bool isVisible = width < engine::RectangleTransform::Of(Owner())->Size().x / 2;
    floor->Owner().SetActive(isVisible);
    floor->SetAnchoredPosition(middle);
    // The camera sees the round shadow from the side, as a flat ellipse.
    constexpr float Flatness = 0.2f;
    floor->SetSizeDelta({width, width * Flatness});
}

}  // namespace Hotfix
