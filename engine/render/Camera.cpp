#include "engine/render/Camera.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Settings.h"
#include "engine/render/Drawing.h"
#include "engine/render/frame/CameraFrame.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

namespace {

/// Returns the size in pixels of what the camera draws into: its texture, or the screen.
Vector2 TargetSize(const Camera& camera) {
    const Asset<RenderTexture>& target = camera.target;
    if (!target) return render::ScreenSize();
    return {static_cast<float>(target->Width()), static_cast<float>(target->Height())};
}

}  // namespace

Maybe<Camera> Camera::Main() {
    for (Camera* camera : DrawWorld::Get().cameras) {
        if (camera->Owner().Tag() == "MainCamera") return camera;
    }
    return nullptr;
}

void Camera::OnJoin() { DrawWorld::Get().cameras.push_back(this); }
void Camera::OnLeave() { std::erase(DrawWorld::Get().cameras, this); }

void Camera::CopyFrom(const Camera& other) {
    fieldOfView = other.fieldOfView;
    nearPlane = other.nearPlane;
    farPlane = other.farPlane;
    cullingMask = other.cullingMask;
    shadowMask = other.shadowMask;
    clear = other.clear;
    background = other.background;
    depth = other.depth;
    hdr = other.hdr;
    viewport = other.viewport;
    target = other.target;
    eye = other.eye;
    m_aspect = other.m_aspect;
}

Rectangle Camera::PixelRectangle() const {
    const Vector2 size = TargetSize(*this);
    // Round the edges instead of width and height, so that neighbouring viewports neither overlap nor leave a
    // gap.
    const float left = std::round(Clamp01(viewport.x) * size.x);
    const float right = std::round(Clamp01(viewport.Right()) * size.x);
    const float bottom = std::round(Clamp01(viewport.y) * size.y);
    const float top = std::round(Clamp01(viewport.Top()) * size.y);
    return {left, bottom, right - left, top - bottom};
}

void Camera::SetPixelRectangle(const Rectangle& pixels) {
    const Vector2 size = TargetSize(*this);
    viewport = {pixels.x / size.x, pixels.y / size.y, pixels.width / size.x, pixels.height / size.y};
}

float Camera::Aspect() const {
    if (m_aspect > 0) return m_aspect;
    const Rectangle pixels = PixelRectangle();
    return pixels.height > 0 ? pixels.width / pixels.height : 1;
}

Matrix Camera::Projection() const {
    const float focalLength = 1 / std::tan(fieldOfView * 0.5f * DegreesToRadians);
    const float depthRange = farPlane - nearPlane;
    // The matrix is stored column by column. The first two values scale x and y.
    Matrix m;
    m.m[0] = focalLength / Aspect();
    m.m[5] = focalLength;
    // In OpenGL's clip space, z goes from -w at the near plane to w at the far plane.
    m.m[10] = (farPlane + nearPlane) / depthRange;
    m.m[14] = -2 * farPlane * nearPlane / depthRange;
    // w becomes the distance in front of the camera, which is z in camera space.
    m.m[11] = 1;
    m.m[15] = 0;
    return m;
}

/// Ignores the object's scale, which would distort what the camera sees.
Matrix Camera::WorldToCamera() const {
    return Matrix::Compose(Transform().Position(), Transform().Rotation(), Vector3::One()).Inverse();
}

std::array<Plane, 6> Camera::FrustumPlanes() const { return ExtractFrustum(Projection() * WorldToCamera()); }

Ray Camera::ScreenPointToRay(Vector2 pixel) const {
    // The position in the viewport, from -1 at its left and bottom edges to 1 at its right and top edges.
    const Rectangle area = PixelRectangle();
    const float x = (pixel.x - area.x) / area.width * 2 - 1;
    const float y = (pixel.y - area.y) / area.height * 2 - 1;

    // The point at this position that is one metre in front of the camera.
    const float halfHeight = std::tan(fieldOfView * 0.5f * DegreesToRadians);
    const Vector3 inCameraSpace{x * halfHeight * Aspect(), y * halfHeight, 1};

    // Let the ray begin on the near plane, because the camera doesn't show what is nearer.
    const Vector3 direction = Transform().Rotation() * inCameraSpace;
    return {Transform().Position() + direction * nearPlane, direction.Normalised()};
}

Vector3 Camera::WorldToScreenPoint(Vector3 point) const {
    const Vector3 inCameraSpace = WorldToCamera().TransformPoint(point);
    // Avoid a division by zero for points exactly beside the camera.
    const float distance = std::abs(inCameraSpace.z) < 1e-6f ? 1e-6f : inCameraSpace.z;

    // The position in the viewport, from -1 at its left and bottom edges to 1 at its right and top edges.
    const Matrix projection = Projection();
    const float xScale = projection.m[0], yScale = projection.m[5];
    const float x = inCameraSpace.x * xScale / distance;
    const float y = inCameraSpace.y * yScale / distance;

    const Rectangle area = PixelRectangle();
    return {area.x + (x * 0.5f + 0.5f) * area.width, area.y + (y * 0.5f + 0.5f) * area.height,
            inCameraSpace.z};
}

void Camera::Render() { CameraFrame::Run(*this); }

void Camera::RenderToCube(const Asset<CubeTexture>& cube) {
    if (cube) CameraFrame::DrawCubeFaces(*this, *cube);
}

}  // namespace engine
