#include "engine/render/frame/ShadowMap.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Light.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

/// Things this far towards the sun still throw shadows into the picture.
constexpr float CasterDistance = 80;
/// The near view's part of the distance: faces and hands are drawn five times as fine as houses.
constexpr float NearPart = 0.2f;
/// The corners of the view are farther away than its middle.
constexpr float FarReach = 1.2f;
/// Metres that the camera may go while the far view stays.
constexpr float FarMargin = 1;

Matrix SunProjection(float radius, float depth) {
    Matrix m;
    m.m[0] = m.m[5] = 1 / radius;
    m.m[10] = 2 / depth;
    m.m[14] = -1;
    return m;
}

/// A sphere around what the camera sees up to `distance`. Its size stays the same while the camera turns, so
/// that the shadows' edges keep still.
void AroundView(const View& camera, float distance, Vector3& centre, float& radius) {
    const float wide = 1 / camera.projection.m[0], high = 1 / camera.projection.m[5];
    const float spread = wide * wide + high * high;
    const float near = camera.nearPlane;
    // Where the distances to the near and the far corners are equal, unless that lies beyond the far ones.
    const float ahead = std::min((near + distance) * 0.5f * (1 + spread), distance);
    radius = std::sqrt((distance - ahead) * (distance - ahead) + spread * distance * distance);
    const Vector3 forward{camera.view.m[2], camera.view.m[6], camera.view.m[10]};
    centre = camera.position + forward * ahead;
}

}  // namespace

void ShadowMap::MakeTexture(int size) {
    m_size = size;
    m_far = {};
    m_texture = Asset<RenderTexture>::Make(
        TextureDescription{.width = size, .height = size, .format = TextureFormat::Depth, .layers = Parts},
        "Shadow");
    const GpuTexture& gpu = GpuTexture::Use(m_texture.Get());
    gpuState.TakeTexture(gpu.target, gpu.name);
    gl.TexParameteri(gpu.target, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    gl.TexParameteri(gpu.target, GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

size_t ShadowMap::Place(const View& camera, const Lighting& lighting, float distance, int size) {
    m_strength = 0;
    if (m_size != size) MakeTexture(size);
    const Light* sun = lighting.sun;
    if (!sun || !sun->shadows || sun->shadowStrength <= 0 || distance <= 0) return 0;
    m_strength = sun->shadowStrength;
    distance = std::min(distance, camera.farPlane);
    const Quaternion turn = sun->Transform().Rotation();
    Vector3 centre;
    float radius = 0;
    AroundView(camera, distance * NearPart, centre, radius);
    PlacePart(0, turn, centre, radius);

    const Far far{camera.position, turn, distance * FarReach, camera.casters};
    if (--m_framesLeft > 0 && far.IsLike(m_far)) return 1;
    m_far = far;
    m_framesLeft = Limits().farShadowFrames;
    // Around the camera, so that it holds wherever that turns to.
    PlacePart(1, turn, far.centre, far.distance + FarMargin);
    return 2;
}

bool ShadowMap::Far::IsLike(const Far& other) const {
    return (centre - other.centre).SquaredLength() < FarMargin * FarMargin && turn == other.turn &&
           distance == other.distance && casters == other.casters;
}

void ShadowMap::PlacePart(size_t part, const Quaternion& turn, Vector3 centre, float radius) {
    // Moves in whole texels only.
    const float texel = 2 * radius / static_cast<float>(m_size);
    Vector3 inSun = turn.Inverse() * centre;
    inSun.x = std::floor(inSun.x / texel) * texel;
    inSun.y = std::floor(inSun.y / texel) * texel;
    View& view = m_parts[part].view;
    view.position = turn * inSun - turn * Vector3::Forward() * (radius + CasterDistance);
    view.view = Matrix::Place(view.position, turn, Vector3::One()).Inverse();
    view.projection = SunProjection(radius, 2 * radius + CasterDistance);
    view.width = view.height = m_size;
    Matrix toTexture;  // from -1..1 to 0..1
    toTexture.m[0] = toTexture.m[5] = toTexture.m[10] = 0.5f;
    toTexture.m[12] = toTexture.m[13] = toTexture.m[14] = 0.5f;
    m_parts[part].matrix = toTexture * view.projection * view.view;
}

void ShadowMap::Draw(size_t parts, const Visible& visible, const FrameData& data) {
    for (size_t part = 0; part < parts; ++part) {
        // A layer each, since drivers that draw on the processor take long to clear a part of a picture.
        ClearTarget(*m_texture, false, true, {}, static_cast<int>(part));
        UploadViewData(DataOf(m_parts[part].view, {}));
        visible.List(part + 1).DrawShadow(visible.Items(), data);
    }
}

void ShadowMap::Publish() const {
    static const PropertyName name("_ShadowTexture");
    ShaderGlobals().SetTexture(name, m_texture);
}

void ShadowMap::Describe(ViewData& data) const {
    const auto texel = 1 / static_cast<float>(std::max(m_size, 1));
    for (size_t part = 0; part < Parts; ++part) {
        // Both parts look along the same axes: only their scales and places differ.
        const float* m = m_parts[part].matrix.m;
        float scales[3];
        for (size_t i = 0; i < 3; ++i) {
            const Vector3 row{m[i], m[4 + i], m[8 + i]};
            scales[i] = std::max(row.Length(), 1e-9f);
            const Vector3 axis = row / scales[i];
            data.sunAxes[i] = {axis.x, axis.y, axis.z, 0};
        }
        data.shadowScales[part] = {scales[0], scales[1], scales[2], texel / scales[1]};
        data.shadowPlaces[part] = {m[12], m[13], m[14], 0};
    }
    data.sunDirection.w = m_strength;
    data.sunColour.w = m_far.distance;
}

void UploadViewData(const ViewData& data) {
    static uint32_t buffer = 0;
    static size_t room = 0;
    FillBuffer(GL_UNIFORM_BUFFER, buffer, room, &data, sizeof data);
    gl.BindBufferBase(GL_UNIFORM_BUFFER, CameraBlockPlace, buffer);
}

}  // namespace engine
