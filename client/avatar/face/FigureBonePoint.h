#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/avatar/face/BonePoint.h"

namespace LOM::Ivra {

class FigureBase {
public:
    virtual ~FigureBase() = default;

    virtual void Enter() = 0;
    virtual void Exit() = 0;

    /// The object at a path "a/b" below the head; none when there is none.
    static engine::Maybe<engine::SceneObject> GetTarget(std::string_view path,
                                                        const engine::SceneObject& head) {
        return head.Find(path);
    }
};

/// Something of a face that up to three sliders shape.
class FigurePointBase : public FigureBase {
public:
    void Enter() override {}
    void Exit() override {}
    virtual void ChangeForm_1(float value) = 0;
    virtual void ChangeForm_2(float value) = 0;
    virtual void ChangeForm_3(float value) = 0;
    virtual void ChangeForm(int32_t index, float value) = 0;
};

/// A named point of a face, which moves one bone or a mirrored pair. Made by FigurePoint::Create.
///
/// Changes don't add up: all are measured from the pose that the bones had when the point was made.
class FigureBonePoint : public FigurePointBase,
                        public IChangeTransformRelative,
                        public IChangeTransformAbsolute {
public:
    std::string NodeName;
    /// As last applied; none before.
    std::optional<PointAxes> AxisValueDatas;
    /// What the three sliders change.
    AxisType OptionAxisType = AxisType::Position;

    void ChangeForm_1(float value) override { ChangeForm(0, value); }
    void ChangeForm_2(float value) override { ChangeForm(1, value); }
    void ChangeForm_3(float value) override { ChangeForm(2, value); }
    void ChangeForm(int32_t index, float value) override;

    void SetPointData(const PointAxes& axes);
    /// The relative change of that value; good for as long as the point is.
    std::function<void(float)> GetAxisEvent(AxisType aType, AxisXYZType xyz);

    /// Between a bone's value and the offset that a data set holds, or that a slider shows.
    virtual double GetPointValue(AxisType aType, AxisXYZType xyz, double value) const = 0;
    virtual double GetFormValue(AxisType aType, AxisXYZType xyz, double value) const = 0;
    /// Bones that are to copy the point's (left) one; none among them is skipped.
    virtual void SetAttach(const std::vector<engine::Transform*>& nodes) = 0;

protected:
    FigureBonePoint(NodeInfoData data, std::string name)
        : NodeName(std::move(name)), m_data(std::move(data)) {}

    const NodeInfoData m_data;
};

}  // namespace LOM::Ivra
