#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/Describe.h"

/// What a face looks like, as the generation services and the tables write it.
namespace LOM::Ivra {

struct AxisValueData {
    double x = 0, y = 0, z = 0;
};
BOOST_DESCRIBE_STRUCT(AxisValueData, (), (x, y, z))

/// Offsets of named points of a face: for each name its position, rotation and scale.
struct BonePointData {
    std::vector<std::string> m_name;
    std::vector<std::vector<AxisValueData>> m_faceNodeDatas;
};
BOOST_DESCRIBE_STRUCT(BonePointData, (), (m_name, m_faceNodeDatas))

/// The same as the services send it.
struct WebFaceData : BonePointData {
    int32_t m_id = 0;
    std::string m_type;
};
BOOST_DESCRIBE_STRUCT(WebFaceData, (BonePointData), (m_id, m_type))

}  // namespace LOM::Ivra
