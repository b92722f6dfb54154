#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/assets/AssetKinds.h"
#include "engine/base/OrderedMap.h"
#include "engine/physics/Collider.h"

/// Tells usable chairs from others: those inside a box. The children of its object are groups of chairs.
class ChairLayer : public engine::Component {
public:
    using Chairs = std::vector<engine::Ref<engine::Transform>>;

    int32_t Layer = 0, Count = 0;
    engine::Ref<engine::BoxCollider> collider;

    /// Of all groups in their order, as they stand at the moment.
    Chairs GetAllSeats();
    /// The others, as of the last time.
    Chairs GetAllBadSeats() const { return Join(m_BadSeats); }
    /// On its faces is outside.
    static bool PointInBox(engine::Vector3 a_point, const engine::BoxCollider& a_box);

    void OnStarted() override { Sort(); }

    BOOST_DESCRIBE_CLASS(ChairLayer, (engine::Component), (Layer, Count, collider), (), ())

private:
    using Groups = engine::OrderedMap<std::string, Chairs>;

    void Sort();
    static Chairs Join(const Groups& groups);

    Groups m_Seats, m_BadSeats;
};

/// Seats by row and number.
class SpectatorsStand : public engine::Component {
public:
    engine::Asset<engine::TextFile> ChairPositon;

    /// None for an unknown seat.
    engine::Maybe<engine::Transform> GetSeat(int32_t row, int32_t num) const;

    BOOST_DESCRIBE_CLASS(SpectatorsStand, (engine::Component), (ChairPositon), (), ())

private:
    /// By row and number, as "3_12". Nothing fills it.
    std::map<std::string, engine::Ref<engine::Transform>> m_Seats;
};
