#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/assets/AssetKinds.h"
#include "engine/base/OrderedMap.h"
#include "engine/physics/Collider.h"

/// Separates usable chairs from unusable ones: usable chairs are inside the box `collider`. The children of
/// this object are groups of chairs.
class ChairLayer : public engine::Component {
public:
    using Chairs = std::vector<engine::Ref<engine::Transform>>;

    int32_t Layer = 0, Count = 0;
    engine::Ref<engine::BoxCollider> collider;

    /// Checks all chairs at their current positions, and returns the usable ones, group by group.
    Chairs GetAllSeats();
    /// Returns the chairs that were unusable at the last check, which is done at the start and by
    /// GetAllSeats().
    Chairs GetAllBadSeats() const { return MergeGroups(m_BadSeats); }
    /// Returns whether a point is inside a box. Points exactly on a face are outside.
    static bool PointInBox(engine::Vector3 a_point, const engine::BoxCollider& a_box);

    void OnStarted() override { ClassifyChairs(); }

    BOOST_DESCRIBE_CLASS(ChairLayer, (engine::Component), (Layer, Count, collider), (), ())

private:
    using Groups = engine::OrderedMap<std::string, Chairs>;

    void ClassifyChairs();
    static Chairs MergeGroups(const Groups& groups);

    Groups m_Seats, m_BadSeats;
};

/// Finds seats by row and number.
class SpectatorsStand : public engine::Component {
public:
    engine::Asset<engine::TextFile> ChairPositon;

    /// Returns the seat, or null if there is no such seat. Nothing fills `m_Seats`, so the result is always
    /// null.
    engine::Maybe<engine::Transform> GetSeat(int32_t row, int32_t num) const;

    BOOST_DESCRIBE_CLASS(SpectatorsStand, (engine::Component), (ChairPositon), (), ())

private:
    /// Seats by row and number, with keys such as "3_12". Nothing fills this map, so GetSeat() always returns
    /// null.
    std::map<std::string, engine::Ref<engine::Transform>> m_Seats;
};
