#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/avatar/face/BoneNodes.h"
#include "client/avatar/face/FigureBonePoint.h"

namespace LOM::Ivra {

/// The points of a face, by name and by number. What the node table holds beyond sense is logged and left
/// out.
class FigurePoint {
public:
    FigurePoint(const std::vector<NodeInfoData>& datas, const BoneNodes& bone);

    /// None, with a log line, for a point that the face doesn't have.
    engine::Maybe<FigureBonePoint> operator[](std::string_view name) const;
    /// From 0 on: the table's id less one.
    engine::Maybe<FigureBonePoint> operator[](int32_t index) const;
    bool Exists(std::string_view pointname) const { return m_points.contains(pointname); }

    /// Points that the set doesn't name go back to their start pose.
    void SetAllBone(const BonePointData& data);
    /// Points that the set doesn't name stay as they are.
    void SetPartBone(const BonePointData& data);

    /// None, with a warning, for a malformed path and for bones that aren't there.
    static std::unique_ptr<FigureBonePoint> Create(const NodeInfoData& data, const BoneNodes& bones);

private:
    /// By id less one; empty where the table had nothing good.
    std::vector<std::string> m_bonePointName;
    std::unordered_map<std::string, std::unique_ptr<FigureBonePoint>, engine::TextHash, std::equal_to<>>
        m_points;
};

/// A face as a set of named points over a figure's bones, which data sets and sliders shape.
///
/// Build it while the figure stands in its neutral pose and can be seen: all changes are measured from that
/// pose, and hidden bones aren't found. That hides the head; SetAction(true) shows it.
class FigureObject {
public:
    using BoneNodes = Ivra::BoneNodes;

    FigureObject(int32_t gender, engine::SceneObject* head, engine::Transform* rootBone,
                 const std::vector<NodeInfoData>& datas);
    FigureObject(GenderType gender, engine::SceneObject* head, engine::Transform* rootBone,
                 const std::vector<NodeInfoData>& datas)
        : FigureObject(static_cast<int32_t>(gender), head, rootBone, datas) {}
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
    /// The named point's conversions; 0 for a point that the face doesn't have.
    double GetPointValue(std::string_view nodename, AxisType aType, AxisXYZType xyz, double value) const;
    double GetFormValue(std::string_view nodename, AxisType aType, AxisXYZType xyz, double value) const;

private:
    const int32_t m_gender;
    engine::Ref<engine::SceneObject> m_head;
    const BoneNodes m_bones;
    FigurePoint m_point;
};

}  // namespace LOM::Ivra
