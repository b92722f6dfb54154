#pragma once

#include <array>
#include <cstdint>

#include "engine/render/Geometry.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// What a camera begins with. Depth and Nothing draw over what its target shows already, unless the viewport
/// is only a part of it.
BOOST_DEFINE_ENUM_CLASS(CameraClear, Sky, Colour, Depth, Nothing)

/// The eye that a camera stands for. Both is a camera that isn't one of a pair.
BOOST_DEFINE_ENUM_CLASS(CameraEye, Both, Left, Right)

/// Looks along its object's forward axis and draws what it sees, to the screen or into a texture.
///
/// Every enabled camera draws once a frame, in the order of `depth`; a disabled one still answers questions
/// and may be told to Render(). Screen positions are in pixels from the bottom left.
class Camera : public Component {
public:
    /// Vertical, in degrees.
    float fieldOfView = 60;
    float nearPlane = 0.3f, farPlane = 1000;
    /// Bits by layer number: what the camera sees.
    uint32_t cullingMask = UINT32_MAX;
    /// Layers that it doesn't see, but whose shadows it does.
    uint32_t shadowMask = 0;
    CameraClear clear = CameraClear::Sky;
    Colour background{0.19f, 0.30f, 0.47f, 0};
    /// Lower ones draw first.
    float depth = 0;
    /// Colours beyond 1 are kept until the end of the camera's frame.
    bool hdr = false;
    /// Part of the target that is drawn: 0, 0, 1, 1 is all of it.
    Rectangle viewport{0, 0, 1, 1};
    /// None means the screen.
    Asset<RenderTexture> target;
    CameraEye eye = CameraEye::Both;

    /// The first enabled camera whose object has the tag "MainCamera"; none when there is none.
    static Maybe<Camera> Main();
    /// Takes over all settings, not the place.
    void CopyFrom(const Camera& other);

    int PixelWidth() const { return static_cast<int>(PixelRectangle().width); }
    int PixelHeight() const { return static_cast<int>(PixelRectangle().height); }
    Rectangle PixelRectangle() const;
    void SetPixelRectangle(const Rectangle& pixels);
    /// Width by height, of the pixels unless one was set.
    float Aspect() const;
    /// 0 follows the pixels again.
    void SetAspect(float aspect) { m_aspect = aspect; }

    /// From camera space (z forward) to the clip space of the graphics card.
    Matrix Projection() const;
    Matrix WorldToCamera() const;
    /// Projection() as shaders get it; the same here, since pictures aren't flipped.
    Matrix GpuProjection() const { return Projection(); }
    /// Left, right, bottom, top, near, far; normals point inwards.
    std::array<Plane, 6> FrustumPlanes() const;

    Ray ScreenPointToRay(Vector2 pixel) const;
    /// x and y in pixels, z the distance in front of the camera in metres.
    Vector3 WorldToScreenPoint(Vector3 point) const;

    /// Draws now, inside the call, whether enabled or not.
    void Render();
    /// Draws what is around the camera into all six faces.
    void RenderToCube(const Asset<CubeTexture>& cube);

    BOOST_DESCRIBE_CLASS(Camera, (Component),
                         (fieldOfView, nearPlane, farPlane, cullingMask, shadowMask, clear, background, depth, hdr,
                          viewport, target, eye),
                         (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;

private:
    float m_aspect = 0;
};

/// What the pipeline keeps for one camera; ask Of(), which adds it when it is missing.
class CameraPipelineData : public Component {
public:
    bool postProcessing = false;

    static CameraPipelineData& Of(Camera& camera) {
        return *camera.Owner().GetOrAddComponent<CameraPipelineData>();
    }

    BOOST_DESCRIBE_CLASS(CameraPipelineData, (Component), (postProcessing), (), ())
};

/// A component on a camera's object that works over the finished picture, in component order.
class ImageHook {
public:
    virtual ~ImageHook() = default;
    /// Has to fill the destination, most simply by DrawTexture().
    virtual void OnImage(const Asset<RenderTexture>& source, const Asset<RenderTexture>& destination) = 0;
};

}  // namespace engine
