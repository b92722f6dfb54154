#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "engine/render/Compute.h"
#include "engine/render/Pipeline.h"

struct ClusterVector {
    float x = 0, y = 0, z = 0;
};

/// A box of things that are shown or hidden together, as the graphics card reads it.
struct ClusterData {
    /// Half of its size.
    ClusterVector extent;
    ClusterVector position;
    uint32_t hasCode = 0;
};
static_assert(sizeof(ClusterData) == 28);

struct HiZdata {
    std::vector<ClusterData> m_clusters;
    int32_t m_clustersCount = 0;
    /// 0 leaves a cluster out. Read at every cull; clusters without an entry count.
    std::vector<uint32_t> loaded;
};

/// A camera as its corners are worked out.
struct PerspCam {
    engine::Vector3 right, up, forward, position;
    /// In degrees.
    float fov = 60;
    float nearClipPlane = 0, farClipPlane = 0, aspect = 1;
};

struct HizUtility {
    static constexpr float ScreenHeightMinPercent = 0.05f, CameraFov = 0.7853982f;

    /// The near plane's four corners, then the far plane's.
    static void GetFrustumCorner(const PerspCam& camera, std::array<engine::Vector3, 8>& corners);
    /// How far away something of that size still matters.
    static float CalculateDisplayDistanceMax(const engine::Bounds& bounds);
};

/// Tells which of many boxes the camera behind the player can see, so that their owner may leave out the
/// rest.
///
/// Off until somebody gives it boxes. A frame's cull looks at the depth of the frame before: the passes that
/// make both stand in HizFeatures.h.
class HizHardwareOcclusionCulling {
public:
    static HizHardwareOcclusionCulling& Instance();

    const std::shared_ptr<HiZdata>& hizData() const { return m_hizData; }
    /// None turns it off.
    void SetHizData(std::shared_ptr<HiZdata> data);
    bool IsEnable() const { return m_bEnable; }
    /// Numbers of visible clusters, in any order; as many as VisiableCount() says count.
    const std::vector<uint32_t>& Result() const { return m_copy; }
    /// A cull that finds nothing leaves the last answer.
    int32_t VisiableCount() const { return m_VisiableCount; }
    static int32_t ReadFrame() { return 1; }

    /// On, and this is the camera.
    bool IsFor(const engine::RenderingData& data) const;
    /// Waits for the graphics card.
    void ExecuteCull(engine::DrawContext& context, int passEvent, const engine::RenderingData& data);
    void ExecuteDepthGenerateAndroid(engine::DrawContext& context, int passEvent,
                                     const engine::RenderingData& data);
    /// The same with a compute shader.
    void ExecuteDepthGenerate(engine::DrawContext& context, int passEvent, const engine::RenderingData& data);

    void EnsureResourceReady(const engine::RenderingData& data);
    void CreateHiZDepthRT(int width, int height);
    /// Makes it anew when the camera's width asks for another size.
    void UpdateHiZDepthRTWidth(int width, int height);
    struct Size {
        int width, height;
    };
    static Size GetRealDepthTextureWidth(const engine::RenderingData& data);
    /// The pyramid's width and levels, and its size by the screen's.
    struct PyramidSize {
        int width, mips;
        float widthPercent, heightPercent;
    };
    static PyramidSize GetDepthRTWidthFromScreen(int width, int height);
    const engine::Asset<engine::RenderTexture>& DepthPyramid() const { return m_hizDepthRT; }

    static void SafeDesposeCB(engine::Asset<engine::ComputeBuffer>& buffer);

private:
    void OnHizDataChanage();
    /// Where the first level comes from, into a texture of its size.
    void DrawFirstLevel(engine::CommandBuffer& commands, const engine::TargetHandle& target);
    void ReadResult();

    std::shared_ptr<HiZdata> m_hizData;
    bool m_bEnable = false;
    uint32_t m_clustersCount = 0;

    engine::Asset<engine::ComputeShader> m_cullingCompute, m_generateMipmapCS;
    int m_cullKernel = -1, m_genMipmapKernel = -1;
    engine::Asset<engine::Material> m_genHiZRTMat, m_depthTextureMaterial;

    engine::Asset<engine::RenderTexture> m_hizDepthRT;
    int m_hizDepthRTWidth = 0, m_hizDepthRTMip = 0;
    float m_hizDepthRTWPrecent = 1, m_hizDepthRTHPrecent = 1;
    /// From where the pyramid was seen; none before there is one.
    std::optional<engine::Matrix> m_pyramidView;

    engine::Asset<engine::ComputeBuffer> m_clusterBuffer, m_drawArgsBuffer, m_resultBuffer, countBuffer;
    std::vector<uint32_t> m_copy;
    int32_t m_VisiableCount = 0;
};
