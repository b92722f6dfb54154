#include "client/config/avatar/FigureRecords.h"

#include <algorithm>

#include "engine/base/Log.h"

namespace LOM::Ivra {

PointAxes BonePointData::GetFaceNodeData(std::string_view name) const {
    PointAxes offsets;
    const auto index = static_cast<size_t>(std::find(m_name.begin(), m_name.end(), name) - m_name.begin());
    const bool isKnown = index < m_name.size();
    // Services have sent more names than values.
    const bool hasValues = isKnown && index < m_faceNodeDatas.size();
    if (hasValues && m_faceNodeDatas[index].size() >= offsets.size()) {
        std::copy_n(m_faceNodeDatas[index].begin(), offsets.size(), offsets.begin());
    } else {
        engine::LogWarning("节点{0}不在数据中！", name);
    }
    return offsets;
}

}  // namespace LOM::Ivra
