#include "client/venue/behaviours/Stands.h"

#include <cmath>

using engine::Vector3;

/// Sorts the chairs into usable ones, which are inside the box `collider`, and unusable ones. The children of
/// this object are groups of chairs.
void ChairLayer::ClassifyChairs() {
    m_Seats.Clear();
    m_BadSeats.Clear();
    for (size_t i = 0; i < Owner().ChildCount(); ++i) {
        const engine::SceneObject& group = Owner().Child(i);
        Chairs& usable = m_Seats[group.Name()];
        Chairs& unusable = m_BadSeats[group.Name()];
        for (size_t k = 0; k < group.ChildCount(); ++k) {
            engine::Transform& chair = group.Child(k).Transform();
            const bool isUsable = PointInBox(chair.Position(), *collider);
            if (isUsable)
                usable.emplace_back(&chair);
            else
                unusable.emplace_back(&chair);
        }
    }
}

ChairLayer::Chairs ChairLayer::MergeGroups(const Groups& groups) {
    Chairs all;
    for (const auto& [name, chairs] : groups) all.insert(all.end(), chairs.begin(), chairs.end());
    return all;
}

ChairLayer::Chairs ChairLayer::GetAllSeats() {
    ClassifyChairs();
    return MergeGroups(m_Seats);
}

bool ChairLayer::PointInBox(Vector3 a_point, const engine::BoxCollider& a_box) {
    const Vector3 fromCenter = a_box.Transform().PointToLocal(a_point) - a_box.Center();
    const Vector3 halfSize = a_box.Size() * 0.5f;
    return std::abs(fromCenter.x) < halfSize.x && std::abs(fromCenter.y) < halfSize.y &&
           std::abs(fromCenter.z) < halfSize.z;
}

engine::Maybe<engine::Transform> SpectatorsStand::GetSeat(int32_t row, int32_t num) const {
    const auto seat = m_Seats.find(engine::Format("{0}_{1}", row, num));
    return seat == m_Seats.end() ? nullptr : seat->second.Get();
}
