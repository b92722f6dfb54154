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

/// A cluster: the bounding box of objects that are shown or hidden together. The compute shader reads this
/// layout.
struct ClusterData {
    /// Half the size of the box.
    ClusterVector extent;
    ClusterVector position;
    /// Despite the name, a number: the cluster's code. The culling doesn't use it.
    uint32_t hasCode = 0;
};
static_assert(sizeof(ClusterData) == 28);

/// The clusters among which HizHardwareOcclusionCulling finds the visible ones.
struct HiZdata {
    std::vector<ClusterData> m_clusters;
    int32_t m_clustersCount = 0;
    /// One element for each cluster in `m_clusters`: 0 if the cluster's objects aren't loaded. Such a cluster
    /// never counts as visible. Clusters without an element count as loaded. Read in every frame, so changes
    /// take effect immediately.
    std::vector<uint32_t> loaded;
};

/// Values of a camera that determine the corners of its frustum.
struct PerspCam {
    engine::Vector3 right, up, forward, position;
    /// Vertical field of view, in degrees.
    float fov = 60;
    float nearClipPlane = 0, farClipPlane = 0, aspect = 1;
};

struct HizUtility {
    static constexpr float ScreenHeightMinPercent = 0.05f, CameraFov = 0.7853982f;

    /// Writes the frustum's corners to `corners`: four of the near plane, then four of the far plane.
    static void GetFrustumCorner(const PerspCam& camera, std::array<engine::Vector3, 8>& corners);
    /// Returns the maximum distance at which an object with these bounds still looks large enough to be
    /// shown.
    static float CalculateDisplayDistanceMax(const engine::Bounds& bounds);
};

/// Finds out which clusters the third-person camera can see. A cluster is the bounding box of objects that
/// are shown or hidden together. The owner of the clusters can then hide the objects that the camera can't
/// see.
///
/// Culling is off until SetHizData() gets the clusters. It runs on the graphics card, and compares the
/// clusters with the depth of the previous frame. HizFeatures.h has the passes that store the depth and run
/// the culling.
class HizHardwareOcclusionCulling {
public:
    static HizHardwareOcclusionCulling& Instance();

    const std::shared_ptr<HiZdata>& hizData() const { return m_hizData; }
    /// Sets the clusters and turns culling on. If `data` is null, turns culling off.
    void SetHizData(std::shared_ptr<HiZdata> data);
    bool IsEnable() const { return m_bEnable; }
    /// Returns the indices of the visible clusters in HiZdata::m_clusters, in any order. Only the first
    /// VisiableCount() elements are valid.
    const std::vector<uint32_t>& Result() const { return m_visibleClusters; }
    /// Returns the number of visible clusters. If no cluster is visible, Result() and this number stay as
    /// they were.
    int32_t VisiableCount() const { return m_VisiableCount; }
    static int32_t ReadFrame() { return 1; }

    /// Returns whether culling is on and this is the third-person camera's frame.
    bool ShouldCull(const engine::RenderingData& data) const;
    /// Finds the visible clusters. Blocks until the graphics card has finished.
    void ExecuteCull(engine::DrawContext& context, int passEvent, const engine::RenderingData& data);
    /// Stores the frame's depth for culling, without a compute shader. Despite its name, works on all
    /// devices.
    void ExecuteDepthGenerateAndroid(engine::DrawContext& context, int passEvent,
                                     const engine::RenderingData& data);
    /// Does the same as ExecuteDepthGenerateAndroid(), but with a compute shader.
    void ExecuteDepthGenerate(engine::DrawContext& context, int passEvent, const engine::RenderingData& data);

    /// Loads the shaders on first use, and creates the depth pyramid (the frame's depth at smaller and
    /// smaller sizes) if it doesn't have the right size yet.
    void EnsureResourceReady(const engine::RenderingData& data);
    /// Creates the depth pyramid for a frame of this size.
    void CreateHiZDepthRT(int width, int height);
    /// Creates a new depth pyramid if the current one has the wrong size for a frame of this width.
    void UpdateHiZDepthRTWidth(int width, int height);
    struct Size {
        int width, height;
    };
    static Size GetRealDepthTextureWidth(const engine::RenderingData& data);
    /// `width`, `mips`: width of the depth pyramid's largest level, and the number of levels. `widthRatio`,
    /// `heightRatio`: size of the largest level divided by the size of the frame.
    struct PyramidSize {
        int width, mips;
        float widthRatio, heightRatio;
    };
    static PyramidSize GetDepthRTWidthFromScreen(int width, int height);
    const engine::Asset<engine::RenderTexture>& DepthPyramid() const { return m_pyramid; }

    static void SafeDesposeCB(engine::Asset<engine::ComputeBuffer>& buffer);

private:
    void OnHizDataChanage();
    void DrawFirstLevel(engine::CommandBuffer& commands, const engine::TargetHandle& target);
    void SetCullValues(engine::CommandBuffer& commands, const engine::Camera& camera) const;
    void ReadResult();

    std::shared_ptr<HiZdata> m_hizData;
    /// Whether culling is on.
    bool m_bEnable = false;
    uint32_t m_clustersCount = 0;

    engine::Asset<engine::ComputeShader> m_cullShader, m_nextLevelShader;
    int m_cullKernel = -1, m_nextLevelKernel = -1;
    engine::Asset<engine::Material> m_firstLevelMaterial, m_nextLevelMaterial;

    /// The depth pyramid.
    engine::Asset<engine::RenderTexture> m_pyramid;
    // Size of the pyramid, see PyramidSize.
    int m_pyramidWidth = 0, m_pyramidLevels = 0;
    float m_widthRatio = 1, m_heightRatio = 1;
    /// The camera's view-projection matrix when the depth pyramid was drawn; std::nullopt until then.
    std::optional<engine::Matrix> m_pyramidView;

    /// The clusters, and for each of them whether its objects are loaded: 1 or 0.
    engine::Asset<engine::ComputeBuffer> m_clusterBuffer, m_loadedBuffer;
    /// The indices of the visible clusters, and their number.
    engine::Asset<engine::ComputeBuffer> m_resultBuffer, m_countBuffer;
    // See Result() and VisiableCount().
    std::vector<uint32_t> m_visibleClusters;
    int32_t m_VisiableCount = 0;
};
