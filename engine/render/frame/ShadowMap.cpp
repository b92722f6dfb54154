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

/// The sun's view begins this many metres in front of the area that the shadow map covers, because objects
/// there can cast shadows into the area.
constexpr float CasterDistance = 80;
/// Share of the shadow distance that the near part of the shadow map covers. Shadows there, such as those of
/// faces and hands, have five times the detail of distant ones.
constexpr float NearDistanceShare = 0.2f;
/// Factor by which the far part of the shadow map reaches beyond the shadow distance, because the corners of
/// the camera's view are farther away than its centre.
constexpr float FarDistanceFactor = 1.2f;
/// Metres that the camera can move before the far part of the shadow map is drawn again.
constexpr float FarMargin = 1;

/// Returns the projection of a view without perspective. `radius`: half its width and height. `depth`: the
/// distance between its near and its far plane.
Matrix SunProjection(float radius, float depth) {
    // Scale x and y to -1..1 at the edges, and z from -1 at the near plane to 1 at the far plane.
    Matrix m;
    m.m[0] = m.m[5] = 1 / radius;
    m.m[10] = 2 / depth;
    m.m[14] = -1;
    return m;
}

struct ViewSphere {
    Vector3 centre;
    float radius;
};

/// Calculates a sphere around what the camera sees up to `distance`. Its size stays the same when the camera
/// turns, so that the edges of shadows don't flicker.
ViewSphere CalculateViewSphere(const View& camera, float distance) {
    // At a distance of 1, the view reaches `wide` to the side and `high` upwards. `spread` is the squared
    // distance from its centre to a corner there.
    const float wide = 1 / camera.projection.m[0], high = 1 / camera.projection.m[5];
    const float spread = wide * wide + high * high;
    const float near = camera.nearPlane;
    // Put the centre at the same distance from the near and the far corners of the view, but no farther ahead
    // than the far corners.
    const float ahead = std::min((near + distance) * 0.5f * (1 + spread), distance);
    const float radius = std::sqrt((distance - ahead) * (distance - ahead) + spread * distance * distance);
    // The third row of the view matrix is the camera's forward axis.
    const Vector3 forward{camera.view.m[2], camera.view.m[6], camera.view.m[10]};
    return {camera.position + forward * ahead, radius};
}

}  // namespace

/// Creates the shadow map, a texture array with a layer for each part.
void ShadowMap::MakeTexture(int size) {
    m_size = size;
    m_far = {};  // so that the far part is drawn into the new texture
    m_texture = Asset<RenderTexture>::Make(
        TextureDescription{.width = size, .height = size, .format = TextureFormat::Depth, .layers = Parts},
        "Shadow");

    // Shaders don't read depths from this texture, but the results of comparisons with their own depths,
    // blended between neighbouring pixels.
    const GpuTexture& gpu = GpuTexture::Prepare(m_texture.Get());
    gpuState.BindForUpdate(gpu.target, gpu.name);
    gl.TexParameteri(gpu.target, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    gl.TexParameteri(gpu.target, GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

size_t ShadowMap::PlaceSunViews(const View& camera, const Lighting& lighting, float distance, int size) {
    m_strength = 0;  // no shadows, unless there is a sun that casts them
    if (m_size != size) MakeTexture(size);
    const Light* sun = lighting.sun;
    if (!sun || !sun->shadows || sun->shadowStrength <= 0 || distance <= 0) return 0;
    m_strength = sun->shadowStrength;

    distance = std::min(distance, camera.farPlane);
    const Quaternion rotation = sun->Transform().Rotation();
    const ViewSphere near = CalculateViewSphere(camera, distance * NearDistanceShare);
    PlacePart(NearPart, rotation, near.centre, near.radius);

    // Keep the far part for some frames if little has changed.
    const Far far{camera.position, rotation, distance * FarDistanceFactor, camera.casters};
    --m_framesLeft;
    const bool isFarPartValid = m_framesLeft > 0 && far.IsLike(m_far);
    if (isFarPartValid) return 1;  // only the near part has to be drawn

    m_far = far;
    m_framesLeft = Limits().farShadowFrames;
    // Put the camera at the centre, so that the far part stays valid when the camera turns.
    PlacePart(FarPart, rotation, far.centre, far.distance + FarMargin);
    return 2;
}

bool ShadowMap::Far::IsLike(const Far& other) const {
    return (centre - other.centre).SquaredLength() < FarMargin * FarMargin && rotation == other.rotation &&
           distance == other.distance && casters == other.casters;
}

/// Makes a part (cascade) of the shadow map cover the sphere with this centre and radius. `rotation`: that of
/// the sun.
void ShadowMap::PlacePart(size_t part, const Quaternion& rotation, Vector3 centre, float radius) {
    // Move the sun's view in whole texels only, so that the edges of shadows don't flicker.
    const float texel = 2 * radius / static_cast<float>(m_size);
    Vector3 centreInSun = rotation.Inverse() * centre;  // along the sun's axes
    centreInSun.x = std::floor(centreInSun.x / texel) * texel;
    centreInSun.y = std::floor(centreInSun.y / texel) * texel;

    // Begin the view in front of the sphere, because objects there can cast shadows into it.
    View& view = m_parts[part].view;
    view.position = rotation * centreInSun - rotation * Vector3::Forward() * (radius + CasterDistance);
    view.view = Matrix::Compose(view.position, rotation, Vector3::One()).Inverse();
    view.projection = SunProjection(radius, 2 * radius + CasterDistance);
    view.width = view.height = m_size;

    Matrix toTexture;  // from -1..1 to 0..1
    toTexture.m[0] = toTexture.m[5] = toTexture.m[10] = 0.5f;
    toTexture.m[12] = toTexture.m[13] = toTexture.m[14] = 0.5f;
    m_parts[part].matrix = toTexture * view.projection * view.view;
}

/// Draws the first `parts` parts of the shadow map.
void ShadowMap::Draw(size_t parts, const VisibleSet& visible, const FrameData& data) {
    for (size_t part = 0; part < parts; ++part) {
        // Each part of the shadow map has its own texture layer, because software renderers take long to
        // clear only a region of a texture.
        ClearTarget(*m_texture, /*colour=*/false, /*depth=*/true, {}, static_cast<int>(part));
        // A shadow map contains only depths, so drawing it needs no lights.
        UploadViewData(MakeViewData(m_parts[part].view, /*lighting=*/{}));
        // The first list is that of the camera's view.
        visible.List(part + 1).DrawShadow(visible.Items(), data);
    }
}

void ShadowMap::SetGlobalTexture() const {
    static const PropertyName name("_ShadowTexture");
    ShaderGlobals().SetTexture(name, m_texture);
}

void ShadowMap::FillViewData(ViewData& data) const {
    // In coordinates of the shadow map, which go from 0 to 1.
    const auto texel = 1 / static_cast<float>(std::max(m_size, 1));
    for (size_t part = 0; part < Parts; ++part) {
        // Both parts of the shadow map share `sunAxes`, because only their scales and positions differ.
        const float* m = m_parts[part].matrix.m;
        float scales[3];
        for (size_t i = 0; i < 3; ++i) {
            // Split each row of the matrix into a direction and its length, in coordinates per metre.
            const Vector3 row{m[i], m[4 + i], m[8 + i]};
            scales[i] = std::max(row.Length(), 1e-9f);
            const Vector3 axis = row / scales[i];
            data.sunAxes[i] = {axis.x, axis.y, axis.z, 0};
        }
        // The fourth number is the size of a texel in metres.
        data.shadowScales[part] = {scales[0], scales[1], scales[2], texel / scales[1]};
        data.shadowPlaces[part] = {m[12], m[13], m[14], 0};
    }
    // Directions and colours don't need a fourth number, so these hold how dark the shadows are and where
    // they end.
    data.sunDirection.w = m_strength;
    data.sunColour.w = m_far.distance;
}

void UploadViewData(const ViewData& data) {
    static uint32_t buffer = 0;
    static size_t size = 0;
    FillBuffer(GL_UNIFORM_BUFFER, buffer, size, &data, sizeof data);
    gl.BindBufferBase(GL_UNIFORM_BUFFER, CameraBlockBinding, buffer);
}

}  // namespace engine
