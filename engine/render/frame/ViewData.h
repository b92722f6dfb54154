#pragma once

#include <array>
#include <cstdint>

#include "engine/base/Matrix.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

class Camera;
class Light;

/// The uniform block CameraBlock in content/shaders/Common.glsl, which must have the same members.
struct ViewData {
    struct Lamp {
        Vector4 place, colour, direction;
    };
    static constexpr size_t MostLamps = 16;

    Matrix viewProjection, view, projection, inverseViewProjection;
    Vector4 sunAxes[3], shadowScales[2], shadowPlaces[2];
    Vector4 cameraPosition, range, targetSize, time, sunDirection, sunColour, zenithColour, horizonColour,
        groundColour, glowColour, cloudColour;
    Lamp lamps[MostLamps];
};

/// A point of view for drawing: a camera's, that of one face of a cube texture, or the sun's.
struct View {
    Matrix view, projection;
    Vector3 position;
    float nearPlane = 0.3f, farPlane = 1000;
    /// Masks with a bit for each layer. `layers`: the layers that are drawn. `casters`: the layers that cast
    /// shadows.
    uint32_t layers = UINT32_MAX, casters = UINT32_MAX;
    int width = 0, height = 0;
    bool upsideDown = false;
    /// True for the faces of cube textures. They're drawn at full size and without multisampling, whatever
    /// the pipeline settings say: their pixels may contain numbers instead of colours, which mustn't be
    /// mixed.
    bool exact = false;
};

/// Returns the planes around a view: left, right, bottom, top, near, far.
Frustum ExtractFrustum(const Matrix& viewProjection);

/// The lights of a view: the sun, and up to sixteen lamps, chosen by intensity, range and distance.
struct Lighting {
    const Light* sun = nullptr;
    std::array<const Light*, ViewData::MostLamps> lamps{};
    std::array<Vector3, ViewData::MostLamps> places{};
    /// Brightness factor of each lamp, from 0 to 1. It's below 1 for lamps that are about to drop out of the
    /// list or have just come in, so that no lamp appears or disappears suddenly.
    std::array<float, ViewData::MostLamps> shares{};
    size_t lampCount = 0;

    /// Chooses the sun, and the lamps that matter most to a viewer at this position.
    void ChooseLights(Vector3 viewer);
    /// Returns a bit for each lamp whose light reaches into the box.
    uint32_t LampsReaching(const Bounds& bounds) const;
};

/// Returns the data of a view for shaders, except for the shadow map; see ShadowMap::FillViewData().
ViewData MakeViewData(const View& view, const Lighting& lighting);

}  // namespace engine
