#include "client/avatar/face/FigureBonePoint.h"

namespace LOM::Ivra {

void FigureBonePoint::ChangeForm(int32_t index, float value) {
    const auto xyz = static_cast<AxisXYZType>(index);
    RChange(OptionAxisType, xyz, value);
    if (!AxisValueDatas) AxisValueDatas.emplace();
    (*AxisValueDatas)[static_cast<size_t>(OptionAxisType)][xyz] = value;
}

void FigureBonePoint::SetPointData(const PointAxes& axes) {
    AxisValueDatas = axes;
    RChangeAll(axes);
}

std::function<void(float)> FigureBonePoint::GetAxisEvent(AxisType aType, AxisXYZType xyz) {
    return [this, aType, xyz](float value) { RChange(aType, xyz, value); };
}

}  // namespace LOM::Ivra
