#pragma once

#include <array>
#include <cstdint>

#include "engine/render/Geometry.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// What a camera shows where there are no objects: the sky, the colour `background`, or what its target
/// showed before. Depth and Nothing both mean the last of these. If the viewport doesn't cover the whole
/// target, they show black instead.
BOOST_DEFINE_ENUM_CLASS(CameraClear, Sky, Colour, Depth, Nothing)

/// The eye that a camera draws for. `Both` is for cameras that aren't part of a stereo pair.
BOOST_DEFINE_ENUM_CLASS(CameraEye, Both, Left, Right)

/// Draws the scene along its object's forward axis, to the screen or into a texture.
///
/// Every enabled camera draws once a frame, in the order of `depth`. A disabled camera draws only when
/// Render() is called; its other functions still work. Screen positions are in pixels from the bottom left.
class Camera : public Component {
public:
    /// Vertical angle of view, in degrees.
    float fieldOfView = 60;
    float nearPlane = 0.3f, farPlane = 1000;
    /// Layers that the camera draws, one bit per layer number.
    uint32_t cullingMask = UINT32_MAX;
    /// Layers that the camera doesn't draw, but whose objects still cast shadows. Overrides `cullingMask`.
    uint32_t shadowMask = 0;
    CameraClear clear = CameraClear::Sky;
    Colour background{0.19f, 0.30f, 0.47f, 0};
    /// Cameras with a lower value draw first.
    float depth = 0;
    /// Draws the frame in 16-bit floating point, so that render passes and ImageHooks get colours above 1.
    bool hdr = false;
    /// Part of the target to draw into, as fractions of its size: 0, 0, 1, 1 is the whole target.
    Rectangle viewport{0, 0, 1, 1};
    /// Texture to draw into; null means the screen.
    Asset<RenderTexture> target;
    CameraEye eye = CameraEye::Both;

    /// Returns the first enabled camera whose object has the tag "MainCamera", or null if there is none.
    static Maybe<Camera> Main();
    /// Copies all settings of `other`, but not its position and rotation.
    void CopyFrom(const Camera& other);

    int PixelWidth() const { return static_cast<int>(PixelRectangle().width); }
    int PixelHeight() const { return static_cast<int>(PixelRectangle().height); }
    Rectangle PixelRectangle() const;
    void SetPixelRectangle(const Rectangle& pixels);
    /// Returns the aspect ratio (width divided by height): the one from SetAspect(), or else that of the
    /// viewport in pixels.
    float Aspect() const;
    /// Sets a fixed aspect ratio. Pass 0 to use that of the viewport again.
    void SetAspect(float aspect) { m_aspect = aspect; }

    /// Returns the matrix from camera space (z forward) to the clip space of the graphics card.
    Matrix Projection() const;
    Matrix WorldToCamera() const;
    /// Returns the projection matrix for shaders. It's the same as Projection(): render textures aren't
    /// stored upside down, so there is nothing to flip.
    Matrix GpuProjection() const { return Projection(); }
    /// Returns the planes around the camera's view, in world space and in the order left, right, bottom, top,
    /// near, far. Their normals point inwards.
    std::array<Plane, 6> FrustumPlanes() const;

    Ray ScreenPointToRay(Vector2 pixel) const;
    /// Projects a point in world space onto the screen. x and y are in pixels; z is the distance in front of
    /// the camera, in metres, and negative behind it.
    Vector3 WorldToScreenPoint(Vector3 point) const;

    /// Draws a frame immediately, even if the camera is disabled.
    void Render();
    /// Draws the surroundings of the camera into all six faces of `cube`.
    void RenderToCube(const Asset<CubeTexture>& cube);

    BOOST_DESCRIBE_CLASS(Camera, (Component),
                         (fieldOfView, nearPlane, farPlane, cullingMask, shadowMask, clear, background, depth,
                          hdr, viewport, target, eye),
                         (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    float m_aspect = 0;
};

/// Pipeline settings of one camera. Get them with GetOrAdd(), which adds this component if it's missing.
class CameraPipelineData : public Component {
public:
    bool postProcessing = false;

    static CameraPipelineData& GetOrAdd(Camera& camera) {
        return *camera.Owner().GetOrAddComponent<CameraPipelineData>();
    }

    BOOST_DESCRIBE_CLASS(CameraPipelineData, (Component), (postProcessing), (), ())
};

/// Interface for components on a camera's object that change the camera's finished frame. If there are
/// several, they run in the order of the object's components.
class ImageHook {
public:
    virtual ~ImageHook() = default;
    /// Processes the frame in `source` and draws the result to `destination`, which must be filled
    /// completely. The simplest way is DrawTexture().
    virtual void OnImage(const Asset<RenderTexture>& source, const Asset<RenderTexture>& destination) = 0;
};

}  // namespace engine
