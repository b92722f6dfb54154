#include "client/avatar/kit/BlendShapeModel.h"

#include <cctype>
#include <stdexcept>

namespace LOM::Ivra {

void BlendShapeModel::OnStarted() {
    m_started = true;
    for (engine::SkinnedMeshRenderer* face : Owner().GetComponentsBelow<engine::SkinnedMeshRenderer>()) {
        const size_t shapes = face->Mesh() ? std::min(face->Mesh()->BlendShapeCount(), Count) : 0;
        for (size_t slot = 0; slot < shapes; ++slot) {
            if (!face->Mesh()->BlendShapeName(slot).empty()) m_renderers[slot].emplace_back(face);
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
    if (!m_started) return;
    if (m_renderers[static_cast<size_t>(index)].empty())
        throw std::out_of_range("No mesh has the shape " + engine::EnumName(BlendShapeName(index)));
    SetShapeWeight(static_cast<size_t>(index), value);
}

std::optional<BlendShapeName> BlendShapeModel::ShapeOf(std::string_view name) {
    std::string known(name);
    if (known.empty() || !std::islower(static_cast<unsigned char>(known.front()))) return std::nullopt;
    known.front() = static_cast<char>(std::toupper(static_cast<unsigned char>(known.front())));
    return engine::EnumByName<BlendShapeName>(known);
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
