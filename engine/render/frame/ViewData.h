#pragma once

#include <array>
#include <cstdint>

#include "engine/base/Matrix.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

class Camera;
class Light;

/// The block CameraBlock of content/shaders/Common.glsl, member by member.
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

/// Where a picture is taken from: a camera's own view, one face of a cube, or the sun's.
struct View {
    Matrix view, projection;
    Vector3 position;
    float nearPlane = 0.3f, farPlane = 1000;
    /// What is seen, and what throws shadows.
    uint32_t layers = UINT32_MAX, casters = UINT32_MAX;
    int width = 0, height = 0;
    bool upsideDown = false;
    /// Each pixel has the colour of one thing, whatever the pipeline says: its reader takes numbers from it.
    bool exact = false;
};

Frustum PlanesOf(const Matrix& viewProjection);

/// The sun and the sixteen lamps that matter most to a view.
struct Lighting {
    const Light* sun = nullptr;
    std::array<const Light*, ViewData::MostLamps> lamps{};
    std::array<Vector3, ViewData::MostLamps> places{};
    /// 0 to 1: a lamp that comes into the list or leaves it gives no light in that moment.
    std::array<float, ViewData::MostLamps> shares{};
    size_t lampCount = 0;

    void Choose(Vector3 viewer);
    /// A bit for each lamp that reaches into the box.
    uint32_t Reaching(const Bounds& bounds) const;
};

/// All but the shadow's matrix.
ViewData DataOf(const View& view, const Lighting& lighting);

}  // namespace engine
