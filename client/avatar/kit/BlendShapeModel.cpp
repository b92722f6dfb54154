#include "client/avatar/kit/BlendShapeModel.h"

#include <cctype>
#include <stdexcept>

namespace LOM::Ivra {

/// Finds out which meshes have which shape of the face.
void BlendShapeModel::OnStarted() {
    m_started = true;
    for (engine::SkinnedMeshRenderer* face : Owner().GetComponentsBelow<engine::SkinnedMeshRenderer>()) {
        if (!face->Mesh()) continue;
        const size_t shapeCount = std::min(face->Mesh()->BlendShapeCount(), Count);
        for (size_t shape = 0; shape < shapeCount; ++shape) {
            // All face meshes have their shapes in the same order. A shape without a name keeps the place of
            // one that the mesh lacks.
            const bool hasShape = !face->Mesh()->BlendShapeName(shape).empty();
            if (hasShape) m_renderers[shape].emplace_back(face);
        }
    }
}

void BlendShapeModel::SetShapeWeight(size_t index, float value) {
    for (const auto& face : m_renderers[index]) {
        if (face) face->SetBlendShapeWeight(index, value);
    }
}

void BlendShapeModel::SetBlendShapeValue(int32_t index, float value) {
    if (index < 0 || static_cast<size_t>(index) >= Count)
        throw std::out_of_range("A face has no shape " + std::to_string(index));
    // Until the component has started, it doesn't know the meshes.
    if (!m_started) return;

    const auto shape = static_cast<size_t>(index);
    if (m_renderers[shape].empty())
        throw std::out_of_range("No mesh has the shape " + engine::EnumName(BlendShapeName(index)));
    SetShapeWeight(shape, value);
}

std::optional<BlendShapeName> BlendShapeModel::ShapeOf(std::string_view name) {
    if (name.empty()) return std::nullopt;
    const auto firstLetter = static_cast<unsigned char>(name.front());
    if (!std::islower(firstLetter)) return std::nullopt;

    // The enumerator has the same name, but begins with a capital letter.
    std::string enumerator(name);
    enumerator.front() = static_cast<char>(std::toupper(firstLetter));
    return engine::EnumByName<BlendShapeName>(enumerator);
}

void BlendShapeModel::SetBlendShapeValue(const std::string& name, float value) {
    if (!m_started) return;
    const auto shape = ShapeOf(name);
    if (!shape) throw std::out_of_range("No mesh has the shape " + name);
    SetBlendShapeValue(*shape, value);
}

void BlendShapeModel::ResetBlendShape() {
    for (size_t i = 0; i < Count; ++i) SetShapeWeight(i, 0);
}

/// Makes the face smile slightly: weights go up to 100.
void BlendShapeModel::Smile() {
    constexpr std::pair<BlendShapeName, float> Shapes[] = {{BlendShapeName::MouthDimpleLeft, 35.0f},
                                                           {BlendShapeName::MouthDimpleRight, 35.0f},
                                                           {BlendShapeName::MouthSmileLeft, 20.0f},
                                                           {BlendShapeName::MouthSmileRight, 20.0f}};
    for (const auto& [shape, weight] : Shapes) SetShapeWeight(static_cast<size_t>(shape), weight);
}

void Follow::OnFrame() {
    if (!m_target) return;
    Transform().SetLocalPosition(m_target->LocalPosition());
    Transform().SetLocalEuler(m_target->LocalEuler());
    Transform().SetLocalScale(m_target->LocalScale());
}

}  // namespace LOM::Ivra
