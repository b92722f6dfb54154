#include "engine/render/frame/ShadowMap.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Light.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

/// Things this far towards the sun still throw shadows into the picture.
constexpr float CasterDistance = 80;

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

bool ShadowMap::Collect(const View& camera, const Lighting& lighting, float distance, int size,
                        FrameData& data) {
    m_strength = 0;
    const Light* sun = lighting.sun;
    if (!m_texture || m_texture->Width() != size) {
        m_texture = Asset<RenderTexture>::Make(
            TextureDescription{.width = size, .height = size, .format = TextureFormat::Depth}, "Shadow");
        const GpuTexture& gpu = UseTexture(m_texture.Get());
        gpuState.BindTexture(GpuState::WorkUnit, gpu.target, gpu.name);
        gl.TexParameteri(gpu.target, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
        gl.TexParameteri(gpu.target, GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
        gl.TexParameteri(gpu.target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        gl.TexParameteri(gpu.target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    }
    if (!sun || !sun->shadows || sun->shadowStrength <= 0 || distance <= 0) return false;
    m_strength = sun->shadowStrength;
    m_distance = std::min(distance, camera.farPlane);

    Vector3 centre;
    float radius = 0;
    AroundView(camera, m_distance, centre, radius);
    const Quaternion turn = sun->Transform().Rotation();
    // Moves in whole texels only.
    const float texel = 2 * radius / static_cast<float>(size);
    Vector3 inSun = turn.Inverse() * centre;
    inSun.x = std::floor(inSun.x / texel) * texel;
    inSun.y = std::floor(inSun.y / texel) * texel;
    m_view.position = turn * inSun - turn * Vector3::Forward() * (radius + CasterDistance);
    m_view.view = Matrix::Place(m_view.position, turn, Vector3::One()).Inverse();
    m_view.projection = SunProjection(radius, 2 * radius + CasterDistance);
    m_view.layers = camera.layers;
    m_view.width = m_view.height = size;
    const Matrix toClip = m_view.projection * m_view.view;
    Matrix toTexture;  // from -1..1 to 0..1
    toTexture.m[0] = toTexture.m[5] = toTexture.m[10] = 0.5f;
    toTexture.m[12] = toTexture.m[13] = toTexture.m[14] = 0.5f;
    m_matrix = toTexture * toClip;
    m_list.Collect(m_view, PlanesOf(toClip), lighting, DrawList::Purpose::Shadow, data);
    return true;
}

void ShadowMap::Draw(const FrameData& data) {
    ClearTarget(*m_texture, false, true, {});
    UploadViewData(DataOf(m_view, {}));
    gl.Enable(GL_POLYGON_OFFSET_FILL);
    gl.PolygonOffset(1.5f, 2.0f);
    m_list.Draw(0, 2500, data);
    gl.Disable(GL_POLYGON_OFFSET_FILL);
}

void ShadowMap::Publish() const {
    static const PropertyName name("_ShadowTexture");
    ShaderGlobals().SetTexture(name, m_texture);
}

void ShadowMap::Describe(ViewData& data) const {
    data.shadowMatrix = m_matrix;
    data.sunDirection.w = m_strength;
    data.sunColour.w = m_distance;
    data.glowColour.w = m_texture ? 1 / static_cast<float>(m_texture->Width()) : 0;
}

void UploadViewData(const ViewData& data) {
    static uint32_t buffer = 0;
    static size_t room = 0;
    FillBuffer(GL_UNIFORM_BUFFER, buffer, room, &data, sizeof data);
    gl.BindBufferBase(GL_UNIFORM_BUFFER, CameraBlockPlace, buffer);
}

}  // namespace engine
