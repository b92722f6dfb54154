#include "client/avatar/face/FigureBonePoint.h"

namespace LOM::Ivra {

/// Applies the value of a slider: an offset from the bone's start pose. `OptionAxisType` tells whether the
/// sliders change the position, rotation or scale.
void FigureBonePoint::ChangeForm(int32_t index, float value) {
    // The sliders 0, 1 and 2 stand for x, y and z.
    const auto xyz = static_cast<AxisXYZType>(index);
    // The R stands for relative: this sets an offset from the start pose.
    RChange(OptionAxisType, xyz, value);

    // Store the new offset beside those of the other axes.
    if (!AxisValueDatas) AxisValueDatas.emplace();
    (*AxisValueDatas)[static_cast<size_t>(OptionAxisType)][xyz] = value;
}

void FigureBonePoint::SetPointData(const PointAxes& axes) {
    AxisValueDatas = axes;
    RChangeAll(axes);
}

std::function<void(float)> FigureBonePoint::GetAxisEvent(AxisType axis, AxisXYZType xyz) {
    return [this, axis, xyz](float value) { RChange(axis, xyz, value); };
}

}  // namespace LOM::Ivra
