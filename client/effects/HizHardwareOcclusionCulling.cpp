#include "client/effects/HizHardwareOcclusionCulling.h"

#include <algorithm>
#include <cmath>

#include "client/effects/ShaderFeature.h"
#include "engine/base/Vector.h"

using engine::Asset;
using engine::CommandBuffer;
using engine::ComputeBuffer;
using engine::Matrix;
using engine::TextureFormat;
using engine::Vector3;
using engine::Vector4;

namespace {

constexpr const char *CullTag = "HiZCullTest", *DepthTag = "HiZDepthGeneratePass";

Matrix ViewProjection(const engine::Camera& camera) {
    return camera.GpuProjection() * camera.WorldToCamera();
}

bool AreEqual(const Matrix& a, const Matrix& b) { return std::equal(std::begin(a.m), std::end(a.m), b.m); }

Vector4 ToVector4(const Vector3& v) { return {v.x, v.y, v.z, 0}; }

// Sizes of the thread groups, as the compute shaders declare them: side of a square of texels, and number of
// clusters.
constexpr int MipGroupSide = 8, CullGroupSize = 64;

/// Returns how many groups of `groupSize` threads a compute shader needs to handle `count` elements.
int GroupCount(int count, int groupSize) { return (count + groupSize - 1) / groupSize; }

/// Returns the values that HizUtility::GetFrustumCorner() needs.
PerspCam ToPerspCam(const engine::Camera& camera) {
    const engine::Transform& transform = camera.Transform();
    return {.right = transform.Right(),
            .up = transform.Up(),
            .forward = transform.Forward(),
            .position = transform.Position(),
            .fov = camera.fieldOfView,
            .nearClipPlane = camera.nearPlane,
            .farClipPlane = camera.farPlane,
            .aspect = camera.Aspect()};
}

/// A box along the world's axes: its corners with the smallest and with the largest coordinates.
struct FrustumBox {
    Vector3 low, high;
};

/// Returns the smallest box that contains the camera's frustum.
FrustumBox BoxAroundFrustum(const engine::Camera& camera) {
    std::array<Vector3, 8> corners;
    HizUtility::GetFrustumCorner(ToPerspCam(camera), corners);
    Vector3 low = corners[0], high = corners[0];
    for (const Vector3& corner : corners) {
        low = {std::min(low.x, corner.x), std::min(low.y, corner.y), std::min(low.z, corner.z)};
        high = {std::max(high.x, corner.x), std::max(high.y, corner.y), std::max(high.z, corner.z)};
    }
    return {.low = low, .high = high};
}

/// Returns the planes of the frustum with normals that point outwards, as the culling shader expects them.
std::array<Vector4, 6> OutwardFrustumPlanes(const engine::Camera& camera) {
    const auto turnOutwards = [](const engine::Plane& plane) {
        return Vector4{-plane.normal.x, -plane.normal.y, -plane.normal.z, -plane.distance};
    };
    std::array<Vector4, 6> planes;
    std::ranges::transform(camera.FrustumPlanes(), planes.begin(), turnOutwards);
    return planes;
}

Asset<engine::ComputeShader> MakeComputeShader(const char* name) {
    return Asset<engine::ComputeShader>::Make(engine::Shader::Find(name));
}

Asset<engine::Material> MakeShaderMaterial(const char* shaderName) {
    return Asset<engine::Material>::Make(engine::Shader::Find(shaderName), shaderName);
}

}  // namespace

// --- Sizes

void HizUtility::GetFrustumCorner(const PerspCam& camera, std::array<Vector3, 8>& corners) {
    // Half the frustum's height at a distance of one metre.
    const float slope = std::tan(camera.fov * 0.5f * engine::DegreesToRadians);
    size_t index = 0;
    for (const float distance : {camera.nearClipPlane, camera.farClipPlane}) {
        const Vector3 centre = camera.position + camera.forward * distance;
        // From the centre to the upper and the right edge.
        const Vector3 up = camera.up * (slope * distance),
                      right = camera.right * (slope * distance * camera.aspect);
        for (const Vector3& corner :
             {centre - up - right, centre - up + right, centre + up - right, centre + up + right}) {
            corners.at(index) = corner;
            ++index;
        }
    }
}

float HizUtility::CalculateDisplayDistanceMax(const engine::Bounds& bounds) {
    // Without the exponent, the radius would fill ScreenHeightMinPercent of half the screen's height at this
    // distance. The exponent makes the distance shorter for large objects and longer for small ones.
    const float radius = bounds.Size().Length() / 2;
    return std::pow(radius, 0.7f) / (ScreenHeightMinPercent * std::tan(CameraFov / 2));
}

/// Returns the width and height in pixels at which the camera's frame is rendered.
HizHardwareOcclusionCulling::Size HizHardwareOcclusionCulling::GetRealDepthTextureWidth(
    const engine::RenderingData& data) {
    const auto scaled = [&](int pixels) {
        return static_cast<int>(std::ceil(data.renderScale * static_cast<float>(pixels)));
    };
    return {scaled(data.camera->PixelWidth()), scaled(data.camera->PixelHeight())};
}

/// Returns the size of the depth pyramid for a frame of this size.
HizHardwareOcclusionCulling::PyramidSize HizHardwareOcclusionCulling::GetDepthRTWidthFromScreen(int width,
                                                                                                int height) {
    // The pyramid's width is 2^mips: the largest power of two that fits into the frame, but between 512 and
    // 2048. Each level is half as wide as the one before, and the last has 2 x 1 texels.
    int mips = 9;
    if (width >= 1024) mips = 10;
    if (width >= 2048) mips = 11;

    // The pyramid is half as high as it's wide.
    const int pyramidWidth = 1 << mips, pyramidHeight = pyramidWidth / 2;
    return {.width = pyramidWidth,
            .mips = mips,
            .widthRatio = static_cast<float>(pyramidWidth) / static_cast<float>(width),
            .heightRatio = static_cast<float>(pyramidHeight) / static_cast<float>(height)};
}

// --- Data and resources

HizHardwareOcclusionCulling& HizHardwareOcclusionCulling::Instance() {
    // Never destroyed, because other code may still use it while the process exits.
    static HizHardwareOcclusionCulling& instance = *new HizHardwareOcclusionCulling;
    return instance;
}

void HizHardwareOcclusionCulling::SafeDesposeCB(Asset<ComputeBuffer>& buffer) {
    buffer.Destroy();
    buffer = nullptr;
}

void HizHardwareOcclusionCulling::SetHizData(std::shared_ptr<HiZdata> data) {
    m_hizData = std::move(data);
    m_bEnable = m_hizData != nullptr;
    OnHizDataChanage();
}

/// Creates the buffers through which the culling shader gets the clusters and returns the visible ones.
void HizHardwareOcclusionCulling::OnHizDataChanage() {
    for (auto* buffer : {&m_clusterBuffer, &m_resultBuffer, &m_loadedBuffer}) SafeDesposeCB(*buffer);
    if (!m_hizData) return;

    // The announced number may be negative, or larger than the list.
    m_clustersCount = std::min(static_cast<uint32_t>(std::max(m_hizData->m_clustersCount, 0)),
                               static_cast<uint32_t>(m_hizData->m_clusters.size()));

    m_clusterBuffer = Asset<ComputeBuffer>::Make(m_clustersCount, sizeof(ClusterData));
    m_clusterBuffer->SetData(m_hizData->m_clusters);

    // All clusters count as loaded until HiZdata::loaded has an element for them.
    constexpr uint32_t Loaded = 1;
    m_loadedBuffer = Asset<ComputeBuffer>::Make(m_clustersCount, sizeof(uint32_t));
    m_loadedBuffer->SetData(std::vector<uint32_t>(m_clustersCount, Loaded));

    constexpr bool WithCounter = true;
    m_resultBuffer = Asset<ComputeBuffer>::Make(m_clustersCount, sizeof(uint32_t), WithCounter);
    // ReadResult() uses only the first element, for the number of visible clusters.
    if (!m_countBuffer) m_countBuffer = Asset<ComputeBuffer>::Make(4, sizeof(uint32_t));
    m_visibleClusters.assign(m_clustersCount, 0);
    m_VisiableCount = 0;
}

void HizHardwareOcclusionCulling::EnsureResourceReady(const engine::RenderingData& data) {
    if (!m_cullShader) {
        m_cullShader = MakeComputeShader("OcclusionCulling");
        m_cullKernel = m_cullShader->FindKernel("Cull");
        m_nextLevelShader = MakeComputeShader("GenerateMipmap");
        m_nextLevelKernel = m_nextLevelShader->FindKernel("GenMip");
        m_firstLevelMaterial = MakeShaderMaterial("GenerateDepthRT");
        m_nextLevelMaterial = MakeShaderMaterial("DepthTextureMipmapCalculator");
    }

    const Size screen = GetRealDepthTextureWidth(data);
    UpdateHiZDepthRTWidth(screen.width, screen.height);
}

void HizHardwareOcclusionCulling::CreateHiZDepthRT(int width, int height) {
    const PyramidSize size = GetDepthRTWidthFromScreen(width, height);
    m_pyramidWidth = size.width;
    m_pyramidLevels = size.mips;
    m_pyramid = Asset<engine::RenderTexture>::Make(
        engine::TextureDescription{
            .width = size.width, .height = size.width / 2, .format = TextureFormat::RHalf, .mips = size.mips},
        "hizDepthRT");
    m_pyramid->filter = engine::TextureFilter::Point;
    // Nothing has been drawn into the new pyramid yet.
    m_pyramidView = std::nullopt;
}

void HizHardwareOcclusionCulling::UpdateHiZDepthRTWidth(int width, int height) {
    const PyramidSize size = GetDepthRTWidthFromScreen(width, height);
    if (!m_pyramid || size.width != m_pyramidWidth) CreateHiZDepthRT(width, height);
    m_widthRatio = size.widthRatio;
    m_heightRatio = size.heightRatio;
}

bool HizHardwareOcclusionCulling::ShouldCull(const engine::RenderingData& data) const {
    return m_bEnable && m_clustersCount > 0 && IsThirdPersonCamera(data);
}

// --- The depth pyramid: distances of the objects in the frame, at smaller and smaller sizes

/// Draws the largest level of the depth pyramid into `target`, which must have the size of that level. There
/// is no source texture, because the shader reads the frame's depth by itself.
void HizHardwareOcclusionCulling::DrawFirstLevel(CommandBuffer& commands,
                                                 const engine::TargetHandle& target) {
    // Width and height of this level, divided by those of the frame.
    m_firstLevelMaterial->SetFloat("_precentW", m_widthRatio);
    m_firstLevelMaterial->SetFloat("_precentH", m_heightRatio);
    commands.DrawTexture(nullptr, target, m_firstLevelMaterial);
}

/// Not only for the devices in its name.
void HizHardwareOcclusionCulling::ExecuteDepthGenerateAndroid(engine::DrawContext& context, int /*passEvent*/,
                                                              const engine::RenderingData& data) {
    if (!ShouldCull(data)) return;
    EnsureResourceReady(data);
    CommandBuffer& commands = CommandBuffer::TakeFromPool(DepthTag);
    commands.BeginDebugGroup(DepthTag);

    // Draw each level into a texture of its own, from the level before, then copy it into the pyramid. Only
    // two levels are needed at a time, so they take turns with two names.
    constexpr const char* TextureNames[] = {"_HizLevel0", "_HizLevel1"};
    int width = m_pyramidWidth, height = width / 2;
    for (int mip = 0; mip < m_pyramidLevels; ++mip) {
        const char *level = TextureNames[mip % 2], *previousLevel = TextureNames[(mip + 1) % 2];
        commands.RequestTemporary(level, {.width = width, .height = height, .format = TextureFormat::RHalf},
                                  engine::TextureFilter::Point);
        if (mip == 0) {
            DrawFirstLevel(commands, level);
        } else {
            commands.DrawTexture(previousLevel, level, m_nextLevelMaterial);
            commands.ReleaseTemporary(previousLevel);
        }
        commands.CopyTexture(level, m_pyramid, mip);
        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
    }
    const int lastMip = m_pyramidLevels - 1;
    commands.ReleaseTemporary(TextureNames[lastMip % 2]);

    commands.EndDebugGroup(DepthTag);
    context.Execute(commands);
    CommandBuffer::ReturnToPool(commands);
    m_pyramidView = ViewProjection(*data.camera);
}

void HizHardwareOcclusionCulling::ExecuteDepthGenerate(engine::DrawContext& context, int /*passEvent*/,
                                                       const engine::RenderingData& data) {
    if (!ShouldCull(data)) return;
    EnsureResourceReady(data);
    CommandBuffer& commands = CommandBuffer::TakeFromPool(DepthTag);
    commands.BeginDebugGroup(DepthTag);

    // Compute shaders can't write textures in the pyramid's format, so compute each level in a temporary
    // texture and then copy it.
    std::vector<Asset<engine::RenderTexture>> levels;
    int width = m_pyramidWidth, height = width / 2;
    for (int mip = 0; mip < m_pyramidLevels; ++mip) {
        levels.push_back(engine::RenderTexture::GetTemporary(
            {.width = width, .height = height, .format = TextureFormat::RgbaFloat, .randomWrite = true}));
        const Asset<engine::RenderTexture>& level = levels.back();
        if (mip == 0) {
            DrawFirstLevel(commands, level);
        } else {
            const Asset<engine::RenderTexture>& previousLevel = levels[levels.size() - 2];
            engine::PropertyBlock values;
            values.SetTexture("_SourceTex", previousLevel);
            values.SetTexture("_DestTex", level);
            values.SetVector("_DepthRTSize", {static_cast<float>(width), static_cast<float>(height), 0, 0});
            commands.SetValues(m_nextLevelShader, values);
            commands.Dispatch(m_nextLevelShader, m_nextLevelKernel, GroupCount(width, MipGroupSide),
                              GroupCount(height, MipGroupSide));
        }

        // Convert the level to the pyramid's format, then copy it there. Each request replaces the texture of
        // the previous level, so only the last one has to be released.
        commands.RequestTemporary("_HizLevel0",
                                  {.width = width, .height = height, .format = TextureFormat::RHalf},
                                  engine::TextureFilter::Point);
        commands.DrawTexture(level, "_HizLevel0");
        commands.CopyTexture("_HizLevel0", m_pyramid, mip);

        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
    }
    commands.ReleaseTemporary("_HizLevel0");

    commands.EndDebugGroup(DepthTag);
    context.Execute(commands);
    CommandBuffer::ReturnToPool(commands);
    for (const auto& level : levels) engine::RenderTexture::ReleaseTemporary(level);
    m_pyramidView = ViewProjection(*data.camera);
}

// --- Culling

void HizHardwareOcclusionCulling::ExecuteCull(engine::DrawContext& context, int /*passEvent*/,
                                              const engine::RenderingData& data) {
    if (!ShouldCull(data)) return;
    EnsureResourceReady(data);
    // Objects may have been loaded or unloaded since the last frame.
    m_loadedBuffer->SetData(m_hizData->loaded);

    CommandBuffer& commands = CommandBuffer::TakeFromPool(CullTag);
    commands.BeginDebugGroup(CullTag);
    commands.SetBuffer(m_cullShader, "_ClusterBuffer", m_clusterBuffer);
    commands.SetBuffer(m_cullShader, "_ResultBuffer", m_resultBuffer);
    commands.SetBuffer(m_cullShader, "_LoadedBuffer", m_loadedBuffer);
    SetCullValues(commands, *data.camera);
    commands.Dispatch(m_cullShader, m_cullKernel,
                      GroupCount(static_cast<int>(m_clustersCount), CullGroupSize));
    commands.EndDebugGroup(CullTag);
    context.Execute(commands);
    CommandBuffer::ReturnToPool(commands);
    ReadResult();
}

/// Passes the camera and the depth pyramid to the culling shader.
void HizHardwareOcclusionCulling::SetCullValues(CommandBuffer& commands, const engine::Camera& camera) const {
    const FrustumBox frustum = BoxAroundFrustum(camera);
    const Matrix viewProjection = ViewProjection(camera);
    // The pyramid is half as high as it's wide.
    const auto width = static_cast<float>(m_pyramidWidth), height = width / 2;
    const auto mips = static_cast<float>(m_pyramidLevels);

    engine::PropertyBlock values;
    values.SetTexture("_HizDepthTex", m_pyramid);
    values.SetVector("_CameraUpVector", ToVector4(camera.Transform().Up()));
    values.SetVectors("_Planes", OutwardFrustumPlanes(camera));
    values.SetVector("_FrustumMinPoint", ToVector4(frustum.low));
    values.SetVector("_FrustumMaxPoint", ToVector4(frustum.high));
    values.SetVector("_CameraPos", ToVector4(camera.Transform().Position()));
    // Despite the name, this is the current frame's matrix. The shader uses it only while the camera is still
    // (see `isCameraStill`), so the last frame's is the same.
    values.SetMatrix("_LastVp", viewProjection);
    values.SetVector("_HizScreenRes", {width, height, /*unused=*/mips - 0.5f, /*lastLevel=*/mips - 1});
    values.SetInteger("_MaxCount", static_cast<int32_t>(m_clustersCount));

    // Use the previous frame's depth only if the camera hasn't moved since then. Otherwise cull only by the
    // frustum.
    const bool isCameraStill = m_pyramidView && AreEqual(*m_pyramidView, viewProjection);
    values.SetFloat("_HizStill", isCameraStill ? 1 : 0);

    commands.SetValues(m_cullShader, values);
}

/// Copies the visible clusters from the graphics card to `m_visibleClusters`.
void HizHardwareOcclusionCulling::ReadResult() {
    m_resultBuffer->CopyCounterTo(*m_countBuffer, 0);
    uint32_t visibleCount = 0;
    m_countBuffer->GetData(std::span(&visibleCount, 1));

    // If no cluster is visible, Result() and VisiableCount() stay as they were.
    if (visibleCount > 0) {
        m_VisiableCount = static_cast<int32_t>(std::min(visibleCount, m_clustersCount));
        m_resultBuffer->GetData(std::span(m_visibleClusters).first(static_cast<size_t>(m_VisiableCount)));
    }

    // In the next frame, the shader begins at the start of the buffer again.
    m_resultBuffer->SetCounter(0);
}
