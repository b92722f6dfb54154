#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/avatar/face/BoneNodes.h"
#include "client/avatar/face/FigureBonePoint.h"

namespace LOM::Ivra {

/// The points of a face, by name or by index. Each point moves one bone or a pair of bones. The constructor
/// creates the points from `nodeRows`, the rows of the node table (see NodeInfoDataManager). It logs and
/// skips invalid rows.
class FigurePoint {
public:
    FigurePoint(const std::vector<NodeInfoData>& nodeRows, const BoneNodes& bones);

    /// Returns the point with that name. Logs and returns null if the face doesn't have it.
    engine::Maybe<FigureBonePoint> operator[](std::string_view name) const;
    /// Returns the point whose NodeInfoData::m_id is `index` + 1. Logs and returns null if there is none.
    engine::Maybe<FigureBonePoint> operator[](int32_t index) const;
    bool Exists(std::string_view pointname) const { return m_points.contains(pointname); }

    /// Applies `data` to all points. Points that `data` doesn't name return to their start pose.
    void SetAllBone(const BonePointData& data);
    /// Applies `data` to the points that it names. Other points stay as they are.
    void SetPartBone(const BonePointData& data);

    /// Creates the face point that `data` describes. Logs a warning and returns null if the path in `data` is
    /// malformed or a bone is missing.
    static std::unique_ptr<FigureBonePoint> Create(const NodeInfoData& data, const BoneNodes& bones);

private:
    /// The name of each face point; the index is the point's id in the node table minus 1. Empty where the
    /// table has no valid row.
    std::vector<std::string> m_bonePointName;
    std::unordered_map<std::string, std::unique_ptr<FigureBonePoint>, engine::TextHash, std::equal_to<>>
        m_points;
};

/// A figure's face as a set of named points, which move the figure's bones. Shape it with a BonePointData or
/// with sliders.
///
/// Construct it while the figure is active and in its neutral pose: offsets are measured from that pose, and
/// inactive bones aren't found. The constructor hides the head; SetAction(true) shows it again.
class FigureObject {
public:
    using BoneNodes = Ivra::BoneNodes;

    FigureObject(int32_t gender, engine::SceneObject* head, engine::Transform* rootBone,
                 const std::vector<NodeInfoData>& nodeRows);
    FigureObject(GenderType gender, engine::SceneObject* head, engine::Transform* rootBone,
                 const std::vector<NodeInfoData>& nodeRows)
        : FigureObject(static_cast<int32_t>(gender), head, rootBone, nodeRows) {}
    virtual ~FigureObject() = default;
    FigureObject(const FigureObject&) = delete;
    FigureObject& operator=(const FigureObject&) = delete;

    int32_t Gender() const { return m_gender; }
    const BoneNodes& Bones() const { return m_bones; }
    const FigurePoint& Point() const { return m_point; }

    /// Shows or hides the head.
    virtual void SetAction(bool action);

    void SetAllBone(const BonePointData& data) { m_point.SetAllBone(data); }
    void SetPartBone(const BonePointData& data) { m_point.SetPartBone(data); }
    /// GetPointValue() converts a local value of the point's bone to an offset from the start pose.
    /// GetFormValue() converts an offset to a local value. Both return 0 if the face has no point `nodename`.
    double GetPointValue(std::string_view nodename, AxisType axis, AxisXYZType xyz, double value) const;
    double GetFormValue(std::string_view nodename, AxisType axis, AxisXYZType xyz, double offset) const;

private:
    const int32_t m_gender;
    engine::Ref<engine::SceneObject> m_head;
    const BoneNodes m_bones;
    FigurePoint m_point;
};

}  // namespace LOM::Ivra
