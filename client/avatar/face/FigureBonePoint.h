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

    /// Returns the object at a path like "a/b" below `head`, or null.
    static engine::Maybe<engine::SceneObject> GetTarget(std::string_view path,
                                                        const engine::SceneObject& head) {
        return head.Find(path);
    }
};

/// A part of a face that is shaped with up to three sliders.
class FigurePointBase : public FigureBase {
public:
    void Enter() override {}
    void Exit() override {}
    virtual void ChangeForm_1(float value) = 0;
    virtual void ChangeForm_2(float value) = 0;
    virtual void ChangeForm_3(float value) = 0;
    virtual void ChangeForm(int32_t index, float value) = 0;
};

/// A named point of a face, which moves one bone or a mirrored pair of bones. Create it with
/// FigurePoint::Create().
///
/// Offsets don't accumulate: each offset is measured from the pose that the bones had when the point was
/// created.
class FigureBonePoint : public FigurePointBase,
                        public IChangeTransformRelative,
                        public IChangeTransformAbsolute {
public:
    std::string NodeName;
    /// The offsets that SetPointData() or ChangeForm() applied last; std::nullopt before the first call.
    std::optional<PointAxes> AxisValueDatas;
    /// What the sliders change: position, rotation or scale. The three sliders stand for x, y and z.
    AxisType OptionAxisType = AxisType::Position;

    void ChangeForm_1(float value) override { ChangeForm(0, value); }
    void ChangeForm_2(float value) override { ChangeForm(1, value); }
    void ChangeForm_3(float value) override { ChangeForm(2, value); }
    void ChangeForm(int32_t index, float value) override;

    void SetPointData(const PointAxes& axes);
    /// Returns a function that sets the offset of one value. Don't call that function after the point has
    /// been destroyed.
    std::function<void(float)> GetAxisEvent(AxisType axis, AxisXYZType xyz);

    /// GetPointValue() converts a bone's local value to an offset from the start pose, as in BonePointData.
    /// GetFormValue() converts a slider's offset to the bone's local value. If IsMirrored() is true for a
    /// value, derived classes may negate the value, the start pose or both.
    virtual double GetPointValue(AxisType axis, AxisXYZType xyz, double value) const = 0;
    virtual double GetFormValue(AxisType axis, AxisXYZType xyz, double offset) const = 0;
    /// Attaches `nodes` to the point's bone, or to the left bone of a pair, so that they copy its changes.
    /// Skips null entries.
    virtual void SetAttach(const std::vector<engine::Transform*>& nodes) = 0;

protected:
    FigureBonePoint(NodeInfoData data, std::string name)
        : NodeName(std::move(name)), m_data(std::move(data)) {}

    const NodeInfoData m_data;
};

}  // namespace LOM::Ivra
