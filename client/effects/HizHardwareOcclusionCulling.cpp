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

int GroupCount(int count, int size) { return (count + size - 1) / size; }

PerspCam Describe(const engine::Camera& camera) {
    const engine::Transform& place = camera.Transform();
    return {.right = place.Right(),
            .up = place.Up(),
            .forward = place.Forward(),
            .position = place.Position(),
            .fov = camera.fieldOfView,
            .nearClipPlane = camera.nearPlane,
            .farClipPlane = camera.farPlane,
            .aspect = camera.Aspect()};
}

}  // namespace

// --- Sizes

void HizUtility::GetFrustumCorner(const PerspCam& camera, std::array<Vector3, 8>& corners) {
    const float slope = std::tan(camera.fov * 0.5f * engine::DegreesToRadians);
    size_t corner = 0;
    for (const float distance : {camera.nearClipPlane, camera.farClipPlane}) {
        const Vector3 centre = camera.position + camera.forward * distance;
        const Vector3 up = camera.up * (slope * distance),
                      right = camera.right * (slope * distance * camera.aspect);
        for (const Vector3& place :
             {centre - up - right, centre - up + right, centre + up - right, centre + up + right})
            corners.at(corner++) = place;
    }
}

float HizUtility::CalculateDisplayDistanceMax(const engine::Bounds& bounds) {
    return std::pow(bounds.Size().Length() / 2, 0.7f) / (ScreenHeightMinPercent * std::tan(CameraFov / 2));
}

HizHardwareOcclusionCulling::Size HizHardwareOcclusionCulling::GetRealDepthTextureWidth(
    const engine::RenderingData& data) {
    const auto scaled = [&](int pixels) {
        return static_cast<int>(std::ceil(data.renderScale * static_cast<float>(pixels)));
    };
    return {scaled(data.camera->PixelWidth()), scaled(data.camera->PixelHeight())};
}

HizHardwareOcclusionCulling::PyramidSize HizHardwareOcclusionCulling::GetDepthRTWidthFromScreen(int width,
                                                                                                int height) {
    const int mips = width >= 2048 ? 11 : width >= 1024 ? 10 : 9, own = 1 << mips;
    return {own, mips, static_cast<float>(own) / static_cast<float>(width),
            static_cast<float>(own / 2) / static_cast<float>(height)};
}

// --- Data and resources

HizHardwareOcclusionCulling& HizHardwareOcclusionCulling::Instance() {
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

void HizHardwareOcclusionCulling::OnHizDataChanage() {
    for (auto* buffer : {&m_clusterBuffer, &m_resultBuffer, &m_drawArgsBuffer}) SafeDesposeCB(*buffer);
    if (!m_hizData) return;
    m_clustersCount = std::min(static_cast<uint32_t>(std::max(m_hizData->m_clustersCount, 0)),
                               static_cast<uint32_t>(m_hizData->m_clusters.size()));
    m_clusterBuffer = Asset<ComputeBuffer>::Make(m_clustersCount, sizeof(ClusterData));
    m_clusterBuffer->SetData(m_hizData->m_clusters);
    m_drawArgsBuffer = Asset<ComputeBuffer>::Make(m_clustersCount, sizeof(uint32_t));
    m_drawArgsBuffer->SetData(std::vector<uint32_t>(m_clustersCount, 1));
    m_resultBuffer = Asset<ComputeBuffer>::Make(m_clustersCount, sizeof(uint32_t), true);
    if (!countBuffer) countBuffer = Asset<ComputeBuffer>::Make(4, sizeof(uint32_t));
    m_copy.assign(m_clustersCount, 0);
    m_VisiableCount = 0;
}

void HizHardwareOcclusionCulling::EnsureResourceReady(const engine::RenderingData& data) {
    const auto compute = [](const char* name) {
        return Asset<engine::ComputeShader>::Make(engine::Shader::Find(name));
    };
    const auto material = [](const char* name) {
        return Asset<engine::Material>::Make(engine::Shader::Find(name), name);
    };
    if (!m_cullingCompute) {
        m_cullingCompute = compute("OcclusionCulling");
        m_cullKernel = m_cullingCompute->FindKernel("Cull");
        m_generateMipmapCS = compute("GenerateMipmap");
        m_genMipmapKernel = m_generateMipmapCS->FindKernel("GenMip");
        m_genHiZRTMat = material("GenerateDepthRT");
        m_depthTextureMaterial = material("DepthTextureMipmapCalculator");
    }
    const Size screen = GetRealDepthTextureWidth(data);
    UpdateHiZDepthRTWidth(screen.width, screen.height);
}

void HizHardwareOcclusionCulling::CreateHiZDepthRT(int width, int height) {
    const PyramidSize size = GetDepthRTWidthFromScreen(width, height);
    m_hizDepthRTWidth = size.width;
    m_hizDepthRTMip = size.mips;
    m_hizDepthRT = Asset<engine::RenderTexture>::Make(
        engine::TextureDescription{
            .width = size.width, .height = size.width / 2, .format = TextureFormat::RHalf, .mips = size.mips},
        "hizDepthRT");
    m_hizDepthRT->filter = engine::TextureFilter::Point;
    m_pyramidView = std::nullopt;
}

void HizHardwareOcclusionCulling::UpdateHiZDepthRTWidth(int width, int height) {
    const PyramidSize size = GetDepthRTWidthFromScreen(width, height);
    if (!m_hizDepthRT || size.width != m_hizDepthRTWidth) CreateHiZDepthRT(width, height);
    m_hizDepthRTWPrecent = size.widthPercent;
    m_hizDepthRTHPrecent = size.heightPercent;
}

bool HizHardwareOcclusionCulling::ShouldCull(const engine::RenderingData& data) const {
    return m_bEnable && m_clustersCount > 0 && IsThirdPersonCamera(data);
}

// --- The depth pyramid: distances of the objects in the frame, at smaller and smaller sizes

void HizHardwareOcclusionCulling::DrawFirstLevel(CommandBuffer& commands,
                                                 const engine::TargetHandle& target) {
    m_genHiZRTMat->SetFloat("_precentW", m_hizDepthRTWPrecent);
    m_genHiZRTMat->SetFloat("_precentH", m_hizDepthRTHPrecent);
    commands.DrawTexture(nullptr, target, m_genHiZRTMat);
}

void HizHardwareOcclusionCulling::ExecuteDepthGenerateAndroid(engine::DrawContext& context, int /*passEvent*/,
                                                              const engine::RenderingData& data) {
    if (!ShouldCull(data)) return;
    EnsureResourceReady(data);
    CommandBuffer& commands = CommandBuffer::TakeFromPool(DepthTag);
    commands.BeginDebugGroup(DepthTag);
    constexpr const char* Levels[] = {"_HizLevel0", "_HizLevel1"};
    int width = m_hizDepthRTWidth, height = width / 2;
    for (int mip = 0; mip < m_hizDepthRTMip; ++mip) {
        const char *own = Levels[mip % 2], *before = Levels[(mip + 1) % 2];
        commands.RequestTemporary(own, {.width = width, .height = height, .format = TextureFormat::RHalf},
                                  engine::TextureFilter::Point);
        if (mip == 0) {
            DrawFirstLevel(commands, own);
        } else {
            commands.DrawTexture(before, own, m_depthTextureMaterial);
            commands.ReleaseTemporary(before);
        }
        commands.CopyTexture(own, m_hizDepthRT, mip);
        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
    }
    commands.ReleaseTemporary(Levels[(m_hizDepthRTMip + 1) % 2]);
    commands.EndDebugGroup(DepthTag);
    context.Execute(commands);
    CommandBuffer::ReturnToPool(commands);
    m_pyramidView = ViewProjection(*data.camera);
}

/// Compute shaders can't write textures in the pyramid's format, so each level is computed in a temporary
/// texture and then copied.
void HizHardwareOcclusionCulling::ExecuteDepthGenerate(engine::DrawContext& context, int /*passEvent*/,
                                                       const engine::RenderingData& data) {
    if (!ShouldCull(data)) return;
    EnsureResourceReady(data);
    CommandBuffer& commands = CommandBuffer::TakeFromPool(DepthTag);
    commands.BeginDebugGroup(DepthTag);
    std::vector<Asset<engine::RenderTexture>> levels;
    int width = m_hizDepthRTWidth, height = width / 2;
    for (int mip = 0; mip < m_hizDepthRTMip; ++mip) {
        levels.push_back(engine::RenderTexture::GetTemporary(
            {.width = width, .height = height, .format = TextureFormat::RgbaFloat, .randomWrite = true}));
        if (mip == 0) {
            DrawFirstLevel(commands, levels[0]);
        } else {
            engine::PropertyBlock values;
            values.SetTexture("_SourceTex", levels[levels.size() - 2]);
            values.SetTexture("_DestTex", levels.back());
            values.SetVector("_DepthRTSize", {static_cast<float>(width), static_cast<float>(height), 0, 0});
            commands.SetValues(m_generateMipmapCS, values);
            commands.Dispatch(m_generateMipmapCS, m_genMipmapKernel, GroupCount(width, 8),
                              GroupCount(height, 8));
        }
        commands.RequestTemporary("_HizLevel0",
                                  {.width = width, .height = height, .format = TextureFormat::RHalf},
                                  engine::TextureFilter::Point);
        commands.DrawTexture(levels.back(), "_HizLevel0");
        commands.CopyTexture("_HizLevel0", m_hizDepthRT, mip);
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
    const engine::Camera& camera = *data.camera;
    std::array<Vector3, 8> corners;
    HizUtility::GetFrustumCorner(Describe(camera), corners);
    Vector3 low = corners[0], high = corners[0];
    for (const Vector3& corner : corners) {
        low = {std::min(low.x, corner.x), std::min(low.y, corner.y), std::min(low.z, corner.z)};
        high = {std::max(high.x, corner.x), std::max(high.y, corner.y), std::max(high.z, corner.z)};
    }
    std::array<Vector4, 6> planes;
    std::ranges::transform(camera.FrustumPlanes(), planes.begin(), [](const engine::Plane& plane) {
        return Vector4{-plane.normal.x, -plane.normal.y, -plane.normal.z, -plane.distance};
    });
    const Matrix view = ViewProjection(camera);
    const auto width = static_cast<float>(m_hizDepthRTWidth), mips = static_cast<float>(m_hizDepthRTMip);

    engine::PropertyBlock values;
    values.SetTexture("_HizDepthTex", m_hizDepthRT);
    values.SetVector("_CameraUpVector", ToVector4(camera.Transform().Up()));
    values.SetVectors("_Planes", planes);
    values.SetVector("_FrustumMinPoint", ToVector4(low));
    values.SetVector("_FrustumMaxPoint", ToVector4(high));
    values.SetVector("_CameraPos", ToVector4(camera.Transform().Position()));
    values.SetMatrix("_LastVp", view);
    values.SetVector("_HizScreenRes", {width, width / 2, mips - 0.5f, mips - 1});
    values.SetInteger("_MaxCount", static_cast<int32_t>(m_clustersCount));
    // Use the previous frame's depth only if the camera hasn't moved since then. Otherwise cull only by the
    // frustum.
    values.SetFloat("_HizStill", m_pyramidView && AreEqual(*m_pyramidView, view) ? 1 : 0);
    m_drawArgsBuffer->SetData(m_hizData->loaded);

    CommandBuffer& commands = CommandBuffer::TakeFromPool(CullTag);
    commands.BeginDebugGroup(CullTag);
    commands.SetBuffer(m_cullingCompute, "_ClusterBuffer", m_clusterBuffer);
    commands.SetBuffer(m_cullingCompute, "_ResultBuffer", m_resultBuffer);
    commands.SetBuffer(m_cullingCompute, "_LoadedBuffer", m_drawArgsBuffer);
    commands.SetValues(m_cullingCompute, values);
    commands.Dispatch(m_cullingCompute, m_cullKernel, GroupCount(static_cast<int>(m_clustersCount), 64));
    commands.EndDebugGroup(CullTag);
    context.Execute(commands);
    CommandBuffer::ReturnToPool(commands);
    ReadResult();
}

void HizHardwareOcclusionCulling::ReadResult() {
    m_resultBuffer->CopyCounterTo(*countBuffer, 0);
    uint32_t found = 0;
    countBuffer->GetData(std::span(&found, 1));
    if (found > 0) {
        m_VisiableCount = static_cast<int32_t>(std::min(found, m_clustersCount));
        m_resultBuffer->GetData(std::span(m_copy).first(static_cast<size_t>(m_VisiableCount)));
    }
    m_resultBuffer->SetCounter(0);
}
