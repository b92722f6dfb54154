#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/render/Renderer.h"

namespace LOM::Ivra {

/// The face's shapes, in the order in which every face mesh has them.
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

/// Moves a face: gives its shapes a weight from 0 to 100, on all skinned meshes below at once.
///
/// A mesh's shapes count by their place, whatever they are called there; one without a name counts as not
/// there. Before it has started nothing happens.
class BlendShapeModel : public engine::Component {
public:
    static constexpr size_t Count = 51;

    /// Names begin with a small letter: "jawOpen". None for any other text.
    static std::optional<BlendShapeName> ShapeOf(std::string_view name);

    /// Throws an out_of_range for a shape that no mesh has.
    void SetBlendShapeValue(const std::string& name, float value);
    void SetBlendShapeValue(int32_t index, float value);
    void SetBlendShapeValue(BlendShapeName nameEnum, float value) {
        SetBlendShapeValue(static_cast<int32_t>(nameEnum), value);
    }
    /// The whole face at rest; shapes that no mesh has are left out, also by the smile.
    void ResetBlendShape();
    void Smile();

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(BlendShapeModel, (engine::Component), (), (), ())

protected:
    /// Nothing for a shape that no mesh has.
    void SetKnown(size_t index, float value);

private:
    std::array<std::vector<engine::Ref<engine::SkinnedMeshRenderer>>, Count> m_renderers;
    bool m_started = false;
};

/// Copies another object's place in its parent, in every frame.
class Follow : public engine::Component {
public:
    void SetTarget(engine::Transform* target) { m_target = target; }

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Follow, (engine::Component), (), (), (m_target))

private:
    engine::Ref<engine::Transform> m_target;
};

}  // namespace LOM::Ivra
