#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Describe.h"

/// Shapes of faces, in the form that the tables and the services for generating faces use.
namespace LOM::Ivra {

/// Gender of a figure. Don't confuse it with AvatarGender, which the avatar tables use: there, men come
/// first.
BOOST_DEFINE_ENUM_CLASS(GenderType, Female, Male, Lenght)

/// The parts of a bone's local transform. Rotations are in degrees.
BOOST_DEFINE_ENUM_CLASS(AxisType, Position, Rotation, Scale, Lenght)
BOOST_DEFINE_ENUM_CLASS(AxisXYZType, X, Y, Z)

/// A point of a face. `m_path` is the path of the bone that the point moves, or of a left and a right bone:
/// "a/jaw" or "a/left;a/right".
struct NodeInfoData {
    /// The point's id, counted from 1.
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

/// Offsets of the points of a face. `m_faceNodeDatas` has position, rotation and scale for each point in
/// `m_name`.
struct BonePointData {
    std::vector<std::string> m_name;
    std::vector<std::vector<AxisValueData>> m_faceNodeDatas;

    /// Returns how far a point of the face is moved, rotated and scaled. If the point is missing or lacks
    /// values, returns zeros and logs a warning.
    PointAxes GetFaceNodeData(std::string_view name) const;
};
BOOST_DESCRIBE_STRUCT(BonePointData, (), (m_name, m_faceNodeDatas))

/// BonePointData as the face-generating services send it, with an id and a type.
struct WebFaceData : BonePointData {
    int32_t m_id = 0;
    std::string m_type;
};
BOOST_DESCRIBE_STRUCT(WebFaceData, (BonePointData), (m_id, m_type))

}  // namespace LOM::Ivra
