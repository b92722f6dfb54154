#include "client/venue/behaviours/Stands.h"

#include <cmath>

using engine::Vector3;

void ChairLayer::ClassifyChairs() {
    m_Seats.Clear();
    m_BadSeats.Clear();
    for (size_t i = 0; i < Owner().ChildCount(); ++i) {
        const engine::SceneObject& group = Owner().Child(i);
        Chairs &good = m_Seats[group.Name()], &bad = m_BadSeats[group.Name()];
        for (size_t k = 0; k < group.ChildCount(); ++k) {
            engine::Transform& chair = group.Child(k).Transform();
            (PointInBox(chair.Position(), *collider) ? good : bad).emplace_back(&chair);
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
    const Vector3 way = a_box.Transform().PointToLocal(a_point) - a_box.Center(), half = a_box.Size() * 0.5f;
    return std::abs(way.x) < half.x && std::abs(way.y) < half.y && std::abs(way.z) < half.z;
}

engine::Maybe<engine::Transform> SpectatorsStand::GetSeat(int32_t row, int32_t num) const {
    const auto seat = m_Seats.find(engine::Format("{0}_{1}", row, num));
    return seat == m_Seats.end() ? nullptr : seat->second.Get();
}
