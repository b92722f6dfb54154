#include "client/config/avatar/FigureRecords.h"

#include <algorithm>

#include "engine/base/Log.h"

namespace LOM::Ivra {

PointAxes BonePointData::GetFaceNodeData(std::string_view name) const {
    PointAxes axes;
    const auto place = static_cast<size_t>(std::find(m_name.begin(), m_name.end(), name) - m_name.begin());
    // Check both sizes: services have sent more names than values.
    if (place < std::min(m_name.size(), m_faceNodeDatas.size()) &&
        m_faceNodeDatas[place].size() >= axes.size()) {
        std::copy_n(m_faceNodeDatas[place].begin(), axes.size(), axes.begin());
    } else {
        engine::LogWarning("节点{0}不在数据中！", name);
    }
    return axes;
}

}  // namespace LOM::Ivra
