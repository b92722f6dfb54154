#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/render/Renderer.h"

namespace LOM::Ivra {

/// The blend shapes of a face, in the order in which every face mesh has them.
BOOST_DEFINE_ENUM_CLASS(BlendShapeName, BrowDownLeft, BrowDownRight, BrowInnerUp, BrowOuterUpLeft,
                        BrowOuterUpRight, CheekPuff, CheekSquintLeft, CheekSquintRight, EyeBlinkLeft,
                        EyeBlinkRight, EyeLookDownLeft, EyeLookDownRight, EyeLookInLeft, EyeLookInRight,
                        EyeLookOutLeft, EyeLookOutRight, EyeLookUpLeft, EyeLookUpRight, EyeSquintLeft,
                        EyeSquintRight, EyeWideLeft, EyeWideRight, JawForward, JawLeft, JawOpen, JawRight,
                        MouthClose, MouthDimpleLeft, MouthDimpleRight, MouthFrownLeft, MouthFrownRight,
                        MouthFunnel, MouthLeft, MouthLowerDownLeft, MouthLowerDownRight, MouthPressLeft,
                        MouthPressRight, MouthPucker, MouthRight, MouthRollLower, MouthRollUpper,
                        MouthShrugLower, MouthShrugUpper, MouthSmileLeft, MouthSmileRight, MouthStretchLeft,
                        MouthStretchRight, MouthUpperUpLeft, MouthUpperUpRight, NoseSneerLeft, NoseSneerRight)

/// A component that moves a face. It sets the weights of blend shapes, from 0 to 100, on all skinned meshes
/// on and below its object.
///
/// A mesh's shapes are identified by their index, not by their names. A shape with an empty name counts as
/// missing. Until the component has started, calls don't change anything.
class BlendShapeModel : public engine::Component {
public:
    static constexpr size_t Count = 51;

    /// Returns the shape for a name like "jawOpen", which begins with a small letter. Returns std::nullopt
    /// for any other text.
    static std::optional<BlendShapeName> ShapeOf(std::string_view name);

    /// Sets the weight of one shape, from 0 to 100. Does nothing until the component has started. Throws a
    /// std::out_of_range if no mesh has that shape.
    void SetBlendShapeValue(const std::string& name, float value);
    void SetBlendShapeValue(int32_t index, float value);
    void SetBlendShapeValue(BlendShapeName nameEnum, float value) {
        SetBlendShapeValue(static_cast<int32_t>(nameEnum), value);
    }
    /// The next two functions skip shapes that no mesh has. ResetBlendShape() sets all weights to 0.
    void ResetBlendShape();
    void Smile();

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(BlendShapeModel, (engine::Component), (), (), ())

protected:
    /// Sets the weight of one shape. Does nothing if no mesh has that shape.
    void SetShapeWeight(size_t index, float value);

private:
    /// The meshes that have each shape. The index is the BlendShapeName.
    std::array<std::vector<engine::Ref<engine::SkinnedMeshRenderer>>, Count> m_renderers;
    bool m_started = false;
};

/// A component that copies another object's local position, rotation and scale in every frame.
class Follow : public engine::Component {
public:
    void SetTarget(engine::Transform* target) { m_target = target; }

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Follow, (engine::Component), (), (), (m_target))

private:
    engine::Ref<engine::Transform> m_target;
};

}  // namespace LOM::Ivra
