#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Describe.h"

/// What a face looks like, as the generation services and the tables write it.
namespace LOM::Ivra {

/// Not the order of the avatar tables, where the man comes first.
BOOST_DEFINE_ENUM_CLASS(GenderType, Female, Male, Lenght)

/// Of a bone, within its parent; turns are in degrees.
BOOST_DEFINE_ENUM_CLASS(AxisType, Position, Rotation, Scale, Lenght)
BOOST_DEFINE_ENUM_CLASS(AxisXYZType, X, Y, Z)

/// A point of the face and the bone that it moves, or the left and the right one: "a/jaw" or
/// "a/left;a/right".
struct NodeInfoData {
    /// From 1 on.
    int32_t m_id = 0;
    std::string m_path;
};
BOOST_DESCRIBE_STRUCT(NodeInfoData, (), (m_id, m_path))

struct AxisValueData {
    double x = 0, y = 0, z = 0;

    double& operator[](AxisXYZType axis) {
        return axis == AxisXYZType::X ? x : axis == AxisXYZType::Y ? y : z;
    }
    double operator[](AxisXYZType axis) const { return const_cast<AxisValueData&>(*this)[axis]; }
    void Change(double newX, double newY, double newZ) { *this = {newX, newY, newZ}; }
};
BOOST_DESCRIBE_STRUCT(AxisValueData, (), (x, y, z))

/// One point's offsets: position, rotation, scale.
using PointAxes = std::array<AxisValueData, 3>;

/// Offsets of named points of a face: for each name its position, rotation and scale.
struct BonePointData {
    std::vector<std::string> m_name;
    std::vector<std::vector<AxisValueData>> m_faceNodeDatas;

    /// Zeros, with a warning, for a point that isn't there or lacks values.
    PointAxes GetFaceNodeData(std::string_view name) const;
};
BOOST_DESCRIBE_STRUCT(BonePointData, (), (m_name, m_faceNodeDatas))

/// The same as the services send it.
struct WebFaceData : BonePointData {
    int32_t m_id = 0;
    std::string m_type;
};
BOOST_DESCRIBE_STRUCT(WebFaceData, (BonePointData), (m_id, m_type))

}  // namespace LOM::Ivra
